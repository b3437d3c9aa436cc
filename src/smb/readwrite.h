#pragma once
// Reading and writing files and pipes. The data passed in is the caller's until the end. Where the
// server has no large files, they end at 4 GiB: nothing is read or written behind that.
#include "smb/async_smb.h"

enum : uint16_t { PIPE_START_MESSAGE = 0x0008 }; // the write mode of pipes; that of files is 0

// One request, of at most the size that the server takes: a larger read is refused, a larger write
// is cut.

uint32_t cli_read_andx_max_size(const cli_state *cli);
smb_request cli_read_andx_create(const cli_state *cli, uint16_t fnum, uint64_t offset,
                                 uint32_t size);
evhub_req *cli_read_andx_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                              uint64_t offset, uint32_t size);
// The data lies in the request. It is there for NT_STATUS_BUFFER_TOO_SMALL, too.
NTSTATUS cli_read_andx_recv(evhub_req *req, std::span<const uint8_t> &data, size_t member = 0);

smb_request cli_write_andx_create(const cli_state *cli, uint16_t fnum, uint16_t mode,
                                  std::span<const uint8_t> data, uint64_t offset);
evhub_req *cli_write_andx_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                               uint16_t mode, std::span<const uint8_t> data, uint64_t offset);
NTSTATUS cli_write_andx_recv(evhub_req *req, uint32_t &written, size_t member = 0);

// Whole ranges, with several requests under way. The sink gets the data in order; the source fills
// what it gets and tells how much, 0 at the end. A window is the number of bytes under way.
using cli_sink = std::function<NTSTATUS(std::span<const uint8_t>)>;
using cli_source = std::function<size_t(std::span<uint8_t>)>;
evhub_req *cli_pull_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                         uint64_t start, uint64_t size, size_t window, cli_sink sink);
NTSTATUS cli_pull_recv(evhub_req *req, uint64_t &received);
NTSTATUS cli_pull(cli_state *cli, uint16_t fnum, uint64_t start, uint64_t size, size_t window,
                  const cli_sink &sink, uint64_t &received);
evhub_req *cli_push_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                         uint16_t mode, uint64_t start, size_t window, cli_source source);
NTSTATUS cli_push_recv(evhub_req *req);
NTSTATUS cli_push(cli_state *cli, uint16_t fnum, uint16_t mode, uint64_t start, size_t window,
                  const cli_source &source);

// All of it by calls that block: the bytes moved, from the first one on without a gap, or -1.
ssize_t cli_read(cli_state *cli, uint16_t fnum, std::span<uint8_t> buffer, uint64_t offset);
ssize_t cli_write(cli_state *cli, uint16_t fnum, uint16_t mode, std::span<const uint8_t> data,
                  uint64_t offset);
ssize_t cli_smbwrite(cli_state *cli, uint16_t fnum, std::span<const uint8_t> data, uint32_t offset);
