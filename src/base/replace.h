#pragma once
// Functions that behave in the same way on every system.
#include <cstdarg>
#include <cstddef>
#include <ctime>
#include <ifaddrs.h>

// The length of the whole text, or -1 for a format that is refused. Differences to the C library:
// floating point is always shown as "%f" with at most nine digits, "%p" has no prefix, "%c" no
// width, and a null text is "(NULL)".
int rep_snprintf(char *buffer, size_t size, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
int rep_vsnprintf(char *buffer, size_t size, const char *format, va_list args)
    __attribute__((format(printf, 3, 0)));

size_t rep_strlcpy(char *to, const char *from, size_t size); // the length of from; 0 for size 0
size_t rep_strlcat(char *to, const char *from, size_t size);

int rep_mkstemp(char *name); // ends in "XXXXXX"; the descriptor is close-on-exec

int rep_getifaddrs(ifaddrs **list); // ENOSYS
void rep_freeifaddrs(ifaddrs *list);
inline void replace_dummy() {}

// The C library's own: the process stays in the C locale, where it does what is wanted.
inline char *rep_strptime(const char *text, const char *format, tm *time) {
    return strptime(text, format, time);
}
