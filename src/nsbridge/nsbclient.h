#pragma once
// What the name-service bridge of this machine knows: who stands behind a name, a SID or a Unix id,
// whether a password is right, which domains there are. The first call connects to its daemon.
//
// Results are written only on success; those given as pointers may be null. Absent optional texts
// are empty. Most calls end with NSBC_ERR_NSBRIDGE_NOT_AVAILABLE when there is no daemon, with
// NSBC_ERR_DOMAIN_NOT_FOUND when it says no, and with NSBC_ERR_INVALID_RESPONSE when its answer
// makes no sense. Nothing is logged.
#include "base/dom_sid.h"
#include "base/guid.h"
#include "base/nterr.h"
#include "base/secret.h"
#include "base/sys_accounts.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

const char *nsbcErrorString(nsbcErr error);

struct nsbcLibraryDetails {
    uint16_t major_version, minor_version;
    std::string vendor_version;
};
struct nsbcLibraryDetails nsbcLibraryDetails();

template <class T> void nsbcFreeMemory(T &result) { result = T(); }

// ---- SIDs and GUIDs as texts

using nsbcDomainSid = dom_sid;
using nsbcGuid = GUID;
using nsbcSidType = uint32_t; // the numbers of lsa_SidType; the daemon may send others

inline std::string nsbcSidToString(const nsbcDomainSid &sid) { return dom_sid_string(sid); }
// Strict: numbers that are too large for their place are refused, and so is anything that follows.
// One dash at the end passes.
nsbcErr nsbcStringToSid(std::string_view text, nsbcDomainSid &sid);
const char *nsbcSidTypeString(nsbcSidType type); // "SID_USER"
std::string nsbcGuidToString(const nsbcGuid &guid);
nsbcErr nsbcStringToGuid(std::string_view text, nsbcGuid &guid); // with or without braces

// ---- names and SIDs

nsbcErr nsbcLookupName(const std::string &domain, const std::string &name, nsbcDomainSid &sid,
                       nsbcSidType &type);
nsbcErr nsbcLookupSid(const nsbcDomainSid &sid, std::string *domain, std::string *name,
                      nsbcSidType *type);
nsbcErr nsbcLookupRids(const nsbcDomainSid &domain_sid, const std::vector<uint32_t> &rids,
                       std::string &domain, std::vector<std::string> &names,
                       std::vector<nsbcSidType> &types);
nsbcErr nsbcLookupUserSids(const nsbcDomainSid &user, bool domain_groups_only,
                           std::vector<nsbcDomainSid> &sids);
nsbcErr nsbcGetSidAliases(const nsbcDomainSid &domain, const std::vector<nsbcDomainSid> &sids,
                          std::vector<uint32_t> &rids);
// Without a domain those of all domains that the daemon lists.
nsbcErr nsbcListUsers(const std::string &domain, std::vector<std::string> &names);
nsbcErr nsbcListGroups(const std::string &domain, std::vector<std::string> &names);
// As nsbcLookupSid, but with the full name of a user.
nsbcErr nsbcGetDisplayName(const nsbcDomainSid &sid, std::string &domain, std::string &name,
                           nsbcSidType &type);

// ---- users and groups as the operating system sees them

nsbcErr nsbcGetpwnam(const std::string &name, unix_user &user);
nsbcErr nsbcGetpwuid(uid_t uid, unix_user &user);
nsbcErr nsbcGetpwsid(const nsbcDomainSid &sid, unix_user &user);
nsbcErr nsbcGetgrnam(const std::string &name, unix_group &group);
nsbcErr nsbcGetgrgid(gid_t gid, unix_group &group);
nsbcErr nsbcGetGroups(const std::string &user, std::vector<gid_t> &gids);

// All of them, one by one. After the last one NSBC_ERR_DOMAIN_NOT_FOUND.
nsbcErr nsbcSetpwent();
nsbcErr nsbcGetpwent(unix_user &user);
nsbcErr nsbcEndpwent();
nsbcErr nsbcSetgrent();
nsbcErr nsbcGetgrent(unix_group &group);
nsbcErr nsbcGetgrlist(unix_group &group); // the same groups without their members
nsbcErr nsbcEndgrent();

// ---- SIDs and Unix ids. What changes something needs a caller whom the daemon trusts.

nsbcErr nsbcSidToUid(const nsbcDomainSid &sid, uid_t &uid);
nsbcErr nsbcSidToGid(const nsbcDomainSid &sid, gid_t &gid);
nsbcErr nsbcUidToSid(uid_t uid, nsbcDomainSid &sid);
nsbcErr nsbcGidToSid(gid_t gid, nsbcDomainSid &sid);
nsbcErr nsbcAllocateUid(uid_t &uid);
nsbcErr nsbcAllocateGid(gid_t &gid);
nsbcErr nsbcSetUidMapping(uid_t uid, const nsbcDomainSid &sid);
nsbcErr nsbcSetGidMapping(gid_t gid, const nsbcDomainSid &sid);
nsbcErr nsbcRemoveUidMapping(uid_t uid, const nsbcDomainSid &sid);
nsbcErr nsbcRemoveGidMapping(gid_t gid, const nsbcDomainSid &sid);
nsbcErr nsbcSetUidHwm(uid_t value);
nsbcErr nsbcSetGidHwm(gid_t value);

// The daemon's protocol has no request for these.
inline nsbcErr nsbcQuerySidToUid() { return NSBC_ERR_NOT_IMPLEMENTED; }
inline nsbcErr nsbcQueryUidToSid() { return NSBC_ERR_NOT_IMPLEMENTED; }
inline nsbcErr nsbcQuerySidToGid() { return NSBC_ERR_NOT_IMPLEMENTED; }
inline nsbcErr nsbcQueryGidToSid() { return NSBC_ERR_NOT_IMPLEMENTED; }

// ---- logons

struct nsbcNamedBlob {
    std::string name;
    uint32_t flags = 0;
    secret data;
};
void nsbcAddNamedBlob(std::vector<nsbcNamedBlob> &blobs, const std::string &name, uint32_t flags,
                      std::span<const uint8_t> data);

struct nsbcSidWithAttr {
    nsbcDomainSid sid;
    uint32_t attributes = 0;
};
struct nsbcAuthUserInfo {
    uint32_t user_flags = 0;
    std::string account_name, full_name, domain_name;
    uint32_t account_flags = 0;
    secret user_session_key, lm_session_key; // 16 and 8 bytes
    uint16_t logon_count = 0, bad_password_count = 0;
    uint64_t logon_time = 0, logoff_time = 0, kickoff_time = 0; // all in NT time
    uint64_t password_last_set = 0, password_may_change = 0, password_must_change = 0;
    std::string logon_server, logon_script, profile_path, home_directory, home_drive;
    std::vector<nsbcSidWithAttr> sids; // the user, the primary group, then the others
};
struct nsbcAuthErrorInfo {
    NTSTATUS nt_status{}; // NT_STATUS_OK: there is none
    std::string nt_string;
    int32_t pam_error = 0;
    std::string display_string;
};
struct nsbcUserPasswordPolicyInfo {
    uint32_t min_length = 0, password_history = 0, password_properties = 0;
    int64_t expire = 0, min_passwordage = 0;
};

// The daemon's refusal is NSBC_ERR_AUTH_ERROR, with its reasons in the error information.
struct nsbcAuthParams {
    std::string account_name, domain_name, workstation_name;
    uint32_t flags = 0, parameter_control = 0;
    int level = 1; // 1 password, 3 challenge and responses
    secret password;
    std::array<uint8_t, 8> challenge{};
    secret nt_response, lm_response;
};
nsbcErr nsbcAuthenticateUser(const std::string &user, const secret &password);
nsbcErr nsbcAuthenticateUserEx(const nsbcAuthParams &params, nsbcAuthUserInfo *info = nullptr,
                               nsbcAuthErrorInfo *error = nullptr);

// Blobs: "krb5_cc_type", "user_uid", "flags", "membership_of" (a SID that the user must have).
struct nsbcLogonParams {
    std::string user_name;
    secret password;
    std::vector<nsbcNamedBlob> blobs = {};
};
struct nsbcLogonUserInfo {
    nsbcAuthUserInfo info;
    std::vector<nsbcNamedBlob> blobs; // "krb5ccname", "unix_username"
};
nsbcErr nsbcLogonUser(const nsbcLogonParams &params, nsbcLogonUserInfo *info = nullptr,
                      nsbcAuthErrorInfo *error = nullptr,
                      nsbcUserPasswordPolicyInfo *policy = nullptr);

// Blobs: "ccfilename", "user_uid", "flags".
struct nsbcLogoffParams {
    std::string user_name;
    std::vector<nsbcNamedBlob> blobs = {};
};
nsbcErr nsbcLogoffUser(const std::string &user, uid_t uid,
                       const std::string &credential_cache = {});
nsbcErr nsbcLogoffUserEx(const nsbcLogoffParams &params, nsbcAuthErrorInfo *error = nullptr);

struct nsbcPasswordChangeParams {
    std::string account_name;
    std::optional<std::string> domain_name; // needed at level 2
    int level = 1;                          // 1 passwords, 2 encrypted buffers
    secret old_password, new_password;
    secret old_nt_hash, old_lm_hash, new_nt_buffer, new_lm_buffer;
};
// Whatever keeps the change from being made is NSBC_ERR_PWD_CHANGE_FAILED; only then are the other
// results written.
nsbcErr nsbcChangeUserPassword(const std::string &user, const secret &old_password,
                               const secret &new_password);
nsbcErr nsbcChangeUserPasswordEx(const nsbcPasswordChangeParams &params,
                                 nsbcAuthErrorInfo *error = nullptr,
                                 uint32_t *reject_reason = nullptr,
                                 nsbcUserPasswordPolicyInfo *policy = nullptr);

// This machine's own account. Without a domain that of its own domain.
nsbcErr nsbcCheckTrustCredentials(const std::string &domain = {},
                                  nsbcAuthErrorInfo *error = nullptr);
nsbcErr nsbcChangeTrustCredentials(const std::string &domain = {},
                                   nsbcAuthErrorInfo *error = nullptr);
nsbcErr nsbcPingDc(const std::string &domain = {}, nsbcAuthErrorInfo *error = nullptr);

// One step of an NTLMSSP exchange with a password that the daemon remembers: from the first blob
// "initial_blob" or "challenge_blob" to "auth_blob" and "session_key".
struct nsbcCredentialCacheParams {
    std::string account_name;
    std::optional<std::string> domain_name = {}; // none and empty differ
    int level = 1;
    std::vector<nsbcNamedBlob> blobs = {};
};
struct nsbcCredentialCacheInfo {
    std::vector<nsbcNamedBlob> blobs;
};
nsbcErr nsbcCredentialCache(const nsbcCredentialCacheParams &params, nsbcCredentialCacheInfo &info);
nsbcErr nsbcCredentialSave(const std::string &user, const secret &password);

// ---- the daemon and its domains

nsbcErr nsbcPing();

struct nsbcInterfaceDetails {
    uint32_t interface_version = 0;
    std::string daemon_version;
    char separator = 0; // between domain and user
    std::string netbios_name, netbios_domain, dns_domain;
};
nsbcErr nsbcInterfaceDetails(struct nsbcInterfaceDetails &details);

struct nsbcDomainInfo {
    std::string short_name, dns_name;
    nsbcDomainSid sid;
    uint32_t domain_flags = 0; // 1, 2, 4 as the daemon says, 8: offline
    uint32_t trust_flags = 0;  // 1, 2, 4 as the daemon says
    uint32_t trust_type = 0;   // 0 none, 1 a forest, 2 in the same forest, 3 external
};
nsbcErr nsbcDomainInfo(const std::string &domain, struct nsbcDomainInfo &info);
nsbcErr nsbcListTrusts(std::vector<struct nsbcDomainInfo> &domains);

struct nsbcDomainControllerInfo {
    std::string dc_name;
};
nsbcErr nsbcLookupDomainController(const std::string &domain, uint32_t flags,
                                   nsbcDomainControllerInfo &info);
struct nsbcDomainControllerInfoEx {
    std::string dc_unc, dc_address;
    uint16_t dc_address_type = 0;
    std::optional<nsbcGuid> domain_guid;
    std::string domain_name, forest_name;
    uint32_t dc_flags = 0;
    std::string dc_site_name, client_site_name;
};
nsbcErr nsbcLookupDomainControllerEx(const std::string &domain, const nsbcGuid *domain_guid,
                                     const std::string &site, uint32_t flags,
                                     nsbcDomainControllerInfoEx &info);

nsbcErr nsbcResolveWinsByName(const std::string &name, std::string &address);
nsbcErr nsbcResolveWinsByIP(const std::string &address, std::string &name);
