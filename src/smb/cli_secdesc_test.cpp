#include "smb/by_heart.h"
#include "smb/cli_secdesc.h"

namespace {

const std::string world = "010100000000000100000000"; // S-1-1-0
const std::string dacl = "02001c0001000000"
                         "00001400ff011f00" +
                         world;

TEST(Descriptors, WhatWasReadCanBeSetAgain) {
    const std::string all = "01000480" + le32(20) + le32(32) + le32(0) + le32(44) + world + world +
                            dacl,
                      list_only = "01000480" + le32(0) + le32(0) + le32(0) + le32(20) + dacl,
                      all_allowed = "01000480" + le32(20) + le32(0) + le32(0) + le32(0) + world;
    const std::string query = "nt 6 0500000007000000 -";
    expect_operations({
        {"query_secdesc 5", query, "0 00000000 " + list_only, "ok " + list_only},
        {"set_secdesc 5 " + list_only, "nt 3 0500000004000000 " + list_only, "0 - -", "ok"},
        {"set_secdesc 5 " + all, "nt 3 0500000007000000 " + all, "0 - -", "ok"},
        {"set_secdesc 5 " + list_only, "nt 3 0500000004000000 " + list_only, "0xc0000022 - -",
         "fail"},
        {"set_secdesc 5 " + list_only, "nt 3 0500000004000000 " + list_only, "0xc0000023 - -",
         "fail"}, // for a question this would be no failure
        {"set_secdesc 5 " + all_allowed, "nt 3 0500000001000000 " + all_allowed, "0 - -", "ok"},
        {"query_secdesc 5", query, "0 00000000 " + list_only.substr(0, 90), "fail"},
        {"query_secdesc 5", query, "0 00000000 -", "fail"},
        {"query_secdesc 5", query, "0xc0000022 - -", "fail"},
        {"set_secdesc 5 01000480", "", "", "fail"},
    });
}

TEST(Descriptors, ADamagedOneIsTheReasonOfItsFailure) {
    fake_smb server;
    server.on_trans(SMBnttrans, 6, [](const fake_trans &) -> fake_trans_reply {
        return {.params = {0, 0, 0, 0}, .data = {1, 0}};
    });
    fake_client client(server);
    ASSERT_EQ(client.log_on("", "", "pub"), NT_STATUS_OK);
    EXPECT_FALSE(cli_query_secdesc(client.cli, 5));
    EXPECT_TRUE(cli_is_error(client.cli));
}

} // namespace
