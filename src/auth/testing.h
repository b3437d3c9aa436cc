#pragma once
// A server's side of a logon, for the scripted servers of the tests and for the fuzzers.
#include "auth/ntlmssp.h"
#include <map>

struct test_account {
    std::string password;
    NTSTATUS status = NT_STATUS_OK; // told after the right password
};

struct test_logon {
    std::map<std::string, test_account> accounts;
    std::shared_ptr<NTLMSSP_STATE> ntlmssp = ntlmssp_server_start();

    test_logon() {}
    test_logon(const test_logon &) = delete; // check_password points here

    // Takes a token as it came, bare or in SPNEGO, and answers in the same form.
    NTSTATUS update(std::span<const uint8_t> in, DATA_BLOB &out) {
        return ntlmssp_update(*ntlmssp, in, out);
    }
};
