// Blocks for programs of the suite that keep plain arrays and C strings in them. The rest is in
// hmem.h, also what happens when memory runs out.
#pragma once

#include "base/hmem.h"

#include <cstdarg>

// Trivially copyable values and arrays of them.
template <class T> T *hmem_zero(HMEM_CTX *ctx);
template <class T> T *hmem_array(HMEM_CTX *ctx, size_t count);
template <class T> T *hmem_zero_array(HMEM_CTX *ctx, size_t count);
void *_hmem_array(HMEM_CTX *ctx, size_t element_size, size_t count, const char *name);

// Grows or shrinks an array, which may move; parent, name, children, references and destructor
// stay. A null block makes a new array under ctx. When it throws, the old block is untouched.
template <class T> T *hmem_realloc_array(HMEM_CTX *ctx, T *block, size_t count);
void *_hmem_realloc_array(HMEM_CTX *ctx, void *block, size_t element_size, size_t count,
                          const char *name);

void *hmem_memdup(HMEM_CTX *ctx, const void *bytes, size_t size);
char *hmem_strdup(HMEM_CTX *ctx, const char *text);
char *hmem_strndup(HMEM_CTX *ctx, const char *text, size_t limit);
char *hmem_asprintf(HMEM_CTX *ctx, const char *format, ...) __attribute__((format(printf, 2, 3)));
char *hmem_vasprintf(HMEM_CTX *ctx, const char *format, va_list args)
    __attribute__((format(printf, 2, 0)));
// Append to a text block, which may move.
char *hmem_asprintf_append(char *text, const char *format, ...)
    __attribute__((format(printf, 2, 3)));
char *hmem_vasprintf_append(char *text, const char *format, va_list args)
    __attribute__((format(printf, 2, 0)));

// ---- the templates

namespace hmem_detail {

template <class T> constexpr void check_plain() {
    static_assert(std::is_trivially_copyable_v<T> && std::is_trivially_destructible_v<T>,
                  "use hmem_make, or a std::vector");
}

} // namespace hmem_detail

template <class T> T *hmem_zero(HMEM_CTX *ctx) { return hmem_zero_array<T>(ctx, 1); }

template <class T> T *hmem_array(HMEM_CTX *ctx, size_t count) {
    hmem_detail::check_plain<T>();
    return static_cast<T *>(_hmem_array(ctx, sizeof(T), count, hmem_detail::type_name<T>.data()));
}

template <class T> T *hmem_zero_array(HMEM_CTX *ctx, size_t count) {
    T *block = hmem_array<T>(ctx, count);
    __builtin_memset(static_cast<void *>(block), 0, sizeof(T) * count);
    return block;
}

template <class T> T *hmem_realloc_array(HMEM_CTX *ctx, T *block, size_t count) {
    hmem_detail::check_plain<T>();
    return static_cast<T *>(
        _hmem_realloc_array(ctx, block, sizeof(T), count, hmem_detail::type_name<T>.data()));
}
