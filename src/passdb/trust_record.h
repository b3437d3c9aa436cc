#pragma once
// The stored password of a trusted domain.
#include "ndr/ndr_describe.h"
#include "text/util_str.h"

struct trust_password_form { // in the DOS charset, with a terminator
    NDR_FORM_OF(secret)
};

struct TRUSTED_DOM_PASS {
    std::string uni_name; // the domain; more than 32 UTF-16 units are cut
    secret pass;
    time_t mod_time = 0;
    dom_sid domain_sid;
    uint32_t uni_name_len = 0, pass_len = 0; // computed, and not compared with the texts

    static constexpr auto ndr_name = "TRUSTED_DOM_PASS";
    static constexpr uint32_t ndr_align = 1, ndr_flags = NDR_NO_ALIGN;
    static void ndr(auto &v, auto &r) {
        v.computed("uni_name_len", r.uni_name_len, [&] { return strlen_m_term(r.uni_name); });
        v("uni_name", r.uni_name, wire::field{32, CHARSET_UTF16LE});
        v.computed("pass_len", r.pass_len, [&] { return r.pass.size(); });
        v("pass", r.pass, trust_password_form());
        v("mod_time", r.mod_time, wire::time_t);
        v("domain_sid", r.domain_sid);
    }
};
NDR_PUBLIC(TRUSTED_DOM_PASS)

// None for a name or a password that has no form in the record, and for a damaged record.
std::optional<secret> push_TRUSTED_DOM_PASS(const TRUSTED_DOM_PASS &record);
std::optional<TRUSTED_DOM_PASS> pull_TRUSTED_DOM_PASS(std::span<const uint8_t> bytes);
