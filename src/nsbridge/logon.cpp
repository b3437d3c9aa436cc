#include "nsbridge/nsbridged.h"
#include "nsbridge/texts.h"
#include "text/util_str.h"

#include <unistd.h>

// ---- where the fields begin

namespace plain_logon {
enum : size_t { USER = 280, PASSWORD = 536, MEMBERSHIP = 792, CACHE_TYPE = 1816, UID = 2072 };
constexpr size_t MEMBERSHIP_SIZE = 1024;
} // namespace plain_logon

namespace response_logon {
enum : size_t {
    CHALLENGE = 280,
    PARAMETER_CONTROL = 288,
    USER = 292,
    DOMAIN = 548,
    LM = 804,
    LM_LENGTH = 1060,
    NT = 1064,
    NT_LENGTH = 1320,
    WORKSTATION = 1324,
};
constexpr size_t RESPONSE_SIZE = 256;
} // namespace response_logon

namespace logoff {
enum : size_t { USER = 280, CREDENTIAL_CACHE = 536, UID = 792 };
}

namespace password_change {
enum : size_t { USER = 280, OLD_PASSWORD = 536, NEW_PASSWORD = 792, DOMAIN = 536 };
}

namespace credential_cache {
enum : size_t {
    UID = 280,
    USER = 284,
    PASSWORD = 540,
    INITIAL_LENGTH = 540,
    CHALLENGE_LENGTH = 544
};
enum : size_t { SESSION_KEY = 8, AUTH_BLOB_LENGTH = 24 }; // of the answer
} // namespace credential_cache

namespace answered { // by the daemon, about a user or a trust account
enum : size_t {
    NT_STATUS = 8,
    NT_STRING = 12,
    DISPLAY_STRING = 268,
    PAM_ERROR = 524,
    USER_SESSION_KEY = 528,
    LM_SESSION_KEY = 544,
    CREDENTIAL_CACHE = 552,
    REJECT_REASON = 808,
    POLICY_MIN_LENGTH = 816,
    POLICY_HISTORY = 820,
    POLICY_PROPERTIES = 824,
    POLICY_EXPIRE = 832,
    POLICY_MIN_AGE = 840,
    TIMES = 848,
    LOGON_COUNT = 896,
    BAD_PASSWORD_COUNT = 900,
    USER_RID = 904,
    GROUP_RID = 908,
    GROUPS = 912,
    USER_FLAGS = 916,
    ACCOUNT_FLAGS = 920,
    OTHER_SIDS = 924,
    DOMAIN_SID = 928,
    USER_NAME = 1184,
    FULL_NAME = 1440,
    LOGON_SCRIPT = 1696,
    PROFILE_PATH = 1952,
    HOME_DIRECTORY = 2208,
    HOME_DRIVE = 2464,
    LOGON_SERVER = 2720,
    LOGON_DOMAIN = 2976,
    UNIX_NAME = 3232,
};
}

constexpr uint32_t LOGON_FLAGS = 0x0E, LONG_NT_RESPONSE = 0x10000;

// ---- what the calls share

template <class... T> static void clear(T *...results) {
    ((results ? void(*results = T()) : void()), ...);
}

static nsbcErr put_user(nsbr_request_record &request, size_t offset,
                        const std::optional<std::string> &domain, const std::string &account) {
    if (!domain) {
        request.put_text(offset, account);
        return NSBC_ERR_SUCCESS;
    }
    nsbr_response_record info;
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_INFO, {}, &info))
        return error;
    request.put_text(offset, *domain + info.get<char>(NSBR_ANSWER) + account);
    return NSBC_ERR_SUCCESS;
}

static uint32_t number_of(const secret &blob) {
    uint32_t number = 0;
    memcpy(&number, blob.c_str(), std::min(blob.size(), sizeof number));
    return number;
}

static nsbcAuthErrorInfo nsbc_make_auth_error_info(const nsbr_response_record &answer) {
    using namespace answered;
    return {NTSTATUS(answer.get(NT_STATUS)), answer.text(NT_STRING), answer.get<int32_t>(PAM_ERROR),
            answer.text(DISPLAY_STRING)};
}

static nsbcUserPasswordPolicyInfo
nsbc_make_password_policy_info(const nsbr_response_record &answer) {
    using namespace answered;
    return {answer.get(POLICY_MIN_LENGTH), answer.get(POLICY_HISTORY),
            answer.get(POLICY_PROPERTIES), answer.get<int64_t>(POLICY_EXPIRE),
            answer.get<int64_t>(POLICY_MIN_AGE)};
}

static nsbcErr add_sid(std::vector<nsbcSidWithAttr> &sids, const nsbcDomainSid &domain,
                       uint32_t rid, uint32_t attributes) {
    const auto sid = dom_sid_add_rid(domain, rid);
    if (!sid)
        return NSBC_ERR_INVALID_SID;
    sids.push_back({*sid, attributes});
    return NSBC_ERR_SUCCESS;
}

static bool take_hex(std::string_view &rest, uint32_t &value) {
    return take(rest, "0x") && take_number(rest, value, 16);
}

static nsbcErr nsbc_make_auth_user_info(const nsbr_response_record &answer,
                                        nsbcAuthUserInfo &result) {
    using namespace answered;
    nsbcAuthUserInfo info;
    info.user_flags = answer.get(USER_FLAGS);
    info.account_name = answer.text(USER_NAME);
    info.full_name = answer.text(FULL_NAME);
    info.domain_name = answer.text(LOGON_DOMAIN);
    info.account_flags = answer.get(ACCOUNT_FLAGS);
    info.user_session_key = secret(answer.bytes(USER_SESSION_KEY, 16));
    info.lm_session_key = secret(answer.bytes(LM_SESSION_KEY, 8));
    info.logon_count = uint16_t(answer.get(LOGON_COUNT));
    info.bad_password_count = uint16_t(answer.get(BAD_PASSWORD_COUNT));
    size_t time = TIMES;
    for (uint64_t *next :
         {&info.logon_time, &info.logoff_time, &info.kickoff_time, &info.password_last_set,
          &info.password_may_change, &info.password_must_change}) {
        *next = answer.get<uint64_t>(time);
        time += sizeof *next;
    }
    info.logon_server = answer.text(LOGON_SERVER);
    info.logon_script = answer.text(LOGON_SCRIPT);
    info.profile_path = answer.text(PROFILE_PATH);
    info.home_directory = answer.text(HOME_DIRECTORY);
    info.home_drive = answer.text(HOME_DRIVE);

    nsbcDomainSid domain;
    if (nsbcErr error = nsbcStringToSid(answer.text(DOMAIN_SID), domain))
        return error;
    for (size_t rid : {USER_RID, GROUP_RID})
        if (nsbcErr error = add_sid(info.sids, domain, answer.get(rid), 0))
            return error;

    if (answer.extra.empty())
        return NSBC_ERR_INVALID_RESPONSE;
    std::string_view rest = nsbr_text(answer.extra.bytes()), line, name;
    uint32_t rid, attributes;
    for (uint32_t i = answer.get(GROUPS); i > 0; i--) {
        if (!take_until(rest, '\n', line) || !take_hex(line, rid) || !take(line, ":") ||
            !take_hex(line, attributes) || !line.empty())
            return NSBC_ERR_INVALID_RESPONSE;
        if (nsbcErr error = add_sid(info.sids, domain, rid, attributes))
            return error;
    }
    for (uint32_t i = answer.get(OTHER_SIDS); i > 0; i--) {
        if (!take_until(rest, '\n', line) || !take_until(line, ':', name) ||
            !take_hex(line, attributes) || !line.empty())
            return NSBC_ERR_INVALID_RESPONSE;
        nsbcDomainSid sid;
        if (nsbcErr error = nsbcStringToSid(name, sid))
            return error;
        info.sids.push_back({sid, attributes});
    }
    result = std::move(info);
    return NSBC_ERR_SUCCESS;
}

// The daemon's refusal comes first, the exchange's own failure second.
static nsbcErr judge(nsbcErr exchange, const nsbr_response_record &answer,
                     nsbcAuthErrorInfo *error) {
    if (answer.get(answered::NT_STATUS) == 0)
        return exchange;
    if (error)
        *error = nsbc_make_auth_error_info(answer);
    return NSBC_ERR_AUTH_ERROR;
}

// ---- logon and logoff

nsbcErr nsbcAuthenticateUser(const std::string &user, const secret &password) {
    nsbcAuthParams params;
    params.account_name = user;
    params.password = password;
    return nsbcAuthenticateUserEx(params);
}

static nsbcErr plain_request(const nsbcAuthParams &params, nsbr_request_record &request) {
    using namespace plain_logon;
    if (!request.put_whole(PASSWORD, params.password.text()))
        return NSBC_ERR_INVALID_PARAM;
    std::optional<std::string> domain;
    if (!params.domain_name.empty())
        domain = params.domain_name;
    return put_user(request, USER, domain, params.account_name);
}

static void response_request(const nsbcAuthParams &params, nsbr_request_record &request) {
    using namespace response_logon;
    request.put(CHALLENGE, params.challenge);
    request.put(PARAMETER_CONTROL, params.parameter_control);
    request.put_text(USER, params.account_name);
    request.put_text(DOMAIN, params.domain_name);
    request.put_text(WORKSTATION, params.workstation_name);

    const auto lm = params.lm_response.bytes();
    const size_t lm_length = std::min(lm.size(), RESPONSE_SIZE);
    request.put(LM, lm.first(lm_length));
    request.put(LM_LENGTH, uint32_t(lm_length));

    const secret &nt = params.nt_response;
    request.put(NT_LENGTH, uint32_t(nt.size()));
    if (nt.size() <= RESPONSE_SIZE) {
        request.put(NT, nt.bytes());
    } else {
        request.extra = nt;
        request.put(NSBR_FLAGS, request.get(NSBR_FLAGS) | LONG_NT_RESPONSE);
    }
}

nsbcErr nsbcAuthenticateUserEx(const nsbcAuthParams &params, nsbcAuthUserInfo *info,
                               nsbcAuthErrorInfo *error) {
    clear(error);
    if (params.account_name.empty())
        return NSBC_ERR_INVALID_PARAM;
    nsbr_request_record request;
    request.put(NSBR_FLAGS, LOGON_FLAGS | params.flags);
    nsbr_response_record answer;
    nsbcErr result;
    switch (params.level) {
    case 1:
        if ((result = plain_request(params, request)))
            return result;
        result = nsbcRequestResponse(NSBR_CMD_AUTH_PLAIN, request, &answer);
        break;
    case 2: // hashes, which no request carries
        return NSBC_ERR_NOT_IMPLEMENTED;
    case 3:
        response_request(params, request);
        result = nsbcRequestResponsePriv(NSBR_CMD_AUTH_RESPONSE, request, &answer);
        break;
    default:
        return NSBC_ERR_INVALID_PARAM;
    }
    result = judge(result, answer, error);
    return result || !info ? result : nsbc_make_auth_user_info(answer, *info);
}

nsbcErr nsbcLogonUser(const nsbcLogonParams &params, nsbcLogonUserInfo *info,
                      nsbcAuthErrorInfo *error, nsbcUserPasswordPolicyInfo *policy) {
    using namespace plain_logon;
    clear(info, error, policy);
    nsbr_request_record request;
    if (params.user_name.empty() || !request.put_whole(PASSWORD, params.password.text()))
        return NSBC_ERR_INVALID_PARAM;
    request.put_text(USER, params.user_name);
    uint32_t flags = LOGON_FLAGS;
    for (const nsbcNamedBlob &blob : params.blobs) {
        if (blob.data.empty())
            continue;
        const std::string_view text = nsbr_text(blob.data.bytes());
        if (strequal(blob.name, "krb5_cc_type"))
            request.put_text(CACHE_TYPE, text);
        else if (strequal(blob.name, "user_uid"))
            request.put(UID, number_of(blob.data));
        else if (strequal(blob.name, "flags"))
            flags |= number_of(blob.data);
        else if (strequal(blob.name, "membership_of") && !text.empty() &&
                 !request.put_whole(MEMBERSHIP, text, MEMBERSHIP_SIZE))
            return NSBC_ERR_INVALID_PARAM;
    }
    request.put(NSBR_FLAGS, flags);

    nsbr_response_record answer;
    const nsbcErr exchange = nsbcRequestResponse(NSBR_CMD_AUTH_PLAIN, request, &answer);
    if (nsbcErr refused = judge(exchange, answer, error))
        return refused;
    if (info) {
        nsbcLogonUserInfo found;
        if (nsbcErr malformed = nsbc_make_auth_user_info(answer, found.info))
            return malformed;
        for (auto [name, field] : {std::pair("krb5ccname", answered::CREDENTIAL_CACHE),
                                   std::pair("unix_username", answered::UNIX_NAME)})
            if (std::string text = answer.text(field); !text.empty())
                nsbcAddNamedBlob(found.blobs, name, 0,
                                 bytes_of({text.c_str(), text.size() + 1})); // with its zero
        *info = std::move(found);
    }
    if (policy)
        *policy = nsbc_make_password_policy_info(answer);
    return NSBC_ERR_SUCCESS;
}

nsbcErr nsbcLogoffUser(const std::string &user, uid_t uid, const std::string &credential_cache) {
    nsbr_request_record request;
    request.put_text(logoff::USER, user);
    request.put(logoff::UID, uid);
    request.put_text(logoff::CREDENTIAL_CACHE, credential_cache);
    return nsbcRequestResponse(NSBR_CMD_LOGOFF, request);
}

nsbcErr nsbcLogoffUserEx(const nsbcLogoffParams &params, nsbcAuthErrorInfo *error) {
    clear(error);
    if (params.user_name.empty())
        return NSBC_ERR_INVALID_PARAM;
    nsbr_request_record request;
    request.put_text(logoff::USER, params.user_name);
    for (const nsbcNamedBlob &blob : params.blobs) {
        if (blob.data.empty())
            continue;
        if (strequal(blob.name, "ccfilename"))
            request.put_text(logoff::CREDENTIAL_CACHE, nsbr_text(blob.data.bytes()));
        else if (strequal(blob.name, "user_uid"))
            request.put(logoff::UID, number_of(blob.data));
        else if (strequal(blob.name, "flags"))
            request.put(NSBR_FLAGS, number_of(blob.data));
    }
    nsbr_response_record answer;
    const nsbcErr exchange = nsbcRequestResponse(NSBR_CMD_LOGOFF, request, &answer);
    return judge(exchange, answer, error);
}

// ---- password changes

nsbcErr nsbcChangeUserPassword(const std::string &user, const secret &old_password,
                               const secret &new_password) {
    nsbcPasswordChangeParams params;
    params.account_name = user;
    params.old_password = old_password;
    params.new_password = new_password;
    return nsbcChangeUserPasswordEx(params);
}

// False when a password or a buffer does not fit: a part of it would become the new one.
static bool put_passwords(const nsbcPasswordChangeParams &params, nsbr_request_record &request) {
    using namespace password_change;
    if (params.level == 1)
        return request.put_whole(OLD_PASSWORD, params.old_password.text()) &&
               request.put_whole(NEW_PASSWORD, params.new_password.text());
    const struct {
        const secret &data;
        size_t offset, size; // of the field; the data's length stands behind it
    } fields[] = {{params.new_nt_buffer, 792, 516},
                  {params.old_nt_hash, 1310, 16},
                  {params.new_lm_buffer, 1328, 516},
                  {params.old_lm_hash, 1846, 16}};
    for (const auto &field : fields) {
        if (field.data.size() > field.size)
            return false;
        request.put(field.offset, field.data.bytes());
        request.put(field.offset + field.size, uint16_t(field.data.size()));
    }
    request.put_text(DOMAIN, *params.domain_name);
    return true;
}

nsbcErr nsbcChangeUserPasswordEx(const nsbcPasswordChangeParams &params, nsbcAuthErrorInfo *error,
                                 uint32_t *reject_reason, nsbcUserPasswordPolicyInfo *policy) {
    if (params.account_name.empty())
        return NSBC_ERR_INVALID_PARAM;
    clear(error, policy);
    if (reject_reason)
        *reject_reason = UINT32_MAX;
    nsbr_request_record request;
    request.put_text(password_change::USER, params.account_name);
    if ((params.level != 1 && params.level != 2) || (params.level == 2 && !params.domain_name) ||
        !put_passwords(params, request))
        return NSBC_ERR_INVALID_PARAM;

    nsbr_response_record answer;
    const nsbcErr exchange = nsbcRequestResponse(
        params.level == 1 ? NSBR_CMD_CHANGE_PASSWORD : NSBR_CMD_CHANGE_PASSWORD_RESPONSE, request,
        &answer);
    const bool refused = answer.get(answered::NT_STATUS) != 0;
    if (exchange == NSBC_ERR_SUCCESS && !refused)
        return NSBC_ERR_SUCCESS;
    if (error && refused)
        *error = nsbc_make_auth_error_info(answer);
    if (policy)
        *policy = nsbc_make_password_policy_info(answer);
    if (reject_reason)
        *reject_reason = answer.get(answered::REJECT_REASON);
    return NSBC_ERR_PWD_CHANGE_FAILED;
}

// ---- trust accounts

static nsbcErr ask_about_trust(nsbr_command command, const std::string &domain,
                               nsbcAuthErrorInfo *error) {
    clear(error);
    nsbr_request_record request;
    request.put_text(NSBR_DOMAIN, domain);
    nsbr_response_record answer;
    const nsbcErr exchange = command == NSBR_CMD_PING_DC
                                 ? nsbcRequestResponse(command, request, &answer)
                                 : nsbcRequestResponsePriv(command, request, &answer);
    return judge(exchange, answer, error);
}

nsbcErr nsbcCheckTrustCredentials(const std::string &domain, nsbcAuthErrorInfo *error) {
    return ask_about_trust(NSBR_CMD_CHECK_TRUST, domain, error);
}
nsbcErr nsbcChangeTrustCredentials(const std::string &domain, nsbcAuthErrorInfo *error) {
    return ask_about_trust(NSBR_CMD_CHANGE_TRUST, domain, error);
}
nsbcErr nsbcPingDc(const std::string &domain, nsbcAuthErrorInfo *error) {
    return domain.empty() ? ask_about_trust(NSBR_CMD_PING_DC, domain, error)
                          : NSBC_ERR_NOT_IMPLEMENTED;
}

// ---- passwords that the daemon remembers

nsbcErr nsbcCredentialCache(const nsbcCredentialCacheParams &params,
                            nsbcCredentialCacheInfo &info) {
    using namespace credential_cache;
    info = {};
    if (params.account_name.empty() || params.level != 1)
        return NSBC_ERR_INVALID_PARAM;
    nsbr_request_record request;
    if (nsbcErr error = put_user(request, USER, params.domain_name, params.account_name))
        return error;
    request.put(UID, getuid());
    for (const nsbcNamedBlob &blob : params.blobs) { // only the first of either goes out
        const bool initial = strequal(blob.name, "initial_blob");
        if (!initial && !strequal(blob.name, "challenge_blob"))
            continue;
        request.put(initial ? INITIAL_LENGTH : CHALLENGE_LENGTH, uint32_t(blob.data.size()));
        request.extra = blob.data;
        break;
    }

    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_CCACHE_NTLM_AUTH, request, &answer))
        return error;
    const size_t length = answer.get(AUTH_BLOB_LENGTH);
    if (length == 0 || length > answer.extra.size())
        return NSBC_ERR_INVALID_RESPONSE;
    nsbcAddNamedBlob(info.blobs, "auth_blob", 0, answer.extra.bytes().first(length));
    nsbcAddNamedBlob(info.blobs, "session_key", 0, answer.bytes(SESSION_KEY, 16));
    return NSBC_ERR_SUCCESS;
}

nsbcErr nsbcCredentialSave(const std::string &user, const secret &password) {
    using namespace credential_cache;
    nsbr_request_record request;
    if (!request.put_whole(PASSWORD, password.text()))
        return NSBC_ERR_INVALID_PARAM;
    request.put(UID, getuid());
    request.put_text(USER, user);
    return nsbcRequestResponse(NSBR_CMD_CCACHE_SAVE, request);
}
