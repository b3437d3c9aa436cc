#include "base/converters.h"
#include "base/debug.h"
#include "base/encode.h"
#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <iconv.h>
#include <list>
#include <string_view>
#include <strings.h>

namespace {

uint16_t unit_at(const char *p) { return uint16_t(uint8_t(p[0]) | uint8_t(p[1]) << 8); }

void put_unit(char *p, unsigned unit) {
    p[0] = char(unit);
    p[1] = char(unit >> 8);
}

size_t fail(int error) {
    errno = error;
    return size_t(-1);
}

// The four numbers of a conversion in progress.
struct progress {
    const char **in;
    size_t *in_left;
    char **out;
    size_t *out_left;

    void advance(size_t read, size_t written) {
        *in += read;
        *in_left -= read;
        *out += written;
        *out_left -= written;
    }
};

size_t copy(void *, const char **in, size_t *in_left, char **out, size_t *out_left) {
    size_t n = std::min(*in_left, *out_left);
    memmove(*out, *in, n);
    progress{in, in_left, out, out_left}.advance(n, n);
    return *in_left ? fail(E2BIG) : 0;
}

size_t swap_bytes(void *, const char **in, size_t *in_left, char **out, size_t *out_left) {
    size_t n = std::min(*in_left, *out_left);
    for (size_t i = 0; i + 1 < n; i += 2) {
        char first = (*in)[i];
        (*out)[i] = (*in)[i + 1];
        (*out)[i + 1] = first;
    }
    if (n & 1)
        (*out)[n - 1] = 0;
    progress{in, in_left, out, out_left}.advance(n, n);
    return *in_left ? fail(E2BIG) : 0;
}

size_t pull_utf8(void *, const char **in, size_t *in_left, char **out, size_t *out_left) {
    progress at{in, in_left, out, out_left};
    while (*in_left) {
        if (*out_left < 2)
            return fail(E2BIG);
        auto byte = [&](size_t i) { return uint8_t((*in)[i]); };
        unsigned lead = byte(0);
        if (lead < 0x80) {
            put_unit(*out, lead);
            at.advance(1, 2);
            continue;
        }
        size_t size = (lead & 0xE0) == 0xC0   ? 2
                      : (lead & 0xF0) == 0xE0 ? 3
                      : (lead & 0xF8) == 0xF0 ? 4
                                              : 0;
        if (!size)
            return fail(EINVAL);
        if (*in_left < size)
            return fail(EILSEQ);
        char32_t value = lead & (0x7F >> size);
        for (size_t i = 1; i < size; i++) {
            if ((byte(i) & 0xC0) != 0x80)
                return fail(EILSEQ);
            value = value << 6 | (byte(i) & 0x3F);
        }
        static constexpr char32_t smallest[] = {0, 0, 0x80, 0x800, 0x10000};
        if (value < smallest[size] || value > 0x10FFFF)
            return fail(EILSEQ);
        if (size < 4) { // halves of surrogate pairs pass as they are
            put_unit(*out, value);
            at.advance(size, 2);
            continue;
        }
        if (*out_left < 4)
            return fail(E2BIG);
        value -= 0x10000;
        put_unit(*out, 0xD800 | value >> 10);
        put_unit(*out + 2, 0xDC00 | (value & 0x3FF));
        at.advance(4, 4);
    }
    return 0;
}

size_t push_utf8(void *, const char **in, size_t *in_left, char **out, size_t *out_left) {
    progress at{in, in_left, out, out_left};
    while (*in_left >= 2 && *out_left >= 1) {
        char32_t value = unit_at(*in);
        size_t read = 2;
        if ((value & 0xFC00) == 0xDC00)
            return fail(*in_left >= 4 ? EILSEQ : EINVAL);
        if ((value & 0xFC00) == 0xD800) {
            if (*in_left < 4)
                return fail(EINVAL);
            unsigned low = unit_at(*in + 2);
            if ((low & 0xFC00) != 0xDC00)
                return fail(EILSEQ);
            value = 0x10000 + ((value & 0x3FF) << 10) + (low & 0x3FF);
            read = 4;
        }
        if (value < 0x80) {
            **out = char(value);
            at.advance(read, 1);
            continue;
        }
        size_t size = value < 0x800 ? 2 : value < 0x10000 ? 3 : 4;
        if (*out_left < size)
            return fail(E2BIG);
        for (size_t i = size; i-- > 1; value >>= 6)
            (*out)[i] = char(0x80 | (value & 0x3F));
        (*out)[0] = char((0xF00 >> size) | value);
        at.advance(read, size);
    }
    return *in_left == 1 ? fail(EINVAL) : *in_left ? fail(E2BIG) : 0;
}

size_t pull_bytes(void *, const char **in, size_t *in_left, char **out, size_t *out_left) {
    progress at{in, in_left, out, out_left};
    while (*in_left) {
        if (*out_left < 2)
            return fail(E2BIG);
        put_unit(*out, uint8_t(**in));
        at.advance(1, 2);
    }
    return 0;
}

template <unsigned highest>
size_t push_bytes(void *, const char **in, size_t *in_left, char **out, size_t *out_left) {
    progress at{in, in_left, out, out_left};
    while (*in_left >= 2) {
        if (!*out_left)
            return fail(E2BIG);
        unsigned unit = unit_at(*in);
        if (unit > highest)
            return fail(EILSEQ);
        **out = char(unit);
        at.advance(2, 1);
    }
    return *in_left ? fail(EINVAL) : 0;
}

// The upper half of CP850, the DOS charset unless configured otherwise: the C library would have to
// load two converters for it.
constexpr std::u16string_view cp850 =
    u"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐"
    u"└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00AD±‗¾¶§÷¸°¨·¹³²■\u00A0";

size_t pull_cp850(void *, const char **in, size_t *in_left, char **out, size_t *out_left) {
    progress at{in, in_left, out, out_left};
    while (*in_left) {
        if (*out_left < 2)
            return fail(E2BIG);
        const uint8_t byte = uint8_t(**in);
        put_unit(*out, byte < 0x80 ? byte : cp850[byte - 0x80]);
        at.advance(1, 2);
    }
    return 0;
}

size_t push_cp850(void *, const char **in, size_t *in_left, char **out, size_t *out_left) {
    progress at{in, in_left, out, out_left};
    while (*in_left >= 2) {
        if (!*out_left)
            return fail(E2BIG);
        const unsigned unit = unit_at(*in);
        const size_t place = unit < 0x80 ? 0 : cp850.find(char16_t(unit));
        if (place == cp850.npos)
            return fail(EILSEQ);
        **out = char(unit < 0x80 ? unit : 0x80 + place);
        at.advance(2, 1);
    }
    return *in_left ? fail(EINVAL) : 0;
}

// "@xxxx" stands for a unit outside ASCII and for '@' itself.
size_t pull_ucs2_hex(void *, const char **in, size_t *in_left, char **out, size_t *out_left) {
    progress at{in, in_left, out, out_left};
    while (*in_left) {
        if (*out_left < 2)
            return fail(E2BIG);
        if (**in != '@') {
            put_unit(*out, uint8_t(**in));
            at.advance(1, 2);
            continue;
        }
        if (*in_left < 5)
            return fail(EINVAL);
        if (hex_digit((*in)[1]) < 0)
            return fail(EILSEQ);
        unsigned value = 0;
        for (int i = 1; i < 5 && hex_digit((*in)[i]) >= 0; i++)
            value = value << 4 | unsigned(hex_digit((*in)[i]));
        put_unit(*out, value);
        at.advance(5, 2);
    }
    return 0;
}

size_t push_ucs2_hex(void *, const char **in, size_t *in_left, char **out, size_t *out_left) {
    progress at{in, in_left, out, out_left};
    while (*in_left >= 2) {
        unsigned unit = unit_at(*in);
        bool escaped = unit >= 0x80 || unit == '@';
        size_t size = escaped ? 5 : 1;
        if (*out_left < size)
            return fail(E2BIG);
        **out = escaped ? '@' : char(unit);
        for (size_t i = 1; i < size; i++)
            (*out)[i] = "0123456789abcdef"[unit >> (16 - 4 * i) & 0xF];
        at.advance(2, size);
    }
    return *in_left ? fail(EINVAL) : 0;
}

// Some charsets hold a character back until they know that nothing combines with it. A call without
// input takes it out.
size_t call_iconv(void *state, const char **in, size_t *in_left, char **out, size_t *out_left) {
    size_t result = iconv(iconv_t(state), const_cast<char **>(in), in_left, out, out_left);
    if (result != size_t(-1) &&
        iconv(iconv_t(state), nullptr, nullptr, out, out_left) == size_t(-1))
        return size_t(-1);
    return result;
}

constexpr charset_functions builtin[] = {
    {"UCS-2LE", copy, copy},
    {"UTF-16LE", copy, copy},
    {"UCS-2BE", swap_bytes, swap_bytes},
    {"UTF-16BE", swap_bytes, swap_bytes},
    {"UTF8", pull_utf8, push_utf8},
    {"UTF-8", pull_utf8, push_utf8},
    {"ASCII", pull_bytes, push_bytes<0x7F>},
    {"646", pull_bytes, push_bytes<0x7F>},
    {"ISO-8859-1", pull_bytes, push_bytes<0xFF>},
    {"CP850", pull_cp850, push_cp850},
    {"UCS2-HEX", pull_ucs2_hex, push_ucs2_hex},
};

std::list<const charset_functions *> &charsets() {
    static std::list<const charset_functions *> list = [] {
        std::list<const charset_functions *> all;
        for (const charset_functions &row : builtin)
            all.push_front(&row);
        return all;
    }();
    return list;
}

const charset_functions *find_charset(const std::string &name) {
    for (const charset_functions *row : charsets())
        if (strcasecmp(row->name, name.c_str()) == 0)
            return row;
    return nullptr;
}

charset_module_loader module_loader;

const charset_functions *load_charset(const std::string &name) {
    if (!module_loader || name.find('/') != name.npos ||
        !NT_STATUS_IS_OK(module_loader("charset", name)))
        return nullptr;
    const charset_functions *loaded = find_charset(name);
    if (!loaded)
        DEBUG(0, "Module %s doesn't provide charset %s!\n", name.c_str(), name.c_str());
    return loaded;
}

bool is_utf16(const std::string &name) {
    return strcasecmp(name.c_str(), "UCS-2LE") == 0 || strcasecmp(name.c_str(), "UTF-16LE") == 0;
}

// One half of a conversion, with the C library's descriptor where it does the work.
struct half {
    convert_fn convert = nullptr;
    iconv_t descriptor = iconv_t(-1);

    half() = default;
    half(const half &) = delete;
    half &operator=(const half &) = delete;
    ~half() {
        if (descriptor != iconv_t(-1))
            iconv_close(descriptor);
    }
    size_t operator()(const char **in, size_t *in_left, char **out, size_t *out_left) const {
        return convert(descriptor, in, in_left, out, out_left);
    }
    void start() const { // whatever an earlier text left behind
        if (descriptor != iconv_t(-1))
            iconv(descriptor, nullptr, nullptr, nullptr, nullptr);
    }
    // The half that knows a charset: from the list, else from the C library, else from a module.
    bool open(const std::string &name, convert_fn charset_functions::*direction) {
        const charset_functions *known = find_charset(name);
        for (const char *utf16 : {"UTF-16LE", "UCS-2LE"}) {
            if (known || descriptor != iconv_t(-1))
                break;
            descriptor = direction == &charset_functions::pull ? iconv_open(utf16, name.c_str())
                                                               : iconv_open(name.c_str(), utf16);
        }
        if (!known && descriptor == iconv_t(-1))
            known = load_charset(name);
        convert = known ? known->*direction : descriptor != iconv_t(-1) ? call_iconv : nullptr;
        return convert != nullptr;
    }
};

} // namespace

// With one side in UTF-16LE only the other side's half is set.
struct smb_iconv_s {
    half pull, push;
};

void smb_iconv_deleter::operator()(smb_iconv_s *handle) const { delete handle; }

NTSTATUS smb_register_charset(const charset_functions *functions) {
    if (!functions)
        return NT_STATUS_INVALID_PARAMETER;
    DEBUG(5, "Attempting to register new charset %s\n", functions->name);
    if (find_charset(functions->name)) {
        DEBUG(0, "Duplicate charset %s, not registering\n", functions->name);
        return NT_STATUS_OBJECT_NAME_COLLISION;
    }
    charsets().push_front(functions);
    DEBUG(5, "Registered charset %s\n", functions->name);
    return NT_STATUS_OK;
}

void set_charset_module_loader(charset_module_loader load) { module_loader = load; }

smb_iconv_t smb_iconv_open(const std::string &to, const std::string &from) {
    smb_iconv_t handle(new smb_iconv_s);
    if (strcasecmp(to.c_str(), from.c_str()) == 0) {
        handle->push.convert = copy;
        return handle;
    }
    if ((!is_utf16(from) && !handle->pull.open(from, &charset_functions::pull)) ||
        ((!is_utf16(to) || is_utf16(from)) && !handle->push.open(to, &charset_functions::push))) {
        errno = EINVAL;
        return nullptr;
    }
    return handle;
}

size_t smb_iconv(smb_iconv_s &handle, const char **in, size_t *in_left, char **out,
                 size_t *out_left) {
    handle.pull.start();
    handle.push.start();
    if (!handle.pull.convert)
        return handle.push(in, in_left, out, out_left);
    if (!handle.push.convert)
        return handle.pull(in, in_left, out, out_left);

    // Character by character, so that a failure leaves the input at the character that failed.
    for (bool held_back = false; *in_left || held_back;) {
        char units[4];
        const char *next;
        size_t next_left, written = 0;
        auto half_a_pair = [&] { return written == 2 && (unit_at(units) & 0xFC00) == 0xD800; };
        for (size_t room = 2; room <= sizeof(units) && (!written || half_a_pair()); room += 2) {
            char *end = units;
            size_t room_left = room;
            next = *in;
            next_left = *in_left;
            size_t result = handle.pull(&next, &next_left, &end, &room_left);
            written = size_t(end - units);
            if (result == size_t(-1) && errno != E2BIG && !written)
                return size_t(-1);
            held_back = result == size_t(-1) && errno == E2BIG && !next_left;
        }
        if (!written && next == *in)
            return fail(EILSEQ);
        const char *pending = units;
        char *out_before = *out;
        size_t room_before = *out_left;
        while (written)
            if (handle.push(&pending, &written, out, out_left) == size_t(-1)) {
                *out = out_before; // no half of a pair
                *out_left = room_before;
                return size_t(-1);
            }
        *in = next;
        *in_left = next_left;
    }
    return 0;
}
