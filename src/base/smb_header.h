#pragma once
// The header of SMB packets, and small facts about the protocol and its clients.
#include "base/data_blob.h"

// A packet buffer begins with the 4 bytes of its length, which does not count itself. The byte
// count stands behind the parameter words; their number is at offset 36.
void smb_setlen(uint8_t *packet, uint32_t length);
void smb_set_enclen(uint8_t *packet, uint32_t length, uint16_t context);
// Sets byte count and length of a packet that is large enough for them: the size of the whole.
size_t set_message_bcc(uint8_t *packet, uint16_t byte_count);
// Appends bytes to a packet: their number, or -1 when the byte count would not fit or the packet is
// no packet; it is unchanged then.
int message_push_blob(DATA_BLOB &packet, std::span<const uint8_t> blob);
void show_msg(std::span<const uint8_t> packet); // log level 5; from 10 the bytes of replies too

enum {
    PROTOCOL_NONE,
    PROTOCOL_CORE,
    PROTOCOL_COREPLUS,
    PROTOCOL_LANMAN1,
    PROTOCOL_LANMAN2,
    PROTOCOL_NT1,
    PROTOCOL_SMB2
};
int interpret_protocol(std::string_view text, int default_protocol); // "NT1" and its like
int get_Protocol();                                                  // what was negotiated
void set_Protocol(int protocol);

enum remote_arch_types {
    RA_UNKNOWN,
    RA_WFWG,
    RA_OS2,
    RA_WIN95,
    RA_WINNT,
    RA_WIN2K,
    RA_WINXP,
    RA_WIN2K3,
    RA_VISTA,
    RA_VEXIL,
    RA_CIFSFS,
    RA_WINXP64,
};
void set_remote_arch(remote_arch_types type);
remote_arch_types get_remote_arch();
const char *get_remote_arch_str();
void ra_lanman_string(std::string_view native_lanman); // the type that the client's text tells

int str_checksum(std::string_view text);
// Deny-all 1, deny-write 2, deny-read 3, deny-none 4, DOS 0, FCB 7, none of them -1.
int map_share_mode_to_deny_mode(uint32_t share_access, uint32_t private_options);
const char *tab_depth(int level, int depth); // indents the log line; gives the empty text
