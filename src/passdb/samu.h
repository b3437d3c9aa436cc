#pragma once
// The record of one account. Backends fill it and store it; an operation that changes an account
// edits it in between. Every field remembers where its value comes from, which decides what a
// backend stores.
#include "base/data_blob.h"
#include "base/dom_sid.h"
#include "base/hmem.h"
#include "base/ntstatus.h"
#include "base/secret.h"
#include "config/username.h"

#include <array>
#include <bitset>
#include <cstdint>
#include <ctime>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

struct pdb_methods;

enum samu_value_state {
    SAMU_VALUE_DEFAULT, // derived from the configuration
    SAMU_VALUE_SET,     // read from storage
    SAMU_VALUE_CHANGED, // changed by an operation
};

enum samu_element {
    SAMU_HOMEDIR = 1,
    SAMU_PROFILE_PATH,
    SAMU_DIR_DRIVE,
    SAMU_LOGON_SCRIPT,
    SAMU_LOGON_TIME,
    SAMU_LOGOFF_TIME,
    SAMU_KICKOFF_TIME,
    SAMU_BAD_PASSWORD_TIME,
    SAMU_PASS_CAN_CHANGE_TIME,
    SAMU_PASS_MUST_CHANGE_TIME,
    SAMU_PLAINTEXT_PW,
    SAMU_USERNAME,
    SAMU_FULLNAME,
    SAMU_DOMAIN,
    SAMU_NT_USERNAME,
    SAMU_HOURS_LEN,
    SAMU_LOGON_DIVS,
    SAMU_USER_SID,
    SAMU_GROUP_SID,
    SAMU_ACCT_CTRL,
    SAMU_PASS_LAST_SET_TIME,
    SAMU_ACCT_DESC,
    SAMU_WORKSTATIONS,
    SAMU_COMMENT,
    SAMU_MUNGED_DIAL,
    SAMU_HOURS,
    SAMU_BAD_PASSWORD_COUNT = 28,
    SAMU_LOGON_COUNT,
    SAMU_UNKNOWN_6,
    SAMU_LM_PW,
    SAMU_NT_PW,
    SAMU_PW_HISTORY,
    SAMU_BACKEND_PRIVATE_DATA,
    SAMU_ELEMENTS,
};

inline constexpr size_t LM_HASH_LEN = 16, NT_HASH_LEN = 16;
// An entry of the password history: 16 bytes of salt, then the salted NT hash. The newest is first.
inline constexpr size_t PW_HISTORY_ENTRY_LEN = 32;
inline constexpr time_t SAMU_TIME_MAX = 0x7fffffff; // "never"
constexpr uint32_t pdb_build_fields_present() { return 0xffffff; }

struct samu {
    pdb_methods *methods = nullptr; // the backend that filled the record
    std::bitset<SAMU_ELEMENTS> change_flags, set_flags;

    time_t logon_time = 0;
    time_t logoff_time = SAMU_TIME_MAX;
    time_t kickoff_time = SAMU_TIME_MAX;
    time_t bad_password_time = 0;
    time_t pass_last_set_time = 0;
    time_t pass_can_change_time = 0;
    time_t pass_must_change_time = SAMU_TIME_MAX;

    std::string username; // the Unix name
    std::string domain;
    std::string nt_username;
    std::string full_name;
    std::string home_dir;
    std::string dir_drive;
    std::string logon_script;
    std::string profile_path;
    std::string acct_desc;
    std::string workstations;
    std::string comment;
    std::string munged_dial;
    // What the file holds for those that callers get expanded and cut, until somebody sets a new
    // one.
    std::map<samu_element, DATA_BLOB> stored_texts;

    dom_sid user_sid{};
    std::optional<dom_sid> group_sid; // found when it is first asked for

    secret lm_pw, nt_pw; // 16 bytes, or none
    secret nt_pw_his;    // whole entries
    secret plaintext_pw;

    uint32_t acct_ctrl = 0x10; // ACB_NORMAL
    uint32_t fields_present = pdb_build_fields_present();
    uint16_t logon_divs = 168; // units in a week
    uint32_t hours_len = 21;   // bytes of the bitmap in use
    std::array<uint8_t, 32> hours{};
    uint16_t bad_password_count = 0;
    uint16_t logon_count = 0;
    uint32_t unknown_6 = 1260;

    // The record as the backend keeps it; empty for one that was not read. Where another process
    // has changed it meanwhile, an update must not write that change away.
    secret stored;
    uint32_t stored_rid = 0; // its RID there, for backends that store one

    const pdb_methods *backend_private_methods = nullptr;
    std::shared_ptr<void> backend_private_data;
    std::optional<unix_user> unix_pw;

    samu();
};

samu *samu_new(HMEM_CTX *ctx);

// Fields that are plain numbers and texts: pdb_get_NAME and pdb_set_NAME.
// X(NAME, member, type, element)
#define SAMU_NUMBERS(X)                                                                            \
    X(acct_ctrl, acct_ctrl, uint32_t, SAMU_ACCT_CTRL)                                              \
    X(logon_time, logon_time, time_t, SAMU_LOGON_TIME)                                             \
    X(logoff_time, logoff_time, time_t, SAMU_LOGOFF_TIME)                                          \
    X(kickoff_time, kickoff_time, time_t, SAMU_KICKOFF_TIME)                                       \
    X(bad_password_time, bad_password_time, time_t, SAMU_BAD_PASSWORD_TIME)                        \
    X(pass_last_set_time, pass_last_set_time, time_t, SAMU_PASS_LAST_SET_TIME)                     \
    X(logon_divs, logon_divs, uint16_t, SAMU_LOGON_DIVS)                                           \
    X(hours_len, hours_len, uint32_t, SAMU_HOURS_LEN)                                              \
    X(bad_password_count, bad_password_count, uint16_t, SAMU_BAD_PASSWORD_COUNT)                   \
    X(logon_count, logon_count, uint16_t, SAMU_LOGON_COUNT)                                        \
    X(unknown_6, unknown_6, uint32_t, SAMU_UNKNOWN_6)

// X(NAME, member, element, what the log calls it; null: not logged)
#define SAMU_TEXTS(X)                                                                              \
    X(username, username, SAMU_USERNAME, "pdb_set_username: setting username")                     \
    X(domain, domain, SAMU_DOMAIN, "pdb_set_domain: setting domain")                               \
    X(nt_username, nt_username, SAMU_NT_USERNAME, "pdb_set_nt_username: setting nt username")      \
    X(fullname, full_name, SAMU_FULLNAME, "pdb_set_full_name: setting full name")                  \
    X(homedir, home_dir, SAMU_HOMEDIR, "pdb_set_homedir: setting home dir")                        \
    X(dir_drive, dir_drive, SAMU_DIR_DRIVE, "pdb_set_dir_drive: setting dir drive")                \
    X(logon_script, logon_script, SAMU_LOGON_SCRIPT, "pdb_set_logon_script: setting logon script") \
    X(profile_path, profile_path, SAMU_PROFILE_PATH, "pdb_set_profile_path: setting profile path") \
    X(acct_desc, acct_desc, SAMU_ACCT_DESC, nullptr)                                               \
    X(workstations, workstations, SAMU_WORKSTATIONS, "pdb_set_workstations: setting workstations") \
    X(comment, comment, SAMU_COMMENT, nullptr)                                                     \
    X(munged_dial, munged_dial, SAMU_MUNGED_DIAL, nullptr)

#define X(name, member, type, element)                                                             \
    inline type pdb_get_##name(const samu *sam) { return sam->member; }                            \
    bool pdb_set_##name(samu *sam, type value, samu_value_state state);
SAMU_NUMBERS(X)
#undef X

#define X(name, member, element, log)                                                              \
    inline const std::string &pdb_get_##name(const samu *sam) { return sam->member; }              \
    bool pdb_set_##name(samu *sam, std::string_view value, samu_value_state state);
SAMU_TEXTS(X)
#undef X

samu_value_state pdb_get_init_flags(const samu *sam, samu_element element);
bool pdb_set_init_flags(samu *sam, samu_element element, samu_value_state state);

// When the password may and must change next, by the policies; the stored time is the one
// "noncalc".
time_t pdb_get_pass_can_change_time(const samu *sam);
time_t pdb_get_pass_can_change_time_noncalc(const samu *sam);
time_t pdb_get_pass_must_change_time(const samu *sam);
bool pdb_get_pass_can_change(const samu *sam);
bool pdb_set_pass_can_change_time(samu *sam, time_t value, samu_value_state state);
bool pdb_set_pass_must_change_time(samu *sam, time_t value, samu_value_state state);
bool pdb_set_pass_can_change(samu *sam, bool can_change);

inline const std::array<uint8_t, 32> &pdb_get_hours(const samu *sam) { return sam->hours; }
// An empty view clears the bitmap.
bool pdb_set_hours(samu *sam, std::span<const uint8_t> hours, samu_value_state state);
DATA_BLOB get_logon_hours_from_pdb(const samu *sam); // 168 bytes, for the wire

inline const dom_sid &pdb_get_user_sid(const samu *sam) { return sam->user_sid; }
bool pdb_set_user_sid(samu *sam, const dom_sid &sid, samu_value_state state);
bool pdb_set_user_sid_from_string(samu *sam, const std::string &text, samu_value_state state);
// The group of the Unix user, as a group of the local domain; null when there is no such user.
const dom_sid *pdb_get_group_sid(samu *sam);
bool pdb_set_group_sid(samu *sam, const dom_sid &sid, samu_value_state state);
// The RID of an account or of its group; 0 outside the local domain.
uint32_t pdb_get_user_rid(const samu *sam);
uint32_t pdb_get_group_rid(samu *sam);
bool pdb_set_user_sid_from_rid(samu *sam, uint32_t rid, samu_value_state state);
bool pdb_set_group_sid_from_rid(samu *sam, uint32_t rid, samu_value_state state);

// Hashes are 16 bytes long; an empty view means none.
std::span<const uint8_t> pdb_get_lanman_passwd(const samu *sam);
std::span<const uint8_t> pdb_get_nt_passwd(const samu *sam);
std::span<const uint8_t> pdb_get_pw_history(const samu *sam); // whole entries
inline const secret &pdb_get_plaintext_passwd(const samu *sam) { return sam->plaintext_pw; }
bool pdb_set_lanman_passwd(samu *sam, std::span<const uint8_t> hash, samu_value_state state);
bool pdb_set_nt_passwd(samu *sam, std::span<const uint8_t> hash, samu_value_state state);
bool pdb_set_pw_history(samu *sam, std::span<const uint8_t> history, samu_value_state state);
bool pdb_set_plaintext_pw_only(samu *sam, const secret &password, samu_value_state state);
// How many entries the policy wants, or as many as there are when it cannot be read; and a history
// cut or filled up with zeros to that many.
uint32_t pdb_history_length(std::span<const uint8_t> history);
secret pdb_resize_history(std::span<const uint8_t> history, uint32_t entries);
// Sets the password: both hashes, the time and, for users, the history.
bool pdb_set_plaintext_passwd(samu *sam, const secret &password);

// Null for another's data.
void *pdb_get_backend_private_data(const samu *sam, const pdb_methods *backend);
bool pdb_set_backend_private_data(samu *sam, std::shared_ptr<void> data, const pdb_methods *backend,
                                  samu_value_state state);

bool pdb_copy_sam_account(samu *dst, samu *src);

// Fill the record from a Unix user. The first derives the RID from the user id, the second takes a
// new one when the backend stores RIDs.
NTSTATUS samu_set_unix(samu *sam, const std::optional<unix_user> &pwd);
NTSTATUS samu_alloc_rid_unix(samu *sam, const std::optional<unix_user> &pwd);
