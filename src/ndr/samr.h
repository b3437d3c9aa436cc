#pragma once
// The account manager of a server (MS-SAMR).
#include "ndr/lsa.h"
#include "ndr/ndr_interface.h"

struct samr_Password {
    secret hash;

    static constexpr auto ndr_name = "samr_Password";
    static constexpr uint32_t ndr_align = 1;
    static void ndr(auto &v, auto &r) { v("hash", r.hash, wire::secret{16}); }
};

struct samr_CryptPassword {
    secret data;

    static constexpr auto ndr_name = "samr_CryptPassword";
    static constexpr uint32_t ndr_align = 1;
    static void ndr(auto &v, auto &r) { v("data", r.data, wire::secret{516}); }
};

// Sets a new password on proof of the old one.
struct samr_ChangePasswordUser2 {
    static constexpr auto ndr_name = "samr_ChangePasswordUser2";
    static constexpr uint16_t opnum = 55;
    struct {
        std::optional<lsa_String> server;
        lsa_String account;
        std::optional<samr_CryptPassword> nt_password;
        std::optional<samr_Password> nt_verifier;
        uint8_t lm_change = 0;
        std::optional<samr_CryptPassword> lm_password;
        std::optional<samr_Password> lm_verifier;
    } in;
    struct {
        NTSTATUS result{};
    } out;

    static void ndr_in(auto &v, auto &r) {
        v("server", r.in.server);
        v("account", r.in.account);
        v("nt_password", r.in.nt_password);
        v("nt_verifier", r.in.nt_verifier);
        v("lm_change", r.in.lm_change);
        v("lm_password", r.in.lm_password);
        v("lm_verifier", r.in.lm_verifier);
    }
    static void ndr_out(auto &v, auto &r) { v("result", r.out.result); }
};

extern const ndr_interface_table ndr_table_samr;
