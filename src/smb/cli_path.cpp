#include "smb/cli_path.h"

#include "base/dos_date.h"
#include "evhub/evhub_task.h"
#include "text/util_str.h"

enum : uint8_t {
    SMBmkdir = 0x00,
    SMBrmdir = 0x01,
    SMBunlink = 0x06,
    SMBmv = 0x07,
    SMBgetatr = 0x08,
    SMBsetatr = 0x09,
    SMBctemp = 0x0E,
    SMBcheckpath = 0x10,
    SMBsetattrE = 0x22,
    SMBgetattrE = 0x23,
    SMBdskattr = 0x80,
    SMBntrename = 0xA5,
};
constexpr uint16_t HIDDEN_SYSTEM_AND_DIRECTORIES = 0x16;

static smb_request request(const cli_state *cli, uint8_t command, smb_writer words,
                           std::initializer_list<std::string_view> names) {
    smb_request out{.command = command, .words = std::move(words)};
    for (const std::string_view name : names) {
        out.bytes.u8(4);
        smb_bytes_push_str(out.bytes, cli_ucs2(cli), name);
    }
    return out;
}

// ---- names

evhub_req *cli_mkdir_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                          const std::string &path) {
    return cli_smb_send(ctx, ev, cli, request(cli, SMBmkdir, {}, {path}));
}

evhub_req *cli_rmdir_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                          const std::string &path) {
    return cli_smb_send(ctx, ev, cli, request(cli, SMBrmdir, {}, {path}));
}

evhub_req *cli_chkpath_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                            const std::string &path) {
    return cli_smb_send(ctx, ev, cli, request(cli, SMBcheckpath, {}, {path}));
}

evhub_req *cli_unlink_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                           const std::string &pattern, uint16_t search_attributes) {
    return cli_smb_send(ctx, ev, cli,
                        request(cli, SMBunlink, smb_writer().u16(search_attributes), {pattern}));
}

evhub_req *cli_rename_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                           const std::string &path, const std::string &new_path) {
    return cli_smb_send(
        ctx, ev, cli,
        request(cli, SMBmv, smb_writer().u16(HIDDEN_SYSTEM_AND_DIRECTORIES), {path, new_path}));
}

static evhub_req *nt_rename_request_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                         const std::string &path, const std::string &new_path,
                                         uint16_t level) {
    smb_writer words;
    words.u16(HIDDEN_SYSTEM_AND_DIRECTORIES).u16(level).u32(0);
    return cli_smb_send(ctx, ev, cli,
                        request(cli, SMBntrename, std::move(words), {path, new_path}));
}

evhub_req *cli_ntrename_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                             const std::string &path, const std::string &new_path) {
    return nt_rename_request_send(ctx, ev, cli, path, new_path, 0x104);
}

evhub_req *cli_nt_hardlink_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                const std::string &path, const std::string &new_path) {
    return nt_rename_request_send(ctx, ev, cli, path, new_path, 0x103);
}

NTSTATUS cli_mkdir(cli_state *cli, const std::string &path) {
    return cli_sync_with(cli, cli_mkdir_send, cli_mkdir_recv, path);
}
NTSTATUS cli_rmdir(cli_state *cli, const std::string &path) {
    return cli_sync_with(cli, cli_rmdir_send, cli_rmdir_recv, path);
}
NTSTATUS cli_chkpath(cli_state *cli, const std::string &path) {
    std::string directory = path;
    trim_char(directory, 0, '\\');
    return cli_sync_with(cli, cli_chkpath_send, cli_chkpath_recv,
                         directory.empty() ? "\\" : directory);
}
NTSTATUS cli_unlink(cli_state *cli, const std::string &pattern, uint16_t search_attributes) {
    return cli_sync_with(cli, cli_unlink_send, cli_unlink_recv, pattern, search_attributes);
}
NTSTATUS cli_rename(cli_state *cli, const std::string &path, const std::string &new_path) {
    return cli_sync_with(cli, cli_rename_send, cli_rename_recv, path, new_path);
}
NTSTATUS cli_ntrename(cli_state *cli, const std::string &path, const std::string &new_path) {
    return cli_sync_with(cli, cli_ntrename_send, cli_ntrename_recv, path, new_path);
}
NTSTATUS cli_nt_hardlink(cli_state *cli, const std::string &path, const std::string &new_path) {
    return cli_sync_with(cli, cli_nt_hardlink_send, cli_nt_hardlink_recv, path, new_path);
}

// ---- temporary files

evhub_req *cli_ctemp_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                          const std::string &directory) {
    return cli_smb_send(ctx, ev, cli,
                        request(cli, SMBctemp, smb_writer().u16(0).u32(0xFFFFFFFF), {directory}));
}

NTSTATUS cli_ctemp_recv(evhub_req *req, uint16_t &fnum, std::string &name) {
    smb_view reply;
    const NTSTATUS status = cli_smb_recv(req, 1, reply);
    if (status != NT_STATUS_OK)
        return status;
    if (reply.bytes.size() < 2)
        return NT_STATUS_DATA_ERROR;
    fnum = reply.words.u16(0);
    pull_string_hmem_fn(nullptr, 0, name, reply.bytes.bytes, STRFLAG_ASCII);
    return NT_STATUS_OK;
}

NTSTATUS cli_ctemp(cli_state *cli, const std::string &directory, uint16_t &fnum,
                   std::string &name) {
    return cli_sync_with(cli, cli_ctemp_send, cli_into(cli_ctemp_recv, fnum, name), directory);
}

// ---- attributes

static dos_attributes read_attributes(const le_view &words, int zone) { // of a path
    return {.attributes = words.u16(0),
            .size = words.u16(6) | uint32_t{words.u16(8)} << 16, // some servers end between them
            .written = make_unix_date3(&words.bytes[2], zone)};
}

static dos_attributes read_attributesE(const le_view &words, int zone) { // of an open file
    return {.attributes = words.u16(20),
            .size = words.u32(12),
            .created = make_unix_date2(&words.bytes[0], zone),
            .accessed = make_unix_date2(&words.bytes[4], zone),
            .written = make_unix_date2(&words.bytes[8], zone)};
}

static evhub_task attributes_op(evhub_req *req, evhub_context *ev, dos_attributes &found,
                                cli_state *cli, smb_request question) {
    const int zone = cli->server_zone;
    const bool of_path = question.command == SMBgetatr;
    evhub_child child = cli_smb_send(req, ev, cli, std::move(question));
    co_await child;
    smb_view reply;
    const NTSTATUS status = cli_smb_recv(child, of_path ? 4 : 11, reply);
    if (status == NT_STATUS_OK)
        found = (of_path ? read_attributes : read_attributesE)(reply.words, zone);
    co_return status;
}

evhub_req *cli_getatr_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                           const std::string &path) {
    return evhub_run(ctx, ev, attributes_op, cli, request(cli, SMBgetatr, {}, {path}));
}

evhub_req *cli_getattrE_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum) {
    return evhub_run(ctx, ev, attributes_op, cli,
                     request(cli, SMBgetattrE, smb_writer().u16(fnum), {}));
}

NTSTATUS cli_getatr_recv(evhub_req *req, dos_attributes &found) {
    return evhub_req_take(req, found);
}

NTSTATUS cli_getatr(cli_state *cli, const std::string &path, dos_attributes &found) {
    return cli_sync_with(cli, cli_getatr_send, cli_into(cli_getatr_recv, found), path);
}

NTSTATUS cli_getattrE(cli_state *cli, uint16_t fnum, dos_attributes &found) {
    return cli_sync_with(cli, cli_getattrE_send, cli_into(cli_getattrE_recv, found), fnum);
}

evhub_req *cli_setatr_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                           const std::string &path, uint16_t attributes, time_t written) {
    uint8_t date[4];
    cli_put_dos_date3(*cli, date, 0, written);
    smb_writer words;
    words.u16(attributes).raw(date).zeros(10);
    return cli_smb_send(ctx, ev, cli, request(cli, SMBsetatr, std::move(words), {path, ""}));
}

NTSTATUS cli_setatr(cli_state *cli, const std::string &path, uint16_t attributes, time_t written) {
    return cli_sync_with(cli, cli_setatr_send, cli_setatr_recv, path, attributes, written);
}

evhub_req *cli_setattrE_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                             time_t created, time_t accessed, time_t written) {
    smb_writer words;
    words.u16(fnum);
    for (const time_t time : {created, accessed, written}) {
        uint8_t date[4];
        cli_put_dos_date2(*cli, date, 0, time);
        words.raw(date);
    }
    return cli_smb_send(ctx, ev, cli, request(cli, SMBsetattrE, std::move(words), {}));
}

NTSTATUS cli_setattrE(cli_state *cli, uint16_t fnum, time_t created, time_t accessed,
                      time_t written) {
    return cli_sync_with(cli, cli_setattrE_send, cli_setattrE_recv, fnum, created, accessed,
                         written);
}

// ---- the disk

evhub_req *cli_dskattr_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli) {
    return cli_smb_send(ctx, ev, cli, {.command = SMBdskattr});
}

NTSTATUS cli_dskattr_recv(evhub_req *req, disk_attributes &found) {
    smb_view reply;
    const NTSTATUS status = cli_smb_recv(req, 4, reply);
    if (status == NT_STATUS_OK)
        found = {.block_size = uint32_t{reply.words.u16(2)} * reply.words.u16(4),
                 .total = reply.words.u16(0),
                 .free = reply.words.u16(6)};
    return status;
}

NTSTATUS cli_dskattr(cli_state *cli, disk_attributes &found) {
    return cli_sync_with(cli, cli_dskattr_send, cli_into(cli_dskattr_recv, found));
}
