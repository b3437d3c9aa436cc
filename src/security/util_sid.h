#pragma once
// SIDs as the suite uses them: the well-known ones, the lenient text parser, the binary form,
// lists.
#include "base/data_blob.h"
#include "base/dom_sid.h"

#include <vector>

namespace sid_detail {
constexpr dom_sid known(uint8_t authority, std::initializer_list<uint32_t> subs) {
    dom_sid sid{1, int8_t(subs.size()), {0, 0, 0, 0, 0, authority}, {}};
    for (size_t i = 0; i < subs.size(); i++)
        sid.sub_auths[i] = subs.begin()[i];
    return sid;
}
} // namespace sid_detail

inline constexpr dom_sid global_sid_NULL = sid_detail::known(0, {0});
inline constexpr dom_sid global_sid_World_Domain = sid_detail::known(1, {});
inline constexpr dom_sid global_sid_World = sid_detail::known(1, {0});
inline constexpr dom_sid global_sid_Creator_Owner_Domain = sid_detail::known(3, {});
inline constexpr dom_sid global_sid_Creator_Owner = sid_detail::known(3, {0});
inline constexpr dom_sid global_sid_Creator_Group = sid_detail::known(3, {1});
inline constexpr dom_sid global_sid_NT_Authority = sid_detail::known(5, {});
inline constexpr dom_sid global_sid_Network = sid_detail::known(5, {2});
inline constexpr dom_sid global_sid_Anonymous = sid_detail::known(5, {7});
inline constexpr dom_sid global_sid_Authenticated_Users = sid_detail::known(5, {11});
inline constexpr dom_sid global_sid_System = sid_detail::known(5, {18});
inline constexpr dom_sid global_sid_Builtin = sid_detail::known(5, {32});
inline constexpr dom_sid global_sid_Builtin_Administrators = sid_detail::known(5, {32, 544});
inline constexpr dom_sid global_sid_Builtin_Users = sid_detail::known(5, {32, 545});
inline constexpr dom_sid global_sid_Builtin_Guests = sid_detail::known(5, {32, 546});
inline constexpr dom_sid global_sid_Builtin_Power_Users = sid_detail::known(5, {32, 547});
inline constexpr dom_sid global_sid_Builtin_Account_Operators = sid_detail::known(5, {32, 548});
inline constexpr dom_sid global_sid_Builtin_Server_Operators = sid_detail::known(5, {32, 549});
inline constexpr dom_sid global_sid_Builtin_Print_Operators = sid_detail::known(5, {32, 550});
inline constexpr dom_sid global_sid_Builtin_Backup_Operators = sid_detail::known(5, {32, 551});
inline constexpr dom_sid global_sid_Builtin_Replicator = sid_detail::known(5, {32, 552});
inline constexpr dom_sid global_sid_Builtin_PreWin2kAccess = sid_detail::known(5, {32, 554});
inline constexpr dom_sid global_sid_Unix_Users = sid_detail::known(22, {1});
inline constexpr dom_sid global_sid_Unix_Groups = sid_detail::known(22, {2});

// "S-1-5-32-544" in either case. More lenient than dom_sid_parse: "S-1-5-" is S-1-5-0, the first 15
// sub-authorities are taken and what follows the last number is ignored; "S-1-5" is refused.
bool string_to_sid(dom_sid &sid, const std::string &text);
std::optional<dom_sid> string_sid_hmem(const std::string &text);
std::string sid_string_hmem(const dom_sid &sid);
inline std::string sid_string_tos(const dom_sid &sid) { return sid_string_hmem(sid); }
inline std::string sid_string_dbg(const dom_sid &sid) { return sid_string_hmem(sid); }
char *sid_to_fstring(char (&buffer)[256], const dom_sid &sid);
const char *sid_type_lookup(uint32_t type); // "Domain Group"

bool sid_append_rid(dom_sid &sid, uint32_t rid); // false, unchanged, when it has 15 already
bool sid_compose(dom_sid &dest, const dom_sid &domain, uint32_t rid);
bool sid_split_rid(dom_sid &sid, uint32_t &rid);
bool sid_peek_rid(const dom_sid &sid, uint32_t &rid);
dom_sid sid_domain(const dom_sid &sid); // without the RID; a SID that has none is its own domain
// The RID of a SID that lies directly in the domain. In another domain it becomes 0xFFFFFFFF.
bool sid_peek_check_rid(const dom_sid &domain, const dom_sid &sid, uint32_t &rid);

int sid_compare(const dom_sid &a, const dom_sid &b);        // no order for std::sort: it wraps
int sid_compare_domain(const dom_sid &a, const dom_sid &b); // 0 when one is a domain of the other
inline bool sid_equal(const dom_sid &a, const dom_sid &b) { return sid_compare(a, b) == 0; }
bool is_null_sid(const dom_sid &sid);
bool non_mappable_sid(const dom_sid &sid); // never stands for a Unix id
void sid_copy(dom_sid &dest, const dom_sid &src);
dom_sid sid_dup_hmem(const dom_sid &sid);

// The binary form, 8 + 4n bytes.
bool sid_parse(std::span<const uint8_t> bytes, dom_sid &sid);
bool sid_linearize(std::span<uint8_t> buffer, const dom_sid &sid);
std::string sid_binstring(const dom_sid &sid);     // escaped for directory filters
std::string sid_binstring_hex(const dom_sid &sid); // upper-case hexadecimal

void add_sid_to_array(const dom_sid &sid, std::vector<dom_sid> &sids);
void add_sid_to_array_unique(const dom_sid &sid, std::vector<dom_sid> &sids);
void del_sid_from_array(const dom_sid &sid, std::vector<dom_sid> &sids); // the first one
void add_rid_to_array_unique(uint32_t rid, std::vector<uint32_t> &rids);
