#pragma once
// Extended attributes, a watch on a directory, the end of a file and its deletion.
#include "smb/async_smb.h"

struct ea_struct { // an extended attribute
    uint8_t flags = 0;
    std::string name = {};
    DATA_BLOB value = {};
};
bool cli_get_ea_list_path(cli_state *cli, const std::string &path, std::vector<ea_struct> &eas);
bool cli_get_ea_list_fnum(cli_state *cli, uint16_t fnum, std::vector<ea_struct> &eas);
bool read_ea_list(std::span<const uint8_t> data, std::vector<ea_struct> &eas);
bool cli_set_ea_path(cli_state *cli, const std::string &path, const std::string &name,
                     std::span<const uint8_t> value);
bool cli_set_ea_fnum(cli_state *cli, uint16_t fnum, const std::string &name,
                     std::span<const uint8_t> value);

NTSTATUS cli_raw_ioctl(cli_state *cli, uint16_t fnum, uint32_t code, DATA_BLOB &blob); // empties it

// Ends when something in the directory changes, or when the connection's time for a request is
// over: callers raise it first.
struct notify_change {
    uint32_t action = 0;
    std::string name = {};
};
evhub_req *cli_notify_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                           uint32_t buffer_size, uint32_t completion_filter, bool recursive);
NTSTATUS cli_notify_recv(evhub_req *req, std::vector<notify_change> &changes);
NTSTATUS read_notify_changes(std::span<const uint8_t> params, std::vector<notify_change> &changes);

evhub_req *cli_ftruncate_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                              uint64_t size);
inline constexpr auto &cli_ftruncate_recv = evhub_req_simple_recv_ntstatus;
NTSTATUS cli_ftruncate(cli_state *cli, uint16_t fnum, uint64_t size);

evhub_req *cli_nt_delete_on_close_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                       uint16_t fnum, bool wanted);
inline constexpr auto &cli_nt_delete_on_close_recv = evhub_req_simple_recv_ntstatus;
NTSTATUS cli_nt_delete_on_close(cli_state *cli, uint16_t fnum, bool wanted);
