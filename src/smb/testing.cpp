/*
 * Gives the scripted server its hooks, runs it in a child process and brings back what it saw.
 * client_fd starts the child, which serves the connection and then packs faults, sent bytes, log
 * lines and requests into one text; finish waits for that text and unpacks it into the same
 * members here. Both must therefore keep one order of pieces. The protocol itself is handled by
 * fake::connection.
 */
#include "smb/testing.h"

#include "smb/fake_connection.h"

#include <cstring>

DATA_BLOB fake_words(std::initializer_list<uint16_t> words) {
    DATA_BLOB bytes;
    // Low byte first, as SMB words go over the wire: 0x1234 gives 34 12.
    for (uint16_t word : words)
        data_blob_append(bytes, std::array{uint8_t(word), uint8_t(word >> 8)});
    return bytes;
}

fake_smb::fake_smb(fake_profile p) : profile(std::move(p)) {}
fake_smb::~fake_smb() = default;

void fake_smb::on(uint8_t command, answer hook) { commands_[command] = std::move(hook); }
void fake_smb::on_trans(uint8_t command, uint16_t code, trans_answer hook) {
    transactions_[{command, code}] = std::move(hook);
}
void fake_smb::on_pipe(const std::string &name, std::function<fake_pipe()> open) {
    pipes_[name] = std::move(open);
}
// A multimap, so several packets for one command are all kept, in the order of the calls.
void fake_smb::raw(uint8_t command, DATA_BLOB packet) { raw_.emplace(command, std::move(packet)); }

void fake_smb::script(std::vector<std::string> lines) {
    script_.emplace(lines.begin(), lines.end());
}

int fake_smb::serve(int fd) {
    fake::connection(*this, fd).run();
    return faults_.empty() ? 0 : 1;
}

// What the child saw comes back as one text: pieces, each after its length.
namespace {
struct parcel {
    std::string text;
    void put(std::string_view piece) {
        // The length goes in the machine's own byte order, as both ends are the same program.
        const uint64_t size = piece.size();
        text.append(reinterpret_cast<const char *>(&size), sizeof size).append(piece);
    }
    void put(const DATA_BLOB &piece) {
        put({reinterpret_cast<const char *>(piece.data()), piece.size()});
    }
    std::string take() {
        uint64_t size = 0;
        if (text.size() >= sizeof size)
            memcpy(&size, text.data(), sizeof size);
        const std::string piece = text.size() >= sizeof size ? text.substr(sizeof size, size) : "";
        text.erase(0, sizeof size + size);
        return piece;
    }
    DATA_BLOB take_blob() {
        const std::string piece = take();
        return {piece.begin(), piece.end()};
    }
};
} // namespace

int fake_smb::client_fd() {
    child_.emplace([this](int fd, std::string &note) {
        serve(fd);
        parcel out;
        out.put(faults_);
        out.put(said);
        // The count tells finish where the log ends; the requests after it need none, as they run
        // to the end of the text.
        out.put(std::to_string(logged.size()));
        for (const std::string &line : logged)
            out.put(line);
        for (const fake_request &request : seen) {
            out.put(fake::builder()
                        .u8(request.command)
                        .u16(request.flags2)
                        .u16(request.tid)
                        .u16(request.uid)
                        .u16(request.mid)
                        .out);
            out.put(request.words);
            out.put(request.bytes);
        }
        note = out.text;
    });
    // The caller owns the descriptor from here on.
    return child_->client.release();
}

std::string fake_smb::finish() {
    parcel in{child_->finish()};
    // Even a run without faults sends length fields, so an empty text means that the child never
    // wrote its note.
    if (in.text.empty())
        return "the server did not come to its end\n";
    faults_ = in.take();
    said = in.take_blob();
    logged.clear();
    for (int lines = std::stoi(in.take()); lines > 0; lines--)
        logged.push_back(in.take());
    seen.clear();
    while (!in.text.empty()) {
        const DATA_BLOB header = in.take_blob();
        const fake::numbers head{header};
        // Braces evaluate from left to right, so the words are taken before the bytes, as they
        // were put. The offsets 0, 1, 3, 5 and 7 follow from one u8 and four u16.
        seen.push_back({head.u8(0), head.u16(1), head.u16(3), head.u16(5), head.u16(7),
                        in.take_blob(), in.take_blob()});
    }
    return faults_;
}
