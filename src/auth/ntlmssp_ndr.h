#pragma once
// The messages of NTLMSSP as records (MS-NLMP 2.2), which the log shows. The exchange itself uses
// auth/msrpc.h, whose rules of what it accepts are stricter. What proves a password is never shown.
#include "auth/ntlmssp.h"
#include "ndr/ndr_describe.h"

#define NAMED(value) ndr_value_name(value, #value)

// In the order in which the log lists them.
inline constexpr ndr_value_name ntlmssp_flag_names[] = {
    NAMED(NTLMSSP_NEGOTIATE_UNICODE),
    NAMED(NTLMSSP_NEGOTIATE_OEM),
    NAMED(NTLMSSP_REQUEST_TARGET),
    NAMED(NTLMSSP_NEGOTIATE_SIGN),
    NAMED(NTLMSSP_NEGOTIATE_SEAL),
    NAMED(NTLMSSP_NEGOTIATE_DATAGRAM),
    NAMED(NTLMSSP_NEGOTIATE_LM_KEY),
    NAMED(NTLMSSP_NEGOTIATE_NETWARE),
    NAMED(NTLMSSP_NEGOTIATE_NTLM),
    NAMED(NTLMSSP_NEGOTIATE_OEM_DOMAIN_SUPPLIED),
    NAMED(NTLMSSP_NEGOTIATE_OEM_WORKSTATION_SUPPLIED),
    NAMED(NTLMSSP_NEGOTIATE_THIS_IS_LOCAL_CALL),
    NAMED(NTLMSSP_NEGOTIATE_ALWAYS_SIGN),
    NAMED(NTLMSSP_REQUEST_NON_NT_SESSION_KEY),
    NAMED(NTLMSSP_NEGOTIATE_NTLM2),
    NAMED(NTLMSSP_NEGOTIATE_TARGET_INFO),
    NAMED(NTLMSSP_NEGOTIATE_VERSION),
    NAMED(NTLMSSP_NEGOTIATE_128),
    NAMED(NTLMSSP_NEGOTIATE_KEY_EXCH),
    NAMED(NTLMSSP_NEGOTIATE_56),
    NAMED(NTLMSSP_TARGET_TYPE_DOMAIN),
    NAMED(NTLMSSP_TARGET_TYPE_SERVER),
};
inline constexpr ndr_value_name ntlmssp_message_names[] = {
    {NTLMSSP_CMD_NEGOTIATE, "NtLmNegotiate"},
    {NTLMSSP_CMD_CHALLENGE, "NtLmChallenge"},
    {NTLMSSP_CMD_AUTH, "NtLmAuthenticate"},
};

// ---- texts under the negotiated charset

uint32_t ndr_ntlmssp_string_length(uint32_t negotiate_flags, const std::string *text); // in bytes
uint32_t ndr_ntlmssp_negotiated_string_flags(uint32_t negotiate_flags);

// ---- target information: pairs of an identifier and a value

enum ntlmssp_AvId : uint16_t {
    MsvAvEOL,
    MsvAvNbComputerName,
    MsvAvNbDomainName,
    MsvAvDnsComputerName,
    MsvAvDnsDomainName,
    MsvAvDnsTreeName,
    MsvAvFlags,
    MsvAvTimestamp,
    MsvAvSingleHost,
    MsvAvTargetName,
    MsvChannelBindings,
};
inline constexpr ndr_value_name ntlmssp_AvId_names[] = {
    NAMED(MsvAvEOL),           NAMED(MsvAvNbComputerName),
    NAMED(MsvAvNbDomainName),  NAMED(MsvAvDnsComputerName),
    NAMED(MsvAvDnsDomainName), NAMED(MsvAvDnsTreeName),
    NAMED(MsvAvFlags),         NAMED(MsvAvTimestamp),
    NAMED(MsvAvSingleHost),    NAMED(MsvAvTargetName),
    NAMED(MsvChannelBindings),
};
#undef NAMED

struct ntlmssp_AvValue {
    std::string text;
    uint32_t flags = 0;
    NTTIME time = 0;
    DATA_BLOB bytes;

    static constexpr auto ndr_name = "ntlmssp_AvValue";
    static constexpr uint32_t ndr_align = 1;
    static constexpr auto ndr_level = nullptr;
    static void ndr(auto &v, auto &r, uint32_t level) {
        switch (level) {
        case MsvAvEOL:
            return;
        case MsvAvFlags:
            return v("flags", r.flags);
        case MsvAvTimestamp:
            return v("time", r.time, wire::NTTIME);
        case MsvAvNbComputerName:
        case MsvAvNbDomainName:
        case MsvAvDnsComputerName:
        case MsvAvDnsDomainName:
        case MsvAvDnsTreeName:
        case MsvAvTargetName:
            return v("text", r.text,
                     wire::string{ndr_ntlmssp_negotiated_string_flags(NTLMSSP_NEGOTIATE_UNICODE)});
        default:
            return v("bytes", r.bytes, wire::rest{});
        }
    }
};

struct AV_PAIR {
    uint16_t AvId = MsvAvEOL, AvLen = 0;
    ntlmssp_AvValue Value;

    static constexpr auto ndr_name = "AV_PAIR";
    static constexpr uint32_t ndr_align = 1;
    static constexpr uint32_t ndr_flags = NDR_NO_ALIGN;
    static void ndr(auto &v, auto &r) {
        v("AvId", r.AvId, wire::enumeration<>{ntlmssp_AvId_names});
        v.computed("AvLen", r.AvLen, [&] {
            return ndr_size_union(r.Value, NDR_NO_ALIGN, r.AvId, ndr_put_described);
        });
        v("Value", r.Value,
          wire::subcontext<wire::choice>{0, v.pulling ? int64_t{r.AvLen} : NDR_NO_SIZE, {r.AvId}});
    }
};

struct AV_PAIR_LIST { // ends with MsvAvEOL
    std::vector<AV_PAIR> pair;
};
NDR_PUBLIC_FUNCTIONS(AV_PAIR_LIST)
NDR_TYPE(AV_PAIR_LIST)

// ---- messages

struct VERSION {
    uint8_t ProductMajorVersion = 0, ProductMinorVersion = 0;
    uint16_t ProductBuild = 0;
    std::array<uint8_t, 3> Reserved{};
    uint8_t NTLMRevisionCurrent = 15;

    static constexpr auto ndr_name = "VERSION";
    static constexpr uint32_t ndr_align = 2;
    static void ndr(auto &v, auto &r) {
        v("ProductMajorVersion", r.ProductMajorVersion);
        v("ProductMinorVersion", r.ProductMinorVersion);
        v("ProductBuild", r.ProductBuild);
        v("Reserved", r.Reserved);
        v("NTLMRevisionCurrent", r.NTLMRevisionCurrent);
    }
};

void ndr_print_ntlmssp_Version(ndr_print &ndr, const char *name, const std::optional<VERSION> &r);

template <class T> struct ntlmssp_item { // lies behind the fixed part
    uint16_t Len = 0, MaxLen = 0;
    std::optional<T> value;
};

// What all messages are made of.
struct ntlmssp_message {
    std::string Signature = "NTLMSSP";
    uint32_t MessageType;
    uint32_t NegotiateFlags = 0;
    std::optional<VERSION> Version; // not every message with the flag has one

    static constexpr uint32_t ndr_align = 4;
    static constexpr uint32_t ndr_flags = NDR_PRINT_HEX;

  protected:
    explicit ntlmssp_message(ntlmssp_command type) : MessageType(type) {}

    static void head(auto &v, auto &r) {
        v("Signature", r.Signature, wire::field{8, CHARSET_DOS});
        v("MessageType", r.MessageType, wire::enumeration<>{ntlmssp_message_names});
    }
    static void flags(auto &v, auto &r) {
        v("NegotiateFlags", r.NegotiateFlags, wire::bitmap{ntlmssp_flag_names});
    }
    static void version(auto &v, auto &r) {
        if constexpr (decltype(v.pulling)::value)
            if (v.scalars() && r.NegotiateFlags & NTLMSSP_NEGOTIATE_VERSION && v.remaining() >= 8)
                r.Version.emplace();
        if constexpr (decltype(v.printing)::value)
            ndr_print_ntlmssp_Version(v.n, "Version", r.Version);
        else if (r.Version)
            v("Version", *r.Version);
    }

    template <class F>
    static void item(auto &v, const std::string &name, auto &x, uint32_t length, F form) {
        const int64_t size = v.pulling ? int64_t{x.Len} : NDR_NO_SIZE;
        v.computed((name + "Len").c_str(), x.Len, [&] { return length; });
        v.computed((name + "MaxLen").c_str(), x.MaxLen, [&] { return length; });
        v.relative(name.c_str(), x.value, wire::subcontext<F>{0, size, form});
    }
    static void text(auto &v, const char *name, auto &x, uint32_t negotiate_flags) {
        item(v, name, x, ndr_ntlmssp_string_length(negotiate_flags, x.value ? &*x.value : nullptr),
             wire::string{ndr_ntlmssp_negotiated_string_flags(negotiate_flags)});
    }
    static void hidden(auto &v, const char *name, auto &x) {
        const uint32_t size = v.pulling ? x.Len : x.value ? uint32_t(x.value->size()) : 0;
        item(v, name, x, size, wire::secret{size});
    }
};

struct NEGOTIATE_MESSAGE : ntlmssp_message {
    ntlmssp_item<std::string> DomainName, Workstation; // always in the DOS charset

    NEGOTIATE_MESSAGE() : ntlmssp_message(NTLMSSP_CMD_NEGOTIATE) {}
    static constexpr auto ndr_name = "NEGOTIATE_MESSAGE";
    static void ndr(auto &v, auto &r) {
        head(v, r);
        flags(v, r);
        text(v, "DomainName", r.DomainName, NTLMSSP_NEGOTIATE_OEM);
        text(v, "Workstation", r.Workstation, NTLMSSP_NEGOTIATE_OEM);
        version(v, r);
    }
};

struct CHALLENGE_MESSAGE : ntlmssp_message {
    ntlmssp_item<std::string> TargetName;
    std::array<uint8_t, 8> ServerChallenge{}, Reserved{};
    ntlmssp_item<AV_PAIR_LIST> TargetInfo;

    CHALLENGE_MESSAGE() : ntlmssp_message(NTLMSSP_CMD_CHALLENGE) {}
    static constexpr auto ndr_name = "CHALLENGE_MESSAGE";
    static void ndr(auto &v, auto &r) {
        head(v, r);
        text(v, "TargetName", r.TargetName, r.NegotiateFlags);
        flags(v, r);
        v("ServerChallenge", r.ServerChallenge);
        v("Reserved", r.Reserved);
        item(v, "TargetInfo", r.TargetInfo, size_of(r.TargetInfo.value), wire::by_type{});
        version(v, r);
    }

  private:
    static uint32_t size_of(const std::optional<AV_PAIR_LIST> &info);
};

struct AUTHENTICATE_MESSAGE : ntlmssp_message {
    ntlmssp_item<secret> LmChallengeResponse, NtChallengeResponse;
    ntlmssp_item<std::string> DomainName, UserName, Workstation;
    ntlmssp_item<secret> EncryptedRandomSessionKey;

    AUTHENTICATE_MESSAGE() : ntlmssp_message(NTLMSSP_CMD_AUTH) {}
    static constexpr auto ndr_name = "AUTHENTICATE_MESSAGE";
    static void ndr(auto &v, auto &r) {
        head(v, r);
        hidden(v, "LmChallengeResponse", r.LmChallengeResponse);
        hidden(v, "NtChallengeResponse", r.NtChallengeResponse);
        text(v, "DomainName", r.DomainName, r.NegotiateFlags); // which stand behind it, but the
        text(v, "UserName", r.UserName, r.NegotiateFlags);     // texts themselves are read last
        text(v, "Workstation", r.Workstation, r.NegotiateFlags);
        hidden(v, "EncryptedRandomSessionKey", r.EncryptedRandomSessionKey);
        flags(v, r);
        version(v, r);
    }
};

// NT_STATUS_INVALID_PARAMETER for a record that is no message of NTLMSSP.
#define X(message)                                                                                 \
    NDR_PUBLIC(message)                                                                            \
    NTSTATUS ntlmssp_push_##message(DATA_BLOB &blob, const message &r);                            \
    NTSTATUS ntlmssp_pull_##message(std::span<const uint8_t> blob, message &r);
X(NEGOTIATE_MESSAGE)
X(CHALLENGE_MESSAGE)
X(AUTHENTICATE_MESSAGE)
#undef X

// ---- responses

template <bool Nt> struct ntlm1_response {
    secret Response;

    static constexpr auto ndr_name = Nt ? "NTLM_RESPONSE" : "LM_RESPONSE";
    static constexpr uint32_t ndr_align = 1;
    static void ndr(auto &v, auto &r) { v("Response", r.Response, wire::secret{24}); }
};
using LM_RESPONSE = ntlm1_response<false>;
using NTLM_RESPONSE = ntlm1_response<true>;

struct LMv2_RESPONSE {
    secret Response;
    std::array<uint8_t, 8> ChallengeFromClient{};

    static constexpr auto ndr_name = "LMv2_RESPONSE";
    static constexpr uint32_t ndr_align = 1;
    static constexpr uint32_t ndr_flags = NDR_PRINT_HEX;
    static void ndr(auto &v, auto &r) {
        v("Response", r.Response, wire::secret{16});
        v("ChallengeFromClient", r.ChallengeFromClient);
    }
};

struct NTLMv2_CLIENT_CHALLENGE {
    uint8_t RespType = 1, HiRespType = 1;
    uint16_t Reserved1 = 0;
    uint32_t Reserved2 = 0;
    NTTIME TimeStamp = 0;
    std::array<uint8_t, 8> ChallengeFromClient{};
    uint32_t Reserved3 = 0;
    AV_PAIR_LIST AvPairs;

    static constexpr auto ndr_name = "NTLMv2_CLIENT_CHALLENGE";
    static constexpr uint32_t ndr_align = 4;
    static constexpr uint32_t ndr_flags = NDR_PRINT_HEX;
    static void ndr(auto &v, auto &r) {
        v("RespType", r.RespType);
        v("HiRespType", r.HiRespType);
        v("Reserved1", r.Reserved1);
        v("Reserved2", r.Reserved2);
        v("TimeStamp", r.TimeStamp, wire::NTTIME);
        v("ChallengeFromClient", r.ChallengeFromClient);
        v("Reserved3", r.Reserved3);
        v("AvPairs", r.AvPairs, wire::subcontext<>{0});
    }
};

struct NTLMv2_RESPONSE {
    secret Response;
    NTLMv2_CLIENT_CHALLENGE Challenge;

    static constexpr auto ndr_name = "NTLMv2_RESPONSE";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("Response", r.Response, wire::secret{16});
        v("Challenge", r.Challenge);
    }
};
NDR_PUBLIC(NTLMv2_RESPONSE)

// ---- signatures of PDUs

struct NTLMSSP_MESSAGE_SIGNATURE {
    uint32_t Version = 1, RandomPad = 0, Checksum = 0, SeqNum = 0;

    static constexpr auto ndr_name = "NTLMSSP_MESSAGE_SIGNATURE";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("Version", r.Version);
        v("RandomPad", r.RandomPad);
        v("Checksum", r.Checksum);
        v("SeqNum", r.SeqNum);
    }
};

struct NTLMSSP_MESSAGE_SIGNATURE_NTLMv2 {
    uint32_t Version = 1;
    std::array<uint8_t, 8> Checksum{};
    uint32_t SeqNum = 0;

    static constexpr auto ndr_name = "NTLMSSP_MESSAGE_SIGNATURE_NTLMv2";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("Version", r.Version);
        v("Checksum", r.Checksum);
        v("SeqNum", r.SeqNum);
    }
};

// ---- into the log

// At level 10 the message as "&negotiate", "&challenge" or "&authenticate".
void ntlmssp_log_message(ntlmssp_command type, std::span<const uint8_t> token);
void ndr_print_ntlmssp_lm_response(std::span<const uint8_t> response, bool ntlmv2);
void ndr_print_ntlmssp_nt_response(std::span<const uint8_t> response, bool ntlmv2);
