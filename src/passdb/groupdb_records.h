#pragma once
// The records of "group_mapping.kvs": groups under "UNIXGROUP/SID", and the aliases of a member, as
// a list of SIDs, under "MEMBEROF/SID".
#include "kvs/kvs.h"
#include "passdb/groupdb.h"

#include <string>
#include <vector>

inline constexpr char GROUP_PREFIX[] = "UNIXGROUP/", MEMBEROF_PREFIX[] = "MEMBEROF/";

DATA_BLOB pack_group(const group_map &map);
bool unpack_group(std::span<const uint8_t> value, group_map &map); // all but the SID

// The SID in a key with the given prefix.
bool sid_of_key(std::string_view key, std::string_view prefix, dom_sid &sid);

std::vector<std::string> alias_texts(KVS_DATA value);
