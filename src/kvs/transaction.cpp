// Transactions: changes wait in copies of whole pages, and the file stays as it is until commit.
//
// A commit must be in the file whole or not at all, whatever is killed and whenever the power
// fails. It first saves what it will overwrite in the recovery area, a record of the file that
// only the word recovery_start points to. While that area has its magic, the file is "armed":
// whoever finds it so and gets a lock that a live commit would deny writes the old bytes back.
//
// Every flush below is needed, in this order. The kernel forgets the pages of a failed flush, so a
// flush is never repeated: what may be lost is written again first.
#include "kvs/engine.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

using namespace kvs_format;

static constexpr uint32_t magic_at = offsetof(record, magic);
static constexpr uint32_t data_len_at = offsetof(record, data_len);

namespace {

// The recovery area; none when `off` is 0.
struct recovery_area {
    uint32_t off = 0;
    record rec{};
    uint32_t old_size() const { return rec.key_len; } // of the file, before the commit
    uint64_t end() const { return off ? off + sizeof(rec) + uint64_t(rec.rec_len) : 0; }
    explicit operator bool() const { return off != 0; }
};

// Recovery data as they are written: the area's header, entries of offset, length and old bytes,
// and at last one word, the area's size.
class saved_bytes {
  public:
    // With room for all: growing would leave copies in the memory.
    saved_bytes(const kvs_storage &file, size_t room) : file(file) { bytes.reserve(room); }
    ~saved_bytes() { data_blob_clear(bytes); }

    void entry(uint32_t at, const void *old, uint32_t len) {
        word(at);
        word(len);
        append(old, len);
    }
    size_t size() const { return bytes.size() - sizeof(record); } // of the entries
    std::span<const uint8_t> entries() const { return std::span(bytes).subspan(sizeof(record)); }
    void clear() {
        data_blob_clear(bytes);
        bytes.resize(sizeof(record));
    }

    const DATA_BLOB &finish(record &rec) {
        word(sizeof(rec) + rec.rec_len);
        rec.data_len = size();
        const record raw = file.ordered(rec);
        memcpy(bytes.data(), &raw, sizeof(raw));
        return bytes;
    }

  private:
    void word(uint32_t value) {
        value = file.ordered(value);
        append(&value, 4);
    }
    void append(const void *from, size_t len) {
        data_blob_append(bytes, data_blob_const(from, len));
    }

    const kvs_storage &file;
    DATA_BLOB bytes = DATA_BLOB(sizeof(record));
};

// Calls f(from, to) for the parts of [from, to) outside [hole, hole_end).
template <class F>
void around(uint64_t from, uint64_t to, uint64_t hole, uint64_t hole_end, F &&f) {
    if (from < std::min(to, hole))
        f(from, std::min(to, hole));
    if (std::max(from, hole_end) < to)
        f(std::max(from, hole_end), to);
}

} // namespace

static recovery_area find_area(kvs_context &kvs) {
    kvs_storage &file = *kvs.file;
    const uint32_t off = file.word(recovery_word);
    if (off % 4 != 0 || off < kvs.data_start() || uint64_t(off) + sizeof(record) > file.size())
        return {};
    const recovery_area area{off, file.record(off)};
    const record &rec = area.rec;
    const bool fits = rec.next == 0 && rec.full_hash == 0 &&
                      (rec.magic == recovery_magic || rec.magic == recovery_invalid_magic) &&
                      rec.rec_len >= 4 && rec.rec_len % 4 == 0 && area.end() <= file.size();
    return fits ? area : recovery_area{};
}

// --- recovery ---

bool kvs_commit_died(kvs_context &kvs) {
    if (kvs.read_only)
        return false;
    uint32_t off, magic;
    kvs_storage &file = *kvs.file;
    return file.peek(recovery_word, &off, 4) && off != 0 &&
           file.peek(uint64_t(file.ordered(off)) + magic_at, &magic, 4) &&
           file.ordered(magic) == recovery_magic;
}

bool kvs_needs_recovery(kvs_context &kvs) {
    const recovery_area area = find_area(kvs);
    return area.rec.magic == recovery_magic ||
           (!area && !kvs.read_only && kvs.file->word(recovery_word) != 0);
}

static void cut_file(kvs_storage &file, uint64_t size) {
    if (file.size() <= size)
        return;
    file.cut(size);
    file.flush();
}

[[noreturn]] static void fail_damaged(kvs_context &kvs, const recovery_area &area) {
    kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_FATAL,
                    "kvs_transaction_recover: damaged recovery area at offset=%u\n", area.off);
}

struct saved_entry {
    uint32_t at, len;
    const uint8_t *old;
};

// Everything is checked before anything is written.
static std::vector<saved_entry> entries_of(kvs_context &kvs, const recovery_area &area,
                                           std::span<const uint8_t> bytes) {
    kvs_storage &file = *kvs.file;
    std::vector<saved_entry> entries;
    while (!bytes.empty()) {
        uint32_t head[2];
        if (bytes.size() < sizeof(head))
            fail_damaged(kvs, area);
        memcpy(head, bytes.data(), sizeof(head));
        bytes = bytes.subspan(sizeof(head));
        const saved_entry entry{file.ordered(head[0]), file.ordered(head[1]), bytes.data()};
        if (entry.len > bytes.size() || uint64_t(entry.at) + entry.len > file.size())
            fail_damaged(kvs, area);
        entries.push_back(entry);
        bytes = bytes.subspan(entry.len);
    }
    return entries;
}

// Writes the saved bytes back, but nothing over the area itself nor over the word that points to
// it. Returns what that word was.
static uint32_t restore(kvs_context &kvs, const recovery_area &area) {
    kvs_storage &file = *kvs.file;
    const uint32_t len = area.rec.data_len;
    secret bytes(len);
    kvs.report.step("kvs_transaction_recover: failed to read recovery data\n",
                    [&] { file.read(area.off + sizeof(record), bytes.data(), len); });
    uint32_t last;
    memcpy(&last, bytes.data() + len - 4, 4);
    if (file.ordered(last) != sizeof(record) + area.rec.rec_len)
        fail_damaged(kvs, area);
    const std::vector<saved_entry> entries = entries_of(kvs, area, bytes.bytes().first(len - 4));

    // These may stand in memory only, after a flush that failed.
    file.set_word(recovery_word, area.off);
    file.set_word(area.off + magic_at, recovery_magic);
    file.flush();

    uint32_t old_head = 0;
    for (const saved_entry &e : entries) {
        if (e.at <= recovery_word && uint64_t(e.at) + e.len >= recovery_word + 4) {
            memcpy(&old_head, e.old + (recovery_word - e.at), 4);
            old_head = file.ordered(old_head);
        }
        auto put = [&](uint64_t from, uint64_t to) {
            try {
                file.write(from, e.old + (from - e.at), to - from);
            } catch (const kvs_failure &) {
                kvs.report.log(KVS_DEBUG_FATAL,
                               "kvs_transaction_recover: failed to recover %d bytes at offset %d\n",
                               int(e.len), int(e.at));
                throw;
            }
        };
        around(e.at, uint64_t(e.at) + e.len, recovery_word, recovery_word + 4,
               [&](uint64_t from, uint64_t to) { around(from, to, area.off, area.end(), put); });
    }
    kvs.report.step("kvs_transaction_recover: failed to sync recovery\n", [&] { file.flush(); });
    return old_head;
}

// The armed area, checked; none when there is nothing to recover.
static recovery_area armed_area(kvs_context &kvs) {
    kvs_storage &file = *kvs.file;
    file.refresh();
    const uint32_t head = kvs.report.step("kvs_transaction_recover: failed to read recovery head\n",
                                          [&] { return file.word(recovery_word); });
    if (head == 0)
        return {};
    const recovery_area area =
        kvs.report.step("kvs_transaction_recover: failed to read recovery record\n",
                        [&] { return find_area(kvs); });
    if (!area) {
        kvs.report.log(KVS_DEBUG_WARNING,
                       "kvs_transaction_recover: no recovery area at offset %u\n", head);
        file.set_word(recovery_word, 0);
        file.flush();
        return {};
    }
    if (area.rec.magic != recovery_magic)
        return {};
    if (kvs.read_only)
        kvs.report.fail(KVS_ERR_CORRUPT, KVS_DEBUG_FATAL,
                        "kvs_transaction_recover: attempt to recover read only database\n");
    if (area.rec.data_len < 4 || area.rec.data_len > area.rec.rec_len ||
        area.old_size() < kvs.data_start() || area.old_size() > file.size())
        fail_damaged(kvs, area);
    return area;
}

// Cut first: a crash in between repeats the recovery. The other way round, images of old records
// would stay behind the end, and free space would be merged into them.
static void end_with_the_area_kept(kvs_context &kvs, const recovery_area &area) {
    kvs_storage &file = *kvs.file;
    kvs.report.step("kvs_transaction_recover: failed to reduce to recovery size\n",
                    [&] { cut_file(file, area.old_size()); });
    kvs.report.step("kvs_transaction_recover: failed to remove recovery magic\n", [&] {
        file.set_word(area.off + magic_at, recovery_invalid_magic);
        try {
            file.flush();
        } catch (const kvs_failure &) {
            file.set_word(area.off + magic_at, recovery_magic); // not done: somebody must retry
            throw;
        }
    });
}

static void recover(kvs_context &kvs);

// The area before this one is armed without entries and makes the cut.
static void end_with_the_area_cut_off(kvs_context &kvs, const recovery_area &area,
                                      uint32_t area_before) {
    kvs_storage &file = *kvs.file;
    kvs.report.step("kvs_transaction_recover: failed to remove recovery head\n", [&] {
        const bool valid = area_before >= kvs.data_start() && area_before < area.old_size();
        file.set_word(recovery_word, valid ? area_before : 0);
        file.flush();
    });
    recover(kvs);
    cut_file(file, area.old_size());
}

static void recover(kvs_context &kvs) {
    const recovery_area area = armed_area(kvs);
    if (!area)
        return;
    const uint32_t area_before = restore(kvs, area);
    if (area.off < area.old_size())
        end_with_the_area_kept(kvs, area);
    else
        end_with_the_area_cut_off(kvs, area, area_before);
    kvs.report.log(KVS_DEBUG_TRACE, "kvs_transaction_recover: recovered %d byte database\n",
                   int(area.old_size()));
}

int kvs_transaction_recover(kvs_context &kvs) {
    return kvs_result([&] { recover(kvs); });
}

int kvs_recover_locked(kvs_context &kvs) {
    if (kvs_brlock(kvs, region_start, F_WRLCK, F_SETLKW, false, 0) != 0)
        return -1;
    int result = kvs_brlock(kvs, open_lock, F_WRLCK, F_SETLKW, false, 1);
    if (result == 0) {
        result = kvs_transaction_recover(kvs);
        unlock_range(kvs, open_lock, 1);
    }
    unlock_range(kvs, region_start, 0);
    return result;
}

// --- start ---

kvs_transaction::kvs_transaction(kvs_context &kvs) : pages(kvs.report, *kvs.file, kvs.page_size) {}

int kvs_transaction_start(kvs_context *kvs) {
    kvs_report &report = kvs->report;
    auto refuse = [&](KVS_ERROR code, const char *why) {
        report.log(KVS_DEBUG_ERROR, "%s", why);
        report.ecode = code;
        return -1;
    };
    if (kvs->read_locked() || (kvs->flags & KVS_INTERNAL))
        return refuse(KVS_ERR_EINVAL, "kvs_transaction_start: cannot start a transaction on a "
                                      "read-only or internal db\n");
    if (kvs->transaction) {
        if (!(kvs->flags & KVS_ALLOW_NESTING)) {
            report.ecode = KVS_ERR_NESTING;
            return -1;
        }
        kvs->transaction->nesting++;
        report.log(KVS_DEBUG_TRACE, "kvs_transaction_start: nesting %d\n",
                   kvs->transaction->nesting);
        return 0;
    }
    if (!kvs->chains.empty() || kvs->allrecord_count)
        return refuse(KVS_ERR_LOCK,
                      "kvs_transaction_start: cannot start a transaction with locks held\n");
    if (!kvs->walks.empty())
        return refuse(KVS_ERR_LOCK,
                      "kvs_transaction_start: cannot start a transaction within a traverse\n");
    if (kvs_transaction_lock(*kvs, F_WRLCK) != 0)
        return -1;
    if (kvs_brlock(*kvs, region_start, F_RDLCK, F_SETLKW, false, 0) != 0) {
        kvs_transaction_unlock(*kvs);
        return refuse(KVS_ERR_LOCK, "kvs_transaction_start: failed to get hash locks\n");
    }
    const int result = kvs_result([&] { kvs->file->refresh(); });
    if (result != 0) {
        unlock_range(*kvs, region_start, 0);
        kvs_transaction_unlock(*kvs);
        return result;
    }
    kvs->transaction = std::make_unique<kvs_transaction>(*kvs);
    report.broken = false;
    return 0;
}

// --- commit ---

// From the first to the last word that differs. Whole words: so the recovery data end on one, and
// never reach half into the last word of their area, where a neighbour finds its size.
static std::pair<size_t, size_t> difference(const uint8_t *a, const uint8_t *b, size_t len) {
    size_t first = 0, last = len;
    while (first < last && memcmp(a + first, b + first, 4) == 0)
        first += 4;
    while (first < last && memcmp(a + last - 4, b + last - 4, 4) == 0)
        last -= 4;
    return {first, last};
}

// Calls f(from, to, new bytes, old bytes) for what the commit changes below the old end of the
// file, page by page, without the bytes of the area.
template <class F> static void each_change(kvs_context &kvs, const recovery_area &area, F &&f) {
    const kvs_pages &pages = kvs.transaction->pages;
    for (const auto &[number, page] : pages.pages) {
        const uint64_t start = uint64_t(number) * pages.page_size;
        if (start >= pages.old_size)
            break;
        around(start, std::min(start + pages.page_size, pages.old_size), area.off, area.end(),
               [&](uint64_t from, uint64_t to) {
                   const uint8_t *changed = page.bytes().data() + (from - start);
                   kvs_parse_data(*kvs.file, from, to - from, [&](const uint8_t *old) {
                       const auto [first, last] = difference(changed, old, to - from);
                       if (first < last)
                           f(from + first, from + last, changed + first, old + first);
                   });
               });
    }
}

static saved_bytes save_old(kvs_context &kvs, const recovery_area &area) {
    const kvs_pages &pages = kvs.transaction->pages;
    saved_bytes saved(*kvs.file, pages.pages.size() * (pages.page_size + 16) + 64);
    each_change(kvs, area, [&](uint64_t from, uint64_t to, const uint8_t *, const uint8_t *old) {
        saved.entry(from, old, to - from);
    });
    return saved;
}

// From the flush on, what is in the file stays. That it was done is told by `data_len` 0.
static void disarm(kvs_context &kvs, const recovery_area &area) {
    kvs.file->set_word(area.off + magic_at, recovery_invalid_magic);
    kvs.file->flush();
    kvs_result([&] { kvs.file->set_word(area.off + data_len_at, 0); });
}

// A commit that was killed before its last flush is in the file, but may not be on disk: after a
// power failure its area would lead back.
static void settle(kvs_context &kvs, const recovery_area &area) {
    if (area.rec.data_len != 0)
        disarm(kvs, area);
}

// Saves the old bytes in the area that is there and arms the file. False when they do not fit: then
// it is armed all the same, and a crash cuts the file back.
static bool arm_old_area(kvs_context &kvs, const recovery_area &area) {
    kvs_storage &file = *kvs.file;
    kvs_transaction &transaction = *kvs.transaction;
    saved_bytes saved = save_old(kvs, area);
    const bool fits = saved.size() + 4 <= area.rec.rec_len;
    if (!fits)
        saved.clear();
    record rec = area.rec;
    rec.key_len = transaction.pages.old_size;
    rec.magic = recovery_invalid_magic;
    const DATA_BLOB &bytes = saved.finish(rec);
    kvs.report.step("kvs_transaction_setup_recovery: failed to write recovery data\n",
                    [&] { file.write(area.off, bytes.data(), bytes.size()); });
    file.flush();
    transaction.armed_area = area.off;
    kvs.report.step("kvs_transaction_setup_recovery: failed to write recovery magic\n",
                    [&] { file.set_word(area.off + magic_at, recovery_magic); });
    file.flush();
    return fits;
}

// Makes a new area behind all records. Its entries hold the old one as it was just armed.
static void arm_new_area(kvs_context &kvs, const recovery_area &old) {
    kvs_storage &file = *kvs.file;
    kvs_transaction &transaction = *kvs.transaction;
    kvs_pages &pages = transaction.pages;
    if (old)
        kvs.report.step("kvs_recovery_allocate: failed to free previous recovery area\n",
                        [&] { kvs_free(kvs, old.off, old.rec); });
    saved_bytes saved = save_old(kvs, {});
    if (old) {
        const uint32_t head = file.ordered(old.off);
        saved.entry(recovery_word, &head, 4);
    }
    const uint64_t off = pages.size();
    const uint64_t whole = (sizeof(record) + saved.size() + 4 + pages.page_size - 1) /
                           pages.page_size * pages.page_size;
    if (off + whole > largest_file) {
        errno = ENOSPC;
        kvs.report.fail(KVS_ERR_IO);
    }
    kvs.report.step("kvs_recovery_allocate: failed to create recovery area\n",
                    [&] { file.grow(off + whole); });
    record rec{0, uint32_t(whole - sizeof(record)), uint32_t(pages.old_size), 0, 0, recovery_magic};
    const DATA_BLOB &bytes = saved.finish(rec);
    kvs.report.step("kvs_transaction_setup_recovery: failed to write recovery data\n", [&] {
        file.write(off, bytes.data(), bytes.size());
        file.set_word(off + whole - 4, whole);
    });
    file.flush();
    transaction.armed_area = off;
    kvs.report.step("kvs_recovery_allocate: failed to write recovery head\n", [&] {
        file.set_word(recovery_word, off);
        if (pages.pages.contains(0))
            pages.set_word(recovery_word, off);
    });
    file.flush();
}

static void arm(kvs_context &kvs) {
    const recovery_area old = find_area(kvs);
    settle(kvs, old);
    if (!old || !arm_old_area(kvs, old))
        arm_new_area(kvs, old);
}

static void write_pages(kvs_context &kvs, const recovery_area &area) {
    const kvs_pages &pages = kvs.transaction->pages;
    kvs_storage &file = *kvs.file;
    if (file.size() < pages.size())
        file.grow(pages.size());
    each_change(kvs, area,
                [&](uint64_t from, uint64_t to, const uint8_t *changed, const uint8_t *) {
                    file.write(from, changed, to - from);
                });
    // Behind the old end.
    for (auto at = pages.pages.lower_bound(pages.old_size / pages.page_size);
         at != pages.pages.end(); ++at) {
        const uint64_t start = uint64_t(at->first) * pages.page_size;
        const uint64_t from = std::max(start, pages.old_size);
        const uint64_t to = std::min(start + pages.page_size, pages.size());
        if (from < to)
            file.write(from, at->second.bytes().data() + (from - start), to - from);
    }
}

// Without flushes a crash is not survived. A failed write is undone all the same.
static void write_pages_nosync(kvs_context &kvs) {
    const saved_bytes saved = save_old(kvs, {});
    try {
        write_pages(kvs, {});
    } catch (const kvs_failure &) {
        kvs_result([&] {
            for (const saved_entry &e : entries_of(kvs, {}, saved.entries()))
                kvs.file->write(e.at, e.old, e.len);
        });
        throw;
    }
}

// Forgets the changes and releases all locks.
static void finish(kvs_context &kvs) {
    const bool open_lock_taken = kvs.transaction->open_lock_taken;
    kvs.transaction.reset();
    kvs.chains.clear();
    kvs.allrecord_count = kvs.allrecord_type = 0;
    kvs.key_cursor.off = 0; // its lock goes with that of the region
    if (open_lock_taken)
        unlock_range(kvs, open_lock, 1);
    unlock_range(kvs, region_start, 0);
    kvs_transaction_unlock(kvs);
}

// Leads the file back to what it was. When that fails, it stays armed for the next who comes.
static int abandon(kvs_context &kvs) {
    const KVS_ERROR why = kvs.report.ecode;
    const kvs_transaction &transaction = *kvs.transaction;
    const int result = kvs_result([&] {
        if (transaction.armed_area != 0) {
            kvs.file->set_word(transaction.armed_area + magic_at, recovery_magic);
            recover(kvs);
        }
        if (transaction.open_lock_taken && kvs.file->size() > transaction.pages.old_size)
            kvs.file->cut(transaction.pages.old_size);
    });
    if (result != 0)
        kvs.report.log(KVS_DEBUG_FATAL,
                       "kvs_transaction_cancel: failed to remove recovery magic\n");
    else
        kvs.report.ecode = why;
    finish(kvs);
    return result;
}

static void prepare(kvs_context &kvs) {
    if (kvs_brlock_upgrade(kvs, region_start, 0) != 0)
        kvs.report.fail(KVS_ERR_LOCK, KVS_DEBUG_ERROR,
                        "kvs_transaction_prepare_commit: failed to upgrade hash locks\n");
    if (kvs_brlock(kvs, open_lock, F_WRLCK, F_SETLKW, false, 1) != 0)
        kvs.report.fail(KVS_ERR_LOCK, KVS_DEBUG_ERROR,
                        "kvs_transaction_prepare_commit: failed to get global lock\n");
    kvs.transaction->open_lock_taken = true;
    if (!(kvs.flags & KVS_NOSYNC))
        kvs.report.step("kvs_transaction_prepare_commit: failed to setup recovery data\n",
                        [&] { arm(kvs); });
    kvs.transaction->pages.frozen = true;
}

// For those that end a transaction: is there one?
static bool is_running(kvs_context &kvs, const char *who) {
    if (kvs.transaction)
        return true;
    kvs.report.ecode = KVS_ERR_EINVAL;
    kvs.report.log(KVS_DEBUG_ERROR, "%s: no transaction\n", who);
    return false;
}

int kvs_transaction_prepare_commit(kvs_context *kvs) {
    auto refuse = [&](KVS_ERROR code, const char *why) {
        kvs->report.ecode = code;
        kvs_transaction_cancel(kvs);
        kvs->report.log(KVS_DEBUG_ERROR, "%s", why);
        return -1;
    };
    if (!is_running(*kvs, "kvs_transaction_prepare_commit"))
        return -1;
    if (kvs->transaction->pages.frozen)
        return refuse(KVS_ERR_EINVAL,
                      "kvs_transaction_prepare_commit: transaction already prepared\n");
    if (kvs->report.broken)
        return refuse(KVS_ERR_IO, "kvs_transaction_prepare_commit: transaction error pending\n");
    if (kvs->transaction->nesting > 0 || kvs->transaction->pages.pages.empty())
        return 0;
    if (!kvs->chains.empty() || kvs->allrecord_count)
        return refuse(KVS_ERR_LOCK, "kvs_transaction_prepare_commit: locks pending on commit\n");
    if (kvs_result([&] { prepare(*kvs); }) == 0)
        return 0;
    abandon(*kvs);
    return -1;
}

static void write_commit(kvs_context &kvs) {
    if (kvs.flags & KVS_NOSYNC) {
        write_pages_nosync(kvs);
        return;
    }
    kvs_storage &file = *kvs.file;
    const recovery_area area = find_area(kvs);
    kvs.report.step("kvs_transaction_commit: write failed during commit\n",
                    [&] { write_pages(kvs, area); });
    file.flush();
    disarm(kvs, area);
}

int kvs_transaction_commit(kvs_context *kvs) {
    if (!is_running(*kvs, "kvs_transaction_commit"))
        return -1;
    if (kvs->report.broken) {
        kvs->report.ecode = KVS_ERR_IO;
        kvs_transaction_cancel(kvs);
        kvs->report.log(KVS_DEBUG_ERROR, "kvs_transaction_commit: transaction error pending\n");
        return -1;
    }
    if (kvs->transaction->nesting > 0) {
        kvs->transaction->nesting--;
        return 0;
    }
    if (kvs->transaction->pages.pages.empty()) {
        // Nothing to write; but what it found, and left as it was, must stay.
        const int result =
            kvs->flags & KVS_NOSYNC ? 0 : kvs_result([&] { settle(*kvs, find_area(*kvs)); });
        finish(*kvs);
        return result;
    }
    if (!kvs->transaction->pages.frozen && kvs_transaction_prepare_commit(kvs) != 0)
        return -1;
    const bool grown = kvs->transaction->pages.size() > kvs->transaction->pages.old_size;
    if (kvs_result([&] { write_commit(*kvs); }) != 0) {
        kvs->report.log(KVS_DEBUG_FATAL, "kvs_transaction_commit: write failed\n");
        abandon(*kvs);
        return -1;
    }
    finish(*kvs);
    if (grown && !kvs->repacking)
        kvs_repack(kvs); // logs its own failure; the commit stands
    return 0;
}

int kvs_transaction_cancel(kvs_context *kvs) {
    if (!is_running(*kvs, "kvs_transaction_cancel"))
        return -1;
    if (kvs->transaction->nesting > 0) {
        kvs->report.broken = true; // the outer commit must fail
        kvs->transaction->nesting--;
        return 0;
    }
    return abandon(*kvs);
}

void kvs_drop_transaction(kvs_context &kvs) {
    if (kvs.transaction)
        abandon(kvs);
}
