#pragma once
// printf into a std::string.
#include <cstdarg>
#include <string>

std::string format_string(const char *format, ...) __attribute__((format(printf, 1, 2)));
std::string vformat_string(const char *format, va_list ap) __attribute__((format(printf, 1, 0)));
