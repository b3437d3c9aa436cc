#include "smb/encryption.h"
#include "smb/file.h"
#include "smb/fsinfo.h"
#include "smb/operation_rows.h"
#include "smb/rap_calls.h"
#include "smb/readwrite.h"

using namespace rows;

namespace {

struct listing { // collects what a callback gets
    std::string lines;
    rap_listing add() {
        return [this](const std::string &name, uint32_t type, const std::string &comment) {
            lines += line(">", name, type, comment) + "\n";
        };
    }
};

} // namespace

operation_table road_operations() {
    using args = arguments;
    return {
        {"errstr", row([](cli_state *cli, const args &) { return line("ok", cli_errstr(cli)); })},
        {"echo", row([](cli_state *cli, const args &a) {
             return result(cli_echo(cli, uint16_t(a.number(0)), unhex(a.text(1))));
         })},

        {"ntcreate", row([](cli_state *cli, const args &a) {
             uint16_t fnum = 0;
             const NTSTATUS status = cli_ntcreate(cli,
                                                  {.name = a.text(0),
                                                   .create_flags = uint32_t(a.number(1)),
                                                   .desired_access = uint32_t(a.number(2)),
                                                   .file_attributes = uint32_t(a.number(3)),
                                                   .share_access = uint32_t(a.number(4)),
                                                   .create_disposition = uint32_t(a.number(5)),
                                                   .create_options = uint32_t(a.number(6)),
                                                   .security_flags = uint8_t(a.number(7))},
                                                  fnum);
             return result(status, fnum);
         })},
        {"open", row([](cli_state *cli, const args &a) {
             uint16_t fnum = 0;
             const NTSTATUS status =
                 cli_open(cli, a.text(0), int(a.number(1)), int(a.number(2)), fnum);
             return result(status, fnum);
         })},
        {"close", row([](cli_state *cli, const args &a) {
             return result(cli_close(cli, uint16_t(a.number(0))));
         })},
        {"read", row([](cli_state *cli, const args &a) { // FNUM OFFSET SIZE
             DATA_BLOB data(std::min<uint64_t>(a.number(2), 64 << 20));
             const ssize_t got = cli_read(cli, uint16_t(a.number(0)), data, a.number(1));
             data.resize(size_t(std::max<ssize_t>(got, 0)));
             return result(got >= 0, std::span<const uint8_t>(data), got);
         })},
        {"write", row([](cli_state *cli, const args &a) { // FNUM MODE DATA OFFSET
             const ssize_t put = cli_write(cli, uint16_t(a.number(0)), uint16_t(a.number(1)),
                                           unhex(a.text(2)), a.number(3));
             return result(put >= 0, put);
         })},

        {"oem_change_password", row([](cli_state *cli, const args &a) {
             return result(
                 cli_oem_change_password(cli, a.text(0), secret(a.text(1)), secret(a.text(2))));
         })},
        {"RNetShareEnum", row([](cli_state *cli, const args &) {
             listing list;
             const int count = cli_RNetShareEnum(cli, list.add());
             return list.lines + result(count >= 0, count);
         })},
        {"NetServerEnum", row([](cli_state *cli, const args &a) {
             listing list;
             const bool some = cli_NetServerEnum(cli, a.text(0), uint32_t(a.number(1)), list.add());
             return list.lines + result(some);
         })},
        {"NetWkstaUserLogon", row([](cli_state *cli, const args &a) {
             return result(cli_NetWkstaUserLogon(cli, a.text(0), a.text(1)));
         })},

        {"force_encryption", row([](cli_state *cli, const args &a) { // USER PASSWORD DOMAIN
             const secret password(a.text(1));
             return result(cli_force_encryption(cli, a.text(0), &password, a.text(2)));
         })},
        {"unix_extensions_version", row([](cli_state *cli, const args &) {
             unix_extensions found;
             const NTSTATUS status = cli_unix_extensions_version(cli, found);
             return result(status, found.major, found.minor, found.capabilities_low,
                           found.capabilities_high);
         })},
        {"set_unix_extensions_capabilities", row([](cli_state *cli, const args &a) {
             return result(cli_set_unix_extensions_capabilities(
                 cli, {uint16_t(a.number(0)), uint16_t(a.number(1)), uint32_t(a.number(2)),
                       uint32_t(a.number(3))}));
         })},
        {"get_fs_attr_info", row([](cli_state *cli, const args &) {
             std::optional<uint32_t> found;
             const bool success = cli_get_fs_attr_info(cli, found);
             return record(success, found, [](uint32_t flags) { return line("ok", flags); });
         })},
        {"get_fs_volume_info_old", row([](cli_state *cli, const args &) {
             std::optional<fs_volume> found;
             const bool success = cli_get_fs_volume_info_old(cli, found);
             return record(success, found, [](const fs_volume &volume) {
                 return line("ok", volume.label, volume.serial_number);
             });
         })},
        {"get_fs_volume_info", row([](cli_state *cli, const args &) {
             std::optional<fs_volume> found;
             const bool success = cli_get_fs_volume_info(cli, found);
             return record(success, found, [](const fs_volume &volume) {
                 return line("ok", volume.label, volume.serial_number, volume.created);
             });
         })},
        {"get_fs_full_size_info", row([](cli_state *cli, const args &) {
             std::optional<fs_full_size> found;
             const bool success = cli_get_fs_full_size_info(cli, found);
             return record(success, found, [](const fs_full_size &size) {
                 return line("ok", size.total_units, size.caller_units, size.actual_units,
                             size.sectors_per_unit, size.bytes_per_sector);
             });
         })},
        {"get_posix_fs_info", row([](cli_state *cli, const args &) {
             std::optional<posix_fs_info> found;
             const bool success = cli_get_posix_fs_info(cli, found);
             return record(success, found, [](const posix_fs_info &info) {
                 return line("ok", info.optimal_transfer_size, info.block_size, info.total_blocks,
                             info.blocks_available, info.user_blocks_available,
                             info.total_file_nodes, info.free_file_nodes, info.identifier);
             });
         })},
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
