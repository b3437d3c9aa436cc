#pragma once
// Which SID belongs to which Unix id, in the general cache, "none" included. A null SID or the id
// -1 means none.
#include "base/dom_sid.h"

#include <sys/types.h>

void idmap_cache_set_sid2uid(const dom_sid &sid, uid_t uid);
void idmap_cache_set_sid2gid(const dom_sid &sid, gid_t gid);
bool idmap_cache_find_sid2uid(const dom_sid &sid, uid_t &uid, bool &expired);
bool idmap_cache_find_sid2gid(const dom_sid &sid, gid_t &gid, bool &expired);
bool idmap_cache_find_uid2sid(uid_t uid, dom_sid &sid, bool &expired);
bool idmap_cache_find_gid2sid(gid_t gid, dom_sid &sid, bool &expired);
