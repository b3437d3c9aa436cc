#pragma once
// The client's side of this room's tests: a connection to the scripted server, released with it.
//
//     fake_smb server({.users = {{"games", {"OldPass1"}}}});
//     {
//         fake_client client(server);
//         ASSERT_EQ(client.log_on("games", "OldPass1"), NT_STATUS_OK);
//         ... client.cli ...
//     }
//     EXPECT_EQ(server.finish(), ""); // and now server.seen
#include "smb/connect.h"
#include "smb/session.h"
#include "smb/testing.h"

struct fake_client {
    cli_state *const cli;

    explicit fake_client(fake_smb &server, int signing = 1) : cli(cli_initialise_ex(signing)) {
        cli->fd.reset(server.client_fd());
        cli->port = cli->direct_port;
        cli->dest_host = "SERVER";
        cli->timeout = 5000;
    }
    fake_client(const fake_client &) = delete;
    ~fake_client() { cli_shutdown(cli); }

    // Up to a tree, if one is named. No user: anonymously.
    NTSTATUS log_on(const std::string &user = "", std::string_view password = "",
                    const std::string &share = "IPC$") {
        const secret word(password);
        NTSTATUS status = cli_negprot(cli);
        if (status == NT_STATUS_OK)
            status = cli_session_setup(cli, user, &word, "");
        if (status == NT_STATUS_OK && !share.empty())
            status = cli_tcon_andx(cli, share, "?????", &word);
        return status;
    }
};
