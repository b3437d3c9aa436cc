#include "passdb/cred_table.h"

#include "passdb/log.h"
#include "passdb/samu.h"
#include "text/util_str.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace {

// Distances from the start of the LM hash, for a line in the current format. Each field ends with a
// colon.
constexpr size_t NT_FIELD = 33, FLAGS_FIELD = 66, FLAGS_END = 79, LINE_END = 93;

char at(std::string_view line, size_t offset) { return offset < line.size() ? line[offset] : 0; }

bool is_digit(char c) { return c >= '0' && c <= '9'; }
bool is_hex(char c) { return isxdigit(static_cast<unsigned char>(c)); }

std::string malformed(std::string_view name, const char *why) {
    return "malformed password entry for user " + std::string(name) + " (" + why + ")\n";
}

// Where the LM hash stands: behind the user id.
std::optional<size_t> find_hashes(std::string_view line, std::string_view name,
                                  std::string &problem) {
    size_t end = name.size() + 1;
    if (!is_digit(at(line, end))) {
        problem = malformed(name, "uid not number");
        return {};
    }
    while (is_digit(at(line, end)))
        end++;
    if (at(line, end) != ':') {
        problem = malformed(name, "no : after uid");
        return {};
    }
    return end + 1;
}

// A hash that begins at `start`, with its colon.
bool has_hash(std::string_view line, size_t start, std::string_view name, std::string &problem) {
    if (line.size() < start + 33)
        problem = malformed(name, "passwd too short");
    else if (line[start + 32] != ':')
        problem = malformed(name, "no terminating :");
    else
        return true;
    return false;
}

bool is_invalidated(std::string_view hash) {
    return hash.starts_with('*') || hash.starts_with('X');
}

// How many digits the time has in ":LCT-5F0A1B2C"; 0 when they are too few.
size_t time_digits(std::string_view text) {
    if (!text.starts_with(':') || !strnequal(text.substr(1), "LCT-", 4))
        return 0;
    const auto digits = text.substr(5);
    const size_t count = std::find_if_not(digits.begin(), digits.end(), is_hex) - digits.begin();
    return count >= 8 ? count : 0;
}

} // namespace

std::optional<std::string_view> credtable_line_name(std::string_view line) {
    const size_t colon = line.find(':');
    if (colon == line.npos)
        return {};
    return line.substr(0, colon);
}

std::optional<cred_table> parse_credtable_line(std::string_view line, std::string &problem) {
    const auto name = credtable_line_name(line);
    if (!name) {
        problem = "malformed password entry (no :)\n";
        return {};
    }
    if (at(line, name->size() + 1) == '-') {
        problem = "user name " + std::string(*name) + " has a negative uid.\n";
        return {};
    }
    const auto hashes = find_hashes(line, *name, problem);
    if (!hashes || !has_hash(line, *hashes, *name, problem))
        return {};

    cred_table entry;
    entry.name = *name;
    entry.line = secret(line);
    const std::string uid(line.substr(name->size() + 1, *hashes - name->size() - 2));
    entry.uid = uint32_t(strtoull(uid.c_str(), nullptr, 10));

    const auto lm = line.substr(*hashes, 32);
    if (strnequal(lm, "NO PASSWORD", 11)) {
        entry.acct_ctrl |= ACB_PWNOTREQ;
    } else if (is_invalidated(lm)) {
        PASSDB_LOG(10, "getsmbfilepwent: LM password for user %s invalidated\n",
                   entry.name.c_str());
    } else {
        if (const auto hash = pdb_gethexpwd(lm))
            entry.lm_hash = *hash;
        else
            problem =
                "Malformed Lanman password entry for user " + entry.name + " (non hex chars)\n";
    }

    size_t next = *hashes + NT_FIELD;
    if (at(line, next + 32) == ':') {
        const auto nt = line.substr(next, 32);
        if (!is_invalidated(nt))
            entry.nt_hash = pdb_gethexpwd(nt).value_or(secret());
        next += 33;
    }

    if (at(line, next) == '[') {
        const auto flags = line.substr(next);
        entry.acct_ctrl = uint16_t(pdb_decode_acct_ctrl(flags));
        if (entry.acct_ctrl == 0)
            entry.acct_ctrl = ACB_NORMAL;
        const auto time = flags.substr(flags.find(']') == flags.npos ? 0 : flags.find(']') + 1);
        if (const size_t digits = time_digits(time)) {
            const std::string number(time.substr(5, digits));
            entry.pass_last_set_time =
                time_t(std::min<uint64_t>(strtoull(number.c_str(), nullptr, 16), SAMU_TIME_MAX));
        }
    } else if (entry.name.ends_with('$')) {
        entry.acct_ctrl = uint16_t((entry.acct_ctrl & ~ACB_NORMAL) | ACB_WSTRUST);
    }
    return entry;
}

secret format_new_credtable_entry(const cred_table &entry) {
    const secret lm = pdb_sethexpwd(entry.lm_hash.bytes(), entry.acct_ctrl);
    const secret nt = pdb_sethexpwd(entry.nt_hash.bytes(), entry.acct_ctrl);
    const std::string flags = pdb_encode_acct_ctrl(entry.acct_ctrl, 14);
    const auto time = uint32_t(std::min(entry.pass_last_set_time, SAMU_TIME_MAX));
    return join_secrets({entry.name, ":", std::to_string(entry.uid), ":", lm.text(), ":", nt.text(),
                         ":", flags, format_string(":LCT-%08X:\n", time)});
}

std::optional<credtable_change>
change_credtable_line(std::string_view line, const cred_table &entry, std::string &problem) {
    const auto name = line.substr(0, line.find(':'));
    const auto hashes = find_hashes(line, name, problem);
    if (!hashes || !has_hash(line, *hashes, name, problem) ||
        !has_hash(line, *hashes + NT_FIELD, name, problem))
        return {};

    const secret whole = format_new_credtable_entry(entry);
    const auto written = whole.text().substr(whole.size() - 1 - LINE_END, LINE_END);
    const auto old = line.substr(*hashes);
    const bool has_flags = at(old, FLAGS_FIELD) == '[';
    const bool has_time = at(old, LINE_END - 1) == ':' && time_digits(old.substr(FLAGS_END)) == 8;
    const size_t width = !has_flags ? FLAGS_FIELD : !has_time ? FLAGS_END : LINE_END;

    // Without a field for them the flags are those that the rest of the line stands for.
    bool holds_flags = has_flags && old.find(']', FLAGS_FIELD) == FLAGS_END - 1;
    if (!has_flags) {
        const secret changed =
            join_secrets({line.substr(0, *hashes), written.substr(0, width), old.substr(width)});
        std::string ignored;
        holds_flags = parse_credtable_line(changed.text(), ignored)->acct_ctrl == entry.acct_ctrl;
    }
    if (!holds_flags) {
        problem = " Using old credtable format for user " + std::string(name) +
                  ". This is no longer supported.!\n"
                  "mod_smbfilepwd_entry:  No changes made, failing.!\n";
        return {};
    }
    return credtable_change{*hashes, secret(written.substr(0, width))};
}

secret join_secrets(std::initializer_list<std::string_view> parts) {
    size_t size = 0;
    for (const auto part : parts)
        size += part.size();
    secret whole(size);
    uint8_t *next = whole.data();
    for (const auto part : parts)
        next = std::copy(part.begin(), part.end(), next);
    return whole;
}
