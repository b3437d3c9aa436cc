/*
 * Makes blocks that hold copied bytes or formatted C strings. The string functions end in
 * hmem_strndup() or, for appending, in a reallocation, so their blocks carry the type name of
 * char.
 */
#include "base/hmem_more.h"

#include "base/format.h"

#include <cstdint>
#include <cstring>

// The arrays are in hmem.cpp: they move what stands before a block.

void *hmem_memdup(HMEM_CTX *ctx, const void *bytes, size_t size) {
    if (!bytes)
        return nullptr;
    void *copy = hmem_named_const(ctx, size, "hmem_memdup");
    memcpy(copy, bytes, size);
    return copy;
}

// Reads at most limit characters, so a text that long needs no terminator. "abcdef" with limit 3
// gives a block of 4 bytes, "abc" and the zero.
char *hmem_strndup(HMEM_CTX *ctx, const char *text, size_t limit) {
    if (!text)
        return nullptr;
    size_t length = strnlen(text, limit);
    char *copy = hmem_array<char>(ctx, length + 1);
    memcpy(copy, text, length);
    copy[length] = '\0';
    return copy;
}

char *hmem_strdup(HMEM_CTX *ctx, const char *text) { return hmem_strndup(ctx, text, PTRDIFF_MAX); }

char *hmem_vasprintf(HMEM_CTX *ctx, const char *format, va_list args) {
    return hmem_strdup(ctx, vformat_string(format, args).c_str());
}

char *hmem_asprintf(HMEM_CTX *ctx, const char *format, ...) {
    va_list args;
    va_start(args, format);
    char *text = hmem_vasprintf(ctx, format, args);
    va_end(args);
    return text;
}

char *hmem_vasprintf_append(char *text, const char *format, va_list args) {
    if (!text)
        return nullptr;
    // Formatted before the reallocation, since the arguments may point into text, which may move.
    // The null context below is not used, because text is not null.
    std::string added = vformat_string(format, args);
    size_t length = strlen(text);
    text = hmem_realloc_array(nullptr, text, length + added.size() + 1);
    memcpy(text + length, added.c_str(), added.size() + 1);
    return text;
}

char *hmem_asprintf_append(char *text, const char *format, ...) {
    va_list args;
    va_start(args, format);
    text = hmem_vasprintf_append(text, format, args);
    va_end(args);
    return text;
}
