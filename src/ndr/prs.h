#pragma once
// The older marshalling buffer, for the headers of DCE/RPC packets: one routine per record serves
// both directions.
//
// A routine writes the field at the current position, or reads it from there into the same
// variable. Nothing is aligned unless prs_align is called, which zeroes the padding in both
// directions: reading changes the buffer. False ends the packet; the position is then where the
// failed field began.
#include "base/data_blob.h"
#include "base/guid.h"
#include "base/hmem.h"
#include "base/time.h"

enum : bool { MARSHALL = false, UNMARSHALL = true };

struct prs_buffer {
    bool unmarshalling = MARSHALL;
    bool big_endian_data = false;
    uint8_t align = 4;
    bool dynamic = false; // owns its memory and may grow
    uint32_t offset = 0;
    uint32_t high_water = 0;     // the largest end that was ever asked for
    std::span<uint8_t> buffer;   // all that is allocated
    std::vector<uint8_t> memory; // behind the buffer when it is owned
    HMEM_CTX *alloc_ctx = nullptr;
    const void *session_key = nullptr; // the owner's; nothing here reads it

    prs_buffer() = default;
    prs_buffer(const prs_buffer &) = delete;
    ~prs_buffer(); // wipes what it owns
};

// With a size that many zeros are allocated. Without one a marshalling buffer grows on demand.
bool prs_init(prs_buffer &ps, uint32_t size, HMEM_CTX *ctx, bool direction);
// Marshalling, behind a copy of the blob.
bool prs_init_data_blob(prs_buffer &ps, std::span<const uint8_t> blob, HMEM_CTX *ctx);
void prs_mem_free(prs_buffer &ps);
void prs_mem_clear(prs_buffer &ps);
std::vector<uint8_t> prs_take_memory(prs_buffer &ps);
void prs_give_memory(prs_buffer &ps, std::vector<uint8_t> memory); // owned
void prs_give_memory(prs_buffer &ps, std::span<uint8_t> memory);   // must outlive the buffer

inline uint8_t *prs_data_p(prs_buffer &ps) { return ps.buffer.data(); }
inline uint32_t prs_data_size(const prs_buffer &ps) { return uint32_t(ps.buffer.size()); }
inline uint32_t prs_offset(const prs_buffer &ps) { return ps.offset; } // the length of the data
inline HMEM_CTX *prs_get_mem_context(const prs_buffer &ps) { return ps.alloc_ctx; }
// Zeros under the memory context, for what a caller reads; null when there are none to make.
void *prs_alloc_mem(const prs_buffer &ps, size_t size, size_t count);
inline void prs_set_session_key(prs_buffer &ps, const void *key) { ps.session_key = key; }
inline void prs_set_endian_data(prs_buffer &ps, bool big) { ps.big_endian_data = big; }
inline void prs_switch_type(prs_buffer &ps, bool direction) { ps.unmarshalling = direction; }
inline void prs_force_dynamic(prs_buffer &ps) { ps.dynamic = true; }
bool prs_set_offset(prs_buffer &ps, uint32_t offset);
bool prs_set_buffer_size(prs_buffer &ps, uint32_t size);
bool prs_grow(prs_buffer &ps, uint32_t extra);       // while marshalling
bool prs_force_grow(prs_buffer &ps, uint32_t extra); // while unmarshalling, for more input
uint8_t *prs_mem_get(prs_buffer &ps, uint32_t size); // the place of a field, or null

// ---- copies

bool prs_copy_data_in(prs_buffer &ps, std::span<const uint8_t> bytes);
bool prs_copy_data_out(std::span<uint8_t> bytes, prs_buffer &ps);
bool prs_copy_all_data_out(std::span<uint8_t> bytes, prs_buffer &ps); // all before the position
bool prs_append_some_data(prs_buffer &ps, std::span<const uint8_t> source, uint32_t start,
                          uint32_t length);
bool prs_append_some_prs_data(prs_buffer &ps, const prs_buffer &source, uint32_t start,
                              uint32_t length);
bool prs_append_prs_data(prs_buffer &ps, const prs_buffer &source);
DATA_BLOB prs_data_blob(prs_buffer &ps); // all that is allocated; the position moves to the end

// ---- fields. Name and depth are for the trace in the log.

bool prs_uint8(const char *name, prs_buffer &ps, int depth, uint8_t &value);
bool prs_uint16(const char *name, prs_buffer &ps, int depth, uint16_t &value);
bool prs_uint32(const char *name, prs_buffer &ps, int depth, uint32_t &value);
bool prs_int32(const char *name, prs_buffer &ps, int depth, int32_t &value);
bool prs_uint64(const char *name, prs_buffer &ps, int depth, uint64_t &value); // low word first
bool prs_dcerpc_status(const char *name, prs_buffer &ps, int depth, uint32_t &status);
bool prs_uint8s(bool text, const char *name, prs_buffer &ps, int depth, std::span<uint8_t> values);
bool prs_uint16s(bool text, const char *name, prs_buffer &ps, int depth,
                 std::span<uint16_t> values);
bool prs_uint32s(bool text, const char *name, prs_buffer &ps, int depth,
                 std::span<uint32_t> values);
// The text ends at its terminator, or with the input.
bool prs_unistr(const char *name, prs_buffer &ps, int depth, std::u16string &text);
bool smb_io_uuid(const char *description, GUID &guid, prs_buffer &ps, int depth);
bool smb_io_time(const char *description, NTTIME &time, prs_buffer &ps, int depth);

bool prs_align(prs_buffer &ps);
inline bool prs_align_needed(prs_buffer &ps, uint32_t needed) { return !needed || prs_align(ps); }
bool prs_align_custom(prs_buffer &ps, uint8_t boundary);
inline bool prs_align_uint16(prs_buffer &ps) { return prs_align_custom(ps, 2); }
inline bool prs_align_uint64(prs_buffer &ps) { return prs_align_custom(ps, 8); }

// ---- traces. From debug level 50 on prs_dump writes the rest of the buffer, and prs_dump_before
// what stands before the position, to a new file in /tmp.

void prs_debug(const prs_buffer &ps, int depth, const char *description, const char *routine);
void prs_dump(const char *name, int number, const prs_buffer &ps);
void prs_dump_before(const char *name, int number, const prs_buffer &ps);
void prs_dump_region(const char *name, int number, const prs_buffer &ps, uint32_t from,
                     uint32_t to);
