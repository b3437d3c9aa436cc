#include "base/nterr.h"
#include "config/util_paths.h"
#include "dbwrap/dbwrap_util.h"
#include "kvs/pack.h"
#include "passdb/groupdb.h"
#include "passdb/groupdb_records.h"
#include "passdb/log.h"
#include "security/util_sid.h"
#include "text/str_list.h"
#include "text/util_str.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>

// ---- records

DATA_BLOB pack_group(const group_map &map) {
    DATA_BLOB value;
    kvs_pack_append(value, "ddff", map.gid, uint32_t(map.sid_name_use), map.nt_name.substr(0, 255),
                    map.comment.substr(0, 255));
    return value;
}

bool unpack_group(std::span<const uint8_t> value, group_map &map) {
    uint32_t type;
    if (kvs_unpack(value, "ddff", map.gid, type, map.nt_name, map.comment) < 0)
        return false;
    map.sid_name_use = lsa_SidType(type);
    return true;
}

bool sid_of_key(std::string_view key, std::string_view prefix, dom_sid &sid) {
    return key.starts_with(prefix) &&
           string_to_sid(sid, std::string(kvs_text(key.substr(prefix.size()))));
}

std::vector<std::string> alias_texts(KVS_DATA value) { return str_list_make(kvs_text(value), " "); }

// ---- the store

namespace {

db_context *db;

std::string group_key(const dom_sid &sid) { return GROUP_PREFIX + dom_sid_string(sid); }
std::string member_key(const dom_sid &sid) { return MEMBEROF_PREFIX + dom_sid_string(sid); }

// Shows every group until the visitor has seen enough; false when the walk failed.
template <class F> bool each_group(F visit) {
    return db->traverse_read([&](db_record *record) {
        group_map map;
        if (!sid_of_key(record->key.text(), GROUP_PREFIX, map.sid) ||
            !unpack_group(record->value.bytes(), map)) {
            PASSDB_LOG(10, "failed to unpack map\n");
            return 0;
        }
        return visit(map) ? 1 : 0;
    }) >= 0;
}

template <class F> bool find_group(group_map &map, F wanted) {
    bool found = false;
    each_group([&](const group_map &candidate) {
        if (wanted(candidate)) {
            map = candidate;
            found = true;
        }
        return found;
    });
    return found;
}

// Adds the aliases of a member to those that are known, and hands out the text that names them.
NTSTATUS fetch_aliases(const std::string &key, std::string &text, std::vector<dom_sid> &aliases) {
    std::optional<DATA_BLOB> value;
    if (db->fetch(string_term_kvs_data(key), value) != 0) // unknown is not absent
        return NT_STATUS_INTERNAL_DB_CORRUPTION;
    if (value)
        text = kvs_text(*value);
    for (const auto &piece : alias_texts(std::string_view(text)))
        if (dom_sid alias; string_to_sid(alias, piece))
            add_sid_to_array_unique(alias, aliases);
    return NT_STATUS_OK;
}

struct kvs_groups final : groupdb_backend {
    bool add_mapping_entry(const group_map &map) override {
        return NT_STATUS_IS_OK(dbwrap_trans_store_bystring(db, group_key(map.sid).c_str(),
                                                           pack_group(map), KVS_REPLACE));
    }

    bool get_group_map_from_sid(const dom_sid &sid, group_map &map) override {
        const auto value = dbwrap_fetch_bystring(db, group_key(sid).c_str());
        if (!value)
            return false;
        if (!unpack_group(*value, map)) {
            PASSDB_LOG(3, "get_group_map_from_sid: kvs_unpack failure\n");
            return false;
        }
        map.sid = sid;
        return true;
    }

    bool get_group_map_from_gid(gid_t gid, group_map &map) override {
        return find_group(map, [&](const group_map &group) { return group.gid == gid; });
    }

    bool get_group_map_from_ntname(const std::string &name, group_map &map) override {
        return find_group(map,
                          [&](const group_map &group) { return strequal(group.nt_name, name); });
    }

    bool group_map_remove(const dom_sid &sid) override {
        return NT_STATUS_IS_OK(dbwrap_trans_delete_bystring(db, group_key(sid).c_str()));
    }

    bool enum_group_mapping(const dom_sid *domain, lsa_SidType type, std::vector<group_map> &maps,
                            bool mapped_only) override {
        maps.clear();
        return each_group([&](const group_map &map) {
            const char *name = map.nt_name.c_str();
            if (type != SID_NAME_UNKNOWN && type != map.sid_name_use)
                PASSDB_LOG(11, "enum_group_mapping: group %s is not of the requested type\n", name);
            else if (mapped_only && map.gid == GROUP_NOT_MAPPED)
                PASSDB_LOG(11, "enum_group_mapping: group %s is non mapped\n", name);
            else if (domain && sid_compare_domain(*domain, map.sid) != 0)
                PASSDB_LOG(11, "enum_group_mapping: group %s is not in domain\n",
                           dom_sid_string(map.sid).c_str());
            else
                maps.push_back(map);
            return false;
        });
    }

    NTSTATUS one_alias_membership(const dom_sid &member, std::vector<dom_sid> &aliases) override {
        std::string text;
        return fetch_aliases(member_key(member), text, aliases);
    }

    NTSTATUS add_aliasmem(const dom_sid &alias, const dom_sid &member) override {
        group_map map;
        if (!get_group_map_from_sid(alias, map) || !is_alias(map))
            return NT_STATUS_NO_SUCH_ALIAS;
        return change_aliases(member, [&](std::vector<dom_sid> &aliases, std::string &text) {
            if (std::find(aliases.begin(), aliases.end(), alias) != aliases.end())
                return NT_STATUS_MEMBER_IN_ALIAS;
            text += (text.empty() ? "" : " ") + dom_sid_string(alias);
            return NT_STATUS_OK;
        });
    }

    NTSTATUS del_aliasmem(const dom_sid &alias, const dom_sid &member) override {
        return change_aliases(member, [&](std::vector<dom_sid> &aliases, std::string &text) {
            const auto found = std::find(aliases.begin(), aliases.end(), alias);
            if (found == aliases.end())
                return NT_STATUS_MEMBER_NOT_IN_ALIAS;
            *found = aliases.back();
            aliases.pop_back();
            text.clear();
            for (const dom_sid &left : aliases)
                text += " " + dom_sid_string(left);
            return NT_STATUS_OK;
        });
    }

    // One transaction from reading the list to writing it: nobody else's change is lost.
    template <class F> NTSTATUS change_aliases(const dom_sid &member, F change) {
        db_transaction transaction(*db, "transaction_cancel failed");
        if (!transaction.started()) {
            PASSDB_LOG(0, "transaction_start failed\n");
            return NT_STATUS_INTERNAL_DB_CORRUPTION;
        }
        const std::string key = member_key(member);
        std::string text;
        std::vector<dom_sid> aliases;
        NTSTATUS status = fetch_aliases(key, text, aliases);
        if (NT_STATUS_IS_OK(status))
            status = change(aliases, text);
        if (!NT_STATUS_IS_OK(status))
            return status;

        status = text.empty() ? dbwrap_delete_bystring(db, key.c_str())
                              : dbwrap_store_bystring(db, key.c_str(), string_term_kvs_data(text),
                                                      KVS_REPLACE);
        if (!NT_STATUS_IS_OK(status)) {
            PASSDB_LOG(10, "dbwrap_store_bystring failed: %s\n", nt_errstr(status).c_str());
            return status;
        }
        if (!transaction.commit()) {
            PASSDB_LOG(0, "transaction_commit failed\n");
            return NT_STATUS_INTERNAL_DB_CORRUPTION;
        }
        return NT_STATUS_OK;
    }

    NTSTATUS enum_aliasmem(const dom_sid &alias, std::vector<dom_sid> &members) override {
        group_map map;
        if (!get_group_map_from_sid(alias, map) || !is_alias(map))
            return NT_STATUS_NO_SUCH_ALIAS;
        members.clear();
        const int walked = db->traverse_read([&](db_record *record) {
            dom_sid member, candidate;
            if (sid_of_key(record->key.text(), MEMBEROF_PREFIX, member))
                for (const auto &text : alias_texts(record->value))
                    if (string_to_sid(candidate, text) && candidate == alias)
                        members.push_back(member);
            return 0;
        });
        return walked < 0 ? NT_STATUS_INTERNAL_DB_CORRUPTION : NT_STATUS_OK;
    }
};

} // namespace

groupdb_backend *groupdb_kvs_init() {
    static kvs_groups groups;
    if (!db)
        db = db_open(nullptr, state_path("group_mapping.kvs").c_str(), 0, KVS_DEFAULT,
                     O_RDWR | O_CREAT, 0600);
    if (!db) {
        static int level = 0; // later attempts tell nothing new
        PASSDB_LOG(level, "Failed to open group mapping database: %s\n", strerror(errno));
        PASSDB_LOG(3, "Failed to initialise kvs mapping backend\n");
        level = 3;
        return nullptr;
    }
    return &groups;
}
