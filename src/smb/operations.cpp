#include "smb/encryption.h"
#include "smb/file.h"
#include "smb/fsinfo.h"
#include "smb/operation_rows.h"
#include "smb/rap_calls.h"
#include "smb/readwrite.h"

using namespace rows;

// ---- records, in the order in which the functions tell them

static void take(const arguments &args, size_t &next, ntcreate_args &file) {
    take_all(args, next, file.name, file.create_flags, file.desired_access, file.file_attributes,
             file.share_access, file.create_disposition, file.create_options, file.security_flags);
}
static void take(const arguments &args, size_t &next, unix_extensions &wanted) {
    take_all(args, next, wanted.major, wanted.minor, wanted.capabilities_low,
             wanted.capabilities_high);
}
static std::string field(const unix_extensions &found) {
    return fields(found.major, found.minor, found.capabilities_low, found.capabilities_high);
}
static std::string field(const fs_volume &volume) {
    return fields(volume.label, volume.serial_number, volume.created);
}
static std::string field(const fs_full_size &size) {
    return fields(size.total_units, size.caller_units, size.actual_units, size.sectors_per_unit,
                  size.bytes_per_sector);
}
static std::string field(const posix_fs_info &info) {
    return fields(info.optimal_transfer_size, info.block_size, info.total_blocks,
                  info.blocks_available, info.user_blocks_available, info.total_file_nodes,
                  info.free_file_nodes, info.identifier);
}

// ---- what differs from the functions

static std::string errstr(cli_state *cli, const arguments &) { return line("ok", cli_errstr(cli)); }

static std::string read_file(cli_state *cli, const arguments &a) { // FNUM OFFSET SIZE
    DATA_BLOB data(std::min<uint64_t>(a.number(2), 64 << 20));
    const ssize_t got = cli_read(cli, uint16_t(a.number(0)), data, a.number(1));
    data.resize(size_t(std::max<ssize_t>(got, 0)));
    return result(got >= 0, std::span<const uint8_t>(data), got);
}
static std::string write_file(cli_state *cli, const arguments &a) { // FNUM MODE DATA OFFSET
    const ssize_t put =
        cli_write(cli, uint16_t(a.number(0)), uint16_t(a.number(1)), unhex(a.text(2)), a.number(3));
    return result(put >= 0, put);
}

static NTSTATUS force_encryption(cli_state *cli, const std::string &user, const secret &password,
                                 const std::string &domain) {
    return cli_force_encryption(cli, user, &password, domain);
}

static std::string old_volume_info(cli_state *cli, const arguments &) { // knows no time
    std::optional<fs_volume> found;
    const bool done = cli_get_fs_volume_info_old(cli, found);
    return found ? result(done, found->label, found->serial_number) : result(done);
}

operation_table road_operations() {
    return {
        {"errstr", row(errstr)},
        {"echo", call(cli_echo)},

        {"ntcreate", call(cli_ntcreate)},
        {"open", call(cli_open)},
        {"close", call(cli_close)},
        {"read", row(read_file)},
        {"write", row(write_file)},

        {"oem_change_password", call(cli_oem_change_password)},
        {"RNetShareEnum", call(cli_RNetShareEnum)},
        {"NetServerEnum", call(cli_NetServerEnum)},
        {"NetWkstaUserLogon", call(cli_NetWkstaUserLogon)},

        {"force_encryption", call(force_encryption)},
        {"unix_extensions_version", call(cli_unix_extensions_version)},
        {"set_unix_extensions_capabilities", call(cli_set_unix_extensions_capabilities)},
        {"get_fs_attr_info", call(cli_get_fs_attr_info)},
        {"get_fs_volume_info_old", row(old_volume_info)},
        {"get_fs_volume_info", call(cli_get_fs_volume_info)},
        {"get_fs_full_size_info", call(cli_get_fs_full_size_info)},
        {"get_posix_fs_info", call(cli_get_posix_fs_info)},
    };
}

const operation_table &smb_operations() {
    static const operation_table all = [] {
        operation_table whole = road_operations();
        whole.merge(file_operations());
        whole.merge(admin_operations());
        return whole;
    }();
    return all;
}

std::string smb_operate(cli_state *cli, std::string_view text) {
    words args = split_words(text);
    if (args.empty())
        return "fail";
    const auto operation = smb_operations().find(args[0]);
    if (operation == smb_operations().end())
        return "fail";
    args.erase(args.begin());
    return operation->second(cli, args);
}
