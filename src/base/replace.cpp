#include "base/replace.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// ---- the formatter

namespace {

enum class type { word, integer, number64, real, long_real, pointer };

struct argument {
    type kind = type::word; // what no conversion uses is passed over
    bool used = false;
    int64_t number = 0;
    double real = 0;
    void *pointer = nullptr;
};

// A run of literal text, or one conversion. Arguments are counted from 1, 0 is none.
struct piece {
    std::string_view literal;
    char letter = 0;
    std::string_view size; // the length modifier
    bool left = false, plus = false, blank = false, zeros = false;
    int width = 0, precision = -1;
    size_t value = 0, width_argument = 0, precision_argument = 0;
};

constexpr bool among(char c, const char *set) { return c && strchr(set, c); }

// Reads the format and notes which arguments it wants.
class format_reader {
  public:
    explicit format_reader(const char *format) : next_(format) {}

    bool read() {
        while (*next_) {
            piece p;
            size_t length = strcspn(next_, "%");
            p.literal = {next_, length};
            next_ += length;
            if (length == 0 && !read_conversion(p))
                return false;
            pieces.push_back(p);
        }
        return true;
    }

    std::vector<piece> pieces;
    std::vector<argument> arguments;

  private:
    std::optional<int> read_number() {
        if (!isdigit(static_cast<unsigned char>(*next_)))
            return {};
        int64_t number = 0;
        for (; isdigit(static_cast<unsigned char>(*next_)); next_++)
            number = std::min<int64_t>(number * 10 + (*next_ - '0'), INT32_MAX);
        return int(number);
    }

    // "N$" names an argument. It must first do so in the first conversion.
    bool take_dollar(int number) {
        numbered_ = numbered_ || conversions_ == 1;
        next_++;
        return numbered_ && number > 0 && number <= 4096;
    }

    bool want(size_t number, type kind) {
        if (number > arguments.size())
            arguments.resize(number);
        argument &a = arguments[number - 1];
        bool agreed = !a.used || a.kind == kind;
        a.used = true;
        a.kind = kind;
        return agreed;
    }

    // A width or precision: digits, "*" or "*N$".
    bool read_measure(int &measure, size_t &number) {
        if (*next_ != '*') {
            measure = read_number().value_or(measure);
            return true;
        }
        next_++;
        const char *before = next_;
        if (std::optional<int> given = read_number()) {
            if (*next_ == '$') {
                number = *given;
                return take_dollar(*given) && want(number, type::integer);
            }
            next_ = before;
        }
        number = ++counted_;
        return want(number, type::integer);
    }

    bool read_conversion(piece &p) {
        next_++;
        if (*next_ == '%') {
            p.literal = {next_++, 1};
            return true;
        }
        conversions_++;
        const char *before = next_;
        if (std::optional<int> given = read_number(); given && *next_ == '$') {
            if (!take_dollar(*given))
                return false;
            p.value = *given;
        } else {
            next_ = before;
        }
        for (; among(*next_, "-+ #0I"); next_++) {
            p.left |= *next_ == '-';
            p.plus |= *next_ == '+';
            p.blank |= *next_ == ' ';
            p.zeros |= *next_ == '0';
        }
        if (!read_measure(p.width, p.width_argument))
            return false;
        if (*next_ == '.' && (next_++, !read_measure(p.precision, p.precision_argument)))
            return false;
        const char *size = next_;
        while (among(*next_, "hlLz"))
            next_++;
        p.size = {size, size_t(next_ - size)};
        p.letter = *next_;
        std::optional<type> kind = type_of(p);
        if (!kind)
            return false;
        next_++;
        if (p.letter == '%') {
            p.literal = "%";
            p.letter = 0;
            return true;
        }
        if (p.value == 0)
            p.value = ++counted_;
        return want(p.value, *kind);
    }

    static std::optional<type> type_of(const piece &p) {
        if (among(p.letter, "diuoxXc")) {
            bool wide = p.size == "ll" ||
                        (sizeof(long) == sizeof(int64_t) && (p.size == "l" || p.size == "z"));
            return wide && p.letter != 'c' ? type::number64 : type::integer;
        }
        if (among(p.letter, "fFeEgGaA"))
            return p.size == "L" ? type::long_real : type::real;
        if (among(p.letter, "psn%"))
            return type::pointer;
        return {};
    }

    const char *next_;
    int conversions_ = 0;
    bool numbered_ = false;
    size_t counted_ = 0;
};

void fetch(std::vector<argument> &arguments, va_list args) {
    for (argument &a : arguments) {
        switch (a.kind) {
        case type::integer:
            a.number = va_arg(args, int);
            break;
        case type::word:
            a.number = va_arg(args, long);
            break;
        case type::number64:
            a.number = va_arg(args, int64_t);
            break;
        case type::real:
            a.real = va_arg(args, double);
            break;
        case type::long_real:
            a.real = double(va_arg(args, long double));
            break;
        case type::pointer:
            a.pointer = va_arg(args, void *);
            break;
        }
    }
}

std::string digits_of(uint64_t number, unsigned base, bool upper) {
    const char *alphabet = upper ? "0123456789ABCDEF" : "0123456789abcdef";
    std::string digits;
    do
        digits += alphabet[number % base];
    while (number /= base);
    std::reverse(digits.begin(), digits.end());
    return digits;
}

// Up to nine digits of the fraction, the last one rounded half up.
std::string fixed_point(double value, int precision) {
    if (!std::isfinite(value))
        return std::isnan(value) ? "nan" : "inf";
    precision = precision < 0 ? 6 : std::min(precision, 9);
    double whole = std::floor(value), scale = 1;
    for (int i = 0; i < precision; i++)
        scale *= 10;
    double fraction = std::floor((value - whole) * scale + 0.5);
    if (fraction >= scale) {
        whole += 1;
        fraction = 0;
    }
    char text[400];
    int length = snprintf(text, sizeof(text), "%.0f", whole);
    if (precision > 0)
        snprintf(text + length, sizeof(text) - length, ".%0*.0f", precision, fraction);
    return text;
}

// Sign and digits on a field of the wanted width.
std::string number_field(const piece &p, bool negative, const std::string &digits) {
    std::string sign = negative ? "-" : p.plus ? "+" : p.blank ? " " : "";
    size_t length = sign.size() + digits.size();
    std::string padding(std::max<ptrdiff_t>(p.width - ptrdiff_t(length), 0), ' ');
    if (p.left)
        return sign + digits + padding;
    if (p.zeros)
        return sign + std::string(padding.size(), '0') + digits;
    return padding + sign + digits;
}

std::string integer_field(const piece &p, const argument &a) {
    const bool is_signed = p.letter == 'd' || p.letter == 'i';
    int64_t number = a.number;
    if (a.kind == type::integer) {
        if (p.size == "hh")
            number = is_signed ? int64_t(int8_t(number)) : uint8_t(number);
        else if (p.size == "h")
            number = is_signed ? int64_t(int16_t(number)) : uint16_t(number);
        else if (!is_signed)
            number = uint32_t(number);
    }
    const bool negative = is_signed && number < 0;
    uint64_t value = negative ? -uint64_t(number) : uint64_t(number);
    unsigned base = p.letter == 'o' ? 8 : among(p.letter, "xX") ? 16 : 10;
    std::string digits = digits_of(value, base, p.letter == 'X');
    if (p.precision > int(digits.size()))
        digits.insert(0, p.precision - digits.size(), '0');
    return number_field(p, negative, digits);
}

std::string text_field(const piece &p, const char *text) {
    if (!text)
        text = "(NULL)";
    std::string field(text, p.precision < 0 ? strlen(text) : strnlen(text, p.precision));
    if (p.width > int(field.size()))
        field.insert(p.left ? field.size() : 0, p.width - field.size(), ' ');
    return field;
}

void store_count(const piece &p, void *place, size_t count) {
    if (p.size == "hh")
        *static_cast<int8_t *>(place) = int8_t(count);
    else if (p.size == "h")
        *static_cast<int16_t *>(place) = int16_t(count);
    else if (p.size.empty())
        *static_cast<int *>(place) = int(count);
    else if (p.size == "l" || p.size == "z")
        *static_cast<long *>(place) = long(count);
    else
        *static_cast<int64_t *>(place) = int64_t(count);
}

} // namespace

int rep_vsnprintf(char *buffer, size_t size, const char *format, va_list args) {
    format_reader reader(format);
    if (!reader.read())
        return -1;
    va_list copy;
    va_copy(copy, args);
    fetch(reader.arguments, copy);
    va_end(copy);

    std::string text;
    for (piece &p : reader.pieces) {
        if (!p.letter) {
            text += p.literal;
            continue;
        }
        if (p.width_argument)
            p.width = int(reader.arguments[p.width_argument - 1].number);
        if (p.width < 0) {
            p.left = true;
            p.width = -p.width;
        }
        if (p.precision_argument)
            p.precision = int(reader.arguments[p.precision_argument - 1].number);
        const argument &a = reader.arguments[p.value - 1];
        if (among(p.letter, "diuoxX"))
            text += integer_field(p, a);
        else if (among(p.letter, "fFeEgGaA"))
            text +=
                number_field(p, std::signbit(a.real), fixed_point(std::fabs(a.real), p.precision));
        else if (p.letter == 's')
            text += text_field(p, static_cast<const char *>(a.pointer));
        else if (p.letter == 'c')
            text += char(a.number);
        else if (p.letter == 'p')
            text += number_field(p, false,
                                 digits_of(reinterpret_cast<uintptr_t>(a.pointer), 16, false));
        else
            store_count(p, a.pointer, text.size());
    }
    if (size > 0) {
        size_t stored = std::min(size - 1, text.size());
        memcpy(buffer, text.data(), stored);
        buffer[stored] = '\0';
    }
    return int(text.size());
}

int rep_snprintf(char *buffer, size_t size, const char *format, ...) {
    va_list args;
    va_start(args, format);
    int length = rep_vsnprintf(buffer, size, format, args);
    va_end(args);
    return length;
}

// ---- the rest

size_t rep_strlcpy(char *to, const char *from, size_t size) {
    if (size == 0)
        return 0;
    size_t length = strlen(from), copied = std::min(length, size - 1);
    memcpy(to, from, copied);
    to[copied] = '\0';
    return length;
}

size_t rep_strlcat(char *to, const char *from, size_t size) {
    size_t before = strlen(to), length = strlen(from);
    if (before + 1 < size)
        rep_strlcpy(to + before, from, size - before);
    return before + length;
}

int rep_mkstemp(char *name) { return mkostemp(name, O_CLOEXEC); }

int rep_getifaddrs(ifaddrs **) {
    errno = ENOSYS;
    return -1;
}

void rep_freeifaddrs(ifaddrs *list) {
    if (!list)
        return;
    free(list->ifa_name);
    free(list->ifa_addr);
    free(list->ifa_netmask);
    free(list->ifa_broadaddr);
    freeifaddrs(list->ifa_next);
    free(list);
}
