#include "base/frame.h"
#include "evhub/testing.h"
#include "evhub/tsocket_bsd.h"
#include "names/cldap.h"
#include "names/testing.h"
#include "text/testing.h"

namespace {

netlogon_samlogon_response controller(uint32_t version = NETLOGON_NT_VERSION_5EX) {
    netlogon_samlogon_response r;
    r.ntver = r.nt5.nt_version = r.nt5_ex.nt_version = version;
    r.nt5.pdc_name = r.nt5_ex.pdc_name = "DC1";
    return r;
}

// The answer to a search: an entry with these values of its attribute, if any, and a result.
udp_peer::play answer_with(const std::vector<std::string> &values, int32_t code = 0) {
    return [=](std::span<const uint8_t> question) {
        asn1_data asn1;
        asn1_load_nocopy(asn1, question);
        ldap_message message;
        EXPECT_EQ(ldap_decode(asn1, message), NT_STATUS_OK);
        DATA_BLOB entry, done;
        message.type = LDAP_TAG_SearchResultEntry;
        message.r = ldap_SearchResEntry{"", {{0, "NetLogon", values}}};
        EXPECT_TRUE(values.empty() || ldap_encode(message, entry));
        message.type = LDAP_TAG_SearchResultDone;
        message.r = ldap_Result{code, "", "", {}};
        EXPECT_TRUE(ldap_encode(message, done));
        data_blob_append(entry, done);
        return udp_peer::replies{entry};
    };
}

// A failure whose number, added to that of the first LDAP status, comes round to success.
udp_peer::replies huge_code(std::span<const uint8_t> question) {
    asn1_data asked, answer;
    ldap_message message;
    asn1_load_nocopy(asked, question);
    EXPECT_EQ(ldap_decode(asked, message), NT_STATUS_OK);
    asn1_push_tag(answer, BER_SEQUENCE);
    asn1_write_Integer(answer, message.messageid);
    asn1_write(answer, unhex("650a 0a040e000000 0400 0400"));
    asn1_pop_tag(answer);
    return {answer.own};
}

std::string marshalled(const netlogon_samlogon_response &r) {
    DATA_BLOB blob;
    EXPECT_EQ(push_netlogon_samlogon_response(blob, r), NT_STATUS_OK);
    return {blob.begin(), blob.end()};
}

struct loop {
    hmem_frame frame;
    evhub_context *ev = evhub_context_init(frame);

    tsocket_address *address(const char *ip, uint16_t port) {
        tsocket_address *made = nullptr;
        EXPECT_EQ(_tsocket_address_inet_from_strings(frame, "ip", ip, port, made), 0);
        return made;
    }
    cldap_socket *connected(uint16_t port, bool own_loop = true) {
        cldap_socket *cldap = nullptr;
        EXPECT_EQ(cldap_socket_init(frame, own_loop ? nullptr : ev, nullptr,
                                    address("127.0.0.1", port), cldap),
                  NT_STATUS_OK);
        return cldap;
    }
    cldap_socket *unconnected(const tsocket_address *local = nullptr) {
        cldap_socket *cldap = nullptr;
        EXPECT_EQ(cldap_socket_init(frame, ev, local, nullptr, cldap), NT_STATUS_OK);
        return cldap;
    }
};

TEST(Cldap, AsksAControllerWhatItIs) {
    DATA_BLOB question;
    const auto answer = answer_with({marshalled(controller())});
    udp_peer server("127.0.0.1", 0, [&](std::span<const uint8_t> asked) {
        question.assign(asked.begin(), asked.end());
        return answer(asked);
    });
    NETLOGON_SAM_LOGON_RESPONSE_EX reply;
    EXPECT_TRUE(ads_cldap_netlogon_5("127.0.0.1", "EXAMPLE.LAN", reply, server.port()));
    EXPECT_EQ(reply.pdc_name, "DC1");
    // Before it stands the number of the message, which is random.
    const char asked[] =
        "635504000a01000a0100020100020100010100a036a30d04054e74566572040406000000"
        "a3180409446e73446f6d61696e040b4558414d504c452e4c414ea30b0403414143040400000000"
        "300a04084e65744c6f676f6e";
    EXPECT_TRUE(hex(question).ends_with(asked)) << hex(question);
}

TEST(Cldap, TakesNothingElseForAnAnswer) {
    const no_log quiet;
    const std::string dc = marshalled(controller());
    const struct {
        udp_peer::play answer;
        NTSTATUS status;
    } cases[] = {
        {answer_with({}), NT_STATUS_NOT_FOUND},
        {answer_with({dc, dc}), NT_STATUS_UNEXPECTED_NETWORK_ERROR},
        {answer_with({"x"}), NT_STATUS_UNEXPECTED_NETWORK_ERROR},
        {answer_with({}, 32), NT_STATUS_LDAP(32)},
        {huge_code, LDAP_PROTOCOL_ERROR},
        {[](auto) { return udp_peer::replies{DATA_BLOB{1, 2, 3}}; }, LDAP_PROTOCOL_ERROR},
    };
    for (const auto &[answer, status] : cases) {
        udp_peer server("127.0.0.1", 0, answer);
        loop loop;
        cldap_netlogon_io io;
        EXPECT_EQ(cldap_netlogon(loop.connected(server.port()), io), status);
    }
    udp_peer old("127.0.0.1", 0, answer_with({marshalled(controller(NETLOGON_NT_VERSION_5))}));
    NETLOGON_SAM_LOGON_RESPONSE_EX reply;
    EXPECT_FALSE(ads_cldap_netlogon_5("127.0.0.1", "EXAMPLE.LAN", reply, old.port()));
}

TEST(Cldap, AsksAgainUntilTheTimeIsOver) {
    udp_peer server("127.0.0.1", 0, [](auto) { return udp_peer::replies{}; });
    loop loop;
    cldap_search_io io;
    io.in.filter = "(a=b)";
    io.in.timeout = 1;
    io.in.retries = 1;
    const timeval start = timeval_current();
    EXPECT_EQ(cldap_search(loop.connected(server.port()), io), NT_STATUS_IO_TIMEOUT);
    EXPECT_NEAR(timeval_elapsed(start), 2, 0.5);
    EXPECT_EQ(server.asked(), 2);
}

TEST(Cldap, NeedsADestinationOrAConnection) {
    loop loop;
    cldap_search_io io;
    io.in.filter = "(a=b)";
    const auto result = [&](cldap_socket *cldap) {
        evhub_req *req = cldap_search_send(cldap, cldap, io);
        EXPECT_TRUE(evhub_req_poll(req, loop.ev));
        return cldap_search_recv(req, io);
    };
    EXPECT_EQ(result(loop.unconnected()), NT_STATUS_INVALID_ADDRESS);
    io.in.dest = {"127.0.0.1", 389};
    EXPECT_EQ(result(loop.connected(389, false)), NT_STATUS_PIPE_CONNECTED);
    io.in.dest.address = "nowhere";
    EXPECT_EQ(result(loop.unconnected()), NT_STATUS_INVALID_PARAMETER);
    EXPECT_EQ(cldap_search(loop.unconnected(), io), NT_STATUS_INVALID_PIPE_STATE);

    cldap_socket *busy = loop.connected(389);
    io.in.dest = {};
    evhub_req *pending = cldap_search_send(loop.frame, busy, io);
    EXPECT_EQ(cldap_search(busy, io), NT_STATUS_PIPE_BUSY);
    hmem_free(pending);
}

TEST(Cldap, OnlyASearchThatWaitsMakesItsSocketBusy) {
    udp_peer server("127.0.0.1", 0, answer_with({}));
    loop loop;
    cldap_socket *cldap = loop.connected(server.port());
    cldap_search_io io;
    io.in.filter = "(a=b";
    evhub_req *unreadable = cldap_search_send(loop.frame, cldap, io);
    io.in.filter = "(a=b)";
    EXPECT_EQ(cldap_search(cldap, io), NT_STATUS_OK);
    EXPECT_EQ(cldap_search_recv(unreadable, io), NT_STATUS_NO_MEMORY);
}

// Both sides on one loop.
TEST(Cldap, AServerAnswersOnTheSameKindOfSocket) {
    loop loop;
    const uint16_t port = loopback_socket(SOCK_DGRAM).port(); // a free one
    cldap_socket *server = loop.unconnected(loop.address("127.0.0.1", port));
    cldap_socket *client = loop.unconnected(loop.address("127.0.0.1", 0));
    int others = 0;
    const auto handler = [&](cldap_socket *cldap, cldap_incoming *in) {
        const auto &request = std::get<ldap_SearchRequest>(in->ldap_msg.r);
        EXPECT_EQ(request.attributes, std::vector<std::string>{"NetLogon"});
        others++;
        EXPECT_EQ(cldap_empty_reply(cldap, in->ldap_msg.messageid + 1, in->src), NT_STATUS_OK);
        EXPECT_EQ(cldap_netlogon_reply(cldap, in->ldap_msg.messageid, in->src, 0,
                                       controller(NETLOGON_NT_VERSION_5)),
                  NT_STATUS_OK);
        hmem_free(in);
    };
    EXPECT_EQ(cldap_set_incoming_handler(server, handler), NT_STATUS_OK);
    cldap_netlogon_io io;
    io.in.dest = {"127.0.0.1", port};
    io.in.domain_sid = "S-1-5-21-1-2-3";
    io.in.map_response = true;
    evhub_req *req = cldap_netlogon_send(loop.frame, client, io);
    EXPECT_TRUE(evhub_req_poll(req, loop.ev));
    EXPECT_EQ(cldap_netlogon_recv(req, io), NT_STATUS_OK);
    EXPECT_EQ(others, 1);
    EXPECT_EQ(io.out.netlogon.ntver, NETLOGON_NT_VERSION_5EX);
    EXPECT_EQ(io.out.netlogon.nt5_ex.pdc_name, "DC1");
}

// The owner of a search may throw everything away as soon as it hears of the answer.
TEST(Cldap, ASearchMayTakeItsSocketWithIt) {
    udp_peer server("127.0.0.1", 0, answer_with({}));
    loop loop;
    cldap_socket *cldap = loop.connected(server.port(), false);
    cldap_search_io io;
    io.in.filter = "(a=b)";
    bool told = false;
    evhub_req *req = cldap_search_send(cldap, cldap, io);
    evhub_req_set_callback(req, [&](evhub_req *ended) {
        EXPECT_EQ(cldap_search_recv(ended, io), NT_STATUS_OK);
        hmem_free(cldap);
        told = true;
    });
    while (!told)
        ASSERT_EQ(_evhub_loop_once(loop.ev), 0);
}

TEST(Cldap, ASearchOutlivesItsSocketUntilItsTimeIsOver) {
    udp_peer server("127.0.0.1", 0, answer_with({}));
    loop loop;
    cldap_socket *cldap = loop.connected(server.port(), false);
    cldap_search_io io;
    io.in.filter = "(a=b)";
    io.in.timeout = 1;
    evhub_req *req = cldap_search_send(loop.frame, cldap, io);
    hmem_free(cldap);
    EXPECT_TRUE(evhub_req_poll(req, loop.ev));
    EXPECT_EQ(cldap_search_recv(req, io), NT_STATUS_IO_TIMEOUT);
}

} // namespace
