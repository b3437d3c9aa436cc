#include "base/testing.h"
#include "config/loadparm.h"
#include "crypto/pw_buffer.h"
#include "rpc/cli_samr.h"
#include "rpc/init_samr.h"
#include "rpc/loopback.h"
#include "text/testing.h"

#include <gtest/gtest.h>

class CliSamr : public testing::Test {
  protected:
    std::map<std::string, test_account> users{{"user", {"Password"}}};
    rpc_peer peer{&users};
    hmem_frame frame;
    rpc_pipe_client *client = loopback_client(frame, peer, ndr_table_samr);
    const secret before{"Password"}, after{"SecREt01"};

    CliSamr() {
        EXPECT_EQ(rpc_pipe_bind(client, std::make_unique<cli_pipe_auth_data>()), NT_STATUS_OK);
    }
    ~CliSamr() {
        EXPECT_EQ(peer.faults, "");
        lp_do_parameter(-1, "client lanman auth", "no");
    }
    // Keeps the next request of this kind.
    template <class T> void keep(T &call) {
        peer.on<T>(ndr_table_samr, [&call](T &received) { call = received; });
    }
};

static std::string hex(const std::optional<samr_Password> &value) {
    return value ? ::hex(value->hash.bytes()) : "none";
}

TEST_F(CliSamr, TheServerTakesTheNewPasswordForTheOldOne) {
    EXPECT_EQ(rpccli_samr_chgpasswd_user2(client, "HOME\\user", after, before), NT_STATUS_OK);
    EXPECT_EQ(users["user"].password, "SecREt01");
    EXPECT_EQ(rpccli_samr_chgpasswd_user2(client, "user", before, before),
              NT_STATUS_WRONG_PASSWORD);
    EXPECT_EQ(users["user"].password, "SecREt01");
}

TEST_F(CliSamr, ASealedChangeIsOnePacket) {
    client = loopback_client(frame, peer, ndr_table_samr);
    ASSERT_EQ(rpc_pipe_bind(client, rpccli_ntlmssp_bind_data(PIPE_AUTH_TYPE_NTLMSSP,
                                                             DCERPC_AUTH_LEVEL_PRIVACY, "", "user",
                                                             &before)),
              NT_STATUS_OK);
    EXPECT_EQ(rpccli_samr_chgpasswd_user2(client, "user", after, before), NT_STATUS_OK);
    const DATA_BLOB &packet = loopback_of(client).sent.back();
    ASSERT_EQ(packet.size(), 1200u);
    EXPECT_EQ(get_le32(&packet[16]), 1148u); // of arguments
    EXPECT_EQ(packet[1200 - 16 - 8 + 2], 4); // padding
}

TEST_F(CliSamr, LmHashesTravelOnlyIfAllowedAndIfBothPasswordsHaveOne) {
    const std::string none(32, '0');
    struct {
        const char *lanman, *password;
        std::string verifier;
    } cases[] = {
        {"no", "SecREt01", none},
        {"yes", "SecREt01", "46fe4f60a85029eb2760f87fec97c777"},
        {"yes", "fifteen letters", none},
    };
    samr_ChangePasswordUser2 call;
    keep(call);
    for (const auto &c : cases) {
        lp_do_parameter(-1, "client lanman auth", c.lanman);
        EXPECT_EQ(rpccli_samr_chgpasswd_user2(client, "user", secret(std::string_view(c.password)),
                                              before),
                  NT_STATUS_OK);
        EXPECT_EQ(call.in.lm_change, 1);
        EXPECT_EQ(hex(call.in.lm_verifier), c.verifier);
        EXPECT_EQ(all_zero(call.in.lm_password->data.bytes()), c.verifier == none);
    }
    lp_do_parameter(-1, "client lanman auth", "no");
    EXPECT_EQ(rpccli_samr_chgpasswd_user2(client, "user", after, before), NT_STATUS_OK);
    EXPECT_EQ(hex(call.in.nt_verifier), "9c177379ec1b5a11a8140c7a5070040c");
    EXPECT_EQ(call.in.server->string, "\\\\SRV");
}

TEST_F(CliSamr, APasswordThatTheServerWouldStoreAsAnotherOneIsNotSent) {
    const size_t sent = loopback_of(client).sent.size();
    EXPECT_EQ(rpccli_samr_chgpasswd_user2(client, "user", secret("\xFF\xFE"), before),
              NT_STATUS_ILL_FORMED_PASSWORD);
    EXPECT_EQ(rpccli_samr_chgpasswd_user2(client, "user", secret(std::string(300, 'a')), before),
              NT_STATUS_ILL_FORMED_PASSWORD);
    EXPECT_EQ(rpccli_samr_chgpasswd_user(client, {}, secret("n\xFFw"), before),
              NT_STATUS_ILL_FORMED_PASSWORD);
    EXPECT_EQ(rpccli_samr_chng_pswd_auth_crap(client, "user", secret(size_t{516}),
                                              secret(size_t{16}), secret(size_t{515}),
                                              secret(size_t{16})),
              NT_STATUS_INVALID_PARAMETER);
    EXPECT_EQ(loopback_of(client).sent.size(), sent);
}

TEST_F(CliSamr, OnAHandleEachHashGoesUnderAnother) {
    samr_ChangePasswordUser call;
    keep(call);
    EXPECT_EQ(rpccli_samr_chgpasswd_user(client, {1, {2}}, after, before), NT_STATUS_OK);
    EXPECT_EQ(call.in.user_handle, (policy_handle{1, {2}}));
    const std::string sent[] = {hex(call.in.old_lm_crypted), hex(call.in.new_lm_crypted),
                                hex(call.in.old_nt_crypted), hex(call.in.new_nt_crypted),
                                hex(call.in.nt_cross),       hex(call.in.lm_cross)};
    const std::string expected[] = {
        "489f2de97b76211ca121c21977ed7b33", "931dfe974b120f124feba8bdff2bd875",
        "9c177379ec1b5a11a8140c7a5070040c", "05a0b545743d45b547c2872bf2848682",
        "df33b9b8971eb0136ada3a71cc42ff82", "7b438be54a15d88876d59b921783fc67"};
    for (size_t i = 0; i < std::size(sent); i++)
        EXPECT_EQ(sent[i], expected[i]) << i;
}

struct terse : samr_ChangePasswordUser3 { // of a server that answers something else
    static void ndr_out(auto &v, auto &r) {
        uint32_t pointer = 0x20000;
        v("pointer", pointer);
        v("result", r.out.result);
    }
};

TEST_F(CliSamr, TheServerMayTellWhyItRejectsAPassword) {
    std::optional<samr_DomInfo1> policy;
    std::optional<uint32_t> reason;
    peer.on<samr_ChangePasswordUser3>(ndr_table_samr, [](samr_ChangePasswordUser3 &call) {
        call.out.policy = {.min_password_length = 9};
        call.out.reason = 1;
        call.out.result = NT_STATUS_PASSWORD_RESTRICTION;
    });
    EXPECT_EQ(rpccli_samr_chgpasswd_user3(client, "user", after, before, policy, reason),
              NT_STATUS_PASSWORD_RESTRICTION);
    ASSERT_TRUE(policy && reason);
    EXPECT_EQ(policy->min_password_length, 9);
    EXPECT_EQ(*reason, 1u);

    peer.on<terse>(ndr_table_samr,
                   [](terse &call) { call.out.result = NT_STATUS_PASSWORD_RESTRICTION; });
    EXPECT_EQ(rpccli_samr_chgpasswd_user3(client, "user", after, before, policy, reason),
              NT_STATUS_PASSWORD_RESTRICTION);
    EXPECT_FALSE(policy || reason);
}

TEST_F(CliSamr, TheNewestConnectThatTheServerKnowsIsTaken) {
    no_log quiet;
    policy_handle handle;
    const auto answer = [](uint32_t number) {
        return [number](auto &call) {
            EXPECT_EQ(call.in.system_name, "\\\\SRV");
            call.out.connect_handle = {0, {number}};
            if constexpr (requires { call.out.level; })
                call.out.level = call.in.level;
        };
    };
    EXPECT_EQ(uint32_t(rpccli_try_samr_connects(client, 1, handle)), 0x1C010002u);
    peer.on<samr_Connect2>(ndr_table_samr, answer(2));
    EXPECT_EQ(rpccli_try_samr_connects(client, 1, handle), NT_STATUS_OK);
    EXPECT_EQ(handle.uuid.time_low, 2u);
    peer.on<samr_Connect4>(ndr_table_samr, answer(4));
    EXPECT_EQ(rpccli_try_samr_connects(client, 1, handle), NT_STATUS_OK);
    EXPECT_EQ(handle.uuid.time_low, 4u);
    peer.on<samr_Connect5>(ndr_table_samr, answer(5));
    EXPECT_EQ(rpccli_try_samr_connects(client, 1, handle), NT_STATUS_OK);
    EXPECT_EQ(handle.uuid.time_low, 5u);
}

TEST(InitSamr, BuffersOpenWithTheKeyAndNeverLookAlike) {
    const secret password("NewPass2"), key("a key of some length");
    samr_CryptPasswordEx one, other;
    ASSERT_EQ(init_samr_CryptPasswordEx(password, key, one), NT_STATUS_OK);
    ASSERT_EQ(init_samr_CryptPasswordEx(password, key, other), NT_STATUS_OK);
    EXPECT_FALSE(one.data == other.data);
    const std::span<uint8_t, PW_BUFFER_SIZE + 16> bytes(one.data.data(), PW_BUFFER_SIZE + 16);
    encode_or_decode_arc4_passwd_buffer(bytes, key.bytes());
    secret opened;
    EXPECT_TRUE(decode_pw_buffer(bytes.first<PW_BUFFER_SIZE>(), opened, CHARSET_UTF16LE));
    EXPECT_EQ(opened.text(), "NewPass2");

    netr_CryptPassword apart;
    ASSERT_EQ(init_netr_CryptPassword(password, key, apart), NT_STATUS_OK);
    ASSERT_EQ(apart.data.size(), 512u);
    secret joined = apart.data;
    joined.resize(PW_BUFFER_SIZE);
    put_le32(joined.data() + 512, apart.length);
    const std::span<uint8_t, PW_BUFFER_SIZE> buffer(joined.data(), PW_BUFFER_SIZE);
    ASSERT_TRUE(arcfour_crypt_blob(buffer, key.bytes()));
    EXPECT_TRUE(decode_pw_buffer(buffer, opened, CHARSET_UTF16LE));
    EXPECT_EQ(opened.text(), "NewPass2");

    samr_CryptPassword none;
    EXPECT_EQ(init_samr_CryptPassword(password, secret(), none), NT_STATUS_NO_USER_SESSION_KEY);
    EXPECT_EQ(init_samr_CryptPasswordEx(password, secret(), one), NT_STATUS_NO_USER_SESSION_KEY);
}
