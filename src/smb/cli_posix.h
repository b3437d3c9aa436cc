#pragma once
// Files by the UNIX extensions, for servers that offer them (smb/fsinfo.h). Flags and modes are
// those of open(2) and chmod(2).
#include "base/sys_calls.h"
#include "smb/async_smb.h"

uint32_t unix_perms_to_wire(mode_t mode);
mode_t wire_perms_to_unix(uint32_t permissions);

// ---- operations that give a status only

evhub_req *cli_posix_mkdir_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                const std::string &name, mode_t mode);
evhub_req *cli_posix_chmod_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                const std::string &name, mode_t mode);
evhub_req *cli_posix_chown_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                const std::string &name, uid_t uid, gid_t gid);
evhub_req *cli_posix_unlink_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                 const std::string &name);
evhub_req *cli_posix_rmdir_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                const std::string &name);
evhub_req *cli_posix_symlink_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                  const std::string &target, const std::string &link);
evhub_req *cli_posix_hardlink_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                   const std::string &existing, const std::string &link);

NTSTATUS cli_posix_mkdir(cli_state *cli, const std::string &name, mode_t mode);
NTSTATUS cli_posix_chmod(cli_state *cli, const std::string &name, mode_t mode);
NTSTATUS cli_posix_chown(cli_state *cli, const std::string &name, uid_t uid, gid_t gid);
NTSTATUS cli_posix_unlink(cli_state *cli, const std::string &name);
NTSTATUS cli_posix_rmdir(cli_state *cli, const std::string &name);
NTSTATUS cli_posix_symlink(cli_state *cli, const std::string &target, const std::string &link);
NTSTATUS cli_posix_hardlink(cli_state *cli, const std::string &existing, const std::string &link);

inline constexpr auto &cli_posix_chmod_recv = evhub_req_simple_recv_ntstatus,
                      &cli_posix_chown_recv = evhub_req_simple_recv_ntstatus,
                      &cli_posix_unlink_recv = evhub_req_simple_recv_ntstatus,
                      &cli_posix_rmdir_recv = evhub_req_simple_recv_ntstatus,
                      &cli_posix_symlink_recv = evhub_req_simple_recv_ntstatus,
                      &cli_posix_hardlink_recv = evhub_req_simple_recv_ntstatus;
NTSTATUS cli_posix_mkdir_recv(evhub_req *req);

// ---- the others

evhub_req *cli_posix_open_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                               const std::string &name, int flags, mode_t mode);
NTSTATUS cli_posix_open_recv(evhub_req *req, uint16_t &fnum);
NTSTATUS cli_posix_open(cli_state *cli, const std::string &name, int flags, mode_t mode,
                        uint16_t &fnum);

// Like readlink(2): a target of more than `size` bytes is cut.
evhub_req *cli_posix_readlink_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                   const std::string &name, size_t size);
NTSTATUS cli_posix_readlink_recv(evhub_req *req, const cli_state *cli, std::string &target,
                                 size_t size);
NTSTATUS cli_posix_readlink(cli_state *cli, const std::string &name, std::string &target,
                            size_t size);

// Fills all but the devices, the time of creation and what only this machine knows.
evhub_req *cli_posix_stat_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                               const std::string &name);
NTSTATUS cli_posix_stat_recv(evhub_req *req, stat_ex &status);
NTSTATUS cli_posix_stat(cli_state *cli, const std::string &name, stat_ex &status);

evhub_req *cli_posix_getfacl_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                  const std::string &name);
NTSTATUS cli_posix_getfacl_recv(evhub_req *req, DATA_BLOB &acl); // as the server sent it
NTSTATUS cli_posix_getfacl(cli_state *cli, const std::string &name, DATA_BLOB &acl);
