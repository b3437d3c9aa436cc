#pragma once
// Records as indented lines of names and values, for the log and for people.
//
// Printers of numbers and identifiers are declared beside their codecs. What is secret is never
// shown.
#include "base/secret.h"
#include "ndr/ndr_basic.h"
#include "ndr/ndr_string.h"

#include <functional>

struct sockaddr_storage;

struct ndr_print {
    uint32_t flags = 0;
    uint32_t depth = 1; // every level indents by four blanks
    ndr_token_list switch_tokens;
    void (*emit)(ndr_print &ndr, const std::string &line) = nullptr;
    std::string text; // of the string sink
};

struct ndr_depth_guard { // the next level of indentation
    ndr_print &n;
    explicit ndr_depth_guard(ndr_print &ndr) : n(ndr) { n.depth++; }
    ~ndr_depth_guard() { n.depth--; }
};

void ndr_print_debug_helper(ndr_print &ndr, const std::string &line);  // to the log, level 1
void ndr_print_string_helper(ndr_print &ndr, const std::string &line); // to ndr.text
void ndr_print_line(ndr_print &ndr, const char *format, ...) __attribute__((format(printf, 2, 3)));

// ---- whole records. The printer is a function (context, name, record), for calls (context, name,
// selector, record). Described records do without it, see ndr/ndr_describe.h.

void ndr_print_debug_with(const std::function<void(ndr_print &)> &print);
std::string ndr_print_string_with(const std::function<void(ndr_print &)> &print);

template <class F, class T> void ndr_print_debug(F print, const char *name, const T &r) {
    ndr_print_debug_with([&](ndr_print &ndr) { print(ndr, name, r); });
}
template <class F, class T>
void ndr_print_union_debug(F print, const char *name, uint32_t level, const T &r) {
    ndr_print_debug_with([&](ndr_print &ndr) {
        ndr.switch_tokens.store(&r, level);
        print(ndr, name, r);
    });
}
template <class F, class T>
void ndr_print_function_debug(F print, const char *name, int selector, const T &r) {
    ndr_print_debug_with([&](ndr_print &ndr) { print(ndr, name, selector, r); });
}
template <class F, class T>
std::string ndr_print_struct_string(F print, const char *name, const T &r) {
    return ndr_print_string_with([&](ndr_print &ndr) { print(ndr, name, r); });
}
template <class F, class T>
std::string ndr_print_union_string(F print, const char *name, uint32_t level, const T &r) {
    return ndr_print_string_with([&](ndr_print &ndr) {
        ndr.switch_tokens.store(&r, level);
        print(ndr, name, r);
    });
}
template <class F, class T>
std::string ndr_print_function_string(F print, const char *name, int selector, const T &r) {
    return ndr_print_string_with([&](ndr_print &ndr) { print(ndr, name, selector, r); });
}

// ---- lines

void ndr_print_struct(ndr_print &ndr, const char *name, const char *type);
void ndr_print_union(ndr_print &ndr, const char *name, int level, const char *type);
void ndr_print_bad_level(ndr_print &ndr, const char *name, uint16_t level);
void ndr_print_enum(ndr_print &ndr, const char *name, const char *type, const char *value_name,
                    uint32_t value);
void ndr_print_bitmap_flag(ndr_print &ndr, size_t size, const char *flag_name, uint32_t flag,
                           uint32_t value);
void ndr_print_ptr(ndr_print &ndr, const char *name, bool present);
void ndr_print_bool(ndr_print &ndr, const char *name, bool value);
void ndr_print_array(ndr_print &ndr, const char *name, size_t count); // the line above its elements
void ndr_print_array_uint8(ndr_print &ndr, const char *name, std::span<const uint8_t> bytes);
void ndr_print_string(ndr_print &ndr, const char *name, const std::string *text);
inline void ndr_print_string(ndr_print &ndr, const char *name, const std::string &text) {
    ndr_print_string(ndr, name, &text);
}
void ndr_print_string_array(ndr_print &ndr, const char *name, const ndr_strings &texts);
void ndr_print_secret(ndr_print &ndr, const char *name, const secret &value); // its size only
void ndr_print_sockaddr_storage(ndr_print &ndr, const char *name, const sockaddr_storage &address);
