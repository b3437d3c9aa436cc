#pragma once
// A short text on the screen of a workstation.
#include "smb/async_smb.h"

evhub_req *cli_message_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                            const std::string &host, const std::string &sender,
                            const std::string &message);
inline constexpr auto &cli_message_recv = evhub_req_simple_recv_ntstatus;
// Leaves the connection's error as it was.
NTSTATUS cli_message(cli_state *cli, const std::string &host, const std::string &sender,
                     const std::string &message);

// One block of a message; at most 127 bytes each.
evhub_req *cli_message_text_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t group,
                                 std::string_view text);
