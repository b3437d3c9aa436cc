// What a server says to the SMB client. The first letter of an input chooses who reads the rest:
//   w  a client that walks the whole road: negotiation, logon, share, file, transactions, goodbye
//   t  one transaction of each kind
//   p  the reader of packets
#include "base/time.h"
#include "recorded.h"
#include "smb/connect.h"
#include "smb/operations.h"
#include "smb/session.h"
#include "smb/testing.h"
#include "smb/trans.h"

// Both sides draw the same numbers each time, so that signatures and responses of the seeds hold.
static void known_numbers() {
    static uint8_t next;
    next = 0;
    set_random_source([](std::span<uint8_t> out) {
        for (uint8_t &byte : out)
            byte = next++;
    });
    set_clock_source([] { return timeval{1000000000, 0}; });
    for (const char *name : {"client lanman auth", "client plaintext auth"})
        lp_do_parameter(-1, name, "yes");
}

static const char *const operations[] = {
    "echo 2 70696e67",
    "oem_change_password games NewPass2 OldPass1",
    "RNetShareEnum",
    "NetServerEnum WORK 0xffffffff",
    "ntcreate %5Ca 0 0x2019f 0 3 1 0 0",
    "read 0x4001 0 300",
    "write 0x4001 0 70696e67 5",
    "close 0x4001",
    "get_fs_volume_info",
    "get_fs_volume_info_old",
    "force_encryption games NewPass2 WORK",
    "echo 1 70696e67",
};

static cli_state *client_on(int fd) {
    cli_state *cli = cli_initialise_ex(1);
    cli->fd.reset(fd);
    cli->timeout = 1000;
    return cli;
}

static void walk(int fd) {
    cli_state *cli = client_on(fd);
    const secret password("OldPass1");
    if (cli_session_request(cli, make_nmb_name("CLIENT", 0), make_nmb_name("SERVER", 0x20)) &&
        cli_negprot(cli) == NT_STATUS_OK &&
        cli_session_setup(cli, "games", &password, "WORK") == NT_STATUS_OK &&
        cli_tcon_andx(cli, "IPC$", "?????", &password) == NT_STATUS_OK)
        for (const char *line : operations)
            smb_operate(cli, line);
    assert(!cli_errstr(cli).empty());
    cli_shutdown(cli);
}

static void transactions(int fd) {
    cli_state *cli = client_on(fd);
    const DATA_BLOB block(3000, 'x');
    for (const uint8_t command : {SMBtrans, SMBtrans2, SMBnttrans}) {
        const trans_request request{.command = command,
                                    .setup = {1},
                                    .params = block,
                                    .max_params = 0xFFFF,
                                    .max_data = 0xFFFF};
        trans_reply reply;
        cli->max_buffer_size = command == SMBtrans ? 0xFFFF : 2048;
        if (cli_trans(cli, request, reply) == NT_STATUS_OK)
            assert(reply.params.size() <= 0xFFFF && reply.data.size() <= 0xFFFF);
        if (cli_send_trans(cli, request))
            cli_receive_trans(cli, reply);
    }
    cli_shutdown(cli);
}

static void packets(std::string_view input) {
    const auto bytes = bytes_of(input);
    smb_view view;
    for (size_t member = 0; smb_parse_member(bytes, member, 3, view) == NT_STATUS_OK; member++) {
        auto rest = view.bytes.bytes;
        while (!rest.empty()) {
            const size_t before = rest.size();
            smb_pull_str(view, rest);
            if (rest.size() == before)
                break;
        }
    }
    if (smb_parse(bytes, view))
        assert(view.packet.size() <= bytes.size());
}

std::vector<std::string> seeds() {
    std::vector<std::string> all;
    for (const uint32_t capabilities : {0x8080C05Cu, 0x80C05Cu, 0u})
        for (const uint8_t security : {uint8_t(3), uint8_t(0xF)})
            for (const uint16_t dialect : {uint16_t(9), uint16_t(6)}) {
                known_numbers();
                fake_smb server({.dialect = dialect,
                                 .security = security,
                                 .capabilities = capabilities,
                                 .users = {{"games", {"OldPass1"}}},
                                 .files = {{"a", DATA_BLOB(1000, 'a')}}});
                for (const auto &[opcode, record] : {std::pair{0, 20}, {104, 26}, {215, 26}})
                    server.on_trans(SMBtrans, uint16_t(opcode), [=](const fake_trans &) {
                        return fake_trans_reply{.params = fake_words({234, 0, 1, 3}),
                                                .data = DATA_BLOB(size_t(record))};
                    });
                server.on_trans(SMBtrans2, 3, [](const fake_trans &trans) {
                    return fake_trans_reply{
                        .data = get_le16(trans.params.data()) == 0x200
                                    ? fake_words({1, 0, 0x100, 0, 0, 0})
                                    : fake_words({0, 0, 0, 0, 0, 0, 4, 0, 0, 'a', 'b'})};
                });
                walk(server.client_fd());
                server.finish();
                all.push_back("w" + std::string(text_of(server.said)));
                all.push_back("p" + std::string(text_of(server.said)));
            }
    fake_smb server;
    for (const uint8_t command : {SMBtrans, SMBtrans2, SMBnttrans})
        server.on_trans(command, command == SMBnttrans ? 0 : 1, [](const fake_trans &trans) {
            return fake_trans_reply{.params = trans.params, .data = trans.params, .cuts = {1000}};
        });
    transactions(server.client_fd());
    server.finish();
    all.push_back("t" + std::string(text_of(server.said)));
    return all;
}

void try_input(std::string_view input) {
    if (input.empty())
        return;
    const char reader = input[0];
    input.remove_prefix(1);
    if (reader == 'p')
        return packets(input);
    known_numbers();
    recorded_server server(input);
    (reader == 't' ? transactions : walk)(server.client_end.release());
}
