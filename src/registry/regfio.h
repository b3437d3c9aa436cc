#pragma once
// Registry hive files (REGF): a header of 4096 bytes, then blocks ("hbin") of cells. A key is an
// "nk" cell with a list ("lf") of its subkeys, a list of its values ("vk") and a security record
// ("sk"), which keys with the same descriptor share. Offsets of cells count from the first block.
//
// The file is held in memory as one image; what is written reaches the disk when it is closed.
#include "base/system.h"
#include "ndr/security.h"
#include "registry/reg_objects.h"

#include <deque>
#include <list>
#include <map>
#include <optional>

inline constexpr uint32_t REGF_OFFSET_NONE = 0xFFFFFFFF;

struct REGF_HBIN {
    uint32_t size = 0;
    uint32_t free_off = 0; // behind the size field of the free cell at the end; 0: full
    uint32_t free_size = 0;
};

struct REGF_SK_REC {
    uint32_t offset;
    security_descriptor sec_desc;
    DATA_BLOB written; // its bytes, when it was written here
};

struct REGF_HASH_REC {
    uint32_t nk_off;
    std::string fullname; // known while writing
};

struct REGF_FILE {
    unique_fd fd;
    int open_flags = 0;
    DATA_BLOB image;
    std::map<uint32_t, REGF_HBIN> blocks; // by the offset of their first byte
    std::list<uint32_t> recent_blocks;    // the last used first
    std::vector<uint32_t> cells;          // of a file that was read: where they begin
    std::deque<REGF_SK_REC> sec_descs;    // records never move
};

// A key of the file, for as long as the file is open.
struct REGF_NK_REC {
    uint32_t offset = REGF_OFFSET_NONE;
    uint16_t key_type = 0;
    std::string keyname;
    regval_ctr values;
    const security_descriptor *sec_desc = nullptr;
    uint32_t num_subkeys = 0, subkeys_off = REGF_OFFSET_NONE;
    std::vector<REGF_HASH_REC> hashes; // the subkeys by name; while writing those written so far
    uint32_t subkey_index = 0;         // the next one for regfio_fetch_subkey
};

// The flags are those of open(); O_CREAT and O_TRUNC begin a new hive. On failure errno is set.
bool regfio_open(REGF_FILE &file, const std::string &path, int flags, mode_t mode);
int regfio_close(REGF_FILE &file); // 0, or -1 and errno: the file is not complete

// The root, once the whole tree has been checked: none means that the file is damaged.
std::optional<REGF_NK_REC> regfio_rootkey(REGF_FILE &file);
std::optional<REGF_NK_REC> regfio_fetch_subkey(REGF_FILE &file, REGF_NK_REC &key);

// Parents come before their children, and announce them. The root has no parent.
std::optional<REGF_NK_REC> regfio_write_key(REGF_FILE &file, const std::string &name,
                                            const regval_ctr &values, const regsubkey_ctr &subkeys,
                                            const security_descriptor *sec_desc,
                                            REGF_NK_REC *parent);
