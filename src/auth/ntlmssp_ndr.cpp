#include "auth/ntlmssp_ndr.h"

#include "base/debug.h"

// ---- texts

uint32_t ndr_ntlmssp_string_length(uint32_t negotiate_flags, const std::string *text) {
    const charset_t charset =
        negotiate_flags & NTLMSSP_NEGOTIATE_UNICODE ? CHARSET_UTF16LE : CHARSET_DOS;
    return text ? uint32_t(ndr_text_units(*text, charset) * ndr_unit_size(charset)) : 0;
}

uint32_t ndr_ntlmssp_negotiated_string_flags(uint32_t negotiate_flags) {
    const uint32_t utf16 = NDR_STR_NOTERM | NDR_STR_CHARLEN | NDR_REMAINING;
    return negotiate_flags & NTLMSSP_NEGOTIATE_UNICODE ? utf16 : utf16 | NDR_STR_ASCII;
}

// ---- target information

ndr_error_code ndr_push_AV_PAIR_LIST(ndr_push &ndr, int pass, const AV_PAIR_LIST &r) {
    if (pass & NDR_DO_SCALARS)
        NDR_CHECK(ndr_push_align(ndr, 4));
    return ndr_guarded([&] { wire::array<>{r.pair.size()}.push(ndr, pass, r.pair); });
}

// How many pairs the data holds, by the lengths that they declare.
static uint32_t count_pairs(std::span<const uint8_t> data) {
    uint32_t count = 0;
    for (size_t at = 0; at + 4 <= data.size(); at += 4u + get_le16(&data[at + 2])) {
        count++;
        if (get_le16(&data[at]) == MsvAvEOL)
            break;
    }
    return count;
}

ndr_error_code ndr_pull_AV_PAIR_LIST(ndr_pull &ndr, int pass, AV_PAIR_LIST &r) {
    if (pass & NDR_DO_SCALARS) {
        NDR_CHECK(ndr_pull_align(ndr, 4));
        if (!ndr.data.empty())
            NDR_CHECK(ndr_pull_need(ndr, 4));
        r.pair.resize(count_pairs(ndr.data));
    }
    return ndr_guarded([&] { wire::array<>{r.pair.size()}.pull(ndr, pass, r.pair); });
}

void ndr_print_AV_PAIR_LIST(ndr_print &ndr, const char *name, const AV_PAIR_LIST &r) {
    ndr_print_struct(ndr, name, "AV_PAIR_LIST");
    ndr_depth_guard deeper(ndr);
    wire::array<>{r.pair.size()}.print(ndr, "pair", r.pair);
}

// ---- messages

uint32_t CHALLENGE_MESSAGE::size_of(const std::optional<AV_PAIR_LIST> &info) {
    return info ? ndr_size_struct(*info, 0) : 0;
}

static bool right_signature(const ntlmssp_message &r) { return r.Signature == "NTLMSSP"; }

#define X(message)                                                                                 \
    NDR_BODY(message)                                                                              \
    NTSTATUS ntlmssp_push_##message(DATA_BLOB &blob, const message &r) {                           \
        return ndr_map_error2ntstatus(ndr_push_struct_blob(blob, r));                              \
    }                                                                                              \
    NTSTATUS ntlmssp_pull_##message(std::span<const uint8_t> blob, message &r) {                   \
        if (ndr_error_code error = ndr_pull_struct_blob(blob, r); error != NDR_ERR_SUCCESS)        \
            return ndr_map_error2ntstatus(error);                                                  \
        return right_signature(r) ? NT_STATUS_OK : NT_STATUS_INVALID_PARAMETER;                    \
    }
X(NEGOTIATE_MESSAGE)
X(CHALLENGE_MESSAGE)
X(AUTHENTICATE_MESSAGE)
#undef X
NDR_BODY(NTLMv2_RESPONSE)

// ---- into the log

template <class Record> static void print(const char *name, std::span<const uint8_t> bytes) {
    Record r;
    if (ndr_pull_struct_blob(bytes, r) == NDR_ERR_SUCCESS)
        ndr_print_debug(name, r);
}

void ntlmssp_log_message(ntlmssp_command type, std::span<const uint8_t> token) {
    if (!debug_enabled(DEBUG_ALL, 10))
        return;
    if (type == NTLMSSP_CMD_NEGOTIATE)
        print<NEGOTIATE_MESSAGE>("&negotiate", token);
    else if (type == NTLMSSP_CMD_CHALLENGE)
        print<CHALLENGE_MESSAGE>("&challenge", token);
    else
        print<AUTHENTICATE_MESSAGE>("&authenticate", token);
}

void ndr_print_ntlmssp_Version(ndr_print &ndr, const char *name, const std::optional<VERSION> &r) {
    if (r)
        ndr_show(ndr, name, *r);
}

void ndr_print_ntlmssp_lm_response(std::span<const uint8_t> response, bool ntlmv2) {
    if (response.size() == 24)
        ntlmv2 ? print<LMv2_RESPONSE>("&lm", response) : print<LM_RESPONSE>("&lm", response);
}

void ndr_print_ntlmssp_nt_response(std::span<const uint8_t> response, bool ntlmv2) {
    if (ntlmv2 && response.size() > 24)
        print<NTLMv2_RESPONSE>("&nt", response);
    else if (!ntlmv2 && response.size() == 24)
        print<NTLM_RESPONSE>("&nt", response);
}
