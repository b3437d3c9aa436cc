#pragma once
// The record of one connection to an SMB server. Every operation of this room takes it.
//
//     cli_state *cli = cli_initialise();
//     status = cli_connect(cli, host, nullptr);                     // smb/connect.h
//     status = cli_negprot(cli);
//     status = cli_session_setup(cli, user, &password, domain);     // smb/session.h
//     status = cli_tcon_andx(cli, "IPC$", "IPC", nullptr);
//     ...
//     cli_shutdown(cli);
//
// Operations come in three forms. cli_NAME_send and cli_NAME_recv run on an event loop, any number
// of them at a time (smb/async_smb.h). cli_NAME does the same at once. Older operations block and
// give a bool: smb/errors.h tells why one failed.
//
// From below: packets (pdu.h, signing.h, encryption.h), how they come and go (transport.h,
// async_smb.h, exchange.h), transactions (trans.h, trans2.h) and RAP, the old administration, which
// travels in them (rap.h). The other headers are the operations: the road above, then file.h,
// readwrite.h, fsinfo.h, cli_*.h, rap_*.h and getdc.h.
#include "base/ntstatus.h"
#include "base/smb_header.h"
#include "base/system.h"
#include "evhub/evhub_queue.h"
#include "names/nmb_name.h"
#include "smb/signing.h"

#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <sys/socket.h>
#include <vector>

enum : uint32_t { // what a server can do
    CAP_RAW_MODE = 0x0001,
    CAP_UNICODE = 0x0004,
    CAP_LARGE_FILES = 0x0008,
    CAP_NT_SMBS = 0x0010,
    CAP_STATUS32 = 0x0040,
    CAP_LEVEL_II_OPLOCKS = 0x0080,
    CAP_DFS = 0x1000,
    CAP_LARGE_READX = 0x4000,
    CAP_LARGE_WRITEX = 0x8000,
    CAP_UNIX = 0x00800000,
    CAP_EXTENDED_SECURITY = 0x80000000,
};
enum : int { // security_mode
    NEGOTIATE_SECURITY_USER_LEVEL = 1,
    NEGOTIATE_SECURITY_CHALLENGE_RESPONSE = 2,
    NEGOTIATE_SECURITY_SIGNATURES_ENABLED = 4,
    NEGOTIATE_SECURITY_SIGNATURES_REQUIRED = 8,
};

enum cli_rw_error { // why the socket was closed
    CLI_RW_OK,
    CLI_RW_TIMEOUT,
    CLI_RW_EOF,
    CLI_RW_READ_ERROR,
    CLI_RW_WRITE_ERROR,
    CLI_RW_BAD_SIG,
    CLI_RW_NO_MEMORY,
    CLI_RW_NO_TDIS, // set by a caller: cli_shutdown sends nothing any more
    CLI_RW_BAD_DECRYPT,
};

struct smb_enc_context;
struct rpc_pipe_client;
class cli_exchange;
using cli_oplock_fn = std::function<NTSTATUS(cli_state *, uint16_t fnum, uint8_t level)>;

// The bytes of the next packet, as far as they have come. No byte is read beyond it, so that a wait
// which is given up loses nothing.
class smb_incoming {
  public:
    int read(int fd); // 0: whole. EAGAIN: not yet. EPIPE: the peer has closed. Or another errno
    DATA_BLOB take(); // with its session header

  private:
    DATA_BLOB bytes_;
    size_t have_ = 0;
};

struct cli_seqnum {
    uint32_t seqnum;         // the number that the request was signed with
    bool persistent = false; // stays after the first reply
};

struct cli_state {                              // from cli_initialise to cli_shutdown
    cli_state *prev = nullptr, *next = nullptr; // connections that DFS made
    unique_fd fd;
    int port = 0; // 0: race direct_port against session_port; then the one that won
    uint16_t direct_port = 445, session_port = 139;
    cli_rw_error rw_error = CLI_RW_OK;
    uint16_t tid = 0xFFFF; // none
    uint16_t pid = 0, mid = 1, uid = 0;
    int protocol = PROTOCOL_NT1; // the highest to offer, then what was negotiated
    int security_mode = 0;
    int rap_error_code = 0; // of the last RAP call, or of a refused session request
    int user_privileges = 0;
    // Milliseconds for a request with all of its reply, anew whenever bytes go out; 0: no limit.
    int timeout = 20000;

    NTSTATUS last_error =
        NT_STATUS_OK; // of the last reply, or of the last synchronous call that failed

    std::string dest_host, domain, user_name, share, device, dfs_mountpoint;
    std::optional<secret> password; // none is not empty
    std::string server_os, server_lanman, server_domain;
    secret user_session_key;
    nmb_name called_name, calling_name;
    sockaddr_storage dest_addr = {};

    DATA_BLOB negotiate_blob; // the challenge; with extended security 16 bytes and a token
    uint32_t neg_session_key = 0;
    int server_zone = 0; // seconds
    uint32_t server_time = 0;
    uint32_t max_buffer_size = 0x10003, max_mpx = 0, buf_size = 0x10003;
    uint32_t capabilities = CAP_UNICODE | CAP_STATUS32 | CAP_DFS; // our wishes, then the server's
    uint32_t posix_capabilities = 0;
    bool read_raw_ok = false, write_raw_ok = false;
    bool initialised = true, win95_server = false, is_vexil = false, dfs_root = false;

    bool use_kerberos = false, fallback_after_kerberos = false, got_kerberos_mech = false;
    bool use_spnego = false, use_ccache = false;
    bool use_oplocks = false, use_level2_oplocks = false;
    bool force_dos_errors = false, case_sensitive = false;

    smb_signing_state signing;
    smb_enc_context *trans_enc = nullptr;     // a child; null until encryption has started
    std::vector<rpc_pipe_client *> pipe_list; // newest first; a pipe takes itself off when freed
    cli_oplock_fn oplock_handler;

    // The blocking path: the last packet each way, no longer than it was, and the numbers of the
    // requests that wait for a reply.
    DATA_BLOB out_buf, in_buf;
    uint8_t sent_command = 0; // of the last request: out_buf may be sealed
    uint16_t sent_mid = 0;
    std::map<uint16_t, cli_seqnum> seqnum_list;
    std::chrono::steady_clock::time_point reply_until;
    int late_looks = 0; // at the socket, after that

    // The event loop: see smb/exchange.h.
    evhub_queue *outgoing = nullptr;       // one request is written at a time
    std::vector<cli_exchange *> exchanges; // requests under way
    evhub_fd *reader = nullptr;
    evhub_context *reader_ev = nullptr;
    evhub_immediate *ending = nullptr; // ends the requests of a failed connection, one in each turn
    unique_fd closing;                 // its descriptor, until no request uses it

    smb_incoming incoming; // both
};

// The wishes for signing: SIGNING_UNSET takes the configured ones. Null: a set-user-id program.
cli_state *cli_initialise_ex(int signing_state);
cli_state *cli_initialise();
void cli_shutdown(cli_state *cli); // takes the connections behind it along

int cli_set_timeout(cli_state *cli, int milliseconds); // gives the old one, like the next two
uint16_t cli_setpid(cli_state *cli, uint16_t pid);
bool cli_set_case_sensitive(cli_state *cli, bool case_sensitive);
void cli_set_port(cli_state *cli, int port);
void cli_sockopt(cli_state *cli, const std::string &options);

NTSTATUS cli_set_username(cli_state *cli, const std::string &user);
NTSTATUS cli_set_domain(cli_state *cli, const std::string &domain);
NTSTATUS cli_set_password(cli_state *cli, const secret *password); // null: none
NTSTATUS cli_init_creds(cli_state *cli, const std::string &user, const std::string &domain,
                        const secret *password);

bool cli_state_is_connected(const cli_state *cli);
bool cli_ucs2(const cli_state *cli); // are texts UTF-16?
void cli_nt_pipes_close(cli_state *cli);

uint16_t cli_next_mid(cli_state *cli); // a multiplex id that nothing uses
// Requests with several replies keep their number until it is removed. False: there is none.
bool cli_state_seqnum_persistent(cli_state *cli, uint16_t mid);
bool cli_state_seqnum_remove(cli_state *cli, uint16_t mid);
