#pragma once
// Bad-password count and automatic lockout, by the account policies. Only the record changes; the
// caller stores it.
#include "passdb/samu.h"

// Forget old failures, release an old lock. updated becomes true when the record changed.
bool pdb_update_bad_password_count(samu *sam, bool *updated = nullptr);
bool pdb_update_autolock_flag(samu *sam, bool *updated = nullptr);
// Counts one more failure and locks the account when there were too many.
bool pdb_increment_bad_password_count(samu *sam);
