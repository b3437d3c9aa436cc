#include "base/util_file.h"
#include "config/testing.h"
#include "evhub/util_addr.h"
#include "names/namecache.h"
#include "smb/full_connection.h"
#include "smb/testing.h"

#include <gtest/gtest.h>

namespace {

// The server on a port of this machine, once for each connection.
struct server_on_port {
    uint16_t port = 0;
    sockaddr_storage address{};
    test_server server;

    explicit server_on_port(const fake_profile &profile)
        : server(
              [profile](int fd, std::string &note) {
                  fake_smb smb(profile);
                  smb.log = [&](const std::string &line) { note += line + "\n"; };
                  smb.serve(fd);
              },
              port) {
        unsetenv("ZERIRO_PROG"); // would be every server
        EXPECT_TRUE(interpret_string_addr(address, "127.0.0.1", AI_NUMERICHOST));
    }
    cli_target target(unsigned flags = 0) const {
        return {.host = "127.0.0.1", .address = &address, .port = port, .flags = flags};
    }
};

const fake_profile games{.users = {{"games", {"OldPass1"}}}};

} // namespace

TEST(FullConnection, IsLoggedOnAndAttached) {
    server_on_port server(games);
    cli_state *cli = nullptr;
    const secret password("OldPass1");
    ASSERT_EQ(cli_full_connection(cli, server.target(CLI_CONN_OPLOCKS), "IPC$", "IPC", "games",
                                  "HOME", &password),
              NT_STATUS_OK);
    EXPECT_EQ(cli->user_name + "/" + cli->domain + "/" + cli->device, "games/HOME/IPC");
    EXPECT_TRUE(cli->password && *cli->password == password);
    EXPECT_TRUE(cli->use_oplocks && !cli->use_level2_oplocks);
    cli_shutdown(cli);
    EXPECT_EQ(server.server.finish(), "logon games NT_STATUS_OK\n");
}

TEST(FullConnection, NoPasswordIsAnEmptyOne) {
    server_on_port server({.users = {{"guest", {""}}}});
    cli_state *cli = nullptr;
    ASSERT_EQ(cli_full_connection(cli, server.target(), "IPC$", "IPC", "guest", "", nullptr),
              NT_STATUS_OK);
    EXPECT_TRUE(cli->password && cli->password->empty()); // pipes log on with it
    cli_shutdown(cli);
    EXPECT_EQ(server.server.finish(), "logon guest NT_STATUS_OK\n");
}

TEST(FullConnection, MayFallBackToNobody) {
    const no_log quiet;
    const secret password("wrong");
    for (const unsigned flags : {0u, unsigned(CLI_CONN_ANON_FALLBACK)}) {
        server_on_port server(games);
        cli_state *cli = nullptr;
        const NTSTATUS status =
            cli_full_connection(cli, server.target(flags), "", "", "games", "", &password);
        EXPECT_EQ(status, flags ? NT_STATUS_OK : NT_STATUS_LOGON_FAILURE);
        EXPECT_EQ(cli != nullptr, flags != 0);
        cli_shutdown(cli);
        EXPECT_EQ(server.server.finish(), std::string("logon games NT_STATUS_LOGON_FAILURE\n") +
                                              (flags ? "logon - NT_STATUS_OK\n" : ""));
    }
}

TEST(FullConnection, ARefusedNameIsTriedAgainAsAnyServer) {
    const no_log quiet;
    fake_profile deaf = games;
    deaf.session_answer = {0x83, 0, 0, 1, 0x82};
    for (const std::string host : {"BOX", "127.0.0.1"}) {
        server_on_port server(deaf);
        cli_state *cli = cli_initialise();
        cli->port = server.port;
        ASSERT_EQ(cli_connect(cli, host, &server.address), NT_STATUS_OK);
        EXPECT_FALSE(attempt_netbios_session_request(cli, "CLIENT", host, &server.address));
        EXPECT_EQ(cli->port, host == "BOX" ? 0 : server.port); // a new record, for the usual ports
        EXPECT_NE(cli_failure(cli), NT_STATUS_OK);
        cli_shutdown(cli);
    }
}

TEST(FullConnection, AMasterBrowserIsAskedUnderTheNamesThatItTells) {
    const std::string asked = suite_directory() + "/asked";
    sockaddr_storage browser, master;
    EXPECT_TRUE(interpret_string_addr(browser, "127.0.0.1", AI_NUMERICHOST));
    EXPECT_TRUE(interpret_string_addr(master, "127.0.0.2", AI_NUMERICHOST));
    EXPECT_TRUE(namecache_status_store("*", 0, NBT_NAME_MASTER, browser, "WORK"));
    EXPECT_TRUE(namecache_store("WORK", NBT_NAME_MASTER, {{master, 0}}));
    EXPECT_TRUE(namecache_status_store("*", 0, NBT_NAME_CLIENT, master, "BOX"));

    constexpr size_t request = 72; // after which this server leaves
    setenv("ZERIRO_PROG", ("head -c " + std::to_string(request) + " >>" + asked).c_str(), 1);
    const no_log quiet;
    std::string workgroup, names;
    EXPECT_EQ(get_ipc_connect_master_ip({browser, 0}, {}, workgroup), nullptr);
    unsetenv("ZERIRO_PROG");
    EXPECT_EQ(workgroup, "WORK");
    const std::string requests = file_load(asked).value_or("");
    for (size_t at = 0; at < requests.size(); at += request) {
        std::string name;
        EXPECT_GT(name_extract(bytes_of(requests).subspan(at), 4, name), 0);
        names += name.substr(0, name.find_last_not_of(' ') + 1) + "|";
    }
    EXPECT_EQ(names, "127.0.0.2|*SMBSERVER|BOX|*SMBSERVER|");
}
