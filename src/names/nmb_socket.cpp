#include "names/nmb_socket.h"

#include "base/debug.h"
#include "evhub/select.h"
#include "evhub/socket_names.h"
#include "evhub/util_sock.h"
#include "names/unexpected.h"

#include <cerrno>
#include <cstring>

bool send_packet(const packet_record &packet) {
    const DATA_BLOB bytes = build_packet(packet, 1024);
    if (bytes.empty())
        return false;
    const std::string ip = print_in_addr(packet.ip);
    DEBUG(5, "Sending a packet of len %d to (%s) on port %d\n", int(bytes.size()), ip.c_str(),
          packet.port);
    sockaddr_storage to = in_addr_to_sockaddr_storage(packet.ip);
    set_sockaddr_port(to, packet.port);
    for (int tries = 0; tries < 5; tries++) {
        if (sendto(packet.send_fd, bytes.data(), bytes.size(), 0,
                   reinterpret_cast<const sockaddr *>(&to), sockaddr_length(to)) >= 0)
            return true;
        if (errno != ECONNREFUSED) // which an earlier datagram may have left behind
            break;
    }
    DEBUG(0, "Packet send failed to %s(%d) ERRNO=%s\n", ip.c_str(), packet.port, strerror(errno));
    return false;
}

std::optional<packet_record> read_packet(int fd, int packet_type) {
    uint8_t buffer[576];
    sockaddr_storage from;
    const ssize_t length = read_udp_v4_socket(fd, buffer, sizeof buffer, from);
    if (length < 12)
        return {};
    const in_addr ip = reinterpret_cast<const sockaddr_in &>(from).sin_addr;
    auto packet = parse_packet({buffer, size_t(length)}, packet_type, ip, get_sockaddr_port(from));
    if (packet) {
        packet->recv_fd = fd;
        DEBUG(5, "Received a packet of len %d from (%s) port %d\n", int(length),
              print_in_addr(ip).c_str(), packet->port);
    }
    return packet;
}

std::optional<packet_record> receive_packet(int fd, int packet_type, int timeout_ms) {
    evhub_fdset set;
    set.add(fd, EVHUB_FD_READ);
    const timeval timeout{timeout_ms / 1000, timeout_ms % 1000 * 1000};
    const int ready = sys_select_intr(set, &timeout);
    if (ready == -1)
        DEBUG(0, "select returned -1, errno = %s (%d)\n", strerror(errno), errno);
    return ready > 0 ? read_packet(fd, packet_type) : std::nullopt;
}

std::optional<packet_record> receive_nmb_packet(int fd, int timeout_ms, uint16_t trn_id,
                                                const packet_condition &condition) {
    auto packet = receive_packet(fd, NMB_PACKET, timeout_ms);
    if (packet && packet->nmb().response && packet->nmb().name_trn_id == trn_id &&
        (!condition || condition(*packet)))
        return packet;
    return receive_unexpected(NMB_PACKET, trn_id, {}, condition);
}

std::optional<packet_record> receive_dgram_packet(int fd, int timeout_ms,
                                                  const std::string &mailslot,
                                                  const packet_condition &condition) {
    auto packet = receive_packet(fd, DGRAM_PACKET, timeout_ms);
    if (packet && match_mailslot_name(packet->dgram(), mailslot) &&
        (!condition || condition(*packet)))
        return packet;
    return receive_unexpected(DGRAM_PACKET, 0, mailslot, condition);
}
