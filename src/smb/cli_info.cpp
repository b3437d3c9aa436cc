#include "smb/cli_info.h"

#include "base/dos_date.h"
#include "smb/trans2.h"
#include "text/util_str.h"

enum : uint16_t { // levels of information
    INFO_STANDARD = 1,
    QUERY_FILE_BASIC_INFO = 0x101,
    QUERY_FILE_NAME_INFO = 0x104,
    QUERY_FILE_ALL_INFO = 0x107,
    QUERY_FILE_ALT_NAME_INFO = 0x108,
    FILE_BASIC_INFORMATION = 0x3EC,
    FILE_STREAM_INFORMATION = 0x3FE,
};

static trans2_call query(const cli_state *cli, uint16_t level, const std::string &path) {
    return {.setup = TRANS2_QPATHINFO,
            .params = path_params(cli, level, path),
            .max_params = 10,
            .max_data = cli->max_buffer_size};
}

static trans2_call query(const cli_state *cli, uint16_t level, uint16_t fnum) {
    return {.setup = TRANS2_QFILEINFO,
            .params = file_params(fnum, level),
            .max_data = cli->max_buffer_size};
}

// The beginning of these answers is of use even when the rest did not fit.
static bool ask(cli_state *cli, const trans2_call &call, trans_reply &reply) {
    if (cli_trans2(cli, call, reply))
        return true;
    if (cli_nt_error(cli) != STATUS_BUFFER_OVERFLOW)
        return false;
    cli_set_error(cli, STATUS_BUFFER_OVERFLOW); // its DOS form counts as an error
    return true;
}

size_t last_separator(std::string_view path) {
    return std::max(strrchr_m(path, '\\') + 1, strrchr_m(path, '/') + 1) - 1; // npos + 1 is 0
}

std::string without_last_separator(std::string_view path) {
    const bool separated = !path.empty() && last_separator(path) == path.size() - 1;
    return std::string(path.substr(0, path.size() - separated));
}

// ---- times, size, attributes

bool cli_qpathinfo(cli_state *cli, const std::string &path, path_info &info) {
    trans_reply reply;
    if (!cli_trans2_patiently(cli, query(cli, INFO_STANDARD, path), reply))
        return false;
    if (reply.data.size() < 22)
        return cli_bad_reply(cli);
    const le_view data{reply.data};
    const auto time = [&](size_t at) -> timespec {
        const uint8_t *date = &reply.data[at];
        return {cli->win95_server ? cli_make_unix_date(*cli, date)
                                  : cli_make_unix_date2(*cli, date),
                0};
    };
    info = {.created = time(0),
            .accessed = time(4),
            .written = time(8),
            .size = data.u32(12),
            .attributes = data.u16(20)};
    return true;
}

static bool read_all_info(std::span<const uint8_t> octets, path_info &info) {
    if (octets.size() < 68)
        return false;
    const le_view data{octets};
    info = {.created = interpret_long_date(&octets[0]),
            .accessed = interpret_long_date(&octets[8]),
            .written = interpret_long_date(&octets[16]),
            .changed = interpret_long_date(&octets[24]),
            .size = data.u64(48),
            .inode = data.u32(64),
            .attributes = data.u16(32)};
    return true;
}

bool cli_qpathinfo2(cli_state *cli, const std::string &path, path_info &info) {
    trans_reply reply;
    return ask(cli, query(cli, QUERY_FILE_ALL_INFO, path), reply) &&
           (read_all_info(reply.data, info) || cli_bad_reply(cli));
}

// Windows 95 knows no questions about open files.
static bool answers_about_files(cli_state *cli) {
    if (cli->win95_server)
        cli_set_error(cli, NT_STATUS_NOT_SUPPORTED);
    return !cli->win95_server;
}

bool cli_qfileinfo(cli_state *cli, uint16_t fnum, path_info &info) {
    if (!answers_about_files(cli))
        return false;
    trans_reply reply;
    return cli_sync_with(cli, cli_trans2_send, cli_into(cli_trans2_recv, reply),
                         query(cli, QUERY_FILE_ALL_INFO, fnum)) == NT_STATUS_OK &&
           (read_all_info(reply.data, info) || cli_bad_reply(cli));
}

bool cli_qpathinfo_basic(cli_state *cli, const std::string &path, stat_ex &status,
                         uint32_t &attributes) {
    trans2_call call = query(cli, QUERY_FILE_BASIC_INFO, without_last_separator(path));
    call.max_params = 2;
    trans_reply reply;
    if (!ask(cli, call, reply))
        return false;
    if (reply.data.size() < 36)
        return cli_bad_reply(cli);
    status.atime = interpret_long_date(&reply.data[8]);
    status.mtime = interpret_long_date(&reply.data[16]);
    status.ctime = interpret_long_date(&reply.data[24]);
    attributes = get_le32(&reply.data[32]);
    return true;
}

bool cli_setpathinfo(cli_state *cli, const std::string &path, time_t created, time_t accessed,
                     time_t written, time_t changed, uint16_t attributes) {
    trans2_call call = query(cli, FILE_BASIC_INFORMATION, path);
    call.setup = TRANS2_SETPATHINFO;
    for (const time_t time : {created, accessed, written, changed}) {
        uint8_t wire[8];
        put_long_date(wire, time);
        call.data.raw(wire);
    }
    call.data.u32(attributes).u32(0);
    trans_reply ignored;
    return cli_trans2_patiently(cli, call, ignored);
}

// ---- names

// A length, then so many bytes of UTF-16.
static NTSTATUS read_name(const DATA_BLOB &octets, std::string &name) {
    const le_view data{octets};
    if (data.size() < 4)
        return NT_STATUS_UNSUCCESSFUL;
    const uint32_t length = data.u32(0);
    if (length > data.size() - 4)
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    pull_ucs2_base_hmem(nullptr, name, data.part(4, length), 0);
    return NT_STATUS_OK;
}

NTSTATUS cli_qpathinfo_alt_name(cli_state *cli, const std::string &path, std::string &name) {
    const trans2_call call = query(cli, QUERY_FILE_ALT_NAME_INFO, path);
    trans_reply reply;
    if (!cli_trans2_patiently(cli, call, reply))
        return call.params.ok() ? NT_STATUS_UNSUCCESSFUL : NT_STATUS_NO_MEMORY;
    const NTSTATUS status = read_name(reply.data, name);
    if (status != NT_STATUS_OK)
        (void)cli_bad_reply(cli);
    return status;
}

bool cli_qfilename(cli_state *cli, uint16_t fnum, std::string &name) {
    trans_reply reply;
    return cli_trans2(cli, query(cli, QUERY_FILE_NAME_INFO, fnum), reply) &&
           (read_name(reply.data, name) == NT_STATUS_OK || cli_bad_reply(cli));
}

bool cli_qfileinfo_test(cli_state *cli, uint16_t fnum, uint16_t level, DATA_BLOB &data) {
    trans_reply reply;
    if (!answers_about_files(cli) || !ask(cli, query(cli, level, fnum), reply))
        return false;
    data = std::move(reply.data);
    return true;
}

// ---- streams

bool read_streams(std::span<const uint8_t> octets, std::vector<stream_struct> &streams) {
    constexpr uint64_t header = 24;
    const le_view data{octets};
    std::vector<stream_struct> found;
    for (uint64_t at = 0, next; at + header <= data.size(); at += next) {
        next = data.u32(at);
        const uint64_t length = data.u32(at + 4);
        if (at + header + length > data.size() || at + next > data.size() ||
            (next != 0 && next < header + length))
            return false;
        found.push_back({data.u64(at + 8), data.u64(at + 16)});
        pull_ucs2_base_hmem(nullptr, found.back().name, data.part(at + header, length), 0);
        if (next == 0)
            break;
    }
    streams = std::move(found);
    return true;
}

bool cli_qpathinfo_streams(cli_state *cli, const std::string &path,
                           std::vector<stream_struct> &streams) {
    trans_reply reply;
    if (!cli_trans2(cli, query(cli, FILE_STREAM_INFORMATION, path), reply))
        return false;
    if (cli_nt_error(cli) != STATUS_BUFFER_OVERFLOW)
        return read_streams(reply.data, streams) || cli_bad_reply(cli);
    cli_set_error(cli, NT_STATUS_BUFFER_TOO_SMALL); // there are more streams
    return false;
}
