#include "config/auth_info.h"
#include "config/loadparm.h"
#include "smb/client.h"
#include "smb/socket_pair.h"

struct rpc_pipe_client { // what the RPC client does
    cli_state *cli;
    std::vector<int> &closed;
    int number;
    ~rpc_pipe_client() {
        std::erase(cli->pipe_list, this);
        closed.push_back(number);
    }
};

namespace {

using Connection = smb_socket_pair;

TEST_F(Connection, SigningFollowsTheCallerAndTheConfiguration) {
    const struct {
        const char *configured;
        int wish;
        bool allowed, mandatory;
    } cases[] = {
        {"required", SIGNING_UNSET, true, true},    {"required", SIGNING_OFF, false, false},
        {"required", SIGNING_ON, true, true},       {"disabled", SIGNING_UNSET, false, false},
        {"disabled", SIGNING_REQUIRED, true, true}, {"auto", SIGNING_UNSET, true, false},
    };
    for (const auto &c : cases) {
        EXPECT_TRUE(lp_do_parameter(-1, "client signing", c.configured));
        cli_state *one = cli_initialise_ex(c.wish);
        EXPECT_EQ(client_is_signing_allowed(one), c.allowed) << c.configured << c.wish;
        EXPECT_EQ(client_is_signing_mandatory(one), c.mandatory) << c.configured << c.wish;
        cli_shutdown(one);
    }
    EXPECT_TRUE(lp_do_parameter(-1, "client signing", "auto"));
}

TEST_F(Connection, TheGoodbyeIsSentWhereThereIsATree) {
    for (const bool silent : {false, true}) {
        cli->tid = 5;
        cli->rw_error = silent ? CLI_RW_NO_TDIS : CLI_RW_OK;
        if (!silent)
            say({1, SMBtdis});
        cli_shutdown(cli);
        const DATA_BLOB sent = heard();
        EXPECT_EQ(sent.empty() ? 0 : sent[8], silent ? 0 : SMBtdis);
        connect();
    }
}

TEST_F(Connection, PipesAndSubsidiaryConnectionsGoWithIt) {
    std::vector<int> closed;
    cli_state *behind[] = {cli_initialise_ex(0), cli_initialise_ex(0)};
    cli->next = behind[0];
    behind[0]->prev = cli;
    behind[0]->next = behind[1];
    behind[1]->prev = behind[0];
    int number = 0;
    for (cli_state *one : {cli, cli, behind[0], behind[1]})
        one->pipe_list.insert(one->pipe_list.begin(),
                              hmem_make<rpc_pipe_client>(nullptr, one, closed, number++));
    cli_shutdown(behind[0]);
    EXPECT_EQ(closed, (std::vector{2}));
    cli_shutdown(cli);
    EXPECT_EQ(closed, (std::vector{2, 3, 1, 0}));
    connect();
}

} // namespace
