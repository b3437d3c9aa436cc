#include "ndr/ndr_print.h"

#include "base/debug.h"
#include "base/format.h"
#include "base/hexdump.h"
#include "base/nterr.h"
#include "ndr/ndr_guid.h"
#include "ndr/ndr_sid.h"

#include <bit>
#include <netdb.h>
#include <sys/socket.h>

// ---- sinks

void ndr_print_debug_helper(ndr_print &ndr, const std::string &line) {
    for (uint32_t i = 0; i < ndr.depth; i++)
        DEBUG_MORE(1, "    ");
    DEBUG_MORE(1, "%s\n", line.c_str());
}

void ndr_print_string_helper(ndr_print &ndr, const std::string &line) {
    ndr.text.append(4 * ndr.depth, ' ').append(line).push_back('\n');
}

void ndr_print_line(ndr_print &ndr, const char *format, ...) {
    va_list ap;
    va_start(ap, format);
    ndr.emit(ndr, vformat_string(format, ap));
    va_end(ap);
}

void ndr_print_debug_with(const std::function<void(ndr_print &)> &print) {
    DEBUG(1, " ");
    ndr_print ndr;
    ndr.emit = ndr_print_debug_helper;
    print(ndr);
}

std::string ndr_print_string_with(const std::function<void(ndr_print &)> &print) {
    ndr_print ndr;
    ndr.emit = ndr_print_string_helper;
    print(ndr);
    return std::move(ndr.text);
}

// ---- numbers

#define LINE(type_name, type, format, ...)                                                         \
    void ndr_print_##type_name(ndr_print &ndr, const char *name, type v) {                         \
        ndr_print_line(ndr, "%-25s: " format, name, __VA_ARGS__);                                  \
    }
using ull = unsigned long long;
LINE(int8, int8_t, "%d", v)
LINE(int16, int16_t, "%d", v)
LINE(int32, int32_t, "%d", v)
LINE(uint8, uint8_t, "0x%02x (%u)", v, v)
LINE(uint16, uint16_t, "0x%04x (%u)", v, v)
LINE(uint32, uint32_t, "0x%08x (%u)", v, v)
LINE(uint1632, uint16_t, "0x%04x (%u)", v, v)
LINE(uint3264, uint32_t, "0x%08x (%u)", v, v)
LINE(udlong, uint64_t, "0x%016llx (%llu)", ull(v), ull(v))
LINE(udlongr, uint64_t, "0x%016llx (%llu)", ull(v), ull(v))
LINE(dlong, int64_t, "0x%016llx (%lld)", ull(v), (long long)v)
LINE(hyper, uint64_t, "0x%016llx (%lld)", ull(v), (long long)v)
LINE(double, double, "%f", v)
LINE(pointer, uint64_t, "%p", reinterpret_cast<void *>(v))
LINE(bool, bool, "%s", v ? "true" : "false")
LINE(ptr, bool, "%s", v ? "*" : "NULL")
LINE(ipv4address, const std::string &, "%s", v.c_str())
LINE(NTTIME, NTTIME, "%s", nt_time_string(v).c_str())
LINE(NTTIME_hyper, NTTIME, "%s", nt_time_string(v).c_str())
LINE(NTTIME_1sec, NTTIME, "%s", nt_time_string(v).c_str())
LINE(NTSTATUS, NTSTATUS, "%s", nt_errstr(v).c_str())
LINE(WERROR, WERROR, "%s", win_errstr(v).c_str())
LINE(secret, const secret &, "<%u bytes not shown>", unsigned(v.size()))
LINE(GUID, const GUID &, "%s", GUID_string(v).c_str())
LINE(dom_sid, const dom_sid &, "%s", dom_sid_string(v).c_str())
LINE(dom_sid0, const dom_sid &, "%s", dom_sid_string(v).c_str())
LINE(dom_sid2, const dom_sid &, "%s", dom_sid_string(v).c_str())
LINE(dom_sid28, const dom_sid &, "%s", dom_sid_string(v).c_str())
#undef LINE

void ndr_print_time_t(ndr_print &ndr, const char *name, time_t value) {
    if (value == 0 || value == -1)
        ndr_print_line(ndr, "%-25s: (time_t)%d", name, int(value));
    else
        ndr_print_line(ndr, "%-25s: %s", name, timestring(value).c_str());
}

// ---- structure

void ndr_print_struct(ndr_print &ndr, const char *name, const char *type) {
    ndr_print_line(ndr, "%s: struct %s", name, type);
}

void ndr_print_union(ndr_print &ndr, const char *name, int level, const char *type) {
    const char *format =
        ndr.flags & NDR_PRINT_HEX ? "%-25s: union %s(case 0x%X)" : "%-25s: union %s(case %d)";
    ndr.emit(ndr, format_string(format, name, type, level));
}

void ndr_print_bad_level(ndr_print &ndr, const char *, uint16_t level) {
    ndr_print_line(ndr, "UNKNOWN LEVEL %u", level);
}

void ndr_print_enum(ndr_print &ndr, const char *name, const char *, const char *value_name,
                    uint32_t value) {
    const char *format = ndr.flags & NDR_PRINT_HEX ? "%-25s: %s (0x%X)" : "%-25s: %s (%d)";
    ndr.emit(ndr, format_string(format, name, value_name ? value_name : "UNKNOWN_ENUM_VALUE",
                                int(value)));
}

void ndr_print_bitmap_flag(ndr_print &ndr, size_t, const char *flag_name, uint32_t flag,
                           uint32_t value) {
    int shift = flag ? std::countr_zero(flag) : 0;
    uint32_t field = (value & flag) >> shift;
    if (flag >> shift == 1)
        ndr_print_line(ndr, "   %d: %-25s", int(field), flag_name);
    else
        ndr_print_line(ndr, "0x%02x: %-25s (%d)", field, flag_name, int(field));
}

void ndr_print_array(ndr_print &ndr, const char *name, size_t count) {
    ndr_print_line(ndr, "%s: ARRAY(%d)", name, int(count));
}

// ---- bytes and texts

void ndr_print_DATA_BLOB(ndr_print &ndr, const char *name, const DATA_BLOB &blob) {
    ndr_print_line(ndr, "%-25s: DATA_BLOB length=%u", name, unsigned(blob.size()));
    if (!blob.empty())
        dump_data(10, blob);
}

void ndr_print_array_uint8(ndr_print &ndr, const char *name, std::span<const uint8_t> bytes) {
    constexpr size_t LONGEST_LINE = 600;
    if (ndr.flags & NDR_PRINT_HEX && bytes.size() <= LONGEST_LINE) {
        ndr_print_line(ndr, "%-25s: %s", name, data_blob_hex_string(bytes).c_str());
        return;
    }
    ndr_print_array(ndr, name, bytes.size());
    ndr_depth_guard deeper(ndr);
    for (size_t i = 0; i < bytes.size(); i++)
        ndr_print_uint8(ndr, format_string("[%zu]", i).c_str(), bytes[i]);
}

void ndr_print_string(ndr_print &ndr, const char *name, const std::string *text) {
    if (text)
        ndr_print_line(ndr, "%-25s: '%s'", name, text->c_str());
    else
        ndr_print_line(ndr, "%-25s: NULL", name);
}

void ndr_print_string_array(ndr_print &ndr, const char *name, const ndr_strings &texts) {
    ndr_print_array(ndr, name, texts.size());
    ndr_depth_guard deeper(ndr);
    for (size_t i = 0; i < texts.size(); i++)
        ndr_print_string(ndr, format_string("[%zu]", i).c_str(), texts[i]);
}

void ndr_print_sockaddr_storage(ndr_print &ndr, const char *name, const sockaddr_storage &address) {
    char text[46] = "";
    getnameinfo(reinterpret_cast<const sockaddr *>(&address), sizeof(address), text, sizeof(text),
                nullptr, 0, NI_NUMERICHOST);
    ndr_print_line(ndr, "%-25s: %s", name, text);
}
