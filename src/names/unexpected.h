#pragma once
// Packets that came to another process than the one that waits for them: the name daemon stores
// what nobody asked it for, and others look here. Anybody on the network may have filled the store,
// so who looks says what a packet must fulfil.
#include "names/nmb_socket.h"

void unexpected_packet(const packet_record &packet);
void clear_unexpected(time_t now); // drops what is older than 15 seconds, as often as that at most

// The response with this number, or the datagram for this mailslot. Its time is that of its
// storing. It stays in the store.
std::optional<packet_record> receive_unexpected(int packet_type, uint16_t trn_id,
                                                const std::string &mailslot,
                                                const packet_condition &condition = {});
