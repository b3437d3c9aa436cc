#pragma once
// For operations of several packets: what goes back and forth under one multiplex id. It is a local
// of the operation, which ends with a failed connection, and when the connection's time for a
// request is over.
//
//     cli_exchange exchange(cli, req, ev);
//     evhub_child write = cli_packet_send(req, ev, &exchange, std::move(requests));
//     co_await write;
//     status = cli_packet_recv(write);
//     write.reset(); // lets others write
//     ...
//     co_await exchange;
//     smb_parse(exchange.packet, view); // the next reply
#include "evhub/evhub_task.h"
#include "smb/async_smb.h"

#include <deque>

class cli_exchange : public evhub_awaitable {
  public:
    cli_exchange(cli_state *connection, evhub_req *request, evhub_context *context,
                 uint16_t multiplex_id = 0); // 0: the first packet gets one
    ~cli_exchange();

    bool await_ready() const { return !arrived_.empty(); }
    void await_suspend(evhub_operation) { waiting_ = true; }
    void await_resume();

    void deliver(DATA_BLOB received); // may end the operation, and all that hangs on that
    void start_time(timeval now);     // anew, unless the request's owner has set another end

    cli_state *const cli;
    evhub_req *const req;
    evhub_context *const ev;
    uint16_t mid;
    uint32_t seqnum = 0;  // of the last packet sent
    bool one_way = false; // no reply will come: what does is left to the others
    bool sending = false; // a packet waits for its turn or is half out
    DATA_BLOB packet;     // the last that was awaited

  private:
    const int timeout_;            // the connection's when the operation began
    timeval end_ = timeval_zero(); // of the request, as last set here
    std::deque<DATA_BLOB> arrived_;
    bool waiting_ = false;
};

// Waits for its turn, writes the packet and watches for replies. The end of a connection that fails
// here is told to all its requests.
evhub_req *cli_packet_send(HMEM_CTX *ctx, evhub_context *ev, cli_exchange *exchange,
                           std::vector<smb_request> chain);
NTSTATUS cli_packet_recv(evhub_req *req);
// Closes the socket. The requests under way end on the next turns.
void cli_connection_failed(cli_state *cli, NTSTATUS status);
void cli_end_requests(cli_state *cli, NTSTATUS status); // at once
