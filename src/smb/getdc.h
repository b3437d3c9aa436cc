#pragma once
// Asks one domain controller for its name by a datagram, which the name daemon sends and whose
// answer it stores: ask, wait a little, then look.
#include "messaging/messages.h"
#include "names/netlogon_ping.h"
#include "names/nmb_packet.h"

#include <sys/socket.h>

// Only controllers with an IPv4 address can be asked. Without a SID any domain of the name will do.
bool send_getdc_request(messaging_context *msg_ctx, const sockaddr_storage &controller,
                        const std::string &domain, const dom_sid *sid, uint32_t nt_version);
bool receive_getdc_response(const sockaddr_storage &controller, const std::string &domain,
                            uint32_t &nt_version, std::string &name,
                            netlogon_samlogon_response *response = nullptr);

// ---- the pieces

// A message for the domain's controllers, as the daemon gets it; none when it is too long.
std::optional<packet_record> getdc_packet(in_addr controller, const std::string &domain,
                                          std::span<const uint8_t> message);
// What was written to a mailslot. None: it is no such datagram.
std::optional<std::span<const uint8_t>> read_mailslot_write(std::span<const uint8_t> datagram);
