/*
 * Builds the SMB requests that open and close files, and takes the file number from the replies.
 * An operation has a sending half, which returns a pending request, and a receiving half, which
 * reads its result; a blocking call joins the two through cli_sync_with. For open and close the
 * request can also be built without being sent, and `member` selects the reply to read. A file
 * number is written only on success, so the caller's variable otherwise keeps its value.
 */
#include "smb/file.h"

#include <fcntl.h>

constexpr uint32_t REQUEST_OPLOCKS = 6; // an exclusive one and a batch one

// ---- NT create

evhub_req *cli_ntcreate_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                             const ntcreate_args &args) {
    smb_request request{.command = SMBntcreateX};
    const size_t length = smb_bytes_push_str(request.bytes, cli_ucs2(cli), args.name);
    append_wire_string(request.bytes, cli_ucs2(cli), ""); // a second terminator
    // `length` was taken before the second terminator was added, so the server is not told of that
    // one.
    request.words.u16(0xFF).u16(0).u8(0).u16(uint16_t(length));
    request.words.u32(args.create_flags | (cli->use_oplocks ? REQUEST_OPLOCKS : 0)).u32(0);
    request.words.u32(args.desired_access).u64(0).u32(args.file_attributes).u32(args.share_access);
    request.words.u32(args.create_disposition).u32(args.create_options);
    request.words.u32(2).u8(args.security_flags); // 2: the server may act as the user
    return cli_smb_send(ctx, ev, cli, std::move(request));
}

NTSTATUS cli_ntcreate_recv(evhub_req *req, uint16_t &fnum) {
    smb_view reply;
    const NTSTATUS status = cli_smb_recv(req, 3, reply);
    // Low byte first: 01 40 gives 0x4001.
    if (status == NT_STATUS_OK) // byte by byte: three words end in its middle
        fnum = uint16_t(reply.words.u8(5) | reply.words.u8(6) << 8);
    return status;
}

NTSTATUS cli_ntcreate(cli_state *cli, const ntcreate_args &args, uint16_t &fnum) {
    return cli_sync_with(cli, cli_ntcreate_send, cli_into(cli_ntcreate_recv, fnum), args);
}

// ---- open

static uint16_t access_mode(int flags, int deny) {
    // This mode replaces the whole word, so `flags` have no say in it.
    if (deny == DENY_FCB)
        return 0xFF;
    const int access = flags & O_ACCMODE;
    // The denial goes into bits 4 to 6, the access below: O_RDWR with DENY_NONE gives 0x42. O_SYNC
    // can consist of several bits, one of them shared with O_DSYNC, so all of them must be set.
    return uint16_t(deny << 4 |
                    (access == O_RDWR     ? 2
                     : access == O_WRONLY ? 1
                                          : 0) |
                    ((flags & O_SYNC) == O_SYNC ? 0x4000 : 0));
}

static uint16_t open_function(int flags) {
    const uint16_t create = flags & O_CREAT ? 0x10 : 0;
    // The low bits say what happens to a file that exists: 0 fails, 1 opens it, 2 empties it.
    // O_CREAT with O_TRUNC gives 0x12; O_EXCL wins over O_TRUNC.
    return flags & O_EXCL ? create : flags & O_TRUNC ? create | 2 : create | 1;
}

smb_request cli_open_create(const cli_state *cli, const std::string &name, int flags, int deny) {
    constexpr uint16_t HIDDEN_AND_SYSTEM = 6;
    smb_request request{.command = SMBopenX};
    request.words.u16(0xFF).u16(0).u16(cli->use_oplocks ? REQUEST_OPLOCKS : 0);
    request.words.u16(access_mode(flags, deny)).u16(HIDDEN_AND_SYSTEM).u16(0).u32(0);
    request.words.u16(open_function(flags)).zeros(12);
    smb_bytes_push_str(request.bytes, cli_ucs2(cli), name);
    return request;
}

evhub_req *cli_open_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, const std::string &name,
                         int flags, int deny) {
    return cli_smb_send(ctx, ev, cli, cli_open_create(cli, name, flags, deny));
}

NTSTATUS cli_open_recv(evhub_req *req, uint16_t &fnum, size_t member) {
    smb_view reply;
    const NTSTATUS status = cli_smb_recv(req, 3, reply, member);
    if (status == NT_STATUS_OK)
        fnum = reply.words.u16(4);
    return status;
}

NTSTATUS cli_open(cli_state *cli, const std::string &name, int flags, int deny, uint16_t &fnum) {
    // A lambda, because a pointer to cli_open_recv would lose the default for `member`.
    return cli_sync_with(
        cli, cli_open_send, [&](evhub_req *req) { return cli_open_recv(req, fnum); }, name, flags,
        deny);
}

// ---- close

smb_request cli_close_create(uint16_t fnum) {
    smb_request request{.command = SMBclose};
    request.words.u16(fnum).u32(0xFFFFFFFF); // the time of the last write stays
    return request;
}

evhub_req *cli_close_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum) {
    return cli_smb_send(ctx, ev, cli, cli_close_create(fnum));
}

NTSTATUS cli_close_recv(evhub_req *req, size_t member) {
    smb_view reply;
    // The reply's content is of no use here; only the status counts.
    return cli_smb_recv(req, 0, reply, member);
}

NTSTATUS cli_close(cli_state *cli, uint16_t fnum) {
    return cli_sync_with(
        cli, cli_close_send, [&](evhub_req *req) { return cli_close_recv(req); }, fnum);
}
