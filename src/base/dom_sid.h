#pragma once
// Security identifiers: the record, its text form and the operations of the security library on it.
#include "base/ntstatus.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

struct dom_sid {
    uint8_t sid_rev_num = 0;              // 1 for every SID the system builds
    int8_t num_auths = 0;                 // 0 to 15
    std::array<uint8_t, 6> id_auth{};     // most significant byte first
    std::array<uint32_t, 15> sub_auths{}; // only the first num_auths count

    std::span<const uint32_t> subs() const { return {sub_auths.data(), size_t(num_auths)}; }
};

// What kind of thing a SID names.
enum lsa_SidType : uint32_t { // stores and servers may hold others
    SID_NAME_USE_NONE = 0,
    SID_NAME_USER = 1,
    SID_NAME_DOM_GRP = 2,
    SID_NAME_DOMAIN = 3,
    SID_NAME_ALIAS = 4,
    SID_NAME_WKN_GRP = 5,
    SID_NAME_DELETED = 6,
    SID_NAME_INVALID = 7,
    SID_NAME_UNKNOWN = 8,
    SID_NAME_COMPUTER = 9,
};

// 0 when equal. Not an order for std::sort: the differences of sub-authorities wrap.
int dom_sid_compare(const dom_sid &a, const dom_sid &b);
bool dom_sid_equal(const dom_sid &a, const dom_sid &b);
inline bool operator==(const dom_sid &a, const dom_sid &b) { return dom_sid_equal(a, b); }

bool dom_sid_in_domain(const dom_sid &domain, const dom_sid &sid); // or the domain itself

// "S-1-5-32-544". The two high bytes of the authority are not shown.
std::string dom_sid_string(const dom_sid &sid);
std::string dom_sid_string(const std::optional<dom_sid> &sid); // "(NULL SID)" for none

// Stricter than string_to_sid of security/util_sid.h, which other callers rely on: "S-1-5-" and
// more than 15 sub-authorities are refused. After false the SID is undefined.
bool dom_sid_parse(const std::string &text, dom_sid &sid);
std::optional<dom_sid> dom_sid_parse_hmem(const std::string &text);
std::optional<dom_sid> dom_sid_parse_length(std::span<const uint8_t> text);

dom_sid dom_sid_dup(const dom_sid &sid); // unused places are zero
std::optional<dom_sid> dom_sid_add_rid(const dom_sid &domain, uint32_t rid); // none when full
// Either output may be null. NT_STATUS_INVALID_PARAMETER for a SID without sub-authorities.
NTSTATUS dom_sid_split_rid(const dom_sid &sid, dom_sid *domain, uint32_t *rid);
