#include "smb/getdc.h"

#include "base/debug.h"
#include "base/system.h"
#include "config/pidfile.h"
#include "config/util_names.h"
#include "evhub/socket_names.h"
#include "names/unexpected.h"
#include "ndr/ndr_print.h"
#include "smb/pdu.h"
#include "text/util_str.h"

#include <cstring>

constexpr char NTLOGON[] = "\\MAILSLOT\\NET\\NTLOGON";

static std::optional<in_addr> ipv4_of(const sockaddr_storage &address) {
    if (address.ss_family != AF_INET)
        return {};
    return reinterpret_cast<const sockaddr_in &>(address).sin_addr;
}

static std::string reply_mailslot(in_addr controller) {
    return format_string("\\MAILSLOT\\NET\\GETDC%X", controller.s_addr);
}

// ---- asking

std::optional<packet_record> getdc_packet(in_addr controller, const std::string &domain,
                                          std::span<const uint8_t> message) {
    constexpr size_t max_message = 481;
    constexpr uint8_t DIRECT_GROUP_DATAGRAM = 0x11, M_NODE = 2;
    constexpr uint16_t MAILSLOT_WRITE = 1, UNRELIABLE = 2;
    if (message.size() > max_message)
        return {};
    const uint16_t size = uint16_t(message.size()), head = 70 + sizeof NTLOGON - 1;
    smb_writer data;
    data.raw(bytes_of("\xFFSMB")).u8(SMBtrans).zeros(27);
    data.u8(17).u16(0).u16(size).zeros(18).u16(size).u16(head).u16(3);
    data.u16(MAILSLOT_WRITE).u16(0).u16(UNRELIABLE).u16(uint16_t(sizeof NTLOGON + size));
    data.raw(bytes_of(NTLOGON)).u8(0).raw(message);

    const time_t now = time(nullptr);
    return packet_record{
        .ip = controller,
        .recv_fd = 0, // like all that the daemon fills in
        .send_fd = 0,
        .timestamp = now,
        .body = dgram_packet{.msg_type = DIRECT_GROUP_DATAGRAM,
                             .node_type = M_NODE,
                             .first = true,
                             .dgm_id = uint16_t(now % 0x7FFF + sys_getpid() % 100),
                             .source_name = make_nmb_name(global_myname(), NBT_NAME_CLIENT),
                             .dest_name = make_nmb_name(domain, NBT_NAME_LOGON),
                             .data = data.take()}};
}

static bool cli_send_mailslot(messaging_context *msg_ctx, const sockaddr_storage &controller,
                              const std::string &domain, std::span<const uint8_t> message) {
    const pid_t daemon = pidfile_pid("nbnamed");
    if (daemon == 0) {
        DEBUG(3, "No nbnamed found\n");
        return false;
    }
    const auto packet = getdc_packet(*ipv4_of(controller), domain, message);
    if (!packet) {
        DEBUG(0, "cli_send_mailslot: Cannot write beyond end of packet\n");
        return false;
    }
    DEBUG(4, "send_mailslot: Sending to mailslot %s from %s ", NTLOGON,
          nmb_namestr(packet->dgram().source_name).c_str());
    DEBUG_MORE(4, "to %s IP %s\n", nmb_namestr(packet->dgram().dest_name).c_str(),
               print_sockaddr(controller).c_str());
    const auto image = packet_image(*packet);
    return messaging_send_buf(msg_ctx, pid_to_procid(daemon), MSG_SEND_PACKET, image.data(),
                              image.size()) == NT_STATUS_OK;
}

bool send_getdc_request(messaging_context *msg_ctx, const sockaddr_storage &controller,
                        const std::string &domain, const dom_sid *sid, uint32_t nt_version) {
    constexpr uint32_t WORKSTATION_TRUST_ACCOUNT = 0x80;
    const auto ip = ipv4_of(controller);
    if (!ip) {
        DEBUG(3, "cli_send_mailslot: can't send to IPv6 address.\n");
        return false;
    }
    nbt_netlogon_packet packet;
    packet.logon.computer_name = global_myname();
    packet.logon.user_name = packet.logon.computer_name + "$";
    packet.logon.mailslot_name = reply_mailslot(*ip);
    packet.logon.acct_control = WORKSTATION_TRUST_ACCOUNT;
    packet.logon.sid = sid ? *sid : dom_sid{};
    packet.logon.nt_version = nt_version;
    if (debug_enabled(DEBUG_ALL, 10))
        ndr_print_debug(ndr_print_nbt_netlogon_packet, "&packet", packet);
    DATA_BLOB message;
    return ndr_push_struct_blob(message, packet, ndr_push_nbt_netlogon_packet) == NDR_ERR_SUCCESS &&
           cli_send_mailslot(msg_ctx, controller, domain, message);
}

// ---- the answer

std::optional<std::span<const uint8_t>> read_mailslot_write(std::span<const uint8_t> datagram) {
    const le_view all{datagram};
    if (datagram.size() < 4) {
        DEBUG(0, "invalid length: %d\n", int(datagram.size()));
        return {};
    }
    if (memcmp(datagram.data(), "\xFFSMB", 4) != 0) {
        DEBUG(0, "invalid packet\n");
        return {};
    }
    const size_t word_count = all.u8(32);
    const le_view words{all.part(33, 2 * word_count)};
    const auto data = all.part(words.u16(24), words.u16(22));
    if (data.empty()) {
        DEBUG(0, "failed to parse packet\n");
        return {};
    }
    if (all.u8(4) != SMBtrans) {
        DEBUG(0, "invalid smb_command: %d\n", all.u8(4));
        return {};
    }
    return data;
}

bool receive_getdc_response(const sockaddr_storage &controller, const std::string &domain,
                            uint32_t &nt_version, std::string &name,
                            netlogon_samlogon_response *response) {
    const auto ip = ipv4_of(controller);
    if (!ip)
        return false;
    const std::string mailslot = reply_mailslot(*ip);
    const auto packet =
        receive_unexpected(DGRAM_PACKET, 0, mailslot, [&](const packet_record &stored) {
            return stored.ip.s_addr == ip->s_addr; // anybody may write there
        });
    if (!packet) {
        DEBUG(5, "Did not receive packet for %s\n", mailslot.c_str());
        return false;
    }
    DEBUG(5, "Received packet for %s\n", mailslot.c_str());

    const auto data = read_mailslot_write(packet->dgram().data);
    netlogon_samlogon_response answer;
    if (!data || pull_netlogon_samlogon_response(*data, answer) != NT_STATUS_OK)
        return false;
    map_netlogon_samlogon_response(answer);
    const NETLOGON_SAM_LOGON_RESPONSE_EX &found = answer.nt5_ex;
    nt_version = found.nt_version;
    if (!strequal(found.domain, domain)) {
        DEBUG(3, "GetDC: Expected domain %s, got %s\n", domain.c_str(), found.domain.c_str());
        return false;
    }
    name = found.pdc_name;
    for (int i = 0; i < 2 && name.starts_with('\\'); i++)
        name.erase(0, 1);
    DEBUG(10, "GetDC gave name %s for domain %s\n", name.c_str(), domain.c_str());
    if (response)
        *response = std::move(answer);
    return true;
}
