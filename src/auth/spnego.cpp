#include "auth/spnego.h"

#include "base/debug.h"
#include "ndr/asn1.h"

using octets = std::span<const uint8_t>;

static constexpr size_t MAX_MECHS = 19;

static uint8_t result_for(NTSTATUS status) {
    return status == NT_STATUS_OK                         ? SPNEGO_ACCEPT_COMPLETED
           : status == NT_STATUS_MORE_PROCESSING_REQUIRED ? SPNEGO_ACCEPT_INCOMPLETE
                                                          : SPNEGO_REJECT;
}

// ---- writing

static void write_initial(asn1_data &a, const auto &write_members) {
    asn1_pushed token(a, ber_application(0));
    asn1_write_OID(a, MECH_SPNEGO);
    asn1_pushed c(a, ber_context(0)), s(a, BER_SEQUENCE);
    write_members();
}

static void write_response(asn1_data &a, const auto &write_members) {
    asn1_pushed c(a, ber_context(1)), s(a, BER_SEQUENCE);
    write_members();
}

static void write_mechs(asn1_data &a, const spnego_mechs &mechs) {
    asn1_pushed s(a, BER_SEQUENCE);
    for (const std::string &mech : mechs)
        asn1_write_OID(a, mech);
}

static void write_mech_types(asn1_data &a, const spnego_mechs &mechs) {
    asn1_pushed c(a, ber_context(0));
    write_mechs(a, mechs);
}

static void write_octets(asn1_data &a, int context, octets bytes) {
    asn1_pushed c(a, ber_context(context));
    asn1_write_OctetString(a, bytes);
}

static void write_principal(asn1_data &a, octets text) {
    asn1_pushed c(a, ber_context(3)), s(a, BER_SEQUENCE), p(a, ber_context(0));
    asn1_pushed string(a, BER_GENERAL_STRING);
    asn1_write(a, text);
}

static DATA_BLOB built(const asn1_data &a, const char *what) {
    DATA_BLOB blob;
    if (!asn1_blob(a, blob))
        DEBUG(1, "Failed to build %s at offset %zu\n", what, a.own.size());
    return blob;
}

static DATA_BLOB offer(const spnego_mechs &mechs, octets token, const char *what) {
    asn1_data a;
    write_initial(a, [&] {
        write_mech_types(a, mechs);
        write_octets(a, 2, token);
    });
    return built(a, what);
}

DATA_BLOB gen_negTokenInit(const std::string &mech, octets token) {
    return offer({mech}, token, "negTokenInit");
}

DATA_BLOB gen_negTokenTarg(const spnego_mechs &mechs, octets token) {
    return offer(mechs, token, "negTokenTarg");
}

DATA_BLOB spnego_gen_negTokenInit(std::span<const uint8_t, 16> guid, const spnego_mechs &mechs,
                                  std::string_view principal) {
    asn1_data a;
    write_initial(a, [&] {
        write_mech_types(a, mechs);
        write_principal(a, bytes_of(principal));
    });
    DATA_BLOB blob = built(a, "negTokenInit");
    if (!blob.empty())
        blob.insert(blob.begin(), guid.begin(), guid.end());
    return blob;
}

DATA_BLOB spnego_gen_auth(octets token) {
    asn1_data a;
    write_response(a, [&] { write_octets(a, 2, token); });
    return std::move(a.own); // nothing in it can fail
}

DATA_BLOB spnego_gen_auth_response(octets token, NTSTATUS status, const std::string &mech) {
    spnego_token answer;
    answer.type = spnego_token::NEG_TOKEN_TARG;
    answer.negTokenTarg.negResult = result_for(status);
    answer.negTokenTarg.supportedMech = mech;
    answer.negTokenTarg.responseToken.assign(token.begin(), token.end());
    DATA_BLOB blob;
    spnego_write_data(blob, answer);
    return blob;
}

int spnego_write_data(DATA_BLOB &blob, const spnego_token &token) {
    asn1_data a;
    if (token.type == spnego_token::NEG_TOKEN_INIT) {
        const auto &init = token.negTokenInit;
        write_initial(a, [&] {
            if (!init.mechTypes.empty())
                write_mech_types(a, init.mechTypes);
            if (!init.reqFlags.empty()) {
                asn1_pushed c(a, ber_context(1));
                asn1_write_BitString(a, init.reqFlags, init.reqFlagsPadding);
            }
            if (!init.mechToken.empty())
                write_octets(a, 2, init.mechToken);
            if (!init.mechListMIC.empty())
                write_principal(a, init.mechListMIC);
        });
    } else {
        const auto &targ = token.negTokenTarg;
        write_response(a, [&] {
            if (targ.negResult != SPNEGO_NONE_RESULT) {
                asn1_pushed c(a, ber_context(0));
                asn1_write_enumerated(a, targ.negResult);
            }
            if (!targ.supportedMech.empty()) {
                asn1_pushed c(a, ber_context(1));
                asn1_write_OID(a, targ.supportedMech);
            }
            if (!targ.responseToken.empty())
                write_octets(a, 2, targ.responseToken);
            if (!targ.mechListMIC.empty())
                write_octets(a, 3, targ.mechListMIC);
        });
    }
    return asn1_blob(a, blob) ? int(blob.size()) : -1;
}

bool spnego_write_mech_types(const spnego_mechs &mechs, DATA_BLOB &blob) {
    asn1_data a;
    if (!mechs.empty())
        write_mechs(a, mechs);
    return asn1_blob(a, blob);
}

// ---- reading

static void read_octets(asn1_data &a, int context, DATA_BLOB &out) {
    asn1_started c(a, ber_context(context));
    asn1_read_OctetString(a, out);
}

static void read_principal(asn1_data &a, std::string &out) {
    asn1_started s(a, BER_SEQUENCE), p(a, ber_context(0));
    asn1_read_GeneralString(a, out);
}

// What read_rest takes stands behind the mechanisms and the flags.
static void read_initial(asn1_data &a, spnego_mechs &mechs, const auto &read_rest) {
    asn1_started token(a, ber_application(0));
    asn1_check_OID(a, MECH_SPNEGO);
    asn1_started c(a, ber_context(0)), s(a, BER_SEQUENCE);
    {
        asn1_started m(a, ber_context(0)), list(a, BER_SEQUENCE);
        while (asn1_tag_remaining(a) > 0 && mechs.size() < MAX_MECHS)
            asn1_read_OID(a, mechs.emplace_back());
    }
    if (asn1_peek_tag(a, ber_context(1))) {
        asn1_started f(a, ber_context(1)), flags(a, BER_BIT_STRING);
        std::string ignored;
        asn1_read_LDAPString(a, ignored);
    }
    read_rest();
}

bool spnego_parse_negTokenInit(octets blob, spnego_mechs &mechs,
                               std::optional<std::string> &principal) {
    asn1_data a;
    asn1_load_nocopy(a, blob);
    mechs.clear();
    principal.reset();
    read_initial(a, mechs, [&] {
        DATA_BLOB ignored;
        if (asn1_peek_tag(a, ber_context(2)))
            read_octets(a, 2, ignored);
        if (asn1_peek_tag(a, ber_context(3))) {
            asn1_started c(a, ber_context(3));
            read_principal(a, principal.emplace());
        }
    });
    if (a.has_error) {
        mechs.clear();
        principal.reset();
    }
    return !a.has_error;
}

// The blobs given out may be the one that was read: they are set last.

bool parse_negTokenTarg(octets blob, spnego_mechs &mechs, DATA_BLOB &token) {
    asn1_data a;
    asn1_load_nocopy(a, blob);
    mechs.clear();
    DATA_BLOB found;
    read_initial(a, mechs, [&] { read_octets(a, 2, found); });
    if (a.has_error) {
        DEBUG(1, "Failed to parse negTokenTarg at offset %zu\n", a.offset);
        mechs.clear();
        found.clear();
    }
    token = std::move(found);
    return !a.has_error;
}

static void check_result(asn1_data &a, uint8_t expected) {
    asn1_started c(a, ber_context(0));
    asn1_check_enumerated(a, expected);
}

static void check_mech(asn1_data &a, const std::string &expected) {
    asn1_started c(a, ber_context(1));
    asn1_check_OID(a, expected);
}

bool spnego_parse_challenge(octets blob, DATA_BLOB &token, DATA_BLOB &second) {
    asn1_data a;
    asn1_load_nocopy(a, blob);
    DATA_BLOB challenge, mic;
    {
        asn1_started c(a, ber_context(1)), s(a, BER_SEQUENCE);
        check_result(a, SPNEGO_ACCEPT_INCOMPLETE);
        check_mech(a, MECH_NTLMSSP);
        read_octets(a, 2, challenge);
        if (asn1_tag_remaining(a) > 0)
            read_octets(a, 3, mic);
    }
    token = a.has_error ? DATA_BLOB() : std::move(challenge);
    second = a.has_error ? DATA_BLOB() : std::move(mic);
    return !a.has_error;
}

// Every member behind the result may be missing, but a server that goes on has to say how.
bool spnego_parse_auth_response(octets blob, NTSTATUS status, const std::string &mech,
                                DATA_BLOB &token) {
    const uint8_t expected = result_for(status);
    asn1_data a;
    asn1_load_nocopy(a, blob);
    DATA_BLOB response, mic;
    {
        asn1_started c(a, ber_context(1)), s(a, BER_SEQUENCE);
        check_result(a, expected);
        if (asn1_tag_remaining(a) == 0 && expected == SPNEGO_ACCEPT_INCOMPLETE)
            a.has_error = true;
        if (asn1_peek_tag(a, ber_context(1)))
            check_mech(a, mech);
        if (asn1_peek_tag(a, ber_context(2)))
            read_octets(a, 2, response);
        if (asn1_peek_tag(a, ber_context(3))) {
            read_octets(a, 3, mic);
            DEBUG(5, "spnego_parse_auth_response received mechListMIC, ignoring.\n");
        }
    }
    if (a.has_error) {
        DEBUG(3, "spnego_parse_auth_response failed at %zu\n", a.offset);
        response.clear();
    }
    token = std::move(response);
    return !a.has_error;
}

bool spnego_parse_auth(octets blob, DATA_BLOB &token) {
    spnego_token answer;
    const int size = spnego_read_data(blob, answer);
    token = std::move(answer.negTokenTarg.responseToken);
    if (size == -1)
        DEBUG(3, "spnego_parse_auth: spnego_read_data failed\n");
    else if (answer.type != spnego_token::NEG_TOKEN_TARG)
        DEBUG(3, "spnego_parse_auth: wrong token type: %d\n", answer.type);
    else
        return true;
    return false;
}

// The members of a token, in any order.
static void read_members(asn1_data &a, const auto &read_member) {
    asn1_started s(a, BER_SEQUENCE);
    uint8_t tag;
    while (asn1_tag_remaining(a) > 0 && asn1_peek_uint8(a, tag)) {
        asn1_started member(a, tag);
        read_member(tag);
    }
}

static void read_init(asn1_data &a, spnego_token &token) {
    auto &init = token.negTokenInit;
    asn1_started t(a, ber_application(0));
    asn1_check_OID(a, MECH_SPNEGO);
    asn1_started c(a, ber_context(0));
    read_members(a, [&](uint8_t tag) {
        if (tag == ber_context(0)) {
            asn1_started list(a, BER_SEQUENCE);
            init.mechTypes.clear();
            while (asn1_tag_remaining(a) > 0)
                asn1_read_OID(a, init.mechTypes.emplace_back());
        } else if (tag == ber_context(1)) {
            asn1_read_BitString(a, init.reqFlags, init.reqFlagsPadding);
        } else if (tag == ber_context(2)) {
            asn1_read_OctetString(a, init.mechToken);
        } else if (tag != ber_context(3)) {
            a.has_error = true;
        } else if (asn1_peek_tag(a, BER_OCTET_STRING)) {
            asn1_read_OctetString(a, init.mechListMIC);
        } else {
            read_principal(a, init.targetPrincipal);
        }
    });
}

static void read_targ(asn1_data &a, spnego_token &token) {
    auto &targ = token.negTokenTarg;
    token.type = spnego_token::NEG_TOKEN_TARG;
    asn1_started c(a, ber_context(1));
    read_members(a, [&](uint8_t tag) {
        if (tag == ber_context(0)) {
            asn1_started result(a, BER_ENUMERATED);
            asn1_read_uint8(a, targ.negResult);
        } else if (tag == ber_context(1)) {
            asn1_read_OID(a, targ.supportedMech);
        } else if (tag == ber_context(2)) {
            asn1_read_OctetString(a, targ.responseToken);
        } else if (tag == ber_context(3)) {
            asn1_read_OctetString(a, targ.mechListMIC);
        } else {
            a.has_error = true;
        }
    });
}

int spnego_read_data(octets blob, spnego_token &token) {
    asn1_data a;
    asn1_load_nocopy(a, blob);
    spnego_token found;
    uint8_t tag = 0;
    asn1_peek_uint8(a, tag);
    if (tag == ber_application(0))
        read_init(a, found);
    else if (tag == ber_context(1))
        read_targ(a, found);
    else
        a.has_error = true;
    token = a.has_error ? spnego_token() : std::move(found);
    return a.has_error ? -1 : int(a.offset);
}

// ---- Kerberos

int cli_krb5_get_ticket(const std::string &, int, DATA_BLOB &, DATA_BLOB &, uint32_t, const char *,
                        time_t *, const char *) {
    DEBUG(0, "NO KERBEROS SUPPORT\n");
    return 1;
}

int spnego_gen_negTokenTarg(const std::string &principal, int time_offset, DATA_BLOB &token,
                            DATA_BLOB &session_key, uint32_t flags, time_t *expires) {
    static constexpr uint8_t AP_REQ[] = {1, 0};
    DATA_BLOB ticket;
    const int error = cli_krb5_get_ticket(principal, time_offset, ticket, session_key, flags,
                                          nullptr, expires, nullptr);
    if (error == 0)
        token = gen_negTokenTarg({MECH_KERBEROS_VENDOR, MECH_KERBEROS, MECH_NTLMSSP},
                                 spnego_gen_krb5_wrap(ticket, AP_REQ));
    return error;
}

DATA_BLOB spnego_gen_krb5_wrap(octets ticket, std::span<const uint8_t, 2> token_id) {
    asn1_data a;
    {
        asn1_pushed c(a, ber_application(0));
        asn1_write_OID(a, MECH_KERBEROS);
        asn1_write(a, token_id);
        asn1_write(a, ticket);
    }
    return built(a, "krb5 wrapper");
}

bool spnego_parse_krb5_wrap(octets blob, DATA_BLOB &ticket, std::span<uint8_t, 2> token_id) {
    asn1_data a;
    asn1_load_nocopy(a, blob);
    DATA_BLOB found;
    {
        asn1_started c(a, ber_application(0));
        asn1_check_OID(a, MECH_KERBEROS);
        asn1_read(a, token_id);
        const int64_t remaining = asn1_tag_remaining(a);
        a.has_error |= remaining <= 0;
        if (!a.has_error) {
            found.resize(size_t(remaining));
            asn1_read(a, found);
        }
    }
    ticket = a.has_error ? DATA_BLOB() : std::move(found);
    return !a.has_error;
}
