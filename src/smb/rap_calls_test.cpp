#include "base/testing.h"
#include "smb/cli_lock.h"
#include "smb/fake_client.h"
#include "smb/rap_calls.h"
#include "text/testing.h"

#include <cerrno>

namespace {

// A server, as listings tell it.
const std::string box = "424f5800000000000000000000000000 0401 03100040 00000000";

struct RapCalls : testing::Test {
    fake_smb server{{.users = {{"games", {"OldPass1"}}}}};

    // What a listing gives, one entry after the other.
    std::vector<std::string> listed;
    rap_listing add = [this](const std::string &name, uint32_t type, const std::string &comment) {
        listed.push_back(name + "|" + std::to_string(type) + "|" + comment);
    };
    void answer(uint16_t opcode, const std::string &params, const std::string &data) {
        server.on_trans(SMBtrans, opcode, [=](const fake_trans &) {
            return fake_trans_reply{.params = unhex(params), .data = unhex(data)};
        });
    }
};

} // namespace

TEST_F(RapCalls, ThePasswordIsChangedAndProvedWithTheOldOne) {
    const no_log quiet;
    {
        fake_client client(server);
        ASSERT_EQ(client.log_on(), NT_STATUS_OK);
        const secret first("OldPass1"), second("a password of more than 14 characters"),
            bad("wrong");
        EXPECT_FALSE(cli_oem_change_password(client.cli, "games", second, bad));
        EXPECT_EQ(client.cli->rap_error_code, 86);
        EXPECT_EQ(cli_errstr(client.cli), "RAP86: The specified password is invalid");
        EXPECT_TRUE(cli_oem_change_password(client.cli, "games", second, first));
        EXPECT_TRUE(cli_oem_change_password(client.cli, "games", first, second));
        EXPECT_FALSE(cli_oem_change_password(client.cli, "nobody", second, first));
        EXPECT_EQ(cli_errstr(client.cli), "RAP2221: User does not exist");
    }
    EXPECT_EQ(server.finish(), "");
    EXPECT_EQ(server.logged,
              (std::vector<std::string>{"logon - NT_STATUS_OK",
                                        "password games a password of more than 14 characters",
                                        "password games OldPass1"}));
}

TEST_F(RapCalls, APasswordChangeHasThePublishedBytes) {
    answer(214, "00000000", "");
    {
        fake_client client(server);
        ASSERT_EQ(client.log_on(), NT_STATUS_OK);
        EXPECT_TRUE(
            cli_oem_change_password(client.cli, "box", secret("NewPass2"), secret("OldPass1")));
    }
    EXPECT_EQ(server.finish(), "");
    const auto sent = std::ranges::find(server.seen, 0x25, &fake_request::command);
    ASSERT_NE(sent, server.seen.end());
    const std::string bytes = hex(sent->bytes);
    const size_t params = bytes.find("d6007a735400"
                                     "4235313642313600"
                                     "626f7800"
                                     "1402");
    ASSERT_NE(params, bytes.npos);
    EXPECT_EQ(bytes.substr(params + 40 + 2 * 504), "fa764cd54a77c8ead5b347f8"
                                                   "6a9e1c7d4971d35495b2b0825861fa7f");
}

TEST_F(RapCalls, APasswordIsOnlyChangedWhenTheServerSaysSo) {
    for (const std::string silence : {"", "00"}) {
        fake_smb taciturn;
        taciturn.on_trans(SMBtrans, 214, [silence](const fake_trans &) {
            return fake_trans_reply{.params = unhex(silence)};
        });
        fake_client client(taciturn);
        ASSERT_EQ(client.log_on(), NT_STATUS_OK);
        EXPECT_FALSE(
            cli_oem_change_password(client.cli, "box", secret("NewPass2"), secret("OldPass1")));
        EXPECT_EQ(cli_errstr(client.cli), "NT_STATUS_INVALID_NETWORK_RESPONSE");
    }
}

TEST_F(RapCalls, AnErrorBesideItsStatusIsNoSuccess) {
    const no_log quiet;
    server.on_trans(SMBtrans, 214, [](const fake_trans &) {
        return fake_trans_reply{.status = uint32_t(NT_STATUS_MORE_PROCESSING_REQUIRED),
                                .params = {0, 0}};
    });
    fake_client client(server);
    ASSERT_EQ(client.log_on(), NT_STATUS_OK);
    EXPECT_FALSE(
        cli_oem_change_password(client.cli, "box", secret("NewPass2"), secret("OldPass1")));
}

TEST_F(RapCalls, APasswordThatTheDosCharsetLacksIsNotSent) {
    const no_log quiet;
    {
        fake_client client(server);
        ASSERT_EQ(client.log_on(), NT_STATUS_OK);
        for (const auto &[fresh, old] : {std::pair{"пароль", "OldPass1"}, {"NewPass2", "пароль"}}) {
            EXPECT_FALSE(cli_oem_change_password(client.cli, "games", secret(fresh), secret(old)));
            EXPECT_EQ(cli_nt_error(client.cli), NT_STATUS_ILL_FORMED_PASSWORD);
        }
        EXPECT_FALSE(cli_oem_change_password(client.cli, std::string(255, 'u'), secret("NewPass2"),
                                             secret("OldPass1")));
    }
    EXPECT_EQ(server.finish(), "");
    EXPECT_EQ(std::ranges::count(server.seen, 0x25, &fake_request::command), 0);
}

TEST_F(RapCalls, SharesAreListedAsFarAsTheyAreSound) {
    answer(0, "ea00 0010 0300 0300",
           "4441544100000000000000000000 0000 00100000" // DATA
           "4950432400000000000000000000 0300 3c100000" // IPC$
           "4261640000000000000000000000 0000 00090000" // points outside
           "4d792066696c657300");
    fake_client client(server);
    ASSERT_EQ(client.log_on(), NT_STATUS_OK);
    EXPECT_EQ(cli_RNetShareEnum(client.cli, add), 3);
    EXPECT_EQ(cli_errstr(client.cli), "NT_STATUS_OK");
    EXPECT_EQ(listed, (std::vector<std::string>{"DATA|0|", "IPC$|3|My files"}));
}

TEST_F(RapCalls, TheirStatusDoesNotHideTheNextReason) {
    answer(0, "ea00 0000 0000 0300", "");
    fake_client client(server);
    ASSERT_EQ(client.log_on(), NT_STATUS_OK);
    EXPECT_EQ(cli_RNetShareEnum(client.cli, add), 0);
    EXPECT_FALSE(cli_lock(client.cli, 5, uint64_t{1} << 32, 1, 0, WRITE_LOCK)); // sends nothing
    EXPECT_EQ(cli_errstr(client.cli), "NT_STATUS_INVALID_PARAMETER");
}

TEST_F(RapCalls, ServersAreListedInSeveralCallsAndOnceEach) {
    const std::string pc = "50430000000000000000000000000000 0401 01000000 1a000000";
    answer(104, "ea00 0000 0100 0300", box + "6100");
    answer(215, "0000 0000 0200 0300", box + pc + "6100");
    {
        fake_client client(server);
        ASSERT_EQ(client.log_on(), NT_STATUS_OK);
        EXPECT_TRUE(cli_NetServerEnum(client.cli, "work", 0xFFFFFFFF, add));
        EXPECT_EQ(errno, 0);
    }
    EXPECT_EQ(server.finish(), "");
    EXPECT_EQ(listed.size(), 2u);
    const auto last =
        std::ranges::find(server.seen.rbegin(), server.seen.rend(), 0x25, &fake_request::command);
    EXPECT_NE(hex(last->bytes)
                  .find("574f524b00"
                        "424f5800"),
              std::string::npos); // WORK, after BOX
}

TEST_F(RapCalls, AServerThatRepeatsItselfIsLeft) {
    for (const uint16_t opcode : {104, 215})
        answer(opcode, "ea00 0000 0100 ffff", box + "6100");
    fake_client client(server);
    ASSERT_EQ(client.log_on(), NT_STATUS_OK);
    EXPECT_TRUE(cli_NetServerEnum(client.cli, "WORK", 1, add));
    EXPECT_EQ(listed.size(), 1u);
}

TEST_F(RapCalls, NoServerIsAFailureWithAReason) {
    answer(104, "0000 0000 0000 0000", "");
    fake_client client(server);
    ASSERT_EQ(client.log_on(), NT_STATUS_OK);
    EXPECT_FALSE(cli_NetServerEnum(client.cli, "WORK", 1, add));
    EXPECT_EQ(errno, ENOENT);
    EXPECT_FALSE(cli_NetServerEnum(client.cli, "\u0436", 1, add)); // not in the DOS charset
    EXPECT_EQ(errno, EINVAL);
}

TEST_F(RapCalls, ALogonTellsThePrivileges) {
    answer(132, "0000 0000", std::string(48, '0') + "0200" + std::string(20, '0'));
    {
        fake_client client(server);
        ASSERT_EQ(client.log_on(), NT_STATUS_OK);
        EXPECT_TRUE(cli_NetWkstaUserLogon(client.cli, "games", "box"));
        EXPECT_EQ(client.cli->user_privileges, 2);
        EXPECT_FALSE(cli_NetWkstaUserLogon(client.cli, std::string(39, 'u'), "box"));
        EXPECT_FALSE(cli_NetWkstaUserLogon(client.cli, "m\xfcller", "box"));
    }
    EXPECT_EQ(server.finish(), "");
    const auto sent = std::ranges::find(server.seen, 0x25, &fake_request::command);
    ASSERT_NE(sent, server.seen.end());
    EXPECT_NE(hex(sent->bytes)
                  .find("0100"
                        "47414d4553" +
                        std::string(66, '0') + "424f58" + std::string(26, '0') + "ffffffff"),
              std::string::npos);
}
