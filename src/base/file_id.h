#pragma once
// Names a file uniquely within the system, for locks and caches.
#include "base/bytes.h"

#include <string>

struct file_id {
    uint64_t devid = 0;
    uint64_t inode = 0;
    uint64_t extid = 0; // for file systems that need more than the two

    bool operator==(const file_id &) const = default;
};

inline bool file_id_equal(const file_id &a, const file_id &b) { return a == b; }

// Little-endian; the short form leaves out the third number.
inline void push_file_id_16(uint8_t *buffer, const file_id &id) {
    put_le64(buffer, id.devid);
    put_le64(buffer + 8, id.inode);
}
inline void push_file_id_24(uint8_t *buffer, const file_id &id) {
    push_file_id_16(buffer, id);
    put_le64(buffer + 16, id.extid);
}
inline file_id pull_file_id_24(const uint8_t *buffer) {
    return {get_le64(buffer), get_le64(buffer + 8), get_le64(buffer + 16)};
}

std::string file_id_string_tos(const file_id &id); // "1:2:0", hexadecimal
