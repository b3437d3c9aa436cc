#pragma once
// What a client asks a domain controller before it logs on, and the answers: is it there, and what
// is it? They travel in mailslot datagrams and in the attribute "NetLogon" of a search over
// connectionless LDAP. The newest of three forms holds everything; callers read only that one.
#include "names/nbt_name.h"

enum netlogon_command : uint16_t {
    LOGON_PRIMARY_QUERY = 7,
    NETLOGON_ANNOUNCE_UAS = 10,
    NETLOGON_RESPONSE_FROM_PDC = 12,
    LOGON_SAM_LOGON_REQUEST = 18,
    LOGON_SAM_LOGON_RESPONSE = 19,
    LOGON_SAM_LOGON_PAUSE_RESPONSE = 20,
    LOGON_SAM_LOGON_USER_UNKNOWN = 21,
    LOGON_SAM_LOGON_RESPONSE_EX = 23,
    LOGON_SAM_LOGON_PAUSE_RESPONSE_EX = 24,
    LOGON_SAM_LOGON_USER_UNKNOWN_EX = 25,
};

enum : uint32_t { // which answers are acceptable, and which one this is
    NETLOGON_NT_VERSION_1 = 0x00000001,
    NETLOGON_NT_VERSION_5 = 0x00000002,
    NETLOGON_NT_VERSION_5EX = 0x00000004,
    NETLOGON_NT_VERSION_5EX_WITH_IP = 0x00000008,
    NETLOGON_NT_VERSION_WITH_CLOSEST_SITE = 0x00000010,
    NETLOGON_NT_VERSION_AVIOD_NT4EMUL = 0x01000000,
    NETLOGON_NT_VERSION_PDC = 0x10000000,
    NETLOGON_NT_VERSION_IP = 0x20000000,
    NETLOGON_NT_VERSION_LOCAL = 0x40000000,
    NETLOGON_NT_VERSION_GC = 0x80000000,
};

enum : uint32_t { // what a server is
    NBT_SERVER_PDC = 0x00000001,
    NBT_SERVER_GC = 0x00000004,
    NBT_SERVER_LDAP = 0x00000008,
    NBT_SERVER_DS = 0x00000010,
    NBT_SERVER_KDC = 0x00000020,
    NBT_SERVER_TIMESERV = 0x00000040,
    NBT_SERVER_CLOSEST = 0x00000080,
    NBT_SERVER_WRITABLE = 0x00000100,
    NBT_SERVER_GOOD_TIMESERV = 0x00000200,
    NBT_SERVER_NDNC = 0x00000400,
    NBT_SERVER_SELECT_SECRET_DOMAIN_6 = 0x00000800,
    NBT_SERVER_FULL_SECRET_DOMAIN_6 = 0x00001000,
    NBT_SERVER_DNS_FOREST = 0x01000000,
};

#define NAMED(value) {value, #value}
inline constexpr ndr_value_name netlogon_command_names[] = {
    NAMED(LOGON_PRIMARY_QUERY),
    NAMED(NETLOGON_ANNOUNCE_UAS),
    NAMED(NETLOGON_RESPONSE_FROM_PDC),
    NAMED(LOGON_SAM_LOGON_REQUEST),
    NAMED(LOGON_SAM_LOGON_RESPONSE),
    NAMED(LOGON_SAM_LOGON_PAUSE_RESPONSE),
    NAMED(LOGON_SAM_LOGON_USER_UNKNOWN),
    NAMED(LOGON_SAM_LOGON_RESPONSE_EX),
    NAMED(LOGON_SAM_LOGON_PAUSE_RESPONSE_EX),
    NAMED(LOGON_SAM_LOGON_USER_UNKNOWN_EX),
};
inline constexpr ndr_value_name nt_version_names[] = {
    NAMED(NETLOGON_NT_VERSION_1),
    NAMED(NETLOGON_NT_VERSION_5),
    NAMED(NETLOGON_NT_VERSION_5EX),
    NAMED(NETLOGON_NT_VERSION_5EX_WITH_IP),
    NAMED(NETLOGON_NT_VERSION_WITH_CLOSEST_SITE),
    NAMED(NETLOGON_NT_VERSION_AVIOD_NT4EMUL),
    NAMED(NETLOGON_NT_VERSION_PDC),
    NAMED(NETLOGON_NT_VERSION_IP),
    NAMED(NETLOGON_NT_VERSION_LOCAL),
    NAMED(NETLOGON_NT_VERSION_GC),
};
inline constexpr ndr_value_name nbt_server_type_names[] = {
    NAMED(NBT_SERVER_PDC),
    NAMED(NBT_SERVER_GC),
    NAMED(NBT_SERVER_LDAP),
    NAMED(NBT_SERVER_DS),
    NAMED(NBT_SERVER_KDC),
    NAMED(NBT_SERVER_TIMESERV),
    NAMED(NBT_SERVER_CLOSEST),
    NAMED(NBT_SERVER_WRITABLE),
    NAMED(NBT_SERVER_GOOD_TIMESERV),
    NAMED(NBT_SERVER_NDNC),
    NAMED(NBT_SERVER_SELECT_SECRET_DOMAIN_6),
    NAMED(NBT_SERVER_FULL_SECRET_DOMAIN_6),
    NAMED(NBT_SERVER_DNS_FOREST),
};
#undef NAMED

namespace wire {
inline constexpr string utf16_text{NDR_STR_NULLTERM};
inline constexpr string dos_text{NDR_STR_ASCII | NDR_STR_NULLTERM};
} // namespace wire

// Version and two tokens stand at the end of each message.
struct netlogon_trailer {
    uint32_t nt_version = 0;
    uint16_t lmnt_token = 0xFFFF, lm20_token = 0xFFFF;

    static void ndr(auto &v, auto &r) {
        v("nt_version", r.nt_version, wire::bitmap{nt_version_names});
        v("lmnt_token", r.lmnt_token);
        v("lm20_token", r.lm20_token);
    }
};

struct NETLOGON_SAM_LOGON_REQUEST : netlogon_trailer {
    uint16_t request_count = 0;
    std::string computer_name, user_name;
    std::string mailslot_name; // for the answer
    uint32_t acct_control = 0;
    uint32_t sid_size = 0;
    dom_sid sid;

    static constexpr auto ndr_name = "NETLOGON_SAM_LOGON_REQUEST";
    static constexpr uint32_t ndr_align = 4;
    static constexpr uint32_t ndr_flags = NDR_NO_ALIGN;
    static void ndr(auto &v, auto &r) {
        v("request_count", r.request_count);
        v("computer_name", r.computer_name, wire::utf16_text);
        v("user_name", r.user_name, wire::utf16_text);
        v("mailslot_name", r.mailslot_name, wire::dos_text);
        v("acct_control", r.acct_control);
        const auto size = [&] { return uint32_t(ndr_size_dom_sid0(r.sid)); };
        v.computed("sid_size", r.sid_size, size);
        if (const uint32_t sid_size = v.pulling ? r.sid_size : size()) {
            DATA_BLOB padding;
            v.with_flags(NDR_ALIGN4, [&] { v("_pad", padding); });
            v("sid", r.sid, wire::subcontext<>{0, sid_size});
        } else if constexpr (decltype(v.pulling)::value) {
            r.sid = {};
        }
        netlogon_trailer::ndr(v, r);
    }
};

struct nbt_netlogon_packet { // a request as a mailslot takes it
    uint16_t command = LOGON_SAM_LOGON_REQUEST;
    NETLOGON_SAM_LOGON_REQUEST logon;

    static constexpr auto ndr_name = "nbt_netlogon_packet";
    static constexpr uint32_t ndr_align = 4;
    static constexpr uint32_t ndr_flags = NDR_NO_ALIGN;
    static void ndr(auto &v, auto &r) {
        v("command", r.command, wire::enumeration<>{netlogon_command_names});
        if (r.command != LOGON_SAM_LOGON_REQUEST)
            v.bad_level(r.command);
        v("logon", r.logon);
    }
};

struct NETLOGON_SAM_LOGON_RESPONSE_NT40 : netlogon_trailer { // version 1
    uint16_t command = 0;
    std::string server, user_name, domain;

    static constexpr auto ndr_name = "NETLOGON_SAM_LOGON_RESPONSE_NT40";
    static constexpr uint32_t ndr_align = 4;
    static constexpr uint32_t ndr_flags = NDR_NO_ALIGN;
    static void ndr(auto &v, auto &r) {
        v("command", r.command, wire::enumeration<>{netlogon_command_names});
        v("server", r.server, wire::utf16_text);
        v("user_name", r.user_name, wire::utf16_text);
        v("domain", r.domain, wire::utf16_text);
        netlogon_trailer::ndr(v, r);
    }
};

struct NETLOGON_SAM_LOGON_RESPONSE : netlogon_trailer { // version 5
    uint16_t command = 0;
    std::string pdc_name, user_name, domain_name;
    GUID domain_uuid, zero_uuid;
    std::string forest, dns_domain, pdc_dns_name;
    std::string pdc_ip = "0.0.0.0";
    uint32_t server_type = 0;

    static constexpr auto ndr_name = "NETLOGON_SAM_LOGON_RESPONSE";
    static constexpr uint32_t ndr_align = 4;
    static constexpr uint32_t ndr_flags = NDR_NO_ALIGN;
    static void ndr(auto &v, auto &r) {
        v("command", r.command, wire::enumeration<>{netlogon_command_names});
        v("pdc_name", r.pdc_name, wire::utf16_text);
        v("user_name", r.user_name, wire::utf16_text);
        v("domain_name", r.domain_name, wire::utf16_text);
        v("domain_uuid", r.domain_uuid);
        v("zero_uuid", r.zero_uuid);
        v("forest", r.forest, wire::nbt_string);
        v("dns_domain", r.dns_domain, wire::nbt_string);
        v("pdc_dns_name", r.pdc_dns_name, wire::nbt_string);
        v("pdc_ip", r.pdc_ip, wire::ipv4address);
        v("server_type", r.server_type, wire::bitmap{nbt_server_type_names});
        netlogon_trailer::ndr(v, r);
    }
};

struct nbt_sockaddr {
    uint32_t sockaddr_family = 0;
    std::string pdc_ip = "0.0.0.0";
    DATA_BLOB remaining;

    uint32_t size() const { return uint32_t(8 + remaining.size()); }

    static constexpr auto ndr_name = "nbt_sockaddr";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("sockaddr_family", r.sockaddr_family);
        v.with_flags(NDR_BIG_ENDIAN, [&] { v("pdc_ip", r.pdc_ip, wire::ipv4address); });
        v("remaining", r.remaining, wire::rest());
    }
};

// The newest form. Its version says which fields there are, but stands at the end: whoever reads
// one puts it into the record beforehand.
struct NETLOGON_SAM_LOGON_RESPONSE_EX : netlogon_trailer {
    uint16_t command = 0;
    uint16_t sbz = 0;
    uint32_t server_type = 0;
    GUID domain_uuid;
    std::string forest, dns_domain, pdc_dns_name;
    std::string domain, pdc_name; // of NetBIOS
    std::string user_name;
    std::string server_site, client_site;
    uint8_t sockaddr_size = 0;
    nbt_sockaddr sockaddr;
    std::string next_closest_site;

    static constexpr auto ndr_name = "NETLOGON_SAM_LOGON_RESPONSE_EX";
    static constexpr uint32_t ndr_align = 4;
    static constexpr uint32_t ndr_flags = NDR_NO_ALIGN;
    static void ndr(auto &v, auto &r) {
        v("command", r.command, wire::enumeration<>{netlogon_command_names});
        v("sbz", r.sbz);
        v("server_type", r.server_type, wire::bitmap{nbt_server_type_names});
        v("domain_uuid", r.domain_uuid);
        v("forest", r.forest, wire::nbt_string);
        v("dns_domain", r.dns_domain, wire::nbt_string);
        v("pdc_dns_name", r.pdc_dns_name, wire::nbt_string);
        v("domain", r.domain, wire::nbt_string);
        v("pdc_name", r.pdc_name, wire::nbt_string);
        v("user_name", r.user_name, wire::nbt_string);
        v("server_site", r.server_site, wire::nbt_string);
        v("client_site", r.client_site, wire::nbt_string);
        if (r.nt_version & NETLOGON_NT_VERSION_5EX_WITH_IP) {
            v.computed("sockaddr_size", r.sockaddr_size, [&] { return r.sockaddr.size(); });
            const uint32_t size = v.pulling ? r.sockaddr_size : r.sockaddr.size();
            v("sockaddr", r.sockaddr, wire::subcontext<>{0, size});
        }
        if (r.nt_version & NETLOGON_NT_VERSION_WITH_CLOSEST_SITE)
            v("next_closest_site", r.next_closest_site, wire::nbt_string);
        netlogon_trailer::ndr(v, r);
    }
};

struct nbt_netlogon_response_from_pdc : netlogon_trailer { // to a question for the primary one
    uint16_t command = NETLOGON_RESPONSE_FROM_PDC;
    std::string pdc_name;
    std::string unicode_pdc_name, domain_name;

    static constexpr auto ndr_name = "nbt_netlogon_response_from_pdc";
    static constexpr uint32_t ndr_align = 4;
    static constexpr uint32_t ndr_flags = NDR_NO_ALIGN;
    static void ndr(auto &v, auto &r) {
        v("command", r.command, wire::enumeration<>{netlogon_command_names});
        v("pdc_name", r.pdc_name, wire::dos_text);
        DATA_BLOB padding;
        v.with_flags(NDR_ALIGN2, [&] { v("_pad", padding); });
        v("unicode_pdc_name", r.unicode_pdc_name, wire::utf16_text);
        v("domain_name", r.domain_name, wire::utf16_text);
        netlogon_trailer::ndr(v, r);
    }
};

NDR_PUBLIC(NETLOGON_SAM_LOGON_REQUEST)
NDR_PUBLIC(nbt_netlogon_packet)
NDR_PUBLIC(NETLOGON_SAM_LOGON_RESPONSE_NT40)
NDR_PUBLIC(NETLOGON_SAM_LOGON_RESPONSE)
NDR_PUBLIC(NETLOGON_SAM_LOGON_RESPONSE_EX)
NDR_PUBLIC(nbt_netlogon_response_from_pdc)

ndr_error_code
ndr_push_NETLOGON_SAM_LOGON_RESPONSE_EX_with_flags(ndr_push &ndr, int pass,
                                                   const NETLOGON_SAM_LOGON_RESPONSE_EX &r);
// Fails when the version in the message is another.
ndr_error_code ndr_pull_NETLOGON_SAM_LOGON_RESPONSE_EX_with_flags(ndr_pull &ndr, int pass,
                                                                  NETLOGON_SAM_LOGON_RESPONSE_EX &r,
                                                                  uint32_t nt_version_flags);

// ---- an answer in any of the forms

struct netlogon_samlogon_response {
    uint32_t ntver = 0; // NETLOGON_NT_VERSION_1, _5 or _5EX: which of these holds it
    NETLOGON_SAM_LOGON_RESPONSE_NT40 nt4;
    NETLOGON_SAM_LOGON_RESPONSE nt5;
    NETLOGON_SAM_LOGON_RESPONSE_EX nt5_ex;
};
NTSTATUS push_netlogon_samlogon_response(DATA_BLOB &blob, const netlogon_samlogon_response &r);
NTSTATUS pull_netlogon_samlogon_response(std::span<const uint8_t> blob,
                                         netlogon_samlogon_response &r);
void map_netlogon_samlogon_response(netlogon_samlogon_response &r); // into the newest form

struct nbt_netlogon_response {
    enum kind : uint32_t { NETLOGON_GET_PDC, NETLOGON_SAMLOGON } response_type = NETLOGON_GET_PDC;
    nbt_netlogon_response_from_pdc get_pdc;
    netlogon_samlogon_response samlogon;
};
NTSTATUS push_nbt_netlogon_response(DATA_BLOB &blob, const nbt_netlogon_response &r);
NTSTATUS pull_nbt_netlogon_response(std::span<const uint8_t> blob, nbt_netlogon_response &r);
