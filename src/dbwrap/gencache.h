// The general cache: small values under string keys until a given time, shared by all processes.
// Everything may fail at any time, and then the value is simply not there.
#pragma once

#include "base/data_blob.h"

#include <ctime>
#include <functional>
#include <span>
#include <string>

bool gencache_set(const char *keystr, const char *value, time_t timeout);
bool gencache_set_data_blob(const char *keystr, std::span<const uint8_t> blob, time_t timeout);

// False for an absent, deleted or expired entry, also when its time is now. Results that are not
// wanted may be null.
bool gencache_get(const char *keystr, std::string *value, time_t *timeout = nullptr);
bool gencache_get_data_blob(const char *keystr, DATA_BLOB *blob, time_t *timeout = nullptr,
                            bool *was_expired = nullptr);
bool gencache_del(const char *keystr);

// Moves what was set lately into the stable file. Happens by itself from time to time.
bool gencache_stabilize();

// Shows all entries whose key matches the pattern (as file names do), expired ones too; deleted
// ones have the time 0. Do not delete from inside the callback: collect the keys first.
void gencache_iterate(
    const std::function<void(const char *key, const char *value, time_t timeout)> &fn,
    const char *pattern);
