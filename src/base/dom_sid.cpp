#include "base/dom_sid.h"

#include "base/bytes.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>
#include <strings.h>

int dom_sid_compare(const dom_sid &a, const dom_sid &b) {
    if (a.num_auths != b.num_auths)
        return a.num_auths - b.num_auths;
    for (int i = a.num_auths - 1; i >= 0; i--) // SIDs of one domain differ at the end
        if (a.sub_auths[i] != b.sub_auths[i])
            return int32_t(a.sub_auths[i] - b.sub_auths[i]);
    if (a.sid_rev_num != b.sid_rev_num)
        return a.sid_rev_num - b.sid_rev_num;
    auto [x, y] = std::ranges::mismatch(a.id_auth, b.id_auth);
    return x == a.id_auth.end() ? 0 : *x - *y;
}

bool dom_sid_equal(const dom_sid &a, const dom_sid &b) { return dom_sid_compare(a, b) == 0; }

bool dom_sid_in_domain(const dom_sid &domain, const dom_sid &sid) {
    return domain.num_auths <= sid.num_auths &&
           std::ranges::equal(domain.subs(), sid.subs().first(domain.num_auths)) &&
           domain.sid_rev_num == sid.sid_rev_num && domain.id_auth == sid.id_auth;
}

std::string dom_sid_string(const dom_sid &sid) {
    std::string text =
        "S-" + std::to_string(sid.sid_rev_num) + "-" + std::to_string(get_be32(&sid.id_auth[2]));
    for (uint32_t sub : sid.subs())
        text += "-" + std::to_string(sub);
    return text;
}

std::string dom_sid_string(const std::optional<dom_sid> &sid) {
    return sid ? dom_sid_string(*sid) : "(NULL SID)";
}

bool dom_sid_parse(const std::string &text, dom_sid &sid) {
    if (strncasecmp(text.c_str(), "S-", 2) != 0)
        return false;
    const char *at = text.c_str() + 2;
    char *end;
    long revision = strtol(at, &end, 10);
    if (*end != '-')
        return false;
    at = end + 1;
    long authority = std::clamp<long>(strtol(at, &end, 10), INT32_MIN, INT32_MAX);
    if (end == at)
        return false;
    auto dashes = std::ranges::count(std::string_view(end), '-');
    if (dashes > 15)
        return false;

    sid = dom_sid{uint8_t(revision), int8_t(dashes), {}, {}};
    put_be32(&sid.id_auth[2], uint32_t(authority));
    for (int i = 0; i < dashes; i++) { // what follows the last number does not count
        if (*end != '-')
            return false;
        at = end + 1;
        sid.sub_auths[i] = uint32_t(std::min(strtoul(at, &end, 10), 0xffffffffUL));
        if (end == at)
            return false;
    }
    return true;
}

std::optional<dom_sid> dom_sid_parse_hmem(const std::string &text) {
    dom_sid sid;
    return dom_sid_parse(text, sid) ? std::optional(sid) : std::nullopt;
}

std::optional<dom_sid> dom_sid_parse_length(std::span<const uint8_t> text) {
    return dom_sid_parse_hmem({text.begin(), text.end()});
}

dom_sid dom_sid_dup(const dom_sid &sid) {
    dom_sid copy{sid.sid_rev_num, sid.num_auths, sid.id_auth, {}};
    std::ranges::copy(sid.subs(), copy.sub_auths.begin());
    return copy;
}

std::optional<dom_sid> dom_sid_add_rid(const dom_sid &domain, uint32_t rid) {
    if (domain.subs().size() >= domain.sub_auths.size())
        return std::nullopt;
    dom_sid sid = domain;
    sid.sub_auths[sid.num_auths++] = rid;
    return sid;
}

NTSTATUS dom_sid_split_rid(const dom_sid &sid, dom_sid *domain, uint32_t *rid) {
    if (sid.num_auths == 0)
        return NT_STATUS_INVALID_PARAMETER;
    if (rid)
        *rid = sid.subs().back();
    if (domain) {
        *domain = sid;
        domain->sub_auths[--domain->num_auths] = 0;
    }
    return NT_STATUS_OK;
}
