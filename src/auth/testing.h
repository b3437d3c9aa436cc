#pragma once
// A server's side of a logon, for the scripted servers of the tests and for the fuzzers.
#include "auth/ntlmssp.h"
#include "auth/response_check.h"
#include "auth/spnego.h"
#include "crypto/hash16.h"
#include "crypto/password_hash.h"
#include "evhub/socket_names.h"

#include <map>

struct test_account {
    std::string password;
    NTSTATUS status = NT_STATUS_OK; // told after the right password
};

struct test_logon {
    std::map<std::string, test_account> accounts; // "": who names nobody may log on, too
    std::shared_ptr<NTLMSSP_STATE> ntlmssp = ntlmssp_server_start();

    test_logon() {
        set_mydnsfullname("box.example.lan"); // no client shall wait for DNS
        ntlmssp->check_password = [this](NTLMSSP_STATE &client, secret &user_key, secret &lm_key) {
            return check(client, user_key, lm_key);
        };
    }
    test_logon(const test_logon &) = delete; // check_password points here

    // Takes a token as it came, bare or in SPNEGO, and answers in the same form.
    NTSTATUS update(std::span<const uint8_t> in, DATA_BLOB &out) {
        constexpr uint8_t first_in_spnego = 0x60, next_in_spnego = 0xA1;
        const uint8_t form = in.empty() ? 0 : in[0];
        if (form != first_in_spnego && form != next_in_spnego)
            return ntlmssp_update(*ntlmssp, in, out);

        spnego_mechs mechs;
        DATA_BLOB token, answer;
        if (!(form == first_in_spnego ? parse_negTokenTarg(in, mechs, token)
                                      : spnego_parse_auth(in, token)))
            return NT_STATUS_INVALID_PARAMETER;
        const NTSTATUS status = ntlmssp_update(*ntlmssp, token, answer);
        out = spnego_gen_auth_response(answer, status, form == first_in_spnego ? MECH_NTLMSSP : "");
        return status;
    }

  private:
    NTSTATUS check(const NTLMSSP_STATE &client, secret &user_key, secret &lm_key) const {
        const auto account = accounts.find(client.user);
        if (account == accounts.end())
            return NT_STATUS_NO_SUCH_USER;
        if (client.user.empty() && client.nt_resp.empty()) {
            user_key = hash16();
            return account->second.status;
        }
        hash16 nt_hash, lm_hash;
        nt_lm_owf_gen(account->second.password, nt_hash.out(), lm_hash.out());
        const NTSTATUS status = ntlm_password_check(
            true, true, 0, client.chal, client.lm_resp, client.nt_resp, client.user, client.user,
            client.domain, lm_hash, nt_hash, user_key, lm_key);
        return NT_STATUS_IS_OK(status) ? account->second.status : status;
    }
};
