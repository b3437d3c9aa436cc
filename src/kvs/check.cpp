// Is a file consistent? Every offset is drawn into a small bitmap of the list it belongs to, once
// where a list points to it and once where the record lies: what is right cancels out.
#include "kvs/engine.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

using namespace kvs_format;

using fingerprint = std::array<uint8_t, 32>;

// Flips 8 bits that depend on the offset.
static void record_offset(fingerprint &bits, uint32_t offset) {
    uint32_t h1 = offset, h2 = 0;
    for (int i = 0; i < 4; i++) {
        const uint32_t v = 0xdeadbeef + h1;
        uint32_t a = v + offset, b = v, c = v + h2;
        c ^= b, c -= std::rotl(b, 14);
        a ^= c, a -= std::rotl(c, 11);
        b ^= a, b -= std::rotl(a, 25);
        c ^= b, c -= std::rotl(b, 16);
        a ^= c, a -= std::rotl(c, 4);
        b ^= a, b -= std::rotl(a, 14);
        c ^= b, c -= std::rotl(b, 24);
        h1 = c, h2 = b;
        for (uint32_t bit : {h1 % 256, h2 % 256})
            bits[bit / 8] ^= 1 << bit % 8;
        h2++;
    }
}

static void check_header(kvs_context &kvs) {
    kvs_storage &data = kvs.data();
    header head;
    data.read(0, &head, sizeof(head));
    const uint32_t area = data.ordered(head.recovery_start);
    if (strncmp(head.magic, magic_text, sizeof(head.magic)) != 0 ||
        data.ordered(head.version) != version || head.spinlock != 0 || head.hash_size == 0 ||
        data.ordered(head.hash_size) != kvs.hash_size || (area != 0 && area < kvs.data_start()))
        kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_ERROR, "Header is corrupt\n");
    if (data.size() < kvs.data_start())
        kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_ERROR, "File too short for hashes\n");
}

static void check_record(kvs_context &kvs, uint32_t off, const record &rec) {
    kvs_storage &data = kvs.data();
    auto complain = [&](const char *what, uint32_t value) {
        kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_ERROR, "Record offset %d %s %d\n", int(off),
                        what, int(value));
    };
    if (rec.next != 0 && rec.next < kvs.data_start())
        complain("too small next", rec.next);
    if (rec.next + sizeof(rec) > UINT32_MAX)
        complain("too large next", rec.next);
    if (rec.next % 4 != 0)
        complain("misaligned next", rec.next);
    if (rec.next != 0)
        kvs_check_space(kvs, rec.next, {});
    if (rec.rec_len % 4 != 0)
        complain("misaligned length", rec.rec_len);
    if (rec.rec_len < 4)
        complain("too short length", rec.rec_len);
    kvs_check_space(kvs, off, rec);
    if (data.word(uint64_t(off) + sizeof(rec) + rec.rec_len - 4) != sizeof(rec) + rec.rec_len)
        kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_ERROR, "Record offset %d invalid tailer\n",
                        int(off));
}

static void check_contents(kvs_context &kvs, uint32_t off, const record &rec,
                           const kvs_parser &check) {
    if (rec.rec_len < uint64_t(rec.key_len) + rec.data_len + 4)
        kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_ERROR,
                        "Record offset %d too short for contents\n", int(off));
    const size_t len = size_t(rec.key_len) + rec.data_len;
    kvs_parse_data(kvs.data(), off + sizeof(rec), len, [&](const uint8_t *bytes) {
        const KVS_DATA key(bytes, rec.key_len), value(bytes + rec.key_len, rec.data_len);
        if (kvs.hash(key) != rec.full_hash)
            kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_ERROR,
                            "Record offset %d has incorrect hash\n", int(off));
        if (check && rec.magic != dead_magic && check(key, value) == -1)
            throw kvs_failure();
    });
}

static void check_all(kvs_context &kvs, const kvs_parser &check) {
    kvs_storage &data = kvs.data();
    data.refresh();
    check_header(kvs);

    std::vector<fingerprint> lists(kvs.hash_size + 1); // the free list, then the chains
    for (uint32_t i = 0; i <= kvs.hash_size; i++)
        if (uint32_t head = data.word(freelist_word + 4 * i))
            record_offset(lists[i], head);

    const uint32_t area = data.word(recovery_word);
    bool area_found = false;
    record rec;
    for (uint64_t off = kvs.data_start(); off < data.size(); off += sizeof(rec) + rec.rec_len) {
        rec = data.record(off);
        fingerprint *list = nullptr;
        switch (rec.magic) {
        case free_magic:
            check_record(kvs, off, rec);
            list = &lists[0];
            break;
        case used_magic:
        case dead_magic:
            check_record(kvs, off, rec);
            check_contents(kvs, off, rec, check);
            list = &lists[kvs.chain_of(rec.full_hash) + 1];
            break;
        case recovery_magic:
        case recovery_invalid_magic:
            if (off != area)
                kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_ERROR,
                                "Unexpected recovery record at offset %d\n", int(off));
            area_found = true;
            continue;
        default:
            kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_ERROR, "Bad magic 0x%x at offset %d\n",
                            rec.magic, int(off));
        }
        record_offset(*list, off);
        if (rec.next != 0)
            record_offset(*list, rec.next);
    }
    if (std::any_of(lists.begin(), lists.end(),
                    [](const fingerprint &bits) { return bits != fingerprint{}; }))
        kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_ERROR, "Hashes do not match records\n");
    if (area != 0 && !area_found)
        kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_ERROR, "Expected a recovery area, got none\n");
}

int kvs_check(kvs_context *kvs, const kvs_parser &check) {
    if (kvs_lockall(kvs) != 0)
        return -1;
    const int result = kvs_result([&] { check_all(*kvs, check); });
    return kvs_unlockall(kvs) == 0 ? result : -1;
}
