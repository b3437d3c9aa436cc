// Tokens of logons, and the BER reader under them.
#include "auth/spnego.h"

#include "fuzz.h"
#include "ndr/asn1.h"

std::vector<std::string> seeds() {
    const DATA_BLOB token(40, 7);
    const spnego_mechs mechs{MECH_KERBEROS, MECH_NTLMSSP};
    spnego_token all;
    all.negTokenInit.mechTypes = mechs;
    all.negTokenInit.reqFlags = {0x80};
    all.negTokenInit.reqFlagsPadding = 7;
    all.negTokenInit.mechToken = token;
    all.negTokenInit.mechListMIC = token;
    DATA_BLOB init, targ;
    spnego_write_data(init, all);
    all.type = spnego_token::NEG_TOKEN_TARG;
    all.negTokenTarg = {SPNEGO_ACCEPT_INCOMPLETE, MECH_NTLMSSP, token, token};
    spnego_write_data(targ, all);
    std::vector<std::string> out;
    for (const DATA_BLOB &blob :
         {gen_negTokenInit(MECH_NTLMSSP, token), spnego_gen_auth(token), init, targ,
          spnego_gen_krb5_wrap(token, std::array<uint8_t, 2>{1, 0})})
        out.emplace_back(text_of(blob));
    return out;
}

// Reads the input with functions that the input itself chooses.
static void walk(std::span<const uint8_t> input) {
    asn1_data a;
    asn1_load_nocopy(a, input);
    DATA_BLOB blob;
    std::string text;
    int32_t number;
    uint8_t octet;
    bool truth;
    for (uint8_t choice : input) {
        switch (choice % 16) {
        case 0:
            asn1_end_tag(a);
            break;
        case 1:
            asn1_read_Integer(a, number);
            break;
        case 2:
            asn1_read_BitString(a, blob, octet);
            break;
        case 3:
            asn1_read_OctetString(a, blob);
            break;
        case 4:
            asn1_read_OID(a, text);
            break;
        case 5:
            asn1_read_LDAPString(a, text);
            break;
        case 6:
            asn1_read_BOOLEAN(a, truth);
            break;
        case 7:
            asn1_read_enumerated(a, number);
            break;
        case 8:
            asn1_read_ContextSimple(a, 0, blob);
            break;
        case 9:
            asn1_read_uint8(a, octet);
            break;
        default: // most of all, go deeper
            if (asn1_peek_uint8(a, octet))
                asn1_start_tag(a, octet);
        }
        assert(a.offset <= input.size() && a.tags.size() <= 128);
        if (a.has_error)
            return;
    }
}

void try_input(std::string_view input) {
    const auto octets = bytes_of(input);
    spnego_mechs mechs;
    std::optional<std::string> principal;
    DATA_BLOB token, second;
    std::array<uint8_t, 2> id;
    spnego_parse_negTokenInit(octets, mechs, principal);
    parse_negTokenTarg(octets, mechs, token);
    spnego_parse_challenge(octets, token, second);
    for (NTSTATUS status : {NT_STATUS_OK, NT_STATUS_MORE_PROCESSING_REQUIRED, NT_STATUS_NO_MEMORY})
        spnego_parse_auth_response(octets, status, MECH_NTLMSSP, token);
    spnego_parse_krb5_wrap(octets, token, id);
    size_t size;
    if (!input.empty() && asn1_full_tag(octets, octets[0], size) == NT_STATUS_OK)
        assert(size <= input.size());
    walk(octets);

    spnego_token read, again;
    if (spnego_read_data(octets, read) < 0)
        return;
    if (spnego_write_data(token, read) < 0)
        return; // identifiers of two arcs can be read, but not written
    assert(spnego_read_data(token, again) == int(token.size()));
    again.negTokenTarg.negResult = read.negTokenTarg.negResult;     // 3 is not written
    again.negTokenInit.mechListMIC = read.negTokenInit.mechListMIC; // came back as the principal
    assert(spnego_write_data(second, again) == int(token.size()) && second == token);
}
