// Free space: a list of free records, best fit with an early end, growth in large steps.
#include "kvs/engine.h"

#include <algorithm>
#include <cerrno>

using namespace kvs_format;

// A place for less than this is not worth splitting off.
static constexpr uint32_t smallest_rest = sizeof(record) + 4 + 8;

static record kvs_rec_free_read(kvs_context &kvs, uint32_t off) {
    kvs_storage &data = kvs.data();
    record rec = data.record(off);
    if (rec.magic == used_magic) { // a process died while it freed the record
        kvs.report.log(KVS_DEBUG_WARNING,
                       "kvs_rec_free_read non-free magic 0x%x at offset=%d - fixing\n", rec.magic,
                       int(off));
        rec.magic = free_magic;
        data.set_record(off, rec);
    }
    if (rec.magic != free_magic)
        kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_WARNING,
                        "kvs_rec_free_read bad magic 0x%x at offset=%d\n", rec.magic, int(off));
    kvs_check_space(kvs, off, rec);
    return rec;
}

static void set_tailer(kvs_context &kvs, uint32_t off, const record &rec) {
    kvs.data().set_word(off + sizeof(rec) + rec.rec_len - 4, sizeof(rec) + rec.rec_len);
}

void kvs_push_free(kvs_context &kvs, uint32_t off, record rec) {
    kvs_storage &data = kvs.data();
    try {
        set_tailer(kvs, off, rec);
        rec.magic = free_magic;
        rec.next = data.word(freelist_word);
        data.set_record(off, rec);
        data.set_word(freelist_word, off);
    } catch (const kvs_failure &) {
        kvs.report.log(KVS_DEBUG_FATAL, "kvs_free record write failed at offset=%d\n", int(off));
        throw;
    }
}

// Where the left neighbour starts, if it is free: its last word holds its size.
static uint32_t free_left_of(kvs_context &kvs, uint32_t off) {
    kvs_storage &data = kvs.data();
    if (off < kvs.data_start() + 4)
        return 0;
    const uint32_t size = data.word(off - 4);
    if (size == 0 || size == pad_word || size > off || off - size < kvs.data_start())
        return 0;
    const record left = data.record(off - size);
    return left.magic == free_magic && left.rec_len == size - sizeof(left) ? off - size : 0;
}

void kvs_free(kvs_context &kvs, uint32_t off, record rec) {
    kvs_chain_guard list(kvs, -1, F_WRLCK);
    kvs_storage &data = kvs.data();
    const uint32_t left_off = free_left_of(kvs, off);
    if (left_off == 0) {
        kvs_push_free(kvs, off, rec);
        return;
    }
    try {
        record left = data.record(left_off);
        left.rec_len += sizeof(rec) + rec.rec_len;
        data.set_record(left_off, left);
        set_tailer(kvs, left_off, left);
    } catch (const kvs_failure &) {
        kvs.report.log(KVS_DEBUG_FATAL, "kvs_free: update_left failed at %u\n", left_off);
        throw;
    }
}

static void kvs_expand(kvs_context &kvs, uint64_t size) {
    kvs_chain_guard list(kvs, -1, F_WRLCK);
    kvs_storage &data = kvs.data();
    data.refresh();
    const uint64_t old = data.size();
    auto pages = [&](uint64_t bytes) {
        return (bytes + kvs.page_size - 1) / kvs.page_size * kvs.page_size;
    };
    // Room for many more such records and at least a quarter of what there is; when that is not to
    // be had, for this one.
    const uint64_t wanted = pages(std::max(old + 100 * size, uint64_t(double(old) * 1.25)));
    const uint64_t least = pages(old + size);
    if (least > largest_file) {
        errno = ENOSPC;
        kvs.report.fail(KVS_ERR_IO);
    }
    bool grown = false;
    if (wanted <= largest_file) {
        const bool broken = kvs.report.broken;
        try {
            data.grow(wanted);
            grown = true;
        } catch (const kvs_failure &) {
            kvs.report.broken = broken; // nothing has changed
        }
    }
    if (!grown)
        data.grow(least);
    // Without a look to the left: a free record there may be one that no list knows, and what is
    // merged into it is lost.
    record rec{};
    rec.rec_len = data.size() - old - sizeof(rec);
    kvs_push_free(kvs, old, rec);
}

uint32_t kvs_allocate(kvs_context &kvs, uint64_t len, record &rec) {
    kvs_chain_guard list(kvs, -1, F_WRLCK);
    kvs_storage &data = kvs.data();
    const uint64_t exact = (uint64_t(double(len) * 1.25) + 4 + 3) & ~uint64_t{3};
    if (exact > largest_file) {
        errno = ENOSPC;
        kvs.report.fail(KVS_ERR_IO);
    }
    const uint32_t length = exact;

    for (;;) {
        kvs_place best;
        uint32_t link = freelist_word;
        uint32_t off = data.word(link);
        float enough = 1.0f; // the longer the search, the more waste is accepted
        for (uint64_t steps = 0; off != 0; steps++) {
            kvs_check_steps(kvs, steps, off);
            record free = kvs_rec_free_read(kvs, off);
            if (free.rec_len >= length && (!best || free.rec_len < best.rec.rec_len))
                best = {off, link, free};
            if (best && best.rec.rec_len < length * enough)
                break;
            enough *= 1.05f;
            link = off; // `next` is the first word of a record
            off = free.next;
        }
        if (!best) {
            kvs_expand(kvs, length + sizeof(record));
            continue;
        }
        if (best.rec.rec_len < length + smallest_rest) {
            data.set_word(best.link, best.rec.next);
            rec = best.rec;
            rec.magic = used_magic;
            data.set_record(best.off, rec);
            return best.off;
        }
        // The new record is complete before the free one gives its space up: a process that is
        // killed in between leaves no gap.
        best.rec.rec_len -= length + sizeof(record);
        const uint32_t carved = best.off + sizeof(record) + best.rec.rec_len;
        rec = {};
        rec.rec_len = length;
        rec.magic = used_magic;
        data.set_record(carved, rec);
        set_tailer(kvs, carved, rec);
        set_tailer(kvs, best.off, best.rec);
        data.set_record(best.off, best.rec);
        return carved;
    }
}

int kvs_freelist_size(kvs_context *kvs) {
    int count = 0;
    int result = kvs_result([&] {
        kvs_chain_guard list(*kvs, -1, F_RDLCK);
        for (uint32_t off = kvs->data().word(freelist_word); off; off = kvs->data().word(off))
            kvs_check_steps(*kvs, ++count, off);
    });
    return result == 0 ? count : -1;
}
