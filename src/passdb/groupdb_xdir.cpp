/*
 * Keeps group mappings and alias members in an xdir database, one record per group, with the
 * members as values in the record of their alias. The first call of groupdb_xdir_init connects,
 * restricts the file mode, adds the index rules and takes over an old key-value file; only then is
 * the backend handed out. Its methods turn a SID into a record name or build a search filter, and
 * turn the messages found back into group_map. They share one static connection, so they may run
 * only after a successful start.
 */
#include "base/format.h"
#include "base/nterr.h"
#include "config/loadparm.h"
#include "config/util_paths.h"
#include "kvs/util_kvs.h"
#include "passdb/groupdb.h"
#include "passdb/groupdb_records.h"
#include "passdb/log.h"
#include "security/util_sid.h"
#include "xdir/xdir.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// Null until a start is under way, and set back to null when it fails, so non-null also tells the
// init function that the store is ready.
xdir_context *directory;

// The rid comes before the domain, so S-1-5-32-544 is named "rid=544,domain=S-1-5-32" and lies
// below its domain. enum_group_mapping relies on this when it searches from a domain downwards.
// Empty if the SID cannot be split.
std::optional<xdir_dn> dn_of_group(const dom_sid &sid) {
    dom_sid domain = sid;
    uint32_t rid;
    if (!sid_split_rid(domain, rid))
        return {};
    return xdir_dn_new_fmt(*directory, "rid=%u,domain=%s", rid, dom_sid_string(domain).c_str());
}

// A record that replaces another has flags for every attribute; an empty text empties it there,
// and is left out of a new record.
xdir_message message_of_group(const group_map &map, const xdir_dn &dn, unsigned flags) {
    // The searches for groups rely on objectClass. The "member" attribute is deliberately absent
    // from this list: a replacement touches only the attributes named here, so the members survive
    // it.
    const std::pair<const char *, std::string> attributes[] = {
        {"objectClass", "groupMap"},
        {"sid", dom_sid_string(map.sid)},
        {"gidNumber", std::to_string(map.gid)},
        {"sidNameUse", std::to_string(unsigned(map.sid_name_use))},
        {"comment", map.comment.substr(0, 255)},
        {"ntName", map.nt_name.substr(0, 255)},
    };
    xdir_message msg;
    msg.dn = dn;
    for (const auto &[name, value] : attributes)
        if (flags || !value.empty())
            msg.elements.push_back(
                {flags, name,
                 value.empty() ? std::vector<xdir_val>() : std::vector<xdir_val>{value}});
    return msg;
}

// Fails if the type, the group id or a readable SID is missing. A missing name or comment is no
// error and reads as empty, because message_of_group leaves empty texts out of new records.
bool msg_to_group_map(const xdir_message &msg, group_map &map) {
    const int type = xdir_msg_find_attr_as_int(msg, "sidNameUse", -1);
    // A group id of -1 is one without a Unix group, not a missing attribute.
    if (type == -1 || !xdir_msg_find_element(msg, "gidNumber") ||
        !string_to_sid(map.sid, xdir_msg_find_attr_as_string(msg, "sid", ""))) {
        PASSDB_LOG(0, "Unable to unpack group mapping\n");
        return false;
    }
    map.gid = xdir_msg_find_attr_as_uint(msg, "gidNumber", GROUP_NOT_MAPPED);
    map.sid_name_use = lsa_SidType(type);
    map.nt_name = xdir_msg_find_attr_as_string(msg, "ntName", "").substr(0, 255);
    map.comment = xdir_msg_find_attr_as_string(msg, "comment", "").substr(0, 255);
    return true;
}

// Several hits count as none: there is no telling which is meant.
bool only_group(int code, const xdir_result &result, group_map &map) {
    // Two records with group id 50 give a size of 2 and fail just as 0 does. A failed search or a
    // record that cannot be unpacked also counts as not found.
    return code == XDIR_SUCCESS && result.msgs.size() == 1 && msg_to_group_map(result.msgs[0], map);
}

// Has no data of its own; everything it needs is in the shared connection, so one static object
// serves all callers.
struct xdir_groups final : groupdb_backend {
    bool add_mapping_entry(const group_map &map) override {
        const auto dn = dn_of_group(map.sid);
        if (!dn)
            return false;
        // Tries to add first and changes the record only when told that it exists, so no separate
        // lookup is needed to choose between the two.
        int code = xdir_add(*directory, message_of_group(map, *dn, 0));
        if (code == XDIR_ENTRY_ALREADY_EXISTS) // its members stay
            code = xdir_modify(*directory, message_of_group(map, *dn, XDIR_FLAG_REPLACE));
        return code == XDIR_SUCCESS;
    }

    bool get_group_map_from_sid(const dom_sid &sid, group_map &map) override {
        const auto dn = dn_of_group(sid);
        xdir_result found;
        // The SID gives the exact name, so only that one record is read. The && keeps an empty
        // name from being dereferenced.
        return dn && only_group(xdir_search(*directory, found, &*dn, XDIR_SCOPE_BASE, {}, nullptr),
                                found, map);
    }

    bool get_group_map_from_gid(gid_t gid, group_map &map) override {
        xdir_result found;
        return only_group(xdir_search(*directory, found, nullptr, XDIR_SCOPE_SUBTREE, {},
                                      "(&(gidNumber=%u)(objectClass=groupMap))", gid),
                          found, map);
    }

    bool get_group_map_from_ntname(const std::string &name, group_map &map) override {
        xdir_result found;
        // The name comes from the caller and is encoded, so that "*" matches a star and not every
        // name. Case is ignored because of the @ATTRIBUTES rule below.
        return only_group(xdir_search(*directory, found, nullptr, XDIR_SCOPE_SUBTREE, {},
                                      "(&(ntName=%s)(objectClass=groupMap))",
                                      xdir_binary_encode_string(name).c_str()),
                          found, map);
    }

    // The members are stored in the same record and go with it, so no memberships have to be
    // cleaned up separately.
    bool group_map_remove(const dom_sid &sid) override {
        const auto dn = dn_of_group(sid);
        return dn && xdir_delete(*directory, *dn) == XDIR_SUCCESS;
    }

    bool enum_group_mapping(const dom_sid *domain, lsa_SidType type, std::vector<group_map> &maps,
                            bool mapped_only) override {
        // Cleared before anything can fail, so a caller never sees an earlier result. A null
        // domain searches the whole database.
        maps.clear();
        std::optional<xdir_dn> base;
        if (domain) {
            base = xdir_dn_new_fmt(*directory, "domain=%s", dom_sid_string(*domain).c_str());
            if (!base)
                return false;
        }
        const std::string filter =
            type == SID_NAME_UNKNOWN
                ? "(&(objectClass=groupMap))"
                : format_string("(&(sidNameUse=%u)(objectClass=groupMap))", unsigned(type));
        xdir_result found;
        // The search takes a format string, so the finished filter is passed as an argument of
        // "%s" and is not expanded again.
        if (xdir_search(*directory, found, base ? &*base : nullptr, XDIR_SCOPE_SUBTREE, {}, "%s",
                        filter.c_str()) != XDIR_SUCCESS)
            return false;
        for (const auto &msg : found.msgs) {
            group_map map;
            // One unreadable record fails the whole call and empties the list: a shortened list
            // would look like a complete one.
            if (!msg_to_group_map(msg, map)) {
                maps.clear();
                return false;
            }
            if (!mapped_only || map.gid != GROUP_NOT_MAPPED)
                maps.push_back(map);
        }
        return true;
    }

    // Finds the aliases by searching for records that have this member. Hits are added to the list
    // without clearing it, so a caller can collect the aliases of several SIDs; duplicates are
    // left out.
    NTSTATUS one_alias_membership(const dom_sid &member, std::vector<dom_sid> &aliases) override {
        xdir_result found;
        if (xdir_search(*directory, found, nullptr, XDIR_SCOPE_SUBTREE,
                        std::vector<std::string>{"sid"}, "(&(member=%s)(objectClass=groupMap))",
                        dom_sid_string(member).c_str()) != XDIR_SUCCESS)
            return NT_STATUS_INTERNAL_DB_CORRUPTION;
        for (const auto &msg : found.msgs) {
            const auto *sid = xdir_msg_find_element(msg, "sid");
            // The search matched a group record, and every group is written with one SID, so none
            // or several mean a damaged database and not an empty answer.
            if (!sid || sid->values.size() != 1)
                return NT_STATUS_INTERNAL_DB_CORRUPTION;
            if (dom_sid alias; string_to_sid(alias, sid->values[0]))
                add_sid_to_array_unique(alias, aliases);
        }
        return NT_STATUS_OK;
    }

    // Adding and removing differ only in the flag on the "member" element. The group is read
    // first, because only an alias may get members here; a domain group is answered like a missing
    // one.
    NTSTATUS modify_aliasmem(const dom_sid &alias, const dom_sid &member, unsigned operation) {
        group_map map;
        if (!get_group_map_from_sid(alias, map))
            return NT_STATUS_NO_SUCH_ALIAS;
        if (!is_alias(map)) {
            PASSDB_LOG(0, "sid_name_use=%d\n", map.sid_name_use);
            return NT_STATUS_NO_SUCH_ALIAS;
        }
        xdir_message msg;
        // Has a value at this point: the lookup above built the same name from the same SID and
        // would have failed otherwise.
        msg.dn = dn_of_group(alias);
        msg.elements.push_back({operation, "member", {dom_sid_string(member)}});
        switch (xdir_modify(*directory, msg)) {
        case XDIR_SUCCESS:
            return NT_STATUS_OK;
        // The lookup and the change are separate calls, so the record can disappear in between.
        case XDIR_NO_SUCH_OBJECT:
            return NT_STATUS_NO_SUCH_ALIAS;
        case XDIR_ATTRIBUTE_OR_VALUE_EXISTS:
            return operation == XDIR_FLAG_ADD ? NT_STATUS_MEMBER_IN_ALIAS : NT_STATUS_ACCESS_DENIED;
        default:
            return NT_STATUS_ACCESS_DENIED;
        }
    }
    NTSTATUS add_aliasmem(const dom_sid &alias, const dom_sid &member) override {
        return modify_aliasmem(alias, member, XDIR_FLAG_ADD);
    }
    NTSTATUS del_aliasmem(const dom_sid &alias, const dom_sid &member) override {
        return modify_aliasmem(alias, member, XDIR_FLAG_DELETE);
    }

    NTSTATUS enum_aliasmem(const dom_sid &alias, std::vector<dom_sid> &members) override {
        // Unlike one_alias_membership, this replaces the list. A record that is not there or has
        // no members gives success with an empty list; only a failed search is an error.
        members.clear();
        const auto dn = dn_of_group(alias);
        if (!dn)
            return NT_STATUS_NO_MEMORY;
        xdir_result found;
        if (xdir_search(*directory, found, &*dn, XDIR_SCOPE_BASE,
                        std::vector<std::string>{"member"}, nullptr) != XDIR_SUCCESS)
            return NT_STATUS_INTERNAL_DB_CORRUPTION;
        if (found.msgs.empty())
            return NT_STATUS_OK;
        if (const auto *element = xdir_msg_find_element(found.msgs[0], "member"))
            for (const auto &value : element->values)
                if (dom_sid member; string_to_sid(member, value))
                    add_sid_to_array_unique(member, members);
        return NT_STATUS_OK;
    }
};

xdir_groups groups;

// ---- the first start

// Group names ignore case; ids, names and members are found through an index.
const char *const rules[] = {
    "dn: @ATTRIBUTES\nntName: CASE_INSENSITIVE\n\n",
    "dn: @INDEXLIST\n@IDXATTR: gidNumber\n@IDXATTR: ntName\n@IDXATTR: member\n",
};

// The result tells whether the search worked, and "there" whether the record exists, so callers
// must check the result first. Looking for @INDEXLIST alone is enough, because add_rules adds it
// last, in the same transaction as @ATTRIBUTES.
int look_for_rules(bool &there) {
    const auto dn = xdir_dn_new(*directory, "@INDEXLIST");
    xdir_result found;
    const int code = xdir_search(*directory, found, &*dn, XDIR_SCOPE_BASE, {}, nullptr);
    there = !found.msgs.empty();
    return code;
}

// Looks at the records, not at whether the file was new: another process may have died after
// creating it, or be doing the same now.
bool add_rules() {
    bool there;
    // This first look spares ordinary starts a transaction.
    if (look_for_rules(there) != XDIR_SUCCESS)
        return false;
    if (there)
        return true;
    // Looks again inside the transaction, since another process may have added the rules after the
    // first look. Adding them blindly would then fail because they exist.
    xdir_transaction transaction(*directory);
    if (transaction.code() != XDIR_SUCCESS || look_for_rules(there) != XDIR_SUCCESS)
        return false;
    if (!there)
        for (const char *rule : rules) {
            const auto ldif = xdir_ldif_read_string(*directory, rule);
            if (!ldif || xdir_add(*directory, ldif->msg) != XDIR_SUCCESS)
                return false;
        }
    return transaction.commit() == XDIR_SUCCESS;
}

// ---- groups of the old key-value file

using old_records = std::vector<std::pair<std::string, DATA_BLOB>>;

// Returns true for keys of another kind, so that the pass goes on, and false only to stop the
// whole upgrade. The SID is taken from the key, because unpack_group does not fill it in.
bool upgrade_map_record(const std::string &key, const DATA_BLOB &value) {
    group_map map;
    if (!key.starts_with(GROUP_PREFIX))
        return true;
    if (!sid_of_key(key, GROUP_PREFIX, map.sid)) {
        PASSDB_LOG(0, "Bad sid key '%s' during upgrade\n", key.c_str());
        return false;
    }
    if (!unpack_group(value, map)) {
        PASSDB_LOG(0, "Failed to unpack group map record during upgrade\n");
        return false;
    }
    // Groups without a Unix group are not taken over and count as done. Old memberships that name
    // one then find no alias and are ignored as orphaned, unless the new database already has it.
    if (map.gid == GROUP_NOT_MAPPED || groups.add_mapping_entry(map))
        return true;
    PASSDB_LOG(0, "Failed to add mapping entry during upgrade\n");
    return false;
}

// Turns the direction of the records around: the old file lists aliases under each member, the new
// one members under each alias. A member with two aliases thus becomes two calls of add_aliasmem.
bool upgrade_alias_record(const std::string &key, const DATA_BLOB &value) {
    dom_sid member, alias;
    if (!key.starts_with(MEMBEROF_PREFIX))
        return true;
    if (!sid_of_key(key, MEMBEROF_PREFIX, member)) {
        PASSDB_LOG(0, "Bad alias key %s during upgrade\n", key.c_str());
        return false;
    }
    for (const auto &text : alias_texts(value)) {
        if (!string_to_sid(alias, text))
            continue;
        const NTSTATUS status = groups.add_aliasmem(alias, member);
        // An alias that no longer exists must not block the upgrade, and a membership already
        // there is the wanted result. Any other error stops it.
        if (status == NT_STATUS_NO_SUCH_ALIAS) {
            PASSDB_LOG(0, "Ignoring orphaned alias record '%s'\n", text.c_str());
        } else if (!NT_STATUS_IS_OK(status) && status != NT_STATUS_MEMBER_IN_ALIAS) {
            PASSDB_LOG(0, "Failed to add alias member during upgrade - %s\n",
                       nt_errstr(status).c_str());
            return false;
        }
    }
    return true;
}

bool read_old_file(const std::string &path, old_records &records) {
    kvs_context *old = kvs_open_log(path.c_str(), 0, KVS_DEFAULT, O_RDWR, 0600);
    if (!old)
        return false;
    // Copies all records into memory, because take_over goes through them twice. An empty file
    // gives a count of 0 and is fine; only a negative count is a failure.
    const int walked = kvs_traverse_read(old, [&](kvs_context *, KVS_DATA key, KVS_DATA value) {
        const auto bytes = value.bytes();
        records.emplace_back(key.text(), DATA_BLOB(bytes.begin(), bytes.end()));
        return 0;
    });
    kvs_close(old);
    return walked >= 0;
}

// The members need their groups, so the groups come first.
bool take_over(const old_records &records) {
    const auto each = [&](auto upgrade) {
        // all_of stops at the first record that fails, and the && below then keeps the second pass
        // from starting.
        return std::all_of(records.begin(), records.end(), [&](const auto &record) {
            return upgrade(record.first, record.second);
        });
    };
    return each(upgrade_map_record) && each(upgrade_alias_record);
}

// Where everybody may make files, one under this name must not cost the group mappings.
bool have_old_file(const std::string &path) {
    struct stat st;
    // lstat looks at a symbolic link itself, so it is the owner of the link that counts and not
    // that of the file it points to.
    if (lstat(path.c_str(), &st) != 0)
        return false;
    if (st.st_uid == geteuid())
        return true;
    PASSDB_LOG(0, "Ignoring %s, which belongs to uid %u\n", path.c_str(), unsigned(st.st_uid));
    return false;
}

// All or nothing. When it fails, the old file stays and the next start tries again.
bool mapping_upgrade(const std::string &old_path) {
    // Begun before the file is looked for again, so a process that had to wait for another one's
    // upgrade can notice that the file has been renamed.
    xdir_transaction transaction(*directory);
    if (transaction.code() != XDIR_SUCCESS)
        return false;
    if (!have_old_file(old_path)) // another process was faster
        return true;
    old_records records;
    if (!read_old_file(old_path, records) || !take_over(records) ||
        transaction.commit() != XDIR_SUCCESS) {
        PASSDB_LOG(0, "Failed to upgrade group mapping database\n");
        return false;
    }
    // Renamed only after the commit: if the process dies in between, the old file is still there
    // and is read again. That works because existing groups are replaced and existing members
    // accepted. ENOENT means that another process renamed it first.
    if (rename(old_path.c_str(), (old_path + ".upgraded").c_str()) == -1 && errno != ENOENT) {
        PASSDB_LOG(0, "Failed to rename old group mapping database\n");
        return false;
    }
    return true;
}

bool open_directory(const std::string &path) {
    const unsigned flags =
        (lp_parm_bool(-1, "groupmap", "nosync", false) ? XDIR_CONNECT_NO_SYNC : 0) |
        (lp_use_mmap() ? 0 : XDIR_CONNECT_NO_MMAP);
    if (xdir_connect(*directory, "kvs://" + path, flags) != XDIR_SUCCESS)
        return false;
    // By name, it could be the mode of any file; and closing a second descriptor drops the locks.
    const kvs_context *store = kvs_find_open(path.c_str());
    // The rules go in before any old group, so the records taken over are already indexed and
    // their names compared without case.
    if (!store || fchmod(kvs_fd(store), 0600) == -1 || !add_rules())
        return false;
    const std::string old_path = state_path("group_mapping.kvs");
    // Without an old file the start is complete. This check avoids a needless transaction, and
    // mapping_upgrade repeats it once it has one.
    return !have_old_file(old_path) || mapping_upgrade(old_path);
}

} // namespace

// Later calls return the same object without touching the file. After a failure the connection is
// null again, so the next call starts from the beginning.
groupdb_backend *groupdb_xdir_init() {
    if (directory)
        return &groups;
    const std::string path = state_path("group_mapping.xdir");
    xdir_global_init();
    directory = xdir_init(nullptr);
    // Set before connecting, so that a new file is created with this mode; the fchmod in
    // open_directory gives it to an existing one.
    xdir_set_create_perms(*directory, 0600);
    xdir_set_debug(*directory, [](int level, const std::string &text) {
        // Level 0 is kept and the others move up by two, so a message of level 1 is logged at 3.
        PASSDB_LOG(level == 0 ? 0 : level + 2, "%s", text.c_str());
    });
    if (open_directory(path))
        return &groups;
    // Both texts are copied before anything else runs: later calls may change errno, and the error
    // text of the connection is fetched before that is freed. The system error is shown only if
    // the connection has none, as when fchmod fails.
    const std::string system_error = strerror(errno), error = xdir_errstring(*directory);
    static int level = 0; // later attempts tell nothing new
    PASSDB_LOG(level, "Failed to open group mapping xdir '%s' - '%s'\n", path.c_str(),
               error.empty() ? system_error.c_str() : error.c_str());
    PASSDB_LOG(3, "Failed to initialise xdir mapping backend\n");
    level = 3;
    hmem_free(directory);
    directory = nullptr;
    return nullptr;
}
