#include "config/testing.h"
#include "evhub/interface.h"
#include "names/name_query.h"
#include "names/resolve.h"
#include "names/testing.h"
#include "names/unexpected.h"
#include "names/wins_srv.h"

#include <arpa/inet.h>

namespace {

DATA_BLOB address_data(std::initializer_list<const char *> ips) {
    DATA_BLOB data;
    for (const char *ip : ips) {
        in_addr address;
        inet_pton(AF_INET, ip, &address);
        data.resize(data.size() + 6);
        memcpy(&data[data.size() - 4], &address, 4);
    }
    return data;
}

udp_peer::play answer_with(std::initializer_list<const char *> ips) {
    return [data = address_data(ips)](std::span<const uint8_t> question) {
        return udp_peer::replies{build_packet(nmb_answer(question, data))};
    };
}

udp_peer::play refuse() {
    return [](std::span<const uint8_t> question) {
        packet_record packet = nmb_answer(question, {});
        std::get<nmb_packet>(packet.body).rcode = 3; // there is no such name
        return udp_peer::replies{build_packet(packet)};
    };
}

udp_peer::replies silence(std::span<const uint8_t>) { return {}; }

in_addr ip_of(const char *text) { return interpret_addr2(text); }

// A process of its own: with its cache, the loopback network and short waits.
void on_loopback(const std::function<void()> &body) {
    in_child([&] {
        suite_directory();
        interfaces_configure({"127.0.0.1/8"});
        load_interfaces();
        nmb_transport.broadcast_ms = 100;
        nmb_transport.unicast_ms = 200;
        body();
    });
}

TEST(NameQuery, ABroadcastCollectsAnswersTheNearestFirst) {
    on_loopback([] {
        udp_peer host("0.0.0.0", 0, answer_with({"192.0.2.1", "127.0.0.9"}));
        nmb_transport.port = host.port();
        std::vector<ip_service> list;
        EXPECT_EQ(name_resolve_bcast("fred", 0x20, list), NT_STATUS_OK);
        EXPECT_EQ(ipstr_list_make(list), "127.0.0.9:0,192.0.2.1:0");
        EXPECT_EQ(host.asked(), 1);
    });
}

TEST(NameQuery, ABroadcastDoesNotCollectForEver) {
    on_loopback([] {
        udp_peer host("0.0.0.0", 0, [](std::span<const uint8_t> question) {
            const DATA_BLOB eighty(6 * 80, 9);
            return udp_peer::replies(30, build_packet(nmb_answer(question, eighty)));
        });
        nmb_transport.port = host.port();
        std::vector<ip_service> list;
        EXPECT_EQ(name_resolve_bcast("fred", 0x20, list), NT_STATUS_OK);
        EXPECT_LT(list.size(), 1100u);
    });
}

TEST(NameQuery, ABroadcastWithoutAnswerIsSentThreeTimes) {
    on_loopback([] {
        udp_peer host("0.0.0.0", 0, silence);
        nmb_transport.port = host.port();
        std::vector<ip_service> list;
        EXPECT_EQ(name_resolve_bcast("fred", 0x20, list), NT_STATUS_UNSUCCESSFUL);
        EXPECT_EQ(host.asked(), 3);
        EXPECT_TRUE(lp_do_parameter(-1, "disable netbios", "yes"));
        EXPECT_EQ(name_resolve_bcast("fred", 0x20, list), NT_STATUS_INVALID_PARAMETER);
        EXPECT_EQ(resolve_wins("fred", 0x20, list), NT_STATUS_INVALID_PARAMETER);
        EXPECT_EQ(host.asked(), 3);
    });
}

TEST(NameQuery, ASilentWinsServerIsDeadAndTheNextOneAsked) {
    on_loopback([] {
        udp_peer first("127.0.0.2", 0, silence);
        nmb_transport.port = first.port();
        udp_peer second("127.0.0.3", first.port(), answer_with({"192.0.2.1"}));
        EXPECT_TRUE(lp_do_parameter(-1, "wins server", "127.0.0.2 127.0.0.3"));
        std::vector<ip_service> list;
        EXPECT_EQ(resolve_wins("fred", 0x20, list), NT_STATUS_OK);
        EXPECT_EQ(ipstr_list_make(list), "192.0.2.1:0");
        EXPECT_TRUE(wins_srv_is_dead(ip_of("127.0.0.2"), {}));
        EXPECT_FALSE(wins_srv_is_dead(ip_of("127.0.0.3"), {}));
        const int asked = first.asked();
        EXPECT_EQ(resolve_wins("fred", 0x20, list), NT_STATUS_OK);
        EXPECT_EQ(first.asked(), asked);
    });
}

TEST(NameQuery, AWinsServerOutOfReachIsPassedOver) {
    on_loopback([] {
        const no_log quiet;
        udp_peer second("127.0.0.3", 0, answer_with({"192.0.2.1"}));
        nmb_transport.port = second.port();
        EXPECT_TRUE(lp_do_parameter(-1, "socket address", "127.0.0.1")); // no way out from there
        EXPECT_TRUE(lp_do_parameter(-1, "wins server", "192.0.2.77 127.0.0.3"));
        std::vector<ip_service> list;
        EXPECT_EQ(resolve_wins("fred", 0x20, list), NT_STATUS_OK);
        EXPECT_EQ(ipstr_list_make(list), "192.0.2.1:0");
        EXPECT_FALSE(wins_srv_is_dead(ip_of("192.0.2.77"), ip_of("127.0.0.1")));
    });
}

TEST(NameQuery, ARefusalIsTheLastWordOfItsTag) {
    on_loopback([] {
        udp_peer first("127.0.0.2", 0, refuse());
        nmb_transport.port = first.port();
        udp_peer same_tag("127.0.0.3", first.port(), answer_with({"192.0.2.1"}));
        udp_peer other_tag("127.0.0.4", first.port(), answer_with({"192.0.2.2"}));
        EXPECT_TRUE(lp_do_parameter(-1, "wins server", "a:127.0.0.2 a:127.0.0.3 b:127.0.0.4"));
        std::vector<ip_service> list;
        EXPECT_EQ(resolve_wins("fred", 0x20, list), NT_STATUS_OK);
        EXPECT_EQ(ipstr_list_make(list), "192.0.2.2:0");
        EXPECT_EQ(same_tag.asked(), 0);
        EXPECT_FALSE(wins_srv_is_dead(ip_of("127.0.0.2"), {}));
    });
}

TEST(NameQuery, ABroadcastFindsWhomTheWinsServerDoesNotKnow) {
    on_loopback([] {
        udp_peer wins("127.0.0.2", 0, refuse());
        nmb_transport.port = wins.port();
        udp_peer host("127.255.255.255", wins.port(), answer_with({"192.0.2.1"}));
        EXPECT_TRUE(lp_do_parameter(-1, "wins server", "127.0.0.2"));
        std::vector<ip_service> list;
        // Master browsers do not register with it.
        EXPECT_EQ(internal_resolve_name("sales", 0x1d, {}, list, "wins bcast"), NT_STATUS_OK);
        EXPECT_EQ(wins.asked(), 0);
        EXPECT_EQ(internal_resolve_name("fred", 0x20, {}, list, "wins bcast"), NT_STATUS_OK);
        EXPECT_EQ(ipstr_list_make(list), "192.0.2.1:0");
        EXPECT_GT(wins.asked(), 0);
    });
}

TEST(NameQuery, OnlyTheServerThatWasAskedIsBelieved) {
    on_loopback([] {
        // Answers with the right number, but from another port and from another address.
        udp_peer liar("127.0.0.2", 0, silence);
        nmb_transport.port = liar.port();
        udp_peer neighbour("127.0.0.5", liar.port(), silence);
        std::vector<sockaddr_storage> from(2);
        ASSERT_TRUE(interpret_string_addr(from[0], "127.0.0.2", AI_NUMERICHOST));
        ASSERT_TRUE(interpret_string_addr(from[1], "127.0.0.6", AI_NUMERICHOST));
        set_sockaddr_port(from[1], liar.port());
        unique_fd strangers[] = {
            unique_fd(open_socket_in(SOCK_DGRAM, 0, 0, from[0], false)),
            unique_fd(open_socket_in(SOCK_DGRAM, liar.port(), 0, from[1], false))};

        sockaddr_storage own;
        ASSERT_TRUE(interpret_string_addr(own, "127.0.0.1", AI_NUMERICHOST));
        const unique_fd fd(open_socket_in(SOCK_DGRAM, 0, 0, own, false));
        set_sockaddr_port(own, uint16_t(get_socket_port(fd.get())));
        udp_peer server("127.0.0.7", liar.port(), [&](std::span<const uint8_t> question) {
            const DATA_BLOB lie = build_packet(nmb_answer(question, address_data({"6.6.6.6"})));
            for (const unique_fd &stranger : strangers)
                sendto(stranger.get(), lie.data(), lie.size(), 0,
                       reinterpret_cast<const sockaddr *>(&own), sizeof(sockaddr_in));
            return udp_peer::replies{
                build_packet(nmb_answer(question, {1, 2, 3})), // no address in it
                build_packet(nmb_answer(question, address_data({"192.0.2.1"})))};
        });
        sockaddr_storage to;
        ASSERT_TRUE(interpret_string_addr(to, "127.0.0.7", AI_NUMERICHOST));
        int flags;
        const auto found = name_query(fd.get(), "fred", 0x20, false, true, to, flags);
        ASSERT_EQ(found.size(), 1u);
        EXPECT_EQ(print_sockaddr(found[0]), "192.0.2.1");
        EXPECT_EQ(flags, NM_FLAGS_RS);
    });
}

DATA_BLOB status_data(uint8_t announced) {
    DATA_BLOB data{announced};
    for (const auto &[name, type, flags] : {std::tuple{"SALES          ", 0x20, 0x84},
                                            std::tuple{"M\x9ALLER         ", 0x20, 0x04}}) {
        data_blob_append(data, bytes_of(name));
        data_blob_append(data, DATA_BLOB{uint8_t(type), uint8_t(flags), 0});
    }
    data_blob_append(data, DATA_BLOB{1, 2, 3, 4, 5, 6});
    return data;
}

TEST(NameQuery, AHostTellsItsNameButNoGroup) {
    on_loopback([] {
        udp_peer host("127.0.0.2", 0, [](std::span<const uint8_t> question) {
            return udp_peer::replies{build_packet(nmb_answer(question, status_data(2)))};
        });
        nmb_transport.port = host.port();
        const sockaddr_storage address = in_addr_to_sockaddr_storage(ip_of("127.0.0.2"));
        std::string name;
        EXPECT_TRUE(name_status_find("*", 0, 0x20, address, name));
        EXPECT_EQ(name, "MÜLLER");
        EXPECT_FALSE(name_status_find("*", 0, 0x1b, address, name));
        EXPECT_EQ(host.asked(), 2);
        EXPECT_TRUE(name_status_find("*", 0, 0x20, address, name)); // remembered
        EXPECT_EQ(host.asked(), 2);
    });
}

TEST(NameQuery, AHostMayAnnounceMoreNamesThanItSends) {
    on_loopback([] {
        uint8_t announced = 2;
        udp_peer host("127.0.0.2", 0, [&](std::span<const uint8_t> question) {
            return udp_peer::replies{build_packet(nmb_answer(question, status_data(announced)))};
        });
        nmb_transport.port = host.port();
        const sockaddr_storage address = in_addr_to_sockaddr_storage(ip_of("127.0.0.2"));
        const unique_fd fd(
            open_socket_in(SOCK_DGRAM, 0, 0, in_addr_to_sockaddr_storage({}), false));
        node_status_extra extra;
        EXPECT_EQ(node_status_query(fd.get(), {"*", "", 0}, address, &extra).size(), 2u);
        EXPECT_EQ(extra.mac_addr[5], 6);
        announced = 255;
        EXPECT_EQ(node_status_query(fd.get(), {"*", "", 0}, address, &extra).size(), 2u);
        EXPECT_EQ(extra.mac_addr[5], 0);
    });
}

TEST(NameQuery, OrdersByNetworkThenPort) {
    on_loopback([] {
        interfaces_configure({"192.0.2.5/24"});
        load_interfaces();
        auto list =
            ipstr_list_parse("[2001:db8::1]:0,192.0.3.1:0,10.0.0.1:0,192.0.2.9:389,192.0.2.9:88");
        sort_ip_services(list);
        EXPECT_EQ(ipstr_list_make(list),
                  "192.0.2.9:88,192.0.2.9:389,192.0.3.1:0,10.0.0.1:0,[2001:db8::1]:0");
        EXPECT_TRUE(ip_service_compare(list[0], list[1]));
        EXPECT_FALSE(ip_service_compare(list[1], list[0]));

        DATA_BLOB replies = address_data({"10.0.0.1", "192.0.2.1", "192.0.3.1"});
        sort_query_replies(replies, ip_of("192.0.3.7"));
        EXPECT_EQ(replies, address_data({"192.0.3.1", "192.0.2.1", "10.0.0.1"}));
    });
}

// ---- what the name daemon received for others

packet_record stored_answer(uint16_t id, const char *from, time_t when) {
    packet_record packet;
    packet.ip = ip_of(from);
    packet.port = 137;
    packet.timestamp = when;
    nmb_packet &nmb = packet.body.emplace<nmb_packet>();
    nmb.name_trn_id = id;
    nmb.response = true;
    return packet;
}

TEST(Unexpected, GivesWhatWasStoredForTheNumberIfItFits) {
    on_loopback([] {
        const time_t now = time(nullptr);
        EXPECT_FALSE(receive_unexpected(NMB_PACKET, 7, ""));
        EXPECT_FALSE(std::filesystem::exists(lp_lockdir() + "/unexpected.kvs"));
        int ready[2], done[2]; // the daemon keeps its store open, in a process of its own
        ASSERT_EQ(pipe(ready), 0);
        ASSERT_EQ(pipe(done), 0);
        const pid_t daemon = sys_fork();
        if (daemon == 0) {
            close(done[1]);
            unexpected_packet(stored_answer(7, "192.0.2.1", now - 5));
            unexpected_packet(stored_answer(7, "192.0.2.2", now - 5));
            unexpected_packet(stored_answer(8, "192.0.2.3", now - 20));
            clear_unexpected(now);
            char byte = 0;
            _exit(write(ready[1], &byte, 1) != 1 || read(done[0], &byte, 1) != 0);
        }
        char byte;
        EXPECT_EQ(read(ready[0], &byte, 1), 1);
        const auto from = [](const char *ip) {
            return [ip = ip_of(ip)](const packet_record &packet) {
                return packet.ip.s_addr == ip.s_addr;
            };
        };
        const auto found = receive_unexpected(NMB_PACKET, 7, "", from("192.0.2.2"));
        ASSERT_TRUE(found);
        EXPECT_EQ(found->port, 137);
        EXPECT_EQ(found->timestamp, now - 5);
        EXPECT_TRUE(receive_unexpected(NMB_PACKET, 7, "", from("192.0.2.1")));
        EXPECT_FALSE(receive_unexpected(NMB_PACKET, 7, "", from("192.0.2.3")));
        EXPECT_FALSE(receive_unexpected(NMB_PACKET, 8, "")); // too old
        EXPECT_FALSE(receive_unexpected(DGRAM_PACKET, 7, "\\MAILSLOT\\X"));
        close(done[0]);
        close(done[1]);
        int status;
        waitpid(daemon, &status, 0);
        EXPECT_EQ(status, 0);
    });
}

// The daemon stores an answer for each question that the host hears, with the time that it is told.
TEST(Unexpected, AnAnswerFromBeforeTheQuestionIsNone) {
    on_loopback([] {
        struct question {
            uint16_t id, port;
            time_t answered;
        };
        int heard[2];
        ASSERT_EQ(pipe(heard), 0);
        const pid_t daemon = sys_fork();
        if (daemon == 0) {
            close(heard[1]);
            for (question q; read(heard[0], &q, sizeof q) == sizeof q;) {
                packet_record answer = stored_answer(q.id, "127.0.0.2", q.answered);
                answer.port = q.port;
                std::get<nmb_packet>(answer.body).answers = {
                    {{}, 0, 0, 0, address_data({"9.9.9.9"})}};
                unexpected_packet(answer);
            }
            _exit(0);
        }
        std::atomic<int> age = 5;
        udp_peer host("127.0.0.2", 0, [&](std::span<const uint8_t> packet) {
            const question q{get_be16(packet.data()), nmb_transport.port, time(nullptr) - age};
            EXPECT_EQ(write(heard[1], &q, sizeof q), ssize_t(sizeof q));
            return udp_peer::replies{};
        });
        nmb_transport.port = host.port();
        EXPECT_TRUE(lp_do_parameter(-1, "wins server", "127.0.0.2"));
        std::vector<ip_service> list;
        EXPECT_EQ(resolve_wins("fred", 0x20, list), NT_STATUS_NO_LOGON_SERVERS);
        wins_srv_alive(ip_of("127.0.0.2"), {});
        age = 0;
        EXPECT_EQ(resolve_wins("fred", 0x20, list), NT_STATUS_OK);
        EXPECT_EQ(ipstr_list_make(list), "9.9.9.9:0");
        close(heard[1]);
        waitpid(daemon, nullptr, 0);
    });
}

} // namespace
