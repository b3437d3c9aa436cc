#pragma once
// Locks on ranges of an open file. Where the server or the call has only 32 bits for a place,
// larger ones are refused: elsewhere nobody wants a lock. A length of all ones is "up to the end".
#include "smb/async_smb.h"

enum : int { READ_LOCK = 0, WRITE_LOCK = 1, UNLOCK_LOCK = 4 };

evhub_req *cli_unlock_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                           uint64_t offset, uint64_t length);
evhub_req *cli_unlock64_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                             uint64_t offset, uint64_t length);
inline constexpr auto &cli_unlock_recv = cli_smb_status, &cli_unlock64_recv = cli_smb_status;
NTSTATUS cli_unlock(cli_state *cli, uint16_t fnum, uint64_t offset, uint64_t length);
NTSTATUS cli_unlock64(cli_state *cli, uint16_t fnum, uint64_t offset, uint64_t length);

// These block. The server waits for others to unlock the range, so many milliseconds; -1: for ever.
bool cli_lock(cli_state *cli, uint16_t fnum, uint64_t offset, uint64_t length, int timeout,
              int kind);
bool cli_lock64(cli_state *cli, uint16_t fnum, uint64_t offset, uint64_t length, int timeout,
                int kind);
NTSTATUS cli_locktype(cli_state *cli, uint16_t fnum, uint64_t offset, uint64_t length, int timeout,
                      uint8_t type); // as on the wire

// Locks of the UNIX extensions. Null: there is no such kind. One that waits ends on an event loop
// when the connection's time for a request is over: callers raise it first.
evhub_req *cli_posix_lock_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                               uint64_t offset, uint64_t length, bool wait, int kind);
evhub_req *cli_posix_unlock_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                                 uint64_t offset, uint64_t length);
inline constexpr auto &cli_posix_lock_recv = evhub_req_simple_recv_ntstatus,
                      &cli_posix_unlock_recv = evhub_req_simple_recv_ntstatus;
NTSTATUS cli_posix_lock(cli_state *cli, uint16_t fnum, uint64_t offset, uint64_t length, bool wait,
                        int kind);
NTSTATUS cli_posix_unlock(cli_state *cli, uint16_t fnum, uint64_t offset, uint64_t length);
