#pragma once
// SMB packets, read without trust and written in wire order. A packet begins with 4 bytes of
// session header; behind its own header of 32 bytes come words, numbers in fixed places, and a byte
// area.
#include "base/data_blob.h"
#include "base/ntstatus.h"
#include "text/push_pull.h"

enum : uint8_t { // commands; what one file alone sends stands there
    SMBclose = 0x04,
    SMBwrite = 0x0B,
    SMBlockingX = 0x24,
    SMBtrans = 0x25,
    SMBtranss = 0x26, // the rest of it, like SMBtranss2 and SMBnttranss
    SMBecho = 0x2B,
    SMBopenX = 0x2D,
    SMBreadX = 0x2E,
    SMBwriteX = 0x2F,
    SMBtrans2 = 0x32,
    SMBtranss2 = 0x33,
    SMBtcon = 0x70,
    SMBtdis = 0x71,
    SMBnegprot = 0x72,
    SMBsesssetupX = 0x73,
    SMBulogoffX = 0x74,
    SMBtconX = 0x75,
    SMBnttrans = 0xA0,
    SMBnttranss = 0xA1,
    SMBntcreateX = 0xA2,
    SMBntcancel = 0xA4,
};

struct le_view { // little-endian numbers in bytes that somebody else made; outside of them all is 0
    std::span<const uint8_t> bytes;

    size_t size() const { return bytes.size(); }
    // All of it, or nothing.
    std::span<const uint8_t> part(uint64_t at, uint64_t length) const {
        return at <= size() && length <= size() - at ? bytes.subspan(at, length)
                                                     : std::span<const uint8_t>();
    }
    uint8_t u8(size_t at) const { return uint8_t(number(at, 1)); }
    uint16_t u16(size_t at) const { return uint16_t(number(at, 2)); }
    uint32_t u32(size_t at) const { return uint32_t(number(at, 4)); }
    uint64_t u64(size_t at) const { return number(at, 8); }

  private:
    uint64_t number(size_t at, size_t width) const;
};

struct smb_view { // one command of a received packet, for as long as the packet lives
    uint8_t command = 0, flags = 0;
    uint16_t flags2 = 0, tid = 0, uid = 0, mid = 0;
    NTSTATUS status = NT_STATUS_OK; // a DOS error as NT_STATUS_DOS
    size_t word_count = 0;
    le_view words = {};  // by byte offset: word n is words.u16(2 * n)
    le_view bytes = {};  // the byte area, cut where the packet ends
    le_view packet = {}; // from the SMB header on: offsets on the wire count from there
};
// There is more than was asked for: with NT statuses this is a warning.
inline constexpr NTSTATUS DOS_MORE_DATA = NT_STATUS_DOS(1, 234);
bool smb_parse(std::span<const uint8_t> packet, smb_view &view); // false: not SMB, or cut too early
// One of the replies to `members` commands that were sent in one packet. It ends with the command
// that failed, and alone that one gets the status: NT_STATUS_REQUEST_ABORTED for those behind it.
NTSTATUS smb_parse_member(std::span<const uint8_t> packet, size_t member, size_t members,
                          smb_view &view);

// Takes the next text off `rest`, a part of the packet, in the form that flags2 tells: at most 255
// bytes of it.
std::string smb_pull_str(const smb_view &view, std::span<const uint8_t> &rest,
                         int flags = STRFLAG_TERMINATE);

class smb_writer { // words, byte areas, parameter blocks, from front to back; wiped when it goes
  public:
    smb_writer() = default;
    smb_writer(const smb_writer &) = default;
    smb_writer(smb_writer &&) = default;
    smb_writer &operator=(smb_writer other) noexcept;
    ~smb_writer() { data_blob_clear(bytes_); }

    smb_writer &u8(uint8_t value) { return number(value, 1); }
    smb_writer &u16(uint16_t value) { return number(value, 2); }
    smb_writer &u32(uint32_t value) { return number(value, 4); }
    smb_writer &u64(uint64_t value) { return number(value, 8); }
    smb_writer &zeros(size_t count);
    smb_writer &raw(std::span<const uint8_t> bytes);
    void set_u16(size_t at, uint16_t value); // a place that is written already

    void fail() { ok_ = false; }
    bool ok() const { return ok_; } // false once a text could not be converted; never sent then
    size_t size() const { return bytes_.size(); }
    operator std::span<const uint8_t>() const { return bytes_; }
    DATA_BLOB take() { return std::move(bytes_); } // from now on the caller's to wipe

  private:
    smb_writer &number(uint64_t value, size_t width);
    DATA_BLOB bytes_;
    bool ok_ = true;
};

// Both give the bytes of the converted text with its terminator, 0 when it has no form in the
// charset. A byte area begins at an odd place of the packet: when its size is even, UTF-16 gets a
// zero before it. Parameter and data blocks never have one.
size_t smb_bytes_push_str(smb_writer &bytes, bool unicode, std::string_view text,
                          int flags = STRFLAG_TERMINATE);
size_t append_wire_string(smb_writer &block, bool unicode, std::string_view text,
                          int flags = STRFLAG_TERMINATE);

struct smb_request { // a value until it is sent
    uint8_t command;
    smb_writer words = {}, bytes = {};
    std::span<const uint8_t> data = {}; // follows `bytes` uncopied; the caller's until the end
    int data_offset_at = -1;            // byte offset in the words where the place of `data` goes
    int tid = -1;                       // -1: the connection's
    uint16_t mid = 0;                   // 0: a new one
    uint8_t flags = 0;                  // in the header, beside the usual ones
};

bool is_andx_req(uint8_t command); // may another command follow in the same packet?
