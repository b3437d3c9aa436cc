#pragma once
// Arrays on the C library's heap, for callers that need just that. New code uses std::vector.
#include <cstdarg>
#include <cstddef>

// Null when the size is out of bounds or memory is short.
void *realloc_array(void *block, size_t element_size, size_t count, bool free_on_failure);
void *malloc_array(size_t element_size, size_t count);
void *calloc_array(size_t element_size, size_t count);
void *memalign_array(size_t element_size, size_t alignment, size_t count);
void *memdup(const void *bytes, size_t size);
void *Realloc(void *block, size_t size, bool free_on_failure);
void zero_free(void *block, size_t size); // wipes it first

// These end the process instead.
void *smb_xmalloc(size_t size);
void *smb_xmalloc_array(size_t element_size, size_t count);
void *smb_xmemdup(const void *bytes, size_t size);
char *smb_xstrdup(const char *text);
char *smb_xstrndup(const char *text, size_t limit);
int smb_xvasprintf(char **text, const char *format, va_list args)
    __attribute__((format(printf, 2, 0)));
