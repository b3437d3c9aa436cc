// Drives the SMB client from standard input, for tests and for people:
//
//   smb_drive [-c lan.conf] [-U USER%PASSWORD] [HOST SHARE]
//
// connects, anonymously without -U, and prints "ready", or "fail" and ends with status 1. Then it
// answers each line, as smb/operations.h tells. With ZERIRO_PROG='build/fake_server ...' it needs
// no network. Logs go to standard error.
#include "base/debug.h"
#include "base/frame.h"
#include "config/loadparm.h"
#include "smb/full_connection.h"
#include "smb/operations.h"

#include <iostream>
#include <unistd.h>

int main(int argc, char **argv) {
    hmem_frame frame;
    const char *config = "/dev/null";
    std::string user;
    secret password;
    for (int option; (option = getopt(argc, argv, "c:U:")) != -1;) {
        const std::string value = optarg ? optarg : "";
        if (option == 'c') {
            config = optarg;
        } else if (option == 'U') {
            const size_t cut = value.find('%');
            user = value.substr(0, cut);
            password = secret(cut == value.npos ? "" : std::string_view(value).substr(cut + 1));
        } else {
            return 2;
        }
    }
    if (!lp_load(config, {.global_only = true, .initialize_globals = true})) {
        std::cout << "fail" << std::endl;
        return 1;
    }

    cli_state *cli = nullptr;
    if (argc - optind >= 2) {
        const std::string host = argv[optind], share = argv[optind + 1];
        const NTSTATUS status =
            cli_full_connection(cli, {.host = host}, share, "?????", user, "", &password);
        if (status != NT_STATUS_OK) {
            std::cout << "fail" << std::endl;
            return 1;
        }
    }
    std::cout << "ready" << std::endl;
    for (std::string line; std::getline(std::cin, line);) {
        hmem_frame operation;
        std::cout << smb_operate(cli, line) << std::endl;
    }
    if (cli)
        cli_shutdown(cli);
}
