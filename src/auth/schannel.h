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

enum : uint16_t { // how a token signs and seals
    NL_SIGN_HMAC_SHA256 = 0x0013,
    NL_SIGN_HMAC_MD5 = 0x0077,
    NL_SEAL_AES128 = 0x001A,
    NL_SEAL_RC4 = 0x007A,
    NL_SEAL_NONE = 0xFFFF,
};
inline constexpr ndr_value_name NL_SIGNATURE_ALGORITHM_names[] = {
    {NL_SIGN_HMAC_SHA256, "NL_SIGN_HMAC_SHA256"},
    {NL_SIGN_HMAC_MD5, "NL_SIGN_HMAC_MD5"},
};
inline constexpr ndr_value_name NL_SEAL_ALGORITHM_names[] = {
    {NL_SEAL_AES128, "NL_SEAL_AES128"},
    {NL_SEAL_RC4, "NL_SEAL_RC4"},
    {NL_SEAL_NONE, "NL_SEAL_NONE"},
};

template <size_t ChecksumSize> struct NL_AUTH_SIGNATURE_of {
    uint16_t SignatureAlgorithm = 0, SealAlgorithm = 0, Pad = 0xFFFF, Flags = 0;
    std::array<uint8_t, 8> SequenceNumber{};
    std::array<uint8_t, ChecksumSize> Checksum{};
    std::array<uint8_t, 8> Confounder{};

    static constexpr uint32_t ndr_align = 2;
    static constexpr uint32_t ndr_flags = NDR_PRINT_HEX;
    static void ndr(auto &v, auto &r) {
        v("SignatureAlgorithm", r.SignatureAlgorithm,
          wire::enumeration<>{NL_SIGNATURE_ALGORITHM_names});
        v("SealAlgorithm", r.SealAlgorithm, wire::enumeration<>{NL_SEAL_ALGORITHM_names});
        v("Pad", r.Pad);
        v("Flags", r.Flags);
        v("SequenceNumber", r.SequenceNumber);
        v("Checksum", r.Checksum);
        v("Confounder", r.Confounder);
    }
};
struct NL_AUTH_SIGNATURE : NL_AUTH_SIGNATURE_of<8> {
    static constexpr auto ndr_name = "NL_AUTH_SIGNATURE";
};
struct NL_AUTH_SHA2_SIGNATURE : NL_AUTH_SIGNATURE_of<32> { // read, but never made here
    static constexpr auto ndr_name = "NL_AUTH_SHA2_SIGNATURE";
};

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
    std::string utf8_dns_domain, utf8_dns_host, utf8_netbios_computer; // only printed
    uint32_t Buffer = 0;                                               // of a response

    static constexpr auto ndr_name = "NL_AUTH_MESSAGE";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        const auto text = [&](uint32_t flag, const char *name, auto &member) {
            if (r.Flags & flag)
                v(name, member, wire::string{NDR_STR_ASCII | NDR_STR_NULLTERM});
        };
        constexpr uint32_t coded =
            NL_FLAG_OEM_NETBIOS_DOMAIN_NAME | NL_FLAG_OEM_NETBIOS_COMPUTER_NAME;
        v("MessageType", r.MessageType);
        v("Flags", r.Flags);
        if (r.Flags & ~coded && !v.printing) // compressed like names in DNS
            return v.bad_level(r.Flags);
        text(NL_FLAG_OEM_NETBIOS_DOMAIN_NAME, "oem_netbios_domain", r.oem_netbios_domain);
        text(NL_FLAG_OEM_NETBIOS_COMPUTER_NAME, "oem_netbios_computer", r.oem_netbios_computer);
        text(NL_FLAG_UTF8_DNS_DOMAIN_NAME, "utf8_dns_domain", r.utf8_dns_domain);
        text(NL_FLAG_UTF8_DNS_HOST_NAME, "utf8_dns_host", r.utf8_dns_host);
        text(NL_FLAG_UTF8_NETBIOS_COMPUTER_NAME, "utf8_netbios_computer", r.utf8_netbios_computer);
        if (r.MessageType == NL_NEGOTIATE_RESPONSE)
            v("Buffer", r.Buffer);
    }
};
NDR_PUBLIC(NL_AUTH_SIGNATURE)
NDR_PUBLIC(NL_AUTH_SHA2_SIGNATURE)
NDR_PUBLIC(NL_AUTH_MESSAGE)
