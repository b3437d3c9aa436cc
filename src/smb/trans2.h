#pragma once
// Questions and orders about a path or an open file: transactions whose parameters begin with a
// level, the kind of information.
#include "smb/trans.h"

enum : uint16_t { // the setup word
    TRANS2_QFSINFO = 3,
    TRANS2_SETFSINFO = 4,
    TRANS2_QPATHINFO = 5,
    TRANS2_SETPATHINFO = 6,
    TRANS2_QFILEINFO = 7,
    TRANS2_SETFILEINFO = 8,
};

struct trans2_call { // keeps its blocks; a text without a form on the wire is never sent
    uint16_t setup;
    smb_writer params, data = {};
    uint32_t max_params = 2, max_data = 0; // data: no more than 0xFFFF come
};
smb_writer path_params(const cli_state *cli, uint16_t level, const std::string &path);
smb_writer file_params(uint16_t fnum, uint16_t level, size_t zeros = 0); // so many behind them

evhub_req *cli_trans2_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, trans2_call call);
NTSTATUS cli_trans2_recv(evhub_req *req, trans_reply &reply);
bool cli_trans2(cli_state *cli, const trans2_call &call, trans_reply &reply); // blocks, the old way
// Some servers are busy now and then, and say so by a general error: they are asked again.
bool cli_trans2_patiently(cli_state *cli, const trans2_call &call, trans_reply &reply,
                          int sends = 9);
bool cli_is_busy(const cli_state *cli);
