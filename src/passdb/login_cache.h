#pragma once
// The bad-password state of each account's last logins, for programs that check logins. Records
// stand under the account's NT user name; an account without one has none.
#include "passdb/samu.h"

#include <cstdint>
#include <ctime>
#include <optional>

struct login_cache_entry {
    time_t entry_timestamp = 0; // set by login_cache_write
    uint32_t acct_ctrl = 0;     // 16 bits are kept
    uint16_t bad_password_count = 0;
    time_t bad_password_time = 0;
};

// The other operations open the file as well.
bool login_cache_init();
bool login_cache_shutdown(); // false when it wasn't open

std::optional<login_cache_entry> login_cache_read(const samu *sam);
bool login_cache_write(const samu *sam, login_cache_entry entry);
bool login_cache_delentry(const samu *sam);
