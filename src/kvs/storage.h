// Where the bytes of a database stand: in a file, in memory, or in the changed pages of a
// transaction over a file. Records and free list see only this.
#pragma once

#include "base/secret.h"
#include "kvs/format.h"
#include "kvs/kvs_more.h"

#include <map>

// A step failed. The reason is in the handle, the message is in its log. Never leaves the engine.
struct kvs_failure {};

// The last error of a handle and the way to its log.
class kvs_report {
  public:
    KVS_ERROR ecode = KVS_SUCCESS;
    bool broken = false; // an I/O error or corruption was met: the transaction cannot commit
    kvs_logging_context log_ctx;
    kvs_context *owner = nullptr;

    void log(kvs_debug_level level, const char *format, ...) __attribute__((format(printf, 3, 4)));

    [[noreturn]] void fail(KVS_ERROR code);
    [[noreturn]] void fail(KVS_ERROR code, kvs_debug_level level, const char *format, ...)
        __attribute__((format(printf, 4, 5)));

    // Runs a step; when it fails, adds what that means and passes the failure on.
    template <class F> decltype(auto) step(const char *meaning, F &&f) {
        try {
            return f();
        } catch (const kvs_failure &) {
            log(KVS_DEBUG_FATAL, "%s", meaning);
            throw;
        }
    }
};

class kvs_storage {
  public:
    explicit kvs_storage(kvs_report &report) : report(report) {}
    virtual ~kvs_storage() = default;

    uint64_t size() const { return size_; } // as far as known
    // Is [0, end) there? Learns the real size when it seems not.
    bool has(uint64_t end) {
        if (end > size_)
            refresh();
        return end <= size_;
    }

    // Reading beyond the known size learns the real one first. All of these throw kvs_failure.
    virtual void read(uint64_t at, void *to, size_t len) = 0;
    virtual void write(uint64_t at, const void *from, size_t len) = 0;
    // Direct access until the next change, or null when there is none.
    virtual const uint8_t *view(uint64_t at, size_t len) = 0;
    // The new bytes are written, so that later writes do not lack space. A failure leaves the old
    // size.
    virtual void grow(uint64_t size, uint8_t fill = kvs_format::pad_byte) = 0;
    virtual void cut(uint64_t size) = 0;
    virtual void flush() = 0;
    virtual void refresh() {} // takes the size from the file, which others may have grown
    // Reads from the file as it is, without learning its size. False beyond its end.
    virtual bool peek(uint64_t at, void *to, size_t len);

    // Which file it is; none in memory.
    dev_t device = 0;
    ino_t inode = 0;

    // Words and record headers, in the byte order of the file.
    bool convert = false;
    uint32_t word(uint64_t at);
    void set_word(uint64_t at, uint32_t value);
    kvs_format::record record(uint64_t at);
    void set_record(uint64_t at, const kvs_format::record &rec);
    // From the order of the file to ours and back.
    uint32_t ordered(uint32_t word) const { return convert ? kvs_format::swapped(word) : word; }
    kvs_format::record ordered(kvs_format::record rec) const;

  protected:
    void need(uint64_t end) {
        if (end > size_ && !has(end))
            fail_beyond(end);
    }

    kvs_report &report;
    uint64_t size_ = 0;

  private:
    [[noreturn]] void fail_beyond(uint64_t end);
};

// A file, mapped for reading when wanted, written with pwrite.
class kvs_file : public kvs_storage {
  public:
    kvs_file(kvs_report &report, int fd, bool use_map);
    ~kvs_file() override;

    void read(uint64_t at, void *to, size_t len) override;
    void write(uint64_t at, const void *from, size_t len) override;
    const uint8_t *view(uint64_t at, size_t len) override;
    void grow(uint64_t size, uint8_t fill) override;
    void cut(uint64_t size) override;
    void flush() override;
    void refresh() override;
    bool peek(uint64_t at, void *to, size_t len) override;

  private:
    void map(uint64_t size);

    const int fd;
    const bool use_map;
    const uint8_t *map_ = nullptr; // size_ bytes
    bool shorter = false;          // cut since the last flush
};

// A database that lives in memory only.
class kvs_memory : public kvs_storage {
  public:
    using kvs_storage::kvs_storage;

    void read(uint64_t at, void *to, size_t len) override;
    void write(uint64_t at, const void *from, size_t len) override;
    const uint8_t *view(uint64_t at, size_t len) override;
    void grow(uint64_t size, uint8_t fill) override;
    void cut(uint64_t size) override { size_ = size; }
    void flush() override {}

  private:
    secret bytes; // may be longer than size_
};

// A file as a transaction sees it: whole pages are copied when they are first written, and the
// file stays as it is.
class kvs_pages : public kvs_storage {
  public:
    kvs_pages(kvs_report &report, kvs_storage &file, size_t page_size);

    void read(uint64_t at, void *to, size_t len) override;
    void write(uint64_t at, const void *from, size_t len) override;
    const uint8_t *view(uint64_t at, size_t len) override;
    void grow(uint64_t size, uint8_t) override { size_ = size; } // reads as pad bytes until written
    void cut(uint64_t size) override { size_ = size; }
    void flush() override {}

    const size_t page_size;
    const uint64_t old_size;          // of the file when the transaction started
    std::map<uint32_t, secret> pages; // by page number
    bool frozen = false;              // prepared: no more writes

  private:
    uint8_t *page(uint32_t number);
    void read_below(uint64_t at, uint8_t *to, size_t len);

    kvs_storage &file;
};
