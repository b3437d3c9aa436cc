#include "smb/by_heart.h"
#include "smb/cli_message.h"
#include "smb/socket_pair.h"

namespace {

const std::string start = "smb d5 - 04616e6e0004504300\n";

std::string block(const std::string &group, const std::string &text) {
    const char size[] = {char(text.size()), 0};
    return "smb d7 " + group + " 01" + hex(bytes_of(std::string_view(size, 2))) +
           hex(bytes_of(text)) + "\n";
}

} // namespace

TEST(Messages, GoOutInBlocks) {
    const std::string many(127, 'x');
    expect_operations({
        {"message PC ann hello", start + block("0700", "hello") + "smb d6 0700 -",
         "0 0700 -\n0 - -\n0 - -", "ok"},
        {"message PC ann -", start + block("0000", "") + "smb d6 0000 -", "0 - -\n0 - -\n0 - -",
         "ok"}, // no group is group 0
        {"message PC ann " + many, start + block("0700", many) + "smb d6 0700 -",
         "0 0700 -\n0 - -\n0 - -", "ok"},
        {"message PC ann " + many + "y",
         start + block("0700", many) + block("0700", "y") + "smb d6 0700 -",
         "0 0700 -\n0 - -\n0 - -\n0 - -", "ok"},
        {"message PC ann \u0436", start + block("0700", "_") + "smb d6 0700 -",
         "0 0700 -\n0 - -\n0 - -", "ok"},
    });
}

TEST(Messages, TheFirstBlockThatFailsIsTheLast) {
    expect_operations({
        {"message PC ann hello", start, "0xc0000022 - -", "fail NT_STATUS_ACCESS_DENIED"},
        {"message PC ann hello", start + block("0700", "hello"), "0 0700 -\n0xc0000022 - -",
         "fail NT_STATUS_ACCESS_DENIED"},
    });
}

TEST(Messages, LeaveTheErrorOfTheConnectionAlone) {
    fake_smb server;
    server.script({"smb d5 0xc0000022 - -"});
    fake_client client(server);
    ASSERT_EQ(client.log_on("", "", "pub"), NT_STATUS_OK);
    EXPECT_EQ(cli_message(client.cli, "PC", "ann", "hello"), NT_STATUS_ACCESS_DENIED);
    EXPECT_FALSE(cli_is_error(client.cli));
}

using MessagesOnALoop = smb_socket_pair;
TEST_F(MessagesOnALoop, MayBeGivenUpBetweenTwoBlocks) {
    say({1, 0xD5, "0700"});
    evhub_req *req = cli_message_send(frame, ev, cli, "PC", "ann", "hello");
    while (heard_bytes() != "01050068656c6c6f")
        ASSERT_EQ(_evhub_loop_once(ev), 0);
    hmem_free(req);
    EXPECT_FALSE(cli_has_async_calls(cli));
    say({3, 0xD5, "0000"});
    say({4, 0xD7});
    say({5, 0xD6});
    EXPECT_EQ(cli_message(cli, "PC", "ann", ""), NT_STATUS_OK);
}
