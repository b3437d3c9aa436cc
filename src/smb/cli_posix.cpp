#include "smb/cli_posix.h"

#include "base/time.h"
#include "smb/trans2.h"
#include "text/charcnv.h"

#include <fcntl.h>
#include <sys/stat.h>

enum : uint16_t { // levels of information
    UNIX_BASIC = 0x200,
    UNIX_LINK = 0x201,
    UNIX_HLINK = 0x203,
    POSIX_ACL = 0x204,
    POSIX_OPEN = 0x209,
    POSIX_UNLINK = 0x20A,
};
constexpr uint32_t UNCHANGED = 0xFFFFFFFF;

uint32_t unix_perms_to_wire(mode_t mode) { return mode & 07777; }
mode_t wire_perms_to_unix(uint32_t permissions) { return permissions & 07777; }

static evhub_req *set(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t level,
                      const std::string &name, smb_writer data, uint32_t max_data = 0) {
    return cli_trans2_send(ctx, ev, cli,
                           {.setup = TRANS2_SETPATHINFO,
                            .params = path_params(cli, level, name),
                            .data = std::move(data),
                            .max_data = max_data});
}

static evhub_req *ask(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t level,
                      const std::string &name, uint32_t max_data) {
    return cli_trans2_send(
        ctx, ev, cli,
        {.setup = TRANS2_QPATHINFO, .params = path_params(cli, level, name), .max_data = max_data});
}

// ---- opening, making directories

static uint32_t wire_open_flags(int flags, bool directory) {
    constexpr uint32_t ACCESS = 7, DIRECTORY = 0x200;
    constexpr struct {
        int flag;
        uint32_t wire;
    } rows[] = {{O_CREAT, 0x10},  {O_EXCL, 0x20},  {O_TRUNC, 0x40},
                {O_APPEND, 0x80}, {O_SYNC, 0x100}, {O_DIRECT, 0x800}};
    const int access = flags & O_ACCMODE;
    uint32_t wire = access == O_WRONLY ? 2 : access == O_RDWR ? 4 : 1;
    for (const auto &row : rows)
        if (flags & row.flag)
            wire |= row.wire;
    return directory || (flags & O_DIRECTORY) ? (wire & ~ACCESS) | DIRECTORY : wire;
}

static evhub_req *posix_create_request_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                            const std::string &name, int flags, mode_t mode,
                                            bool directory) {
    constexpr uint16_t NO_INFORMATION = 0xFFFF;
    smb_writer data;
    data.u32(0).u32(wire_open_flags(flags, directory)).u32(unix_perms_to_wire(mode));
    data.u32(0).u16(NO_INFORMATION);
    return set(ctx, ev, cli, POSIX_OPEN, name, std::move(data), 12);
}

evhub_req *cli_posix_open_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                               const std::string &name, int flags, mode_t mode) {
    return posix_create_request_send(ctx, ev, cli, name, flags, mode, false);
}

evhub_req *cli_posix_mkdir_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                const std::string &name, mode_t mode) {
    return posix_create_request_send(ctx, ev, cli, name, O_CREAT, mode, true);
}

NTSTATUS cli_posix_open_recv(evhub_req *req, uint16_t &fnum) {
    trans_reply reply;
    const NTSTATUS status = cli_trans2_recv(req, reply);
    if (status != NT_STATUS_OK)
        return status;
    if (reply.data.size() < 12)
        return NT_STATUS_DATA_ERROR;
    fnum = get_le16(&reply.data[2]);
    return NT_STATUS_OK;
}

NTSTATUS cli_posix_mkdir_recv(evhub_req *req) {
    uint16_t ignored;
    return cli_posix_open_recv(req, ignored);
}

NTSTATUS cli_posix_open(cli_state *cli, const std::string &name, int flags, mode_t mode,
                        uint16_t &fnum) {
    return cli_sync_with(cli, cli_posix_open_send, cli_into(cli_posix_open_recv, fnum), name, flags,
                         mode);
}
NTSTATUS cli_posix_mkdir(cli_state *cli, const std::string &name, mode_t mode) {
    return cli_sync_with(cli, cli_posix_mkdir_send, cli_posix_mkdir_recv, name, mode);
}

// ---- deleting

static evhub_req *posix_remove_request_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                            const std::string &name, bool directory) {
    return set(ctx, ev, cli, POSIX_UNLINK, name, smb_writer().u16(directory));
}

evhub_req *cli_posix_unlink_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                 const std::string &name) {
    return posix_remove_request_send(ctx, ev, cli, name, false);
}
evhub_req *cli_posix_rmdir_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                const std::string &name) {
    return posix_remove_request_send(ctx, ev, cli, name, true);
}
NTSTATUS cli_posix_unlink(cli_state *cli, const std::string &name) {
    return cli_sync_with(cli, cli_posix_unlink_send, cli_posix_unlink_recv, name);
}
NTSTATUS cli_posix_rmdir(cli_state *cli, const std::string &name) {
    return cli_sync_with(cli, cli_posix_rmdir_send, cli_posix_rmdir_recv, name);
}

// ---- mode and owner

static evhub_req *posix_set_unix_basic_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                            const std::string &name, uint32_t permissions,
                                            uint32_t uid, uint32_t gid) {
    smb_writer data;
    for (int field = 0; field < 5; field++) // sizes and times stay as they are
        data.u64(~uint64_t{0});
    data.u64(uid).u64(gid).zeros(28).u64(permissions).u64(0);
    return set(ctx, ev, cli, UNIX_BASIC, name, std::move(data));
}

evhub_req *cli_posix_chmod_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                const std::string &name, mode_t mode) {
    return posix_set_unix_basic_send(ctx, ev, cli, name, unix_perms_to_wire(mode), UNCHANGED,
                                     UNCHANGED);
}
evhub_req *cli_posix_chown_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                const std::string &name, uid_t uid, gid_t gid) {
    return posix_set_unix_basic_send(ctx, ev, cli, name, UNCHANGED, uid, gid);
}
NTSTATUS cli_posix_chmod(cli_state *cli, const std::string &name, mode_t mode) {
    return cli_sync_with(cli, cli_posix_chmod_send, cli_posix_chmod_recv, name, mode);
}
NTSTATUS cli_posix_chown(cli_state *cli, const std::string &name, uid_t uid, gid_t gid) {
    return cli_sync_with(cli, cli_posix_chown_send, cli_posix_chown_recv, name, uid, gid);
}

// ---- links

static evhub_req *posix_link_request_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                          const std::string &target, const std::string &link,
                                          bool hard) {
    smb_writer data;
    append_wire_string(data, cli_ucs2(cli), target);
    return set(ctx, ev, cli, hard ? UNIX_HLINK : UNIX_LINK, link, std::move(data));
}

evhub_req *cli_posix_symlink_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                  const std::string &target, const std::string &link) {
    return posix_link_request_send(ctx, ev, cli, target, link, false);
}
evhub_req *cli_posix_hardlink_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                   const std::string &existing, const std::string &link) {
    return posix_link_request_send(ctx, ev, cli, existing, link, true);
}
NTSTATUS cli_posix_symlink(cli_state *cli, const std::string &target, const std::string &link) {
    return cli_sync_with(cli, cli_posix_symlink_send, cli_posix_symlink_recv, target, link);
}
NTSTATUS cli_posix_hardlink(cli_state *cli, const std::string &existing, const std::string &link) {
    return cli_sync_with(cli, cli_posix_hardlink_send, cli_posix_hardlink_recv, existing, link);
}

evhub_req *cli_posix_readlink_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                   const std::string &name, size_t size) {
    constexpr size_t limit = 0xFFFF;
    const size_t most = (std::min(size, limit) + 1) * (cli_ucs2(cli) ? 3 : 1); // and a terminator
    return ask(ctx, ev, cli, UNIX_LINK, name, uint32_t(std::min(most, limit)));
}

NTSTATUS cli_posix_readlink_recv(evhub_req *req, const cli_state *cli, std::string &target,
                                 size_t size) {
    trans_reply reply;
    const NTSTATUS status = cli_trans2_recv(req, reply);
    if (status != NT_STATUS_OK)
        return status;
    if (reply.data.empty() || reply.data.back() != 0)
        return NT_STATUS_DATA_ERROR;
    DATA_BLOB text;
    if (!convert_string_hmem(cli_ucs2(cli) ? CHARSET_UTF16LE : CHARSET_DOS, CHARSET_UNIX,
                             reply.data, text, true))
        return NT_STATUS_NO_MEMORY;
    text.resize(std::min(text.size(), size));
    if (text.empty())
        return NT_STATUS_DATA_ERROR;
    target.assign(text.begin(), std::ranges::find(text, 0));
    return NT_STATUS_OK;
}

NTSTATUS cli_posix_readlink(cli_state *cli, const std::string &name, std::string &target,
                            size_t size) {
    if (size >= size_t{1} << 31) {
        cli_set_error(cli, NT_STATUS_INVALID_PARAMETER);
        return NT_STATUS_INVALID_PARAMETER;
    }
    return cli_sync_with(cli, cli_posix_readlink_send,
                         cli_into(cli_posix_readlink_recv, cli, target, size), name, size);
}

// ---- questions

evhub_req *cli_posix_stat_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                               const std::string &name) {
    return ask(ctx, ev, cli, UNIX_BASIC, name, 96);
}

static mode_t wire_type_to_unix(uint32_t type) {
    constexpr mode_t types[] = {S_IFREG, S_IFDIR, S_IFLNK, S_IFCHR, S_IFBLK, S_IFIFO, S_IFSOCK};
    return type < std::size(types) ? types[type] : 0;
}

NTSTATUS cli_posix_stat_recv(evhub_req *req, stat_ex &status) {
    trans_reply reply;
    const NTSTATUS result = cli_trans2_recv(req, reply);
    if (result != NT_STATUS_OK)
        return result;
    const le_view data{reply.data};
    if (data.size() != 96)
        return NT_STATUS_DATA_ERROR;
    status.size = int64_t(data.u64(0));
    status.blocks = int64_t(data.u64(8)) / 512;
    status.ctime = interpret_long_date(&reply.data[16]);
    status.atime = interpret_long_date(&reply.data[24]);
    status.mtime = interpret_long_date(&reply.data[32]);
    status.uid = data.u32(40);
    status.gid = data.u32(48);
    status.mode = wire_type_to_unix(data.u32(56)) | wire_perms_to_unix(data.u32(84));
    status.ino = data.u64(76);
    status.nlink = data.u32(92);
    return NT_STATUS_OK;
}

NTSTATUS cli_posix_stat(cli_state *cli, const std::string &name, stat_ex &status) {
    return cli_sync_with(cli, cli_posix_stat_send, cli_into(cli_posix_stat_recv, status), name);
}

evhub_req *cli_posix_getfacl_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                  const std::string &name) {
    return ask(ctx, ev, cli, POSIX_ACL, name, cli->max_buffer_size);
}

NTSTATUS cli_posix_getfacl_recv(evhub_req *req, DATA_BLOB &acl) {
    trans_reply reply;
    const NTSTATUS status = cli_trans2_recv(req, reply);
    if (status == NT_STATUS_OK)
        acl = std::move(reply.data);
    return status;
}

NTSTATUS cli_posix_getfacl(cli_state *cli, const std::string &name, DATA_BLOB &acl) {
    return cli_sync_with(cli, cli_posix_getfacl_send, cli_into(cli_posix_getfacl_recv, acl), name);
}
