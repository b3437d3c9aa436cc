#pragma once
// For the tests of this room.
#include "base/testing.h"
#include "evhub/socket_names.h"
#include "evhub/util_sock.h"
#include "names/nmb_packet.h"

#include <atomic>
#include <functional>
#include <poll.h>
#include <thread>

// Another host: a thread that answers on a UDP socket of its own what a function makes of each
// packet. The function must not touch anything that belongs to the program's one thread.
class udp_peer {
  public:
    using replies = std::vector<DATA_BLOB>;
    using play = std::function<replies(std::span<const uint8_t> packet)>;

    // Port 0 is any free one. 0.0.0.0 hears broadcasts as well.
    udp_peer(const char *ip, uint16_t port, play answer) : answer_(std::move(answer)) {
        sockaddr_storage address;
        EXPECT_TRUE(interpret_string_addr(address, ip, AI_NUMERICHOST));
        fd_.reset(open_socket_in(SOCK_DGRAM, port, 0, address, false));
        EXPECT_TRUE(fd_) << ip << " port " << port;
        thread_ = std::jthread([this](std::stop_token stop) { run(stop); });
    }

    uint16_t port() const { return uint16_t(get_socket_port(fd_.get())); }
    int asked() const { return asked_; } // how often

  private:
    void run(const std::stop_token &stop) {
        while (!stop.stop_requested()) {
            pollfd wait{fd_.get(), POLLIN, 0};
            if (poll(&wait, 1, 10) <= 0)
                continue;
            uint8_t buffer[2048];
            sockaddr_storage from;
            socklen_t length = sizeof from;
            auto *address = reinterpret_cast<sockaddr *>(&from);
            const ssize_t got = recvfrom(fd_.get(), buffer, sizeof buffer, 0, address, &length);
            if (got < 0)
                continue;
            asked_++;
            for (const DATA_BLOB &reply : answer_({buffer, size_t(got)}))
                sendto(fd_.get(), reply.data(), reply.size(), 0, address, length);
        }
    }

    unique_fd fd_;
    play answer_;
    std::atomic<int> asked_ = 0;
    std::jthread thread_; // ends first
};

// The answer to a name-service question with these data in one record.
inline packet_record nmb_answer(std::span<const uint8_t> question, const DATA_BLOB &data) {
    const auto asked = parse_packet(question, NMB_PACKET, {}, 0);
    packet_record packet;
    nmb_packet &nmb = packet.body.emplace<nmb_packet>();
    nmb.name_trn_id = asked->nmb().name_trn_id;
    nmb.response = true;
    nmb.answers.push_back({asked->nmb().q_name, asked->nmb().q_type, NMB_CLASS_IN, 0, data});
    return packet;
}
