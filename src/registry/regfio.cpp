#include "registry/regfio.h"

#include "base/bounds.h"
#include "base/bytes.h"
#include "base/time.h"
#include "base/util_file.h"
#include "registry/log.h"
#include "security/secdesc.h"
#include "text/util_str.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <unordered_set>

namespace {

constexpr uint32_t REGF_BLOCKSIZE = 4096; // of the header, and what blocks are multiples of
constexpr uint32_t HBIN_HEADER = 0x20;
constexpr uint32_t INLINE_DATA = 0x80000000; // in a size: the data stand in place of their offset
constexpr uint16_t NK_TYPE_ROOT = 0x2C, NK_TYPE_KEY = 0x20;
constexpr int MAX_DEPTH = 512;

constexpr uint32_t round_up8(uint32_t size) { return (size + 7) & ~7u; }

uint32_t regf_block_checksum(const DATA_BLOB &image) {
    uint32_t checksum = 0;
    for (int i = 0; i < 127; i++)
        checksum ^= get_le32(&image[4 * i]);
    return checksum;
}

NTTIME now() { return unix_to_nt_time(time(nullptr)); }

bool has_header(std::span<const uint8_t> cell, const char *header) {
    return memcmp(&cell[4], header, 2) == 0;
}

uint8_t *cell_bytes(REGF_FILE &file, uint32_t offset) {
    return &file.image[REGF_BLOCKSIZE + size_t(offset)];
}

// ---- Blocks of a file that was read

// A cell with its size field, if it begins where one does.
std::span<const uint8_t> find_cell(const REGF_FILE &file, uint32_t offset) {
    if (!std::binary_search(file.cells.begin(), file.cells.end(), offset))
        return {};
    const uint8_t *cell = &file.image[REGF_BLOCKSIZE + size_t(offset)];
    const int32_t size = int32_t(get_le32(cell)); // negative while the cell is in use
    return {cell, size_t(size < 0 ? -size : size)};
}

// Goes through the cells of a block, which fill it without a gap.
bool read_cells(REGF_FILE &file, uint32_t offset, REGF_HBIN &block) {
    for (uint32_t inside = HBIN_HEADER; inside < block.size;) {
        const uint8_t *cell = &file.image[REGF_BLOCKSIZE + size_t(offset) + inside];
        const uint32_t left = block.size - inside;
        const int64_t stored = left < 8 ? 0 : int32_t(get_le32(cell));
        const int64_t size = stored < 0 ? -stored : stored;
        if (size < 8 || size % 8 != 0 || size > left) {
            REG_LOG(0, "read_block: bad cell at offset 0x%x\n", offset + inside);
            return false;
        }
        if (stored == left && get_le32(cell + 4) == REGF_OFFSET_NONE) {
            block.free_off = inside + 4;
            block.free_size = left;
        }
        file.cells.push_back(offset + inside);
        inside += uint32_t(size);
    }
    REG_LOG(10, "read_hbin_block: free space offset == 0x%x\n", block.free_off);
    return true;
}

// What follows the last good block is not looked at: a cell that lies there will be missed.
bool read_hbin_blocks(REGF_FILE &file) {
    for (size_t place = REGF_BLOCKSIZE; place + REGF_BLOCKSIZE <= file.image.size();) {
        const uint8_t *header = &file.image[place];
        const uint32_t offset = uint32_t(place - REGF_BLOCKSIZE), size = get_le32(header + 8);
        if (memcmp(header, "hbin", 4) != 0 || get_le32(header + 4) != offset || size == 0 ||
            size % REGF_BLOCKSIZE != 0 || size > file.image.size() - place) {
            REG_LOG(0, "read_block: invalid block header!\n");
            return true;
        }
        REG_LOG(10, "read_block: block_size == 0x%x\n", size);
        file.recent_blocks.push_back(offset);
        if (!read_cells(file, offset, file.blocks[offset] = {size, 0, 0}))
            return false;
        place += size;
    }
    return true;
}

// ---- Reading keys

class key_reader {
  public:
    // With `claimed`, each cell is good for one place only, security records excepted. A tree that
    // was read so can neither lead back into itself nor be larger than its file.
    key_reader(REGF_FILE &file, std::unordered_set<uint32_t> *claimed = nullptr)
        : file(file), claimed(claimed) {}

    bool read(uint32_t offset, REGF_NK_REC &key) {
        const auto nk = cell(offset, 80, "nk", "hbin_prs_key", "offset");
        if (nk.empty())
            return false;
        const uint16_t name_length = get_le16(&nk[76]);
        if (trans_oob(uint32_t(nk.size()), 80, name_length))
            return false;
        log_reused(nk, 80 + name_length);
        key = {};
        key.offset = offset;
        key.key_type = get_le16(&nk[6]);
        key.keyname.assign(&nk[80], &nk[80] + name_length);
        return read_values(get_le32(&nk[40]), get_le32(&nk[44]), key.values) &&
               read_subkeys(get_le32(&nk[24]), get_le32(&nk[32]), key) &&
               read_security(get_le32(&nk[48]), key.sec_desc);
    }

    bool check_tree(uint32_t offset, REGF_NK_REC &key, int depth) {
        if (depth > MAX_DEPTH || !read(offset, key))
            return false;
        REGF_NK_REC subkey;
        return std::all_of(key.hashes.begin(), key.hashes.end(), [&](const REGF_HASH_REC &hash) {
            return check_tree(hash.nk_off, subkey, depth + 1);
        });
    }

  private:
    static void log_reused(std::span<const uint8_t> cell, size_t record) {
        if (round_up8(uint32_t(record)) < cell.size())
            REG_LOG(10, "Encountered reused record (0x%x < 0x%x)\n", round_up8(uint32_t(record)),
                    unsigned(cell.size()));
    }

    std::span<const uint8_t> cell(uint32_t offset, size_t least, const char *header,
                                  const char *reader, const char *what) {
        auto found = find_cell(file, offset);
        if (found.size() < least || (header && !has_header(found, header)) ||
            (claimed && !claimed->insert(offset).second)) {
            REG_LOG(0, "%s: Failed to find HBIN block containing %s [0x%x]\n", reader, what,
                    offset);
            return {};
        }
        return found;
    }

    bool read_subkeys(uint32_t count, uint32_t offset, REGF_NK_REC &key) {
        if (count == 0 || offset == REGF_OFFSET_NONE)
            return count == 0;
        const auto lf = cell(offset, 8, "lf", "hbin_prs_key", "subkey_offset");
        if (lf.empty() || get_le16(&lf[6]) != count || count > (lf.size() - 8) / 8)
            return false;
        log_reused(lf, 8 + 8 * size_t(count));
        key.num_subkeys = count;
        key.subkeys_off = offset;
        for (uint32_t i = 0; i < count; i++)
            key.hashes.push_back({get_le32(&lf[8 + 8 * i]), {}});
        return true;
    }

    bool read_values(uint32_t count, uint32_t offset, regval_ctr &values) {
        if (count == 0 || offset == REGF_OFFSET_NONE)
            return count == 0;
        const auto list = cell(offset, 8, nullptr, "hbin_prs_key", "value_list_offset");
        if (list.empty() || count > (list.size() - 4) / 4)
            return false;
        for (uint32_t i = 0; i < count; i++)
            if (!read_value(get_le32(&list[4 + 4 * i]), values))
                return false;
        return true;
    }

    bool read_value(uint32_t offset, regval_ctr &values) {
        const auto vk = cell(offset, 24, "vk", "hbin_prs_vk_records", "offset");
        if (vk.empty())
            return false;
        const uint16_t name_length = get_le16(&vk[20]) & 1 ? get_le16(&vk[6]) : 0;
        const uint32_t size = get_le32(&vk[8]) & ~INLINE_DATA;
        std::span<const uint8_t> data;
        if (trans_oob(uint32_t(vk.size()), 24, name_length))
            return false;
        if (round_up8(24 + name_length) != vk.size())
            REG_LOG(10, "prs_vk_rec: data_size check failed (0x%x < 0x%x)\n", unsigned(vk.size()),
                    round_up8(24 + name_length));
        if (get_le32(&vk[8]) & INLINE_DATA) {
            if (size > 4)
                return false;
            data = vk.subspan(12, size);
        } else if (size > 0) {
            const auto found = cell(get_le32(&vk[12]), 8, nullptr, "hbin_prs_vk_records", "offset");
            if (found.empty() || size > found.size() - 4)
                return false;
            data = found.subspan(4, size);
        }
        const std::string_view name(reinterpret_cast<const char *>(&vk[24]), name_length);
        values.values.push_back(regval_compose(name, get_le32(&vk[16]), data));
        return true;
    }

    bool read_security(uint32_t offset, const security_descriptor *&sec_desc) {
        if (offset == REGF_OFFSET_NONE)
            return true;
        for (const REGF_SK_REC &known : file.sec_descs)
            if (known.offset == offset) {
                sec_desc = &known.sec_desc;
                return true;
            }
        const auto sk = cell(offset, 24, "sk", "hbin_prs_key", "sk_offset");
        security_descriptor found;
        if (sk.empty() || !NT_STATUS_IS_OK(unmarshall_sec_desc(sk.subspan(24), found)))
            return false;
        log_reused(sk, 20 + size_t(get_le32(&sk[20])));
        sec_desc =
            &file.sec_descs.emplace_front(REGF_SK_REC{offset, std::move(found), {}}).sec_desc;
        return true;
    }

    REGF_FILE &file;
    std::unordered_set<uint32_t> *claimed;
};

// ---- Writing

void write_free_space(REGF_FILE &file, uint32_t offset, const REGF_HBIN &block) {
    uint8_t *free_cell = cell_bytes(file, offset + block.free_off - 4);
    put_le32(free_cell, block.free_size);
    put_le32(free_cell + 4, REGF_OFFSET_NONE);
}

std::list<uint32_t>::iterator append_block(REGF_FILE &file, uint32_t cell_size) {
    const uint32_t size = ((cell_size + 36) / REGF_BLOCKSIZE + 1) * REGF_BLOCKSIZE;
    const size_t place = file.image.size();
    if (place + size > REGF_OFFSET_NONE)
        return file.recent_blocks.end();
    const uint32_t offset = uint32_t(place - REGF_BLOCKSIZE);
    file.image.resize(place + size);
    uint8_t *header = &file.image[place];
    memcpy(header, "hbin", 4);
    put_le32(header + 4, offset);
    put_le32(header + 8, size);
    put_le32(header + 28, size);
    put_le32(&file.image[40], uint32_t(place)); // "last_block"
    file.blocks[offset] = {size, HBIN_HEADER + 4, size - HBIN_HEADER};
    return file.recent_blocks.insert(file.recent_blocks.begin(), offset);
}

// A cell of zeros in the block used last that has room for it, or in a new one. Gives its offset,
// or none when the file would become too large.
uint32_t regf_hbin_allocate(REGF_FILE &file, uint32_t size) {
    auto &recent = file.recent_blocks;
    auto chosen = std::find_if(recent.begin(), recent.end(), [&](uint32_t offset) {
        const REGF_HBIN &block = file.blocks[offset];
        return block.free_off != 0 && block.size - block.free_off >= size;
    });
    if (chosen == recent.end() && (chosen = append_block(file, size)) == recent.end())
        return REGF_OFFSET_NONE;
    recent.splice(recent.begin(), recent, chosen);

    REGF_HBIN &block = file.blocks[*chosen];
    const uint32_t cell = *chosen + block.free_off - 4;
    std::fill_n(cell_bytes(file, cell), size, 0);
    put_le32(cell_bytes(file, cell), -size);
    block.free_size -= size;
    block.free_off += size;
    if (block.free_off >= block.size)
        block.free_off = 0;
    else
        write_free_space(file, *chosen, block);
    return cell;
}

// The record of the descriptor, shared with every key that has the same. Two that are equal may
// still differ in the object parts of their entries, so the bytes decide.
uint32_t store_security(REGF_FILE &file, const security_descriptor &sec_desc,
                        const security_descriptor *&stored) {
    auto &all = file.sec_descs;
    DATA_BLOB data;
    if (!NT_STATUS_IS_OK(marshall_sec_desc(sec_desc, data)))
        return REGF_OFFSET_NONE;
    auto found = std::ranges::find(all, data, &REGF_SK_REC::written);
    uint32_t offset;
    if (found != all.end()) {
        offset = found->offset;
        stored = &found->sec_desc;
    } else {
        offset = regf_hbin_allocate(file, round_up8(uint32_t(data.size()) + 24));
        if (offset == REGF_OFFSET_NONE)
            return offset;
        // All records form a ring.
        const uint32_t first = all.empty() ? offset : all.front().offset;
        const uint32_t last = all.empty() ? offset : all.back().offset;
        uint8_t *sk = cell_bytes(file, offset);
        memcpy(sk + 4, "sk", 2);
        put_le16(sk + 6, 0xFFFF);
        put_le32(sk + 20, uint32_t(data.size()) + 4);
        std::copy(data.begin(), data.end(), sk + 24);
        put_le32(sk + 8, last);
        put_le32(sk + 12, first);
        put_le32(cell_bytes(file, last) + 12, offset);
        put_le32(cell_bytes(file, first) + 8, offset);
        stored = &all.emplace_back(REGF_SK_REC{offset, sec_desc, std::move(data)}).sec_desc;
    }
    uint8_t *ref_count = cell_bytes(file, offset) + 16;
    put_le32(ref_count, get_le32(ref_count) + 1);
    return offset;
}

// The list of the parent stays sorted by name.
bool add_to_parent(REGF_FILE &file, REGF_NK_REC &parent, uint32_t offset, const std::string &name) {
    auto &hashes = parent.hashes;
    if (hashes.size() >= parent.num_subkeys)
        return false;
    auto place = std::upper_bound(
        hashes.begin(), hashes.end(), name,
        [](const std::string &a, const REGF_HASH_REC &b) { return StrCaseCmp(a, b.fullname) < 0; });
    place = hashes.insert(place, {offset, name});
    uint8_t *hash = cell_bytes(file, parent.subkeys_off) + 8 + 8 * (place - hashes.begin());
    for (; place != hashes.end(); ++place, hash += 8) {
        put_le32(hash, place->nk_off);
        strncpy(reinterpret_cast<char *>(hash + 4), place->fullname.c_str(), 4);
    }
    return true;
}

uint32_t store_value(REGF_FILE &file, const regval_blob &value) {
    const uint32_t size = regval_size(value);
    uint8_t data_field[4] = {};
    if (size > 4) {
        const uint32_t data = regf_hbin_allocate(file, ((size + 4) & ~7u) + 8);
        if (data == REGF_OFFSET_NONE)
            return data;
        std::copy(value.data_p.begin(), value.data_p.end(), cell_bytes(file, data) + 4);
        put_le32(data_field, data);
    } else {
        std::copy(value.data_p.begin(), value.data_p.end(), data_field);
    }

    const std::string &name = value.valuename;
    const uint32_t offset = regf_hbin_allocate(file, round_up8(24 + uint32_t(name.size())));
    if (offset == REGF_OFFSET_NONE)
        return offset;
    uint8_t *vk = cell_bytes(file, offset);
    memcpy(vk + 4, "vk", 2);
    put_le16(vk + 6, uint16_t(name.size()));
    put_le32(vk + 8, size > 4 ? size : size | INLINE_DATA);
    std::copy_n(data_field, 4, vk + 12);
    put_le32(vk + 16, value.type);
    put_le16(vk + 20, 1); // a name follows
    std::copy(name.begin(), name.end(), vk + 24);
    return offset;
}

// The list of the values with all of them; none when the file would become too large.
std::optional<uint32_t> store_values(REGF_FILE &file, const regval_ctr &values) {
    const uint32_t count = regval_ctr_numvals(values);
    if (count == 0)
        return REGF_OFFSET_NONE;
    const uint32_t list = regf_hbin_allocate(file, ((4 * count) & ~7u) + 8);
    if (list == REGF_OFFSET_NONE)
        return std::nullopt;
    for (uint32_t i = 0; i < count; i++) {
        const uint32_t value = store_value(file, values.values[i]);
        if (value == REGF_OFFSET_NONE)
            return std::nullopt;
        put_le32(cell_bytes(file, list) + 4 + 4 * i, value);
    }
    return list;
}

// An empty list with room for the subkeys that are to follow.
std::optional<uint32_t> make_subkey_list(REGF_FILE &file, uint32_t count) {
    if (count == 0)
        return REGF_OFFSET_NONE;
    if (count > UINT16_MAX) // more than a list can count
        return std::nullopt;
    const uint32_t list = regf_hbin_allocate(file, round_up8(12 * count + 8));
    if (list == REGF_OFFSET_NONE)
        return std::nullopt;
    uint8_t *lf = cell_bytes(file, list);
    memcpy(lf + 4, "lf", 2);
    put_le16(lf + 6, uint16_t(count));
    return list;
}

void init_regf_block(REGF_FILE &file) {
    file.image.assign(REGF_BLOCKSIZE, 0);
    memcpy(file.image.data(), "regf", 4);
    static constexpr struct {
        int offset;
        uint32_t value;
    } fields[] = {
        {4, 2}, {8, 2}, {20, 1}, {24, 3}, {32, 1}, {36, HBIN_HEADER}, {40, REGF_BLOCKSIZE},
        {44, 1}};
    for (const auto &field : fields)
        put_le32(&file.image[field.offset], field.value);
}

bool read_regf_file(REGF_FILE &file) {
    const auto contents = fd_load(file.fd.get());
    if (!contents)
        return false;
    errno = EINVAL;
    file.image.assign(contents->begin(), contents->end());
    if (file.image.size() < REGF_BLOCKSIZE || file.image.size() > REGF_OFFSET_NONE) {
        REG_LOG(0, "read_block: not a vald registry file ?\n");
        return false;
    }
    if (get_le32(&file.image[508]) != regf_block_checksum(file.image)) {
        REG_LOG(0, "read_regf_block: invalid checksum\n");
        return false;
    }
    if (!read_hbin_blocks(file))
        file.cells.clear(); // no root will be found
    return true;
}

bool writable(const REGF_FILE &file) { return (file.open_flags & O_ACCMODE) != O_RDONLY; }

} // namespace

bool regfio_open(REGF_FILE &file, const std::string &path, int flags, mode_t mode) {
    file = {};
    file.open_flags = flags;
    file.fd = unique_fd(open(path.c_str(), flags | O_CLOEXEC, mode));
    if (!file.fd) {
        REG_LOG(0, "regfio_open: failure to open %s (%s)\n", path.c_str(), strerror(errno));
        return false;
    }
    if (flags & (O_CREAT | O_TRUNC)) {
        init_regf_block(file);
        return true;
    }
    if (read_regf_file(file))
        return true;
    REG_LOG(0, "regfio_open: Failed to read initial REGF block\n");
    file.fd.reset();
    return false;
}

int regfio_close(REGF_FILE &file) {
    if (!file.fd)
        return 0;
    bool ok = true;
    if (writable(file)) {
        push_nttime(file.image.data(), 12, now());
        put_le32(&file.image[508], regf_block_checksum(file.image));
        ok = lseek(file.fd.get(), 0, SEEK_SET) == 0 &&
             write_all(file.fd.get(), file.image.data(), file.image.size()) &&
             ftruncate(file.fd.get(), off_t(file.image.size())) == 0;
        if (!ok)
            REG_LOG(0, "write_block: write() failed! (%s)\n", strerror(errno));
    }
    const int why = errno;
    const int result = close(file.fd.release());
    file = {};
    if (!ok)
        errno = why;
    return ok ? result : -1;
}

std::optional<REGF_NK_REC> regfio_rootkey(REGF_FILE &file) {
    for (const auto &[offset, block] : file.blocks) {
        // The first key of the block, if it has one, is the root or there is none in this block.
        auto cell = std::lower_bound(file.cells.begin(), file.cells.end(), offset);
        while (cell != file.cells.end() && *cell - offset < block.size &&
               !has_header(find_cell(file, *cell), "nk"))
            ++cell;
        if (cell == file.cells.end() || *cell - offset >= block.size ||
            get_le16(cell_bytes(file, *cell) + 6) != NK_TYPE_ROOT)
            continue;
        std::unordered_set<uint32_t> claimed;
        REGF_NK_REC root;
        if (key_reader(file, &claimed).check_tree(*cell, root, 1))
            return root;
        return std::nullopt;
    }
    REG_LOG(0, "regfio_rootkey: corrupt registry file ?  No root key record located\n");
    return std::nullopt;
}

std::optional<REGF_NK_REC> regfio_fetch_subkey(REGF_FILE &file, REGF_NK_REC &key) {
    REGF_NK_REC subkey;
    if (key.subkey_index >= key.hashes.size() ||
        !key_reader(file).read(key.hashes[key.subkey_index].nk_off, subkey))
        return std::nullopt;
    key.subkey_index++;
    return subkey;
}

std::optional<REGF_NK_REC> regfio_write_key(REGF_FILE &file, const std::string &name,
                                            const regval_ctr &values, const regsubkey_ctr &subkeys,
                                            const security_descriptor *sec_desc,
                                            REGF_NK_REC *parent) {
    REGF_NK_REC key;
    key.key_type = parent ? NK_TYPE_KEY : NK_TYPE_ROOT;
    key.keyname = name;
    key.values = values;
    key.offset = regf_hbin_allocate(file, round_up8(80 + uint32_t(name.size())));
    if (key.offset == REGF_OFFSET_NONE ||
        (parent && !add_to_parent(file, *parent, key.offset, name)))
        return std::nullopt;

    uint32_t sk_off = REGF_OFFSET_NONE;
    if (sec_desc) {
        sk_off = store_security(file, *sec_desc, key.sec_desc);
        if (sk_off == REGF_OFFSET_NONE)
            return std::nullopt;
    }

    key.num_subkeys = uint32_t(regsubkey_ctr_numkeys(subkeys));
    const auto subkeys_off = make_subkey_list(file, key.num_subkeys);
    if (!subkeys_off)
        return std::nullopt;
    key.subkeys_off = *subkeys_off;
    const auto values_off = store_values(file, values);
    if (!values_off)
        return std::nullopt;

    size_t max_subkeyname = 0, max_valuename = 0, max_value = 0;
    for (const std::string &subkey : subkeys.subkeys)
        max_subkeyname = std::max(max_subkeyname, subkey.size());
    for (const regval_blob &value : values.values) {
        max_valuename = std::max(max_valuename, value.valuename.size());
        max_value = std::max(max_value, value.data_p.size());
    }

    uint8_t *nk = cell_bytes(file, key.offset);
    memcpy(nk + 4, "nk", 2);
    put_le16(nk + 6, key.key_type);
    push_nttime(nk, 8, now());
    const struct {
        int offset;
        size_t value;
    } fields[] = {{20, parent ? parent->offset : REGF_OFFSET_NONE},
                  {24, key.num_subkeys},
                  {32, key.subkeys_off},
                  {36, REGF_OFFSET_NONE},
                  {40, values.values.size()},
                  {44, *values_off},
                  {48, sk_off},
                  {52, REGF_OFFSET_NONE}, // no class name
                  {56, 2 * max_subkeyname},
                  {64, 2 * max_valuename},
                  {68, max_value}};
    for (const auto &field : fields)
        put_le32(nk + field.offset, uint32_t(field.value));
    put_le16(nk + 76, uint16_t(name.size()));
    std::copy(name.begin(), name.end(), nk + 80);
    return key;
}
