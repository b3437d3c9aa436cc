#pragma once
// Names and attributes: directories, renaming, deleting, times, the size of the disk.
#include "smb/async_smb.h"

// ---- operations that give a status only

using cli_path_send = evhub_req *(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                  const std::string &path);
using cli_path_call = NTSTATUS(cli_state *cli, const std::string &path);
using cli_two_paths_send = evhub_req *(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                       const std::string &path, const std::string &new_path);
using cli_two_paths_call = NTSTATUS(cli_state *cli, const std::string &path,
                                    const std::string &new_path);

cli_path_send cli_mkdir_send, cli_rmdir_send, cli_chkpath_send;
cli_path_call cli_mkdir, cli_rmdir;
cli_path_call cli_chkpath; // is it a directory? Backslashes at its end don't count
cli_two_paths_send cli_rename_send, cli_ntrename_send, cli_nt_hardlink_send;
cli_two_paths_call cli_rename, cli_ntrename, cli_nt_hardlink;

evhub_req *cli_unlink_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                           const std::string &pattern, uint16_t search_attributes);
NTSTATUS cli_unlink(cli_state *cli, const std::string &pattern, uint16_t search_attributes);

evhub_req *cli_setatr_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                           const std::string &path, uint16_t attributes, time_t written);
NTSTATUS cli_setatr(cli_state *cli, const std::string &path, uint16_t attributes, time_t written);
evhub_req *cli_setattrE_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                             time_t created, time_t accessed, time_t written);
NTSTATUS cli_setattrE(cli_state *cli, uint16_t fnum, time_t created, time_t accessed,
                      time_t written);

inline constexpr auto &cli_mkdir_recv = cli_smb_status, &cli_rmdir_recv = cli_smb_status,
                      &cli_chkpath_recv = cli_smb_status, &cli_rename_recv = cli_smb_status,
                      &cli_ntrename_recv = cli_smb_status, &cli_nt_hardlink_recv = cli_smb_status,
                      &cli_unlink_recv = cli_smb_status, &cli_setatr_recv = cli_smb_status,
                      &cli_setattrE_recv = cli_smb_status;

// ---- the others

// Makes a file with a name of the server's choice and leaves it open.
evhub_req *cli_ctemp_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                          const std::string &directory);
NTSTATUS cli_ctemp_recv(evhub_req *req, uint16_t &fnum, std::string &name);
NTSTATUS cli_ctemp(cli_state *cli, const std::string &directory, uint16_t &fnum, std::string &name);

struct dos_attributes {
    uint16_t attributes = 0;
    uint64_t size = 0;
    time_t created = 0, accessed = 0; // only of an open file
    time_t written = 0;
};
cli_path_send cli_getatr_send;
NTSTATUS cli_getatr_recv(evhub_req *req, dos_attributes &found);
NTSTATUS cli_getatr(cli_state *cli, const std::string &path, dos_attributes &found);
evhub_req *cli_getattrE_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum);
inline constexpr auto &cli_getattrE_recv = cli_getatr_recv;
NTSTATUS cli_getattrE(cli_state *cli, uint16_t fnum, dos_attributes &found);

struct disk_attributes {
    uint32_t block_size = 0, total = 0, free = 0; // in blocks
};
evhub_req *cli_dskattr_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli);
NTSTATUS cli_dskattr_recv(evhub_req *req, disk_attributes &found);
NTSTATUS cli_dskattr(cli_state *cli, disk_attributes &found);
