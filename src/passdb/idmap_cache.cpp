#include "passdb/idmap_cache.h"

#include "base/format.h"
#include "config/loadparm.h"
#include "dbwrap/gencache.h"
#include "security/util_sid.h"

#include <charconv>

// kind is "UID" or "GID"; both are kept in the same way.
static std::string sid_key(const char *kind, const dom_sid &sid) {
    return format_string("IDMAP/SID2%s/%s", kind, dom_sid_string(sid).c_str());
}
static std::string id_key(const char *kind, uint32_t id) {
    return format_string("IDMAP/%s2SID/%d", kind, int(id));
}

static constexpr uint32_t none = uint32_t(-1);

static void set_sid2id(const char *kind, const dom_sid &sid, uint32_t id) {
    const time_t now = time(nullptr);
    const time_t known = now + lp_idmap_cache_time();
    const time_t unknown = now + lp_idmap_negative_cache_time();
    const bool null_sid = is_null_sid(sid);
    if (!null_sid)
        gencache_set(sid_key(kind, sid).c_str(), std::to_string(int(id)).c_str(),
                     id == none ? unknown : known);
    if (id != none)
        gencache_set(id_key(kind, id).c_str(), null_sid ? "-" : dom_sid_string(sid).c_str(),
                     null_sid ? unknown : known);
}

static bool find_sid2id(const char *kind, const dom_sid &sid, uint32_t &id, bool &expired) {
    std::string value;
    time_t timeout;
    if (!gencache_get(sid_key(kind, sid).c_str(), &value, &timeout))
        return false;
    int number; // -1 is stored as such
    const auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), number);
    if (error != std::errc() || end != value.data() + value.size())
        return false;
    id = uint32_t(number);
    expired = timeout <= time(nullptr);
    return true;
}

static bool find_id2sid(const char *kind, uint32_t id, dom_sid &sid, bool &expired) {
    std::string value;
    time_t timeout;
    if (!gencache_get(id_key(kind, id).c_str(), &value, &timeout))
        return false;
    sid = {};
    if (!value.starts_with('-') && !string_to_sid(sid, value))
        return false;
    expired = timeout <= time(nullptr);
    return true;
}

void idmap_cache_set_sid2uid(const dom_sid &sid, uid_t uid) { set_sid2id("UID", sid, uid); }
void idmap_cache_set_sid2gid(const dom_sid &sid, gid_t gid) { set_sid2id("GID", sid, gid); }
bool idmap_cache_find_sid2uid(const dom_sid &sid, uid_t &uid, bool &expired) {
    return find_sid2id("UID", sid, uid, expired);
}
bool idmap_cache_find_sid2gid(const dom_sid &sid, gid_t &gid, bool &expired) {
    return find_sid2id("GID", sid, gid, expired);
}
bool idmap_cache_find_uid2sid(uid_t uid, dom_sid &sid, bool &expired) {
    return find_id2sid("UID", uid, sid, expired);
}
bool idmap_cache_find_gid2sid(gid_t gid, dom_sid &sid, bool &expired) {
    return find_id2sid("GID", gid, sid, expired);
}
