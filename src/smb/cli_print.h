#pragma once
// The print queue of the connected share, and files that are printed when they are closed.
#include "smb/client.h"

struct print_job_info {
    uint16_t id, priority;
    std::string user; // "<ERROR>", like the name, for one that the server does not tell rightly
    time_t submitted;
    uint32_t size;
    std::string name;
};
int cli_print_queue(cli_state *cli, const std::function<void(const print_job_info &)> &job);
int cli_printjob_del(cli_state *cli, uint16_t job); // the server's status, or -1

// The flags are those of open(2), the share mode one of smb/file.h. Gives the file's number, or -1.
int cli_spl_open(cli_state *cli, const std::string &name, int flags, int share_mode);
bool cli_spl_close(cli_state *cli, uint16_t fnum);
