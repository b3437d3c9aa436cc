#pragma once
// Lists of user and group ids in which none stands twice.
#include <algorithm>
#include <sys/types.h>
#include <vector>

inline bool add_uid_to_array_unique(uid_t uid, std::vector<uid_t> &uids) {
    if (std::find(uids.begin(), uids.end(), uid) == uids.end())
        uids.push_back(uid);
    return true;
}
inline bool add_gid_to_array_unique(gid_t gid, std::vector<gid_t> &gids) {
    return add_uid_to_array_unique(gid, gids);
}
