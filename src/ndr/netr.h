#pragma once
// Operations of the logon service, by which the machines of a domain talk to its controllers.
#include "ndr/ndr_interface.h"
#include "ndr/netlogon.h"
#include "ndr/samr.h"

// ---- logons that a machine passes on

struct netr_IdentityInfo {
    lsa_String domain_name;
    uint32_t parameter_control = 0, logon_id_low = 0xDEAD, logon_id_high = 0xBEEF;
    lsa_String account_name, workstation;

    static constexpr auto ndr_name = "netr_IdentityInfo";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("domain_name", r.domain_name);
        v("parameter_control", r.parameter_control);
        v("logon_id_low", r.logon_id_low);
        v("logon_id_high", r.logon_id_high);
        v("account_name", r.account_name);
        v("workstation", r.workstation);
    }
};

struct netr_PasswordInfo { // the hashes travel encrypted
    netr_IdentityInfo identity_info;
    samr_Password lmpassword, ntpassword;

    static constexpr auto ndr_name = "netr_PasswordInfo";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("identity_info", r.identity_info);
        v("lmpassword", r.lmpassword);
        v("ntpassword", r.ntpassword);
    }
};

struct netr_ChallengeResponse { // secret: with its challenge enough to guess the password
    uint16_t length = 0, size = 0;
    std::optional<secret> data;

    static constexpr auto ndr_name = "netr_ChallengeResponse";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        const auto bytes = [&] { return r.data ? r.data->size() : 0; };
        v.computed("length", r.length, bytes);
        v.computed("size", r.size, bytes);
        const uint32_t count = v.pulling ? r.length : uint32_t(bytes());
        v("data", r.data, wire::varying<wire::secret>{count, {count}});
    }
};

struct netr_NetworkInfo {
    netr_IdentityInfo identity_info;
    std::array<uint8_t, 8> challenge{};
    netr_ChallengeResponse nt, lm;

    static constexpr auto ndr_name = "netr_NetworkInfo";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("identity_info", r.identity_info);
        v("challenge", r.challenge);
        v("nt", r.nt);
        v("lm", r.lm);
    }
};

enum : uint16_t { NetlogonInteractiveInformation = 1, NetlogonNetworkInformation = 2 };

struct netr_LogonLevel {
    std::optional<netr_PasswordInfo> password;
    std::optional<netr_NetworkInfo> network;

    static constexpr auto ndr_name = "netr_LogonLevel";
    static constexpr uint32_t ndr_align = 5;
    static constexpr auto ndr_level = wire::level1632;
    static void ndr(auto &v, auto &r, uint32_t level) {
        switch (level) {
        case NetlogonInteractiveInformation:
            return v("password", r.password);
        case NetlogonNetworkInformation:
            return v("network", r.network);
        default:
            return v.bad_level(level);
        }
    }
};

struct netr_Validation {
    std::optional<netr_SamBaseInfo> sam2;
    std::optional<netr_SamInfo3> sam3;

    static constexpr auto ndr_name = "netr_Validation";
    static constexpr uint32_t ndr_align = 5;
    static constexpr auto ndr_level = wire::level1632;
    static void ndr(auto &v, auto &r, uint32_t level) {
        switch (level) {
        case 2:
            return v("sam2", r.sam2);
        case 3:
            return v("sam3", r.sam3);
        default:
            return v.bad_level(level);
        }
    }
};

struct netr_LogonSamLogon { // on a credential chain
    static constexpr auto ndr_name = "netr_LogonSamLogon";
    static constexpr uint16_t opnum = 2;
    struct {
        std::optional<std::string> server_name, computer_name;
        std::optional<netr_Authenticator> credential, return_authenticator;
        uint16_t logon_level = 0;
        netr_LogonLevel logon;
        uint16_t validation_level = 0;
    } in;
    struct {
        std::optional<netr_Authenticator> return_authenticator;
        netr_Validation validation;
        uint8_t authoritative = 0;
        NTSTATUS result{};
    } out;

    static void ndr_in(auto &v, auto &r) {
        v("server_name", r.in.server_name);
        v("computer_name", r.in.computer_name);
        v("credential", r.in.credential);
        v("return_authenticator", r.in.return_authenticator);
        v("logon_level", r.in.logon_level, wire::uint1632);
        v("logon", r.in.logon, wire::choice{r.in.logon_level});
        v("validation_level", r.in.validation_level, wire::uint1632);
    }
    static void ndr_out(auto &v, auto &r) {
        v("return_authenticator", r.out.return_authenticator);
        v("validation", r.out.validation, wire::choice{r.in.validation_level});
        v("authoritative", r.out.authoritative);
        v("result", r.out.result);
    }
};

struct netr_LogonSamLogonEx { // on a pipe that the machine's credentials protect
    static constexpr auto ndr_name = "netr_LogonSamLogonEx";
    static constexpr uint16_t opnum = 39;
    struct {
        std::optional<std::string> server_name, computer_name;
        uint16_t logon_level = 0;
        netr_LogonLevel logon;
        uint16_t validation_level = 0;
        uint32_t flags = 0;
    } in;
    struct {
        netr_Validation validation;
        uint8_t authoritative = 0;
        uint32_t flags = 0;
        NTSTATUS result{};
    } out;

    static void ndr_in(auto &v, auto &r) {
        v("server_name", r.in.server_name);
        v("computer_name", r.in.computer_name);
        v("logon_level", r.in.logon_level, wire::uint1632);
        v("logon", r.in.logon, wire::choice{r.in.logon_level});
        v("validation_level", r.in.validation_level, wire::uint1632);
        v("flags", r.in.flags);
    }
    static void ndr_out(auto &v, auto &r) {
        v("validation", r.out.validation, wire::choice{r.in.validation_level});
        v("authoritative", r.out.authoritative);
        v("flags", r.out.flags);
        v("result", r.out.result);
    }
};

// ---- the machine's own account

struct netr_ServerReqChallenge {
    static constexpr auto ndr_name = "netr_ServerReqChallenge";
    static constexpr uint16_t opnum = 4;
    struct {
        std::optional<std::string> server_name;
        std::string computer_name;
        netr_Credential credentials;
    } in;
    struct {
        netr_Credential return_credentials;
        NTSTATUS result{};
    } out;

    static void ndr_in(auto &v, auto &r) {
        v("server_name", r.in.server_name);
        v("computer_name", r.in.computer_name);
        v("credentials", r.in.credentials);
    }
    static void ndr_out(auto &v, auto &r) {
        v("return_credentials", r.out.return_credentials);
        v("result", r.out.result);
    }
};

struct netr_machine { // who calls
    std::optional<std::string> server_name;
    std::string account_name;
    uint16_t secure_channel_type = 0;
    std::string computer_name;

    static void members(auto &v, auto &r) {
        v("server_name", r.server_name);
        v("account_name", r.account_name);
        v("secure_channel_type", r.secure_channel_type, wire::uint1632);
        v("computer_name", r.computer_name);
    }
};

struct netr_ServerAuthenticate2 {
    static constexpr auto ndr_name = "netr_ServerAuthenticate2";
    static constexpr uint16_t opnum = 15;
    struct : netr_machine {
        netr_Credential credentials;
        uint32_t negotiate_flags = 0;
    } in;
    struct {
        netr_Credential return_credentials;
        uint32_t negotiate_flags = 0;
        NTSTATUS result{};
    } out;

    static void ndr_in(auto &v, auto &r) {
        netr_machine::members(v, r.in);
        v("credentials", r.in.credentials);
        v("negotiate_flags", r.in.negotiate_flags);
    }
    static void ndr_out(auto &v, auto &r) {
        v("return_credentials", r.out.return_credentials);
        v("negotiate_flags", r.out.negotiate_flags);
        v("result", r.out.result);
    }
};

template <class Password> struct netr_set_password {
    struct : netr_machine {
        netr_Authenticator credential;
        Password new_password; // encrypted
    } in;
    struct {
        netr_Authenticator return_authenticator;
        NTSTATUS result{};
    } out;

    static void ndr_in(auto &v, auto &r) {
        netr_machine::members(v, r.in);
        v("credential", r.in.credential);
        v("new_password", r.in.new_password);
    }
    static void ndr_out(auto &v, auto &r) {
        v("return_authenticator", r.out.return_authenticator);
        v("result", r.out.result);
    }
};
struct netr_ServerPasswordSet : netr_set_password<samr_Password> { // its hash
    static constexpr auto ndr_name = "netr_ServerPasswordSet";
    static constexpr uint16_t opnum = 6;
};
struct netr_ServerPasswordSet2 : netr_set_password<netr_CryptPassword> {
    static constexpr auto ndr_name = "netr_ServerPasswordSet2";
    static constexpr uint16_t opnum = 30;
};

extern const ndr_interface_table ndr_table_netlogon;
