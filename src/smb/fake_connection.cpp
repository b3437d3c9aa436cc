// Packets: their frames, numbers, signatures and seals. What the server does with them stands in
// fake_answers.cpp.
#include "smb/fake_connection.h"

#include "auth/ntlmssp_sign.h"
#include "base/smberr.h"
#include "base/system.h"
#include "crypto/hash.h"

#include <cstring>
#include <poll.h>

namespace fake {

// ---- the stream

void connection::run() {
    uint8_t buffer[65536];
    while (!closing) {
        pollfd ready{fd, POLLIN, 0};
        // Without held answers this waits for as long as it takes. With some, 50 ms of silence
        // send them off, even if fewer than profile.hold have gathered. Otherwise a client that
        // waits for one of them before it goes on would wait for ever.
        if (poll(&ready, 1, held.empty() ? -1 : 50) == 0) {
            flush();
            continue;
        }
        const ssize_t got = sys_read(fd, buffer, sizeof buffer);
        if (got <= 0)
            break;
        data_blob_append(received, std::span(buffer, size_t(got)));
        while (!closing && received.size() >= 4) {
            // The frame's first byte is the type, the other three are the length without the
            // frame: 00 00 00 23 makes 4 + 35 = 39 bytes. Until that many are there, the rest
            // stays in `received` for the next read.
            const size_t size = 4 + (get_be32(received.data()) & 0xFFFFFF);
            if (received.size() < size)
                break;
            // A copy, because take() works on a view and the erase moves the bytes behind it.
            const DATA_BLOB whole(received.begin(), received.begin() + ssize_t(size));
            received.erase(received.begin(), received.begin() + ssize_t(size));
            take(whole);
        }
    }
    if (!received.empty() && !closing)
        fault("the last packet is cut");
}

void connection::send(DATA_BLOB packet) {
    msleep(profile.delay);
    // Noted before it is written, so `said` also has a packet that the client no longer took.
    data_blob_append(smb.said, packet);
    for (size_t done = 0; done < packet.size();) {
        // A socket may take less than it is given, hence the loop. MSG_NOSIGNAL turns a client
        // that has gone into an error here instead of a SIGPIPE that ends the test.
        const ssize_t put = ::send(fd, packet.data() + done, packet.size() - done, MSG_NOSIGNAL);
        if (put <= 0) {
            closing = true;
            return;
        }
        done += size_t(put);
    }
}

void connection::flush() {
    // The latest answer goes first, so that a client has to match them by multiplex id: held for
    // 1, 2, 3, they leave as 3, 2, 1. The packets within one answer keep their order.
    for (auto answer = held.rbegin(); answer != held.rend(); answer++)
        for (outgoing &part : answer->packets) {
            // Sealing waits until now because NTLMSSP numbers its packets and its cipher runs on
            // from one to the next. They must be sealed in the order in which they leave, which is
            // not the order in which they were framed.
            if (part.sealed) {
                // The 4 bytes of the frame and the 4 of "\xFFSMB" stay out of the seal. The rest
                // is sealed in place, and the signature then goes in front of it.
                const auto plain = std::span(part.packet).subspan(8);
                ntlmssp_signature mac{};
                if (ntlmssp_seal_packet(*sealing->ntlmssp, plain, plain, mac) != NT_STATUS_OK)
                    fault("the answer cannot be sealed");
                builder wrapped;
                wrapped.zeros(4).u8(0xFF).u8('E').u16(ENCRYPTION_CONTEXT).raw(mac).raw(plain);
                put_be32(wrapped.out.data(), uint32_t(wrapped.out.size() - 4));
                part.packet = wrapped.out;
            }
            send(part.packet);
        }
    held.clear();
}

void connection::take(std::span<const uint8_t> whole) {
    // Faults found before a command is known are reported with 00, not with the command of the
    // packet before.
    answer_command = 0;
    switch (whole[0]) {
    case 0x00:
        return take_smb({whole.begin(), whole.end()});
    case 0x81:
        return session_request(whole);
    case 0x85:
        return;
    default:
        fault(format_string("a session packet of type %02x", whole[0]));
    }
}

void connection::session_request(std::span<const uint8_t> whole) {
    // Two names of 34 bytes after the 4 of the frame, at 4 and at 38. Each is a length of 0x20, 32
    // letters and a zero: the first has its letters at 5 to 36 and its zero at 37.
    expect(whole.size() == 72, "the session request has no 68 bytes");
    for (size_t name : {4, 38}) {
        expect(whole.size() > name + 33 && whole[name] == 0x20 && whole[name + 33] == 0,
               "a NetBIOS name without its frame");
        for (size_t i = name + 1; i < std::min(name + 33, whole.size()); i++)
            expect(whole[i] >= 'A' && whole[i] <= 'P', "a NetBIOS name with other letters");
    }
    send(profile.session_answer);
    // An empty answer in the profile stands for a server that hangs up without a word.
    closing = profile.session_answer.empty();
}

// ---- packets

bool connection::open_sealed(DATA_BLOB &whole) {
    // 4 bytes of frame, 4 of mark and context, 16 of signature, then at least 4 sealed ones.
    // flush() writes the same layout.
    expect(whole.size() >= 28, "a sealed packet is too short");
    if (whole.size() < 28)
        return false;
    expect(get_le16(&whole[6]) == ENCRYPTION_CONTEXT, "another encryption context");
    const auto body = std::span(whole).subspan(24);
    if (ntlmssp_unseal_packet(*sealing->ntlmssp, body, body, std::span(whole).subspan(8, 16)) !=
        NT_STATUS_OK) {
        fault("a sealed packet cannot be opened");
        return false;
    }
    // Puts back the header's start, which was never sealed, so that the caller goes on as with a
    // packet in clear. The length in the frame stays 0, since take_smb() skips it.
    whole = builder().zeros(4).u8(0xFF).raw(bytes_of("SMB")).raw(body).out;
    return true;
}

void connection::take_smb(DATA_BLOB whole) {
    // The switch comes with the packet after the one that agreed on it. The answer to that one was
    // still marked as not sealed when it was framed, and stays so even if it is held.
    if (std::exchange(seal_next, false))
        sealing = std::move(starting);
    if (whole.size() > 8 && whole[4] == 0xFF && whole[5] == 'E') {
        expect(sealing != nullptr, "sealed without having started");
        if (!sealing || !open_sealed(whole)) {
            closing = true;
            return;
        }
    } else {
        expect(!sealing, "in clear, although sealed packets were agreed");
    }
    packet = std::span(whole).subspan(4);
    // 35 bytes are the least: 32 of header, a word count of 0 and a byte count of 0.
    if (packet.size() < 35 || memcmp(packet.data(), "\xFFSMB", 4) != 0) {
        fault("no SMB packet");
        closing = true;
        return;
    }
    const numbers header{packet};
    answer_command = packet[4];
    flags2 = header.u16(10);
    tid = header.u16(24);
    uid = header.u16(28);
    mid = header.u16(30);
    check_header();
    // A wrong signature sets `closing`, and then the loop over the commands below does not begin.
    check_signature(packet);

    std::vector<outgoing> out;
    // Raw packets go out as they stand, ahead of the real answer and never sealed. They are looked
    // up by the first command of a chain only.
    for (auto [at, end] = smb.raw_.equal_range(answer_command); at != end; at++)
        out.push_back({at->second, false});
    // A chain is one packet with several commands, and so is the answer. It ends with a failure.
    std::vector<std::pair<uint8_t, fake_reply>> members;
    replies last;
    for (size_t at = 32; at && !closing;) {
        const auto request = cut_request(at);
        if (!request)
            return;
        smb.seen.push_back(*request);
        answer_command = request->command;
        last = answer(*request);
        note_passwords();
        if (last.empty())
            break;
        members.emplace_back(answer_command, last.front());
        // Only errors end the chain. A warning such as MORE_DATA, 0x80000005, lies below the limit
        // and lets the next command run.
        if (last.front().dos || last.front().status >= 0xC0000000)
            break;
    }
    if (!last.empty() && !last.front().close)
        out.push_back({frame(members), sealing != nullptr});
    // Further replies belong to the last command and travel as packets of their own. The first one
    // that closes the connection cuts off those behind it.
    for (size_t i = 1; i < last.size() && !last[i].close; i++)
        out.push_back({frame({{answer_command, last[i]}}), sealing != nullptr});
    closing = closing || std::ranges::any_of(last, &fake_reply::close);
    if (!out.empty())
        held.push_back({mid, std::move(out)});
    if (closing || held.size() >= profile.hold)
        flush();
}

// The command whose words begin at `at`, which moves on to the next one, or to 0.
std::optional<fake_request> connection::cut_request(size_t &at) {
    const numbers all{packet};
    // The header names only the first command, at 32. The later ones were named by the AndX words
    // before them, which the previous call kept in next_command.
    const uint8_t command = at == 32 ? answer_command : next_command;
    const size_t words = at + 1, word_bytes = 2 * size_t{all.u8(at)};
    // `numbers` gives 0 beyond the packet, so these reads need no check first. With 2 words at 32,
    // the words begin at 33, the byte count at 37 and the bytes at 39.
    const size_t bytes = words + word_bytes + 2, count = all.u16(bytes - 2);
    const bool more = is_andx(command) && word_bytes >= 4 && all.u8(words) != 0xFF;
    const size_t next = more ? all.u16(words + 2) : 0;
    // The last byte area reaches the end. Its count has 16 bits, large writes have more.
    const size_t end = more ? bytes + count : packet.size();
    const char *fault = nullptr;
    if (bytes > packet.size())
        fault = "the words go beyond the packet";
    else if (uint16_t(end - bytes) != count || end > packet.size())
        fault = "the byte count does not fit the packet";
    else if (more && (next < end || next + 3 > packet.size()))
        fault = "a wrong AndX offset";
    if (fault) {
        expect(false, fault);
        closing = true;
        return {};
    }
    fake_request request{command, flags2, tid, uid, mid, {}, {}};
    data_blob_append(request.words, packet.subspan(words, word_bytes));
    data_blob_append(request.bytes, packet.subspan(bytes, end - bytes));
    next_command = all.u8(words);
    at = next;
    return request;
}

void connection::check_header() {
    const uint8_t command = answer_command;
    const bool more = command == TRANS_SECONDARY || command == TRANS2_SECONDARY ||
                      command == NT_TRANS_SECONDARY || command == NT_CANCEL;
    // An id is in use while its transaction is incomplete or its answer is held. The commands in
    // `more` refer to an earlier request and so may repeat its id.
    const bool used = transactions.contains(mid) ||
                      std::ranges::any_of(held, [&](auto &answer) { return answer.mid == mid; });
    expect(mid != 0 && mid != 0xFFFF, "a multiplex id that stands for something else");
    expect(more || !used, "a multiplex id that is in use");

    const uint16_t process = numbers{packet}.u16(26);
    // The first packet sets the process id. After a fault the new one counts, so a single change
    // is reported once.
    expect(process == pid.value_or(process), "another process id");
    pid = process;
    expect(sessions.contains(uid), "a user id that nobody gave");
    static const std::set<uint8_t> without_tree = {ECHO,   TREE_CONNECT,  NEGOTIATE, SESSION_SETUP,
                                                   LOGOFF, TREE_CONNECTX, NT_CANCEL};
    expect(without_tree.contains(command) || trees.contains(tid), "a tree id that nobody gave");
    expect(command != NEGOTIATE || (tid == 0 && !negotiated), "a negotiation in the wrong place");
    expect(command == NEGOTIATE || negotiated, "nothing is negotiated");
    if (negotiated) {
        expect(!(flags2 & UNICODE) || capabilities & CAP_UNICODE, "Unicode was not agreed");
        expect(!(flags2 & STATUS32) || capabilities & CAP_STATUS32, "NT status was not agreed");
    }
    expect(packet.size() <= profile.max_buffer ||
               (command == WRITEX && capabilities & CAP_LARGE_WRITEX),
           "more than the server's buffer holds");
}

// ---- signatures

std::array<uint8_t, 8> connection::signature(std::span<const uint8_t> smb_packet,
                                             uint32_t seqnum) const {
    std::array<uint8_t, 16> digest;
    // The 8 bytes at 14, where the signature stands, are left out, and the sequence number is
    // hashed in their place. So it does not matter what they hold when this is called.
    md5(digest, {mac_key, smb_packet.first(14), builder().u64(seqnum).out, smb_packet.subspan(22)});
    std::array<uint8_t, 8> half;
    std::copy_n(digest.begin(), 8, half.begin());
    return half;
}

void connection::check_signature(std::span<const uint8_t> smb_packet) {
    const auto sent = smb_packet.subspan(14, 8);
    if (mac_key.empty()) {
        number = 0;
        const bool placeholder = memcmp(sent.data(), "BSRSPYL ", 8) == 0;
        expect(placeholder ? (flags2 & SIGNED) && (profile.security & 0xC)
                           : all_zero(sent) && !(flags2 & SIGNED),
               "a signature before there is a key");
        return;
    }
    number = next_number;
    // A request and its answer take a number each: request 2 is answered with 3, and the next
    // request has 4. frame() relies on `number` for this.
    next_number += 2;
    expect(flags2 & SIGNED, "not marked as signed");
    if (std::ranges::equal(signature(smb_packet, number), sent))
        return;
    fault(format_string("%02x: a wrong signature, number %u", answer_command, number));
    closing = true;
}

void connection::start_signing(const secret &key, std::span<const uint8_t> response) {
    // The first key stays for the whole connection; later logons do not replace it.
    if (!mac_key.empty() || key.empty() || !(profile.security & 0xC) || !(flags2 & SIGNED))
        return;
    mac_key.assign(key.bytes().begin(), key.bytes().end());
    data_blob_append(mac_key, response);
    // The request that brought the key counts as 0, set in check_signature(), and its answer as 1.
    // This must therefore run before that answer is framed.
    next_number = 2;
}

std::string connection::text(const fake_request &request, size_t &at, bool unicode) const {
    const size_t area = 33 + request.words.size() + 2;
    const size_t width = unicode ? 2 : 1;
    // Evenness counts from the SMB header, not from the byte area. After 3 words the area begins
    // at 33 + 6 + 2 = 41, so a UTF-16 text at 0 really starts at 1.
    if (unicode && (area + at) % 2)
        at++;
    const size_t begin = std::min(at, request.bytes.size());
    size_t end = begin;
    while (end + width <= request.bytes.size() &&
           !all_zero(std::span(request.bytes).subspan(end, width)))
        end += width;
    // Steps over the terminator, ready for the next text. Without one this may lie beyond the
    // area, and the next call then finds an empty text.
    at = end + width;
    const auto wire = std::span(request.bytes).subspan(begin, end - begin);
    DATA_BLOB out;
    convert_string_hmem(unicode ? CHARSET_UTF16LE : CHARSET_DOS, CHARSET_UNIX, wire, out, true);
    return {out.begin(), out.end()};
}

DATA_BLOB connection::frame(const std::vector<std::pair<uint8_t, fake_reply>> &members) const {
    const fake_reply &last = members.back().second; // carries the status
    uint32_t status = last.status;
    uint16_t answer_flags2 = uint16_t((flags2 & (UNICODE | 0x0801)) | STATUS32);
    if (last.dos || !(flags2 & STATUS32)) {
        // A DOS reply keeps its class above its code: 0x00010002 is class 1, code 2. On the wire
        // the class comes first and the code in the upper half, which makes 0x00020001.
        uint8_t cls = uint8_t(status >> 16);
        uint32_t code = uint16_t(status);
        if (!last.dos && status != 0)
            ntstatus_to_dos(NTSTATUS{status}, cls, code);
        status = cls | code << 16;
        answer_flags2 &= uint16_t(~STATUS32);
    }
    if (!mac_key.empty())
        answer_flags2 |= SIGNED;
    builder out;
    out.zeros(4).u8(0xFF).raw(bytes_of("SMB")).u8(members.front().first).u32(status);
    out.u8(0x80).u16(answer_flags2).zeros(12);
    out.u16(tid).u16(*pid).u16(uid).u16(last.mid.value_or(mid));
    size_t previous = 0;
    for (const auto &[command, reply] : members) {
        // 0 means no member yet, since the header already fills 36 bytes. The link is written into
        // the words of the member before, so that one needs at least two words.
        if (previous) {
            out.zeros(-out.out.size() % 4); // counts from the SMB header as well
            out.out[previous + 1] = command;
            put_le16(&out.out[previous + 3], uint16_t(out.out.size() - 4));
        }
        previous = out.out.size();
        out.u8(uint8_t(reply.words.size() / 2)).raw(reply.words);
        out.u16(uint16_t(reply.bytes.size())).raw(reply.bytes);
    }
    const auto smb_packet = std::span(out.out).subspan(4);
    put_be32(out.out.data(), uint32_t(smb_packet.size()));
    if (!mac_key.empty()) {
        // Signed last, because the hash covers the length of each part, the links and the flags
        // written above.
        const auto mac = signature(smb_packet, number + 1);
        std::copy(mac.begin(), mac.end(), smb_packet.begin() + 14);
        smb_packet[14] ^= last.bad_signature;
    }
    return out.out;
}

} // namespace fake
