#pragma once
// Records of the local security authority (MS-LSAD).
#include "ndr/ndr_describe.h"

// Counted strings. Their lengths are in bytes and always computed; the large forms have room for a
// terminator, which is not sent.
template <charset_t CHARSET, uint32_t SPARE> struct lsa_counted {
    uint16_t length = 0, size = 0;
    std::optional<std::string> string;

    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        constexpr uint32_t unit = ndr_unit_size(CHARSET);
        auto bytes = [&](uint32_t spare) {
            return r.string ? unit * (ndr_text_units(*r.string, CHARSET) + spare) : 0;
        };
        v.computed("length", r.length, [&] { return bytes(0); });
        v.computed("size", r.size, [&] { return bytes(SPARE); });
        v("string", r.string, wire::units{r.size / unit, r.length / unit, SPARE, CHARSET});
    }
};
struct lsa_String : lsa_counted<CHARSET_UTF16LE, 0> {
    static constexpr auto ndr_name = "lsa_String";
};
struct lsa_StringLarge : lsa_counted<CHARSET_UTF16LE, 1> {
    static constexpr auto ndr_name = "lsa_StringLarge";
};
struct lsa_AsciiString : lsa_counted<CHARSET_DOS, 0> {
    static constexpr auto ndr_name = "lsa_AsciiString";
};
struct lsa_AsciiStringLarge : lsa_counted<CHARSET_DOS, 1> {
    static constexpr auto ndr_name = "lsa_AsciiStringLarge";
};
NDR_PUBLIC(lsa_String)
NDR_PUBLIC(lsa_StringLarge)
NDR_PUBLIC(lsa_AsciiString)
NDR_PUBLIC(lsa_AsciiStringLarge)

struct lsa_LUID {
    uint32_t low = 0, high = 0; // the local form, LUID, has the high word first

    static constexpr auto ndr_name = "lsa_LUID";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("low", r.low);
        v("high", r.high);
    }
};

struct lsa_LUIDAttribute {
    lsa_LUID luid;
    uint32_t attribute = 0;

    static constexpr auto ndr_name = "lsa_LUIDAttribute";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("luid", r.luid);
        v("attribute", r.attribute);
    }
};

struct lsa_PrivilegeSet {
    uint32_t count = 0;
    uint32_t unknown = 0;
    std::vector<lsa_LUIDAttribute> set;

    static constexpr auto ndr_name = "lsa_PrivilegeSet";
    static constexpr uint32_t ndr_align = 4;
    static uint32_t ndr_conformance(const lsa_PrivilegeSet &r) { return r.count; }
    static void ndr(auto &v, auto &r) {
        v("count", r.count);
        v("unknown", r.unknown);
        v("set", r.set, wire::array{r.count});
    }
};
NDR_PUBLIC(lsa_PrivilegeSet)
