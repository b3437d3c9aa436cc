#pragma once
// Schannel: RPC traffic protected by the session key of a netlogon credential chain. Every PDU
// carries a token that signs it; sealing also hides its data.
#include "auth/netlogon_creds.h"

struct schannel_state {
    uint32_t state = 0;
    uint32_t seq_num = 0; // one counter for both directions
    bool initiator = true;
    netlogon_creds_CredentialState creds;
};

// Data is encrypted in place; the token has 32 bytes.
NTSTATUS netsec_outgoing_packet(schannel_state &state, bool seal, std::span<uint8_t> data,
                                DATA_BLOB &token);
// NT_STATUS_ACCESS_DENIED for whatever the peer cannot have sent now. The data is decrypted all the
// same.
NTSTATUS netsec_incoming_packet(schannel_state &state, bool unseal, std::span<uint8_t> data,
                                std::span<const uint8_t> token);

void dump_NL_AUTH_SIGNATURE(std::span<const uint8_t> token); // into the log

// ---- records (MS-NRPC 2.2.1.3)

enum : uint32_t { // NL_AUTH_MESSAGE.MessageType
    NL_NEGOTIATE_REQUEST = 0,
    NL_NEGOTIATE_RESPONSE = 1,
};
enum : uint32_t { // NL_AUTH_MESSAGE.Flags: which names follow
    NL_FLAG_OEM_NETBIOS_DOMAIN_NAME = 0x00000001,
    NL_FLAG_OEM_NETBIOS_COMPUTER_NAME = 0x00000002,
    NL_FLAG_UTF8_DNS_DOMAIN_NAME = 0x00000004,
    NL_FLAG_UTF8_DNS_HOST_NAME = 0x00000008,
    NL_FLAG_UTF8_NETBIOS_COMPUTER_NAME = 0x00000010,
};

// What a client says when it binds: the names by which the server finds its chain.
struct NL_AUTH_MESSAGE {
    uint32_t MessageType = NL_NEGOTIATE_REQUEST;
    uint32_t Flags = 0;
    std::string oem_netbios_domain, oem_netbios_computer;

    static constexpr auto ndr_name = "NL_AUTH_MESSAGE";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        constexpr uint32_t text = NDR_STR_ASCII | NDR_STR_NULLTERM;
        v("MessageType", r.MessageType);
        v("Flags", r.Flags);
        if (r.Flags & ~(NL_FLAG_OEM_NETBIOS_DOMAIN_NAME | NL_FLAG_OEM_NETBIOS_COMPUTER_NAME))
            return v.bad_level(r.Flags);
        if (r.Flags & NL_FLAG_OEM_NETBIOS_DOMAIN_NAME)
            v("oem_netbios_domain", r.oem_netbios_domain, wire::string{text});
        if (r.Flags & NL_FLAG_OEM_NETBIOS_COMPUTER_NAME)
            v("oem_netbios_computer", r.oem_netbios_computer, wire::string{text});
    }
};
NDR_PUBLIC(NL_AUTH_MESSAGE)
