#include "base/testing.h"
#include "config/loadparm.h"
#include "smb/fake_client.h"
#include "smb/session.h"
#include "text/charcnv.h"
#include "text/testing.h"

#include <gtest/gtest.h>

namespace {

constexpr uint32_t EXTENDED = 0x8000C05C, PLAIN = 0x0000C05C;
const fake_profile games{.users = {{"games", {"OldPass1"}}}};

struct Session : testing::Test {
    ~Session() override {
        for (const std::string &name : changed)
            EXPECT_TRUE(lp_do_parameter(-1, name, "no"));
    }
    void set(const std::string &name, bool value = true) {
        EXPECT_TRUE(lp_do_parameter(-1, name, value ? "yes" : "no"));
        changed.push_back(name);
    }
    std::vector<std::string> changed;
};

fake_profile with(fake_profile profile, auto... changes) {
    (changes(profile), ...);
    return profile;
}
auto dialect(uint16_t index) {
    return [=](fake_profile &profile) { profile.dialect = index; };
}
auto security(uint8_t mode) {
    return [=](fake_profile &profile) { profile.security = mode; };
}
auto capabilities(uint32_t bits) {
    return [=](fake_profile &profile) { profile.capabilities = bits; };
}

} // namespace

TEST_F(Session, EveryResponseLogsOnAndItsKeySigns) {
    for (const bool ntlmv2 : {false, true})
        for (const bool lanman : {false, true})
            for (const uint32_t bits : {EXTENDED, PLAIN, PLAIN & ~CAP_UNICODE})
                for (const uint8_t mode : {3, 7, 15}) {
                    SCOPED_TRACE(testing::Message() << "NTLMv2 " << ntlmv2 << ", LANMAN " << lanman
                                                    << std::hex << ", " << bits << ", " << +mode);
                    set("client NTLMv2 auth", ntlmv2);
                    set("client lanman auth", lanman);
                    fake_smb server(with(games, capabilities(bits), security(mode)));
                    {
                        fake_client client(server);
                        EXPECT_EQ(client.log_on("HOME\\games", "OldPass1"), NT_STATUS_OK);
                        EXPECT_EQ(client.cli->user_session_key.size(), 16u);
                        EXPECT_EQ(client.cli->user_name, "games");
                        EXPECT_EQ(client.cli->server_lanman, "TestServer");
                        EXPECT_EQ(client_is_signing_on(client.cli), mode > 3);
                        EXPECT_EQ(cli_echo(client.cli, 1, bytes_of("more")), NT_STATUS_OK);
                    }
                    EXPECT_EQ(server.finish(), "");
                }
}

TEST_F(Session, ARefusalIsToldAsItIsAndAnotherLogonMayFollow) {
    for (const uint32_t bits : {EXTENDED, PLAIN})
        for (const uint8_t mode : {3, 15}) {
            fake_smb server(with(games, capabilities(bits), security(mode), [](fake_profile &p) {
                p.users["late"] = {"OldPass1", NT_STATUS_PASSWORD_EXPIRED};
            }));
            {
                fake_client client(server);
                EXPECT_EQ(client.log_on("games", "wrong"), NT_STATUS_LOGON_FAILURE);
                EXPECT_EQ(cli_errstr(client.cli), "NT_STATUS_LOGON_FAILURE");
                const secret password("OldPass1");
                EXPECT_EQ(cli_session_setup(client.cli, "m\xfcller", &password, ""),
                          NT_STATUS_INVALID_ACCOUNT_NAME);
                EXPECT_EQ(cli_session_setup(client.cli, "late", &password, ""),
                          NT_STATUS_PASSWORD_EXPIRED);
                EXPECT_EQ(cli_session_setup(client.cli, "", nullptr, ""), NT_STATUS_OK);
                EXPECT_EQ(client.cli->user_name, "");
                EXPECT_EQ(cli_tcon_andx(client.cli, "IPC$", "IPC", nullptr), NT_STATUS_OK);
                EXPECT_EQ(client.cli->device, "IPC");
            }
            EXPECT_EQ(server.finish(), "");
        }
}

TEST_F(Session, OnlyWhatIsSentOfANameMustBeText) {
    fake_smb server(games);
    {
        fake_client client(server);
        EXPECT_EQ(client.log_on("games@d\xfcm", "OldPass1"), NT_STATUS_OK);
    }
    EXPECT_EQ(server.finish(), "");
}

TEST_F(Session, OldServersGetTheOldForms) {
    for (const char *name : {"client lanman auth", "client plaintext auth"})
        set(name);
    for (const uint16_t index : {2, 6, 9})
        for (const uint8_t mode : {0, 1, 2, 3}) { // by share or by user, in clear or hashed
            SCOPED_TRACE(testing::Message() << index << " " << +mode);
            fake_smb server(with(games, dialect(index), security(mode), capabilities(PLAIN)));
            {
                fake_client client(server);
                EXPECT_EQ(client.log_on("games", "OldPass1"), NT_STATUS_OK);
                EXPECT_EQ(cli_tdis(client.cli), true);
                EXPECT_EQ(client.cli->tid, 0xFFFF);
                EXPECT_TRUE(cli_ulogoff(client.cli));
                EXPECT_EQ(client.cli->uid, 0xFFFF);
            }
            EXPECT_EQ(server.finish(), "");
        }
}

TEST_F(Session, NoWeakFormUnlessItIsAllowed) {
    const no_log quiet;
    const struct {
        uint16_t dialect;
        uint8_t security;
        const char *allowed, *password;
        NTSTATUS status;
        size_t logons; // that were sent
    } cases[] = {{6, 3, "client plaintext auth", "OldPass1", NT_STATUS_ACCESS_DENIED, 0},
                 {6, 1, "client lanman auth", "OldPass1", NT_STATUS_ACCESS_DENIED, 0},
                 {9, 1, "client lanman auth", "OldPass1", NT_STATUS_ACCESS_DENIED, 0},
                 {9, 2, "client plaintext auth", "OldPass1", NT_STATUS_ACCESS_DENIED, 1},
                 {9, 0, "client lanman auth", "OldPass1", NT_STATUS_ACCESS_DENIED, 1},
                 {6, 3, "client lanman auth", "FifteenLetters!", NT_STATUS_ACCESS_DENIED, 0},
                 {9, 2, "client lanman auth", "", NT_STATUS_OK, 1}};
    for (const auto &[index, mode, allowed, password, status, logons] : cases) {
        SCOPED_TRACE(testing::Message() << index << " " << +mode << " " << allowed);
        for (const char *name : {"client lanman auth", "client plaintext auth"})
            set(name, std::string_view(name) == allowed);
        fake_smb server(with(games, dialect(index), security(mode), capabilities(PLAIN)));
        {
            fake_client client(server);
            EXPECT_EQ(client.log_on("games", password), status);
            EXPECT_EQ(cli_is_error(client.cli), status != NT_STATUS_OK);
        }
        EXPECT_EQ(server.finish(), "");
        EXPECT_EQ(std::ranges::count(server.seen, SMBsesssetupX, &fake_request::command),
                  ptrdiff_t(logons));
    }
}

TEST_F(Session, ThePathOfAShareIsWrittenInCapitals) {
    fake_smb server(games);
    {
        fake_client client(server);
        EXPECT_EQ(client.log_on("games", "OldPass1", "pub"), NT_STATUS_OK);
        EXPECT_EQ(client.cli->share, "pub");
        EXPECT_EQ(cli_tcon_andx(client.cli, "d\xfcm", "?????", nullptr), NT_STATUS_NO_MEMORY);
    }
    EXPECT_EQ(server.finish(), "");
    const auto request = std::ranges::find(server.seen, SMBtconX, &fake_request::command);
    ASSERT_NE(request, server.seen.end());
    EXPECT_EQ(hex(request->words), "ff00000008000100"); // the password is its terminator
    EXPECT_EQ(hex(request->bytes), "00"
                                   "5c005c005300450052005600450052005c005000550042000000"
                                   "3f3f3f3f3f00");
}

TEST_F(Session, TheLogonTellsWhatWeCanDo) {
    for (const uint32_t bits : {EXTENDED, PLAIN})
        for (const bool old_errors : {false, true}) {
            fake_smb server(with(games, capabilities(bits | 0x3A3)));
            {
                fake_client client(server);
                client.cli->force_dos_errors = client.cli->use_level2_oplocks = old_errors;
                EXPECT_EQ(client.log_on("games@HOME", "OldPass1"),
                          bits == EXTENDED ? NT_STATUS_OK : NT_STATUS_LOGON_FAILURE);
            }
            EXPECT_EQ(server.finish(), "");
            const DATA_BLOB &words = server.seen.at(1).words;
            const bool extended = words.size() == 24;
            EXPECT_EQ(extended, bits == EXTENDED);
            EXPECT_EQ(get_le32(&words[words.size() - 4]),
                      0xC01Cu | (old_errors ? 0x80 : 0x40) | (extended ? 0x80000000 : 0));
            EXPECT_EQ(get_le32(&words[10]), extended ? 0 : 0x01020304u);
        }
}

TEST_F(Session, APasswordThatTheDosCharsetLacksIsNotSent) {
    for (const char *name : {"client lanman auth", "client plaintext auth"})
        set(name);
    fake_smb server(with(games, dialect(6), security(1)));
    {
        fake_client client(server);
        EXPECT_EQ(client.log_on("games", "пароль"), NT_STATUS_NO_MEMORY);
    }
    EXPECT_EQ(server.finish(), "");
    EXPECT_EQ(server.seen.size(), 1u);
}

TEST_F(Session, TheTreeTellsItsKind) {
    fake_smb server(games);
    server.on(SMBtconX, [](const fake_request &) {
        return std::vector<fake_reply>{{.words = fake_words({0xFF, 0, 3}), .bytes = {'A', ':', 0}}};
    });
    fake_client client(server);
    EXPECT_EQ(client.log_on("games", "OldPass1", "pub"), NT_STATUS_OK);
    EXPECT_EQ(client.cli->device, "A:");
    EXPECT_TRUE(client.cli->dfs_root && client.cli->win95_server);
}

TEST_F(Session, ALetterThatEndsInABackslashSeparatesNothing) {
    set_charsets("CP932", "LOCALE", "CP850");
    const std::string name = "\x83\x5C"; // one letter
    for (const std::string domain : {"", "HOME\\"}) {
        fake_smb server({.users = {{name, {"OldPass1"}}}});
        {
            fake_client client(server);
            EXPECT_EQ(client.log_on(domain + name, "OldPass1"), NT_STATUS_OK);
            EXPECT_EQ(client.cli->user_name, name);
        }
        EXPECT_EQ(server.finish(), "");
    }
    set_charsets("UTF-8", "LOCALE", "CP850");
}

TEST_F(Session, ResponsesOfTheCallerAreSentAsTheyAre) {
    fake_smb server(with(games, capabilities(PLAIN)));
    const secret lm(std::string(24, 'l')), nt(std::string(24, 'n'));
    {
        fake_client client(server);
        ASSERT_EQ(cli_negprot(client.cli), NT_STATUS_OK);
        EXPECT_EQ(cli_session_setup(client.cli, "games", &lm, "", &nt), NT_STATUS_LOGON_FAILURE);
    }
    EXPECT_EQ(server.finish(), "");
    ASSERT_EQ(server.seen.at(1).command, SMBsesssetupX);
    EXPECT_TRUE(std::ranges::equal(std::span(server.seen[1].bytes).first(48),
                                   bytes_of(std::string(24, 'l') + std::string(24, 'n'))));
}

TEST_F(Session, AServerThatLetsUsInUnprovedIsNotTrusted) {
    fake_smb server(games);
    server.on(SMBsesssetupX, [](const fake_request &) {
        const DATA_BLOB accepted = unhex("a1073005a0030a0100");
        return std::vector<fake_reply>{
            {.words = fake_words({0xFF, 0, 0, uint16_t(accepted.size())}), .bytes = accepted}};
    });
    fake_client client(server);
    EXPECT_EQ(client.log_on("games", "OldPass1"), NT_STATUS_INVALID_NETWORK_RESPONSE);
    EXPECT_EQ(client.cli->uid, 0);
}

TEST_F(Session, AChallengeThatIsTooShortGetsNoAnswer) {
    fake_smb server(with(games, capabilities(PLAIN)));
    fake_client client(server);
    ASSERT_EQ(cli_negprot(client.cli), NT_STATUS_OK);
    client.cli->negotiate_blob.resize(7);
    const secret password("OldPass1");
    EXPECT_EQ(cli_session_setup(client.cli, "games", &password, ""),
              NT_STATUS_INVALID_NETWORK_RESPONSE);
}
