#pragma once
// The SID of this machine, of which all local accounts and groups are part.
#include "base/dom_sid.h"

#include <optional>

// Found in the secrets store, or created there on the first call on a new system. Stops the process
// when neither works: no account may be made without it.
dom_sid get_global_sam_sid();
// The same, but tells what failed.
std::optional<dom_sid> find_global_sam_sid(const char *&failure);
void reset_global_sam_sid();     // the next call reads the store again
dom_sid local_sid(uint32_t rid); // of a local account or group

bool sid_check_is_domain(const dom_sid &sid);
bool sid_check_is_in_our_domain(const dom_sid &sid);
