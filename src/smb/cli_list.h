#pragma once
// The files of a directory.
#include "smb/client.h"
#include "smb/pdu.h"

struct cli_file_info {
    cli_state *cli = nullptr;
    uint64_t size = 0;
    uint16_t mode = 0; // DOS attributes
    timespec mtime = {}, atime = {}, ctime = {};
    std::string name = {}, short_name = {};
};
using cli_list_fn = std::function<void(const std::string &mount_point, const cli_file_info &entry,
                                       const std::string &mask)>;

// Calls back for each file that matches, when all have come: how many these were, or -1. That also
// stands for "nothing matches" with newer servers, and leaves NT_STATUS_NO_SUCH_FILE or no error.
int cli_list(cli_state *cli, const std::string &mask, uint16_t attributes,
             const cli_list_fn &callback);
int cli_list_new(cli_state *cli, const std::string &mask, uint16_t attributes,
                 const cli_list_fn &callback);
int cli_list_old(cli_state *cli, const std::string &mask, uint16_t attributes,
                 const cli_list_fn &callback);

enum : uint16_t { INFO_STANDARD = 1, FIND_FILE_BOTH_DIRECTORY_INFO = 260 };

struct cli_list_data { // what a reply says
    cli_state *cli;
    uint16_t level;
    bool unicode;
    le_view data;
};
struct cli_list_position { // where the next request goes on
    uint32_t resume_key = 0;
    DATA_BLOB raw_name = {}; // of the last entry, as the server wrote it
};
// Reads the entry at a place and gives the bytes up to the next one. What cannot be read is an
// entry without a name, and the last one.
size_t interpret_long_filename(const cli_list_data &reply, size_t at, cli_file_info &entry,
                               cli_list_position &position);
