#include "auth/schannel.h"
#include "auth/test_fixture.h"
#include "base/testing.h"
#include "crypto/password_hash.h"

namespace {

netr_Credential credential(const char *digits) { return {unhex<8>(digits)}; }

struct Netlogon
    : known_machine { // a machine with the password "Password" and its domain controller
    const netr_Credential here = credential("0102030405060708"),
                          there = credential("1112131415161718");
    std::array<uint8_t, 16> password;
    netr_Credential initial, answer;
    netlogon_creds_CredentialState client;
    std::optional<netlogon_creds_CredentialState> server;

    Netlogon() {
        set_clock_source([]() { return timeval{0x5f000000, 0}; });
        E_md4hash("Password", password);
        start(NETLOGON_NEG_STRONG_KEYS);
    }
    void start(uint32_t flags) {
        client = netlogon_creds_client_init("PC1$", "PC1", here, there, password, initial, flags);
        server = netlogon_creds_server_init("PC1$", "PC1", 2, here, there, password, initial,
                                            answer, flags);
    }
};

secret key_of(const char *digits) { return secret{std::span<const uint8_t>(unhex(digits))}; }

} // namespace

TEST_F(Netlogon, SessionKeysAreAsPublished) {
    const auto machine_password = unhex<16>("31a590170a351fd51148b2a10af2c305");
    for (const auto &[flags, key] :
         {std::pair(uint32_t(NETLOGON_NEG_STRONG_KEYS), "eefe8f40007a2eeb6843d0d30a5be2e3"),
          {0, "d7a9363828c864190000000000000000"}}) {
        const auto creds = netlogon_creds_client_init("", "", credential("3a0390a46d0c3d4f"),
                                                      credential("0c4c13d16041c860"),
                                                      machine_password, initial, flags);
        EXPECT_EQ(hex(creds.session_key.bytes()), key);
    }
}

TEST_F(Netlogon, ClientAndServerMoveTheChainTogether) {
    EXPECT_EQ(hex(initial.data), "21e663717470281c");
    ASSERT_TRUE(server);
    EXPECT_TRUE(netlogon_creds_client_check(client, &answer));

    netr_Authenticator call, reply;
    netlogon_creds_client_authenticator(client, call);
    EXPECT_EQ(hex(call.cred.data), "888fb72b1961abfb");
    EXPECT_EQ(call.timestamp, 0x5f000002u);
    for (int calls = 0; calls < 3; calls++) {
        ASSERT_EQ(netlogon_creds_server_step_check(&*server, &call, &reply), NT_STATUS_OK);
        if (calls == 0) {
            EXPECT_EQ(hex(reply.cred.data), "163bac5f62181ace");
        }
        EXPECT_TRUE(netlogon_creds_client_check(client, &reply.cred));
        netlogon_creds_client_authenticator(client, call);
    }
    EXPECT_FALSE(netlogon_creds_client_check(client, &reply.cred)); // of the call before
    EXPECT_FALSE(netlogon_creds_client_check(client, nullptr));

    call.cred.data[0] ^= 1;
    EXPECT_EQ(netlogon_creds_server_step_check(&*server, &call, &reply), NT_STATUS_ACCESS_DENIED);
    EXPECT_EQ(reply.cred, netr_Credential());
    EXPECT_EQ(reply.timestamp, 0u);
}

TEST_F(Netlogon, AWrongMachinePasswordEndsTheChainBeforeItBegins) {
    password[3] ^= 1;
    EXPECT_FALSE(netlogon_creds_server_init("PC1$", "PC1", 2, here, there, password, initial,
                                            answer, NETLOGON_NEG_STRONG_KEYS));
}

TEST_F(Netlogon, KeysOfALogonTravelAsTheFlagsSay) {
    const secret user_key = key_of("000102030405060708090a0b0c0d0e0f"),
                 lm_key = key_of("1011121314151617");
    for (uint32_t flags : {NETLOGON_NEG_STRONG_KEYS, NETLOGON_NEG_ARCFOUR}) {
        start(flags);
        netr_SamBaseInfo info;
        info.key = user_key;
        info.LMSessKey = lm_key;
        if (flags & NETLOGON_NEG_ARCFOUR) {
            netlogon_creds_arcfour_crypt(client, {info.key.data(), 16});
            netlogon_creds_arcfour_crypt(client, {info.LMSessKey.data(), 8});
        } else {
            netlogon_creds_des_encrypt_LMKey(client, bytes_out<8>(info.LMSessKey.data(), 8));
        }
        const netr_SamBaseInfo sent = info;
        netlogon_creds_decrypt_samlogon(*server, 6, &info);
        EXPECT_EQ(info.LMSessKey, sent.LMSessKey);
        netlogon_creds_decrypt_samlogon(*server, 3, &info);
        EXPECT_EQ(info.key, user_key);
        EXPECT_EQ(info.LMSessKey, lm_key);

        netr_SamBaseInfo none;
        none.LMSessKey = secret(size_t(8));
        netlogon_creds_decrypt_samlogon(*server, 3, &none);
        EXPECT_TRUE(none.key.empty());
        EXPECT_TRUE(all_zero(none.LMSessKey.bytes()));
    }
    samr_Password hash{user_key};
    netlogon_creds_des_encrypt(client, hash);
    EXPECT_NE(hash.hash, user_key);
    netlogon_creds_des_decrypt(*server, hash);
    EXPECT_EQ(hash.hash, user_key);
}

// ---- schannel

namespace {

const DATA_BLOB clear = unhex("101112131415161718191a1b1c1d1e1f");

struct Schannel : known_machine {
    schannel_state here, there;

    Schannel() {
        set_random_source([](std::span<uint8_t> out) {
            std::ranges::copy(unhex("1122334455667788"), out.begin());
        });
        here.creds.session_key = there.creds.session_key =
            key_of("000102030405060708090a0b0c0d0e0f");
        there.initiator = false;
    }
};

} // namespace

TEST_F(Schannel, TokensSignAndSealForThePeerAlone) {
    for (const auto &[seal, made, sent] :
         {std::tuple(false, "7700ffffffff0000 2d701b5ddcb1712d 6ff1e90e789c31af 0000000000000000",
                     "101112131415161718191a1b1c1d1e1f"),
          {true, "77007a00ffff0000 eef787d63c1ed358 c344e7e4522e7d80 1eac0a978285cacb",
           "1f9f2bc0c3f6ab5419df8e16bed4f63c"}}) {
        here.seq_num = there.seq_num = 0;
        DATA_BLOB data = clear, token;
        ASSERT_EQ(netsec_outgoing_packet(here, seal, data, token), NT_STATUS_OK);
        EXPECT_EQ(hex(token), hex(unhex(made)));
        EXPECT_EQ(hex(data), sent);

        schannel_state not_the_peer = there;
        not_the_peer.initiator = true;
        DATA_BLOB copy = data;
        EXPECT_EQ(netsec_incoming_packet(not_the_peer, seal, copy, token), NT_STATUS_ACCESS_DENIED);

        EXPECT_EQ(netsec_incoming_packet(there, seal, data, token), NT_STATUS_OK);
        EXPECT_EQ(data, clear);
        EXPECT_EQ(netsec_incoming_packet(there, seal, data, token), NT_STATUS_ACCESS_DENIED);
    }
}

TEST_F(Schannel, OnlyASealedTokenNeedsItsConfounder) {
    for (bool seal : {false, true}) {
        DATA_BLOB data = clear, token;
        here.seq_num = there.seq_num = 7;
        ASSERT_EQ(netsec_outgoing_packet(here, seal, data, token), NT_STATUS_OK);
        EXPECT_EQ(netsec_incoming_packet(there, seal, data, std::span(token).first(24)),
                  seal ? NT_STATUS_ACCESS_DENIED : NT_STATUS_OK);
        EXPECT_EQ(netsec_incoming_packet(there, seal, data, std::span(token).first(23)),
                  NT_STATUS_ACCESS_DENIED);
    }
}

TEST_F(Schannel, TheBindNamesDomainAndComputer) {
    NL_AUTH_MESSAGE message;
    message.Flags = NL_FLAG_OEM_NETBIOS_DOMAIN_NAME | NL_FLAG_OEM_NETBIOS_COMPUTER_NAME;
    message.oem_netbios_domain = "HOME";
    message.oem_netbios_computer = "BOX";
    DATA_BLOB blob;
    ASSERT_EQ(ndr_push_struct_blob(blob, message), NDR_ERR_SUCCESS);
    EXPECT_EQ(hex(blob), hex(unhex("00000000 03000000 484f4d4500 424f5800")));

    no_log quiet;
    message.Flags |= NL_FLAG_UTF8_DNS_HOST_NAME;
    EXPECT_NE(ndr_push_struct_blob(blob, message), NDR_ERR_SUCCESS);
}
