#include "smb/session.h"

#include "auth/ntlmssp.h"
#include "auth/spnego.h"
#include "base/debug.h"
#include "base/version.h"
#include "config/loadparm.h"
#include "crypto/hash16.h"
#include "crypto/password_hash.h"
#include "crypto/responses.h"
#include "text/charcnv.h"
#include "text/util_str.h"

// ---- what the forms of a logon have in common

// The first seven words.
static smb_request logon_request(uint16_t max_buffer_size, uint16_t vc_number,
                                 uint32_t session_key) {
    constexpr uint16_t max_mpx = 2;
    smb_request request{.command = SMBsesssetupX};
    request.words.u16(0xFF).u16(0).u16(max_buffer_size).u16(max_mpx).u16(vc_number);
    request.words.u32(session_key);
    return request;
}

static uint32_t cli_sesssetup_caps(const cli_state *cli) {
    return CAP_NT_SMBS | (cli->force_dos_errors ? 0u : CAP_STATUS32) |
           (cli->use_level2_oplocks ? CAP_LEVEL_II_OPLOCKS : 0u) |
           (cli->capabilities &
            (CAP_UNICODE | CAP_LARGE_FILES | CAP_DFS | CAP_LARGE_READX | CAP_LARGE_WRITEX));
}

static smb_request nt1_logon_request(const cli_state *cli, size_t lm_length, size_t nt_length) {
    smb_request request = logon_request(0xFFFF, cli->pid, cli->neg_session_key);
    request.words.u16(uint16_t(lm_length)).u16(uint16_t(nt_length)).u32(0);
    request.words.u32(cli_sesssetup_caps(cli));
    return request;
}

static void push_texts(smb_request &request, bool unicode,
                       std::initializer_list<std::string_view> texts) {
    for (std::string_view text : texts)
        smb_bytes_push_str(request.bytes, unicode, text);
}

static void read_logon_reply(cli_state *cli, const smb_view &reply, size_t blob_length = 0) {
    auto rest = reply.bytes.bytes.subspan(blob_length);
    cli->uid = reply.uid;
    cli->server_os = smb_pull_str(reply, rest);
    cli->server_lanman = smb_pull_str(reply, rest);
    cli->server_domain = smb_pull_str(reply, rest);
    cli->is_vexil = cli->server_lanman.find("Vexil") != std::string::npos;
}

// The reply to the logon that gave the key is the first that is signed.
static NTSTATUS start_signing(cli_state *cli, const secret &key,
                              std::span<const uint8_t> response = {}) {
    if (cli_simple_set_signing(cli, key, response) && !cli_check_sign_mac(cli, cli->in_buf, 1))
        return NT_STATUS_ACCESS_DENIED;
    return NT_STATUS_OK;
}

static bool has_text(const secret *password) { return password && !password->empty(); }

static NTSTATUS lanman_refused() {
    DEBUG(1, "Server requested LM password but 'client lanman auth' is disabled\n");
    return NT_STATUS_ACCESS_DENIED;
}

static NTSTATUS plaintext_refused() {
    DEBUG(1, "Server requested plaintext password but 'client plaintext auth' is disabled\n");
    return NT_STATUS_ACCESS_DENIED;
}

static bool has_challenge(const cli_state *cli) { return cli->negotiate_blob.size() >= 8; }
static bytes_in<8> challenge_of(const cli_state *cli) {
    return std::span(cli->negotiate_blob).first<8>();
}

// ---- the forms

struct cli_logon {
    std::string user, workgroup;
    const secret *password, *nt_response;
};

static NTSTATUS cli_session_setup_lanman2(cli_state *cli, const cli_logon &logon) {
    const bool responses = cli->security_mode & NEGOTIATE_SECURITY_CHALLENGE_RESPONSE;
    smb_writer password;
    if (!logon.password || !(cli->security_mode & NEGOTIATE_SECURITY_USER_LEVEL)) {
        // none, or none yet: the share wants it
    } else if (!responses) {
        append_wire_string(password, false, logon.password->text());
    } else if (logon.nt_response) {
        password.raw(logon.password->bytes());
    } else if (!has_challenge(cli)) {
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    } else {
        std::array<uint8_t, 24> response;
        if (!SMBencrypt(logon.password->text(), challenge_of(cli), response)) {
            DEBUG(1, "Password is > 14 chars in length, and is therefore incompatible with Lanman "
                     "authentication\n");
            return NT_STATUS_ACCESS_DENIED;
        }
        password.raw(response);
    }
    if (!password.ok())
        return NT_STATUS_NO_MEMORY;
    if (password.size() > 256)
        return NT_STATUS_INVALID_PARAMETER;

    smb_request request = logon_request(uint16_t(cli->max_buffer_size), 1, cli->neg_session_key);
    request.words.u16(uint16_t(password.size())).u32(0);
    request.bytes.raw(password);
    smb_bytes_push_str(request.bytes, false, logon.user, STRFLAG_TERMINATE | STRFLAG_UPPER);
    smb_bytes_push_str(request.bytes, false, logon.workgroup, STRFLAG_TERMINATE | STRFLAG_UPPER);
    push_texts(request, false, {"Unix", "Vexil"});
    if (!cli_call(cli, std::move(request)))
        return cli_failure(cli);
    cli->uid = cli_reply(cli).uid;
    return cli_set_username(cli, logon.user);
}

static NTSTATUS cli_session_setup_plain(cli_state *cli, const cli_logon &logon) {
    const bool unicode = cli_ucs2(cli);
    smb_writer bytes;
    const size_t length =
        smb_bytes_push_str(bytes, unicode, logon.password ? logon.password->text() : "");
    smb_request request = nt1_logon_request(cli, unicode ? 0 : length, unicode ? length : 0);
    request.bytes = std::move(bytes);
    push_texts(
        request, unicode,
        {logon.user, logon.workgroup, "Unix", std::string("Vexil ") + vexil_version_string()});
    if (!cli_call(cli, std::move(request)))
        return cli_failure(cli);
    read_logon_reply(cli, cli_reply(cli));
    return cli_set_username(cli, logon.user);
}

struct nt_responses {
    DATA_BLOB lm, nt;
    secret session_key;
};

static bool respond(const cli_state *cli, const cli_logon &logon, nt_responses &out) {
    const std::string_view password = logon.password->text();
    const auto challenge = challenge_of(cli);
    if (lp_client_ntlmv2_auth())
        return SMBNTLMv2encrypt(logon.user, logon.workgroup, password, challenge,
                                NTLMv2_generate_names_blob(cli->called_name.name, logon.workgroup),
                                &out.lm, &out.nt, nullptr, &out.session_key);
    out.nt.resize(24);
    SMBNTencrypt(password, challenge, std::span(out.nt).first<24>());
    out.lm.resize(24);
    if (!lp_client_lanman_auth() || !SMBencrypt(password, challenge, std::span(out.lm).first<24>()))
        out.lm = out.nt;
    hash16 key;
    SMBsesskeygen_ntv1(nt_hash_of(password).out(), key.out());
    out.session_key = key;
    return true;
}

static NTSTATUS cli_session_setup_ntresp(cli_state *cli, const cli_logon &logon) {
    nt_responses responses;
    if (logon.nt_response) {
        const auto lm = logon.password ? logon.password->bytes() : std::span<const uint8_t>();
        const auto nt = logon.nt_response->bytes();
        responses = {DATA_BLOB(lm.begin(), lm.end()), DATA_BLOB(nt.begin(), nt.end()), {}};
    } else if (logon.password) {
        if (!has_challenge(cli))
            return NT_STATUS_INVALID_NETWORK_RESPONSE;
        if (!respond(cli, logon, responses))
            return NT_STATUS_ACCESS_DENIED;
        cli_temp_set_signing(cli);
    }
    const bool unicode = cli_ucs2(cli);
    smb_request request = nt1_logon_request(cli, responses.lm.size(), responses.nt.size());
    request.bytes.raw(responses.lm).raw(responses.nt);
    push_texts(request, unicode, {logon.user});
    smb_bytes_push_str(request.bytes, unicode, logon.workgroup, STRFLAG_TERMINATE | STRFLAG_UPPER);
    push_texts(request, unicode, {"Unix", "Vexil"});
    if (!cli_call(cli, std::move(request)))
        return cli_failure(cli);

    const NTSTATUS status = start_signing(cli, responses.session_key, responses.nt);
    if (status != NT_STATUS_OK)
        return status;
    read_logon_reply(cli, cli_reply(cli));
    if (!responses.session_key.empty())
        cli->user_session_key = std::move(responses.session_key);
    return cli_set_username(cli, logon.user);
}

// ---- nobody

smb_request cli_session_setup_guest_create(const cli_state *cli) {
    smb_request request = nt1_logon_request(cli, 0, 0);
    push_texts(request, cli_ucs2(cli), {"", "", "Unix", "Vexil"});
    return request;
}

evhub_req *cli_session_setup_guest_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli) {
    return cli_smb_send(ctx, ev, cli, cli_session_setup_guest_create(cli));
}

NTSTATUS cli_session_setup_guest_recv(evhub_req *req, size_t member) {
    smb_view reply;
    const NTSTATUS status = cli_smb_recv(req, 0, reply, member);
    if (status != NT_STATUS_OK)
        return status;
    cli_state *cli = cli_smb_connection(req);
    read_logon_reply(cli, reply);
    return cli_set_username(cli, "");
}

static NTSTATUS cli_session_setup_anon(cli_state *cli) {
    return cli_sync_with(cli, cli_session_setup_guest_send,
                         [](evhub_req *req) { return cli_session_setup_guest_recv(req); });
}

// ---- extended security

// One token each way. The status is the server's, and never a success without a token.
static NTSTATUS exchange_tokens(cli_state *cli, std::span<const uint8_t> token, DATA_BLOB &reply) {
    reply.clear();
    smb_request request = logon_request(0xFFFF, 1, 0);
    request.words.u16(uint16_t(token.size())).u32(0);
    request.words.u32(cli_sesssetup_caps(cli) | CAP_EXTENDED_SECURITY);
    request.bytes.raw(token);
    push_texts(request, cli_ucs2(cli), {"Unix", "Vexil"});
    if (!cli_send_smb(cli, std::move(request))) {
        DEBUG(3, "Failed to send NTLMSSP/SPNEGO blob to server!\n");
        return NT_STATUS_UNSUCCESSFUL;
    }
    if (!cli_receive_smb(cli))
        return cli_failure(cli);
    const NTSTATUS status = cli_nt_error(cli);
    if (cli_is_error(cli) && status != NT_STATUS_MORE_PROCESSING_REQUIRED)
        return cli_failure(cli);
    const smb_view view = cli_reply(cli);
    const auto blob = view.bytes.part(0, view.words.u16(6));
    reply.assign(blob.begin(), blob.end());
    read_logon_reply(cli, view, blob.size());
    return reply.empty() ? NT_STATUS_UNSUCCESSFUL : status;
}

static NTSTATUS read_token(std::span<const uint8_t> reply, bool first, NTSTATUS status,
                           DATA_BLOB &token) {
    DATA_BLOB ignored;
    if (first && status == NT_STATUS_MORE_PROCESSING_REQUIRED) {
        if (spnego_parse_challenge(reply, token, ignored))
            return status;
        DEBUG(3, "Failed to parse challenges\n");
    } else {
        if (spnego_parse_auth_response(reply, status, MECH_NTLMSSP, token))
            return status;
        DEBUG(3, "Failed to parse auth response\n");
    }
    return NT_STATUS_INVALID_PARAMETER;
}

static NTSTATUS cli_session_setup_ntlmssp(cli_state *cli, const std::string &user,
                                          const cli_logon &logon) {
    cli_temp_set_signing(cli);
    const auto ntlmssp = ntlmssp_client_start();
    ntlmssp_want_feature(*ntlmssp, NTLMSSP_FEATURE_SESSION_KEY);
    if (cli->use_ccache)
        ntlmssp_want_feature(*ntlmssp, NTLMSSP_FEATURE_CCACHE);
    ntlmssp_set_username(*ntlmssp, user);
    ntlmssp_set_domain(*ntlmssp, logon.workgroup);
    const secret none; // this form always proves one
    ntlmssp_set_password(*ntlmssp, logon.password ? logon.password : &none);

    DATA_BLOB token, reply;
    NTSTATUS status = NT_STATUS_MORE_PROCESSING_REQUIRED;
    for (bool first = true; status == NT_STATUS_MORE_PROCESSING_REQUIRED; first = false) {
        status = ntlmssp_update(*ntlmssp, token, token);
        if (status != NT_STATUS_OK && status != NT_STATUS_MORE_PROCESSING_REQUIRED)
            break;
        status = exchange_tokens(
            cli, first ? gen_negTokenInit(MECH_NTLMSSP, token) : spnego_gen_auth(token), reply);
        if (!reply.empty())
            status = read_token(reply, first, status, token);
    }
    if (status == NT_STATUS_OK && ntlmssp->expected_command != NTLMSSP_CMD_DONE)
        status = NT_STATUS_INVALID_NETWORK_RESPONSE; // it let us in before we had proved anything
    if (status == NT_STATUS_OK)
        status = start_signing(cli, ntlmssp->session_key);
    if (status != NT_STATUS_OK) {
        cli->uid = 0;
        return status;
    }
    if (cli->server_domain.empty())
        cli->server_domain = ntlmssp->server_domain;
    cli->user_session_key = ntlmssp->session_key;
    return status;
}

// What extended security sends of a name.
static std::string up_to_at(const std::string &user) { return user.substr(0, strchr_m(user, '@')); }

static NTSTATUS cli_session_setup_spnego(cli_state *cli, const cli_logon &logon) {
    constexpr size_t guid = 16;
    const std::span<const uint8_t> blob = cli->negotiate_blob;
    DEBUG(3, "Doing spnego session setup (blob length=%lu)\n", (unsigned long)blob.size());
    if (blob.size() <= guid) {
        DEBUG(3, "server didn't supply a full spnego negprot\n");
    } else {
        spnego_mechs mechs;
        std::optional<std::string> principal;
        if (!spnego_parse_negTokenInit(blob.subspan(guid), mechs, principal) || mechs.empty())
            return NT_STATUS_INVALID_PARAMETER;
        for (const std::string &mech : mechs) {
            DEBUG(3, "got OID=%s\n", mech.c_str());
            if (mech == MECH_KERBEROS || mech == MECH_KERBEROS_VENDOR)
                cli->got_kerberos_mech = true;
        }
        DEBUG(3, "got principal=%s\n", principal ? principal->c_str() : "<null>");
    }
    const NTSTATUS status = cli_set_username(cli, logon.user);
    if (status != NT_STATUS_OK)
        return status;
    return cli_session_setup_ntlmssp(cli, up_to_at(logon.user), logon);
}

// ---- which form

void split_domain(std::string &user, std::string &domain) {
    for (const char separator : "\\/" + lp_nsbridge_separator().substr(0, 1)) {
        const size_t at = strchr_m(user, separator);
        if (at == user.npos)
            continue;
        domain = user.substr(0, at);
        user.erase(0, at + 1);
        return;
    }
}

static NTSTATUS log_on(cli_state *cli, const cli_logon &logon) {
    const bool responses = cli->security_mode & NEGOTIATE_SECURITY_CHALLENGE_RESPONSE;
    const bool may_be_plain = lp_client_plaintext_auth() || !has_text(logon.password);
    if (cli->protocol < PROTOCOL_LANMAN1)
        return NT_STATUS_OK;
    if (cli->protocol < PROTOCOL_NT1) {
        if (!lp_client_lanman_auth() && !logon.nt_response && has_text(logon.password))
            return lanman_refused();
        return responses || may_be_plain ? cli_session_setup_lanman2(cli, logon)
                                         : plaintext_refused();
    }
    if (logon.user.empty())
        return cli_session_setup_anon(cli);
    const bool extended = cli->capabilities & CAP_EXTENDED_SECURITY;
    const std::string name = extended ? up_to_at(logon.user) : logon.user;
    DATA_BLOB ignored;
    if (!convert_string_hmem(CHARSET_UNIX, CHARSET_UTF16LE, bytes_of(name), ignored, false))
        return NT_STATUS_INVALID_ACCOUNT_NAME;
    if (!(cli->security_mode & NEGOTIATE_SECURITY_USER_LEVEL)) // the tree connect has the password
        return cli_session_setup_plain(cli, {logon.user, logon.workgroup, nullptr, nullptr});
    if (logon.nt_response && (!responses || extended))
        return NT_STATUS_INVALID_PARAMETER; // there is no challenge that these could answer
    if (!responses)
        return may_be_plain ? cli_session_setup_plain(cli, logon) : plaintext_refused();

    NTSTATUS status;
    if (extended) {
        status = cli_session_setup_spnego(cli, logon);
        if (status != NT_STATUS_OK)
            DEBUG(3, "SPNEGO login failed: %s\n", get_friendly_nt_error_msg(status).c_str());
    } else {
        status = cli_session_setup_ntresp(cli, logon);
        if (status != NT_STATUS_OK)
            DEBUG(3, "cli_session_setup: NT1 session setup failed: %s\n",
                  nt_errstr(status).c_str());
    }
    return status;
}

NTSTATUS cli_session_setup(cli_state *cli, const std::string &user, const secret *password,
                           const std::string &workgroup, const secret *nt_response) {
    cli_logon logon{user, workgroup, password, nt_response};
    split_domain(logon.user, logon.workgroup);
    const NTSTATUS status = log_on(cli, logon);
    if (status != NT_STATUS_OK && status != cli_nt_error(cli))
        cli_set_error(cli, status); // our own refusal
    return status;
}

bool cli_ulogoff(cli_state *cli) {
    smb_request request{.command = SMBulogoffX};
    request.words.u16(0xFF).u16(0);
    if (!cli_call(cli, std::move(request)))
        return false;
    cli->uid = 0xFFFF;
    return true;
}

// ---- trees

// The password as the server wants it, which is none when it knows users.
static NTSTATUS share_password(const cli_state *cli, const secret *password, bool is_response,
                               smb_writer &out) {
    if (cli->security_mode & NEGOTIATE_SECURITY_USER_LEVEL) {
        out.u8(0);
        return NT_STATUS_OK;
    }
    if (!password) {
        DEBUG(1, "Server not using user level security and no password supplied.\n");
        return NT_STATUS_ACCESS_DENIED;
    }
    if (is_response) {
        out.raw(password->bytes());
        return NT_STATUS_OK;
    }
    if (!(cli->security_mode & NEGOTIATE_SECURITY_CHALLENGE_RESPONSE)) {
        if (!lp_client_plaintext_auth() && !password->empty())
            return plaintext_refused();
        if (append_wire_string(out, cli_ucs2(cli), password->text()) != 0 && out.size() <= 256)
            return NT_STATUS_OK;
        DEBUG(1, "clistr_push(pword) failed\n");
        return NT_STATUS_ACCESS_DENIED;
    }
    if (password->empty()) {
        out.u8(0);
        return NT_STATUS_OK;
    }
    if (!lp_client_lanman_auth()) {
        DEBUG(1, "Server requested LANMAN password (share-level security) but 'client lanman auth' "
                 "is disabled\n");
        return NT_STATUS_ACCESS_DENIED;
    }
    if (!has_challenge(cli))
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    std::array<uint8_t, 24> response;
    SMBencrypt(password->text(), challenge_of(cli), response);
    out.raw(response);
    return NT_STATUS_OK;
}

NTSTATUS cli_tcon_andx_create(cli_state *cli, const std::string &share,
                              const std::string &service_type, const secret *password,
                              bool is_response, smb_request &request) {
    constexpr uint16_t TCONX_FLAG_EXTENDED_RESPONSE = 8;
    cli->share = share;
    request = {.command = SMBtconX};
    const NTSTATUS status = share_password(cli, password, is_response, request.bytes);
    request.words.u16(0xFF).u16(0).u16(TCONX_FLAG_EXTENDED_RESPONSE);
    request.words.u16(uint16_t(request.bytes.size()));
    smb_bytes_push_str(request.bytes, cli_ucs2(cli),
                       "\\\\" + strupper_hmem(cli->dest_host) + "\\" + upper_name(share));
    smb_bytes_push_str(request.bytes, false, service_type, STRFLAG_TERMINATE | STRFLAG_UPPER);
    return status;
}

evhub_req *cli_tcon_andx_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                              const std::string &share, const std::string &service_type,
                              const secret *password, bool is_response) {
    smb_request request{};
    const NTSTATUS status =
        cli_tcon_andx_create(cli, share, service_type, password, is_response, request);
    return status == NT_STATUS_OK ? cli_smb_send(ctx, ev, cli, std::move(request))
                                  : cli_smb_refuse(ctx, ev, status);
}

NTSTATUS cli_tcon_andx_recv(evhub_req *req, size_t member) {
    smb_view reply;
    const NTSTATUS status = cli_smb_recv(req, 0, reply, member);
    if (status != NT_STATUS_OK)
        return status;
    cli_state *cli = cli_smb_connection(req);
    auto rest = reply.bytes.bytes;
    cli->device = smb_pull_str(reply, rest, STRFLAG_TERMINATE | STRFLAG_ASCII);
    if (cli->protocol >= PROTOCOL_NT1 && reply.bytes.size() == 3)
        cli->win95_server = true;
    cli->dfs_root = cli->protocol >= PROTOCOL_LANMAN2 && reply.words.u16(4) & 2;
    cli->tid = reply.tid;
    return status;
}

NTSTATUS cli_tcon_andx(cli_state *cli, const std::string &share, const std::string &service_type,
                       const secret *password, bool is_response) {
    return cli_sync_with(
        cli, cli_tcon_andx_send, [](evhub_req *req) { return cli_tcon_andx_recv(req); }, share,
        service_type, password, is_response);
}

NTSTATUS cli_raw_tcon(cli_state *cli, const std::string &share, const secret &password,
                      const std::string &service_type, uint16_t &max_xmit, uint16_t &tid) {
    if (!lp_client_plaintext_auth() && !password.empty())
        return plaintext_refused();
    smb_request request{.command = SMBtcon};
    for (std::string_view text :
         {std::string_view(share), password.text(), std::string_view(service_type)}) {
        request.bytes.u8(4);
        append_wire_string(request.bytes, cli_ucs2(cli), text);
    }
    if (!cli_send_smb(cli, std::move(request)) || !cli_receive_smb(cli))
        return NT_STATUS_UNEXPECTED_NETWORK_ERROR;
    if (cli_is_error(cli) || (cli_reply(cli).word_count < 2 && !cli_bad_reply(cli)))
        return cli_nt_error(cli);
    max_xmit = cli_reply(cli).words.u16(0);
    tid = cli_reply(cli).words.u16(2);
    return NT_STATUS_OK;
}

bool cli_tdis(cli_state *cli) {
    if (!cli_call(cli, {.command = SMBtdis}))
        return false;
    cli->tid = 0xFFFF;
    return true;
}
