#pragma once
// Sending and receiving packets of the NetBIOS services.
#include "names/nmb_packet.h"

#include <functional>

// Where questions go and how long an answer may take. Tests set others.
struct nmb_transport_settings {
    uint16_t port = 137;
    int broadcast_ms = 250, unicast_ms = 2000;
};
inline nmb_transport_settings nmb_transport;

// What a packet must fulfil beyond its number or mailslot; otherwise it counts as not there.
using packet_condition = std::function<bool(const packet_record &)>;

bool send_packet(const packet_record &packet); // from its send_fd to its address
std::optional<packet_record> read_packet(int fd, int packet_type);
std::optional<packet_record> receive_packet(int fd, int packet_type, int timeout_ms);
// The response with this number, the datagram for this mailslot: from the socket or, when nothing
// fitting comes there in time, from the store of unexpected packets.
std::optional<packet_record> receive_nmb_packet(int fd, int timeout_ms, uint16_t trn_id,
                                                const packet_condition &condition = {});
std::optional<packet_record> receive_dgram_packet(int fd, int timeout_ms,
                                                  const std::string &mailslot,
                                                  const packet_condition &condition = {});
