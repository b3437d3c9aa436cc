#include "auth/msrpc.h"
#include "auth/ntlmssp_ndr.h"
#include "auth/ntlmssp_sign.h"
#include "auth/test_fixture.h"
#include "auth/testing.h"
#include "base/testing.h"
#include "crypto/responses.h"
#include "nsbridge/testing.h"

namespace {

const DATA_BLOB plaintext = unhex("50006c00610069006e007400650078007400");

// What a server answers a NEGOTIATE with.
DATA_BLOB challenge(uint32_t flags, std::string_view target, std::span<const uint8_t> info) {
    DATA_BLOB token;
    const charset_t charset = flags & NTLMSSP_NEGOTIATE_UNICODE ? CHARSET_UTF16LE : CHARSET_DOS;
    EXPECT_TRUE(msrpc_gen()
                    .C("NTLMSSP")
                    .d(NTLMSSP_CMD_CHALLENGE)
                    .T(charset, target)
                    .d(flags)
                    .b(unhex("0123456789abcdef"))
                    .d(0)
                    .d(0)
                    .B(info)
                    .finish(token));
    return token;
}

struct authenticate { // the last token of a client
    uint32_t command = 0, flags = 0;
    DATA_BLOB lm_response, nt_response, session_key;
    std::string domain, user, workstation;

    explicit authenticate(std::span<const uint8_t> token) {
        EXPECT_TRUE(msrpc_parse(token)
                        .C("NTLMSSP")
                        .d(command)
                        .B(lm_response)
                        .B(nt_response)
                        .U(domain)
                        .U(user)
                        .U(workstation)
                        .B(session_key)
                        .d(flags));
    }
};

struct Ntlmssp : known_machine {
    // Both steps of a client.
    static NTSTATUS log_on(NTLMSSP_STATE &client, std::span<const uint8_t> server, DATA_BLOB &out) {
        EXPECT_EQ(ntlmssp_update(client, {}, out), NT_STATUS_MORE_PROCESSING_REQUIRED);
        return ntlmssp_update(client, server, out);
    }
};

} // namespace

TEST_F(Ntlmssp, AClientSpeaksByteForByteAsPublished) {
    auto logon = client();
    DATA_BLOB token;
    ASSERT_EQ(ntlmssp_update(*logon, {}, token), NT_STATUS_MORE_PROCESSING_REQUIRED);
    EXPECT_EQ(hex(token), hex(unhex("4e544c4d53535000 01000000 05820860 0900090020000000"
                                    "0800080029000000 574f524b47524f5550 434f4d5055544552")));

    token = unhex("4e544c4d53535000 02000000 0c000c0028000000 01820000 0123456789abcdef"
                  "0000000000000000 44004f004d00410049004e00");
    ASSERT_EQ(ntlmssp_update(*logon, token, token), NT_STATUS_OK);
    EXPECT_EQ(hex(token),
              hex(unhex("4e544c4d53535000 03000000 0000000040000000 1800180040000000"
                        "0c000c0058000000 0800080064000000 100010006c000000 000000007c000000"
                        "05820000 67c43011f30298a2ad35ece64f16331c44bdbed927841f94"
                        "44006f006d00610069006e00 5500730065007200"
                        "43004f004d0050005500540045005200")));
    EXPECT_EQ(hex(logon->session_key.bytes()), "d87262b0cde4b1cb7499becccdf10784");
    EXPECT_EQ(logon->server_domain, "DOMAIN");

    no_log quiet;
    const DATA_BLOB before = token;
    EXPECT_EQ(ntlmssp_update(*logon, {}, token), NT_STATUS_INVALID_PARAMETER); // it is over
    EXPECT_EQ(token, before);
}

TEST_F(Ntlmssp, TheClientsOwnChallengeEntersResponseAndKey) {
    auto logon = client();
    logon->neg_flags |= NTLMSSP_NEGOTIATE_SIGN | NTLMSSP_NEGOTIATE_SEAL;
    DATA_BLOB token;
    ASSERT_EQ(log_on(*logon, challenge(0xE2898235, "Server", unhex("00000000")), token),
              NT_STATUS_OK);

    const authenticate sent(token);
    EXPECT_EQ(hex(sent.lm_response), "aaaaaaaaaaaaaaaa" + std::string(32, '0'));
    EXPECT_EQ(hex(sent.nt_response), "7537f803ae367128ca458204bde7caf81e97ed2683267232");
    EXPECT_EQ(hex(sent.session_key), "c24aaae976dbb40586052e128d87b4a6");
    EXPECT_EQ(sent.flags, 0x60088235u);

    for (const auto &[data, signature] :
         {std::pair("54e50165bf1936dc996020c1811b0f06fb5f", "010000007fb38ec5c55d497600000000"),
          {"64c308e09ea236e7f4232553c94a01e700fa", "01000000255405955d31d8c401000000"}}) {
        DATA_BLOB pdu = plaintext;
        ntlmssp_signature made;
        ASSERT_EQ(ntlmssp_seal_packet(*logon, pdu, pdu, made), NT_STATUS_OK);
        EXPECT_EQ(hex(pdu), data);
        EXPECT_EQ(hex(made), signature);
    }
}

TEST_F(Ntlmssp, WithoutNtlm2TheKeyFollowsFromOneOfTheHashes) {
    lp_do_parameter(-1, "client lanman auth", "yes");
    for (const auto &[flags, session_key] :
         {std::pair(0u, "518822b1b3f350c8958682ecbb3e3cb7"),
          {NTLMSSP_NEGOTIATE_LM_KEY, "4cd7bb57d697ef9b549f02b8f9b37864"}}) {
        auto logon = client();
        DATA_BLOB token;
        ASSERT_EQ(log_on(*logon, challenge(0xE2028233 | flags, "Server", {}), token), NT_STATUS_OK);
        const authenticate sent(token);
        EXPECT_EQ(hex(sent.lm_response), "98def7b87f88aa5dafe2df779688a172def11c7d5ccdef13");
        EXPECT_EQ(hex(sent.session_key), session_key);
    }
}

TEST_F(Ntlmssp, KeysAreAsStrongAsTheFlagsSay) {
    const struct {
        uint32_t flags;
        const char *key, *sealed, *signature;
    } cases[] = {
        {NTLMSSP_NEGOTIATE_NTLM2 | NTLMSSP_NEGOTIATE_56, "eb93429a8bd952f8b89c55b87f475edc",
         "a02372f6530273f3aa1eb90190ce5200c99d", "01000000ff2aeb52f681793a00000000"},
        {NTLMSSP_NEGOTIATE_NTLM2, "eb93429a8bd952f8b89c55b87f475edc",
         "97e63ef167edb3e3e5bd1a1914ddcda68a3f", "01000000ff2aeb52f681793a00000000"},
        {0, "55555555555555555555555555555555", "56fe04d861f9319af0d7238a2e3b4d457fb8",
         "0100000045c844e509dcd1df2e459d36"},
        {NTLMSSP_NEGOTIATE_LM_KEY | NTLMSSP_NEGOTIATE_56, "55555555555555555555555555555555",
         "1ea99fa44e987c38cce9cff08d9b862d6da7", "01000000a2278ee8843d6b69eb493907"},
        {NTLMSSP_NEGOTIATE_LM_KEY, "55555555555555555555555555555555",
         "9b759ed758bce8e85e0b7ffebc1f1261e8c1", "01000000237c2c62d810db677125d908"}};
    for (const auto &[flags, key, sealed, signature] : cases) {
        NTLMSSP_STATE state;
        state.session_key = secret{std::span<const uint8_t>(unhex(key))};
        state.neg_flags = flags | NTLMSSP_NEGOTIATE_SEAL;
        ASSERT_EQ(ntlmssp_sign_init(state), NT_STATUS_OK);
        DATA_BLOB pdu = plaintext;
        ntlmssp_signature made;
        ASSERT_EQ(ntlmssp_seal_packet(state, pdu, pdu, made), NT_STATUS_OK);
        EXPECT_EQ(hex(pdu), sealed) << flags;
        EXPECT_EQ(hex(made), signature) << flags;
    }
}

TEST_F(Ntlmssp, ASignatureCountsWholeButForTheRandomBytesOfNtlm1) {
    no_log quiet;
    for (const bool ntlm2 : {false, true}) {
        NTLMSSP_STATE here, there;
        there.role = NTLMSSP_ROLE_SERVER;
        for (NTLMSSP_STATE *side : {&here, &there}) {
            side->session_key = secret{std::string_view("sixteen bytes!!!")};
            side->neg_flags = NTLMSSP_NEGOTIATE_SIGN;
            if (ntlm2)
                side->neg_flags |= NTLMSSP_NEGOTIATE_NTLM2;
            ASSERT_EQ(ntlmssp_sign_init(*side), NT_STATUS_OK);
        }
        ntlmssp_signature made;
        ASSERT_EQ(ntlmssp_sign_packet(here, plaintext, plaintext, made), NT_STATUS_OK);
        const auto passes = [&](size_t size, size_t spoiled) {
            DATA_BLOB signature(made.begin(), made.end());
            signature[spoiled] ^= 1;
            signature.resize(size);
            NTLMSSP_STATE reader = there; // each time at the same place of its stream
            return ntlmssp_check_packet(reader, plaintext, plaintext, signature) == NT_STATUS_OK;
        };
        EXPECT_EQ(passes(16, 5), !ntlm2);
        EXPECT_FALSE(passes(16, 8));
        EXPECT_FALSE(passes(16, 15));
        made[5] ^= 1; // so that what is cut or too long is right as far as it goes
        for (size_t size : {0, 4, 15, 16, 17})
            EXPECT_EQ(passes(size, 5), size == 16) << size;
    }
}

TEST_F(Ntlmssp, Ntlmv2NamesTheDomainInUpperCaseAndNeedsTargetInformation) {
    lp_do_parameter(-1, "client NTLMv2 auth", "yes");
    DATA_BLOB token;
    auto logon = client();
    const DATA_BLOB names = NTLMv2_generate_names_blob("Server", "Domain");
    ASSERT_EQ(log_on(*logon, challenge(0xE2898235, "Server", names), token), NT_STATUS_OK);
    const authenticate sent(token);
    EXPECT_EQ(sent.domain, "DOMAIN");
    EXPECT_EQ(logon->domain, "Domain");
    EXPECT_EQ(sent.nt_response.size(), 80u);
    EXPECT_EQ(hex(std::span(sent.nt_response).first(16)), "941961bb78b6654a78713a02bc4821c7");

    no_log quiet;
    for (uint32_t flags : {0xE2898235, 0xE2098235}) { // there, but empty; not there
        logon = client();
        EXPECT_EQ(log_on(*logon, challenge(flags, "Server", {}), token),
                  NT_STATUS_INVALID_PARAMETER);
        EXPECT_TRUE(token.empty());
    }
}

TEST_F(Ntlmssp, OldServersGetTextsInTheirCharset) {
    DATA_BLOB token;
    auto logon = client(nullptr);
    ASSERT_EQ(log_on(*logon, challenge(NTLMSSP_NEGOTIATE_OEM, "SERVER", {}), token), NT_STATUS_OK);
    std::string domain, user, machine;
    DATA_BLOB lm_response, nt_response;
    uint32_t command;
    ASSERT_TRUE(msrpc_parse(token)
                    .C("NTLMSSP")
                    .d(command)
                    .B(lm_response)
                    .B(nt_response)
                    .A(domain)
                    .A(user)
                    .A(machine));
    EXPECT_EQ(domain + " " + user + " " + machine, "Domain User COMPUTER");
    EXPECT_TRUE(lm_response.empty() && nt_response.empty()); // no password, no proof
    EXPECT_EQ(hex(logon->session_key.bytes()), std::string(32, '0'));
}

TEST_F(Ntlmssp, AUserWhomTheirCharsetLacksLogsOnAsNobodyElse) {
    const DATA_BLOB old = challenge(NTLMSSP_NEGOTIATE_OEM, "SERVER", {});
    DATA_BLOB token;
    auto logon = client();
    ntlmssp_set_username(*logon, "йUser");
    EXPECT_EQ(log_on(*logon, old, token), NT_STATUS_NO_MEMORY);
    EXPECT_TRUE(token.empty());

    logon = client();
    ntlmssp_set_domain(*logon, "йDomain"); // only says where to look
    EXPECT_EQ(log_on(*logon, old, token), NT_STATUS_OK);
}

TEST_F(Ntlmssp, OnlyTheMessageThatIsDueIsTaken) {
    no_log quiet;
    const DATA_BLOB question = challenge(0xE2898235, "Server", {});
    auto logon = client();
    DATA_BLOB token;
    EXPECT_EQ(ntlmssp_update(*logon, question, token), NT_STATUS_INVALID_PARAMETER);
    ASSERT_EQ(ntlmssp_update(*logon, {}, token), NT_STATUS_MORE_PROCESSING_REQUIRED);
    for (size_t cut : {0, 7, 11, 12, 27, 31, 47}) {
        EXPECT_EQ(ntlmssp_update(*logon, std::span(question).first(cut), token),
                  NT_STATUS_INVALID_PARAMETER)
            << cut;
        EXPECT_TRUE(token.empty());
    }
    ntlmssp_store_response(*logon, question);
    EXPECT_EQ(ntlmssp_update(*logon, {}, token), NT_STATUS_OK);
}

TEST_F(Ntlmssp, AServerTellsItsNamesToWhoAsks) {
    for (const auto &[role, name, type] :
         {std::tuple(ROLE_STANDALONE, "COMPUTER", NTLMSSP_TARGET_TYPE_SERVER),
          {ROLE_DOMAIN_MEMBER, "WORKGROUP", NTLMSSP_TARGET_TYPE_DOMAIN}}) {
        test_logon server;
        server.ntlmssp->server_role = role;
        server.ntlmssp->challenge_may_change = [] { return false; };
        DATA_BLOB token;
        ASSERT_EQ(ntlmssp_update(*client(), {}, token), NT_STATUS_MORE_PROCESSING_REQUIRED);
        ASSERT_EQ(server.update(token, token), NT_STATUS_MORE_PROCESSING_REQUIRED);
        CHALLENGE_MESSAGE answer;
        ASSERT_EQ(ntlmssp_pull_CHALLENGE_MESSAGE(token, answer), NT_STATUS_OK);
        EXPECT_EQ(answer.TargetName.value, name);
        EXPECT_TRUE(answer.NegotiateFlags & type);
        EXPECT_FALSE(answer.NegotiateFlags & NTLMSSP_NEGOTIATE_NTLM2);
        const auto &pairs = answer.TargetInfo.value.value().pair;
        ASSERT_EQ(pairs.size(), 5u);
        EXPECT_EQ(pairs[0].Value.text, name);
        EXPECT_EQ(pairs[1].Value.text, "COMPUTER");
        EXPECT_EQ(pairs[4].AvId, MsvAvEOL);
    }
}

TEST_F(Ntlmssp, AKeyExchangeWithoutAKeyFails) {
    no_log quiet;
    test_logon server;
    server.accounts[""];
    DATA_BLOB token, cut;
    auto logon = client(nullptr);
    ntlmssp_set_username(*logon, "");
    ASSERT_EQ(ntlmssp_update(*logon, {}, token), NT_STATUS_MORE_PROCESSING_REQUIRED);
    ASSERT_EQ(server.update(token, token), NT_STATUS_MORE_PROCESSING_REQUIRED);
    ASSERT_EQ(ntlmssp_update(*logon, token, token), NT_STATUS_OK);
    cut = token;
    cut[52] = cut[54] = 15;
    EXPECT_EQ(server.update(cut, cut), NT_STATUS_INVALID_PARAMETER);
    EXPECT_TRUE(server.ntlmssp->session_key.empty());
    EXPECT_EQ(server.update(token, token), NT_STATUS_OK);
}

TEST_F(Ntlmssp, WithoutACheckNobodyLogsOn) {
    auto server = ntlmssp_server_start();
    DATA_BLOB token;
    auto logon = client();
    ASSERT_EQ(ntlmssp_update(*logon, {}, token), NT_STATUS_MORE_PROCESSING_REQUIRED);
    ASSERT_EQ(ntlmssp_update(*server, token, token), NT_STATUS_MORE_PROCESSING_REQUIRED);
    ASSERT_EQ(ntlmssp_update(*logon, token, token), NT_STATUS_OK);
    EXPECT_EQ(ntlmssp_update(*server, token, token), NT_STATUS_ACCESS_DENIED);
}

TEST_F(Ntlmssp, AServerBeginsWithoutATokenToo) {
    test_logon server;
    server.ntlmssp->get_challenge = [] { return unhex<8>("0123456789abcdef"); };
    DATA_BLOB token;
    ASSERT_EQ(server.update({}, token), NT_STATUS_MORE_PROCESSING_REQUIRED);
    EXPECT_EQ(hex(token), hex(unhex("4e544c4d53535000 02000000 0000000030000000 02020000"
                                    "0123456789abcdef 0000000000000000 0000000030000000")));
}

TEST_F(Ntlmssp, TheBridgeAnswersWhenItKnowsThePassword) {
    bridge_daemon daemon;
    const DATA_BLOB question = challenge(0xE2898235, "Server", {});
    const auto ask = [&](std::string_view domain) {
        auto logon = client();
        ntlmssp_set_domain(*logon, domain);
        ntlmssp_want_feature(*logon, NTLMSSP_FEATURE_CCACHE);
        DATA_BLOB token;
        EXPECT_EQ(log_on(*logon, question, token), NT_STATUS_OK);
        return std::pair(token, hex(logon->session_key.bytes()));
    };
    EXPECT_EQ(authenticate(ask("Domain").first).user, "User"); // it does not

    daemon.answer(NSBR_CMD_CCACHE_NTLM_AUTH,
                  {.fields = {{8, "0123456789abcdef"}, {24, bridge_number(5)}}, .extra = "token"});
    const auto &[token, key] = ask("");
    EXPECT_EQ(std::string(token.begin(), token.end()), "token");
    EXPECT_EQ(key, hex(bytes_of("0123456789abcdef")));
    EXPECT_EQ(daemon.log().back().text(284), "\\User");
    EXPECT_EQ(hex(bytes_of(daemon.log().back().extra)), hex(question));
}

// ---- both sides

namespace {

struct way { // of a logon
    const char *name;
    std::vector<const char *> parameters; // that are on
    uint32_t server_flags;                // that the server does without
    bool spnego;
    uint32_t client_flags = 0; // that the client offers besides
};
void PrintTo(const way &w, std::ostream *out) { *out << w.name; }

struct BothSides : known_machine, testing::WithParamInterface<way> {
    std::shared_ptr<NTLMSSP_STATE> logon;
    test_logon server;

    BothSides() {
        set_random_source(nullptr);
        for (const char *on : GetParam().parameters)
            lp_do_parameter(-1, on, "yes");
        server.accounts = {{"User", {"Password"}},
                           {"Late", {"Password", NT_STATUS_PASSWORD_EXPIRED}}};
        server.ntlmssp->neg_flags &= ~GetParam().server_flags;
        start();
    }
    void start(const char *password = "Password") {
        logon = client(password);
        ntlmssp_want_feature(*logon, NTLMSSP_FEATURE_SIGN | NTLMSSP_FEATURE_SEAL);
        logon->neg_flags |= GetParam().client_flags;
    }

    NTSTATUS log_on() {
        DATA_BLOB token, answer;
        EXPECT_EQ(ntlmssp_update(*logon, {}, token), NT_STATUS_MORE_PROCESSING_REQUIRED);
        EXPECT_EQ(server.update(wrapped(token, true), answer), NT_STATUS_MORE_PROCESSING_REQUIRED);
        EXPECT_EQ(ntlmssp_update(*logon, unwrapped(answer), token), NT_STATUS_OK);
        const NTSTATUS status = server.update(wrapped(token, false), answer);
        if (GetParam().spnego) {
            EXPECT_TRUE(spnego_parse_auth_response(answer, status, MECH_NTLMSSP, token));
        }
        return status;
    }

    // A sealed PDU on its way, with a flipped bit if need be.
    static NTSTATUS pass(NTLMSSP_STATE &from, NTLMSSP_STATE &to, uint8_t flip = 0) {
        DATA_BLOB pdu = unhex("0102030405060708"); // a header in clear
        data_blob_append(pdu, plaintext);
        ntlmssp_signature signature;
        EXPECT_EQ(ntlmssp_seal_packet(from, std::span(pdu).subspan(8), pdu, signature),
                  NT_STATUS_OK);
        pdu[10] ^= flip;
        const NTSTATUS status =
            ntlmssp_unseal_packet(to, std::span(pdu).subspan(8), pdu, signature);
        EXPECT_EQ(hex(std::span(pdu).subspan(8)) == hex(plaintext), !flip);
        return status;
    }

  private:
    static DATA_BLOB wrapped(const DATA_BLOB &token, bool first) {
        return !GetParam().spnego ? token
               : first            ? gen_negTokenInit(MECH_NTLMSSP, token)
                                  : spnego_gen_auth(token);
    }
    static DATA_BLOB unwrapped(const DATA_BLOB &answer) {
        DATA_BLOB token = answer, second;
        if (GetParam().spnego) {
            EXPECT_TRUE(spnego_parse_challenge(answer, token, second));
        }
        return token;
    }
};

} // namespace

TEST_P(BothSides, ShareAKeyAndPassPdusBothWays) {
    ASSERT_EQ(log_on(), NT_STATUS_OK);
    NTLMSSP_STATE &here = *logon, &there = *server.ntlmssp;
    EXPECT_EQ(here.session_key, there.session_key);
    EXPECT_EQ(here.session_key.size(), 16u);
    EXPECT_EQ(there.workstation, "COMPUTER");

    EXPECT_EQ(pass(here, there), NT_STATUS_OK);
    EXPECT_EQ(pass(there, here), NT_STATUS_OK);
    {
        no_log quiet;
        EXPECT_EQ(pass(here, there, 0x40), NT_STATUS_ACCESS_DENIED);
    }
    EXPECT_EQ(pass(here, there), NT_STATUS_OK);

    ntlmssp_signature signature;
    ASSERT_EQ(ntlmssp_sign_packet(there, plaintext, plaintext, signature), NT_STATUS_OK);
    EXPECT_EQ(ntlmssp_check_packet(here, plaintext, plaintext, signature), NT_STATUS_OK);
}

TEST_P(BothSides, ARefusalComesOutAsItIs) {
    start("password");
    EXPECT_EQ(log_on(), NT_STATUS_WRONG_PASSWORD);
    EXPECT_TRUE(server.ntlmssp->session_key.empty());

    for (const auto &[user, status] :
         {std::pair("Nobody", NT_STATUS_NO_SUCH_USER), {"Late", NT_STATUS_PASSWORD_EXPIRED}}) {
        server.ntlmssp->expected_command = NTLMSSP_CMD_NEGOTIATE;
        start();
        ntlmssp_set_username(*logon, user);
        EXPECT_EQ(log_on(), status);
    }
}

TEST_P(BothSides, WhoNamesNobodyHasAKeyToo) {
    server.accounts[""];
    start(nullptr);
    logon->neg_flags &= ~NTLMSSP_NEGOTIATE_LM_KEY; // there is no such key without a password
    ntlmssp_set_username(*logon, "");
    ASSERT_EQ(log_on(), NT_STATUS_OK);
    EXPECT_TRUE(logon->nt_resp.empty());
    EXPECT_EQ(logon->session_key, server.ntlmssp->session_key);
    EXPECT_EQ(pass(*logon, *server.ntlmssp), NT_STATUS_OK);
}

INSTANTIATE_TEST_SUITE_P(
    , BothSides,
    testing::Values(way{"Ntlm2", {}, 0, false}, way{"Ntlm2InSpnego", {}, 0, true},
                    way{"Ntlmv2", {"client NTLMv2 auth"}, 0, false},
                    way{"Ntlmv2InSpnego", {"client NTLMv2 auth"}, 0, true},
                    way{"Ntlm", {}, NTLMSSP_NEGOTIATE_NTLM2, false},
                    way{"NtlmWithoutKeyExchange",
                        {},
                        NTLMSSP_NEGOTIATE_NTLM2 | NTLMSSP_NEGOTIATE_KEY_EXCH,
                        true},
                    way{"FortyBits", {}, NTLMSSP_NEGOTIATE_128 | NTLMSSP_NEGOTIATE_56, false},
                    way{"LmKey",
                        {"client lanman auth", "lanman auth"},
                        NTLMSSP_NEGOTIATE_NTLM2,
                        false,
                        NTLMSSP_NEGOTIATE_LM_KEY}),
    [](const auto &info) { return info.param.name; });
