#include "ndr/prs.h"

#include "base/debug.h"
#include "base/format.h"
#include "base/hexdump.h"
#include "base/hmem_more.h"
#include "base/nterr.h"

#include <algorithm>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>
#include <utility>

static constexpr uint32_t MAX_PDU_FRAG_LEN = 4280;

prs_buffer::~prs_buffer() { data_blob_clear(memory); }

// ---- memory

// Moves borrowed bytes into memory of our own.
static void set_size(prs_buffer &ps, size_t size) {
    if (ps.buffer.data() != ps.memory.data())
        ps.memory.assign(ps.buffer.begin(), ps.buffer.end());
    resize_wiped(ps.memory, size);
    ps.buffer = ps.memory;
}

bool prs_init(prs_buffer &ps, uint32_t size, HMEM_CTX *ctx, bool direction) {
    prs_mem_free(ps);
    ps.alloc_ctx = ctx;
    ps.session_key = nullptr;
    ps.big_endian_data = false;
    ps.align = 4;
    ps.high_water = 0;
    ps.unmarshalling = direction;
    ps.dynamic = size > 0 || direction == MARSHALL;
    set_size(ps, size);
    return true;
}

bool prs_init_data_blob(prs_buffer &ps, std::span<const uint8_t> blob, HMEM_CTX *ctx) {
    return prs_init(ps, MAX_PDU_FRAG_LEN, ctx, MARSHALL) && prs_copy_data_in(ps, blob);
}

void *prs_alloc_mem(const prs_buffer &ps, size_t size, size_t count) {
    if (size == 0 || count == 0)
        return nullptr;
    void *block = _hmem_array(ps.alloc_ctx, size, count, "parse_prs");
    return memset(block, 0, size * count);
}

std::vector<uint8_t> prs_take_memory(prs_buffer &ps) {
    if (ps.buffer.data() != ps.memory.data())
        ps.memory.assign(ps.buffer.begin(), ps.buffer.end());
    std::vector<uint8_t> taken = std::move(ps.memory);
    ps.memory.clear();
    prs_mem_free(ps);
    return taken;
}

void prs_mem_free(prs_buffer &ps) {
    data_blob_clear_free(ps.memory);
    ps.buffer = {};
    ps.offset = 0;
    ps.dynamic = false;
}

void prs_mem_clear(prs_buffer &ps) { std::ranges::fill(ps.buffer, 0); }

void prs_give_memory(prs_buffer &ps, std::vector<uint8_t> memory) {
    data_blob_clear(ps.memory);
    ps.memory = std::move(memory);
    ps.buffer = ps.memory;
    ps.dynamic = true;
}
void prs_give_memory(prs_buffer &ps, std::span<uint8_t> memory) {
    prs_give_memory(ps, std::vector<uint8_t>());
    ps.buffer = memory;
    ps.dynamic = false;
}

bool prs_grow(prs_buffer &ps, uint32_t extra) {
    uint64_t size = ps.buffer.size(), wanted = uint64_t{ps.offset} + extra;
    ps.high_water =
        uint32_t(std::max<uint64_t>(ps.high_water, std::min<uint64_t>(wanted, UINT32_MAX)));
    if (wanted <= size)
        return true;
    uint64_t larger = size == 0 ? std::max<uint64_t>(128, wanted) : std::max(2 * size, wanted + 64);
    if (ps.unmarshalling || !ps.dynamic || larger > UINT32_MAX) {
        DEBUG(0, "prs_grow: Buffer overflow - unable to expand buffer by %u bytes.\n", extra);
        return false;
    }
    set_size(ps, larger);
    return true;
}

bool prs_force_grow(prs_buffer &ps, uint32_t extra) {
    uint64_t larger = uint64_t{ps.buffer.size()} + extra;
    if (!ps.unmarshalling || !ps.dynamic || larger > UINT32_MAX) {
        DEBUG(0, "prs_force_grow: Buffer overflow - unable to expand buffer by %u bytes.\n", extra);
        return false;
    }
    set_size(ps, larger);
    return true;
}

uint8_t *prs_mem_get(prs_buffer &ps, uint32_t size) {
    uint64_t end = uint64_t{ps.offset} + size;
    if (ps.unmarshalling && end > ps.buffer.size()) {
        DEBUG(0, "prs_mem_get: reading data of size %u would overrun buffer by %u bytes.\n", size,
              uint32_t(end - ps.buffer.size()));
        return nullptr;
    }
    return ps.unmarshalling || prs_grow(ps, size) ? ps.buffer.data() + ps.offset : nullptr;
}

bool prs_set_offset(prs_buffer &ps, uint32_t offset) {
    if (offset > ps.offset && !prs_grow(ps, offset - ps.offset))
        return false;
    ps.offset = offset;
    return true;
}

bool prs_set_buffer_size(prs_buffer &ps, uint32_t size) {
    if (size > ps.buffer.size())
        return prs_force_grow(ps, uint32_t(size - ps.buffer.size()));
    if (size < ps.buffer.size())
        set_size(ps, size);
    return true;
}

// ---- copies

bool prs_copy_data_in(prs_buffer &ps, std::span<const uint8_t> bytes) {
    if (bytes.empty())
        return true;
    if (bytes.size() > UINT32_MAX || !prs_grow(ps, uint32_t(bytes.size())))
        return false;
    std::ranges::copy(bytes, ps.buffer.data() + ps.offset);
    ps.offset += uint32_t(bytes.size());
    return true;
}

bool prs_copy_data_out(std::span<uint8_t> bytes, prs_buffer &ps) {
    if (bytes.empty())
        return true;
    const uint8_t *from =
        bytes.size() > UINT32_MAX ? nullptr : prs_mem_get(ps, uint32_t(bytes.size()));
    if (!from)
        return false;
    std::copy_n(from, bytes.size(), bytes.data());
    ps.offset += uint32_t(bytes.size());
    return true;
}

bool prs_copy_all_data_out(std::span<uint8_t> bytes, prs_buffer &ps) {
    uint32_t length = ps.offset;
    if (bytes.size() < length)
        return false;
    ps.offset = 0;
    return prs_copy_data_out(bytes.first(length), ps);
}

bool prs_append_some_data(prs_buffer &ps, std::span<const uint8_t> source, uint32_t start,
                          uint32_t length) {
    return uint64_t{start} + length <= source.size() &&
           prs_copy_data_in(ps, source.subspan(start, length));
}
bool prs_append_some_prs_data(prs_buffer &ps, const prs_buffer &source, uint32_t start,
                              uint32_t length) {
    return prs_append_some_data(ps, source.buffer, start, length);
}
bool prs_append_prs_data(prs_buffer &ps, const prs_buffer &source) {
    return prs_append_some_prs_data(ps, source, 0, source.offset);
}

DATA_BLOB prs_data_blob(prs_buffer &ps) {
    ps.offset = prs_data_size(ps);
    return {ps.buffer.begin(), ps.buffer.end()};
}

// ---- fields

#define TRACE(...) DEBUG_CLASS(DEBUG_RPC_PARSE, 5, __VA_ARGS__)

static std::string indent(int depth) { return std::string(4 * size_t(std::max(depth, 0)), ' '); }

// Writes the value to the place, or reads it from there.
template <class T> static void transfer(const prs_buffer &ps, uint8_t *place, T &value) {
    constexpr size_t size = sizeof(T);
    uint64_t bits = ps.unmarshalling ? 0 : uint64_t(value);
    for (size_t i = 0; i < size; i++) {
        size_t shift = 8 * (ps.big_endian_data ? size - 1 - i : i);
        if (ps.unmarshalling)
            bits |= uint64_t{place[i]} << shift;
        else
            place[i] = uint8_t(bits >> shift);
    }
    if (ps.unmarshalling)
        value = T(bits);
}

template <class T> static bool number(prs_buffer &ps, T &value) {
    uint8_t *place = prs_mem_get(ps, sizeof(T));
    if (!place)
        return false;
    transfer(ps, place, value);
    ps.offset += sizeof(T);
    return true;
}

#define X(name_, type, format)                                                                     \
    bool prs_##name_(const char *name, prs_buffer &ps, int depth, type &value) {                   \
        uint32_t start = ps.offset;                                                                \
        if (!number(ps, value))                                                                    \
            return false;                                                                          \
        TRACE("%s%04x %s: " format "\n", indent(depth).c_str(), start, name, value);               \
        return true;                                                                               \
    }
X(uint8, uint8_t, "%02x")
X(uint16, uint16_t, "%04x")
X(uint32, uint32_t, "%08x")
X(int32, int32_t, "%08x")
#undef X

bool prs_uint64(const char *name, prs_buffer &ps, int depth, uint64_t &value) {
    uint32_t start = ps.offset, low = uint32_t(value), high = uint32_t(value >> 32);
    if (!prs_uint32(name, ps, depth + 1, low) || !prs_uint32(name, ps, depth + 1, high)) {
        ps.offset = start;
        return false;
    }
    value = uint64_t{high} << 32 | low;
    return true;
}

bool prs_dcerpc_status(const char *name, prs_buffer &ps, int depth, uint32_t &status) {
    uint32_t start = ps.offset;
    if (!number(ps, status))
        return false;
    TRACE("%s%04x %s: %s\n", indent(depth).c_str(), start, name, dcerpc_errstr(status).c_str());
    return true;
}

template <class T>
static bool numbers(bool text, const char *name, prs_buffer &ps, int depth, std::span<T> values) {
    uint32_t start = ps.offset;
    if (values.size_bytes() > UINT32_MAX)
        return false;
    uint8_t *place = prs_mem_get(ps, uint32_t(values.size_bytes()));
    if (!place && !values.empty())
        return false;
    for (size_t i = 0; i < values.size(); i++)
        transfer(ps, place + i * sizeof(T), values[i]);
    ps.offset += uint32_t(values.size_bytes());

    if (!debug_enabled(DEBUG_RPC_PARSE, 5))
        return true;
    TRACE("%s%04x %s: ", indent(depth).c_str(), start, name);
    if (text)
        print_asc(0, {place, values.size_bytes()}); // goes on with the line, whatever its level
    else
        for (T value : values)
            dbgtext("%0*x ", int(2 * sizeof(T)), unsigned(value));
    dbgtext("\n");
    return true;
}

bool prs_uint8s(bool text, const char *name, prs_buffer &ps, int depth, std::span<uint8_t> values) {
    return numbers(text, name, ps, depth, values);
}
bool prs_uint16s(bool text, const char *name, prs_buffer &ps, int depth,
                 std::span<uint16_t> values) {
    return numbers(text, name, ps, depth, values);
}
bool prs_uint32s(bool text, const char *name, prs_buffer &ps, int depth,
                 std::span<uint32_t> values) {
    return numbers(text, name, ps, depth, values);
}

bool prs_unistr(const char *name, prs_buffer &ps, int depth, std::u16string &text) {
    size_t units = text.find(u'\0'),
           left = (ps.buffer.size() - std::min<size_t>(ps.offset, ps.buffer.size())) / 2;
    units = std::min(units, text.size()) + 1;
    if (ps.unmarshalling) {
        const uint8_t *p = ps.buffer.data() + ps.offset;
        for (units = 0; units < left && (p[2 * units] || p[2 * units + 1]); units++)
            ;
        units += units < left; // the terminator
    }
    std::vector<uint16_t> copy(units);
    if (!ps.unmarshalling)
        std::copy_n(text.begin(), units - 1, copy.begin());
    if (!numbers<uint16_t>(true, name, ps, depth, copy))
        return false;
    if (ps.unmarshalling)
        text.assign(copy.begin(), std::ranges::find(copy, 0));
    return true;
}

bool smb_io_uuid(const char *description, GUID &guid, prs_buffer &ps, int depth) {
    prs_debug(ps, depth, description, "smb_io_uuid");
    depth++;
    return prs_uint32("data   ", ps, depth, guid.time_low) &&
           prs_uint16("data   ", ps, depth, guid.time_mid) &&
           prs_uint16("data   ", ps, depth, guid.time_hi_and_version) &&
           prs_uint8s(false, "data   ", ps, depth, guid.clock_seq) &&
           prs_uint8s(false, "data   ", ps, depth, guid.node);
}

bool smb_io_time(const char *description, NTTIME &time, prs_buffer &ps, int depth) {
    prs_debug(ps, depth, description, "smb_io_time");
    uint32_t low = uint32_t(time), high = uint32_t(time >> 32);
    if (!prs_align(ps) || !prs_uint32("low ", ps, depth + 1, low) ||
        !prs_uint32("high", ps, depth + 1, high))
        return false;
    time = uint64_t{high} << 32 | low;
    return true;
}

// ---- alignment

bool prs_align(prs_buffer &ps) {
    if (!ps.align || ps.offset % ps.align == 0)
        return true;
    uint32_t padding = ps.align - ps.offset % ps.align;
    if (!prs_grow(ps, padding))
        return false;
    std::fill_n(ps.buffer.data() + ps.offset, padding, 0);
    ps.offset += padding;
    return true;
}

bool prs_align_custom(prs_buffer &ps, uint8_t boundary) {
    uint8_t before = std::exchange(ps.align, boundary);
    bool aligned = prs_align(ps);
    ps.align = before;
    return aligned;
}

// ---- traces

void prs_debug(const prs_buffer &ps, int depth, const char *description, const char *routine) {
    if (depth <= 995)
        DEBUG_CLASS(DEBUG_RPC_PARSE, 5 + depth, "%s%06x %s %s\n", indent(depth).c_str(), ps.offset,
                    routine, description);
}

void prs_dump(const char *name, int number, const prs_buffer &ps) {
    prs_dump_region(name, number, ps, ps.offset, prs_data_size(ps));
}
void prs_dump_before(const char *name, int number, const prs_buffer &ps) {
    prs_dump_region(name, number, ps, 0, ps.offset);
}

void prs_dump_region(const char *name, int number, const prs_buffer &ps, uint32_t from,
                     uint32_t to) {
    if (!debug_enabled(DEBUG_ALL, 50) || from > to || to > ps.buffer.size())
        return;
    std::string safe = name, path;
    std::ranges::replace(safe, '/', '_');
    int fd = -1;
    for (int i = 1; fd < 0 && i < 100; i++) {
        path = number == -1 ? format_string("/tmp/%s.%d.prs", safe.c_str(), i)
                            : format_string("/tmp/%s_%d.%d.prs", safe.c_str(), number, i);
        fd = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600);
        if (fd < 0 && errno != EEXIST)
            return;
    }
    if (fd < 0)
        return;
    ssize_t written = write(fd, ps.buffer.data() + from, to - from);
    int closed = close(fd);
    if (written != ssize_t(to - from) || closed != 0)
        DEBUG(0, "Error writing/closing %s: %ld!=%ld %d\n", path.c_str(), long(written),
              long(to - from), closed);
    else
        DEBUG(0, "created %s\n", path.c_str());
}
