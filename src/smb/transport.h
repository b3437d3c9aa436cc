#pragma once
// Round trips that block.
#include "smb/errors.h"
#include "smb/pdu.h"

// Closes the socket. What had come of a packet goes with it, as does what was awaited.
void cli_hang_up(cli_state *cli, cli_rw_error reason = CLI_RW_OK);

// All of them refuse to run while requests are under way on an event loop.
bool cli_send_smb(cli_state *cli, smb_request request);
bool cli_receive_smb(cli_state *cli);               // true for an error of the server, too
bool cli_call(cli_state *cli, smb_request request); // both; false for an error of either side
smb_view cli_reply(const cli_state *cli);           // the last one, until the next is received

// A message of the NetBIOS session, header included; the answer lies in in_buf then.
bool cli_session_call(cli_state *cli, std::span<const uint8_t> message);
bool cli_send_keepalive(cli_state *cli);
bool cli_receive_smb_data(cli_state *cli, std::span<uint8_t> buffer); // bare bytes, all of them

// ---- for both paths

struct smb_packet {
    DATA_BLOB head;                     // all of it, or what stands before `data`
    std::span<const uint8_t> data = {}; // the caller's
    uint32_t seqnum = 0;

    smb_packet() = default;
    smb_packet(const smb_packet &) = delete;
    smb_packet &operator=(const smb_packet &) = delete;
    ~smb_packet() { data_blob_clear(head); }
};
// Only a whole chain can be sent: its texts are converted, each command may be followed by the
// next.
NTSTATUS smb_check_requests(std::span<const smb_request> chain);
// Assembles, numbers, signs and seals it. What was numbered must be sent, or the server refuses all
// that follows.
NTSTATUS smb_make_packet(cli_state *cli, std::span<const smb_request> chain, uint16_t mid,
                         smb_packet &packet);
// Unseals what was received. Fails for all but SMB packets with a whole header.
NTSTATUS smb_open_packet(cli_state *cli, DATA_BLOB &packet);
bool is_keepalive(std::span<const uint8_t> packet);
bool is_oplock_break(const smb_view &view); // its file is word 2, its level the high byte of word 3
