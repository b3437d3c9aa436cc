#include "base/testing.h"
#include "smb/encryption.h"
#include "smb/fake_client.h"
#include "smb/trans.h"
#include "text/testing.h"

namespace {

DATA_BLOB counted(size_t size) { // no two pieces of it are alike
    DATA_BLOB bytes(size);
    for (size_t i = 0; i < size; i++)
        bytes[i] = uint8_t(i ^ i >> 8);
    return bytes;
}

using engine = bool (*)(cli_state *, const trans_request &, trans_reply &);
const engine engines[] = {
    [](cli_state *cli, const trans_request &request, trans_reply &reply) {
        return cli_trans(cli, request, reply) == NT_STATUS_OK;
    },
    [](cli_state *cli, const trans_request &request, trans_reply &reply) {
        return cli_send_trans(cli, request) && cli_receive_trans(cli, reply);
    },
};

struct Transactions : testing::TestWithParam<engine> {};
INSTANTIATE_TEST_SUITE_P(BothEngines, Transactions, testing::ValuesIn(engines),
                         [](const auto &info) { return info.index ? "Blocking" : "EventLoop"; });

struct transaction_case {
    uint8_t command;
    std::optional<std::string> name;
    std::vector<uint16_t> setup;
    size_t params, data;
};

} // namespace

TEST_P(Transactions, EachKindTravelsWholeInBothDirections) {
    for (const uint32_t capabilities : {0x8000C05Cu, 0xC058u}) // UTF-16, DOS charset
        for (const bool is_signed : {false, true})
            for (const auto &[command, name, setup, params, data] : {
                     transaction_case{SMBtrans, "\\PIPE\\", {0x99, 7}, 0, 300},
                     {SMBtrans, "\\PIPE\\LANMAN", {0x99}, 30000, 5},
                     {SMBtrans, {}, {0x99}, 10, 9000},
                     {SMBtrans2, {}, {0x99}, 4, 60000},
                     {SMBtrans2, {}, {0x99}, 0, 0},
                     {SMBnttrans, {}, {1, 2, 3}, 5000, 100000},
                 }) {
                fake_smb server({.security = uint8_t(is_signed ? 0xF : 3),
                                 .capabilities = capabilities,
                                 .max_buffer = 4356,
                                 .users = {{"games", {"OldPass1"}}}});
                server.on_trans(command, 0x99, [=](const fake_trans &trans) {
                    const bool same = trans.setup == setup && trans.name == name.value_or("");
                    return fake_trans_reply{.status = same ? 0 : 0xC000000D,
                                            .params = trans.params,
                                            .data = trans.data,
                                            .cuts = {trans.data.size() / 3}};
                });
                const DATA_BLOB sent_params = counted(params), sent_data = counted(data);
                {
                    fake_client client(server);
                    ASSERT_EQ(client.log_on("games", "OldPass1"), NT_STATUS_OK);
                    const trans_request request{.command = command,
                                                .name = name,
                                                .function = 0x99,
                                                .setup = setup,
                                                .params = sent_params,
                                                .data = sent_data,
                                                .max_params = 0xFFFF,
                                                .max_data =
                                                    command == SMBnttrans ? 200000 : 0xFFFFu};
                    for (int round = 0; round < 2; round++) {
                        trans_reply reply;
                        ASSERT_TRUE(GetParam()(client.cli, request, reply)) << int(command);
                        EXPECT_EQ(reply.params, sent_params);
                        EXPECT_EQ(reply.data, sent_data);
                    }
                }
                EXPECT_EQ(server.finish(), "");
            }
}

TEST(TransactionRequests, AreCutToTheServersBuffer) {
    const std::vector<std::vector<uint16_t>> expected = {{4287, 4299, 1414}, {3854, 3856, 2290}};
    for (size_t kind = 0; kind < 2; kind++) {
        fake_smb server({.max_buffer = 4356});
        server.on_trans(SMBtrans2, 9, [](const fake_trans &) { return fake_trans_reply{}; });
        const DATA_BLOB params = counted(10000);
        {
            fake_client client(server);
            ASSERT_EQ(client.log_on(), NT_STATUS_OK);
            trans_reply reply;
            EXPECT_TRUE(engines[kind](
                client.cli, {.command = SMBtrans2, .setup = {9}, .params = params}, reply));
        }
        EXPECT_EQ(server.finish(), "");
        std::vector<uint16_t> pieces;
        for (const fake_request &request : server.seen)
            if (request.command == 0x32 || request.command == 0x33)
                pieces.push_back(get_le16(&request.words[request.command == 0x32 ? 18 : 4]));
        EXPECT_EQ(pieces, expected[kind]);
    }
}

TEST(TransactionRequests, HaveTheirBlocksWhereServersLookForThem) {
    fake_smb server;
    server.on_trans(SMBtrans, 0x26, [](const fake_trans &) { return fake_trans_reply{}; });
    {
        fake_client client(server);
        ASSERT_EQ(client.log_on(), NT_STATUS_OK);
        trans_reply reply;
        EXPECT_EQ(
            cli_trans(
                client.cli,
                {.command = SMBtrans, .name = "\\PIPE\\", .setup = {0x26, 5}, .max_data = 4280},
                reply),
            NT_STATUS_OK);
    }
    EXPECT_EQ(server.finish(), "");
    const auto sent = std::ranges::find(server.seen, 0x25, &fake_request::command);
    ASSERT_NE(sent, server.seen.end());
    EXPECT_EQ(hex(sent->words), "00000000"
                                "0000b810"
                                "0000"
                                "0000"
                                "000000000000"
                                "00005200"
                                "00005200"
                                "0200"
                                "26000500");
    EXPECT_EQ(hex(sent->bytes), "005c0050004900500045005c000000");
}

namespace {

struct damage {
    const char *what;
    size_t packet, word; // one word of one packet, from the front
    uint16_t value;
    std::vector<size_t> cuts = {50};
};

} // namespace

TEST_P(Transactions, DamagedRepliesAreRefused) {
    const no_log quiet;
    for (const damage &damaged : {
             damage{"the first half twice", 1, 8, 0},
             {"an overlap", 1, 8, 49},
             {"a place behind the total", 0, 8, 90},
             {"a place outside of the packet", 0, 7, 0xFFF0},
             {"more than the packet holds", 0, 6, 0x4000},
             {"nothing new", 1, 6, 0},
         }) {
        fake_smb server;
        server.on_trans(SMBtrans2, 9, [&](const fake_trans &) {
            return fake_trans_reply{.data = counted(100),
                                    .cuts = damaged.cuts,
                                    .spoil = [&](size_t packet, DATA_BLOB &words) {
                                        if (packet == damaged.packet)
                                            put_le16(&words[2 * damaged.word], damaged.value);
                                    }};
        });
        fake_client client(server);
        ASSERT_EQ(client.log_on(), NT_STATUS_OK);
        trans_reply reply;
        EXPECT_FALSE(
            GetParam()(client.cli, {.command = SMBtrans2, .setup = {9}, .max_data = 1000}, reply))
            << damaged.what;
        EXPECT_EQ(cli_nt_error(client.cli), NT_STATUS_INVALID_NETWORK_RESPONSE) << damaged.what;
        EXPECT_TRUE(reply.data.empty()) << damaged.what;
    }
}

TEST_P(Transactions, ATotalThatShrinksHidesNoGap) {
    const no_log quiet;
    fake_smb server;
    server.on_trans(SMBtrans2, 9, [](const fake_trans &) {
        return fake_trans_reply{
            .data = counted(100), .cuts = {50}, .spoil = [](size_t packet, DATA_BLOB &words) {
                if (packet == 0)
                    put_le16(&words[16], 50); // the second half, then "that was all"
                else
                    put_le16(&words[2], 50), put_le16(&words[12], 0);
            }};
    });
    fake_client client(server);
    ASSERT_EQ(client.log_on(), NT_STATUS_OK);
    trans_reply reply;
    EXPECT_FALSE(
        GetParam()(client.cli, {.command = SMBtrans2, .setup = {9}, .max_data = 1000}, reply));
    EXPECT_EQ(cli_nt_error(client.cli), NT_STATUS_INVALID_NETWORK_RESPONSE);
}

TEST_P(Transactions, TravelSealedToo) {
    fake_smb server({.capabilities = 0x8080C05C, .users = {{"games", {"OldPass1"}}}});
    server.on_trans(SMBtrans2, 9, [](const fake_trans &trans) {
        return fake_trans_reply{.data = trans.data, .cuts = {7000}};
    });
    {
        fake_client client(server);
        ASSERT_EQ(client.log_on("games", "OldPass1"), NT_STATUS_OK);
        const secret password("OldPass1");
        ASSERT_EQ(cli_force_encryption(client.cli, "games", &password, ""), NT_STATUS_OK);
        trans_reply reply;
        const DATA_BLOB data = counted(40000);
        EXPECT_TRUE(GetParam()(
            client.cli, {.command = SMBtrans2, .setup = {9}, .data = data, .max_data = 0xFFFF},
            reply));
        EXPECT_EQ(reply.data, data);
    }
    EXPECT_EQ(server.finish(), "");
}

TEST_P(Transactions, AServerThatGoesSilentIsGivenUpInTime) {
    const no_log quiet;
    for (const bool silent : {false, true}) { // after the first piece, or from the start
        fake_smb server;
        const std::vector<fake_reply> first{
            {.words = fake_words({0, 9, 0, 0, 0, 0, 1, 56, 0, 0}), .bytes = {0, 7}}};
        server.on(SMBtrans2,
                  [=](const fake_request &) { return silent ? std::vector<fake_reply>() : first; });
        fake_client client(server);
        ASSERT_EQ(client.log_on(), NT_STATUS_OK);
        client.cli->timeout = 100;
        trans_reply reply;
        EXPECT_FALSE(
            GetParam()(client.cli, {.command = SMBtrans2, .setup = {9}, .max_data = 1000}, reply));
        EXPECT_EQ(cli_nt_error(client.cli), NT_STATUS_IO_TIMEOUT);
    }
}

TEST_P(Transactions, PiecesMayComeInAnyOrder) {
    fake_smb server;
    server.on_trans(SMBtrans2, 9, [](const fake_trans &) {
        return fake_trans_reply{
            .data = counted(90), .cuts = {30, 60}, .spoil = [](size_t packet, DATA_BLOB &words) {
                put_le16(&words[16], uint16_t(60 - 30 * packet));
            }};
    });
    fake_client client(server);
    ASSERT_EQ(client.log_on(), NT_STATUS_OK);
    trans_reply reply;
    ASSERT_TRUE(
        GetParam()(client.cli, {.command = SMBtrans2, .setup = {9}, .max_data = 1000}, reply));
    DATA_BLOB turned;
    for (size_t at : {60, 30, 0}) {
        const DATA_BLOB all = counted(90);
        data_blob_append(turned, std::span(all).subspan(at, 30));
    }
    EXPECT_EQ(reply.data, turned);
}

TEST(TransactionReplies, ATotalDoesNotGrow) {
    const no_log quiet;
    fake_smb server;
    server.on_trans(SMBtrans2, 9, [](const fake_trans &) {
        return fake_trans_reply{
            .data = counted(100), .cuts = {50}, .spoil = [](size_t packet, DATA_BLOB &words) {
                put_le16(&words[2], uint16_t(100 + packet));
            }};
    });
    fake_client client(server);
    ASSERT_EQ(client.log_on(), NT_STATUS_OK);
    trans_reply reply;
    EXPECT_EQ(cli_trans(client.cli, {.command = SMBtrans2, .setup = {9}, .max_data = 1000}, reply),
              NT_STATUS_INVALID_NETWORK_RESPONSE);
}

TEST(TransactionReplies, StatusesPassOrEndThem) {
    fake_smb server;
    server.on_trans(SMBtrans2, 9, [](const fake_trans &trans) {
        const uint32_t status = le_view{trans.params}.u32(0);
        return fake_trans_reply{.status = status, .dos = status < 0x80000000, .data = {1, 2, 3}};
    });
    fake_client client(server);
    ASSERT_EQ(client.log_on(), NT_STATUS_OK);
    const no_log quiet;
    struct {
        uint32_t status;
        NTSTATUS told;
        size_t bytes;
        bool old_form;
    } const cases[] = {
        {0x80000005, NT_STATUS_OK, 3, true},
        {0x80000006, NT_STATUS_OK, 3, false},
        {0x000100EA, NT_STATUS_OK, 3, true}, // the first one in DOS
        {0xC0000023, NT_STATUS_BUFFER_TOO_SMALL, 3, false},
        {0xC0000022, NT_STATUS_ACCESS_DENIED, 0, false},
        {0xC0000016, NT_STATUS_MORE_PROCESSING_REQUIRED, 0, true},
    };
    for (const auto &[status, told, bytes, old_form] : cases) {
        const DATA_BLOB params = {uint8_t(status), uint8_t(status >> 8), uint8_t(status >> 16),
                                  uint8_t(status >> 24)};
        const trans_request request{
            .command = SMBtrans2, .setup = {9}, .params = params, .max_data = 10};
        trans_reply reply;
        EXPECT_EQ(cli_trans(client.cli, request, reply), told) << std::hex << status;
        EXPECT_EQ(reply.data.size(), bytes) << std::hex << status;
        EXPECT_EQ(engines[1](client.cli, request, reply), old_form) << std::hex << status;
        EXPECT_EQ(reply.data.size(), old_form ? 3u : 0u) << std::hex << status;
    }
}

TEST(TransactionRequests, ThatNoPacketCanHoldAreNotSent) {
    const no_log quiet;
    fake_smb server;
    {
        fake_client client(server);
        ASSERT_EQ(client.log_on(), NT_STATUS_OK);
        trans_reply reply;
        const DATA_BLOB long_params(0x10000);
        EXPECT_EQ(cli_trans(client.cli, {.command = SMBtrans2, .setup = std::vector<uint16_t>(14)},
                            reply),
                  NT_STATUS_INVALID_PARAMETER);
        EXPECT_EQ(cli_trans(client.cli, {.command = SMBtrans, .params = long_params}, reply),
                  NT_STATUS_INVALID_PARAMETER);
        EXPECT_FALSE(cli_send_trans(client.cli, {.command = SMBtrans, .max_data = 0x10000}));
    }
    EXPECT_EQ(server.finish(), "");
    EXPECT_EQ(std::ranges::count(server.seen, 0x25, &fake_request::command), 0);
    EXPECT_EQ(std::ranges::count(server.seen, 0x32, &fake_request::command), 0);
}
