#pragma once
// Brings an account file of an older version up to date. One process does it, the others wait.
#include "dbwrap/dbwrap.h"

#include <optional>
#include <string>

inline constexpr int32_t KVSSAM_VERSION = 4, KVSSAM_MINOR_VERSION = 0;

db_context *kvssam_open_file(HMEM_CTX *ctx, const std::string &path);

// A version number of the file: 0 when it holds none, none when it can't be read.
std::optional<int32_t> kvssam_fetch_version(db_context *db, const char *key);

// db is the open file and is replaced by another handle on the way; null after a failure. Accounts
// may be read through it while it runs.
bool kvssam_upgrade(HMEM_CTX *ctx, const std::string &path, db_context *&db);
