#include "base/xmalloc.h"

#include "base/debug.h"
#include "base/fault.h"
#include "base/sys_calls.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

static constexpr size_t array_limit = 0x10000000;

static bool fits(size_t element_size, size_t count, size_t limit = array_limit) {
    return element_size != 0 && count < limit / element_size;
}

static void *checked(void *memory, const char *reason) {
    if (!memory)
        smb_panic(reason);
    return memory;
}

void *realloc_array(void *block, size_t element_size, size_t count, bool free_on_failure) {
    if (count == 0 || !fits(element_size, count, INT32_MAX)) {
        if (free_on_failure)
            free(block);
        return nullptr;
    }
    return realloc(block, element_size * count);
}

void *malloc_array(size_t element_size, size_t count) {
    return realloc_array(nullptr, element_size, count, false);
}

void *calloc_array(size_t element_size, size_t count) {
    if (count == 0 || !fits(element_size, count))
        return nullptr;
    return calloc(count, element_size);
}

void *memalign_array(size_t element_size, size_t alignment, size_t count) {
    return fits(element_size, count) ? sys_memalign(alignment, element_size * count) : nullptr;
}

void *memdup(const void *bytes, size_t size) {
    void *copy = size ? malloc(size) : nullptr;
    return copy ? memcpy(copy, bytes, size) : nullptr;
}

void *Realloc(void *block, size_t size, bool free_on_failure) {
    void *grown = size ? realloc(block, size) : nullptr;
    if (grown)
        return grown;
    if (size == 0)
        DEBUG(2, "Realloc asked for 0 bytes\n");
    else
        DEBUG(0, "Memory allocation error: failed to expand to %d bytes\n", int(size));
    if (free_on_failure)
        free(block);
    return nullptr;
}

void zero_free(void *block, size_t size) {
    if (block)
        explicit_bzero(block, size);
    free(block);
}

void *smb_xmalloc(size_t size) {
    if (size == 0)
        smb_panic("smb_xmalloc: called with zero size.\n");
    return checked(malloc(size), "smb_xmalloc: malloc fail.\n");
}

void *smb_xmalloc_array(size_t element_size, size_t count) {
    if (element_size == 0)
        smb_panic("smb_xmalloc_array: called with zero size");
    if (!fits(element_size, count))
        smb_panic("smb_xmalloc_array: alloc size too large");
    void *memory = malloc(element_size * count);
    if (!memory)
        DEBUG(0, "smb_xmalloc_array failed to allocate %lu * %lu bytes\n",
              static_cast<unsigned long>(element_size), static_cast<unsigned long>(count));
    return checked(memory, "smb_xmalloc_array: malloc failed");
}

void *smb_xmemdup(const void *bytes, size_t size) { return memcpy(smb_xmalloc(size), bytes, size); }

char *smb_xstrdup(const char *text) {
    return static_cast<char *>(checked(strdup(text), "smb_xstrdup: malloc failed"));
}

char *smb_xstrndup(const char *text, size_t limit) {
    return static_cast<char *>(checked(strndup(text, limit), "smb_xstrndup: malloc failed"));
}

int smb_xvasprintf(char **text, const char *format, va_list args) {
    int length = vasprintf(text, format, args);
    if (length == -1)
        smb_panic("smb_xvasprintf: out of memory");
    return length;
}
