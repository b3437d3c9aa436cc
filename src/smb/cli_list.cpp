#include "smb/cli_list.h"

#include "base/debug.h"
#include "base/dos_date.h"
#include "base/smberr.h"
#include "smb/trans2.h"

#include <deque>

constexpr uint64_t MOST = 256 << 20; // bytes of replies for one listing

static bool no_more_files(const cli_state *cli) {
    return cli->fd && cli->last_error == NT_STATUS_DOS(ERRDOS, 18);
}

// ---- one entry

static std::string pull(bool unicode, std::span<const uint8_t> octets) {
    std::string text;
    pull_string_hmem_fn(nullptr, 0, text, octets, unicode ? STRFLAG_UNICODE : STRFLAG_ASCII);
    return text;
}

// Gives the bytes that the entry takes, or 0.
static size_t read_standard(const cli_list_data &reply, size_t at, cli_file_info &entry,
                            cli_list_position &position) {
    const le_view &data = reply.data;
    const size_t header = 27, rest = data.size() - at;
    if (rest < header)
        return 0;
    const auto time = [&](size_t place) -> timespec {
        return {cli_make_unix_date2(*reply.cli, &data.bytes[at + place]), 0};
    };
    entry.ctime = time(4);
    entry.atime = time(8);
    entry.mtime = time(12);
    entry.size = data.u32(at + 16);
    entry.mode = data.u8(at + 24);
    const size_t length = data.u8(at + 26), begin = header + (reply.unicode && (at + header) % 2);
    if (begin + length > rest)
        return 0;
    // The length may or may not include the terminator.
    const auto name = data.part(at + begin, std::min(length + 2, rest - begin));
    const auto whole = name.first(
        pull_string_hmem_fn(nullptr, 0, entry.name, name,
                            STRFLAG_TERMINATE | (reply.unicode ? STRFLAG_UNICODE : STRFLAG_ASCII)));
    if (const size_t width = reply.unicode ? 2 : 1;
        whole.size() >= width && all_zero(whole.last(width)))
        position.raw_name.assign(whole.begin(), whole.end());
    return begin + whole.size();
}

static size_t read_both(const cli_list_data &reply, size_t at, cli_file_info &entry,
                        cli_list_position &position) {
    const le_view &data = reply.data;
    const size_t header = 94, rest = data.size() - at;
    if (rest < header)
        return 0;
    const uint32_t next = data.u32(at), length = data.u32(at + 60);
    const uint16_t short_length = data.u16(at + 68);
    if (short_length > 24 || length > rest - header || (next != 0 && next < header + length))
        return 0;
    position.resume_key = data.u32(at + 4);
    entry.atime = interpret_long_date(&data.bytes[at + 16]);
    entry.mtime = interpret_long_date(&data.bytes[at + 24]);
    entry.ctime = interpret_long_date(&data.bytes[at + 32]);
    entry.size = data.u64(at + 40);
    entry.mode = data.u8(at + 56);
    // Some servers write it as UTF-16 whatever was agreed.
    const bool wide = short_length > 1 && data.u8(at + 71) == 0;
    entry.short_name = pull(wide || reply.unicode, data.part(at + 70, short_length));
    const auto name = data.part(at + header, length);
    entry.name = pull(reply.unicode, name);
    position.raw_name.assign(name.begin(), name.end());
    position.raw_name.resize(length + 2);
    return next != 0 && next < rest ? next : rest;
}

size_t interpret_long_filename(const cli_list_data &reply, size_t at, cli_file_info &entry,
                               cli_list_position &position) {
    entry = {.cli = reply.cli};
    position = {};
    const size_t taken = reply.level == INFO_STANDARD ? read_standard(reply, at, entry, position)
                                                      : read_both(reply, at, entry, position);
    if (taken != 0)
        return taken;
    entry = {.cli = reply.cli};
    position = {};
    return reply.data.size() - at;
}

// ---- servers from LANMAN2 on

namespace {

class search {
  public:
    search(cli_state *connection, const std::string &mask, uint16_t attributes)
        : cli(connection), search_attributes(attributes), last_name(mask) {}

    bool run();                      // false: failed
    std::deque<cli_file_info> found; // may be many: growing copies none

  private:
    enum class round { next, end, failed };

    cli_state *const cli;
    const uint16_t search_attributes;
    const uint16_t level =
        cli->capabilities & CAP_NT_SMBS ? FIND_FILE_BOTH_DIRECTORY_INFO : INFO_STANDARD;
    bool first = true;
    uint16_t handle = 0;
    std::string last_name; // the mask, first
    cli_list_position position = {};
    uint64_t received = 0;

    trans2_call request() const;
    round ask();
    bool take(std::span<uint8_t> data, size_t count);
};

} // namespace

trans2_call search::request() const {
    constexpr uint16_t FIND_FIRST2 = 1, FIND_NEXT2 = 2, at_once = 1366;
    constexpr uint16_t RESUME_KEYS = 4, CLOSE_AT_END = 2, flags = RESUME_KEYS | CLOSE_AT_END;
    trans2_call call{.setup = first ? FIND_FIRST2 : FIND_NEXT2,
                     .params = {},
                     .max_params = 10,
                     .max_data = cli->max_buffer_size};
    if (first)
        call.params.u16(search_attributes).u16(at_once).u16(flags).u16(level).u32(0);
    else
        call.params.u16(handle).u16(at_once).u16(level).u32(position.resume_key).u16(flags);
    if (!position.raw_name.empty())
        call.params.raw(position.raw_name);
    else
        append_wire_string(call.params, cli_ucs2(cli), last_name);
    return call;
}

// The entries of one reply. False when the search is at its end.
bool search::take(std::span<uint8_t> data, size_t count) {
    const cli_list_data reply{
        cli, level, (cli_reply(cli).flags2 & FLAGS2_UNICODE_STRINGS) != 0, {data}};
    const DATA_BLOB last_raw = position.raw_name; // two names may become the same text
    bool more = true;
    for (size_t at = 0, read = 0; read < count && at < data.size(); read++) {
        if (read + 1 == count && data.size() - at >= 4)
            put_le32(&data[at], 0); // nothing follows it. Old servers have an unused key here
        cli_file_info entry;
        at += interpret_long_filename(reply, at, entry, position);
        if (entry.name.empty()) {
            DEBUG(0, "cli_list_new: Error: unable to parse name from info level %d\n", level);
            return false;
        }
        if (!first && more && entry.name == last_name && position.raw_name == last_raw) {
            DEBUG(0, "Error: Looping in FIND_NEXT as name %s has already been seen?\n",
                  last_name.c_str());
            more = false;
        }
        found.push_back(std::move(entry));
    }
    return more;
}

search::round search::ask() {
    trans_reply reply;
    if (!cli_trans2_patiently(cli, request(), reply, 200)) {
        if (cli_is_busy(cli))
            DEBUG(0, "Error: Looping in FIND_NEXT??\n");
        const bool over = !first && !cli_is_error(cli);
        if (!no_more_files(cli))
            return over ? round::end : round::failed;
        cli_reset_error(cli);
        return first ? round::failed : round::end;
    }
    const le_view params{reply.params};
    const size_t counts = first ? 2 : 0; // behind the handle
    const uint16_t count = params.u16(counts);
    if (reply.params.empty() || reply.data.empty()) {
        if (first && (reply.params.empty() || count != 0)) // not "no such file"
            (void)cli_bad_reply(cli);
        return first ? round::failed : round::end;
    }
    if (first)
        handle = params.u16(0);
    bool end = params.u16(counts + 2) != 0;
    if (count == 0)
        return round::end;
    received += reply.data.size();
    if (received > MOST) {
        DEBUG(0, "cli_list_new: Failed to expand dirlist\n");
        cli_set_error(cli, NT_STATUS_NO_MEMORY);
        return round::failed;
    }
    end = !take(reply.data, count) || end;
    DEBUG(3, "received %d entries (eos=%d)\n", count, end);
    if (end)
        return round::end;
    last_name = found.back().name;
    first = false;
    return round::next;
}

bool search::run() {
    round done;
    do
        done = ask();
    while (done == round::next);
    return done == round::end;
}

int cli_list_new(cli_state *cli, const std::string &mask, uint16_t attributes,
                 const cli_list_fn &callback) {
    search files(cli, mask, attributes);
    if (!files.run())
        return -1;
    const std::string mount_point = cli->dfs_mountpoint;
    for (const cli_file_info &entry : files.found)
        callback(mount_point, entry, mask);
    return int(files.found.size());
}

// ---- older servers

constexpr size_t OLD_ENTRY = 43, OLD_KEY = 21;

static smb_request old_search(const cli_state *cli, uint8_t command, uint16_t count,
                              uint16_t attributes, const std::string &mask,
                              std::span<const uint8_t> key) {
    smb_request request{.command = command};
    request.words.u16(count).u16(attributes);
    request.bytes.u8(4);
    smb_bytes_push_str(request.bytes, cli_ucs2(cli), mask);
    request.bytes.u8(5).u16(uint16_t(key.size())).raw(key);
    return request;
}

static cli_file_info old_entry(cli_state *cli, std::span<const uint8_t> octets) {
    const le_view data{octets};
    cli_file_info entry{.cli = cli, .size = data.u32(26), .mode = data.u8(21)};
    entry.mtime = entry.atime = entry.ctime = {cli_make_unix_date(*cli, &octets[22]), 0};
    entry.name = entry.short_name = pull(false, data.part(30, 12));
    return entry;
}

int cli_list_old(cli_state *cli, const std::string &mask, uint16_t attributes,
                 const cli_list_fn &callback) {
    constexpr uint8_t SMBsearch = 0x81, SMBfclose = 0x84;
    const uint16_t at_once =
        uint16_t((std::clamp<uint32_t>(cli->max_buffer_size, 100, 0xFFFF) - 100) / OLD_ENTRY);
    std::deque<cli_file_info> found;
    DATA_BLOB key;
    uint64_t received = 0;
    bool sound = true;
    for (bool more = true; more;) {
        const bool answered = cli_send_smb(cli, old_search(cli, SMBsearch, at_once, attributes,
                                                           key.empty() ? mask : "", key)) &&
                              cli_receive_smb(cli);
        if (answered && no_more_files(cli)) {
            cli_reset_error(cli);
            more = false;
        }
        sound = answered && !cli_is_error(cli);
        if (!sound)
            break;
        const smb_view reply = cli_reply(cli);
        const size_t count = reply.words.u16(0);
        const auto entries = reply.bytes.part(3, count * OLD_ENTRY);
        if (entries.empty())
            break;
        received += entries.size();
        if (received > MOST) {
            DEBUG(0, "cli_list_old: failed to expand dirlist");
            cli_set_error(cli, NT_STATUS_NO_MEMORY);
            sound = false;
            break;
        }
        for (size_t at = 0; at < entries.size(); at += OLD_ENTRY)
            found.push_back(old_entry(cli, entries.subspan(at, OLD_ENTRY)));
        const auto last = entries.last(OLD_ENTRY).first(OLD_KEY);
        key.assign(last.begin(), last.end());
    }
    if (!key.empty()) {
        const NTSTATUS error = cli->last_error;
        // Some servers lack the command, and say so.
        if (!cli_send_smb(cli, old_search(cli, SMBfclose, 0, attributes, "", key)) ||
            !cli_receive_smb(cli))
            DEBUG(0, "Error closing search: %s\n", cli_errstr(cli).c_str());
        if (!sound)
            cli_set_error(cli, error);
    }
    if (!sound)
        return -1;
    for (const cli_file_info &entry : found)
        callback("\\", entry, mask);
    return int(found.size());
}

int cli_list(cli_state *cli, const std::string &mask, uint16_t attributes,
             const cli_list_fn &callback) {
    return (cli->protocol > PROTOCOL_LANMAN1 ? cli_list_new : cli_list_old)(cli, mask, attributes,
                                                                            callback);
}
