#pragma once
// The ten account policies: numbered, named 32-bit settings in "account_policy.kvs".
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct db_context;

enum account_policy : int {
    POLICY_MIN_PASSWORD_LENGTH = 1,
    POLICY_PASSWORD_HISTORY = 2,
    POLICY_LOGON_TO_CHANGE_PASSWORD = 3,
    POLICY_MAX_PASSWORD_AGE = 4, // seconds; 0xFFFFFFFF: never
    POLICY_MIN_PASSWORD_AGE = 5, // seconds
    POLICY_LOCKOUT_DURATION = 6, // minutes; 0xFFFFFFFF: for ever
    POLICY_RESET_COUNT_MINUTES = 7,
    POLICY_BAD_LOCKOUT_ATTEMPT = 8,
    POLICY_DISCONNECT_TIME = 9,
    POLICY_REFUSE_MACHINE_PASSWORD_CHANGE = 10,
};

// Null, or 0, for what is unknown.
const char *decode_account_policy_name(int policy);
const char *account_policy_get_desc(int policy);
const char *get_account_policy_attr(int policy);
int account_policy_name_to_typenum(std::string_view name);
bool account_policy_get_default(int policy, uint32_t &value);
std::vector<std::string> account_policy_names_list();

// The file is made, or brought up to date, on first use; it also holds the privileges.
bool init_account_policy();
db_context *get_account_pol_db(); // null when it cannot be opened
void close_account_policy();      // the next use opens it again

bool account_policy_get(int policy, uint32_t &value); // false leaves 0
bool account_policy_set(int policy, uint32_t value);

// A copy of a value in the general cache, for 60 seconds.
bool cache_account_policy_set(int policy, uint32_t value);
bool cache_account_policy_get(int policy, uint32_t &value);
