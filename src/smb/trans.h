#pragma once
// Transactions: setup words, a parameter block and a data block each way, cut into as many packets
// as they need.
#include "smb/async_smb.h"

struct trans_request {
    uint8_t command;                      // SMBtrans, SMBtrans2 or SMBnttrans
    std::optional<std::string> name = {}; // SMBtrans only
    uint16_t fid = 0, function = 0, flags = 0;
    std::vector<uint16_t> setup = {};
    uint8_t max_setup = 0;
    std::span<const uint8_t> params = {}, data = {}; // the caller's until the end
    uint32_t max_params = 0, max_data = 0;
};
struct trans_reply {
    DATA_BLOB params, data;
};
evhub_req *cli_trans_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, trans_request request);
NTSTATUS cli_trans_recv(evhub_req *req, trans_reply &reply);
NTSTATUS cli_trans(cli_state *cli, const trans_request &request, trans_reply &reply);

// By calls that block, in the form that old servers know. The reply tells nothing of the server's
// errors: ask cli_is_error.
bool cli_send_trans(cli_state *cli, const trans_request &request);
bool cli_receive_trans(cli_state *cli, trans_reply &reply);
