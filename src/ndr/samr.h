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

struct samr_CryptPasswordEx { // the last 16 bytes are a part of its key
    secret data;

    static constexpr auto ndr_name = "samr_CryptPasswordEx";
    static constexpr uint32_t ndr_align = 1;
    static void ndr(auto &v, auto &r) { v("data", r.data, wire::secret{532}); }
};

struct samr_DomInfo1 { // what a server demands of passwords; ages count as in NTTIME, downwards
    uint16_t min_password_length = 0, password_history_length = 0;
    uint32_t password_properties = 0;
    uint64_t max_password_age = 0, min_password_age = 0;

    static constexpr auto ndr_name = "samr_DomInfo1";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("min_password_length", r.min_password_length);
        v("password_history_length", r.password_history_length);
        v("password_properties", r.password_properties);
        v("max_password_age", r.max_password_age, wire::udlong);
        v("min_password_age", r.min_password_age, wire::udlong);
    }
};

// Sets a new password on an open user, each hash encrypted under another one.
struct samr_ChangePasswordUser {
    static constexpr auto ndr_name = "samr_ChangePasswordUser";
    static constexpr uint16_t opnum = 38;
    struct {
        policy_handle user_handle;
        uint8_t lm_present = 0;
        std::optional<samr_Password> old_lm_crypted, new_lm_crypted;
        uint8_t nt_present = 0;
        std::optional<samr_Password> old_nt_crypted, new_nt_crypted;
        uint8_t cross1_present = 0;
        std::optional<samr_Password> nt_cross;
        uint8_t cross2_present = 0;
        std::optional<samr_Password> lm_cross;
    } in;
    struct {
        NTSTATUS result{};
    } out;

    static void ndr_in(auto &v, auto &r) {
        v("user_handle", r.in.user_handle);
        v("lm_present", r.in.lm_present);
        v("old_lm_crypted", r.in.old_lm_crypted);
        v("new_lm_crypted", r.in.new_lm_crypted);
        v("nt_present", r.in.nt_present);
        v("old_nt_crypted", r.in.old_nt_crypted);
        v("new_nt_crypted", r.in.new_nt_crypted);
        v("cross1_present", r.in.cross1_present);
        v("nt_cross", r.in.nt_cross);
        v("cross2_present", r.in.cross2_present);
        v("lm_cross", r.in.lm_cross);
    }
    static void ndr_out(auto &v, auto &r) { v("result", r.out.result); }
};

struct samr_new_password { // with proof of the old one
    std::optional<lsa_String> server;
    lsa_String account;
    std::optional<samr_CryptPassword> nt_password;
    std::optional<samr_Password> nt_verifier;
    uint8_t lm_change = 0;
    std::optional<samr_CryptPassword> lm_password;
    std::optional<samr_Password> lm_verifier;

    static void members(auto &v, auto &r) {
        v("server", r.server);
        v("account", r.account);
        v("nt_password", r.nt_password);
        v("nt_verifier", r.nt_verifier);
        v("lm_change", r.lm_change);
        v("lm_password", r.lm_password);
        v("lm_verifier", r.lm_verifier);
    }
};

struct samr_ChangePasswordUser2 {
    static constexpr auto ndr_name = "samr_ChangePasswordUser2";
    static constexpr uint16_t opnum = 55;
    samr_new_password in;
    struct {
        NTSTATUS result{};
    } out;

    static void ndr_in(auto &v, auto &r) { samr_new_password::members(v, r.in); }
    static void ndr_out(auto &v, auto &r) { v("result", r.out.result); }
};

// Servers differ in what they answer before the result: what does not fit leaves `policy` and
// `reason` empty.
struct samr_ChangePasswordUser3 {
    static constexpr auto ndr_name = "samr_ChangePasswordUser3";
    static constexpr uint16_t opnum = 63;
    struct : samr_new_password {
        std::optional<samr_CryptPassword> third_password;
    } in;
    struct answer {
        std::optional<samr_DomInfo1> policy;
        std::optional<uint32_t> reason; // why the password was rejected
        NTSTATUS result{};
    } out;

    static void ndr_in(auto &v, auto &r) {
        samr_new_password::members(v, r.in);
        v("third_password", r.in.third_password);
    }
    static void ndr_out(auto &v, auto &r) {
        if constexpr (decltype(v.pulling)::value) {
            pull_answer(v.n, r.out);
        } else {
            v("policy", r.out.policy);
            v("reason", r.out.reason);
            v("result", r.out.result);
        }
    }

  private:
    static void pull_answer(ndr_pull &n, answer &out);
};

// Three generations of the same operation: a handle for the account manager of the server.
struct samr_Connect2 {
    static constexpr auto ndr_name = "samr_Connect2";
    static constexpr uint16_t opnum = 57;
    struct {
        std::optional<std::string> system_name;
        uint32_t access_mask = 0;
    } in;
    struct {
        policy_handle connect_handle;
        NTSTATUS result{};
    } out;

    static void ndr_in(auto &v, auto &r) {
        v("system_name", r.in.system_name);
        v("access_mask", r.in.access_mask);
    }
    static void ndr_out(auto &v, auto &r) {
        v("connect_handle", r.out.connect_handle);
        v("result", r.out.result);
    }
};

struct samr_Connect4 {
    static constexpr auto ndr_name = "samr_Connect4";
    static constexpr uint16_t opnum = 62;
    struct {
        std::optional<std::string> system_name;
        uint32_t client_version = 0, access_mask = 0;
    } in;
    struct {
        policy_handle connect_handle;
        NTSTATUS result{};
    } out;

    static void ndr_in(auto &v, auto &r) {
        v("system_name", r.in.system_name);
        v("client_version", r.in.client_version);
        v("access_mask", r.in.access_mask);
    }
    static void ndr_out(auto &v, auto &r) {
        v("connect_handle", r.out.connect_handle);
        v("result", r.out.result);
    }
};

struct samr_ConnectInfo1 {
    uint32_t client_version = 0, unknown2 = 0;

    static constexpr auto ndr_name = "samr_ConnectInfo1";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("client_version", r.client_version);
        v("unknown2", r.unknown2);
    }
};
struct samr_ConnectInfo {
    samr_ConnectInfo1 info1;

    static constexpr auto ndr_name = "samr_ConnectInfo";
    static constexpr uint32_t ndr_align = 4;
    static constexpr auto ndr_level = wire::level32;
    static void ndr(auto &v, auto &r, uint32_t level) {
        return level == 1 ? v("info1", r.info1) : v.bad_level(level);
    }
};

struct samr_Connect5 {
    static constexpr auto ndr_name = "samr_Connect5";
    static constexpr uint16_t opnum = 64;
    struct {
        std::optional<std::string> system_name;
        uint32_t access_mask = 0, level = 0;
        samr_ConnectInfo info;
    } in;
    struct {
        uint32_t level = 0;
        samr_ConnectInfo info;
        policy_handle connect_handle;
        NTSTATUS result{};
    } out;

    static void ndr_in(auto &v, auto &r) {
        v("system_name", r.in.system_name);
        v("access_mask", r.in.access_mask);
        v("level", r.in.level);
        v("info", r.in.info, wire::choice{r.in.level});
    }
    static void ndr_out(auto &v, auto &r) {
        v("level", r.out.level);
        v("info", r.out.info, wire::choice{r.out.level});
        v("connect_handle", r.out.connect_handle);
        v("result", r.out.result);
    }
};

extern const ndr_interface_table ndr_table_samr;
