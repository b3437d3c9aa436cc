#include "text/display.h"

#include "base/format.h"
#include "text/charcnv.h"

#include <cstring>

namespace {

bool to_stderr = false;

std::function<std::string(const char *)> &translation() {
    static std::function<std::string(const char *)> translate;
    return translate;
}

// What the conversions of a format ask of its arguments: their types, and '*' where a width is one.
std::string conversions(const char *format) {
    std::string all;
    while ((format = strchr(format, '%'))) {
        std::string_view flags(format + 1, strspn(format + 1, "0123456789-+ #'.*$hlLqjzt"));
        bool numbered = flags.find('$') != flags.npos;
        format += 1 + flags.size();
        if (*format == '%') {
            format++;
            continue;
        }
        for (char c : flags)
            if (numbered || strchr("*hlLqjzt", c))
                all += c;
        if (*format)
            all += *format++;
        all += ' ';
    }
    return all;
}

} // namespace

bool same_conversions(const char *format, const char *other) {
    return conversions(format) == conversions(other);
}

void display_set_translation(std::function<std::string(const char *)> translate) {
    translation() = std::move(translate);
}

void display_set_stderr() { to_stderr = true; }

int d_vfprintf(FILE *stream, const char *format, va_list ap) {
    std::string translated = translation() ? translation()(format) : format;
    if (!same_conversions(format, translated.c_str()))
        translated = format;
    std::string text = vformat_string(translated.c_str(), ap);
    DATA_BLOB shown;
    if (text.empty() ||
        !convert_string_hmem(CHARSET_UNIX, CHARSET_DISPLAY, bytes_of(text), shown, true))
        return -1;
    // Flushed at once: the log writes past the stream, and a full disk must not pass unseen.
    bool written = fwrite(shown.data(), 1, shown.size(), stream) == shown.size();
    return fflush(stream) == 0 && written ? int(shown.size()) : -1;
}

int d_fprintf(FILE *stream, const char *format, ...) {
    va_list ap;
    va_start(ap, format);
    int written = d_vfprintf(stream, format, ap);
    va_end(ap);
    return written;
}

int d_printf(const char *format, ...) {
    va_list ap;
    va_start(ap, format);
    int written = d_vfprintf(to_stderr ? stderr : stdout, format, ap);
    va_end(ap);
    return written;
}
