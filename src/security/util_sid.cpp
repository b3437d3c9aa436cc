#include "security/util_sid.h"

#include "base/bytes.h"
#include "base/debug.h"
#include "ndr/ndr_sid.h"
#include "text/escape.h"
#include "text/util_str.h"

#include <algorithm>
#include <strings.h>

static uint32_t number(const char *text, char **end) {
    return uint32_t(std::min(strtoul(text, end, 10), 0xFFFFFFFFUL));
}

bool string_to_sid(dom_sid &sid, const std::string &text) {
    if (strncasecmp(text.c_str(), "S-", 2) != 0) {
        DEBUG(3, "string_to_sid: Sid %s does not start with 'S-'.\n", text.c_str());
        return false;
    }
    sid = {};
    char *end;
    sid.sid_rev_num = uint8_t(number(text.c_str() + 2, &end));
    if (*end != '-') {
        DEBUG(3, "string_to_sid: Sid %s is not in a valid format.\n", text.c_str());
        return false;
    }
    uint32_t authority = number(end + 1, &end);
    if (*end != '-') {
        DEBUG(0, "string_to_sid: Sid %s is not in a valid format.\n", text.c_str());
        return false;
    }
    put_be32(&sid.id_auth[2], authority);
    while (*end == '-' && sid_append_rid(sid, number(end + 1, &end)))
        ;
    return true;
}

std::optional<dom_sid> string_sid_hmem(const std::string &text) {
    dom_sid sid;
    return string_to_sid(sid, text) ? std::optional(sid) : std::nullopt;
}

std::string sid_string_hmem(const dom_sid &sid) { return dom_sid_string(sid); }

char *sid_to_fstring(char (&buffer)[256], const dom_sid &sid) {
    return safe_strcpy_fn(buffer, sid_string_hmem(sid).c_str(), sizeof buffer - 1);
}

const char *sid_type_lookup(uint32_t type) {
    static constexpr const char *names[] = {"User",
                                            "Domain Group",
                                            "Domain",
                                            "Local Group",
                                            "Well-known Group",
                                            "Deleted Account",
                                            "Invalid Account",
                                            "UNKNOWN",
                                            "Computer"};
    return type >= 1 && type <= std::size(names) ? names[type - 1] : "SID *TYPE* is INVALID";
}

bool sid_append_rid(dom_sid &sid, uint32_t rid) {
    auto longer = dom_sid_add_rid(sid, rid);
    if (longer)
        sid = *longer;
    return longer.has_value();
}

bool sid_compose(dom_sid &dest, const dom_sid &domain, uint32_t rid) {
    sid_copy(dest, domain);
    return sid_append_rid(dest, rid);
}

bool sid_split_rid(dom_sid &sid, uint32_t &rid) {
    return NT_STATUS_IS_OK(dom_sid_split_rid(sid, &sid, &rid));
}

bool sid_peek_rid(const dom_sid &sid, uint32_t &rid) {
    return NT_STATUS_IS_OK(dom_sid_split_rid(sid, nullptr, &rid));
}

dom_sid sid_domain(const dom_sid &sid) {
    dom_sid domain = sid;
    (void)dom_sid_split_rid(sid, &domain, nullptr);
    return domain;
}

bool sid_peek_check_rid(const dom_sid &domain, const dom_sid &sid, uint32_t &rid) {
    if (sid.num_auths != domain.num_auths + 1)
        return false;
    if (sid_compare_domain(domain, sid) != 0) {
        rid = 0xFFFFFFFF;
        return false;
    }
    return sid_peek_rid(sid, rid);
}

int sid_compare(const dom_sid &a, const dom_sid &b) { return dom_sid_compare(a, b); }

int sid_compare_domain(const dom_sid &a, const dom_sid &b) {
    dom_sid x = a, y = b;
    x.num_auths = y.num_auths = std::min(a.num_auths, b.num_auths);
    return sid_compare(x, y);
}

bool is_null_sid(const dom_sid &sid) { return sid_equal(sid, {}); }

bool non_mappable_sid(const dom_sid &sid) {
    const dom_sid domain = sid_domain(sid);
    return sid_equal(domain, global_sid_Builtin) || sid_equal(domain, global_sid_NT_Authority);
}

void sid_copy(dom_sid &dest, const dom_sid &src) { dest = dom_sid_dup(src); }
dom_sid sid_dup_hmem(const dom_sid &sid) { return dom_sid_dup(sid); }

bool sid_parse(std::span<const uint8_t> bytes, dom_sid &sid) {
    if (bytes.size() < 8)
        return false;
    sid = {};
    return ndr_pull_struct_blob(bytes, sid, ndr_pull_dom_sid) == NDR_ERR_SUCCESS;
}

static DATA_BLOB binary_form(const dom_sid &sid) { // empty for a damaged SID
    DATA_BLOB bytes;
    (void)ndr_push_struct_blob(bytes, sid, ndr_push_dom_sid);
    return bytes;
}

bool sid_linearize(std::span<uint8_t> buffer, const dom_sid &sid) {
    DATA_BLOB bytes = binary_form(sid);
    if (bytes.empty() || buffer.size() < bytes.size())
        return false;
    std::ranges::copy(bytes, buffer.begin());
    return true;
}
std::string sid_binstring(const dom_sid &sid) { return binary_string_rfc2254(binary_form(sid)); }
std::string sid_binstring_hex(const dom_sid &sid) { return hex_text(binary_form(sid)); }

void add_sid_to_array(const dom_sid &sid, std::vector<dom_sid> &sids) {
    sids.push_back(dom_sid_dup(sid));
}

void add_sid_to_array_unique(const dom_sid &sid, std::vector<dom_sid> &sids) {
    if (std::ranges::find(sids, sid) == sids.end())
        add_sid_to_array(sid, sids);
}

void del_sid_from_array(const dom_sid &sid, std::vector<dom_sid> &sids) {
    if (auto found = std::ranges::find(sids, sid); found != sids.end())
        sids.erase(found);
}

void add_rid_to_array_unique(uint32_t rid, std::vector<uint32_t> &rids) {
    if (std::ranges::find(rids, rid) == rids.end())
        rids.push_back(rid);
}
