#pragma once
// The eight privileges of the suite: their masks, names and LUIDs, and what a token holds of them.
#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

// One bit for each privilege; only the first word has any. The 16 bytes are stored as they are.
struct SE_PRIV {
    std::array<uint32_t, 4> mask{};
    bool operator==(const SE_PRIV &) const = default;
};

inline constexpr SE_PRIV se_priv_none{};
inline constexpr SE_PRIV se_priv_all{
    {0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF}}; // also the undefined bits
inline constexpr SE_PRIV se_machine_account{{0x10}};
inline constexpr SE_PRIV se_print_operator{{0x20}};
inline constexpr SE_PRIV se_add_users{{0x40}};
inline constexpr SE_PRIV se_disk_operators{{0x80}};
inline constexpr SE_PRIV se_remote_shutdown{{0x100}};
inline constexpr SE_PRIV se_restore{{0x400}};
inline constexpr SE_PRIV se_take_ownership{{0x800}};

struct LUID {
    uint32_t high = 0, low = 0;
    bool operator==(const LUID &) const = default;
};
struct LUID_ATTR {
    LUID luid;
    uint32_t attr = 0;
    bool operator==(const LUID_ATTR &) const = default;
};
struct PRIVILEGE_SET {
    uint32_t control = 0;
    std::vector<LUID_ATTR> set;
};

bool se_priv_copy(SE_PRIV &dest, const SE_PRIV &src);
bool se_priv_equal(const SE_PRIV &a, const SE_PRIV &b);
void se_priv_add(SE_PRIV &mask, const SE_PRIV &add);
void se_priv_remove(SE_PRIV &mask, const SE_PRIV &remove);
void se_priv_complement(SE_PRIV &dest, const SE_PRIV &mask);
bool se_priv_is_empty(const SE_PRIV &mask);

int count_all_privileges();
bool se_priv_put_all_privileges(SE_PRIV &mask); // the eight that exist, unlike se_priv_all
bool se_priv_from_name(std::string_view name, SE_PRIV &mask);
const char *get_privilege_dispname(const char *name); // null when unknown
LUID_ATTR get_privilege_luid(const SE_PRIV &mask);    // zeros when unknown
const char *luid_to_privilege_name(const LUID &luid); // null when unknown

struct lsa_PrivilegeSet;
// False when an entry has a high word; the mask then holds the entries before it.
bool privilege_set_to_se_priv(SE_PRIV &mask, const lsa_PrivilegeSet &set);
bool se_priv_to_privilege_set(PRIVILEGE_SET &set, const SE_PRIV &mask); // appends

// True when every privilege asked for is there, so for an empty mask too.
bool is_privilege_assigned(const SE_PRIV &privileges, const SE_PRIV &check);

struct nt_user_token;
bool user_has_privileges(const nt_user_token &token, const SE_PRIV &check); // all of them
bool user_has_any_privilege(const nt_user_token &token, const SE_PRIV &check);

void dump_se_priv(int dbg_cls, int dbg_lvl, const SE_PRIV &mask);
