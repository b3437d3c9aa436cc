/*
 * Converts text between charsets by way of UTF-16LE: a charset has a pull function into it and a
 * push function out of it. smb_iconv_open picks the halves that two names need, from a
 * process-wide list, the C library or a module, and smb_iconv runs a text through them. A function
 * moves the conversion past what it has finished and reports missing room with E2BIG; smb_iconv
 * relies on this to fetch single characters. The module loader has to be set before opening a
 * charset that only a module provides.
 */
#include "text/converters.h"

#include "base/debug.h"
#include "base/module.h"
#include "text/encode.h"

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <iconv.h>
#include <list>
#include <string_view>
#include <strings.h>

namespace {

// Byte by byte, so any alignment and host byte order will do. Without uint8_t a byte such as 0x82
// could be negative and fill the upper bits.
uint16_t unit_at(const char *p) { return uint16_t(uint8_t(p[0]) | uint8_t(p[1]) << 8); }

void put_unit(char *p, unsigned unit) {
    p[0] = char(unit);
    p[1] = char(unit >> 8);
}

size_t fail(int error) {
    errno = error;
    return size_t(-1);
}

size_t copy(void *, conversion &at) {
    size_t n = std::min(at.in_left, at.out_left);
    memmove(at.out, at.in, n);
    at.advance(n, n);
    return at.in_left ? fail(E2BIG) : 0;
}

size_t swap_bytes(void *, conversion &at) {
    size_t n = std::min(at.in_left, at.out_left);
    for (size_t i = 0; i + 1 < n; i += 2) {
        char first = at.in[i];
        at.out[i] = at.in[i + 1];
        at.out[i + 1] = first;
    }
    if (n & 1)
        at.out[n - 1] = 0;
    at.advance(n, n);
    return at.in_left ? fail(E2BIG) : 0;
}

size_t pull_utf8(void *, conversion &at) {
    while (at.in_left) {
        if (at.out_left < 2)
            return fail(E2BIG);
        auto byte = [&](size_t i) { return uint8_t(at.in[i]); };
        unsigned lead = byte(0);
        if (lead < 0x80) {
            put_unit(at.out, lead);
            at.advance(1, 2);
            continue;
        }
        size_t size = (lead & 0xE0) == 0xC0   ? 2
                      : (lead & 0xF0) == 0xE0 ? 3
                      : (lead & 0xF8) == 0xF0 ? 4
                                              : 0;
        if (!size)
            return fail(EINVAL);
        if (at.in_left < size)
            return fail(EILSEQ);
        // Leaves the data bits of the lead byte: the mask is 0x1F for two bytes, 0x0F for three
        // and 0x07 for four.
        char32_t value = lead & (0x7F >> size);
        for (size_t i = 1; i < size; i++) {
            if ((byte(i) & 0xC0) != 0x80)
                return fail(EILSEQ);
            value = value << 6 | (byte(i) & 0x3F);
        }
        // Rejects a character written longer than needed: C0 AF would be another '/', as its value
        // 0x2F is below 0x80.
        static constexpr char32_t smallest[] = {0, 0, 0x80, 0x800, 0x10000};
        if (value < smallest[size] || value > 0x10FFFF)
            return fail(EILSEQ);
        if (size < 4) { // halves of surrogate pairs pass as they are
            put_unit(at.out, value);
            at.advance(size, 2);
            continue;
        }
        // The conversion has not moved yet, so the caller finds the input still at this character
        // and can try again with more room.
        if (at.out_left < 4)
            return fail(E2BIG);
        // U+12345 becomes 0x2345; its upper bits give D808, its lower ten DF45.
        value -= 0x10000;
        put_unit(at.out, 0xD800 | value >> 10);
        put_unit(at.out + 2, 0xDC00 | (value & 0x3FF));
        at.advance(4, 4);
    }
    return 0;
}

size_t push_utf8(void *, conversion &at) {
    while (at.in_left >= 2 && at.out_left >= 1) {
        char32_t value = unit_at(at.in);
        size_t read = 2;
        if ((value & 0xFC00) == 0xDC00)
            return fail(at.in_left >= 4 ? EILSEQ : EINVAL);
        if ((value & 0xFC00) == 0xD800) {
            if (at.in_left < 4)
                return fail(EINVAL);
            unsigned low = unit_at(at.in + 2);
            if ((low & 0xFC00) != 0xDC00)
                return fail(EILSEQ);
            value = 0x10000 + ((value & 0x3FF) << 10) + (low & 0x3FF);
            read = 4;
        }
        if (value < 0x80) {
            *at.out = char(value);
            at.advance(read, 1);
            continue;
        }
        size_t size = value < 0x800 ? 2 : value < 0x10000 ? 3 : 4;
        if (at.out_left < size)
            return fail(E2BIG);
        // Takes six bits at a time from the end, which leaves the bits of the lead byte in value.
        // The shifted 0xF00 then adds the length mark C0, E0 or F0. For é, 0xE9, that makes A9 and
        // then C0 | 3 = C3.
        for (size_t i = size; i-- > 1; value >>= 6)
            at.out[i] = char(0x80 | (value & 0x3F));
        at.out[0] = char((0xF00 >> size) | value);
        at.advance(read, size);
    }
    return at.in_left == 1 ? fail(EINVAL) : at.in_left ? fail(E2BIG) : 0;
}

// Charsets of one byte for each character.
template <char16_t (*unit_of)(uint8_t)> size_t pull_bytes(void *, conversion &at) {
    while (at.in_left) {
        if (at.out_left < 2)
            return fail(E2BIG);
        put_unit(at.out, unit_of(uint8_t(*at.in)));
        at.advance(1, 2);
    }
    return 0;
}

// byte_of gives -1 for what the charset lacks.
template <int (*byte_of)(char16_t)> size_t push_bytes(void *, conversion &at) {
    while (at.in_left >= 2) {
        if (!at.out_left)
            return fail(E2BIG);
        int byte = byte_of(unit_at(at.in));
        if (byte < 0)
            return fail(EILSEQ);
        *at.out = char(byte);
        at.advance(2, 1);
    }
    return at.in_left ? fail(EINVAL) : 0;
}

char16_t same_unit(uint8_t byte) { return byte; }
template <int highest> int same_byte(char16_t unit) { return unit <= highest ? unit : -1; }

// The upper half of CP850, the DOS charset unless configured otherwise: the C library would have to
// load two converters for it.
constexpr std::u16string_view cp850 =
    u"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐"
    u"└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00AD±‗¾¶§÷¸°¨·¹³²■\u00A0";

char16_t cp850_unit(uint8_t byte) { return byte < 0x80 ? byte : cp850[byte - 0x80]; }
int cp850_byte(char16_t unit) {
    if (unit < 0x80)
        return unit;
    // The place in the table is the byte less 0x80: é is the third character, so it is 0x82 both
    // ways. One character more or less would shift those behind it.
    size_t place = cp850.find(unit);
    return place == cp850.npos ? -1 : int(0x80 + place);
}

// "@xxxx" stands for a unit outside ASCII and for '@' itself.
size_t pull_ucs2_hex(void *, conversion &at) {
    while (at.in_left) {
        if (at.out_left < 2)
            return fail(E2BIG);
        if (*at.in != '@') {
            put_unit(at.out, uint8_t(*at.in));
            at.advance(1, 2);
            continue;
        }
        if (at.in_left < 5)
            return fail(EINVAL);
        if (hex_digit(at.in[1]) < 0)
            return fail(EILSEQ);
        unsigned value = 0;
        for (int i = 1; i < 5 && hex_digit(at.in[i]) >= 0; i++)
            value = value << 4 | unsigned(hex_digit(at.in[i]));
        put_unit(at.out, value);
        at.advance(5, 2);
    }
    return 0;
}

size_t push_ucs2_hex(void *, conversion &at) {
    while (at.in_left >= 2) {
        unsigned unit = unit_at(at.in);
        bool escaped = unit >= 0x80 || unit == '@';
        size_t size = escaped ? 5 : 1;
        if (at.out_left < size)
            return fail(E2BIG);
        *at.out = escaped ? '@' : char(unit);
        for (size_t i = 1; i < size; i++)
            at.out[i] = "0123456789abcdef"[unit >> (16 - 4 * i) & 0xF];
        at.advance(2, size);
    }
    return at.in_left ? fail(EINVAL) : 0;
}

// Some charsets hold a character back until they know that nothing combines with it. A call without
// input takes it out, also from before a bad sequence.
size_t call_iconv(void *state, conversion &at) {
    const conversion before = at;
    const size_t result =
        iconv(iconv_t(state), const_cast<char **>(&at.in), &at.in_left, &at.out, &at.out_left);
    const int error = errno;
    // What comes out without new input was held back, and some would give it again.
    const bool taken_out = at.in == before.in && at.out != before.out;
    // No room is left to take anything out, so the descriptor keeps its state for the next call.
    if (result == size_t(-1) && error == E2BIG && !taken_out)
        return result;
    // With taken_out this only resets the descriptor, as it has no output to write to. Otherwise
    // it may fail with E2BIG after the input is used up; smb_iconv knows that case as held_back.
    if (iconv(iconv_t(state), nullptr, nullptr, taken_out ? nullptr : &at.out, &at.out_left) ==
        size_t(-1))
        return size_t(-1);
    // The second call may have changed errno, and smb_iconv decides by the error of the first.
    errno = error;
    return result;
}

constexpr charset_functions builtin[] = {
    {"UCS-2LE", copy, copy},
    {"UTF-16LE", copy, copy},
    {"UCS-2BE", swap_bytes, swap_bytes},
    {"UTF-16BE", swap_bytes, swap_bytes},
    {"UTF8", pull_utf8, push_utf8},
    {"UTF-8", pull_utf8, push_utf8},
    {"ASCII", pull_bytes<same_unit>, push_bytes<same_byte<0x7F>>},
    {"646", pull_bytes<same_unit>, push_bytes<same_byte<0x7F>>},
    {"ISO-8859-1", pull_bytes<same_unit>, push_bytes<same_byte<0xFF>>},
    {"CP850", pull_bytes<cp850_unit>, push_bytes<cp850_byte>},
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
    // The loader returns only a status; the module has to register its functions under this name
    // through smb_register_charset.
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
    // The destructor closes the descriptor, so a copy would close it a second time.
    half(const half &) = delete;
    half &operator=(const half &) = delete;
    ~half() {
        if (descriptor != iconv_t(-1))
            iconv_close(descriptor);
    }
    size_t operator()(conversion &at) const { return convert(descriptor, at); }
    void start() const { // whatever an earlier text left behind
        if (descriptor != iconv_t(-1))
            iconv(descriptor, nullptr, nullptr, nullptr, nullptr);
    }
    // The half that knows a charset: from the list, else from the C library, else from a module.
    bool open(const std::string &name, convert_fn charset_functions::*direction) {
        const bool pulls = direction == &charset_functions::pull;
        const charset_functions *known = find_charset(name);
        for (const char *utf16 : {"UTF-16LE", "UCS-2LE"})
            if (!known && descriptor == iconv_t(-1))
                descriptor =
                    pulls ? iconv_open(utf16, name.c_str()) : iconv_open(name.c_str(), utf16);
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
    // The pointer is kept, not a copy: the functions and their name must outlive every later
    // lookup.
    charsets().push_front(functions);
    ++module_registrations;
    DEBUG(5, "Registered charset %s\n", functions->name);
    return NT_STATUS_OK;
}

void set_charset_module_loader(charset_module_loader load) { module_loader = load; }

smb_iconv_t smb_iconv_open(const std::string &to, const std::string &from) {
    smb_iconv_t handle(new smb_iconv_s);
    // Equal names need no lookup, so this succeeds even for a charset that is not known.
    if (strcasecmp(to.c_str(), from.c_str()) == 0) {
        handle->push.convert = copy;
        return handle;
    }
    // UTF-16LE needs no half of its own. When the names differ but both mean it, as UCS-2LE and
    // UTF-16LE do, push is opened all the same and copies; otherwise the handle would have no half
    // at all.
    if ((!is_utf16(from) && !handle->pull.open(from, &charset_functions::pull)) ||
        ((!is_utf16(to) || is_utf16(from)) && !handle->push.open(to, &charset_functions::push))) {
        errno = EINVAL;
        return nullptr;
    }
    return handle;
}

size_t smb_iconv(smb_iconv_s &handle, conversion &at) {
    // Each call begins afresh: no shift state or held-back character is carried over from the one
    // before.
    handle.pull.start();
    handle.push.start();
    if (!handle.pull.convert)
        return handle.push(at);
    if (!handle.push.convert)
        return handle.pull(at);

    // Character by character, so that a failure leaves the input at the character that failed.
    for (bool held_back = false; at.in_left || held_back;) {
        char units[4];
        conversion pulled;
        size_t size = 0;
        for (size_t room : {2, 4}) { // the second time for a surrogate pair
            pulled = {at.in, at.in_left, units, room};
            bool failed = handle.pull(pulled) == size_t(-1);
            size = size_t(pulled.out - units);
            // After some output a failure waits: what came out is pushed first, and the next round
            // meets the bad bytes with nothing before them. So E0 FF in CP1255 gives its letter
            // before the error.
            if (failed && errno != E2BIG && !size)
                return size_t(-1);
            // The input is used up but a character did not fit, so one more round has to fetch it.
            held_back = failed && errno == E2BIG && !pulled.in_left;
            // Two bytes are enough unless nothing came out or the unit is the first half of a
            // pair. For U+12345 a UTF-16BE pull gives D808 alone, while pull_utf8 gives nothing;
            // four bytes get both halves in either case.
            if (size && (unit_at(units) & 0xFC00) != 0xD800)
                break;
        }
        // Neither input nor output moved, so another round would be the same and the loop would
        // not end. Input without output, such as a shift sequence, is fine.
        if (!size && pulled.in == at.in)
            return fail(EILSEQ);
        conversion pushed{units, size, at.out, at.out_left};
        while (pushed.in_left)
            if (handle.push(pushed) == size_t(-1))
                return size_t(-1); // not half a character
        // Only now does at move, with the character written whole; an earlier failure leaves both
        // sides where the character began.
        at = {pulled.in, pulled.in_left, pushed.out, pushed.out_left};
    }
    return 0;
}
