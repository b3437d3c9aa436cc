#pragma once
// A scripted SMB server for tests, fuzzers and tests/fake_server.cpp. It frames and reads packets
// by itself, not by smb/pdu.h, so that a wrong offset in the client does not cancel out, and checks
// every request: whatever is wrong with one comes back from finish().
//
//     fake_smb server({.users = {{"games", {"OldPass1"}}}});
//     cli->fd.reset(server.client_fd());
//     ...
//     EXPECT_EQ(server.finish(), "");
#include "auth/testing.h"
#include "base/data_blob.h"
#include "base/test_server.h"

#include <deque>
#include <functional>
#include <initializer_list>
#include <map>
#include <optional>
#include <string>
#include <vector>

struct fake_profile {
    uint16_t dialect = 9;                                   // index of the reply
    uint8_t security = 3;                                   // | 4: signing, | 8: required
    uint32_t capabilities = 0x8000C05C, max_buffer = 16644; // top bit: extended security
    uint16_t max_mpx = 50, rap_status = 0;                  // status: told to a right change
    std::map<std::string, test_account> users = {};
    std::map<std::string, DATA_BLOB> files = {};
    std::string lanman = "TestServer";
    DATA_BLOB session_answer{0x82, 0, 0, 0};
    uint32_t sealing_lacks = 0; // flags of NTLMSSP, when whole packets are to be sealed
    size_t hold = 1; // answers wait until so many requests are there, or 50 ms; the last goes first
    unsigned delay = 0; // milliseconds before each packet
};

struct fake_request {
    uint8_t command;
    uint16_t flags2, tid, uid, mid;
    DATA_BLOB words, bytes;
};
struct fake_reply {
    uint32_t status = 0;
    DATA_BLOB words = {}, bytes = {};
    bool dos = false; // the status is class << 16 | code
    bool bad_signature = false;
    bool close = false; // the connection ends instead
    std::optional<uint16_t> mid = {};
};

struct fake_trans {
    std::string name;
    std::vector<uint16_t> setup;
    uint16_t function;
    DATA_BLOB params, data;
    uint32_t max_params, max_data;
};
struct fake_trans_reply {
    uint32_t status = 0;
    bool dos = false; // as above
    DATA_BLOB params = {}, data = {};
    std::vector<size_t> cuts = {}; // places in the data where a new packet begins
    std::function<void(size_t packet, DATA_BLOB &words)> spoil = {};
};

// What was written into a pipe gives what can be read. Empty: a read that found nothing left. It
// may throw a fake_trans_reply, which goes out instead.
using fake_pipe = std::function<DATA_BLOB(std::span<const uint8_t>)>;

DATA_BLOB fake_words(std::initializer_list<uint16_t> words);

namespace fake {
struct connection;
}

class fake_smb {
  public:
    explicit fake_smb(fake_profile profile = {});
    ~fake_smb();

    // Hooks come before the first use of client_fd. They run in the server's process.
    using answer = std::function<std::vector<fake_reply>(const fake_request &)>;
    using trans_answer = std::function<fake_trans_reply(const fake_trans &)>;
    void on(uint8_t command, answer hook);
    void on_trans(uint8_t command, uint16_t code, // first setup word, NT function or RAP opcode
                  trans_answer hook);
    void on_pipe(const std::string &name, std::function<fake_pipe()> open); // once for each open
    void raw(uint8_t command, DATA_BLOB packet); // sent before the answer to this command
    // Answers by heart, from the first tree on: a line "KIND CODE STATUS FIRST SECOND" for each
    // request. KIND is smb, trans2, nt or rap; CODE the command in hexadecimal, or setup word,
    // function or opcode; STATUS a number, or CLASS/CODE of a DOS error; FIRST and SECOND are words
    // and bytes, or parameters and data, in hexadecimal, "-" for none. What came is logged as
    // "request KIND CODE FIRST SECOND". A request of another kind is not implemented.
    void script(std::vector<std::string> lines);

    int client_fd();      // starts the server; the client's end, for cli_state::fd
    int serve(int fd);    // here, until the other side closes: for a program
    std::string finish(); // waits for the end: what was wrong with the client's packets, in lines

    fake_profile profile; // the server works on this one: pipes find the users here
    // Told at once, before the answer goes out: "logon USER STATUS", "password USER NEW", "fault
    // TEXT".
    std::function<void(const std::string &line)> log;

    // After finish:
    std::vector<fake_request> seen;
    std::vector<std::string> logged; // the lines of log, without faults
    DATA_BLOB said;                  // all that the server sent, a seed for the fuzzer

  private:
    friend struct fake::connection;
    std::map<uint8_t, answer> commands_;
    std::map<std::pair<uint8_t, uint16_t>, trans_answer> transactions_;
    std::map<std::string, std::function<fake_pipe()>> pipes_;
    std::multimap<uint8_t, DATA_BLOB> raw_;
    std::optional<std::deque<std::string>> script_;
    std::string faults_;
    std::optional<test_server> child_;
};
