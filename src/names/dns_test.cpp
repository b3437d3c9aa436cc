#include "config/testing.h"
#include "evhub/socket_names.h"
#include "names/dc_list.h"
#include "names/dns.h"
#include "names/namecache.h"
#include "names/resolve.h"
#include "names/test_dns.h"
#include "names/testing.h"

#include <arpa/nameser.h>
#include <mutex>
#include <sstream>

namespace {

void add_be16(DATA_BLOB &out, int value) {
    out.push_back(uint8_t(value >> 8));
    out.push_back(uint8_t(value));
}

DATA_BLOB name_wire(const std::string &name) {
    DATA_BLOB wire;
    std::istringstream labels(name);
    for (std::string label; std::getline(labels, label, '.');) {
        wire.push_back(uint8_t(label.size()));
        data_blob_append(wire, bytes_of(label));
    }
    wire.push_back(0);
    return wire;
}

struct record {
    std::string owner;
    int type;
    DATA_BLOB data;
};

record srv(int priority, int weight, int port, const std::string &host) {
    DATA_BLOB data;
    for (int number : {priority, weight, port})
        add_be16(data, number);
    data_blob_append(data, name_wire(host));
    return {"_ldap", ns_t_srv, data};
}
record address(const std::string &host, const char *ip) {
    sockaddr_storage parsed;
    EXPECT_TRUE(interpret_string_addr(parsed, ip, AI_NUMERICHOST));
    const auto bytes = sockaddr_bytes(parsed);
    return {host, bytes.size() == 4 ? ns_t_a : ns_t_aaaa, {bytes.begin(), bytes.end()}};
}

// The question as it came, with these records behind it.
DATA_BLOB reply_to(std::span<const uint8_t> question, const std::vector<record> &answers,
                   const std::vector<record> &authority = {},
                   const std::vector<record> &additional = {}) {
    DATA_BLOB reply(question.begin(), question.end());
    put_be16(&reply[2], 0x8180);
    int place = 6;
    for (const auto *section : {&answers, &authority, &additional}) {
        put_be16(&reply[size_t(place)], uint16_t(section->size()));
        place += 2;
        for (const record &one : *section) {
            data_blob_append(reply, name_wire(one.owner));
            add_be16(reply, one.type);
            add_be16(reply, ns_c_in);
            reply.resize(reply.size() + 4);
            add_be16(reply, int(one.data.size()));
            data_blob_append(reply, one.data);
        }
    }
    return reply;
}

DATA_BLOB question(const std::string &name, int type) {
    DATA_BLOB packet{0, 1, 1, 0, 0, 1, 0, 0, 0, 0, 0, 0};
    data_blob_append(packet, name_wire(name));
    add_be16(packet, type);
    add_be16(packet, ns_c_in);
    return packet;
}

std::string show(const std::vector<dns_rr_srv> &list) {
    std::string text;
    for (const dns_rr_srv &one : list) {
        text += one.hostname + " " + std::to_string(one.priority) + "/" +
                std::to_string(one.weight) + ":" + std::to_string(one.port);
        for (const sockaddr_storage &ip : one.ss_s)
            text += " " + print_sockaddr(ip);
        text += "\n";
    }
    return text;
}

const std::vector<record> three{srv(10, 0, 389, "c"), srv(0, 50, 389, "b"), srv(0, 100, 390, "a")};

TEST(Dns, SortsServersAndGivesThemTheirAddresses) {
    record wrong_size = address("a", "192.0.2.9");
    wrong_size.data.resize(16);
    const DATA_BLOB reply =
        reply_to(question("x", ns_t_srv), three, {{"x", ns_t_soa, {1, 2, 3}}},
                 {address("a", "192.0.2.1"), address("b", "2001:db8::1"), wrong_size,
                  address("A", "192.0.2.7"), address("a", "192.0.2.2")});
    std::vector<dns_rr_srv> list;
    ASSERT_TRUE(read_srv_reply(reply, list));
    EXPECT_EQ(show(list), "a 0/100:390 192.0.2.1 192.0.2.2\n"
                          "b 0/50:389 2001:db8::1\n"
                          "c 10/0:389\n");
    const no_log quiet;
    for (size_t size = 0; size < reply.size(); size++)
        EXPECT_FALSE(read_srv_reply(std::span(reply).first(size), list)) << size;
}

TEST(Dns, AnAnswerThatIsNoServerFailsTheReply) {
    const no_log quiet;
    std::vector<dns_rr_srv> list;
    record no_host = srv(0, 0, 0, "");
    no_host.data.resize(6);
    for (const record &bad : {record{"x", ns_t_cname, name_wire("y")}, no_host})
        EXPECT_FALSE(read_srv_reply(reply_to(question("x", ns_t_srv), {three[0], bad}), list));
}

// Each of the addresses would belong to each of the answers.
TEST(Dns, AReplyDoesNotGrowWhenItIsRead) {
    const std::vector<record> answers(500, three[2]), addresses(500, address("a", "192.0.2.1"));
    std::vector<dns_rr_srv> list;
    ASSERT_TRUE(read_srv_reply(reply_to(question("x", ns_t_srv), answers, {}, addresses), list));
    size_t sum = 0;
    for (const dns_rr_srv &one : list)
        sum += one.ss_s.size();
    EXPECT_LT(sum, 5000u);
}

TEST(Dns, NameServersHaveTheLastAddress) {
    std::vector<dns_rr_ns> list;
    ASSERT_TRUE(read_ns_reply(
        reply_to(question("x", ns_t_ns),
                 {{"x", ns_t_ns, name_wire("ns1.x")}, {"x", ns_t_ns, name_wire("ns2.x")}}, {},
                 {address("ns1.x", "192.0.2.1"), address("ns1.x", "192.0.2.2")}),
        list));
    ASSERT_EQ(list.size(), 2u);
    EXPECT_EQ(list[0].hostname, "ns1.x");
    EXPECT_EQ(print_sockaddr(list[0].ss), "192.0.2.2");
    EXPECT_EQ(list[1].ss.ss_family, AF_UNSPEC);
}

// A server that knows these names, each with its records; what it was asked can be read off. It
// says nothing about "silent.lan" and refuses to look for "refused.lan".
struct dns_server {
    using zone = std::map<std::string, std::vector<record>>;
    explicit dns_server(zone records)
        : records_(std::move(records)),
          peer("127.0.0.1", 0, [this](std::span<const uint8_t> question) {
              std::string name;
              for (size_t at = 12; question[at]; at += question[at] + 1u)
                  name += (name.empty() ? "" : ".") +
                          std::string(question.begin() + long(at) + 1,
                                      question.begin() + long(at) + 1 + question[at]);
              const std::lock_guard lock(mutex_);
              asked_ += name + "\n";
              if (name == "silent.lan")
                  return udp_peer::replies{};
              const auto found = records_.find(name);
              DATA_BLOB reply = found == records_.end() ? reply_to(question, {})
                                                        : reply_to(question, found->second);
              if (found == records_.end())
                  reply[3] |= name == "refused.lan" ? ns_r_refused : ns_r_nxdomain;
              return udp_peer::replies{reply};
          }) {
        use_dns_server(peer.port());
    }
    std::string asked() {
        const std::lock_guard lock(mutex_);
        return std::exchange(asked_, "");
    }

  private:
    zone records_;
    std::mutex mutex_;
    std::string asked_;
    udp_peer peer;
};

TEST(Dns, WithoutAServerInTheSiteTheWholeDomainAnswers) {
    in_child([] {
        dns_server server({{"_ldap._tcp.dc._msdcs.example.lan", three},
                           {"_kerberos._tcp.HQ._sites.dc._msdcs.example.lan", {three[0]}},
                           {"_ldap._tcp.00000001-0000-0000-0000-000000000000.domains._msdcs."
                            "example.lan",
                            {three[1]}}});
        std::vector<dns_rr_srv> list;
        EXPECT_EQ(ads_dns_query_dcs("example.lan", "HQ", list), NT_STATUS_OK);
        EXPECT_EQ(list.size(), 3u);
        EXPECT_EQ(server.asked(), "_ldap._tcp.HQ._sites.dc._msdcs.example.lan\n"
                                  "_ldap._tcp.dc._msdcs.example.lan\n");
        EXPECT_EQ(ads_dns_query_kdcs("example.lan", "HQ", list), NT_STATUS_OK);
        EXPECT_EQ(list.size(), 1u);
        EXPECT_EQ(server.asked(), "_kerberos._tcp.HQ._sites.dc._msdcs.example.lan\n");
        EXPECT_EQ(ads_dns_query_dcs_guid("example.lan", {.time_low = 1}, list), NT_STATUS_OK);
        server.asked();
        EXPECT_EQ(ads_dns_query_pdc("example.lan", list), NT_STATUS_UNSUCCESSFUL);
        EXPECT_EQ(ads_dns_query_gcs("example.lan", {}, list), NT_STATUS_UNSUCCESSFUL);
        EXPECT_EQ(server.asked(), "_ldap._tcp.pdc._msdcs.example.lan\n"
                                  "_ldap._tcp.gc._msdcs.example.lan\n");
    });
}

TEST(Dns, AReplyThatFillsTheBufferIsAskedForAgain) {
    in_child([] {
        // The last record takes what is left of 512 bytes.
        const size_t rest = 512 - reply_to(question("x", ns_t_ns),
                                           {{"x", ns_t_ns, name_wire("ns")}}, {{"x", ns_t_txt, {}}})
                                      .size();
        udp_peer server("127.0.0.1", 0, [&](std::span<const uint8_t> asked) {
            return udp_peer::replies{reply_to(asked, {{"x", ns_t_ns, name_wire("ns")}},
                                              {{"x", ns_t_txt, DATA_BLOB(rest)}})};
        });
        use_dns_server(server.port());
        std::vector<dns_rr_ns> list;
        EXPECT_EQ(ads_dns_lookup_ns("x", list), NT_STATUS_OK);
        EXPECT_EQ(list.size(), 1u);
        EXPECT_EQ(server.asked(), 2);
    });
}

TEST(Dns, ASilentServerIsLeftAloneForAWhile) {
    in_child([] {
        udp_peer server("127.0.0.1", 0, [](auto) { return udp_peer::replies{}; });
        use_dns_server(server.port());
        std::vector<dns_rr_srv> list;
        EXPECT_EQ(ads_dns_query_dcs("example.lan", "HQ", list), NT_STATUS_IO_TIMEOUT);
        const int asked = server.asked();
        EXPECT_GT(asked, 0);
        EXPECT_EQ(ads_dns_query_pdc("other.lan", list), NT_STATUS_IO_TIMEOUT);
        EXPECT_EQ(server.asked(), asked);
    });
}

TEST(Dns, ARefusalForOneDomainLeavesTheOthersAlone) {
    in_child([] {
        dns_server server({{"example.lan", {{"x", ns_t_ns, name_wire("ns1.x")}}}});
        std::vector<dns_rr_ns> list;
        EXPECT_EQ(ads_dns_lookup_ns("refused.lan", list), NT_STATUS_UNSUCCESSFUL);
        EXPECT_EQ(ads_dns_lookup_ns("example.lan", list), NT_STATUS_OK);
    });
}

TEST(Dns, ResolvesControllersButRemembersNoKdc) {
    in_child([] {
        suite_directory();
        dns_server server({{"_ldap._tcp.dc._msdcs.example.lan", {srv(0, 0, 389, "192.0.2.1")}},
                           {"_kerberos._tcp.dc._msdcs.example.lan", {srv(0, 0, 88, "192.0.2.2")}}});
        std::vector<ip_service> list;
        EXPECT_EQ(internal_resolve_name("example.lan", 0x1c, {}, list, "kdc"), NT_STATUS_OK);
        EXPECT_EQ(ipstr_list_make(list), "192.0.2.2:88");
        EXPECT_EQ(internal_resolve_name("example.lan", 0x1c, {}, list, "ads"), NT_STATUS_OK);
        EXPECT_EQ(ipstr_list_make(list), "192.0.2.1:389");
        EXPECT_TRUE(namecache_fetch("example.lan", 0x1c, list));
        EXPECT_EQ(internal_resolve_name("example.lan", 0x20, {}, list, "ads"),
                  NT_STATUS_UNSUCCESSFUL);
    });
}

TEST(Dns, ASilentControllerDoesNotHideTheNextOne) {
    in_child([] {
        suite_directory();
        dns_server server({{"_ldap._tcp.dc._msdcs.example.lan",
                            {srv(0, 0, 389, "silent.lan"), srv(1, 0, 389, "192.0.2.1")}}});
        _res.retrans = 10; // seconds
        std::vector<ip_service> list;
        EXPECT_EQ(internal_resolve_name("example.lan", 0x1c, {}, list, "ads"), NT_STATUS_OK);
        EXPECT_EQ(ipstr_list_make(list), "192.0.2.1:389");
        EXPECT_EQ(_res.retrans, 10); // for all other names
    });
}

// A look-up before may have left the controllers of the site in the cache.
TEST(Dns, TheCacheHidesNeitherKdcsNorControllersOutsideTheSite) {
    in_child([] {
        suite_directory();
        lp_set_name_resolve_order("ads");
        const record near = srv(0, 0, 389, "192.0.2.1"), far = srv(0, 0, 389, "192.0.2.3");
        dns_server server({{"_ldap._tcp.HQ._sites.dc._msdcs.example.lan", {near}},
                           {"_ldap._tcp.dc._msdcs.example.lan", {near, far}},
                           {"_kerberos._tcp.dc._msdcs.example.lan", {srv(0, 0, 88, "192.0.2.2")}}});
        std::vector<ip_service> list;
        EXPECT_EQ(get_sorted_dc_list("example.lan", "HQ", list, false), NT_STATUS_OK);
        EXPECT_EQ(ipstr_list_make(list), "192.0.2.1:389");
        EXPECT_EQ(get_kdc_list("example.lan", "HQ", list), NT_STATUS_OK);
        EXPECT_EQ(ipstr_list_make(list), "192.0.2.2:88");
        add_failed_connection_entry("example.lan", "192.0.2.1", NT_STATUS_IO_TIMEOUT);
        EXPECT_EQ(get_sorted_dc_list("example.lan", "HQ", list, false), NT_STATUS_OK);
        EXPECT_EQ(ipstr_list_make(list), "192.0.2.3:389");
    });
}

} // namespace
