#include "base/smb_header.h"

#include "base/bytes.h"
#include "base/debug.h"
#include "base/hexdump.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

constexpr size_t WCT = 36, VWV = 37, SMALLEST = 39; // a packet without words and bytes
constexpr uint8_t REPLY = 0x80;                     // in the flags byte

unsigned sval(std::span<const uint8_t> packet, size_t at) { return get_le16(&packet[at]); }

size_t smb_len(std::span<const uint8_t> packet) {
    return size_t(packet[1] & 1) << 16 | get_be16(&packet[2]);
}

// Where the byte count stands; 0 when the packet is too short for it.
size_t bcc_offset(std::span<const uint8_t> packet) {
    if (packet.size() < SMALLEST)
        return 0;
    size_t at = VWV + 2 * size_t(packet[WCT]);
    return at + 2 <= packet.size() ? at : 0;
}

void set_length(uint8_t *packet, uint32_t length) {
    packet[0] = 0;
    packet[1] = length >> 16 & 1;
    put_be16(packet + 2, uint16_t(length));
}

int negotiated_protocol = PROTOCOL_NONE;
remote_arch_types remote_arch = RA_UNKNOWN;

} // namespace

void smb_setlen(uint8_t *packet, uint32_t length) {
    set_length(packet, length);
    memcpy(packet + 4, "\xFFSMB", 4);
}

void smb_set_enclen(uint8_t *packet, uint32_t length, uint16_t context) {
    set_length(packet, length);
    memcpy(packet + 4,
           "\xFF"
           "E",
           2);
    put_le16(packet + 6, context);
}

size_t set_message_bcc(uint8_t *packet, uint16_t byte_count) {
    size_t at = VWV + 2 * size_t(packet[WCT]);
    put_le16(packet + at, byte_count);
    size_t total = at + 2 + byte_count;
    smb_setlen(packet, uint32_t(total - 4));
    return total;
}

int message_push_blob(DATA_BLOB &packet, std::span<const uint8_t> blob) {
    size_t at = bcc_offset(packet);
    if (!at)
        return -1;
    size_t old_count = sval(packet, at), total = smb_len(packet) + 4;
    if (blob.size() > 0xFFFF - old_count || total != at + 2 + old_count || total > packet.size())
        return -1;
    packet.resize(total);
    data_blob_append(packet, blob);
    set_message_bcc(packet.data(), uint16_t(old_count + blob.size()));
    return int(blob.size());
}

void show_msg(std::span<const uint8_t> packet) {
    size_t bcc_at = bcc_offset(packet);
    if (!debug_enabled(DEBUG_ALL, 5) || !bcc_at)
        return;
    DEBUG(5,
          "size=%d\nsmb_com=0x%x\nsmb_rcls=%d\nsmb_reh=%d\nsmb_err=%d\nsmb_flg=%d\nsmb_flg2=%d\n",
          int(smb_len(packet)), packet[8], packet[9], packet[10], sval(packet, 11), packet[13],
          sval(packet, 14));
    DEBUG_MORE(5, "smb_tid=%d\nsmb_pid=%d\nsmb_uid=%d\nsmb_mid=%d\n", sval(packet, 28),
               sval(packet, 30), sval(packet, 32), sval(packet, 34));
    DEBUG_MORE(5, "smt_wct=%d\n", packet[WCT]);
    for (int i = 0; i < packet[WCT]; i++) {
        unsigned word = sval(packet, VWV + 2 * size_t(i));
        DEBUG_MORE(5, "smb_vwv[%2d]=%5d (0x%X)\n", i, word, word);
    }
    DEBUG_MORE(5, "smb_bcc=%d\n", sval(packet, bcc_at));
    if (!(packet[13] & REPLY)) // requests carry passwords
        return;
    auto bytes = packet.subspan(bcc_at + 2);
    size_t shown = std::min<size_t>(bytes.size(), sval(packet, bcc_at));
    dump_data(10, bytes.first(debug_enabled(DEBUG_ALL, 50) ? shown : std::min<size_t>(shown, 512)));
}

int interpret_protocol(std::string_view text, int default_protocol) {
    static constexpr struct {
        const char *name;
        int protocol;
    } names[] = {{"NT1", PROTOCOL_NT1},           {"LANMAN2", PROTOCOL_LANMAN2},
                 {"LANMAN1", PROTOCOL_LANMAN1},   {"CORE", PROTOCOL_CORE},
                 {"COREPLUS", PROTOCOL_COREPLUS}, {"CORE+", PROTOCOL_COREPLUS}};
    const std::string name(text);
    for (const auto &row : names)
        if (strcasecmp(name.c_str(), row.name) == 0)
            return row.protocol;
    DEBUG(0, "Unrecognised protocol level %s\n", name.c_str());
    return default_protocol;
}

int get_Protocol() { return negotiated_protocol; }
void set_Protocol(int protocol) { negotiated_protocol = protocol; }

void set_remote_arch(remote_arch_types type) {
    remote_arch = type;
    DEBUG(10, "set_remote_arch: Client arch is '%s'\n", get_remote_arch_str());
}

remote_arch_types get_remote_arch() { return remote_arch; }

const char *get_remote_arch_str() {
    static constexpr const char *names[] = {"UNKNOWN", "WfWg",  "OS2",    "Win95",
                                            "WinNT",   "Win2K", "WinXP",  "Win2K3",
                                            "Vista",   "Vexil", "CIFSFS", "WinXP64"};
    return names[size_t(remote_arch) < std::size(names) ? remote_arch : RA_UNKNOWN];
}

void ra_lanman_string(std::string_view native_lanman) {
    if (native_lanman == "Windows 2002 5.1")
        set_remote_arch(RA_WINXP);
    else if (native_lanman == "Windows XP 5.2")
        set_remote_arch(RA_WINXP64);
    else if (native_lanman == "Windows Server 2003 5.2")
        set_remote_arch(RA_WIN2K3);
}

int str_checksum(std::string_view text) {
    int checksum = 0;
    for (size_t i = 0; i < text.size(); i++) {
        const int8_t byte = int8_t(text[i]);
        const int shift = int(i % 15);
        checksum ^= byte >> (15 - shift) ^ byte << shift;
    }
    return checksum;
}

int map_share_mode_to_deny_mode(uint32_t share_access, uint32_t private_options) {
    constexpr uint32_t DELETE_SHARING = 4, DOS_OPEN = 0x10000, FCB_OPEN = 0x20000;
    if ((share_access & ~DELETE_SHARING) < 4)
        return int(share_access & ~DELETE_SHARING) + 1;
    return private_options & DOS_OPEN ? 0 : private_options & FCB_OPEN ? 7 : -1;
}

const char *tab_depth(int level, int depth) {
    DEBUG_MORE(level, "%*s", std::max(depth, 0) * 4, "");
    return "";
}
