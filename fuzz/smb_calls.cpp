// What a server answers to a single operation. The first byte of an input chooses the operation,
// the second the kind of server; the rest waits in a socket.
#include "recorded.h"
#include "smb/fake_client.h"
#include "smb/operations.h"

// A server may let its client wait.
extern "C" int nanosleep(const timespec *, timespec *) { return 0; }

static void operate(cli_state *cli, uint8_t operation, uint8_t kind) {
    static const FILE *const nowhere = freopen("/dev/null", "w", stdout); // some operations print
    assert(nowhere);
    lp_do_parameter(-1, "name resolve order", "lmhosts");
    cli->mid = 1;
    cli->protocol = kind & 1 ? PROTOCOL_LANMAN1 : PROTOCOL_NT1;
    cli->capabilities = kind & 2 ? 0 : CAP_UNICODE | CAP_LARGE_FILES | CAP_NT_SMBS | CAP_STATUS32;
    cli->win95_server = kind & 4;
    cli->dfs_root = kind & 8;
    cli->max_buffer_size = 16644;
    const auto &all = smb_operations();
    const auto chosen = std::next(all.begin(), operation % std::ptrdiff_t(all.size()));
    const int timeout = cli->timeout;
    // The arguments serve as names as well as numbers.
    const std::string answer = chosen->second(cli, words(12, "5"));
    assert(!answer.empty() && cli->timeout == timeout);
}

// ---- answers that some operations understand

static const struct {
    const char *name, *params, *data;
} answers[] = {
    {"list", "070002000000",
     "600000000500000000000000000000000080169ad6deb19d0100adbfd6deb19d0180432b"
     "d7deb19d010500000000000000000000000000000020000000020000000000000004006100"
     "620000000000000000000000000000000000000000006100"
     "000000000600000000000000000000000080169ad6deb19d0100adbfd6deb19d0180432b"
     "d7deb19d010500000000000000000000000000000020000000020000000000000000000000"
     "000000000000000000000000000000000000000000006200"},
    {"get_ea_list_path", "0000", "16000000010302004f4e45000102000300005457 4f00"},
    {"notify", "0e0000000100000002000000610000000000030000000400000062006300", ""},
    {"qpathinfo_streams", "0000",
     "1c0000000200000001000000000000000100000000000000610000000000000002000000010000000000000001000"
     "000"
     "000000006200"},
    {"query_secdesc", "00000000",
     "0100048000000000000000000000000014000000"
     "02001c000100000000001400ff011f00010100000000000100000000"},
    {"list_user_quota", "00000000",
     "380000000c00000000000000000000000100000000000000020000000000000003000000000000000101000000000"
     "0"
     "010000000000000000"
     "000000000c00000000000000000000000100000000000000020000000000000003000000000000000101000000000"
     "0"
     "0100000000"},
    {"dfs_get_referral", "",
     "020002000000000003001200000000000100020000000000120003001200000000000100020000000000"
     "12005c0061005c0062000000"},
    {"print_queue", "0000001002000200",
     "070002003810000000000000000000000a0000003c1000000700020000000000000000000000000000000000"
     "3c1000000000000000000000616e6e00612e74787400"},
    {"RNetGroupEnum", "0000001002000200",
     "535441464600000000000000000000000000000000003410000047554553545300000000000000000000000000"
     "00000000100000416c6c00"},
    {"NetPrintQEnum", "0000000001000100",
     "4c41534552000000000000000000010002000300000000000000000000000000000000000000000004000100"
     "0700616e6e00000000000000000000000000000000000000504300000000000000000000000000005241570000"
     "00000000000000000001000200000000000300000004000000000000007878"},
};

// The packets behind the answer to the tree connect.
static std::string_view behind_the_tree_connect(std::string_view said) {
    constexpr char TREE_CONNECTX = 0x75;
    for (bool found = false; !found;) {
        found = said.at(8) == TREE_CONNECTX;
        said.remove_prefix(4 + (get_be32(bytes_of(said).data()) & 0xFFFFFF));
    }
    return said;
}

std::vector<std::string> seeds() {
    std::vector<std::string> all;
    uint8_t operation = 0;
    for (const auto &[name, run] : smb_operations()) {
        for (const uint8_t kind : {0, 3, 8}) {
            fake_trans_reply reply{.params = fake_words({0, 1, 1, 1, 0}), .data = DATA_BLOB(600)};
            for (const auto &answer : answers)
                if (name == answer.name)
                    reply = {.params = unhex(answer.params), .data = unhex(answer.data)};
            fake_smb server;
            for (int command = 0; command < 0x70; command++)
                if (command != SMBtrans && command != SMBtrans2)
                    server.on(uint8_t(command),
                              [](const fake_request &) -> std::vector<fake_reply> {
                                  return {{.words = DATA_BLOB(22, 1), .bytes = DATA_BLOB(100)}};
                              });
            for (const uint8_t command : {SMBtrans, SMBtrans2, SMBnttrans})
                for (uint16_t code = 0; code < 256; code++)
                    server.on_trans(command, code, [=, asked = 0](const fake_trans &) mutable {
                        return ++asked < 5 ? reply : fake_trans_reply{.status = 0xC0000001};
                    });
            {
                fake_client client(server);
                assert(client.log_on("", "", "pub") == NT_STATUS_OK);
                client.cli->timeout = 1000;
                operate(client.cli, operation, kind);
            }
            server.finish();
            all.push_back({char(operation), char(kind)});
            all.back() += behind_the_tree_connect(text_of(server.said));
        }
        operation++;
    }
    return all;
}

void try_input(std::string_view input) {
    if (input.size() < 2)
        return;
    recorded_server server(input.substr(2));
    cli_state *cli = cli_initialise_ex(0);
    cli->fd = std::move(server.client_end);
    cli->tid = 1;
    cli->timeout = 1000;
    operate(cli, uint8_t(input[0]), uint8_t(input[1]));
    cli_shutdown(cli);
}
