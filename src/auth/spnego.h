#pragma once
// The tokens in which NTLMSSP travels (RFC 4178). Mechanisms are dotted texts.
#include "base/data_blob.h"
#include "base/ntstatus.h"

#include <optional>
#include <string>

using spnego_mechs = std::vector<std::string>;
inline constexpr const char *MECH_SPNEGO = "1.3.6.1.5.5.2";
inline constexpr const char *MECH_NTLMSSP = "1.3.6.1.4.1.311.2.2.10";
inline constexpr const char *MECH_KERBEROS = "1.2.840.113554.1.2.2";
inline constexpr const char *MECH_KERBEROS_VENDOR = "1.2.840.48018.1.2.2";

// ---- tokens of one shape each. A token that cannot be built is empty and must not be sent.

// An initial token of the client, and one that offers several mechanisms.
DATA_BLOB gen_negTokenInit(const std::string &mech, std::span<const uint8_t> token);
DATA_BLOB gen_negTokenTarg(const spnego_mechs &mechs, std::span<const uint8_t> token);
// What a server says when the dialect is negotiated: its GUID, then an initial token.
DATA_BLOB spnego_gen_negTokenInit(std::span<const uint8_t, 16> guid, const spnego_mechs &mechs,
                                  std::string_view principal);
// Every further token of the client, and the server's answers.
DATA_BLOB spnego_gen_auth(std::span<const uint8_t> token);
DATA_BLOB spnego_gen_auth_response(std::span<const uint8_t> token, NTSTATUS status,
                                   const std::string &mech = {});

// False for any other shape, and then the outputs are empty.
bool spnego_parse_negTokenInit(std::span<const uint8_t> blob, spnego_mechs &mechs,
                               std::optional<std::string> &principal); // at most 19 mechanisms
bool parse_negTokenTarg(std::span<const uint8_t> blob, spnego_mechs &mechs, DATA_BLOB &token);
bool spnego_parse_challenge(std::span<const uint8_t> blob, DATA_BLOB &token, DATA_BLOB &second);
// The answer must tell the result that fits the status, which came beside it.
bool spnego_parse_auth_response(std::span<const uint8_t> blob, NTSTATUS status,
                                const std::string &mech, DATA_BLOB &token);
bool spnego_parse_auth(std::span<const uint8_t> blob, DATA_BLOB &token);

// ---- whole tokens as records. What is empty is absent.

enum : uint8_t {
    SPNEGO_ACCEPT_COMPLETED,
    SPNEGO_ACCEPT_INCOMPLETE,
    SPNEGO_REJECT,
    SPNEGO_NONE_RESULT, // only written: no result
};

struct spnego_token {
    enum { NEG_TOKEN_INIT, NEG_TOKEN_TARG } type = NEG_TOKEN_INIT;
    struct {
        spnego_mechs mechTypes;
        DATA_BLOB reqFlags;
        uint8_t reqFlagsPadding = 0;
        DATA_BLOB mechToken, mechListMIC;
        std::string targetPrincipal; // is not written
    } negTokenInit;
    struct {
        uint8_t negResult = SPNEGO_ACCEPT_COMPLETED;
        std::string supportedMech;
        DATA_BLOB responseToken, mechListMIC;
    } negTokenTarg;
};

// Both give the number of octets, or -1. A mechListMIC of an initial token is written in the form
// in which servers send their principal, and reads back as one.
int spnego_read_data(std::span<const uint8_t> blob, spnego_token &token);
int spnego_write_data(DATA_BLOB &blob, const spnego_token &token);
bool spnego_write_mech_types(const spnego_mechs &mechs, DATA_BLOB &blob); // what a MIC covers

// ---- Kerberos, which this build does not have: there never is a ticket

int cli_krb5_get_ticket(const std::string &principal, int time_offset, DATA_BLOB &ticket,
                        DATA_BLOB &session_key, uint32_t flags, const char *cache, time_t *expires,
                        const char *other_principal);
int spnego_gen_negTokenTarg(const std::string &principal, int time_offset, DATA_BLOB &token,
                            DATA_BLOB &session_key, uint32_t flags, time_t *expires);
DATA_BLOB spnego_gen_krb5_wrap(std::span<const uint8_t> ticket,
                               std::span<const uint8_t, 2> token_id);
bool spnego_parse_krb5_wrap(std::span<const uint8_t> blob, DATA_BLOB &ticket,
                            std::span<uint8_t, 2> token_id);
