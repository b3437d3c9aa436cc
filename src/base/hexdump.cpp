#include "base/hexdump.h"

#include "base/debug.h"
#include "base/format.h"

#include <algorithm>
#include <utility>

namespace {

constexpr size_t LINE = 16, HALF = 8;

std::string printable(std::span<const uint8_t> bytes) {
    std::string text;
    for (uint8_t byte : bytes)
        text += byte >= 0x20 && byte < 0x7F ? char(byte) : '.';
    return text;
}

std::string hexdump_line(size_t offset, std::span<const uint8_t> bytes) {
    std::string line = format_string("[%04zX] ", offset);
    for (size_t i = 0; i < bytes.size(); i++)
        line += format_string(i % HALF == HALF - 1 ? "%02X   " : "%02X ", bytes[i]);
    if (size_t missing = LINE - bytes.size())
        line += std::string((missing > HALF ? 2 : 1) + 3 * missing, ' ');
    size_t half = std::min(HALF, bytes.size());
    return line + printable(bytes.first(half)) + ' ' + printable(bytes.subspan(half)) + '\n';
}

void dump(int level, std::span<const uint8_t> bytes, bool skip_zeros) {
    if (bytes.empty() || !debug_enabled(DEBUG_ALL, level) ||
        !dbghdr(level, __FILE__ ":" DEBUG_TEXT(__LINE__), "_dump_data"))
        return;
    std::string text = hexdump_text(bytes, skip_zeros);
    for (size_t start = 0, end; start < text.size(); start = end) {
        end = text.find('\n', start) + 1;
        dbgtext("%s", text.substr(start, end - start).c_str());
    }
}

} // namespace

std::string hexdump_text(std::span<const uint8_t> bytes, bool skip_zeros) {
    std::string text;
    bool said = false;
    for (size_t i = 0; i < bytes.size(); i += LINE) {
        auto line = bytes.subspan(i, std::min(LINE, bytes.size() - i));
        if (!skip_zeros || !all_zero(line) || i == 0 || i + LINE >= bytes.size())
            text += hexdump_line(i, line);
        else if (!std::exchange(said, true))
            text += "skipping zero buffer bytes\n";
    }
    return text;
}

void dump_data(int level, std::span<const uint8_t> bytes) { dump(level, bytes, false); }
void dump_data_skip_zeros(int level, std::span<const uint8_t> bytes) { dump(level, bytes, true); }
void print_asc(int level, std::span<const uint8_t> bytes) {
    DEBUG_MORE(level, "%s", printable(bytes).c_str());
}
