#include "text/util_str.h"

#include "base/debug.h"
#include "base/replace.h"
#include "base/tokens.h"
#include "text/charcnv.h"
#include "text/letter_case.h"
#include "text/str_list.h"

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstring>

namespace {

constexpr size_t npos = std::string_view::npos;

bool is_ascii(char c) { return uint8_t(c) < 0x80; }

std::u16string wide(std::string_view s) {
    std::u16string units;
    push_ucs2_hmem(units, s);
    return units;
}

// For comparisons: each byte that cannot be decoded gives a unit of its own, which no character
// has. As "_" they would all be equal, and with them the names of different users.
std::u16string comparable(std::string_view s) {
    DATA_BLOB bytes;
    silent_conversions silent;
    if (convert_string_hmem(CHARSET_UNIX, CHARSET_UTF16LE, bytes_of(s), bytes, false))
        return wide(s);
    std::u16string units;
    for (size_t i = 0, size; i < s.size(); i += size) {
        const bool undecodable = next_codepoint(s.substr(i), size) == INVALID_CODEPOINT;
        units += undecodable ? std::u16string(1, 0xDC00 | uint8_t(s[i])) : wide(s.substr(i, size));
    }
    return units;
}

// Does a character begin at this place, or does the byte belong to a longer one? Bytes below 0x40
// stand for themselves in every charset, and no character goes on behind an ASCII byte: the walk
// starts there.
bool begins_character(std::string_view s, size_t place) {
    if (place == 0 || is_ascii(s[place - 1]) || uint8_t(s[place]) < 0x40)
        return true;
    size_t at = place;
    while (at > 0 && !is_ascii(s[at - 1]))
        at--;
    for (size_t size; at < place; at += size)
        next_codepoint(s.substr(at), size);
    return at == place;
}

// The ASCII bytes that both texts share but for their case; the number of them.
size_t common_ascii(std::string_view s, std::string_view t) {
    size_t i = 0;
    while (i < s.size() && i < t.size() && is_ascii(s[i]) && is_ascii(t[i]) &&
           toupper_ascii_fast(s[i]) == toupper_ascii_fast(t[i]))
        i++;
    return i;
}

bool is_space(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

bool no_destination(const char *dest, const char *function, const std::source_location &caller) {
    if (!dest)
        DEBUG(0, "ERROR: NULL dest in %s, called from [%s][%d]\n", function, caller.function_name(),
              int(caller.line()));
    return !dest;
}

} // namespace

int StrCaseCmp(std::string_view s, std::string_view t) { return StrnCaseCmp(s, t, npos); }

int StrnCaseCmp(std::string_view s, std::string_view t, size_t n) {
    size_t common = common_ascii(s.substr(0, n), t.substr(0, n));
    s.remove_prefix(common);
    t.remove_prefix(common);
    if (common == n || (s.empty() && t.empty()))
        return 0;
    if (s.empty() || t.empty())
        return s.empty() ? -1 : 1;
    if (is_ascii(s[0]) && is_ascii(t[0]))
        return toupper_ascii_fast(s[0]) < toupper_ascii_fast(t[0]) ? -1 : 1;
    return strncasecmp_w(comparable(s), comparable(t), n - common);
}

bool strequal(std::string_view s, std::string_view t) { return StrCaseCmp(s, t) == 0; }
bool strnequal(std::string_view s, std::string_view t, size_t n) {
    return n && StrnCaseCmp(s, t, n) == 0;
}

int strwicmp(std::string_view s, std::string_view t) {
    for (size_t i = 0, j = 0;; i++, j++) {
        while (i < s.size() && is_space(s[i]))
            i++;
        while (j < t.size() && is_space(t[j]))
            j++;
        char a = i < s.size() ? s[i] : '\0', b = j < t.size() ? t[j] : '\0';
        if (toupper_ascii(a) != toupper_ascii(b) || !a || !b)
            return a - b;
    }
}

int strcmp_safe(const char *a, const char *b) {
    if (a == b)
        return 0;
    return !a ? -1 : !b ? 1 : strcmp(a, b);
}

bool in_list(std::string_view s, std::string_view list, bool case_sensitive) {
    for (std::string word; next_token_hmem(list, word, LIST_SEP);)
        if (case_sensitive ? s == word : strequal(s, word))
            return true;
    return false;
}

bool set_boolean(std::string_view text, bool &value) {
    static constexpr struct {
        std::string_view word;
        bool value;
    } words[] = {{"yes", true}, {"true", true},   {"on", true},   {"1", true},
                 {"no", false}, {"false", false}, {"off", false}, {"0", false}};
    for (const auto &row : words)
        if (strwicmp(row.word, text) == 0) {
            value = row.value;
            return true;
        }
    return false;
}

void strupper_m(std::string &s) { s = strupper_hmem(s); }
void strlower_m(std::string &s) { s = strlower_hmem(s); }
void strnorm(std::string &s, int case_default) {
    case_default == CASE_UPPER ? strupper_m(s) : strlower_m(s);
}

bool strhaslower(std::string_view s) {
    std::u16string units = wide(s);
    return std::any_of(units.begin(), units.end(), islower_w);
}
bool strhasupper(std::string_view s) {
    std::u16string units = wide(s);
    return std::any_of(units.begin(), units.end(), isupper_w);
}
bool strisnormal(std::string_view s, int case_default) {
    return case_default == CASE_UPPER ? !strhaslower(s) : !strhasupper(s);
}

std::string upper_name(std::string_view name) {
    const std::string upper = strupper_hmem(name);
    return strequal(upper, name) ? upper : std::string(name);
}

std::string hmem_asprintf_strupper_m(const char *format, ...) {
    va_list ap;
    va_start(ap, format);
    std::string text = vformat_string(format, ap);
    va_end(ap);
    return strupper_hmem(text);
}
std::string hmem_asprintf_strlower_m(const char *format, ...) {
    va_list ap;
    va_start(ap, format);
    std::string text = vformat_string(format, ap);
    va_end(ap);
    return strlower_hmem(text);
}
int asprintf_strupper_m(std::string &out, const char *format, ...) {
    va_list ap;
    va_start(ap, format);
    out = strupper_hmem(vformat_string(format, ap));
    va_end(ap);
    return int(out.size());
}

size_t strchr_m(std::string_view s, char c) { return strstr_m(s, {&c, 1}); }
size_t strrchr_m(std::string_view s, char c) { return strnrchr_m(s, c, 1); }

size_t strnrchr_m(std::string_view s, char c, unsigned n) {
    for (size_t i = s.size(); n && i-- > 0;)
        if (s[i] == c && begins_character(s, i) && --n == 0)
            return i;
    return npos;
}

size_t strstr_m(std::string_view s, std::string_view find, size_t from) {
    size_t place = s.find(find, from);
    while (place != npos && place < s.size() && !begins_character(s, place))
        place = s.find(find, place + 1);
    return place;
}

bool trim_char(std::string &s, char front, char back) {
    size_t before = s.size();
    if (front)
        s.erase(0, s.find_first_not_of(front));
    if (back)
        while (!s.empty() && s.back() == back && begins_character(s, s.size() - 1))
            s.pop_back();
    return s.size() != before;
}

bool trim_string(std::string &text, std::string_view front, std::string_view back) {
    size_t before = text.size(), start = 0;
    while (!front.empty() && std::string_view(text).substr(start).starts_with(front))
        start += front.size();
    text.erase(0, start);
    while (!back.empty() && text.ends_with(back))
        text.resize(text.size() - back.size());
    return text.size() != before;
}

int count_chars(std::string_view text, char c) {
    return int(std::count(text.begin(), text.end(), c));
}

void string_replace(std::string &s, char old_char, char new_char) {
    for (size_t i = 0, size; i < s.size(); i += size) {
        next_codepoint(std::string_view(s).substr(i), size);
        if (size == 1 && s[i] == old_char)
            s[i] = new_char;
    }
}

bool validate_domtool_name(std::string_view name, std::string_view invalid_chars, size_t max_len) {
    return name.substr(0, max_len).find_first_of(invalid_chars) == npos;
}

size_t strlen_m(std::string_view s) {
    size_t units = 0;
    for (size_t i = 0, size; i < s.size(); i += size)
        units += next_codepoint(s.substr(i), size) > 0xFFFF ? 2 : 1;
    return units;
}
size_t strlen_m_term(std::string_view s) { return strlen_m(s) + 1; }
size_t strlen_m_term_null(std::string_view s) { return s.empty() ? 0 : strlen_m_term(s); }
size_t str_charnum(std::string_view s) { return wide(s).size(); }
size_t str_ascii_charnum(std::string_view s) {
    std::string dos;
    push_ascii_hmem(dos, s);
    return dos.size();
}

char *safe_strcpy_fn(char *dest, const char *src, size_t maxlength, std::source_location caller) {
    if (no_destination(dest, "safe_strcpy", caller))
        return nullptr;
    size_t length = src ? strnlen(src, maxlength + 1) : 0;
    if (length > maxlength) {
        DEBUG(0, "ERROR: string overflow by %lu (%lu - %lu) in safe_strcpy [%.50s]\n",
              (unsigned long)(length - maxlength), (unsigned long)length, (unsigned long)maxlength,
              src);
        length = maxlength;
    }
    if (length)
        memmove(dest, src, length);
    dest[length] = 0;
    return dest;
}

char *safe_strcat_fn(char *dest, const char *src, size_t maxlength, std::source_location caller) {
    if (no_destination(dest, "safe_strcat", caller))
        return nullptr;
    if (!src)
        return dest;
    size_t before = strnlen(dest, maxlength + 1), added = strnlen(src, maxlength + 1);
    if (before + added > maxlength) {
        DEBUG(0, "ERROR: string overflow by %d in safe_strcat [%.50s]\n",
              int(before + added - maxlength), src);
        if (before < maxlength)
            memcpy(dest + before, src, maxlength - before);
        dest[maxlength] = 0;
        return nullptr;
    }
    memcpy(dest + before, src, added);
    dest[before + added] = 0;
    return dest;
}

char *StrnCpy_fn(char *dest, const char *src, size_t n, std::source_location caller) {
    if (no_destination(dest, "StrnCpy", caller))
        return nullptr;
    size_t length = src ? strnlen(src, n) : 0;
    if (length)
        memcpy(dest, src, length);
    dest[length] = 0;
    return dest;
}

char *alpha_strcpy_fn(char *dest, const char *src, const char *other_safe_chars, size_t maxlength,
                      std::source_location caller) {
    if (no_destination(dest, "alpha_strcpy", caller))
        return nullptr;
    std::string_view safe = other_safe_chars ? other_safe_chars : "";
    size_t length = src && maxlength ? strnlen(src, maxlength - 1) : 0;
    for (size_t i = 0; i < length; i++) {
        char c = src[i], upper = toupper_ascii_fast(c);
        bool keep =
            (upper >= 'A' && upper <= 'Z') || (c >= '0' && c <= '9') || safe.find(c) != npos;
        dest[i] = keep ? c : '_';
    }
    if (maxlength)
        dest[length] = 0;
    return dest;
}

int fstr_sprintf(char (&dest)[256], const char *format, ...) {
    va_list ap;
    va_start(ap, format);
    int length = rep_vsnprintf(dest, sizeof(dest), format, ap);
    va_end(ap);
    return length;
}

void string_append(std::string &left, std::string_view right) { left += right; }
bool string_set(std::string &dest, const char *src) { return dest = src ? src : "", true; }
void string_free(std::string &s) { s.clear(); }
void string_truncate(std::string &s, size_t length) { s.resize(std::min(s.size(), length)); }

const char *push_skip_string(const char *s) { return s + strlen(s) + 1; }

const char *skip_string(const char *base, size_t length, const char *s) {
    if (s < base || size_t(s - base) >= length)
        return nullptr;
    auto end = static_cast<const char *>(memchr(s, 0, length - size_t(s - base)));
    return end ? end + 1 : nullptr;
}
