#pragma once
// The file system behind the share, and the UNIX extensions of the server. Where a reply has
// another length than the protocol says, the answer is true and there is no record.
#include "smb/async_smb.h"

#include <optional>

struct unix_extensions {
    uint16_t major = 0, minor = 0;
    uint32_t capabilities_low = 0, capabilities_high = 0;
};
enum : uint32_t { // capabilities_low, and posix_capabilities of the connection
    CIFS_UNIX_POSIX_PATHNAMES_CAP = 0x10,
    CIFS_UNIX_LARGE_READ_CAP = 0x40,
    CIFS_UNIX_LARGE_WRITE_CAP = 0x80,
    CIFS_UNIX_TRANSPORT_ENCRYPTION_CAP = 0x100,
};
evhub_req *cli_unix_extensions_version_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli);
NTSTATUS cli_unix_extensions_version_recv(evhub_req *req, unix_extensions &found);
NTSTATUS cli_unix_extensions_version(cli_state *cli, unix_extensions &found); // the connection too
bool cli_set_unix_extensions_capabilities(cli_state *cli, const unix_extensions &wanted);

struct fs_volume {
    std::string label = {};
    uint32_t serial_number = 0;
    time_t created = 0; // not in the old form
};
struct fs_full_size {
    uint64_t total_units = 0, caller_units = 0, actual_units = 0;
    uint64_t sectors_per_unit = 0, bytes_per_sector = 0;
};
struct posix_fs_info {
    uint32_t optimal_transfer_size = 0, block_size = 0;
    uint64_t total_blocks = 0, blocks_available = 0, user_blocks_available = 0;
    uint64_t total_file_nodes = 0, free_file_nodes = 0, identifier = 0;
};
bool cli_get_fs_attr_info(cli_state *cli, std::optional<uint32_t> &attributes);
bool cli_get_fs_volume_info_old(cli_state *cli, std::optional<fs_volume> &volume);
bool cli_get_fs_volume_info(cli_state *cli, std::optional<fs_volume> &volume);
bool cli_get_fs_full_size_info(cli_state *cli, std::optional<fs_full_size> &size);
bool cli_get_posix_fs_info(cli_state *cli, std::optional<posix_fs_info> &info);
// The answer at any level, as the server sent it.
bool cli_get_fs_info(cli_state *cli, uint16_t level, DATA_BLOB &data);
