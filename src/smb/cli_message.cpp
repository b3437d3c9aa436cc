#include "smb/cli_message.h"

#include "base/debug.h"
#include "evhub/evhub_task.h"
#include "text/charcnv.h"

constexpr uint8_t SMBsendstrt = 0xD5, SMBsendend = 0xD6, SMBsendtxt = 0xD7;
constexpr size_t MAX_BLOCK = 127;

static smb_request start_block(const std::string &sender, const std::string &host) {
    smb_request request{.command = SMBsendstrt};
    for (const std::string &name : {sender, host}) {
        std::string dos;
        if (!push_ascii_hmem(dos, name))
            request.bytes.fail();
        request.bytes.u8(4).raw(bytes_of(dos)).u8(0);
    }
    return request;
}

evhub_req *cli_message_text_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t group,
                                 std::string_view text) {
    std::string dos;
    if (!push_ascii_hmem(dos, text)) {
        DEBUG(3, "Conversion failed, sending message in UNIX charset\n");
        dos = text;
    }
    smb_request request{.command = SMBsendtxt};
    request.words.u16(group);
    request.bytes.u8(1).u16(uint16_t(dos.size())).raw(bytes_of(dos));
    return cli_smb_send(ctx, ev, cli, std::move(request));
}

static evhub_task cli_message_op(evhub_req *req, evhub_context *ev, cli_state *cli,
                                 std::string host, std::string sender, std::string message) {
    evhub_child block = cli_smb_send(req, ev, cli, start_block(sender, host));
    co_await block;
    smb_view reply;
    NTSTATUS status = cli_smb_recv(block, 0, reply);
    const uint16_t group = reply.words.u16(0);

    size_t sent = 0;
    do { // an empty message is a block, too
        if (status != NT_STATUS_OK)
            co_return status;
        const auto text = std::string_view(message).substr(sent, MAX_BLOCK);
        block.reset(cli_message_text_send(req, ev, cli, group, text));
        co_await block;
        status = cli_smb_status(block);
        sent += text.size();
    } while (sent < message.size());
    if (status != NT_STATUS_OK)
        co_return status;

    smb_request end{.command = SMBsendend};
    end.words.u16(group);
    block.reset(cli_smb_send(req, ev, cli, std::move(end)));
    co_await block;
    co_return cli_smb_status(block);
}

evhub_req *cli_message_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                            const std::string &host, const std::string &sender,
                            const std::string &message) {
    return evhub_run(ctx, ev, cli_message_op, cli, host, sender, message);
}

NTSTATUS cli_message(cli_state *cli, const std::string &host, const std::string &sender,
                     const std::string &message) {
    const NTSTATUS before = cli->last_error;
    const NTSTATUS status =
        cli_sync_with(cli, cli_message_send, cli_message_recv, host, sender, message);
    cli->last_error = before;
    return status;
}
