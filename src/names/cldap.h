#pragma once
// LDAP messages in single datagrams, for one question above all: what is this domain controller?
// The question needs no logon; the answer is a record of names/netlogon_ping.h.
#include "evhub/evhub_req.h"
#include "evhub/tsocket.h"
#include "names/ldap_message.h"
#include "names/netlogon_ping.h"

// The front: resolves the server, asks it and waits for up to six seconds.
bool ads_cldap_netlogon(const std::string &server, const std::optional<std::string> &realm,
                        uint32_t nt_version, netlogon_samlogon_response &reply,
                        uint16_t port = 389);
bool ads_cldap_netlogon_5(const std::string &server, const std::string &realm,
                          NETLOGON_SAM_LOGON_RESPONSE_EX &reply, uint16_t port = 389);

// ---- a socket with any number of searches, told apart by their message numbers

struct cldap_socket;

// Without an event context the socket makes its own, and then only the synchronous calls can be
// used. With a remote address it is connected, and a search needs no destination; with neither
// address it reaches IPv6 only.
NTSTATUS cldap_socket_init(HMEM_CTX *ctx, evhub_context *ev, const tsocket_address *local,
                           const tsocket_address *remote, cldap_socket *&cldap);

struct cldap_destination {
    std::optional<std::string> address; // numeric
    uint16_t port = 0;
};

struct cldap_search_io {
    struct {
        cldap_destination dest;
        std::string filter;
        std::vector<std::string> attributes;
        int timeout = 0; // seconds for each try; 0: three tries of ten seconds
        int retries = 0;
    } in;
    struct {
        std::optional<ldap_SearchResEntry> response;
        ldap_Result result;
    } out;
};
evhub_req *cldap_search_send(HMEM_CTX *ctx, cldap_socket *cldap, const cldap_search_io &io);
NTSTATUS cldap_search_recv(evhub_req *req, cldap_search_io &io);
NTSTATUS cldap_search(cldap_socket *cldap, cldap_search_io &io);

struct cldap_netlogon_io {
    struct {
        cldap_destination dest;
        std::optional<std::string> realm, host, user, domain_guid, domain_sid;
        int acct_control = -1; // none
        uint32_t version = 0;  // which answers are acceptable
        bool map_response = false;
    } in;
    struct {
        netlogon_samlogon_response netlogon;
    } out;
};
evhub_req *cldap_netlogon_send(HMEM_CTX *ctx, cldap_socket *cldap, const cldap_netlogon_io &io);
NTSTATUS cldap_netlogon_recv(evhub_req *req, cldap_netlogon_io &io);
NTSTATUS cldap_netlogon(cldap_socket *cldap, cldap_netlogon_io &io);

// ---- the other side

struct cldap_incoming { // a datagram that belongs to no search
    int recv_errno = 0;
    DATA_BLOB buffer;
    tsocket_address *src = nullptr;
    ldap_message ldap_msg; // the first one in it
};
// The handler frees or keeps what it gets. It may free the socket.
using cldap_handler = std::function<void(cldap_socket *cldap, cldap_incoming *in)>;
NTSTATUS cldap_set_incoming_handler(cldap_socket *cldap, cldap_handler handler);

struct cldap_reply {
    int32_t messageid = 0;
    const tsocket_address *dest = nullptr;
    std::optional<ldap_SearchResEntry> response;
    ldap_Result result;
};
NTSTATUS cldap_reply_send(cldap_socket *cldap, const cldap_reply &reply);
NTSTATUS cldap_error_reply(cldap_socket *cldap, int32_t messageid, const tsocket_address *dest,
                           int resultcode, const std::string &errormessage);
NTSTATUS cldap_empty_reply(cldap_socket *cldap, int32_t messageid, const tsocket_address *dest);
NTSTATUS cldap_netlogon_reply(cldap_socket *cldap, int32_t messageid, const tsocket_address *dest,
                              uint32_t version, const netlogon_samlogon_response &netlogon);
