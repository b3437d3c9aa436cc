#pragma once
// The marshalling engine (NDR, the transfer syntax of DCE/RPC): buffers, flags, alignment, whole
// records to bytes and back.
//
// Records describe themselves, see ndr/ndr_describe.h. What stands here and in the other ndr_*.h is
// for codecs written by hand: functions of the form (context, selector, value) that return an error
// code. The first error ends the whole call, and its context is thrown away.
#include "base/data_blob.h"
#include "ndr/ndr_token.h"

#include <map>
#include <source_location>
#include <string>

enum : uint32_t {
    NDR_BIG_ENDIAN = 0x00000001,
    NDR_NO_ALIGN = 0x00000002,
    NDR_STR_ASCII = 0x00000004,      // the DOS charset; 1 byte per unit
    NDR_STR_LEN4 = 0x00000008,       // behind offset and length words
    NDR_STR_SIZE4 = 0x00000010,      // behind a 32-bit size
    NDR_STR_NOTERM = 0x00000020,     // without a terminator
    NDR_STR_NULLTERM = 0x00000040,   // as long as its terminator says
    NDR_STR_SIZE2 = 0x00000080,      // behind a 16-bit size
    NDR_STR_BYTESIZE = 0x00000100,   // sizes count bytes, not characters
    NDR_STR_CONFORMANT = 0x00000400, // no effect
    NDR_STR_CHARLEN = 0x00000800,    // sizes leave out the terminator
    NDR_STR_UTF8 = 0x00001000,       // 1 byte per unit
    NDR_NO_RELATIVE_REVERSE = 0x00040000,
    NDR_RELATIVE_REVERSE = 0x00080000, // targets of relative pointers are packed from the end
    NDR_REF_ALLOC = 0x00100000,        // no effect: records own their members
    NDR_REMAINING = 0x00200000,        // a blob or text takes all that is left
    NDR_ALIGN2 = 0x00400000,           // a blob is nothing but padding to a multiple of 2, 4 or 8
    NDR_ALIGN4 = 0x00800000,
    NDR_ALIGN8 = 0x01000000,
    NDR_PRINT_HEX = 0x02000000,
    NDR_PRINT_SET_VALUES = 0x04000000, // print computed members as a push would write them
    NDR_LITTLE_ENDIAN = 0x08000000,    // wins over NDR_BIG_ENDIAN
    NDR_PAD_CHECK = 0x10000000,        // log padding that is not zero
    NDR_USE_NDR64 = 0x20000000,        // the 64-bit transfer syntax
    NDR_SIZE_ONLY = 0x80000000,        // the push only measures

    NDR_STRING_MASK = 0x00007FFC,
    NDR_ALIGN_MASK = NDR_ALIGN2 | NDR_ALIGN4 | NDR_ALIGN8,
};

// Selectors: the in-line part of a record and its deferred part, the targets of pointers.
enum : int { NDR_DO_SCALARS = 1, NDR_DO_BUFFERS = 2 };

enum [[nodiscard]] ndr_error_code : int {
    NDR_ERR_SUCCESS,
    NDR_ERR_ARRAY_SIZE,
    NDR_ERR_BAD_SWITCH,
    NDR_ERR_OFFSET,
    NDR_ERR_RELATIVE,
    NDR_ERR_CHARCNV,
    NDR_ERR_LENGTH,
    NDR_ERR_SUBCONTEXT,
    NDR_ERR_COMPRESSION,
    NDR_ERR_STRING,
    NDR_ERR_VALIDATE,
    NDR_ERR_BUFSIZE,
    NDR_ERR_ALLOC,
    NDR_ERR_RANGE,
    NDR_ERR_TOKEN,
    NDR_ERR_IPV4ADDRESS,
    NDR_ERR_INVALID_POINTER,
    NDR_ERR_UNREAD_BYTES,
    NDR_ERR_NDR64,
};

// Leaves the function with the code when it is an error.
#define NDR_CHECK(call)                                                                            \
    do {                                                                                           \
        if (ndr_error_code ndr_check_code = (call); ndr_check_code != NDR_ERR_SUCCESS)             \
            return ndr_check_code;                                                                 \
    } while (0)

// ---- contexts

struct ndr_push {
    uint32_t flags = 0;
    uint32_t offset = 0; // the bytes before it are written
    std::vector<uint8_t> data = std::vector<uint8_t>(1024);
    uint32_t relative_base_offset = 0;
    uint32_t relative_end_offset = 0;
    ndr_token_list base_tokens, switch_tokens, relative_tokens, relative_begin_tokens;
    ndr_token_list full_ptr_tokens;
    uint32_t ptr_counter = 0;
    std::map<std::string, uint32_t> written_names; // with their offsets, for names that refer back

    ndr_push() = default;
    ndr_push(const ndr_push &) = delete;
    ~ndr_push(); // wipes the bytes: they may hold passwords
};

struct ndr_pull {
    uint32_t flags = 0;
    uint32_t offset = 0;           // never beyond the data
    std::span<const uint8_t> data; // must outlive the context
    uint32_t relative_base_offset = 0;
    ndr_token_list base_tokens, relative_tokens, array_size_tokens, array_length_tokens;
    ndr_token_list switch_tokens;
    uint32_t ptr_counter = 0;
    uint32_t depth = 0;         // records inside one another
    uint64_t relative_read = 0; // bytes of the targets of relative pointers
    std::vector<uint8_t> own;   // behind the data when they were decompressed

    explicit ndr_pull(std::span<const uint8_t> bytes = {});
    ndr_pull(const ndr_pull &) = delete;
    ~ndr_pull();

    uint32_t remaining() const { return uint32_t(data.size()) - offset; }
};

inline ndr_push ndr_push_init_ctx() { return ndr_push(); }
inline ndr_pull ndr_pull_init_blob(std::span<const uint8_t> blob) { return ndr_pull(blob); }
std::span<const uint8_t> ndr_push_blob(ndr_push &ndr); // a zero byte follows it

// Merges new flags into a word; bits that contradict them are cleared.
void ndr_set_flags(uint32_t &flags, uint32_t new_flags);

class ndr_flags_guard { // further flags, until the end of the block
  public:
    ndr_flags_guard(uint32_t &word, uint32_t flags) : word_(word), before_(word) {
        if (flags)
            ndr_set_flags(word, flags);
    }
    ndr_flags_guard(const ndr_flags_guard &) = delete;
    ~ndr_flags_guard() { word_ = before_; }

  private:
    uint32_t &word_, before_;
};

inline bool ndr_is_big_endian(uint32_t flags) {
    return (flags & (NDR_BIG_ENDIAN | NDR_LITTLE_ENDIAN)) == NDR_BIG_ENDIAN;
}

// ---- errors: logged, and given back

ndr_error_code ndr_push_error(const ndr_push &ndr, ndr_error_code code, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
ndr_error_code ndr_pull_error(const ndr_pull &ndr, ndr_error_code code, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
// For code that serves both directions.
inline ndr_error_code ndr_error(const ndr_push &ndr, ndr_error_code code, const std::string &text) {
    return ndr_push_error(ndr, code, "%s", text.c_str());
}
inline ndr_error_code ndr_error(const ndr_pull &ndr, ndr_error_code code, const std::string &text) {
    return ndr_pull_error(ndr, code, "%s", text.c_str());
}
// "ndr/ndr.h:123", for messages that name their place.
std::string ndr_location(const std::source_location &at = std::source_location::current());

// ---- values under the address of the member they belong to, see ndr/ndr_token.h

ndr_error_code ndr_token_store(ndr_token_list &list, const void *key, uint32_t value);
// NDR_ERR_TOKEN when there is none. A comparison gives 0 for a match; without one the addresses
// are compared.
ndr_error_code ndr_token_retrieve_cmp_fn(ndr_token_list &list, const void *key, uint32_t &value,
                                         const ndr_token_list::comparison &compare, bool erase);
ndr_error_code ndr_token_retrieve(ndr_token_list &list, const void *key, uint32_t &value); // erases
uint32_t ndr_token_peek(const ndr_token_list &list, const void *key); // 0 when there is none

// ---- positions. An alignment of 5 is 4 bytes, or 8 in the 64-bit syntax; 3 is 2 or 4.

inline uint32_t ndr_alignment(uint32_t flags, uint32_t size) {
    bool wide = flags & NDR_USE_NDR64;
    return size == 5 ? (wide ? 8 : 4) : size == 3 ? (wide ? 4 : 2) : size;
}
inline uint32_t ndr_align_size(uint32_t offset, uint32_t n) { return -offset & (n - 1); }

ndr_error_code ndr_push_align(ndr_push &ndr, uint32_t size);
ndr_error_code ndr_pull_align(ndr_pull &ndr, uint32_t size);
void ndr_check_padding(const ndr_pull &ndr, uint32_t n);

// After the last member of a record, and before the arm of a union: for the 64-bit syntax only.
ndr_error_code ndr_push_trailer_align(ndr_push &ndr, uint32_t size);
ndr_error_code ndr_pull_trailer_align(ndr_pull &ndr, uint32_t size);
ndr_error_code ndr_push_union_align(ndr_push &ndr, uint32_t size);
ndr_error_code ndr_pull_union_align(ndr_pull &ndr, uint32_t size);

ndr_error_code ndr_push_expand(ndr_push &ndr, uint64_t n); // makes room for n more bytes
ndr_error_code ndr_push_zero(ndr_push &ndr, uint32_t n);
ndr_error_code ndr_push_bytes(ndr_push &ndr, const void *bytes, size_t n);

// The one bounds check of all pulls: are n bytes left?
ndr_error_code ndr_pull_need(const ndr_pull &ndr, uint64_t n,
                             const std::source_location &caller = std::source_location::current());
// Before room for count elements is made: even with nothing but padding between them they need
// more than (count - 1) * align bytes.
ndr_error_code
ndr_pull_need_elements(const ndr_pull &ndr, uint64_t count, uint32_t align,
                       const std::source_location &caller = std::source_location::current());
ndr_error_code ndr_pull_bytes(ndr_pull &ndr, void *bytes, size_t n);
ndr_error_code ndr_pull_advance(ndr_pull &ndr, uint64_t n);

// ---- whole records. The last argument is a function (context, selector, record); described
// records do without it, see ndr/ndr_describe.h. After an error the blob is as before.

template <class T, class F>
ndr_error_code ndr_push_struct_blob(DATA_BLOB &blob, const T &record, F push) {
    ndr_push ndr;
    NDR_CHECK(push(ndr, NDR_DO_SCALARS | NDR_DO_BUFFERS, record));
    auto bytes = ndr_push_blob(ndr);
    blob.assign(bytes.begin(), bytes.end());
    return NDR_ERR_SUCCESS;
}

// The function for a union of this level.
template <class F> auto ndr_with_level(uint32_t level, F code) {
    return [level, code](auto &ndr, int pass, auto &r) {
        ndr.switch_tokens.store(&r, level);
        return code(ndr, pass, r);
    };
}
template <class T, class F>
ndr_error_code ndr_push_union_blob(DATA_BLOB &blob, const T &record, uint32_t level, F push) {
    return ndr_push_struct_blob(blob, record, ndr_with_level(level, push));
}

template <class T, class F>
ndr_error_code ndr_pull_struct_blob(std::span<const uint8_t> blob, T &record, F pull) {
    ndr_pull ndr(blob);
    return pull(ndr, NDR_DO_SCALARS | NDR_DO_BUFFERS, record);
}

ndr_error_code ndr_pull_all_read(const ndr_pull &ndr);

// Bytes behind the record are an error. Not for records with relative pointers: these leave the
// position behind their in-line part.
template <class T, class F>
ndr_error_code ndr_pull_struct_blob_all(std::span<const uint8_t> blob, T &record, F pull) {
    return ndr_pull_struct_blob(blob, record, [&](ndr_pull &ndr, int pass, T &r) {
        NDR_CHECK(pull(ndr, pass, r));
        return ndr_pull_all_read(ndr);
    });
}

template <class T, class F>
ndr_error_code ndr_pull_union_blob(std::span<const uint8_t> blob, T &record, uint32_t level,
                                   F pull) {
    return ndr_pull_struct_blob(blob, record, ndr_with_level(level, pull));
}
template <class T, class F>
ndr_error_code ndr_pull_union_blob_all(std::span<const uint8_t> blob, T &record, uint32_t level,
                                       F pull) {
    return ndr_pull_struct_blob_all(blob, record, ndr_with_level(level, pull));
}

// The bytes that a push under these flags writes; 0 when it fails, and inside another measurement.
template <class T, class F> uint32_t ndr_size_struct(const T &record, uint32_t flags, F push) {
    if (flags & NDR_SIZE_ONLY)
        return 0;
    ndr_push ndr;
    ndr.flags = flags | NDR_SIZE_ONLY;
    bool pushed = push(ndr, NDR_DO_SCALARS | NDR_DO_BUFFERS, record) == NDR_ERR_SUCCESS;
    return pushed ? ndr.offset : 0;
}
template <class T, class F>
uint32_t ndr_size_union(const T &record, uint32_t flags, uint32_t level, F push) {
    return ndr_size_struct(record, flags, ndr_with_level(level, push));
}
