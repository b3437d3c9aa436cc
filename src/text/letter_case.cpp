#include "text/letter_case.h"

#include "base/debug.h"
#include "base/util_file.h"
#include "text/charcnv.h"
#include "text/push_pull.h"
#include "text/util_str.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <unistd.h>

namespace {

constexpr size_t UNITS = 0x10000;
constexpr size_t npos = std::u16string_view::npos;

// An entry for every unit. Without its file a case table is null: then only ASCII letters have two
// cases.
const char16_t *upcase, *lowcase;
bool case_tables_loaded;
const uint8_t *valid;      // 0: invalid; from its file, or else
uint8_t made_valid[UNITS]; // made here
unsigned valid_generation; // of the charsets for which it was made

// The programs of a build have their tables beside them, installed ones in "lib" below the
// prefix or in the default place.
std::string table_directory(const std::string &table) {
    char program[PATH_MAX];
    const ssize_t length = readlink("/proc/self/exe", program, sizeof(program));
    const std::string_view name(program, size_t(std::max<ssize_t>(length, 0)));
    const std::string own(name.substr(0, name.rfind('/') + 1));
    for (const char *directory : {"share", "../lib"})
        if (access((own + directory + "/" + table).c_str(), R_OK) == 0)
            return own + directory;
    return CREDTABLE_CODEPAGEDIR;
}

template <class T> void map(const T *&table, const std::string &path) {
    table = static_cast<const T *>(map_file(path, UNITS * sizeof(T)));
}
template <class T> void release(const T *&table) {
    if (table)
        unmap_file(const_cast<T *>(table), UNITS * sizeof(T));
    table = nullptr;
}

template <char16_t (*change)(char16_t)> bool change_all(std::u16string &s) {
    bool changed = false;
    for (char16_t &u : s) {
        char16_t other = change(u);
        changed |= other != u;
        u = other;
    }
    return changed;
}

// The unit at a position; a text that ends with its view ends with a zero all the same.
char16_t unit(std::u16string_view s, size_t i) { return i < s.size() ? s[i] : u'\0'; }
char16_t unit(std::string_view s, size_t i) { return i < s.size() ? uint8_t(s[i]) : 0; }

template <class TEXT> int compare(std::u16string_view s, TEXT t, size_t n) {
    for (size_t i = 0; i < n; i++)
        if (unit(s, i) != unit(t, i) || !unit(t, i))
            return unit(s, i) - unit(t, i);
    return 0;
}

} // namespace

void load_case_tables(const std::string &directory) {
    if (case_tables_loaded)
        return;
    case_tables_loaded = true; // first: the log may want to know a letter's other case
    const std::string from = directory.empty() ? table_directory("upcase.dat") : directory;
    map(upcase, from + "/upcase.dat");
    map(lowcase, from + "/lowcase.dat");
    if (!upcase)
        DEBUG(1, "creating lame upcase table\n");
    if (!lowcase)
        DEBUG(1, "creating lame lowcase table\n");
}

void gfree_case_tables() {
    release(upcase);
    release(lowcase);
    case_tables_loaded = false;
    if (valid == made_valid)
        valid = nullptr;
    release(valid);
}

// Most texts are ASCII and leave the tables on the disk.
char16_t toupper_w(char16_t u) {
    if (u < 0x80)
        return toupper_ascii_fast(char(u));
    load_case_tables();
    return upcase ? upcase[u] : u;
}
char16_t tolower_w(char16_t u) {
    if (u < 0x80)
        return u >= 'A' && u <= 'Z' ? u + 32 : u;
    load_case_tables();
    return lowcase ? lowcase[u] : u;
}
bool islower_w(char16_t u) { return toupper_w(u) != u; }
bool isupper_w(char16_t u) { return tolower_w(u) != u; }

void init_valid_table() {
    if (valid && valid != made_valid)
        return;
    map(valid, table_directory("valid.dat") + "/valid.dat");
    if (valid)
        return;
    DEBUG(2, "creating default valid table\n");
    valid_generation = charset_generation();
    silent_conversions silent;
    for (size_t u = 0; u < UNITS; u++) {
        char16_t unit = char16_t(u), back = 0;
        char dos[10];
        if (u < 0x80) {
            made_valid[u] = (u >= '0' && u <= '9') || islower_ascii(char(u)) ||
                            isupper_ascii(char(u)) || strchr(".!#$%&'()_-@^`~", int(u));
            continue;
        }
        size_t size =
            convert_string(CHARSET_UTF16LE, CHARSET_DOS, &unit, 2, dos, sizeof(dos), false);
        made_valid[u] =
            size && size != size_t(-1) &&
            convert_string(CHARSET_DOS, CHARSET_UTF16LE, dos, size, &back, 2, false) == 2 &&
            back == unit;
    }
    valid = made_valid;
}

bool isvalid83_w(char16_t u) {
    if (!valid || valid_generation != charset_generation())
        init_valid_table();
    return valid[u];
}

char toupper_ascii(char c) { return char(toupper_w(uint8_t(c))); }
char tolower_ascii(char c) { return char(tolower_w(uint8_t(c))); }
bool isupper_ascii(char c) { return isupper_w(uint8_t(c)); }
bool islower_ascii(char c) { return islower_w(uint8_t(c)); }

size_t strlen_w(std::u16string_view s) { return std::min(s.find(u'\0'), s.size()); }
size_t strnlen_w(std::u16string_view s, size_t n) { return strlen_w(s.substr(0, n)); }

int strcmp_w(std::u16string_view s, std::u16string_view t) { return compare(s, t, npos); }
int strncmp_w(std::u16string_view s, std::u16string_view t, size_t n) { return compare(s, t, n); }

int strncmp_wa(std::u16string_view s, std::string_view a, size_t n) { return compare(s, a, n); }
int strcmp_wa(std::u16string_view s, std::string_view a) { return compare(s, a, npos); }

int strcasecmp_w(std::u16string_view s, std::u16string_view t) { return strncasecmp_w(s, t, npos); }
int strncasecmp_w(std::u16string_view s, std::u16string_view t, size_t n) {
    for (size_t i = 0; i < n; i++)
        if (toupper_w(unit(s, i)) != toupper_w(unit(t, i)) || !unit(t, i))
            return tolower_w(unit(s, i)) - tolower_w(unit(t, i));
    return 0;
}

bool strequal_w(std::u16string_view s, std::u16string_view t) { return strcasecmp_w(s, t) == 0; }
bool strnequal_w(std::u16string_view s, std::u16string_view t, size_t n) {
    return n && strncasecmp_w(s, t, n) == 0;
}

size_t strchr_w(std::u16string_view s, char16_t c) {
    size_t end = strlen_w(s);
    return c ? s.substr(0, end).find(c) : end;
}
size_t strchr_wa(std::u16string_view s, char c) { return strchr_w(s, uint8_t(c)); }
size_t strrchr_w(std::u16string_view s, char16_t c) { return strnrchr_w(s, c, 1); }
size_t strnrchr_w(std::u16string_view s, char16_t c, unsigned n) {
    for (size_t i = strlen_w(s); n && i-- > 0;)
        if (s[i] == c && --n == 0)
            return i;
    return npos;
}

size_t strstr_w(std::u16string_view s, std::u16string_view find) {
    size_t length = strlen_w(find);
    return length ? s.substr(0, strlen_w(s)).find(find.substr(0, length)) : npos;
}
size_t strstr_wa(std::u16string_view s, std::string_view find) {
    for (size_t i = 0, end = strlen_w(s); i <= end; i++)
        if (strncmp_wa(s.substr(i), find, find.size()) == 0)
            return i;
    return npos;
}
size_t strpbrk_wa(std::u16string_view s, std::string_view set) {
    for (size_t i = 0, end = strlen_w(s); i < end; i++)
        if (s[i] < 0x100 && set.find(char(s[i])) != set.npos)
            return i;
    return npos;
}

bool strupper_w(std::u16string &s) { return change_all<toupper_w>(s); }
bool strlower_w(std::u16string &s) { return change_all<tolower_w>(s); }
bool strnorm_w(std::u16string &s, int case_default) {
    return case_default == CASE_UPPER ? strupper_w(s) : strlower_w(s);
}
void string_replace_w(std::u16string &s, char16_t old_unit, char16_t new_unit) {
    std::replace(s.begin(), s.end(), old_unit, new_unit);
}

bool trim_string_w(std::u16string &s, std::u16string_view front, std::u16string_view back) {
    size_t before = s.size();
    while (!front.empty() && s.starts_with(front))
        s.erase(0, front.size());
    while (!back.empty() && s.ends_with(back))
        s.resize(s.size() - back.size());
    return s.size() != before;
}

char16_t *strncpy_w(char16_t *dest, std::u16string_view src, size_t n) {
    size_t copied = strnlen_w(src, n);
    std::fill(std::copy_n(src.begin(), copied, dest), dest + n, u'\0');
    return dest;
}
std::u16string &strcat_w(std::u16string &dest, std::u16string_view src) {
    return dest.append(src, 0, strlen_w(src));
}
std::u16string &strncat_w(std::u16string &dest, std::u16string_view src, size_t n) {
    return dest.append(src, 0, strnlen_w(src, n));
}
std::u16string strdup_w(std::u16string_view s) { return strndup_w(s, 0); }
std::u16string strndup_w(std::u16string_view s, size_t n) {
    return std::u16string(s.substr(0, n ? n : strlen_w(s)));
}

const void *skip_unibuf(const void *src, size_t len) {
    auto p = static_cast<const char *>(src);
    while (len >= 2) {
        bool terminator = !p[0] && !p[1];
        p += 2;
        len -= 2;
        if (terminator)
            break;
    }
    return p;
}

size_t rpcstr_push(void *dest, std::string_view src, size_t len, int flags) {
    return push_ucs2(nullptr, dest, src, len, flags | STRFLAG_UNICODE | STRFLAG_NOALIGN);
}
size_t rpcstr_push_hmem(std::u16string &out, std::string_view src) {
    return push_ucs2_hmem(out, src) ? out.size() * sizeof(char16_t) : size_t(-1);
}
size_t dos_PutUniCode(void *dest, std::string_view src, size_t len, bool terminate) {
    return rpcstr_push(dest, src, len, terminate ? STRFLAG_TERMINATE : 0);
}
