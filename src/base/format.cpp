#include "base/format.h"

#include <cstdio>

std::string vformat_string(const char *format, va_list ap) {
    va_list again;
    va_copy(again, ap);
    int length = vsnprintf(nullptr, 0, format, again);
    va_end(again);
    if (length <= 0)
        return {};
    std::string text(size_t(length), '\0');
    vsnprintf(text.data(), text.size() + 1, format, ap);
    return text;
}

std::string format_string(const char *format, ...) {
    va_list ap;
    va_start(ap, format);
    std::string text = vformat_string(format, ap);
    va_end(ap);
    return text;
}
