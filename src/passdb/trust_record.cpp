#include "passdb/trust_record.h"
#include "base/bytes.h"
#include "base/charcnv.h"
#include "ndr/security.h"
#include "security/util_sid.h"
#include <algorithm>

// 4 bytes: units of the name and its terminator; 64: the name in UTF-16LE, padded with zeros;
// 4: length of the password; the password in the DOS charset and a NUL; 4: time; the SID.
static constexpr size_t NAME = 4, NAME_SIZE = 64, PASS_LEN = NAME + NAME_SIZE, PASS = PASS_LEN + 4;

std::optional<secret> push_TRUSTED_DOM_PASS(const TRUSTED_DOM_PASS &record) {
    DATA_BLOB name;
    secret pass(4 * record.pass.size());
    size_t pass_size = convert_string(CHARSET_UNIX, CHARSET_DOS, record.pass.c_str(),
                                      record.pass.size(), pass.data(), pass.size(), false);
    if (!convert_string_hmem(CHARSET_UNIX, CHARSET_UTF16LE, bytes_of(record.uni_name), name,
                             false) ||
        pass_size == size_t(-1))
        return std::nullopt;

    size_t after_pass = PASS + pass_size + 1;
    secret out(after_pass + 4 + ndr_size_dom_sid(record.domain_sid));
    put_le32(out.data(), uint32_t(name.size() / 2 + 1));
    std::copy_n(name.begin(), std::min(name.size(), NAME_SIZE), out.data() + NAME);
    put_le32(out.data() + PASS_LEN, uint32_t(record.pass.size()));
    std::copy_n(pass.data(), pass_size, out.data() + PASS);
    time_t time = std::clamp<time_t>(record.mod_time, 0, 0x7FFFFFFF);
    put_le32(out.data() + after_pass, uint32_t(time));
    sid_linearize({out.data() + after_pass + 4, out.size() - after_pass - 4}, record.domain_sid);
    return out;
}

std::optional<TRUSTED_DOM_PASS> pull_TRUSTED_DOM_PASS(std::span<const uint8_t> bytes) {
    if (bytes.size() < PASS)
        return std::nullopt;
    size_t name_size = 0;
    while (name_size < NAME_SIZE && (bytes[NAME + name_size] || bytes[NAME + name_size + 1]))
        name_size += 2;
    std::span<const uint8_t> rest = bytes.subspan(PASS);
    size_t pass_size = size_t(std::ranges::find(rest, 0) - rest.begin());
    if (rest.size() < pass_size + 1 + 4)
        return std::nullopt;

    TRUSTED_DOM_PASS record;
    DATA_BLOB name;
    secret pass(4 * pass_size);
    size_t size = convert_string(CHARSET_DOS, CHARSET_UNIX, rest.data(), pass_size, pass.data(),
                                 pass.size(), false);
    if (size == size_t(-1) || !convert_string_hmem(CHARSET_UTF16LE, CHARSET_UNIX,
                                                   bytes.subspan(NAME, name_size), name, false))
        return std::nullopt;
    pass.resize(size);
    record.uni_name.assign(name.begin(), name.end());
    record.pass = std::move(pass);
    record.mod_time = get_le32(&rest[pass_size + 1]);
    if (!sid_parse(rest.subspan(pass_size + 5), record.domain_sid))
        return std::nullopt;
    return record;
}
