#include "passdb/secrets.h"

#include "base/bytes.h"
#include "base/frame.h"
#include "config/loadparm.h"
#include "config/substitute.h"
#include "config/util_paths.h"
#include "crypto/password_hash.h"
#include "dbwrap/dbwrap_util.h"
#include "ndr/ndr_guid.h"
#include "passdb/log.h"
#include "passdb/machine_sid.h"
#include "passdb/trust_record.h"
#include "security/util_sid.h"
#include "text/util_str.h"

#include <algorithm>
#include <fcntl.h>

// ---- The store

static db_context *secrets_db;

bool secrets_init() {
    if (secrets_db)
        return true;
    std::string path = lp_private_dir() + "/secrets.kvs";
    secrets_db = db_open(nullptr, path.c_str(), 0, KVS_DEFAULT, O_RDWR | O_CREAT, 0600);
    if (!secrets_db) {
        PASSDB_LOG(0, "Failed to open %s\n", path.c_str());
        return false;
    }
    set_longvar_domainsid([]() -> std::optional<std::string> {
        dom_sid sid;
        if (!secrets_fetch_domain_sid(lp_workgroup(), sid))
            return std::nullopt;
        return dom_sid_string(sid);
    });
    return true;
}

void secrets_shutdown() {
    hmem_free(secrets_db);
    secrets_db = nullptr;
}

db_context *secrets_db_ctx() { return secrets_init() ? secrets_db : nullptr; }

std::optional<secret> secrets_fetch(std::string_view key) {
    secret value;
    if (secrets_init())
        secrets_db->parse_record(key, [&](KVS_DATA, KVS_DATA stored) {
            value = secret(stored.bytes());
            return 0;
        });
    return value.empty() ? std::nullopt : std::optional(std::move(value));
}

bool secrets_store(std::string_view key, std::span<const uint8_t> value) {
    return secrets_init() &&
           NT_STATUS_IS_OK(dbwrap_trans_store(secrets_db, key, value, KVS_REPLACE));
}

bool secrets_delete(std::string_view key) {
    return secrets_init() && NT_STATUS_IS_OK(dbwrap_trans_delete(secrets_db, key));
}

// ---- The keys: a prefix, a slash and a name

namespace {

struct key_kind {
    const char *prefix;
    bool upper;      // the whole key is in upper case
    size_t size = 0; // of the value, where only one is right
    std::string operator()(std::string_view name) const {
        std::string key = std::string(prefix) + "/" + std::string(name);
        if (upper)
            strupper_m(key);
        return key;
    }
};

constexpr key_kind DOMAIN_SID{"SECRETS/SID", true, 68};
constexpr key_kind DOMAIN_GUID{"SECRETS/DOMGUID", true, 16};
constexpr key_kind MACHINE_PASSWORD{"SECRETS/MACHINE_PASSWORD", true};
constexpr key_kind MACHINE_PASSWORD_PREV{"SECRETS/MACHINE_PASSWORD.PREV", true};
constexpr key_kind MACHINE_LAST_CHANGE_TIME{"SECRETS/MACHINE_LAST_CHANGE_TIME", true};
constexpr key_kind MACHINE_SEC_CHANNEL_TYPE{"SECRETS/MACHINE_SEC_CHANNEL_TYPE", true};
constexpr key_kind MACHINE_ACCT{"SECRETS/$MACHINE.ACC", true, 20};
constexpr key_kind DOMTRUST_ACCT{"SECRETS/$DOMTRUST.ACC", true};
constexpr key_kind LDAP_BIND_PW{"SECRETS/LDAP_BIND_PW", false};
constexpr key_kind AFS_KEYFILE{"SECRETS/AFS_KEYFILE", false, 100};
constexpr key_kind GENERIC{"SECRETS/GENERIC", false};
constexpr const char *LOCAL_SCHANNEL_KEY = "SECRETS/LOCAL_SCHANNEL_KEY";

// A text is stored with its NUL, and read to the first one or to the end of the value.
std::span<const uint8_t> with_nul(const secret &text) {
    return {reinterpret_cast<const uint8_t *>(text.c_str()), text.size() + 1};
}
std::optional<secret> fetch_text(std::string_view key) {
    auto value = secrets_fetch(key);
    if (value)
        value->resize(std::min(value->text().find('\0'), value->size()));
    return value;
}

bool store_number(std::string_view key, uint32_t number) {
    uint8_t bytes[4];
    put_le32(bytes, number);
    return secrets_store(key, bytes);
}
std::optional<uint32_t> fetch_number(std::string_view key) {
    auto value = secrets_fetch(key);
    return value && value->size() >= 4 ? std::optional(get_le32(value->data())) : std::nullopt;
}

} // namespace

std::string domain_sid_keystr(std::string_view domain) { return DOMAIN_SID(domain); }
std::string machine_password_keystr(std::string_view domain) { return MACHINE_PASSWORD(domain); }
std::string machine_prev_password_keystr(std::string_view domain) {
    return MACHINE_PASSWORD_PREV(domain);
}
std::string machine_last_change_time_keystr(std::string_view domain) {
    return MACHINE_LAST_CHANGE_TIME(domain);
}
std::string machine_sec_channel_type_keystr(std::string_view domain) {
    return MACHINE_SEC_CHANNEL_TYPE(domain);
}
std::string trust_keystr(std::string_view domain) { return MACHINE_ACCT(domain); }
std::string trustdom_keystr(std::string_view domain) { return DOMTRUST_ACCT(domain); }

// ---- SIDs and GUIDs of domains

bool secrets_store_domain_sid(std::string_view domain, const dom_sid &sid) {
    std::array<uint8_t, DOMAIN_SID.size> image{}; // room for 15 sub-authorities
    if (!sid_linearize(image, sid) || !secrets_store(DOMAIN_SID(domain), image))
        return false;
    reset_global_sam_sid(); // it may have been this one
    return true;
}

bool secrets_fetch_domain_sid(std::string_view domain, dom_sid &sid) {
    auto image = secrets_fetch(DOMAIN_SID(domain));
    return image && image->size() == DOMAIN_SID.size && sid_parse(image->bytes(), sid);
}

bool secrets_delete_domain_sid(std::string_view domain) {
    return secrets_delete(DOMAIN_SID(domain));
}

bool secrets_store_domain_guid(std::string_view domain, const GUID &guid) {
    return secrets_store(DOMAIN_GUID(domain), smb_uuid_pack(guid));
}

bool secrets_fetch_domain_guid(std::string_view domain, GUID &guid) {
    auto image = secrets_fetch(DOMAIN_GUID(domain));
    if (!image && lp_server_role() == ROLE_DOMAIN_PDC) {
        const auto store_unless_there = [&](db_context *) { // another process may have been faster
            return secrets_fetch(DOMAIN_GUID(domain)) ||
                           secrets_store_domain_guid(domain, GUID_random())
                       ? NT_STATUS_OK
                       : NT_STATUS_UNSUCCESSFUL;
        };
        if (!secrets_init() || !NT_STATUS_IS_OK(dbwrap_trans_do(secrets_db, store_unless_there)))
            return false;
        image = secrets_fetch(DOMAIN_GUID(domain));
    }
    if (!image)
        return false;
    if (image->size() != DOMAIN_GUID.size) {
        PASSDB_LOG(1, "UUID size %d is wrong!\n", int(image->size()));
        return false;
    }
    guid = smb_uuid_unpack(image->bytes().first<DOMAIN_GUID.size>());
    return true;
}

// ---- The machine account

uint32_t get_default_sec_channel() {
    return is_domain_controller() ? SEC_CHAN_BDC : SEC_CHAN_WKSTA;
}

bool secrets_store_machine_password(const secret &password, std::string_view domain,
                                    uint32_t channel) {
    auto store_all = [&](db_context *) {
        auto old_password = fetch_text(MACHINE_PASSWORD(domain));
        bool stored = (!old_password ||
                       secrets_store(MACHINE_PASSWORD_PREV(domain), with_nul(*old_password))) &&
                      secrets_store(MACHINE_PASSWORD(domain), with_nul(password)) &&
                      store_number(MACHINE_LAST_CHANGE_TIME(domain), uint32_t(time(nullptr))) &&
                      store_number(MACHINE_SEC_CHANNEL_TYPE(domain), channel);
        return stored ? NT_STATUS_OK : NT_STATUS_UNSUCCESSFUL;
    };
    return secrets_init() && NT_STATUS_IS_OK(dbwrap_trans_do(secrets_db, store_all));
}

std::optional<secret> secrets_fetch_machine_password(std::string_view domain, time_t *last_set,
                                                     uint32_t *channel) {
    if (last_set)
        *last_set = fetch_number(MACHINE_LAST_CHANGE_TIME(domain)).value_or(0);
    if (channel) {
        auto stored = fetch_number(MACHINE_SEC_CHANNEL_TYPE(domain));
        *channel = stored ? *stored : get_default_sec_channel();
    }
    return fetch_text(MACHINE_PASSWORD(domain));
}

std::optional<secret> secrets_fetch_prev_machine_password(std::string_view domain) {
    return fetch_text(MACHINE_PASSWORD_PREV(domain));
}

bool secrets_delete_machine_password(std::string_view domain) {
    return (!secrets_fetch_prev_machine_password(domain) ||
            secrets_delete(MACHINE_PASSWORD_PREV(domain))) &&
           secrets_delete(MACHINE_PASSWORD(domain));
}

bool secrets_delete_machine_password_ex(std::string_view domain) {
    return secrets_delete_machine_password(domain) &&
           secrets_delete(MACHINE_SEC_CHANNEL_TYPE(domain)) &&
           secrets_delete(MACHINE_LAST_CHANGE_TIME(domain));
}

bool secrets_fetch_trust_account_password(std::string_view domain, secret &hash, time_t *last_set,
                                          uint32_t *channel) {
    if (auto password = secrets_fetch_machine_password(domain, last_set, channel)) {
        PASSDB_LOG(4, "Using cleartext machine password\n");
        hash = nt_hash_of(password->text());
        return true;
    }
    return secrets_fetch_trust_account_password_legacy(domain, hash, last_set, channel);
}

bool global_machine_password_needs_changing = false;

bool secrets_fetch_trust_account_password_legacy(std::string_view domain, secret &hash,
                                                 time_t *last_set, uint32_t *channel) {
    auto record = secrets_fetch(MACHINE_ACCT(domain)); // the hash, then the time of the change
    if (!record) {
        PASSDB_LOG(5, "secrets_fetch failed!\n");
        return false;
    }
    if (record->size() != MACHINE_ACCT.size) {
        PASSDB_LOG(0, "secrets were of incorrect size!\n");
        return false;
    }
    hash = secret(record->bytes().first(16));
    time_t changed = int32_t(get_le32(record->data() + 16));
    if (last_set)
        *last_set = changed;
    if (channel)
        *channel = get_default_sec_channel();
    int64_t timeout = lp_machine_password_timeout();
    if (timeout != 0 && changed > 0 && changed + timeout < time(nullptr))
        global_machine_password_needs_changing = true;
    return true;
}

// Among the named mutexes: a lock in the store itself would keep its holder from storing the new
// password, and everybody else from changing any secret.
db_record *secrets_get_trust_account_lock(HMEM_CTX *ctx, std::string_view domain) {
    hmem_frame frame;
    db_context *mutexes =
        db_open(frame, lock_path("mutex.kvs").c_str(), 0, KVS_TRANSIENT, O_RDWR | O_CREAT, 0600);
    const std::string key = MACHINE_ACCT(domain);
    return mutexes ? mutexes->fetch_locked(ctx, {key.c_str(), key.size() + 1}) : nullptr;
}

// ---- Trusted domains

bool secrets_store_trusted_domain_password(std::string_view domain, const secret &password,
                                           const dom_sid &sid) {
    auto record = push_TRUSTED_DOM_PASS({std::string(domain), password, time(nullptr), sid});
    return record && secrets_store(DOMTRUST_ACCT(domain), record->bytes());
}

bool secrets_fetch_trusted_domain_password(std::string_view domain, secret *password, dom_sid *sid,
                                           time_t *last_set) {
    auto stored = secrets_fetch(DOMTRUST_ACCT(domain));
    if (!stored) {
        PASSDB_LOG(5, "secrets_fetch failed!\n");
        return false;
    }
    auto record = pull_TRUSTED_DOM_PASS(stored->bytes());
    if (!record)
        return false;
    if (password)
        *password = std::move(record->pass);
    if (last_set)
        *last_set = record->mod_time;
    if (sid)
        *sid = record->domain_sid;
    return true;
}

bool trusted_domain_password_delete(std::string_view domain) {
    return secrets_delete(DOMTRUST_ACCT(domain));
}

NTSTATUS secrets_trusted_domains(std::vector<trustdom_info> &domains) {
    domains.clear();
    if (!secrets_init())
        return NT_STATUS_ACCESS_DENIED;
    auto list_trusted_domain = [&](db_record *rec) {
        if (!rec->key.text().starts_with(DOMTRUST_ACCT.prefix))
            return 0;
        auto record = pull_TRUSTED_DOM_PASS(rec->value.bytes());
        if (!record)
            return 0;
        if (record->domain_sid.num_auths == 4)
            domains.push_back({record->uni_name, record->domain_sid});
        else
            PASSDB_LOG(0, "SID %s is not a domain sid, has %d auths instead of 4\n",
                       sid_string_dbg(record->domain_sid).c_str(), record->domain_sid.num_auths);
        return 0;
    };
    return secrets_db->traverse_read(list_trusted_domain) < 0 ? NT_STATUS_INTERNAL_DB_CORRUPTION
                                                              : NT_STATUS_OK;
}

// ---- The directory administrator

bool secrets_store_ldap_pw(std::string_view dn, const secret &password) {
    return secrets_store(LDAP_BIND_PW(dn), with_nul(password));
}

bool fetch_ldap_pw(std::string &dn, secret &password) {
    dn = lp_ldap_admin_dn();
    if (auto stored = fetch_text(LDAP_BIND_PW(dn))) {
        password = std::move(*stored);
        return true;
    }

    // Older versions stored it under the DN itself, in a field of 256 bytes.
    std::string old_key = dn;
    std::ranges::replace(old_key, ',', '/');
    auto old_record = secrets_fetch(old_key);
    if (!old_record || old_record->size() < 256) {
        PASSDB_LOG(0, "fetch_ldap_pw: neither ldap secret retrieved!\n");
        return false;
    }
    std::string_view text = old_record->text().substr(0, 255);
    password = secret(text.substr(0, text.find('\0')));
    if (!secrets_store_ldap_pw(dn, password)) {
        PASSDB_LOG(0, "fetch_ldap_pw: ldap secret could not be upgraded!\n");
        return false;
    }
    if (!secrets_delete(old_key))
        PASSDB_LOG(0, "fetch_ldap_pw: old ldap secret could not be deleted!\n");
    return true;
}

// ---- The rest

bool secrets_store_local_schannel_key(std::span<const uint8_t, 16> key) {
    return secrets_store(LOCAL_SCHANNEL_KEY, key);
}

bool secrets_fetch_local_schannel_key(secret &key) {
    auto stored = secrets_fetch(LOCAL_SCHANNEL_KEY);
    if (!stored || stored->size() != 16)
        return false;
    key = std::move(*stored);
    return true;
}

void secrets_fetch_ipc_userpass(std::string &user, std::string &domain, secret &password) {
    user = fetch_text("SECRETS/AUTH_USER").value_or(secret()).text();
    domain = fetch_text("SECRETS/AUTH_DOMAIN").value_or(secret()).text();
    password = fetch_text("SECRETS/AUTH_PASSWORD").value_or(secret());
    if (user.empty()) {
        PASSDB_LOG(3, "IPC$ connections done anonymously\n");
        domain.clear();
        password = secret();
        return;
    }
    if (domain.empty())
        domain = lp_workgroup();
    PASSDB_LOG(3, "IPC$ connections done by user %s\\%s\n", domain.c_str(), user.c_str());
}

// A key file: the number of keys, then room for 8 of them, each a version and 8 bytes. Its numbers
// have their highest byte first.
bool secrets_store_afs_keyfile(std::string_view cell, std::span<const uint8_t> keyfile) {
    return keyfile.size() == AFS_KEYFILE.size && get_be32(keyfile.data()) <= 8 &&
           secrets_store(AFS_KEYFILE(cell), keyfile);
}

bool secrets_fetch_afs_key(std::string_view cell, afs_key &key) {
    auto keyfile = secrets_fetch(AFS_KEYFILE(cell));
    if (!keyfile || keyfile->size() != AFS_KEYFILE.size)
        return false;
    uint32_t count = get_be32(keyfile->data());
    if (count < 1 || count > 8)
        return false;
    auto entry = keyfile->bytes().subspan(4 + 12 * (count - 1), 12);
    key.kvno = get_be32(entry.data());
    key.key = secret(entry.subspan(4));
    return true;
}

static std::string generic_key(std::string_view owner, std::string_view key) {
    return GENERIC(std::string(owner) + "/" + std::string(key));
}
bool secrets_store_generic(std::string_view owner, std::string_view key, const secret &text) {
    return secrets_store(generic_key(owner, key), with_nul(text));
}
std::optional<secret> secrets_fetch_generic(std::string_view owner, std::string_view key) {
    return fetch_text(generic_key(owner, key));
}
bool secrets_delete_generic(std::string_view owner, std::string_view key) {
    return secrets_delete(generic_key(owner, key));
}
