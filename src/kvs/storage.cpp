#include "kvs/storage.h"

#include "base/keep_errno.h"
#include "base/system.h"

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace kvs_format;

// --- kvs_report ---

static void log_va(kvs_report &report, kvs_debug_level level, const char *format, va_list args) {
    if (!report.log_ctx.log_fn)
        return;
    const keep_errno keep;
    char text[1024];
    if (vsnprintf(text, sizeof(text), format, args) >= 0)
        report.log_ctx.log_fn(report.owner, level, text);
}

void kvs_report::log(kvs_debug_level level, const char *format, ...) {
    va_list args;
    va_start(args, format);
    log_va(*this, level, format, args);
    va_end(args);
}

void kvs_report::fail(KVS_ERROR code) {
    ecode = code;
    if (code == KVS_ERR_IO || code == KVS_ERR_CORRUPT)
        broken = true;
    throw kvs_failure();
}

void kvs_report::fail(KVS_ERROR code, kvs_debug_level level, const char *format, ...) {
    va_list args;
    va_start(args, format);
    log_va(*this, level, format, args);
    va_end(args);
    fail(code);
}

// --- kvs_storage ---

void kvs_storage::fail_beyond(uint64_t end) {
    report.fail(KVS_ERR_IO, KVS_DEBUG_FATAL, "kvs_oob len %llu beyond eof at %llu\n",
                (unsigned long long)end, (unsigned long long)size_);
}

bool kvs_storage::peek(uint64_t at, void *to, size_t len) {
    if (at + len > size_)
        return false;
    read(at, to, len);
    return true;
}

uint32_t kvs_storage::word(uint64_t at) {
    uint32_t value;
    read(at, &value, sizeof(value));
    return ordered(value);
}

void kvs_storage::set_word(uint64_t at, uint32_t value) {
    value = ordered(value);
    write(at, &value, sizeof(value));
}

kvs_format::record kvs_storage::ordered(kvs_format::record rec) const {
    if (convert)
        for (uint32_t *word :
             {&rec.next, &rec.rec_len, &rec.key_len, &rec.data_len, &rec.full_hash, &rec.magic})
            *word = swapped(*word);
    return rec;
}

kvs_format::record kvs_storage::record(uint64_t at) {
    kvs_format::record rec;
    read(at, &rec, sizeof(rec));
    return ordered(rec);
}

void kvs_storage::set_record(uint64_t at, const kvs_format::record &rec) {
    kvs_format::record raw = ordered(rec);
    write(at, &raw, sizeof(raw));
}

// --- kvs_file ---

kvs_file::kvs_file(kvs_report &report, int fd, bool use_map)
    : kvs_storage(report), fd(fd), use_map(use_map) {}

kvs_file::~kvs_file() { map(0); }

void kvs_file::map(uint64_t size) {
    if (map_)
        munmap(const_cast<uint8_t *>(map_), size_);
    map_ = nullptr;
    size_ = size;
    if (!use_map || size == 0)
        return;
    void *mapped = mmap(nullptr, size, PROT_READ, MAP_SHARED, fd, 0);
    if (mapped == MAP_FAILED)
        report.log(KVS_DEBUG_WARNING, "kvs_mmap failed for size %llu (%s)\n",
                   (unsigned long long)size, strerror(errno));
    else
        map_ = static_cast<const uint8_t *>(mapped);
}

void kvs_file::refresh() {
    struct stat st;
    if (fstat(fd, &st) != 0)
        report.fail(KVS_ERR_IO);
    device = st.st_dev;
    inode = st.st_ino;
    const uint64_t words = st.st_size & ~off_t{3}; // a write that was cut short may end anywhere
    if (words != size_)
        map(words);
}

static ssize_t pread_all(int fd, void *to, size_t len, uint64_t at) {
    size_t done = 0;
    while (done < len) {
        const ssize_t got = sys_pread(fd, static_cast<char *>(to) + done, len - done, at + done);
        if (got < 0)
            return -1;
        if (got == 0)
            break;
        done += got;
    }
    return done;
}

void kvs_file::read(uint64_t at, void *to, size_t len) {
    need(at + len);
    if (len == 0) // nothing may have no address
        return;
    if (map_) {
        memcpy(to, map_ + at, len);
        return;
    }
    ssize_t got = pread_all(fd, to, len, at);
    if (got != ssize_t(len))
        report.fail(KVS_ERR_IO, KVS_DEBUG_FATAL,
                    "kvs_read failed at %llu len=%zu ret=%zd (%s) map_size=%llu\n",
                    (unsigned long long)at, len, got, strerror(errno), (unsigned long long)size_);
}

const uint8_t *kvs_file::view(uint64_t at, size_t len) {
    need(at + len);
    return map_ ? map_ + at : nullptr;
}

bool kvs_file::peek(uint64_t at, void *to, size_t len) {
    if (map_ && at + len <= size_) {
        memcpy(to, map_ + at, len);
        return true;
    }
    ssize_t got = pread_all(fd, to, len, at);
    if (got < 0)
        report.fail(KVS_ERR_IO);
    return got == ssize_t(len);
}

void kvs_file::write(uint64_t at, const void *from, size_t len) {
    need(at + len);
    size_t done = 0;
    for (bool again = false; done < len;) {
        const ssize_t put =
            sys_pwrite(fd, static_cast<const char *>(from) + done, len - done, at + done);
        if (put < 0)
            report.fail(KVS_ERR_IO, KVS_DEBUG_FATAL, "kvs_write failed at %llu len=%zu (%s)\n",
                        (unsigned long long)at, len, strerror(errno));
        done += put;
        if (done == len)
            break;
        if (again)
            report.fail(KVS_ERR_IO, KVS_DEBUG_FATAL,
                        "kvs_write: failed to write %zu bytes at %llu in two attempts\n", len,
                        (unsigned long long)at);
        report.log(KVS_DEBUG_FATAL,
                   "kvs_write: wrote only %zu of %zu bytes at %llu, trying once more\n", done, len,
                   (unsigned long long)at);
        again = true;
    }
}

void kvs_file::grow(uint64_t size, uint8_t fill) {
    const uint64_t old = size_;
    const std::vector<uint8_t> pad(std::min<uint64_t>(size - old, 1 << 20), fill);
    int zeros = 0;
    for (uint64_t at = old; at < size;) {
        const size_t len = std::min<uint64_t>(size - at, pad.size());
        const ssize_t put = sys_pwrite(fd, pad.data(), len, at);
        if (put == 0 && ++zeros == 1)
            continue;
        if (put <= 0) {
            int why = put < 0 ? errno : ENOSPC;
            if (put < 0)
                report.log(KVS_DEBUG_FATAL, "expand_file write of %zu bytes failed (%s)\n", len,
                           strerror(why));
            else
                report.log(KVS_DEBUG_FATAL, "expand_file write returned 0 twice: giving up!\n");
            if (ftruncate(fd, old) != 0)
                report.log(KVS_DEBUG_ERROR, "expand_file: cannot cut back to %llu (%s)\n",
                           (unsigned long long)old, strerror(errno));
            errno = why;
            report.fail(KVS_ERR_IO);
        }
        if (size_t(put) < len)
            report.log(KVS_DEBUG_WARNING, "expand_file: wrote only %zd of %zu bytes - retrying\n",
                       put, len);
        at += put;
    }
    map(size);
}

void kvs_file::cut(uint64_t size) {
    map(size); // first: no mapping may be longer than the file
    shorter = true;
    if (ftruncate(fd, size) != 0)
        report.fail(KVS_ERR_IO);
}

void kvs_file::flush() {
    if ((shorter ? fsync(fd) : fdatasync(fd)) != 0)
        report.fail(KVS_ERR_IO, KVS_DEBUG_FATAL, "kvs_transaction: fsync failed\n");
    shorter = false;
}

// --- kvs_memory ---

void kvs_memory::read(uint64_t at, void *to, size_t len) {
    if (len != 0) // nothing may have no address
        memcpy(to, view(at, len), len);
}

const uint8_t *kvs_memory::view(uint64_t at, size_t len) {
    need(at + len);
    return bytes.data() + at;
}

void kvs_memory::write(uint64_t at, const void *from, size_t len) {
    need(at + len);
    if (len != 0)
        memcpy(bytes.data() + at, from, len);
}

void kvs_memory::grow(uint64_t size, uint8_t fill) {
    if (size > bytes.size())
        bytes.resize(size);
    memset(bytes.data() + size_, fill, size - size_);
    size_ = size;
}

// --- kvs_pages ---

kvs_pages::kvs_pages(kvs_report &report, kvs_storage &file, size_t page_size)
    : kvs_storage(report), page_size(page_size), old_size(file.size()), file(file) {
    size_ = old_size;
    convert = file.convert;
}

// What the file has there; space that the transaction added reads as pad bytes.
void kvs_pages::read_below(uint64_t at, uint8_t *to, size_t len) {
    size_t there = at < old_size ? std::min<uint64_t>(len, old_size - at) : 0;
    if (there > 0)
        file.read(at, to, there);
    memset(to + there, pad_byte, len - there);
}

void kvs_pages::read(uint64_t at, void *to, size_t len) {
    need(at + len);
    auto *out = static_cast<uint8_t *>(to);
    while (len > 0) {
        size_t offset = at % page_size;
        size_t piece = std::min(len, page_size - offset);
        if (auto found = pages.find(at / page_size); found != pages.end())
            memcpy(out, found->second.data() + offset, piece);
        else
            read_below(at, out, piece);
        at += piece, out += piece, len -= piece;
    }
}

const uint8_t *kvs_pages::view(uint64_t at, size_t len) {
    need(at + len);
    uint32_t first = at / page_size, last = len > 0 ? (at + len - 1) / page_size : first;
    auto found = pages.lower_bound(first);
    if (found == pages.end() || found->first > last)
        return at + len <= old_size ? file.view(at, len) : nullptr;
    return first == last ? found->second.data() + at % page_size : nullptr;
}

uint8_t *kvs_pages::page(uint32_t number) {
    auto found = pages.lower_bound(number);
    if (found == pages.end() || found->first != number) {
        secret bytes(page_size);
        read_below(uint64_t(number) * page_size, bytes.data(), page_size);
        found = pages.emplace_hint(found, number, std::move(bytes));
    }
    return found->second.data();
}

void kvs_pages::write(uint64_t at, const void *from, size_t len) {
    if (frozen) {
        report.broken = true;
        report.fail(KVS_ERR_EINVAL, KVS_DEBUG_FATAL,
                    "transaction_write: transaction already prepared, write not allowed\n");
    }
    need(at + len);
    auto *in = static_cast<const uint8_t *>(from);
    while (len > 0) {
        size_t offset = at % page_size;
        size_t piece = std::min(len, page_size - offset);
        memcpy(page(at / page_size) + offset, in, piece);
        at += piece, in += piece, len -= piece;
    }
}
