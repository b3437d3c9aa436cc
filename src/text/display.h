#pragma once
// What the user reads: translated, formatted, and converted to the charset of the terminal.
#include <cstdarg>
#include <cstdio>
#include <functional>
#include <string>

// Standard output, until display_set_stderr makes it standard error. All give the bytes written, or
// -1 when nothing was: an empty text gives -1 too, which is no error.
int d_printf(const char *format, ...) __attribute__((format(printf, 1, 2)));
int d_fprintf(FILE *stream, const char *format, ...) __attribute__((format(printf, 2, 3)));
int d_vfprintf(FILE *stream, const char *format, va_list ap) __attribute__((format(printf, 2, 0)));
void display_set_stderr();

// Gives the translation of a message. It is used only when its conversions are those of the
// message.
void display_set_translation(std::function<std::string(const char *message)> translate);
// Do both formats take the same arguments in the same order?
bool same_conversions(const char *format, const char *other);
