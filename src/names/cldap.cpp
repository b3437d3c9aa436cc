#include "names/cldap.h"

#include "base/debug.h"
#include "base/frame.h"
#include "base/idtree.h"
#include "base/nterr.h"
#include "base/time.h"
#include "evhub/evhub_task.h"
#include "evhub/socket_names.h"
#include "evhub/tsocket_bsd.h"
#include "evhub/tsocket_queue.h"
#include "names/ldap_filter.h"
#include "ndr/ndr_guid.h"
#include "text/util_str.h"

#include <algorithm>
#include <cerrno>

struct cldap_search_state;

struct cldap_socket {
    tdgram_context *sock = nullptr;
    bool connected = false;
    bool allow_poll = false; // the event context is its own
    evhub_context *ev = nullptr;
    evhub_queue *send_queue = nullptr;
    evhub_req *recv_req = nullptr;
    std::vector<cldap_search_state *> searches; // in the order of their start
    idr_context *ids = nullptr;                 // message numbers, with their searches
    cldap_handler incoming;
};

struct cldap_search_state {
    cldap_socket *cldap = nullptr; // none: it is gone
    int message_id = -1;
    DATA_BLOB request;
    tsocket_address *dest = nullptr;
    evhub_req *req = nullptr;    // the search itself
    evhub_req *answer = nullptr; // ended by the receiver
    cldap_incoming *incoming = nullptr;

    ~cldap_search_state();
};

// ---- receiving

static void receive_datagram(cldap_socket *cldap);

// While anybody waits for a datagram, one receive is under way.
static void arm_receiver(cldap_socket *cldap) {
    if (cldap->recv_req || (cldap->searches.empty() && !cldap->incoming))
        return;
    cldap->recv_req = tdgram_recvfrom_send(cldap, cldap->ev, cldap->sock);
    evhub_req_set_callback(cldap->recv_req, [cldap](evhub_req *) { receive_datagram(cldap); });
}

cldap_search_state::~cldap_search_state() {
    if (!cldap)
        return;
    idr_remove(cldap->ids, message_id);
    std::erase(cldap->searches, this);
    if (cldap->searches.empty() && !cldap->incoming)
        hmem_free(std::exchange(cldap->recv_req, nullptr));
}

static bool waits(const cldap_search_state *search) {
    return search && evhub_req_is_in_progress(search->req) &&
           evhub_req_is_in_progress(search->answer);
}

static bool comes_from_server(const cldap_socket *cldap, const cldap_search_state *search,
                              const cldap_incoming *in) {
    return cldap->connected ||
           tsocket_address_string(in->src) == tsocket_address_string(search->dest);
}

// The end of a search is the last thing that happens here: its owner may free search and socket.
static void receive_datagram(cldap_socket *cldap) {
    evhub_req *const req = std::exchange(cldap->recv_req, nullptr);
    auto *in = hmem_make<cldap_incoming>(cldap);
    const ssize_t length = tdgram_recvfrom_recv(req, in->recv_errno, in, in->buffer, &in->src);
    hmem_free(req);
    arm_receiver(cldap);

    NTSTATUS status = NT_STATUS_OK;
    if (length < 0) {
        status = map_nt_error_from_unix(in->recv_errno ? in->recv_errno : EIO);
    } else {
        asn1_data asn1;
        asn1_load_nocopy(asn1, in->buffer);
        status = ldap_decode(asn1, in->ldap_msg);
    }
    if (!NT_STATUS_IS_OK(status)) {
        hmem_free(in);
        const auto oldest = std::ranges::find_if(cldap->searches, waits);
        if (cldap->connected && oldest != cldap->searches.end())
            evhub_req_nterror((*oldest)->answer, status);
        return;
    }
    auto *search = static_cast<cldap_search_state *>(idr_find(cldap->ids, in->ldap_msg.messageid));
    if (waits(search) && comes_from_server(cldap, search, in)) {
        search->incoming = hmem_steal(search, in);
        _evhub_req_done(search->answer);
    } else if (cldap->incoming) {
        const cldap_handler handler = cldap->incoming; // which may replace itself
        handler(cldap, in);
    } else {
        hmem_free(in);
    }
}

// ---- the socket

static int detach_searches(cldap_socket *cldap) {
    for (cldap_search_state *search : cldap->searches)
        search->cldap = nullptr;
    cldap->searches.clear();
    return 0;
}

NTSTATUS cldap_socket_init(HMEM_CTX *ctx, evhub_context *ev, const tsocket_address *local,
                           const tsocket_address *remote, cldap_socket *&cldap) {
    cldap = nullptr;
    auto *made = hmem_make<cldap_socket>(ctx);
    made->ev = ev ? ev : evhub_context_init(made);
    made->allow_poll = !ev;
    made->ids = idr_init(made);
    tsocket_address *any = nullptr;
    if ((!local && _tsocket_address_inet_from_strings(made, "ip", nullptr, 0, any) != 0) ||
        _tdgram_inet_udp_socket(local ? local : any, remote, made, made->sock) != 0) {
        const NTSTATUS status = map_nt_error_from_unix(errno);
        hmem_free(made);
        return status;
    }
    hmem_free(any);
    made->connected = remote;
    made->send_queue = _evhub_queue_create(made, "cldap_send_queue");
    hmem_set_destructor(made, detach_searches);
    cldap = made;
    return NT_STATUS_OK;
}

// Of the synchronous calls: runs a request to its end.
static NTSTATUS poll_alone(cldap_socket *cldap, const auto &send, const auto &recv) {
    if (!cldap->allow_poll)
        return NT_STATUS_INVALID_PIPE_STATE;
    if (std::ranges::any_of(cldap->searches, waits))
        return NT_STATUS_PIPE_BUSY;
    evhub_req *req = send();
    const NTSTATUS status = evhub_req_poll(req, cldap->ev) ? recv(req) : NT_STATUS_INTERNAL_ERROR;
    hmem_free(req);
    return status;
}

// ---- searches

static NTSTATUS set_destination(cldap_search_state &state, const cldap_socket *cldap,
                                const cldap_destination &dest) {
    if (dest.address.has_value() == cldap->connected)
        return cldap->connected ? NT_STATUS_PIPE_CONNECTED : NT_STATUS_INVALID_ADDRESS;
    if (dest.address && _tsocket_address_inet_from_strings(&state, "ip", dest.address->c_str(),
                                                           dest.port, state.dest) != 0)
        return NT_STATUS_INVALID_PARAMETER;
    return NT_STATUS_OK;
}

static NTSTATUS make_request(cldap_search_state &state, const std::string &filter,
                             const std::vector<std::string> &attributes) {
    auto tree = xdir_parse_tree(filter);
    if (!tree)
        return NT_STATUS_NO_MEMORY;
    ldap_message message;
    message.messageid = state.message_id;
    message.type = LDAP_TAG_SearchRequest;
    auto &search = message.r.emplace<ldap_SearchRequest>();
    search.tree = std::move(*tree);
    search.attributes = attributes;
    return ldap_encode(message, state.request) ? NT_STATUS_OK : NT_STATUS_INVALID_PARAMETER;
}

using search_input = decltype(cldap_search_io::in);

static evhub_task search_op(evhub_req *req, evhub_context *ev, cldap_search_state &state,
                            cldap_socket *cldap, search_input in) {
    NTSTATUS status = set_destination(state, cldap, in.dest);
    if (!NT_STATUS_IS_OK(status))
        co_return status;
    const int id = idr_get_new_random(cldap->ids, &state, UINT16_MAX);
    if (id == -1)
        co_return NT_STATUS_INSUFFICIENT_RESOURCES;
    state.message_id = id;
    state.req = req;
    state.answer = evhub_req_make(req);
    state.cldap = cldap;
    cldap->searches.push_back(&state);
    status = make_request(state, in.filter, in.attributes);
    if (!NT_STATUS_IS_OK(status))
        co_return status;

    const uint32_t delay = in.timeout > 0 ? uint32_t(in.timeout) : 10;
    const uint32_t tries = in.timeout > 0 ? uint32_t(std::max(in.retries, 0)) + 1 : 3;
    const uint64_t whole = std::min<uint64_t>(uint64_t{delay} * tries, UINT32_MAX);
    evhub_req_set_endtime(req, ev, timeval_current_ofs(uint32_t(whole), 0));
    for (uint32_t i = 0; i < tries; i++) {
        if (state.cldap) { // or nobody will answer, and the end time comes
            evhub_child sent = tdgram_sendto_queue_send(req, ev, cldap->sock, cldap->send_queue,
                                                        state.request, state.dest);
            co_await sent;
            int err = 0;
            if (tdgram_sendto_queue_recv(sent, err) == -1)
                co_return map_nt_error_from_unix(err);
            if (state.cldap)
                arm_receiver(cldap);
        }
        evhub_child pause = evhub_wakeup_send(req, ev, timeval_current_ofs(delay, 0));
        co_await evhub_first(state.answer, pause);
        if (!evhub_req_is_in_progress(state.answer))
            co_return evhub_req_simple_recv_ntstatus(state.answer);
    }
    co_return NT_STATUS_IO_TIMEOUT;
}

evhub_req *cldap_search_send(HMEM_CTX *ctx, cldap_socket *cldap, const cldap_search_io &io) {
    return evhub_run(ctx, cldap->ev, search_op, cldap, io.in);
}

// An entry, if one was found, and the end of the search, in one datagram.
static NTSTATUS read_answer(const DATA_BLOB &datagram, cldap_search_io &io) {
    asn1_data asn1;
    asn1_load_nocopy(asn1, datagram);
    ldap_message message;
    NTSTATUS status = ldap_decode(asn1, message);
    io.out = {};
    if (NT_STATUS_IS_OK(status) && message.type == LDAP_TAG_SearchResultEntry) {
        io.out.response = std::get<ldap_SearchResEntry>(std::move(message.r));
        status = ldap_decode(asn1, message);
    }
    if (!NT_STATUS_IS_OK(status))
        return status;
    if (message.type != LDAP_TAG_SearchResultDone)
        return LDAP_PROTOCOL_ERROR;
    io.out.result = std::get<ldap_Result>(std::move(message.r));
    const int32_t code = io.out.result.resultcode;
    if (code >> 24) // as a status it would be another one, or none
        return LDAP_PROTOCOL_ERROR;
    return code ? NT_STATUS_LDAP(uint32_t(code)) : NT_STATUS_OK;
}

NTSTATUS cldap_search_recv(evhub_req *req, cldap_search_io &io) {
    NTSTATUS status = evhub_req_simple_recv_ntstatus(req);
    if (NT_STATUS_IS_OK(status))
        status = read_answer(evhub_req_data<cldap_search_state>(req).incoming->buffer, io);
    evhub_req_received(req);
    return status;
}

NTSTATUS cldap_search(cldap_socket *cldap, cldap_search_io &io) {
    return poll_alone(
        cldap, [&] { return cldap_search_send(cldap, cldap, io); },
        [&](evhub_req *req) { return cldap_search_recv(req, io); });
}

// ---- the ping

using ping_input = decltype(cldap_netlogon_io::in);

static NTSTATUS make_filter(const ping_input &in, std::string &filter) {
    const auto add = [&](const char *name, const std::string &escaped) {
        filter += std::string("(") + name + "=" + escaped + ")";
    };
    const auto add_text = [&](const char *name, const std::optional<std::string> &text) {
        if (text)
            add(name, xdir_binary_encode(*text));
    };
    filter = "(&";
    add("NtVer", ldap_encode_ndr_uint32(in.version));
    add_text("User", in.user);
    add_text("Host", in.host);
    add_text("DnsDomain", in.realm);
    if (in.acct_control != -1)
        add("AAC", ldap_encode_ndr_uint32(uint32_t(in.acct_control)));
    if (in.domain_sid) {
        const auto sid = dom_sid_parse_hmem(*in.domain_sid);
        if (!sid)
            return NT_STATUS_NO_MEMORY;
        add("domainSid", ldap_encode_ndr_dom_sid(*sid));
    }
    if (in.domain_guid) {
        GUID guid;
        const NTSTATUS status = GUID_from_string(*in.domain_guid, guid);
        if (!NT_STATUS_IS_OK(status))
            return status;
        add("DomainGuid", ldap_encode_ndr_GUID(guid));
    }
    filter += ")";
    return NT_STATUS_OK;
}

static evhub_task netlogon_op(evhub_req *req, evhub_context *, cldap_search_io &search,
                              cldap_socket *cldap, ping_input in) {
    const NTSTATUS status = make_filter(in, search.in.filter);
    if (!NT_STATUS_IS_OK(status))
        co_return status;
    search.in.dest = in.dest;
    search.in.attributes = {"NetLogon"};
    search.in.timeout = 2;
    search.in.retries = 2;
    evhub_child sub = cldap_search_send(req, cldap, search);
    co_await sub;
    co_return cldap_search_recv(sub, search);
}

evhub_req *cldap_netlogon_send(HMEM_CTX *ctx, cldap_socket *cldap, const cldap_netlogon_io &io) {
    return evhub_run(ctx, cldap->ev, netlogon_op, cldap, io.in);
}

static NTSTATUS read_ping(const std::optional<ldap_SearchResEntry> &entry, cldap_netlogon_io &io) {
    if (!entry)
        return NT_STATUS_NOT_FOUND;
    if (entry->attributes.size() != 1 || !strequal(entry->attributes[0].name, "netlogon") ||
        entry->attributes[0].values.size() != 1 || entry->attributes[0].values[0].size() < 2)
        return NT_STATUS_UNEXPECTED_NETWORK_ERROR;
    const NTSTATUS status =
        pull_netlogon_samlogon_response(bytes_of(entry->attributes[0].values[0]), io.out.netlogon);
    if (NT_STATUS_IS_OK(status) && io.in.map_response)
        map_netlogon_samlogon_response(io.out.netlogon);
    return status;
}

NTSTATUS cldap_netlogon_recv(evhub_req *req, cldap_netlogon_io &io) {
    NTSTATUS status = evhub_req_simple_recv_ntstatus(req);
    if (NT_STATUS_IS_OK(status))
        status = read_ping(evhub_req_data<cldap_search_io>(req).out.response, io);
    evhub_req_received(req);
    return status;
}

NTSTATUS cldap_netlogon(cldap_socket *cldap, cldap_netlogon_io &io) {
    return poll_alone(
        cldap, [&] { return cldap_netlogon_send(cldap, cldap, io); },
        [&](evhub_req *req) { return cldap_netlogon_recv(req, io); });
}

bool ads_cldap_netlogon(const std::string &server, const std::optional<std::string> &realm,
                        uint32_t nt_version, netlogon_samlogon_response &reply, uint16_t port) {
    const hmem_frame frame;
    sockaddr_storage resolved;
    if (!interpret_string_addr_prefer_ipv4(resolved, server, 0)) {
        DEBUG(2, "Failed to resolve[%s] into an address for cldap\n", server.c_str());
        return false;
    }
    const std::string text = print_sockaddr(resolved);
    tsocket_address *address;
    if (_tsocket_address_inet_from_strings(frame, "ip", text.c_str(), port, address) != 0) {
        DEBUG(2, "Failed to create cldap tsocket_address for %s - %s\n", text.c_str(),
              nt_errstr(map_nt_error_from_unix(errno)).c_str());
        return false;
    }
    cldap_socket *cldap;
    NTSTATUS status = cldap_socket_init(frame, nullptr, nullptr, address, cldap);
    if (!NT_STATUS_IS_OK(status)) {
        DEBUG(2, "Failed to create cldap socket to %s: %s\n", text.c_str(),
              nt_errstr(status).c_str());
        return false;
    }
    cldap_netlogon_io io;
    io.in.realm = realm;
    io.in.acct_control = 0;
    io.in.version = nt_version;
    status = cldap_netlogon(cldap, io);
    if (!NT_STATUS_IS_OK(status)) {
        DEBUG(2, "cldap_netlogon() failed: %s\n", nt_errstr(status).c_str());
        return false;
    }
    reply = std::move(io.out.netlogon);
    return true;
}

bool ads_cldap_netlogon_5(const std::string &server, const std::string &realm,
                          NETLOGON_SAM_LOGON_RESPONSE_EX &reply, uint16_t port) {
    netlogon_samlogon_response answer;
    if (!ads_cldap_netlogon(server, realm, NETLOGON_NT_VERSION_5 | NETLOGON_NT_VERSION_5EX, answer,
                            port))
        return false;
    if (answer.ntver != NETLOGON_NT_VERSION_5EX) {
        DEBUG(0, "ads_cldap_netlogon_5: nt_version mismatch: 0x%08x\n", answer.ntver);
        return false;
    }
    reply = std::move(answer.nt5_ex);
    return true;
}

// ---- the other side

NTSTATUS cldap_set_incoming_handler(cldap_socket *cldap, cldap_handler handler) {
    if (cldap->connected)
        return NT_STATUS_PIPE_CONNECTED;
    if (cldap->allow_poll)
        return NT_STATUS_INVALID_PIPE_STATE;
    cldap->incoming = std::move(handler);
    arm_receiver(cldap);
    return NT_STATUS_OK;
}

struct cldap_reply_state {
    tsocket_address *dest = nullptr;
    DATA_BLOB blob;
};

NTSTATUS cldap_reply_send(cldap_socket *cldap, const cldap_reply &reply) {
    if (cldap->connected)
        return NT_STATUS_PIPE_CONNECTED;
    if (!reply.dest)
        return NT_STATUS_INVALID_ADDRESS;
    DATA_BLOB blob, done;
    ldap_message message;
    message.messageid = reply.messageid;
    if (reply.response) {
        message.type = LDAP_TAG_SearchResultEntry;
        message.r = *reply.response;
        if (!ldap_encode(message, blob))
            return NT_STATUS_INVALID_PARAMETER;
    }
    message.type = LDAP_TAG_SearchResultDone;
    message.r = reply.result;
    if (!ldap_encode(message, done))
        return NT_STATUS_INVALID_PARAMETER;
    data_blob_append(blob, done);

    auto *state = hmem_make<cldap_reply_state>(cldap);
    state->dest = _tsocket_address_copy(reply.dest, state);
    state->blob = std::move(blob);
    evhub_req *req = tdgram_sendto_queue_send(state, cldap->ev, cldap->sock, cldap->send_queue,
                                              state->blob, state->dest);
    evhub_req_set_callback(req, [state](evhub_req *) { hmem_free(state); });
    return NT_STATUS_OK;
}

NTSTATUS cldap_error_reply(cldap_socket *cldap, int32_t messageid, const tsocket_address *dest,
                           int resultcode, const std::string &errormessage) {
    return cldap_reply_send(cldap, {messageid, dest, {}, {resultcode, "", errormessage, {}}});
}

NTSTATUS cldap_empty_reply(cldap_socket *cldap, int32_t messageid, const tsocket_address *dest) {
    return cldap_reply_send(cldap, {messageid, dest, {}, {}});
}

NTSTATUS cldap_netlogon_reply(cldap_socket *cldap, int32_t messageid, const tsocket_address *dest,
                              uint32_t, const netlogon_samlogon_response &netlogon) {
    DATA_BLOB blob;
    const NTSTATUS status = push_netlogon_samlogon_response(blob, netlogon);
    if (!NT_STATUS_IS_OK(status))
        return status;
    const xdir_message_element attribute{0, "netlogon", {std::string(blob.begin(), blob.end())}};
    return cldap_reply_send(cldap, {messageid, dest, ldap_SearchResEntry{"", {attribute}}, {}});
}
