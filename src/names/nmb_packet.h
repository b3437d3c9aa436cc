#pragma once
// Packets of the NetBIOS name service and the datagram service (RFC 1002), read from bytes that
// anybody may have sent, and written.
#include "names/nmb_name.h"

#include <ctime>
#include <netinet/in.h>
#include <variant>
#include <vector>

struct nmb_record {
    nmb_name rr_name;
    uint16_t rr_type = 0, rr_class = 0;
    uint32_t ttl = 0;
    DATA_BLOB rdata; // at most 576 bytes
};

enum : uint16_t { NMB_TYPE_ADDRESS = 0x20, NMB_TYPE_STATUS = 0x21, NMB_CLASS_IN = 1 };

struct nmb_packet {
    uint16_t name_trn_id = 0;
    uint8_t opcode = 0; // 0: a question or its answer
    bool response = false, bcast = false, rec_avail = false, rec_des = false;
    bool trunc = false, auth = false;
    uint8_t rcode = 0;
    uint16_t qdcount = 0; // only the first question is ever read or written
    nmb_name q_name;
    uint16_t q_type = 0, q_class = 0;
    std::vector<nmb_record> answers, nsrecs, additional;
};

struct dgram_packet {
    uint8_t msg_type = 0;
    uint8_t node_type = 0; // 0 to 3
    bool first = false, more = false;
    uint16_t dgm_id = 0;
    in_addr source_ip{};
    uint16_t source_port = 0;
    uint16_t dgm_length = 0; // as read; written is what it comes to
    uint16_t packet_offset = 0;
    nmb_name source_name, dest_name;
    DATA_BLOB data; // 1 to 576 bytes
};

enum : int { NMB_PACKET, DGRAM_PACKET }; // the kinds, which are the places in the body

struct packet_record {
    in_addr ip{}; // of the other side, as the port
    uint16_t port = 0;
    int recv_fd = -1, send_fd = -1;
    time_t timestamp = 0;
    std::variant<nmb_packet, dgram_packet> body;

    int packet_type() const { return int(body.index()); }
    const nmb_packet &nmb() const { return std::get<nmb_packet>(body); }
    const dgram_packet &dgram() const { return std::get<dgram_packet>(body); }
};

std::optional<packet_record> parse_packet(std::span<const uint8_t> buffer, int packet_type,
                                          in_addr ip, uint16_t port);
// Empty when a name-service packet would be longer than the limit, if there is one.
DATA_BLOB build_packet(const packet_record &packet, size_t limit = 0);

inline packet_record copy_packet(packet_record packet) { // belongs to no socket
    packet.recv_fd = packet.send_fd = -1;
    return packet;
}
inline void free_packet(std::optional<packet_record> &packet) { packet.reset(); }

// Does a datagram write to this mailslot?
bool match_mailslot_name(const dgram_packet &packet, std::string_view mailslot);
void debug_nmb_packet(const packet_record &packet);

// A record as the name daemon takes it to send it.
std::array<uint8_t, 816> packet_image(const packet_record &packet);
