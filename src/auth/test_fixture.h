#pragma once
// The example of MS-NLMP 4.2: user "User", domain "Domain", password "Password", on a machine whose
// random bytes and clock are known.
#include "auth/ntlmssp.h"
#include "base/random.h"
#include "base/time.h"
#include "config/loadparm.h"
#include "config/util_names.h"
#include "text/testing.h"

#include <gtest/gtest.h>

struct known_machine : testing::Test {
    known_machine() {
        set_random_source(
            [](std::span<uint8_t> out) { std::ranges::fill(out, out.size() == 16 ? 0x55 : 0xaa); });
        set_clock_source([]() { return timeval{0, 0}; });
        set_global_myname("COMPUTER");
        set_global_myworkgroup("WORKGROUP");
        for (const char *off : {"client NTLMv2 auth", "client lanman auth", "lanman auth"})
            lp_do_parameter(-1, off, "no");
    }
    ~known_machine() override {
        set_random_source(nullptr);
        set_clock_source(nullptr);
    }

    static std::shared_ptr<NTLMSSP_STATE> client(const char *password = "Password") {
        auto state = ntlmssp_client_start();
        ntlmssp_set_username(*state, "User");
        ntlmssp_set_domain(*state, "Domain");
        const secret typed{std::string_view(password ? password : "")};
        ntlmssp_set_password(*state, password ? &typed : nullptr);
        return state;
    }
};
