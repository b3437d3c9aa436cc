#include "base/testing.h"
#include "smb/encryption.h"
#include "smb/fake_client.h"
#include "smb/file.h"
#include "smb/readwrite.h"
#include "text/testing.h"

#include <fcntl.h>
#include <gtest/gtest.h>

namespace {

const secret password("OldPass1");

fake_profile unix_server() {
    return {.security = 15, .capabilities = 0x8080C05C, .users = {{"games", {"OldPass1"}}}};
}

} // namespace

TEST(Encryption, EverythingIsSealedOnceItIsOn) {
    fake_smb server(unix_server());
    {
        fake_client client(server);
        ASSERT_EQ(client.log_on("games", "OldPass1", "pub"), NT_STATUS_OK);
        ASSERT_EQ(cli_force_encryption(client.cli, "games", &password, ""), NT_STATUS_OK);
        EXPECT_TRUE(cli_encryption_on(client.cli));
        for (int round = 0; round < 3; round++)
            EXPECT_EQ(cli_echo(client.cli, 2, bytes_of("ping")), NT_STATUS_OK);

        smb_request echo{.command = SMBecho};
        echo.words.u16(1);
        echo.bytes.raw(bytes_of("ping"));
        ASSERT_TRUE(cli_call(client.cli, std::move(echo)));
        const DATA_BLOB &sent = client.cli->out_buf;
        EXPECT_EQ(sent.size(), 4 + 57u);
        EXPECT_EQ(hex(std::span(sent).subspan(4, 2)), "ff45");
    }
    EXPECT_EQ(server.finish(), "");
}

TEST(Encryption, LongFilesPassWhateverTheKeysAre) {
    DATA_BLOB content(300'000, 'a'), got(content.size());
    for (const uint32_t lacks : {0u, +NTLMSSP_NEGOTIATE_NTLM2}) {
        fake_profile profile = unix_server();
        profile.files["f"] = content;
        profile.sealing_lacks = lacks;
        fake_smb server(profile);
        {
            fake_client client(server);
            ASSERT_EQ(client.log_on("games", "OldPass1", "pub"), NT_STATUS_OK);
            ASSERT_EQ(cli_force_encryption(client.cli, "games", &password, ""), NT_STATUS_OK);
            uint16_t fnum = 0;
            ASSERT_EQ(cli_open(client.cli, "\\f", O_RDWR, DENY_NONE, fnum), NT_STATUS_OK);
            EXPECT_EQ(cli_read(client.cli, fnum, got, 0), ssize_t(got.size())) << lacks;
            EXPECT_TRUE(got == content);
            EXPECT_EQ(cli_write(client.cli, fnum, 0, content, 0), ssize_t(content.size()));
            std::ranges::fill(got, 0);
        }
        EXPECT_EQ(server.finish(), "");
    }
}

TEST(Encryption, AnAnswerInClearEndsTheConnection) {
    const no_log quiet;
    fake_smb server(unix_server());
    DATA_BLOB clear(39);
    put_be32(&clear[0], 35);
    put_be32(&clear[4], 0xFF534D42);
    clear[8] = SMBecho;
    server.raw(SMBecho, clear);
    fake_client client(server);
    ASSERT_EQ(client.log_on("games", "OldPass1", "pub"), NT_STATUS_OK);
    ASSERT_EQ(cli_force_encryption(client.cli, "games", &password, ""), NT_STATUS_OK);
    EXPECT_NE(cli_echo(client.cli, 1, bytes_of("ping")), NT_STATUS_OK);
    EXPECT_FALSE(cli_state_is_connected(client.cli));
}

TEST(Encryption, WhatTheServerCannotIsRefused) {
    const secret wrong("wrong");
    const struct {
        uint32_t capabilities;
        const secret *word;
        NTSTATUS status;
    } cases[] = {{0x8000C05C, &password, NT_STATUS_NOT_SUPPORTED},
                 {0x8080C05C, &wrong, NT_STATUS_WRONG_PASSWORD}};
    for (const auto &[capabilities, word, status] : cases) {
        fake_profile profile = unix_server();
        profile.capabilities = capabilities;
        fake_smb server(profile);
        fake_client client(server);
        ASSERT_EQ(client.log_on("games", "OldPass1", "pub"), NT_STATUS_OK);
        EXPECT_EQ(cli_force_encryption(client.cli, "games", word, ""), status);
        EXPECT_FALSE(cli_encryption_on(client.cli));
        EXPECT_EQ(cli_echo(client.cli, 1, bytes_of("ping")), NT_STATUS_OK);
    }
}

TEST(Encryption, PacketsThatAreNoneOfOurs) {
    cli_state *cli = cli_initialise();
    const auto logon = ntlmssp_client_start();
    cli->trans_enc = hmem_make<smb_enc_context>(cli, uint16_t(7), true, logon);
    const struct {
        const char *packet;
        NTSTATUS status;
    } cases[] = {{"85000000", NT_STATUS_OK}, // a keepalive
                 {"00000004ff454d42", NT_STATUS_INVALID_BUFFER_SIZE},
                 {"00000008ff534d4200000000", NT_STATUS_NOT_FOUND},
                 {"00000008fe534d4200000000", NT_STATUS_INVALID_NETWORK_RESPONSE},
                 {"00000008ff45060000000000", NT_STATUS_INVALID_HANDLE},
                 {"00000008ff45070000000000", NT_STATUS_BUFFER_TOO_SMALL}};
    for (const auto &[octets, status] : cases) {
        DATA_BLOB packet = unhex(octets);
        EXPECT_EQ(cli_decrypt_message(cli, packet), status) << octets;
        EXPECT_EQ(packet, unhex(octets));
    }
    DATA_BLOB marker = unhex("00000004ff534d42"); // nothing behind it
    EXPECT_EQ(cli_encrypt_message(cli, marker), NT_STATUS_BUFFER_TOO_SMALL);
    cli_shutdown(cli);
}
