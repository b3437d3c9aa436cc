/*
 * Keeps an access list for each share name in a database and decides with it who may use a share.
 * Reading, storing and deleting all open the database on first use through share_info_db_init(),
 * which also brings its version up to date. A missing record means full access for everyone, while
 * a failure to open, fetch or decode means refusal, and the two must stay apart. The last part
 * turns the short text of user shares into the same kind of descriptor.
 */
#include "registry/sharesec.h"

#include "base/debug.h"
#include "base/nterr.h"
#include "base/tokens.h"
#include "config/util_paths.h"
#include "dbwrap/dbwrap_util.h"
#include "security/secdesc.h"
#include "security/util_sid.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>

// ---- The database

static constexpr char VERSION_KEY[] = "INFO/version";
static constexpr int32_t SHARE_DATABASE_VERSION = 2;

// Null until an open and an upgrade have both succeeded, so a handle that is set can be used
// without another check.
static db_context *share_db; // open for the life of the process

// Versions 1 and 2 hold the same records. Before them there was another form, which is lost; what
// comes after them is not ours to delete: a share without a record is open to everyone.
static bool upgrade_share_db(int32_t old_version) {
    // A 1 stored as the bytes 00 00 00 01 reads as this number on a little-endian host. It is
    // larger than the current version, so it needs its exception below.
    constexpr int32_t ONE_FROM_A_BIG_ENDIAN_HOST = 0x01000000;
    if (old_version > SHARE_DATABASE_VERSION && old_version != ONE_FROM_A_BIG_ENDIAN_HOST) {
        DEBUG(0, "share info database %s has the unknown version %d, it is left alone\n",
              state_path("share_info.kvs").c_str(), old_version);
        return false;
    }
    // The value itself is not used. The fetch shows whether the database can be read at all, so
    // that a read error does not lead to the deletion of all records below.
    std::optional<DATA_BLOB> stored; // a version that cannot be read looks like none
    if (share_db->fetch(string_term_kvs_data(VERSION_KEY), stored) != 0)
        return false;
    // Versions of 0 or less are emptied; for 1 and 2 the traversal is skipped. A record that
    // cannot be deleted stops it and fails the upgrade.
    if (old_version <= 0 && share_db->traverse([](db_record *rec) {
            return NT_STATUS_IS_OK(rec->delete_rec()) ? 0 : -1;
        }) < 0) {
        DEBUG(0, "traverse failed\n");
        return false;
    }
    // Has to follow the traversal, which would delete the version along with the other records.
    if (dbwrap_store_int32(share_db, VERSION_KEY, SHARE_DATABASE_VERSION) != 0) {
        DEBUG(0, "dbwrap_store_int32 failed\n");
        return false;
    }
    return true;
}

// May be called any number of times: after a success it returns at once, after a failure the next
// call tries again.
bool share_info_db_init() {
    if (share_db)
        return true;
    const std::string path = state_path("share_info.kvs");
    share_db = db_open(nullptr, path.c_str(), 0, KVS_DEFAULT, O_RDWR | O_CREAT, 0600);
    if (!share_db) {
        DEBUG(0, "Failed to open share info database %s (%s)\n", path.c_str(), strerror(errno));
        return false;
    }
    if (dbwrap_upgrade(share_db, SHARE_DATABASE_VERSION, upgrade_share_db))
        return true;
    // An unusable database must not stay in the static, or the next call would report success.
    hmem_free(share_db);
    share_db = nullptr;
    return false;
}

// ---- Descriptors

static uint32_t with_file_rights(uint32_t access) {
    // Mapped in a copy, as the mapping replaces the generic bits and the result is to hold both:
    // 0x80000000 becomes 0x00120089, together 0x80120089.
    uint32_t specific = access;
    se_map_generic(specific, file_generic_mapping);
    return access | specific;
}

// The descriptor has no owner, no group and no system list, just the entries given. The size is an
// output that the call demands and nobody needs here.
static security_descriptor make_share_secdesc(const std::vector<security_ace> &aces) {
    size_t size;
    return make_sec_desc(SECURITY_DESCRIPTOR_REVISION_1, SEC_DESC_SELF_RELATIVE, std::nullopt,
                         std::nullopt, std::nullopt, make_sec_acl(SECURITY_ACL_REVISION_NT4, aces),
                         size);
}

security_descriptor get_share_security_default(uint32_t access) {
    security_ace everybody;
    init_sec_ace(everybody, global_sid_World, SEC_ACE_TYPE_ACCESS_ALLOWED, with_file_rights(access),
                 0);
    return make_share_secdesc({everybody});
}

// The name goes in unchanged, so callers have to use one spelling for a share.
static std::string secdesc_key(const std::string &share) { return "SECDESC/" + share; }

std::optional<security_descriptor> get_share_security(const std::string &share) {
    std::optional<DATA_BLOB> record;
    // An error gives no descriptor, never the default, which would open the share to everyone.
    if (!share_info_db_init() ||
        share_db->fetch(string_term_kvs_data(secdesc_key(share)), record) != 0)
        return std::nullopt;
    if (!record)
        return get_share_security_default(RIGHT_GENERIC_ALL);
    security_descriptor sd;
    const NTSTATUS status = unmarshall_sec_desc(*record, sd);
    if (NT_STATUS_IS_OK(status))
        return sd;
    DEBUG(0, "unmarshall_sec_desc failed: %s\n", nt_errstr(status).c_str());
    // A damaged record is treated like an error, not like a missing one.
    return std::nullopt;
}

bool set_share_security(const std::string &share, const security_descriptor &sd) {
    if (!share_info_db_init())
        return false;
    DATA_BLOB record;
    // Encoded before the database is touched, so a descriptor that cannot be encoded leaves the
    // old record in place.
    NTSTATUS status = marshall_sec_desc(sd, record);
    if (!NT_STATUS_IS_OK(status)) {
        DEBUG(0, "marshall_sec_desc failed: %s\n", nt_errstr(status).c_str());
        return false;
    }
    status =
        dbwrap_trans_store(share_db, string_term_kvs_data(secdesc_key(share)), record, KVS_REPLACE);
    if (!NT_STATUS_IS_OK(status)) {
        DEBUG(1, "set_share_security: Failed to store secdesc for %s: %s\n", share.c_str(),
              nt_errstr(status).c_str());
        return false;
    }
    DEBUG(5, "set_share_security: stored secdesc for %s\n", share.c_str());
    return true;
}

// The condition is asked inside the transaction, so no other process can store a new list between
// the answer and the deletion. If it no longer holds, nothing is deleted and the result is still
// true; true therefore does not prove that the record has gone. Without a condition the record is
// deleted at once, and a missing one gives false.
bool delete_share_security(const std::string &share, const std::function<bool()> &still) {
    if (!share_info_db_init())
        return false;
    const std::string key = secdesc_key(share);
    const NTSTATUS status = dbwrap_trans_do(share_db, [&](db_context *db) {
        return still && !still() ? NT_STATUS_OK : dbwrap_delete(db, string_term_kvs_data(key));
    });
    if (!NT_STATUS_IS_OK(status))
        DEBUG(0, "delete_share_security: Failed to delete entry for share %s: %s\n", share.c_str(),
              nt_errstr(status).c_str());
    return NT_STATUS_IS_OK(status);
}

bool share_access_check(const NT_USER_TOKEN &token, const std::string &share,
                        uint32_t desired_access) {
    const auto sd = get_share_security(share);
    uint32_t granted;
    // No descriptor means no access. The granted rights are not passed on, as the caller asks for
    // a fixed mask.
    return sd && NT_STATUS_IS_OK(se_access_check(*sd, token, desired_access, granted));
}

// ---- The short form

static std::optional<security_ace> parse_usershare_ace(std::string_view &text) {
    auto fail = [](const std::string &why) {
        DEBUG(0, "parse_usershare_acl: %s\n", why.c_str());
        return std::nullopt;
    };
    // A copy for the message, since the next call moves the view past the token.
    const std::string entry(text);
    std::string sid_text;
    if (!next_token_hmem(text, sid_text, ":"))
        return fail("malformed usershare acl looking for ':' in string '" + entry + "'");
    dom_sid sid;
    if (!string_to_sid(sid, sid_text))
        return fail("failed to convert " + sid_text + " to sid.");

    // F and R allow, D denies everything; there is no way to deny reading alone.
    static constexpr struct {
        char upper, lower;
        security_ace_type type;
        uint32_t access;
    } kinds[] = {{'F', 'f', SEC_ACE_TYPE_ACCESS_ALLOWED, RIGHT_GENERIC_ALL},
                 {'R', 'r', SEC_ACE_TYPE_ACCESS_ALLOWED, RIGHT_GENERIC_READ},
                 {'D', 'd', SEC_ACE_TYPE_ACCESS_DENIED, RIGHT_GENERIC_ALL}};
    for (const auto &kind : kinds) {
        if (!text.starts_with(kind.upper) && !text.starts_with(kind.lower))
            continue;
        text.remove_prefix(1);
        // One letter for each entry: in "S-1-1-0:FR" the F matches, but an R is left where a comma
        // or the end has to be. On success the view therefore starts with a comma or is empty.
        if (!text.empty() && text.front() != ',')
            return fail("bad acl string at " + std::string(text) + ".");
        security_ace ace;
        init_sec_ace(ace, sid, kind.type, with_file_rights(kind.access), 0);
        return ace;
    }
    return fail("unknown acl type at " + std::string(text) + ".");
}

std::optional<security_descriptor> parse_usershare_acl(std::string_view text) {
    // An empty text is valid and lets everyone read.
    if (text.empty())
        return get_share_security_default(RIGHT_GENERIC_READ);
    // By number: a SID without a type would pass for one entry together with the next.
    std::vector<security_ace> aces;
    // "S-1-1-0,S-1-5-32-544:F" has one comma, so two entries are due. The first call uses up the
    // text to its end and the second finds nothing, which refuses the list. A trailing comma fails
    // in the same way.
    for (auto left = std::count(text.begin(), text.end(), ',') + 1; left > 0; left--) {
        const auto ace = parse_usershare_ace(text);
        if (!ace)
            return std::nullopt;
        aces.push_back(*ace);
        // Removes one character or, at the end of the text, none.
        text.remove_prefix(!text.empty()); // the comma
    }
    return make_share_secdesc(aces);
}
