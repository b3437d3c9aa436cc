#include "smb/fsinfo.h"

#include "base/time.h"
#include "smb/trans2.h"
#include "text/push_pull.h"

enum : uint16_t { // levels of information
    FS_VOLUME_OLD = 0x0002,
    FS_VOLUME = 0x0102,
    FS_ATTRIBUTES = 0x0105,
    FS_UNIX_EXTENSIONS = 0x0200,
    FS_POSIX = 0x0201,
    FS_FULL_SIZE = 0x03EF,
};

static trans2_call query(uint16_t level) {
    return {.setup = TRANS2_QFSINFO,
            .params = smb_writer().u16(level),
            .max_params = 0,
            .max_data = 560};
}

// ---- UNIX extensions

evhub_req *cli_unix_extensions_version_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli) {
    return cli_trans2_send(ctx, ev, cli, query(FS_UNIX_EXTENSIONS));
}

NTSTATUS cli_unix_extensions_version_recv(evhub_req *req, unix_extensions &found) {
    trans_reply reply;
    const NTSTATUS status = cli_trans2_recv(req, reply);
    if (status != NT_STATUS_OK)
        return status;
    const le_view data{reply.data};
    if (data.size() < 12)
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    found = {data.u16(0), data.u16(2), data.u32(4), data.u32(8)};
    return status;
}

NTSTATUS cli_unix_extensions_version(cli_state *cli, unix_extensions &found) {
    const NTSTATUS status = cli_sync_with(cli, cli_unix_extensions_version_send,
                                          cli_into(cli_unix_extensions_version_recv, found));
    if (status == NT_STATUS_OK)
        cli->posix_capabilities = found.capabilities_low;
    return status;
}

// ---- calls that block

bool cli_get_fs_info(cli_state *cli, uint16_t level, DATA_BLOB &data) {
    trans_reply reply;
    const bool done = cli_trans2(cli, query(level), reply);
    data = std::move(reply.data);
    return done;
}

bool cli_set_unix_extensions_capabilities(cli_state *cli, const unix_extensions &wanted) {
    trans2_call call{.setup = TRANS2_SETFSINFO,
                     .params = smb_writer().u16(0).u16(FS_UNIX_EXTENSIONS),
                     .max_params = 0,
                     .max_data = 560};
    call.data.u16(wanted.major).u16(wanted.minor);
    call.data.u32(wanted.capabilities_low).u32(wanted.capabilities_high);
    trans_reply ignored;
    return cli_trans2(cli, call, ignored);
}

bool cli_get_fs_attr_info(cli_state *cli, std::optional<uint32_t> &attributes) {
    DATA_BLOB data;
    attributes.reset();
    if (!cli_get_fs_info(cli, FS_ATTRIBUTES, data))
        return false;
    if (data.size() >= 12)
        attributes = get_le32(data.data());
    return true;
}

// A label that does not lie in the data is an error of the reply.
static bool read_label(cli_state *cli, std::span<const uint8_t> data, size_t at, uint64_t length,
                       int flags, std::string &label) {
    auto octets = le_view{data}.part(at, length);
    if (octets.size() != length)
        return cli_bad_reply(cli);
    label = smb_pull_str(cli_reply(cli), octets, flags | STRFLAG_NOALIGN);
    return true;
}

bool cli_get_fs_volume_info_old(cli_state *cli, std::optional<fs_volume> &volume) {
    DATA_BLOB data;
    volume.reset();
    if (!cli_get_fs_info(cli, FS_VOLUME_OLD, data))
        return false;
    if (data.size() < 5)
        return true;
    fs_volume found{.serial_number = get_le32(data.data())};
    if (!read_label(cli, data, 5, data[4], 0, found.label))
        return false;
    volume = std::move(found);
    return true;
}

bool cli_get_fs_volume_info(cli_state *cli, std::optional<fs_volume> &volume) {
    DATA_BLOB data;
    volume.reset();
    if (!cli_get_fs_info(cli, FS_VOLUME, data))
        return false;
    if (data.size() < 18)
        return true;
    fs_volume found{.serial_number = get_le32(&data[8]),
                    .created = interpret_long_date(data.data()).tv_sec};
    if (!read_label(cli, data, 18, get_le32(&data[12]), STRFLAG_UNICODE, found.label))
        return false;
    volume = std::move(found);
    return true;
}

bool cli_get_fs_full_size_info(cli_state *cli, std::optional<fs_full_size> &size) {
    DATA_BLOB data;
    size.reset();
    if (!cli_get_fs_info(cli, FS_FULL_SIZE, data))
        return false;
    const le_view in{data};
    if (in.size() == 32)
        size = {in.u64(0), in.u64(8), in.u64(16), in.u32(24), in.u32(28)};
    return true;
}

bool cli_get_posix_fs_info(cli_state *cli, std::optional<posix_fs_info> &info) {
    DATA_BLOB data;
    info.reset();
    if (!cli_get_fs_info(cli, FS_POSIX, data))
        return false;
    const le_view in{data};
    if (in.size() == 56)
        info = {in.u32(0),  in.u32(4),  in.u64(8),  in.u64(16),
                in.u64(24), in.u64(32), in.u64(40), in.u64(48)};
    return true;
}
