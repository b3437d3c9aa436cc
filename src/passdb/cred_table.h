#pragma once
// The lines of the text password file, one account each:
//
//   tux:1000:XXXXXXXXXXXXXXXXXXXXXXXXXXXXXXXX:A4F49C406510BDCAB6824EE7C30FD852:[U ]:LCT-5F0A1B2C:
//
// that is the name, the Unix user id, the LAN Manager hash, the NT hash, the flags and the time of
// the last password change. Older lines end earlier.
#include "base/secret.h"
#include "passdb/acct_flags.h"

#include <cstdint>
#include <ctime>
#include <optional>
#include <string>
#include <string_view>

struct cred_table {
    uint32_t uid = 0;
    std::string name;
    secret lm_hash, nt_hash; // 16 bytes, or none
    uint16_t acct_ctrl = ACB_NORMAL;
    time_t pass_last_set_time = 0;
    secret line; // from which it was read
};

// What is read of a line, its newline included.
inline constexpr size_t CRED_TABLE_LINE_MAX = 255;

// Lines are given with their newlines. Where something is wrong with a line, `problem` says what:
// one line for the log, without the name of the operation.

std::optional<std::string_view> credtable_line_name(std::string_view line); // none: no account
std::optional<cred_table> parse_credtable_line(std::string_view line, std::string &problem);

secret format_new_credtable_entry(const cred_table &entry);

// The bytes that put the entry's hashes, flags and time into an existing line of the same account.
// The line keeps its length, and so do the lines after it their places. None when the line has no
// room for what the entry says.
struct credtable_change {
    size_t offset;
    secret text;
};
std::optional<credtable_change>
change_credtable_line(std::string_view line, const cred_table &entry, std::string &problem);

secret join_secrets(std::initializer_list<std::string_view> parts);
