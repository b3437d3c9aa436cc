#pragma once
// What a server knows about a path or an open file.
#include "base/sys_calls.h"
#include "smb/client.h"

// Of a path, whose letters may end in the byte of a backslash.
size_t last_separator(std::string_view path);              // npos: there is none
std::string without_last_separator(std::string_view path); // at its end

struct path_info {
    timespec created = {}, accessed = {}, written = {};
    timespec changed = {}; // not from cli_qpathinfo, like the inode
    uint64_t size = 0, inode = 0;
    uint16_t attributes = 0;
};
bool cli_qpathinfo(cli_state *cli, const std::string &path, path_info &info); // of old servers
bool cli_qpathinfo2(cli_state *cli, const std::string &path, path_info &info);
bool cli_qfileinfo(cli_state *cli, uint16_t fnum, path_info &info);
// Fills the three times of the record. One separator at the end of the path is ignored.
bool cli_qpathinfo_basic(cli_state *cli, const std::string &path, stat_ex &status,
                         uint32_t &attributes);

NTSTATUS cli_qpathinfo_alt_name(cli_state *cli, const std::string &path, std::string &name); // 8.3
bool cli_qfilename(cli_state *cli, uint16_t fnum, std::string &name);
// The answer at any level, as the server sent it.
bool cli_qfileinfo_test(cli_state *cli, uint16_t fnum, uint16_t level, DATA_BLOB &data);

struct stream_struct {
    uint64_t size = 0, alloc_size = 0;
    std::string name = {};
};
bool cli_qpathinfo_streams(cli_state *cli, const std::string &path,
                           std::vector<stream_struct> &streams);
bool read_streams(std::span<const uint8_t> data, std::vector<stream_struct> &streams);

bool cli_setpathinfo(cli_state *cli, const std::string &path, time_t created, time_t accessed,
                     time_t written, time_t changed, uint16_t attributes);
