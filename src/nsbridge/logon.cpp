/*
 * Carries logons, logoffs, password changes, trust account calls and remembered passwords to the
 * daemon. A call fills a request record at the offsets from layout.h, sends it over the ordinary
 * or the privileged socket and unpacks the answer into the caller's structures. Where logon,
 * logoff and trust calls report a refusal, judge decides between the status in the answer and the
 * result of the exchange; password changes combine the two themselves. Passwords sent as text are
 * placed with put_whole, and its failure ends the call before anything is sent.
 */
#include "nsbridge/nsbridged.h"
#include "nsbridge/texts.h"
#include "text/util_str.h"

#include <unistd.h>

// LOGON_FLAGS go out with every logon; a caller's flags can add bits but not remove these.
// LONG_NT_RESPONSE marks an NT response that stands in the extra data instead of its field.
constexpr uint32_t LOGON_FLAGS = 0x0E, LONG_NT_RESPONSE = 0x10000;

// ---- what the calls share

template <class... T> static void clear(T *...results) {
    ((results ? void(*results = T()) : void()), ...);
}

// Writes the account alone, or the domain, the separator and the account. The daemon decides on
// the separator, so a domain costs an exchange of its own first. With a backslash, DOM and jo
// become DOM\jo. A domain that is set but empty still puts the separator in front of the account.
static nsbcErr put_user(nsbr_request_record &request, size_t offset,
                        const std::optional<std::string> &domain, const std::string &account) {
    if (!domain) {
        request.put_text(offset, account);
        return NSBC_ERR_SUCCESS;
    }
    nsbr_response_record info;
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_INFO, {}, &info))
        return error;
    const char separator = info.get<char>(nsbr_info::SEPARATOR);
    if (!separator) // it would end the text, and the domain would be the user
        return NSBC_ERR_INVALID_RESPONSE;
    request.put_text(offset, *domain + separator + account);
    return NSBC_ERR_SUCCESS;
}

// Copies at most 4 bytes into a zeroed number: a shorter blob is filled up with zeros, and of a
// longer one the rest is ignored. On a little-endian machine the bytes 01 02 give 0x201.
static uint32_t number_of(const secret &blob) {
    uint32_t number = 0;
    memcpy(&number, blob.c_str(), std::min(blob.size(), sizeof number));
    return number;
}

static nsbcAuthErrorInfo nsbc_make_auth_error_info(const nsbr_response_record &answer) {
    using namespace nsbr_authentication;
    // The values are matched by position, so their order must follow nsbcAuthErrorInfo and not the
    // record, where the display text stands before the PAM error.
    return {NTSTATUS(answer.get(NT_STATUS)), answer.text(NT_STRING), answer.get<int32_t>(PAM_ERROR),
            answer.text(DISPLAY_STRING)};
}

static nsbcUserPasswordPolicyInfo
nsbc_make_password_policy_info(const nsbr_response_record &answer) {
    using namespace nsbr_authentication;
    // The last two fields have 8 bytes and need the explicit type, or half of each would be lost.
    return {answer.get(POLICY_MIN_LENGTH), answer.get(POLICY_HISTORY),
            answer.get(POLICY_PROPERTIES), answer.get<int64_t>(POLICY_EXPIRE),
            answer.get<int64_t>(POLICY_MIN_AGE)};
}

// Appends the domain's SID extended by the RID. This fails when the domain SID already has 15
// sub-authorities and leaves no room for another.
static nsbcErr add_sid(std::vector<nsbcSidWithAttr> &sids, const nsbcDomainSid &domain,
                       uint32_t rid, uint32_t attributes) {
    const auto sid = dom_sid_add_rid(domain, rid);
    if (!sid)
        return NSBC_ERR_INVALID_SID;
    sids.push_back({*sid, attributes});
    return NSBC_ERR_SUCCESS;
}

// The prefix is required: 0x7 is read as 7, a bare 7 is refused. What was read is gone from the
// front of rest, so callers can go on behind it.
static bool take_hex(std::string_view &rest, uint32_t &value) {
    return take(rest, "0x") && take_number(rest, value, 16);
}

// Collects everything in a local object and moves it to result at the very end, so a malformed
// answer leaves the caller's structure as it was. The SIDs come in a fixed order: the user, the
// group from GROUP_RID, the domain's groups and then the SIDs from elsewhere.
static nsbcErr nsbc_make_auth_user_info(const nsbr_response_record &answer,
                                        nsbcAuthUserInfo &result) {
    using namespace nsbr_authentication;
    nsbcAuthUserInfo info;
    info.user_flags = answer.get(USER_FLAGS);
    info.account_name = answer.text(USER_NAME);
    info.full_name = answer.text(FULL_NAME);
    info.domain_name = answer.text(LOGON_DOMAIN);
    info.account_flags = answer.get(ACCOUNT_FLAGS);
    // The keys are binary and may contain zeros, so they are taken by length and not as text.
    info.user_session_key = secret(answer.bytes(USER_SESSION_KEY, 16));
    info.lm_session_key = secret(answer.bytes(LM_SESSION_KEY, 8));
    // The field has 4 bytes, the result 2. The upper half is dropped, so 0x10005 becomes 5.
    info.logon_count = uint16_t(answer.get(LOGON_COUNT));
    info.bad_password_count = uint16_t(answer.get(BAD_PASSWORD_COUNT));
    // The six times lie one behind the other from 848 to 888, so the list below must keep the
    // order of the record.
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
    // The record has no attributes for these two RIDs, so they get 0.
    for (size_t rid : {USER_RID, GROUP_RID})
        if (nsbcErr error = add_sid(info.sids, domain, answer.get(rid), 0))
            return error;

    // This applies even when both counts below are 0: an answer without extra data counts as
    // malformed.
    if (answer.extra.empty())
        return NSBC_ERR_INVALID_RESPONSE;
    std::string_view rest = nsbr_text(answer.extra.bytes()), line, name;
    uint32_t rid, attributes;
    // The first GROUPS lines hold a RID and its attributes: 0x00000201:0x00000007 adds RID 513
    // with attributes 7. A missing newline or anything left over on a line makes the whole answer
    // invalid.
    for (uint32_t i = answer.get(GROUPS); i > 0; i--) {
        if (!take_until(rest, '\n', line) || !take_hex(line, rid) || !take(line, ":") ||
            !take_hex(line, attributes) || !line.empty())
            return NSBC_ERR_INVALID_RESPONSE;
        if (nsbcErr error = add_sid(info.sids, domain, rid, attributes))
            return error;
    }
    // The next OTHER_SIDS lines start with a complete SID instead of a RID, as in
    // S-1-5-32-544:0x0000000F. Whatever follows the last counted line is not looked at.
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
    // The status is also 0 when no answer arrived, and then the exchange's error must come
    // through. With another status the caller gets NSBC_ERR_AUTH_ERROR, whatever the exchange
    // returned.
    if (answer.get(nsbr_authentication::NT_STATUS) == 0)
        return exchange;
    if (error)
        *error = nsbc_make_auth_error_info(answer);
    return NSBC_ERR_AUTH_ERROR;
}

// ---- logon and logoff

nsbcErr nsbcAuthenticateUser(const std::string &user, const secret &password) {
    // The level keeps its default, which leads to the plain logon.
    nsbcAuthParams params;
    params.account_name = user;
    params.password = password;
    return nsbcAuthenticateUserEx(params);
}

// The password is placed first, so that one which does not fit fails before put_user asks for the
// separator. An empty domain name counts as none here, since put_user would otherwise send a
// separator without a domain.
static nsbcErr plain_request(const nsbcAuthParams &params, nsbr_request_record &request) {
    using namespace nsbr_plain_logon;
    if (!request.put_whole(PASSWORD, params.password.text()))
        return NSBC_ERR_INVALID_PARAM;
    std::optional<std::string> domain;
    if (!params.domain_name.empty())
        domain = params.domain_name;
    return put_user(request, USER, domain, params.account_name);
}

static void response_request(const nsbcAuthParams &params, nsbr_request_record &request) {
    using namespace nsbr_response_logon;
    request.put(CHALLENGE, params.challenge);
    request.put(PARAMETER_CONTROL, params.parameter_control);
    request.put_text(USER, params.account_name);
    request.put_text(DOMAIN, params.domain_name);
    request.put_text(WORKSTATION, params.workstation_name);

    const auto lm = params.lm_response.bytes();
    // An LM response of more than 256 bytes is cut, and the length sent is that of the cut one.
    // The NT response below is not cut.
    const size_t lm_length = std::min(lm.size(), RESPONSE_SIZE);
    request.put(LM, lm.first(lm_length));
    request.put(LM_LENGTH, uint32_t(lm_length));

    const secret &nt = params.nt_response;
    // The full length is sent in either case. For 300 bytes the record says 300, its NT field
    // stays empty and the extra data holds the response.
    request.put(NT_LENGTH, uint32_t(nt.size()));
    if (nt.size() <= RESPONSE_SIZE) {
        request.put(NT, nt.bytes());
    } else {
        request.extra = nt;
        // Adds to the flags already in the record, so the caller has to set NSBR_FLAGS before this
        // function runs, not after it.
        request.put(NSBR_FLAGS, request.get(NSBR_FLAGS) | LONG_NT_RESPONSE);
    }
}

// The level chooses the form of the logon: 1 sends a password over the ordinary socket, 3 sends
// responses to a challenge over the privileged one. The error is reset at the start and filled on
// a refusal. The info is written only after a success with a well-formed answer and otherwise
// keeps its old content.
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
    // Without info the call ends here, so malformed user data cannot fail a logon whose caller did
    // not ask for it.
    if ((result = judge(result, answer, error)) || !info)
        return result;
    return nsbc_make_auth_user_info(answer, *info);
}

// The user name goes out as given, so a domain must already stand in front of it. Unlike
// nsbcAuthenticateUserEx, this resets info too, before the parameters are checked.
nsbcErr nsbcLogonUser(const nsbcLogonParams &params, nsbcLogonUserInfo *info,
                      nsbcAuthErrorInfo *error, nsbcUserPasswordPolicyInfo *policy) {
    using namespace nsbr_plain_logon;
    clear(info, error, policy);
    nsbr_request_record request;
    if (params.user_name.empty() || !request.put_whole(PASSWORD, params.password.text()))
        return NSBC_ERR_INVALID_PARAM;
    request.put_text(USER, params.user_name);
    uint32_t flags = LOGON_FLAGS;
    // Names are compared without regard to case, and unknown ones are skipped. When a name comes
    // twice, the later text or uid replaces the earlier, but flags add up. A membership_of that
    // does not fit fails the call, since a part of it would be a different condition.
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
        // A text that is empty in the answer yields no blob. The others count their ending zero:
        // FILE:/tmp/cc gives 13 bytes.
        for (auto [name, field] : {std::pair("krb5ccname", nsbr_authentication::CREDENTIAL_CACHE),
                                   std::pair("unix_username", nsbr_authentication::UNIX_NAME)})
            if (std::string text = answer.text(field); !text.empty())
                nsbcAddNamedBlob(found.blobs, name, 0,
                                 bytes_of({text.c_str(), text.size() + 1})); // with its zero
        *info = std::move(found);
    }
    // Reached only after a success, so after a refusal or a malformed user the policy stays as it
    // was reset.
    if (policy)
        *policy = nsbc_make_password_policy_info(answer);
    return NSBC_ERR_SUCCESS;
}

// Takes no answer record, so a refusal shows only as the result of the exchange. nsbcLogoffUserEx
// also reads the NT status and can tell the reason.
nsbcErr nsbcLogoffUser(const std::string &user, uid_t uid, const std::string &credential_cache) {
    nsbr_request_record request;
    request.put_text(nsbr_logoff::USER, user);
    request.put(nsbr_logoff::UID, uid);
    request.put_text(nsbr_logoff::CREDENTIAL_CACHE, credential_cache);
    return nsbcRequestResponse(NSBR_CMD_LOGOFF, request);
}

nsbcErr nsbcLogoffUserEx(const nsbcLogoffParams &params, nsbcAuthErrorInfo *error) {
    clear(error);
    if (params.user_name.empty())
        return NSBC_ERR_INVALID_PARAM;
    nsbr_request_record request;
    request.put_text(nsbr_logoff::USER, params.user_name);
    // Unlike at a logon, a later flags blob replaces an earlier one, and no LOGON_FLAGS are added.
    for (const nsbcNamedBlob &blob : params.blobs) {
        if (blob.data.empty())
            continue;
        if (strequal(blob.name, "ccfilename"))
            request.put_text(nsbr_logoff::CREDENTIAL_CACHE, nsbr_text(blob.data.bytes()));
        else if (strequal(blob.name, "user_uid"))
            request.put(nsbr_logoff::UID, number_of(blob.data));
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
    // The default level is the one that sends both passwords as text.
    nsbcPasswordChangeParams params;
    params.account_name = user;
    params.old_password = old_password;
    params.new_password = new_password;
    return nsbcChangeUserPasswordEx(params);
}

// False when a password or a buffer does not fit: a part of it would become the new one.
static bool put_passwords(const nsbcPasswordChangeParams &params, nsbr_request_record &request) {
    // Level 1 sends text. Otherwise the buffers are binary, and each has its length right behind
    // the full size of its field: the NT buffer starts at 792 and takes 516 bytes, so its length
    // stands at 1308 and the next field begins at 1310.
    if (params.level == 1)
        return request.put_whole(nsbr_password_change::OLD_PASSWORD, params.old_password.text()) &&
               request.put_whole(nsbr_password_change::NEW_PASSWORD, params.new_password.text());
    using namespace nsbr_encrypted_change;
    const struct {
        const secret &data;
        size_t offset, size;
    } fields[] = {{params.new_nt_buffer, NEW_NT_BUFFER, BUFFER_SIZE},
                  {params.old_nt_hash, OLD_NT_HASH, HASH_SIZE},
                  {params.new_lm_buffer, NEW_LM_BUFFER, BUFFER_SIZE},
                  {params.old_lm_hash, OLD_LM_HASH, HASH_SIZE}};
    for (const auto &field : fields) {
        // A shorter buffer goes out with its true length. A longer one would run over that length
        // and into the next field.
        if (field.data.size() > field.size)
            return false;
        request.put(field.offset, field.data.bytes());
        request.put(field.offset + field.size, uint16_t(field.data.size()));
    }
    request.put_text(DOMAIN, *params.domain_name);
    return true;
}

// Once the request is on its way, every failure is reported as NSBC_ERR_PWD_CHANGE_FAILED, whether
// the daemon refused or did not answer. Details are in the optional results. An empty account name
// returns before these are reset, so they keep their old content.
nsbcErr nsbcChangeUserPasswordEx(const nsbcPasswordChangeParams &params, nsbcAuthErrorInfo *error,
                                 uint32_t *reject_reason, nsbcUserPasswordPolicyInfo *policy) {
    if (params.account_name.empty())
        return NSBC_ERR_INVALID_PARAM;
    clear(error, policy);
    // This value remains after a success and after invalid parameters from here on. A failed
    // change replaces it with the field of the answer.
    if (reject_reason)
        *reject_reason = UINT32_MAX;
    nsbr_request_record request;
    request.put_text(nsbr_password_change::USER, params.account_name);
    // The order matters: put_passwords treats every level but 1 as 2 and dereferences the domain,
    // so both have to be checked before it runs.
    if ((params.level != 1 && params.level != 2) || (params.level == 2 && !params.domain_name) ||
        !put_passwords(params, request))
        return NSBC_ERR_INVALID_PARAM;

    nsbr_response_record answer;
    const nsbcErr exchange = nsbcRequestResponse(
        params.level == 1 ? NSBR_CMD_CHANGE_PASSWORD : NSBR_CMD_CHANGE_PASSWORD_RESPONSE, request,
        &answer);
    // A change counts as done only when the exchange succeeded and the NT status is 0 as well.
    const bool refused = answer.get(nsbr_authentication::NT_STATUS) != 0;
    if (exchange == NSBC_ERR_SUCCESS && !refused)
        return NSBC_ERR_SUCCESS;
    // Error details need a refusal, but the policy and the reason are filled on every failure. If
    // no answer came, they are read from an empty record and are 0.
    if (error && refused)
        *error = nsbc_make_auth_error_info(answer);
    if (policy)
        *policy = nsbc_make_password_policy_info(answer);
    if (reject_reason)
        *reject_reason = answer.get(nsbr_authentication::REJECT_REASON);
    return NSBC_ERR_PWD_CHANGE_FAILED;
}

// ---- trust accounts

static nsbcErr ask_about_trust(nsbr_command command, const std::string &domain,
                               nsbcAuthErrorInfo *error) {
    clear(error);
    nsbr_request_record request;
    request.put_text(NSBR_DOMAIN, domain);
    nsbr_response_record answer;
    // Checking and changing the trust account take the privileged socket; the ping does without
    // it.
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
    // A named domain is turned down without asking the daemon, and error is then not reset.
    return domain.empty() ? ask_about_trust(NSBR_CMD_PING_DC, domain, error)
                          : NSBC_ERR_NOT_IMPLEMENTED;
}

// ---- passwords that the daemon remembers

nsbcErr nsbcCredentialCache(const nsbcCredentialCacheParams &params,
                            nsbcCredentialCacheInfo &info) {
    using namespace nsbr_credential_cache;
    // Blobs are added only at the very end, so after a failure info is empty.
    info = {};
    if (params.account_name.empty() || params.level != 1)
        return NSBC_ERR_INVALID_PARAM;
    nsbr_request_record request;
    if (nsbcErr error = put_user(request, USER, params.domain_name, params.account_name))
        return error;
    // getuid gives the real uid, so a set-uid program asks on behalf of the user who started it.
    request.put(UID, getuid());
    for (const nsbcNamedBlob &blob : params.blobs) { // only the first of either goes out
        const bool initial = strequal(blob.name, "initial_blob");
        if (blob.data.empty() || (!initial && !strequal(blob.name, "challenge_blob")))
            continue;
        // The extra data has room for one blob. Which of the two lengths is set tells its kind,
        // and the other stays 0. Going on after the first would replace the data but leave both
        // lengths set.
        request.put(initial ? INITIAL_LENGTH : CHALLENGE_LENGTH, uint32_t(blob.data.size()));
        request.extra = blob.data;
        break;
    }

    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(NSBR_CMD_CCACHE_NTLM_AUTH, request, &answer))
        return error;
    // The length comes from the daemon and must be checked before first uses it, which may not
    // reach beyond the data. Further bytes are dropped: a length of 5 takes token out of token...
    // and leaves the dots.
    const size_t length = answer.get(nsbr_credentials::AUTH_BLOB_LENGTH);
    if (length == 0 || length > answer.extra.size())
        return NSBC_ERR_INVALID_RESPONSE;
    nsbcAddNamedBlob(info.blobs, "auth_blob", 0, answer.extra.bytes().first(length));
    nsbcAddNamedBlob(
        info.blobs, "session_key", 0,
        answer.bytes(nsbr_credentials::SESSION_KEY, nsbr_credentials::SESSION_KEY_SIZE));
    return NSBC_ERR_SUCCESS;
}

// PASSWORD lies at 540, where nsbcCredentialCache has INITIAL_LENGTH, so the fields of the two
// requests must not be mixed.
nsbcErr nsbcCredentialSave(const std::string &user, const secret &password) {
    using namespace nsbr_credential_cache;
    nsbr_request_record request;
    if (!request.put_whole(PASSWORD, password.text()))
        return NSBC_ERR_INVALID_PARAM;
    request.put(UID, getuid());
    request.put_text(USER, user);
    return nsbcRequestResponse(NSBR_CMD_CCACHE_SAVE, request);
}
