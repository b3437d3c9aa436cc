#pragma once
// The inside of the scripted server: one connection that it serves. Only for testing.cpp and its
// like; tests see smb/testing.h.
#include "base/random.h"
#include "smb/testing.h"
#include "text/charcnv.h"
#include "text/util_str.h"

#include <array>
#include <deque>
#include <memory>
#include <set>

namespace fake {

enum : uint8_t { // commands
    CLOSE = 0x04,
    LOCKINGX = 0x24,
    TRANS = 0x25,
    TRANS_SECONDARY = 0x26,
    ECHO = 0x2B,
    OPENX = 0x2D,
    READX = 0x2E,
    WRITEX = 0x2F,
    TRANS2 = 0x32,
    TRANS2_SECONDARY = 0x33,
    TREE_CONNECT = 0x70,
    TREE_DISCONNECT = 0x71,
    NEGOTIATE = 0x72,
    SESSION_SETUP = 0x73,
    LOGOFF = 0x74,
    TREE_CONNECTX = 0x75,
    NT_TRANS = 0xA0,
    NT_TRANS_SECONDARY = 0xA1,
    NT_CREATE = 0xA2,
    NT_CANCEL = 0xA4,
};
enum : uint16_t { SIGNED = 0x0004, STATUS32 = 0x4000, UNICODE = 0x8000 }; // flags2
enum : uint32_t {                                                         // capabilities
    CAP_UNICODE = 0x4,
    CAP_STATUS32 = 0x40,
    CAP_LARGE_WRITEX = 0x8000,
    CAP_UNIX = 0x800000,
    CAP_EXTENDED_SECURITY = 0x80000000
};
inline constexpr uint32_t MORE_PROCESSING = 0xC0000016, MORE_DATA = 0x80000005;
inline constexpr uint16_t ENCRYPTION_CONTEXT = 0x0107;

inline bool is_andx(uint8_t command) {
    static const std::set<uint8_t> all = {LOCKINGX,      OPENX,  READX,         WRITEX,
                                          SESSION_SETUP, LOGOFF, TREE_CONNECTX, NT_CREATE};
    return all.contains(command);
}

inline bool is_transaction(uint8_t command) {
    static const std::set<uint8_t> all = {TRANS,           TRANS2,           NT_TRANS,
                                          TRANS_SECONDARY, TRANS2_SECONDARY, NT_TRANS_SECONDARY};
    return all.contains(command);
}

// Numbers in what the client sent. Outside of it stands 0.
struct numbers {
    std::span<const uint8_t> bytes;
    uint8_t u8(size_t at) const { return at < bytes.size() ? bytes[at] : 0; }
    uint16_t u16(size_t at) const { return uint16_t(u8(at) | u8(at + 1) << 8); }
    uint32_t u32(size_t at) const { return u16(at) | uint32_t{u16(at + 2)} << 16; }
    uint32_t wide(size_t width, size_t at) const { return width == 2 ? u16(at) : u32(at); }
};

// Bytes written from front to back.
struct builder {
    DATA_BLOB out = {};
    builder &number(size_t width, uint64_t value) {
        for (; width-- > 0; value >>= 8)
            out.push_back(uint8_t(value));
        return *this;
    }
    builder &u8(uint8_t value) { return number(1, value); }
    builder &u16(uint16_t value) { return number(2, value); }
    builder &u32(uint32_t value) { return number(4, value); }
    builder &u64(uint64_t value) { return number(8, value); }
    builder &zeros(size_t count) { return number(count, 0); }
    builder &raw(std::span<const uint8_t> bytes) {
        data_blob_append(out, bytes);
        return *this;
    }
    builder &text(std::string_view value, bool unicode) {
        DATA_BLOB wire;
        convert_string_hmem(CHARSET_UNIX, unicode ? CHARSET_UTF16LE : CHARSET_DOS, bytes_of(value),
                            wire, true);
        return raw(wire).zeros(unicode ? 2 : 1);
    }
};

// Where the counts of a transaction's packet stand among its words: the two totals, then for
// parameters and for data number, place in the packet and, where there is one, place in the whole.
struct trans_layout {
    size_t width, totals, pieces;
    bool displaced;
    size_t params() const { return pieces; }
    size_t data() const { return pieces + (displaced ? 3 : 2) * width; }
};
inline constexpr trans_layout primary{2, 0, 18, false}, secondary{2, 0, 4, true},
    answered{2, 0, 6, true};
inline constexpr trans_layout nt_primary{4, 3, 19, false}, nt_secondary{4, 3, 11, true};

struct scripted { // an answer by heart
    uint32_t status = uint32_t(NT_STATUS_NOT_IMPLEMENTED);
    bool dos = false; // as in fake_reply
    DATA_BLOB first = {}, second = {};
};

struct transaction { // whose parts are still coming in
    uint8_t command;
    fake_trans trans;
    size_t total_params, total_data;
};

struct open_file {
    std::string name; // of a file
    fake_pipe pipe;
    std::deque<DATA_BLOB> messages; // that can be read
};

struct outgoing {
    DATA_BLOB packet;
    bool sealed; // to be
};
struct held_answer {
    uint16_t mid;
    std::vector<outgoing> packets;
};

struct connection {
    using replies = std::vector<fake_reply>;

    connection(fake_smb &server, int socket) : smb(server), fd(socket) {
        for (const auto &[user, account] : profile.users)
            passwords[user] = account.password;
    }

    fake_smb &smb;
    const int fd;
    fake_profile &profile = smb.profile;

    DATA_BLOB received; // and not yet looked at
    std::vector<held_answer> held;
    bool closing = false;

    // The packet in hand, from its SMB header on, and what the answer's header is to say.
    std::span<const uint8_t> packet;
    uint16_t flags2 = 0, tid = 0, uid = 0, mid = 0;
    uint8_t answer_command = 0, next_command = 0; // next: of a chain
    uint32_t number = 0;                          // signing

    bool negotiated = false;
    uint32_t capabilities = 0;
    size_t client_buffer = 0xFFFF;
    std::set<uint16_t> trees = {}, sessions = {0};
    std::optional<uint16_t> pid = {};
    uint16_t last_tid = 0, last_uid = 99, last_fnum = 0x4000;
    std::array<uint8_t, 8> challenge = {};

    DATA_BLOB mac_key = {};
    uint32_t next_number = 0;

    std::unique_ptr<test_logon> logon = {}, starting = {};
    std::unique_ptr<test_logon> sealing = {}; // both ways, once it is there
    bool seal_next = false;                   // begin with it

    std::map<std::string, std::string> passwords = {}; // as far as they are noted
    std::map<uint16_t, open_file> files = {};
    std::map<uint16_t, transaction> transactions = {};

    void fault(const std::string &text) {
        smb.faults_ += text + "\n";
        if (smb.log)
            smb.log("fault " + text);
    }
    void expect(bool sound, const char *text) {
        if (!sound)
            fault(format_string("%02x: %s", answer_command, text));
    }
    void note(const std::string &line) {
        smb.logged.push_back(line);
        if (smb.log)
            smb.log(line);
    }

    void run();
    void take(std::span<const uint8_t> whole);
    void take_smb(DATA_BLOB whole);
    bool open_sealed(DATA_BLOB &whole);
    std::optional<fake_request> cut_request(size_t &at);
    void session_request(std::span<const uint8_t> whole);
    void check_header();
    void check_signature(std::span<const uint8_t> whole);
    std::array<uint8_t, 8> signature(std::span<const uint8_t> smb_packet, uint32_t seqnum) const;

    replies answer(const fake_request &request);
    void note_passwords();
    scripted next_of_script(const std::string &kind, const DATA_BLOB &first,
                            const DATA_BLOB &second);
    DATA_BLOB frame(const std::vector<std::pair<uint8_t, fake_reply>> &members) const;
    void send(DATA_BLOB packet);
    void flush();

    replies negotiate(const fake_request &request);
    replies session_setup(const fake_request &request);
    fake_reply logged_on(const std::string &user, NTSTATUS status, const DATA_BLOB *blob);
    void start_signing(const secret &key, std::span<const uint8_t> response);
    replies log_off(const fake_request &request);
    replies tree_connect(const fake_request &request);
    replies tree_disconnect(const fake_request &request);
    replies echo(const fake_request &request);
    replies nt_create(const fake_request &request);
    replies open_x(const fake_request &request);
    replies read_x(const fake_request &request);
    replies write_x(const fake_request &request);
    replies locking_x(const fake_request &request);
    replies close_file(const fake_request &request);

    std::optional<uint16_t> open(std::string name, bool create);
    uint32_t read_pipe(open_file &pipe, size_t size, DATA_BLOB &data);

    replies transact(const fake_request &request);
    void collect(transaction &running, const trans_layout &layout, numbers words, bool first);
    fake_trans_reply perform(uint8_t command, const fake_trans &trans);
    fake_trans_reply change_password(const fake_trans &trans);
    fake_trans_reply start_encryption(const fake_trans &trans);
    replies pieces(uint8_t command, const fake_trans_reply &reply) const;

    // A text of the byte area; UTF-16 begins at even places of the packet.
    std::string text(const fake_request &request, size_t &at, bool unicode) const;
};

} // namespace fake
