#pragma once
// Opening and closing files, directories and named pipes. An open one is a number, `fnum`.
#include "smb/async_smb.h"

struct ntcreate_args { // {.name = "\\samr", .desired_access = 0x2019F, ...}
    std::string name;
    uint32_t create_flags = 0, desired_access = 0, file_attributes = 0, share_access = 0;
    uint32_t create_disposition = 0, create_options = 0;
    uint8_t security_flags = 0;
};
evhub_req *cli_ntcreate_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                             const ntcreate_args &args);
NTSTATUS cli_ntcreate_recv(evhub_req *req, uint16_t &fnum);
NTSTATUS cli_ntcreate(cli_state *cli, const ntcreate_args &args, uint16_t &fnum);

enum : int { // what others may do with the file meanwhile
    DENY_DOS = 0,
    DENY_ALL = 1,
    DENY_WRITE = 2,
    DENY_READ = 3,
    DENY_NONE = 4,
    DENY_FCB = 7,
};
// `flags` are those of open(2).
smb_request cli_open_create(const cli_state *cli, const std::string &name, int flags, int deny);
evhub_req *cli_open_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, const std::string &name,
                         int flags, int deny);
NTSTATUS cli_open_recv(evhub_req *req, uint16_t &fnum, size_t member = 0);
NTSTATUS cli_open(cli_state *cli, const std::string &name, int flags, int deny, uint16_t &fnum);

smb_request cli_close_create(uint16_t fnum);
evhub_req *cli_close_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum);
NTSTATUS cli_close_recv(evhub_req *req, size_t member = 0);
NTSTATUS cli_close(cli_state *cli, uint16_t fnum);
