// Drives the SMB client from standard input, for tests and for people:
//
//   smb_drive [-c lan.conf] [-U USER%PASSWORD] [-m PROTOCOL] [HOST SHARE]
//
// connects, anonymously without -U, and prints "ready", or "fail" and ends with status 1. Then it
// answers each line, as smb/operations.h tells. PROTOCOL is the newest one to offer, as "max
// protocol" in lan.conf has it. With ZERIRO_PROG='build/fake_server ...' it needs no network. Logs
// and messages go to standard error.
#include "base/debug.h"
#include "base/frame.h"
#include "config/loadparm.h"
#include "smb/cli_dfs.h"
#include "smb/operations.h"

#include <fcntl.h>
#include <iostream>
#include <unistd.h>

int main(int argc, char **argv) {
    hmem_frame frame;
    const unique_fd answers(fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 3));
    dup2(STDERR_FILENO, STDOUT_FILENO); // for the log, and what operations print
    const auto say = [&](const std::string &line) {
        write_all(answers.get(), (line + "\n").data(), line.size() + 1);
    };
    const char *config = "/dev/null";
    std::string protocol = "NT1";
    user_auth_info user;
    for (int option; (option = getopt(argc, argv, "c:U:m:")) != -1;) {
        const std::string value = optarg ? optarg : "";
        if (option == 'c') {
            config = optarg;
        } else if (option == 'U') {
            const size_t cut = std::min(value.find('%'), value.size());
            user.username = value.substr(0, cut);
            user.password = secret(std::string_view(value).substr(std::min(cut + 1, value.size())));
        } else if (option == 'm') {
            protocol = value;
        } else {
            return 2;
        }
    }
    if (!lp_load(config, {.global_only = true, .initialize_globals = true}) ||
        !lp_do_parameter(-1, "max protocol", protocol)) {
        say("fail");
        return 1;
    }
    setup_logging_stdout();

    cli_state *cli = argc - optind < 2 ? cli_initialise() // connected to nobody
                                       : cli_cm_open(nullptr, argv[optind], argv[optind + 1], &user,
                                                     {.max_protocol = lp_maxprotocol()});
    if (!cli) {
        say("fail");
        return 1;
    }
    say("ready");
    for (std::string line; std::getline(std::cin, line);) {
        hmem_frame operation;
        say(smb_operate(cli, line));
    }
    cli_shutdown(cli);
}
