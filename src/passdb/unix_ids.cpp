#include "passdb/unix_ids.h"

#include "base/sys_accounts.h"
#include "dbwrap/memcache.h"
#include "passdb/idmap_cache.h"
#include "passdb/log.h"
#include "passdb/machine_sid.h"
#include "passdb/nsbridge.h"
#include "passdb/pdb.h"
#include "security/util_sid.h"
#include "security/wellknown.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace {

// The binary form of a SID: only the places in use.
KVS_DATA sid_key(const dom_sid &sid) {
    return {&sid, offsetof(dom_sid, sub_auths) + sizeof(uint32_t) * size_t(sid.num_auths)};
}

// Users and groups are mapped in the same way, through different doors.
struct id_kind {
    const char *id; // "uid"
    int bridge_log_level;
    const dom_sid &unix_domain;
    bool (*cached_sid)(uint32_t id, dom_sid &sid, bool &expired);
    bool (*cached_id)(const dom_sid &sid, uint32_t &id, bool &expired);
    bool (*bridge_sid)(dom_sid &sid, uint32_t id);
    bool (*bridge_id)(const dom_sid &sid, uint32_t &id);
    bool (*account_sid)(uint32_t id, dom_sid &sid);
    memcache_kind id2sid, sid2id;

    void store(const dom_sid &sid, uint32_t id) const {
        memcache_add(nullptr, sid2id, sid_key(sid), {&id, sizeof id});
        memcache_add(nullptr, id2sid, {&id, sizeof id}, sid_key(sid));
    }
    // The SID that this process remembers for an id, and the id for a SID.
    bool remembered_sid(uint32_t id, dom_sid &sid) const {
        const auto value = memcache_lookup(nullptr, id2sid, {&id, sizeof id});
        if (!value)
            return false;
        memcpy(&sid, value->dptr, std::min(value->dsize, sizeof sid));
        if (sid.num_auths >= 0 && sid.num_auths <= 15 && sid_key(sid).dsize == value->dsize)
            return true;
        log_assertion(DEBUG_PASSDB, "cache_value.length == ndr_size_dom_sid(psid, NULL, 0)");
        sid = {};
        return false;
    }
    bool remembered_id(const dom_sid &sid, uint32_t &id) const {
        const auto value = memcache_lookup(nullptr, sid2id, sid_key(sid));
        if (!value)
            return false;
        if (value->dsize != sizeof id) {
            log_assertion(DEBUG_PASSDB,
                          std::string("cache_value.length == sizeof(*p") + this->id + ")");
            return false;
        }
        memcpy(&id, value->dptr, sizeof id);
        return true;
    }
};

const id_kind users{.id = "uid",
                    .bridge_log_level = 5,
                    .unix_domain = global_sid_Unix_Users,
                    .cached_sid = idmap_cache_find_uid2sid,
                    .cached_id = idmap_cache_find_sid2uid,
                    .bridge_sid = nsbridge_uid_to_sid,
                    .bridge_id = nsbridge_sid_to_uid,
                    .account_sid = pdb_uid_to_sid,
                    .id2sid = MEMCACHE_UID_SID,
                    .sid2id = MEMCACHE_SID_UID};
const id_kind groups{.id = "gid",
                     .bridge_log_level = 10,
                     .unix_domain = global_sid_Unix_Groups,
                     .cached_sid = idmap_cache_find_gid2sid,
                     .cached_id = idmap_cache_find_sid2gid,
                     .bridge_sid = nsbridge_gid_to_sid,
                     .bridge_id = nsbridge_sid_to_gid,
                     .account_sid = pdb_gid_to_sid,
                     .id2sid = MEMCACHE_GID_SID,
                     .sid2id = MEMCACHE_SID_GID};

void id_to_sid(const id_kind &kind, dom_sid &sid, uint32_t id) {
    sid = {};
    if (kind.remembered_sid(id, sid))
        return;
    bool expired = true;
    const bool cached = kind.cached_sid(id, sid, expired) && !expired;
    if (!cached && !kind.bridge_sid(sid, id)) {
        PASSDB_LOG(5, "%s_to_sid: nsbridge failed to find a sid for %s %u\n", kind.id, kind.id, id);
        sid = {};
    }
    const bool mapped = !is_null_sid(sid);
    if (!mapped && !kind.account_sid(id, sid))
        sid_compose(sid, kind.unix_domain, id);
    PASSDB_LOG(10, "%s%s %u -> sid %s\n", mapped ? "" : "LEGACY: ", kind.id, id,
               dom_sid_string(sid).c_str());
    kind.store(sid, id);
}

// By the account database alone.
bool legacy_sid_to_id(const id_kind &kind, const dom_sid &sid, uint32_t &id) {
    const std::string text = dom_sid_string(sid);
    const bool want_user = &kind == &users;
    bool found = false;
    uint32_t rid;
    if (!want_user && (sid_check_is_in_builtin(sid) || sid_check_is_in_wellknown_domain(sid))) {
        group_map map;
        found = pdb_getgrsid(map, sid) && map.gid != GROUP_NOT_MAPPED;
        id = map.gid;
    } else if (lsa_SidType type;
               sid_peek_check_rid(get_global_sam_sid(), sid, rid) && pdb_sid_to_id(sid, id, type)) {
        found =
            want_user ? type == SID_NAME_USER : type == SID_NAME_DOM_GRP || type == SID_NAME_ALIAS;
        if (!found) {
            PASSDB_LOG(5, "%ssid %s is a %s, expected a %s\n",
                       want_user ? "" : "LEGACY: ", text.c_str(), sid_type_lookup(type),
                       want_user ? "user" : "group");
            return false;
        }
    }
    if (!found) {
        PASSDB_LOG(10, "LEGACY: mapping failed for sid %s\n", text.c_str());
        return false;
    }
    PASSDB_LOG(10, "LEGACY: sid %s -> %s %u\n", text.c_str(), kind.id, id);
    kind.store(sid, id);
    return true;
}

bool sid_to_id(const id_kind &kind, const dom_sid &sid, uint32_t &id) {
    if (kind.remembered_id(sid, id))
        return true;
    uint32_t other;
    if ((&kind == &users ? groups : users).remembered_id(sid, other))
        return false;
    const std::string text = dom_sid_string(sid);
    if (sid_peek_check_rid(kind.unix_domain, sid, id)) {
        PASSDB_LOG(10, "sid %s -> %s %u\n", text.c_str(), kind.id, id);
        return true;
    }
    bool expired = true;
    const bool cached = kind.cached_id(sid, id, expired) && !expired;
    if (cached && id == uint32_t(-1))
        return legacy_sid_to_id(kind, sid, id);
    if (!cached && !kind.bridge_id(sid, id)) {
        PASSDB_LOG(kind.bridge_log_level, "nsbridge failed to find a %s for sid %s\n", kind.id,
                   text.c_str());
        return legacy_sid_to_id(kind, sid, id);
    }
    PASSDB_LOG(10, "sid %s -> %s %u\n", text.c_str(), kind.id, id);
    kind.store(sid, id);
    return true;
}

} // namespace

void uid_to_sid(dom_sid &sid, uid_t uid) { id_to_sid(users, sid, uid); }
void gid_to_sid(dom_sid &sid, gid_t gid) { id_to_sid(groups, sid, gid); }
bool sid_to_uid(const dom_sid &sid, uid_t &uid) { return sid_to_id(users, sid, uid); }
bool sid_to_gid(const dom_sid &sid, gid_t &gid) { return sid_to_id(groups, sid, gid); }

void store_uid_sid_cache(const dom_sid &sid, uid_t uid) { users.store(sid, uid); }
void store_gid_sid_cache(const dom_sid &sid, gid_t gid) { groups.store(sid, gid); }

void forget_unix_ids() {
    for (const id_kind *kind : {&users, &groups})
        for (const memcache_kind known : {kind->id2sid, kind->sid2id})
            memcache_flush(nullptr, known);
}

// ---- the Unix groups of a user

int sys_getgrouplist(const char *user, gid_t gid, gid_t *list, int *count) {
    PASSDB_LOG(10, "sys_getgrouplist: user [%s]\n", user);
    no_nsbridged quiet;
    return sys_accounts.getgrouplist(user, gid, list, count);
}

bool getgroups_unix_user(const std::string &user, gid_t primary_gid, std::vector<gid_t> &gids) {
    std::vector<gid_t> list(128);
    int count = int(list.size());
    if (sys_getgrouplist(user.c_str(), primary_gid, list.data(), &count) == -1) {
        list.resize(size_t(count)); // now it says how many there are
        if (sys_getgrouplist(user.c_str(), primary_gid, list.data(), &count) == -1) {
            PASSDB_LOG(0, "get_user_groups: failed to get the unix group list\n");
            return false;
        }
    }
    gids = {primary_gid};
    for (gid_t gid : std::span(list).first(size_t(count)))
        if (std::find(gids.begin(), gids.end(), gid) == gids.end())
            gids.push_back(gid);
    return true;
}
