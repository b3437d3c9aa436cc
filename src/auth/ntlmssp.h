#pragma once
// A logon by NTLMSSP (MS-NLMP). Three tokens travel: NEGOTIATE, the server's CHALLENGE, and
// AUTHENTICATE with the proof that the client knows the password. Then both sides share a session
// key, with which ntlmssp_sign.h protects what follows.
//
//     auto logon = ntlmssp_client_start();
//     ntlmssp_set_username(*logon, user);
//     ntlmssp_set_domain(*logon, domain);
//     ntlmssp_set_password(*logon, &password);
//     status = ntlmssp_update(*logon, {}, token);        // then with every answer of the server
#include "base/data_blob.h"
#include "base/ntstatus.h"
#include "base/secret.h"
#include "crypto/cipher.h"
#include "crypto/des.h"

#include <array>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

enum : uint32_t {
    NTLMSSP_NEGOTIATE_UNICODE = 0x00000001,
    NTLMSSP_NEGOTIATE_OEM = 0x00000002,
    NTLMSSP_REQUEST_TARGET = 0x00000004,
    NTLMSSP_NEGOTIATE_SIGN = 0x00000010,
    NTLMSSP_NEGOTIATE_SEAL = 0x00000020,
    NTLMSSP_NEGOTIATE_DATAGRAM = 0x00000040,
    NTLMSSP_NEGOTIATE_LM_KEY = 0x00000080,
    NTLMSSP_NEGOTIATE_NETWARE = 0x00000100,
    NTLMSSP_NEGOTIATE_NTLM = 0x00000200,
    NTLMSSP_NEGOTIATE_OEM_DOMAIN_SUPPLIED = 0x00001000,
    NTLMSSP_NEGOTIATE_OEM_WORKSTATION_SUPPLIED = 0x00002000,
    NTLMSSP_NEGOTIATE_THIS_IS_LOCAL_CALL = 0x00004000,
    NTLMSSP_NEGOTIATE_ALWAYS_SIGN = 0x00008000,
    NTLMSSP_TARGET_TYPE_DOMAIN = 0x00010000,
    NTLMSSP_TARGET_TYPE_SERVER = 0x00020000,
    NTLMSSP_NEGOTIATE_NTLM2 = 0x00080000,
    NTLMSSP_REQUEST_NON_NT_SESSION_KEY = 0x00400000,
    NTLMSSP_NEGOTIATE_TARGET_INFO = 0x00800000,
    NTLMSSP_NEGOTIATE_VERSION = 0x02000000,
    NTLMSSP_NEGOTIATE_128 = 0x20000000,
    NTLMSSP_NEGOTIATE_KEY_EXCH = 0x40000000,
    NTLMSSP_NEGOTIATE_56 = 0x80000000,
};

enum : uint32_t { // for ntlmssp_want_feature
    NTLMSSP_FEATURE_SESSION_KEY = 1,
    NTLMSSP_FEATURE_SIGN = 2,
    NTLMSSP_FEATURE_SEAL = 4,
    NTLMSSP_FEATURE_CCACHE = 8, // let the name-service bridge answer, if it knows the password
};

enum ntlmssp_role : uint32_t { NTLMSSP_ROLE_SERVER, NTLMSSP_ROLE_CLIENT };

enum ntlmssp_command : uint32_t { // the type of a message, and what a record waits for
    NTLMSSP_CMD_INITIAL,
    NTLMSSP_CMD_NEGOTIATE,
    NTLMSSP_CMD_CHALLENGE,
    NTLMSSP_CMD_AUTH,
    NTLMSSP_CMD_UNKNOWN,
    NTLMSSP_CMD_DONE,
};

struct NTLMSSP_STATE {
    ntlmssp_role role = NTLMSSP_ROLE_CLIENT;
    int server_role = 0; // server: ROLE_STANDALONE offers the machine's name, others the domain's
    uint32_t expected_command = NTLMSSP_CMD_INITIAL;
    uint32_t neg_flags = 0; // callers may set and clear bits before the first update
    bool unicode = false;
    bool use_ntlmv2 = false;
    bool use_ccache = false;

    std::string user, domain, workstation;
    secret nt_hash, lm_hash;   // empty: no password
    std::string server_domain; // client: the target's name

    DATA_BLOB internal_chal; // server: the challenge that it sent
    DATA_BLOB chal;          // the one that the responses answer
    DATA_BLOB lm_resp, nt_resp;
    secret session_key; // after the last update

    std::function<std::string()> get_machine_name, get_domain; // global_myname, lp_workgroup
    std::function<std::array<uint8_t, 8>()> get_challenge;     // server, like the next three
    std::function<bool()> challenge_may_change;
    std::function<NTSTATUS(std::span<const uint8_t> challenge)> set_challenge;
    // Are the responses right? If so, it gives the keys that belong to them. Nobody can log on
    // without this function.
    std::function<NTSTATUS(NTLMSSP_STATE &, secret &user_key, secret &lm_key)> check_password;

    // Signing and sealing: with NTLM2 each direction has its own keys, stream and counter.
    secret outbound_sign_key, outbound_seal_key, inbound_sign_key, inbound_seal_key;
    arcfour_state outbound_seal_rc4, inbound_seal_rc4;
    uint32_t ntlm2_outbound_seq = 0, ntlm2_inbound_seq = 0;
    arcfour_state ntlm1_rc4;
    uint32_t ntlm1_seq = 0;

    DATA_BLOB saved_token; // for the next update that gets none
};

std::shared_ptr<NTLMSSP_STATE> ntlmssp_client_start();
std::shared_ptr<NTLMSSP_STATE> ntlmssp_server_start();
inline void ntlmssp_end(std::shared_ptr<NTLMSSP_STATE> &state) { state.reset(); }

void ntlmssp_set_username(NTLMSSP_STATE &state, std::string_view user);
void ntlmssp_set_domain(NTLMSSP_STATE &state, std::string_view domain);
void ntlmssp_set_workstation(NTLMSSP_STATE &state, std::string_view workstation);
void ntlmssp_set_password(NTLMSSP_STATE &state, const secret *password); // null: none
void ntlmssp_set_hashes(NTLMSSP_STATE &state, bytes_in<16> lm_hash, bytes_in<16> nt_hash);
void ntlmssp_want_feature(NTLMSSP_STATE &state, uint32_t features);
void ntlmssp_want_feature_list(NTLMSSP_STATE &state, std::string_view features); // by their names

// One step: reads the peer's token (a client begins with none) and gives the one to send. The
// result is NT_STATUS_MORE_PROCESSING_REQUIRED while the peer has to answer and NT_STATUS_OK at the
// end. out may be the very blob that is read.
NTSTATUS ntlmssp_update(NTLMSSP_STATE &state, std::span<const uint8_t> in, DATA_BLOB &out);
void ntlmssp_store_response(NTLMSSP_STATE &state, std::span<const uint8_t> token);

void debug_ntlmssp_flags(uint32_t neg_flags);
