#include "auth/response_check.h"

#include "base/debug.h"
#include "base/format.h"
#include "crypto/hash.h"
#include "crypto/hash16.h"
#include "crypto/password_hash.h"
#include "crypto/responses.h"
#include "text/charcnv.h"

static secret first_of(const secret &key, size_t most) {
    return secret(key.bytes().first(std::min(key.size(), most)));
}

static NTSTATUS refused(const std::string &username) {
    return username.find('@') == std::string::npos ? NT_STATUS_WRONG_PASSWORD : NT_STATUS_NOT_FOUND;
}

// ---- single responses. A key is only made where one is wanted.

static bool can_check(const char *check, std::span<const uint8_t> response, bool right_length,
                      const secret &stored_hash, std::span<const uint8_t> challenge) {
    if (stored_hash.empty()) {
        DEBUG(10, "No password set - DISALLOWING access\n");
        return false;
    }
    if (challenge.size() != 8) {
        DEBUG(0, "%s: incorrect challenge size (%lu)\n", check, (unsigned long)challenge.size());
        return false;
    }
    if (!right_length) {
        DEBUG(0, "%s: incorrect password length (%lu)\n", check, (unsigned long)response.size());
        return false;
    }
    return true;
}

static bool smb_pwd_check_ntlmv1(std::span<const uint8_t> response, const secret &stored_hash,
                                 std::span<const uint8_t> challenge, secret *session_key) {
    if (!can_check(__func__, response, response.size() == 24, stored_hash, challenge))
        return false;
    const auto hash = stored_hash.bytes().first<16>();
    std::array<uint8_t, 24> expected;
    SMBOWFencrypt(hash, challenge.first<8>(), expected);
    if (!equal_in_constant_time(response, expected))
        return false;
    if (session_key) {
        hash16 key;
        SMBsesskeygen_ntv1(hash, key.out());
        *session_key = std::move(key);
    }
    return true;
}

// The key that belongs to the client's part of an NTLMv2 response, and whether the response proves
// it.
static bool ntlmv2_key(std::span<const uint8_t> response, const secret &stored_nt,
                       std::span<const uint8_t> challenge, const std::string &user,
                       const std::string &domain, secret &session_key, bool &proven) {
    hash16 kr, proof, key;
    if (!ntv2_owf_gen(stored_nt.bytes().first<16>(), user, domain, false, kr.out()))
        return false;
    SMBOWFencrypt_ntv2(kr.out(), challenge, response.subspan(16), proof.out());
    SMBsesskeygen_ntv2(kr.out(), proof.out(), key.out());
    session_key = std::move(key);
    proven = equal_in_constant_time(response.first(16), proof.bytes());
    return true;
}

static bool smb_pwd_check_ntlmv2(std::span<const uint8_t> response, const secret &stored_nt,
                                 std::span<const uint8_t> challenge, const std::string &user,
                                 const std::string &domain, secret &session_key) {
    secret key;
    bool proven;
    if (!can_check(__func__, response, response.size() >= 24, stored_nt, challenge) ||
        !ntlmv2_key(response, stored_nt, challenge, user, domain, key, proven) || !proven)
        return false;
    session_key = std::move(key);
    return true;
}

static bool smb_sess_key_ntlmv2(std::span<const uint8_t> response, const secret &stored_nt,
                                std::span<const uint8_t> challenge, const std::string &user,
                                const std::string &domain, secret &session_key) {
    bool proven;
    return can_check(__func__, response, response.size() >= 24, stored_nt, challenge) &&
           ntlmv2_key(response, stored_nt, challenge, user, domain, session_key, proven);
}

// ---- accounts

static void keys_of_lanman(const secret &stored_lanman, secret &user_sess_key,
                           secret &lm_sess_key) {
    lm_sess_key = user_sess_key = first_of(stored_lanman, 8);
    user_sess_key.resize(16);
}

// The responses are the password itself, in UTF-16LE and in the DOS charset.
static NTSTATUS plaintext_password_check(bool lanman_auth, std::span<const uint8_t> lm_response,
                                         std::span<const uint8_t> nt_response,
                                         const std::string &username, const secret &stored_lanman,
                                         const secret &stored_nt) {
    DEBUG(4, "ntlm_password_check: checking plaintext passwords for user %s\n", username.c_str());
    secret client_nt, client_lanman;
    hash16 hash;
    if (!nt_response.empty()) {
        mdfour(hash.out(), nt_response);
        client_nt = hash;
    }
    if (!lm_response.empty()) {
        const auto password = convert_secret(CHARSET_DOS, CHARSET_UNIX, lm_response, false);
        if (password && E_deshash(password->c_str(), hash.out()))
            client_lanman = hash;
    }
    return hash_password_check(lanman_auth, client_lanman, client_nt, username, stored_lanman,
                               stored_nt);
}

namespace {

// One logon: what is allowed, what came, what is stored, and the keys that the right response
// gives.
struct response_check {
    const bool lanman_auth, ntlm_auth;
    const std::span<const uint8_t> challenge, lm_response, nt_response;
    const std::string &username, &client_username, &client_domain;
    const secret &stored_lanman, &stored_nt;
    secret &user_sess_key, &lm_sess_key;
    const char *const name = username.c_str(); // for the log
    const std::string upper_case_domain = strupper_hmem(client_domain), no_domain = {};

    std::optional<NTSTATUS> by_nt_response(); // none: the other response decides
    NTSTATUS by_lm_response();

  private:
    const std::string *check_ntlmv2(std::span<const uint8_t> response, const char *as_given,
                                    const char *upper_case, const char *without);
    bool check_lanman();
};

} // namespace

// The client may have hashed its domain as it is, in upper case or not at all. Gives the one that
// fits; null: none.
const std::string *response_check::check_ntlmv2(std::span<const uint8_t> response,
                                                const char *as_given, const char *upper_case,
                                                const char *without) {
    const std::pair<const char *, const std::string *> forms[] = {
        {as_given, &client_domain}, {upper_case, &upper_case_domain}, {without, &no_domain}};
    for (const auto &[text, domain] : forms) {
        DEBUG(4, "ntlm_password_check: Checking %s\n",
              format_string(text, domain->c_str()).c_str());
        if (smb_pwd_check_ntlmv2(response, stored_nt, challenge, client_username, *domain,
                                 user_sess_key)) {
            lm_sess_key = first_of(user_sess_key, 8);
            return domain;
        }
    }
    return nullptr;
}

std::optional<NTSTATUS> response_check::by_nt_response() {
    if (!nt_response.empty() && nt_response.size() < 24)
        DEBUG(2, "ntlm_password_check: invalid NT password length (%lu) for user %s\n",
              (unsigned long)nt_response.size(), name);
    if (nt_response.size() < 24 || stored_nt.empty())
        return {};
    if (nt_response.size() > 24) {
        if (check_ntlmv2(nt_response, "NTLMv2 password with domain [%s]",
                         "NTLMv2 password with uppercased version of domain [%s]",
                         "NTLMv2 password without a domain"))
            return NT_STATUS_OK;
        DEBUG(3, "ntlm_password_check: NTLMv2 password check failed\n");
        return {};
    }
    if (!ntlm_auth) {
        DEBUG(2, "ntlm_password_check: NTLMv1 passwords NOT PERMITTED for user %s\n", name);
        return {};
    }
    DEBUG(4, "ntlm_password_check: Checking NT MD4 password\n");
    if (!smb_pwd_check_ntlmv1(nt_response, stored_nt, challenge, &user_sess_key)) {
        DEBUG(3, "ntlm_password_check: NT MD4 password check failed for user %s\n", name);
        return NT_STATUS_WRONG_PASSWORD;
    }
    if (lanman_auth)
        lm_sess_key = first_of(stored_lanman, 8);
    return NT_STATUS_OK;
}

bool response_check::check_lanman() {
    if (!lanman_auth) {
        DEBUG(3, "ntlm_password_check: Lanman passwords NOT PERMITTED for user %s\n", name);
    } else if (stored_lanman.empty()) {
        DEBUG(3,
              "ntlm_password_check: NO LanMan password set for user %s (and no NT password "
              "supplied)\n",
              name);
    } else if (username.find('@') != std::string::npos) {
        DEBUG(3,
              "ntlm_password_check: NO LanMan password allowed for username@realm logins (user: "
              "%s)\n",
              name);
    } else {
        DEBUG(4, "ntlm_password_check: Checking LM password\n");
        return smb_pwd_check_ntlmv1(lm_response, stored_lanman, challenge, nullptr);
    }
    return false;
}

// It may hold one of three things.
NTSTATUS response_check::by_lm_response() {
    if (lm_response.empty()) {
        DEBUG(3, "ntlm_password_check: NEITHER LanMan nor NT password supplied for user %s\n",
              name);
        return NT_STATUS_WRONG_PASSWORD;
    }
    if (lm_response.size() < 24) {
        DEBUG(2, "ntlm_password_check: invalid LanMan password length (%lu) for user %s\n",
              (unsigned long)lm_response.size(), name);
        return NT_STATUS_WRONG_PASSWORD;
    }
    if (check_lanman()) {
        keys_of_lanman(stored_lanman, user_sess_key, lm_sess_key);
        return NT_STATUS_OK;
    }
    if (stored_nt.empty()) {
        DEBUG(4, "ntlm_password_check: LM password check failed for user, no NT password %s\n",
              name);
        return NT_STATUS_WRONG_PASSWORD;
    }

    if (const std::string *domain =
            check_ntlmv2(lm_response, "LMv2 password with domain %s",
                         "LMv2 password with upper-cased version of domain %s",
                         "LMv2 password without a domain")) {
        if (nt_response.size() > 24 && // the client's key comes from this one, right or wrong
            smb_sess_key_ntlmv2(nt_response, stored_nt, challenge, client_username, *domain,
                                user_sess_key))
            lm_sess_key = first_of(user_sess_key, 8);
        return NT_STATUS_OK;
    }

    DEBUG(4, "ntlm_password_check: Checking NT MD4 password in LM field\n");
    if (!ntlm_auth) {
        DEBUG(3,
              "ntlm_password_check: LM password and LMv2 failed for user %s, and NT MD4 password "
              "in LM field not permitted\n",
              name);
        return refused(username);
    }
    if (!smb_pwd_check_ntlmv1(lm_response, stored_nt, challenge, nullptr)) {
        DEBUG(3,
              "ntlm_password_check: LM password, NT MD4 password in LM field and LMv2 failed for "
              "user %s\n",
              name);
        return refused(username);
    }
    if (lanman_auth && !stored_lanman.empty())
        keys_of_lanman(stored_lanman, user_sess_key, lm_sess_key);
    return NT_STATUS_OK;
}

NTSTATUS ntlm_password_check(bool lanman_auth, bool ntlm_auth, uint32_t logon_parameters,
                             std::span<const uint8_t> challenge,
                             std::span<const uint8_t> lm_response,
                             std::span<const uint8_t> nt_response, const std::string &username,
                             const std::string &client_username, const std::string &client_domain,
                             const secret &stored_lanman, const secret &stored_nt,
                             secret &user_sess_key, secret &lm_sess_key) {
    if (stored_nt.empty())
        DEBUG(3, "ntlm_password_check: NO NT password stored for user %s.\n", username.c_str());
    user_sess_key = lm_sess_key = secret();
    if (logon_parameters & MSV1_0_CLEARTEXT_PASSWORD_ALLOWED && challenge.size() == 8 &&
        all_zero(challenge))
        return plaintext_password_check(lanman_auth, lm_response, nt_response, username,
                                        stored_lanman, stored_nt);
    response_check check{lanman_auth,   ntlm_auth, challenge,       lm_response,
                         nt_response,   username,  client_username, client_domain,
                         stored_lanman, stored_nt, user_sess_key,   lm_sess_key};
    const auto decided = check.by_nt_response();
    return decided ? *decided : check.by_lm_response();
}

NTSTATUS hash_password_check(bool lanman_auth, const secret &client_lanman, const secret &client_nt,
                             const std::string &username, const secret &stored_lanman,
                             const secret &stored_nt) {
    const char *name = username.c_str();
    if (stored_nt.empty())
        DEBUG(3, "ntlm_password_check: NO NT password stored for user %s.\n", name);

    if (!client_nt.empty() && !stored_nt.empty()) {
        if (client_nt == stored_nt)
            return NT_STATUS_OK;
        DEBUG(3, "ntlm_password_check: Interactive logon: NT password check failed for user %s\n",
              name);
        return NT_STATUS_WRONG_PASSWORD;
    }
    if (!client_lanman.empty() && !stored_lanman.empty()) {
        if (!lanman_auth) {
            DEBUG(3,
                  "ntlm_password_check: Interactive logon: only LANMAN password supplied for user "
                  "%s, and LM passwords are disabled!\n",
                  name);
            return NT_STATUS_WRONG_PASSWORD;
        }
        if (username.find('@') != std::string::npos)
            return NT_STATUS_NOT_FOUND;
        if (client_lanman == stored_lanman)
            return NT_STATUS_OK;
        DEBUG(3,
              "ntlm_password_check: Interactive logon: LANMAN password check failed for user %s\n",
              name);
        return NT_STATUS_WRONG_PASSWORD;
    }
    return refused(username);
}
