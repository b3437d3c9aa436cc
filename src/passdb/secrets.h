#pragma once
// "secrets.kvs": the machine's own credentials and identity. Each operation opens the store when it
// is not open yet, and fails when that fails. Domain names are found whatever their case.
#include "base/dom_sid.h"
#include "base/guid.h"
#include "base/hmem.h"
#include "base/secret.h"

#include <ctime>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct db_context;
struct db_record;

bool secrets_init();
void secrets_shutdown();      // the next operation opens the store again
db_context *secrets_db_ctx(); // null when it cannot be opened

// Whole values by key. An empty one reads as missing.
std::optional<secret> secrets_fetch(std::string_view key);
bool secrets_store(std::string_view key, std::span<const uint8_t> value);
bool secrets_delete(std::string_view key);

std::string domain_sid_keystr(std::string_view domain);
std::string machine_password_keystr(std::string_view domain);
std::string machine_prev_password_keystr(std::string_view domain);
std::string machine_last_change_time_keystr(std::string_view domain);
std::string machine_sec_channel_type_keystr(std::string_view domain);
std::string trust_keystr(std::string_view domain);
std::string trustdom_keystr(std::string_view domain);

bool secrets_store_domain_sid(std::string_view domain, const dom_sid &sid);
bool secrets_fetch_domain_sid(std::string_view domain, dom_sid &sid);
bool secrets_delete_domain_sid(std::string_view domain);
bool secrets_store_domain_guid(std::string_view domain, const GUID &guid);
// A primary domain controller makes a missing one.
bool secrets_fetch_domain_guid(std::string_view domain, GUID &guid);

// The machine account of a domain. Outputs may be null; they are filled also without a password.
enum : uint32_t { SEC_CHAN_WKSTA = 2, SEC_CHAN_DOMAIN = 4, SEC_CHAN_BDC = 6 };
uint32_t get_default_sec_channel();
bool secrets_store_machine_password(const secret &password, std::string_view domain,
                                    uint32_t channel);
std::optional<secret> secrets_fetch_machine_password(std::string_view domain, time_t *last_set,
                                                     uint32_t *channel);
std::optional<secret> secrets_fetch_prev_machine_password(std::string_view domain);
bool secrets_delete_machine_password(std::string_view domain);
bool secrets_delete_machine_password_ex(std::string_view domain);

// The NT hash of that password, or the one that older versions stored instead of it.
bool secrets_fetch_trust_account_password(std::string_view domain, secret &hash, time_t *last_set,
                                          uint32_t *channel);
bool secrets_fetch_trust_account_password_legacy(std::string_view domain, secret &hash,
                                                 time_t *last_set, uint32_t *channel);
extern bool global_machine_password_needs_changing; // the old hash is past the configured timeout
// Held until the record is freed: one process at a time changes the machine password. Null on
// failure.
db_record *secrets_get_trust_account_lock(HMEM_CTX *ctx, std::string_view domain);

struct trustdom_info {
    std::string name;
    dom_sid sid;
};
bool secrets_store_trusted_domain_password(std::string_view domain, const secret &password,
                                           const dom_sid &sid);
bool secrets_fetch_trusted_domain_password(std::string_view domain, secret *password, dom_sid *sid,
                                           time_t *last_set);
bool trusted_domain_password_delete(std::string_view domain);
NTSTATUS secrets_trusted_domains(std::vector<trustdom_info> &domains);

// The bind password of the directory administrator.
bool secrets_store_ldap_pw(std::string_view dn, const secret &password);
bool fetch_ldap_pw(std::string &dn, secret &password);

bool secrets_store_local_schannel_key(std::span<const uint8_t, 16> key);
bool secrets_fetch_local_schannel_key(secret &key);
// An empty user: connect anonymously.
void secrets_fetch_ipc_userpass(std::string &user, std::string &domain, secret &password);

struct afs_key {
    uint32_t kvno = 0;
    secret key;
};
bool secrets_store_afs_keyfile(std::string_view cell, std::span<const uint8_t> keyfile);
bool secrets_fetch_afs_key(std::string_view cell, afs_key &key); // the last one of the key file

bool secrets_store_generic(std::string_view owner, std::string_view key, const secret &text);
std::optional<secret> secrets_fetch_generic(std::string_view owner, std::string_view key);
bool secrets_delete_generic(std::string_view owner, std::string_view key);
