#include "passdb/samu.h"

#include "config/loadparm.h"
#include "config/substitute.h"
#include "config/util_names.h"
#include "crypto/password_hash.h"
#include "passdb/account_pol.h"
#include "passdb/local_domain.h"
#include "passdb/log.h"
#include "passdb/lookup.h"
#include "passdb/machine_sid.h"
#include "passdb/pdb.h"
#include "passdb/samu_codec.h"
#include "passdb/unix_ids.h"
#include "security/flag_mapping.h" // the ACB_ flags
#include "security/util_sid.h"
#include "text/charcnv.h"
#include "text/util_str.h"

#include <algorithm>
#include <cstring>

samu::samu() { std::fill_n(hours.begin(), 21, 0xFF); }

samu *samu_new(HMEM_CTX *ctx) { return hmem_make<samu>(ctx); }

// ---- where a value comes from

static constexpr const char *state_names[] = {"DEFAULT", "SET", "CHANGED"};

samu_value_state pdb_get_init_flags(const samu *sam, samu_element element) {
    const samu_value_state state = sam->change_flags[element] ? SAMU_VALUE_CHANGED
                                   : sam->set_flags[element]  ? SAMU_VALUE_SET
                                                              : SAMU_VALUE_DEFAULT;
    PASSDB_LOG(11, "element %d: %s\n", element, state_names[state]);
    return state;
}

bool pdb_set_init_flags(samu *sam, samu_element element, samu_value_state state) {
    sam->change_flags[element] = state == SAMU_VALUE_CHANGED;
    sam->set_flags[element] = state != SAMU_VALUE_DEFAULT;
    PASSDB_LOG(11, "element %d -> now %s\n", element, state_names[state]);
    return true;
}

// ---- fields without a rule of their own

#define X(name, member, type, element)                                                             \
    bool pdb_set_##name(samu *sam, type value, samu_value_state state) {                           \
        sam->member = value;                                                                       \
        return pdb_set_init_flags(sam, element, state);                                            \
    }
SAMU_NUMBERS(X)
X(pass_can_change_time, pass_can_change_time, time_t, SAMU_PASS_CAN_CHANGE_TIME)
X(pass_must_change_time, pass_must_change_time, time_t, SAMU_PASS_MUST_CHANGE_TIME)
#undef X

static bool set_text(samu *sam, std::string &member, std::string_view value, samu_element element,
                     samu_value_state state, const char *log) {
    if (log)
        PASSDB_LOG(10, "%s %.*s, was %s\n", log, int(value.size()), value.data(), member.c_str());
    member = value;
    sam->stored_texts.erase(element);
    return pdb_set_init_flags(sam, element, state);
}

#define X(name, member, element, log)                                                              \
    bool pdb_set_##name(samu *sam, std::string_view value, samu_value_state state) {               \
        return set_text(sam, sam->member, value, element, state, log);                             \
    }
SAMU_TEXTS(X)
#undef X

bool pdb_set_hours(samu *sam, std::span<const uint8_t> hours, samu_value_state state) {
    sam->hours.fill(0);
    std::copy_n(hours.begin(), std::min(hours.size(), sam->hours.size()), sam->hours.begin());
    return pdb_set_init_flags(sam, SAMU_HOURS, state);
}

DATA_BLOB get_logon_hours_from_pdb(const samu *sam) {
    DATA_BLOB wire(168, 0xFF);
    std::copy_n(sam->hours.begin(), std::min<size_t>(sam->hours_len, sam->hours.size()),
                wire.begin());
    return wire;
}

void *pdb_get_backend_private_data(const samu *sam, const pdb_methods *backend) {
    return sam->backend_private_methods == backend ? sam->backend_private_data.get() : nullptr;
}

bool pdb_set_backend_private_data(samu *sam, std::shared_ptr<void> data, const pdb_methods *backend,
                                  samu_value_state state) {
    sam->backend_private_data = std::move(data);
    sam->backend_private_methods = backend;
    return pdb_set_init_flags(sam, SAMU_BACKEND_PRIVATE_DATA, state);
}

// ---- times of the password

time_t pdb_get_pass_can_change_time_noncalc(const samu *sam) { return sam->pass_can_change_time; }

time_t pdb_get_pass_can_change_time(const samu *sam) {
    if (sam->pass_last_set_time == 0)
        return 0;
    if (sam->pass_can_change_time == SAMU_TIME_MAX &&
        pdb_get_init_flags(sam, SAMU_PASS_CAN_CHANGE_TIME) == SAMU_VALUE_CHANGED)
        return sam->pass_can_change_time;
    uint32_t age = 0;
    if (!pdb_get_account_policy(POLICY_MIN_PASSWORD_AGE, age))
        age = 0;
    return std::min(sam->pass_last_set_time + age, SAMU_TIME_MAX);
}

time_t pdb_get_pass_must_change_time(const samu *sam) {
    if (sam->pass_last_set_time == 0)
        return 0;
    uint32_t age;
    if (sam->acct_ctrl & ACB_PWNOEXP || !pdb_get_account_policy(POLICY_MAX_PASSWORD_AGE, age) ||
        age == 0 || age == 0xffffffff)
        return SAMU_TIME_MAX;
    return std::min(sam->pass_last_set_time + age, SAMU_TIME_MAX);
}

bool pdb_get_pass_can_change(const samu *sam) {
    return sam->pass_can_change_time != SAMU_TIME_MAX || sam->pass_last_set_time == 0;
}

bool pdb_set_pass_can_change(samu *sam, bool can_change) {
    return pdb_set_pass_can_change_time(sam, can_change ? 0 : SAMU_TIME_MAX, SAMU_VALUE_CHANGED);
}

// ---- hashes and passwords

// What a field holds, or nothing when its length can't be right.
static std::span<const uint8_t> checked(const secret &field, bool good, const char *condition) {
    if (good)
        return field.bytes();
    log_assertion(DEBUG_PASSDB, condition);
    return {};
}

std::span<const uint8_t> pdb_get_lanman_passwd(const samu *sam) {
    return checked(sam->lm_pw, sam->lm_pw.empty() || sam->lm_pw.size() == LM_HASH_LEN,
                   "(!sampass->lm_pw.data) || sampass->lm_pw.length == LM_HASH_LEN");
}

std::span<const uint8_t> pdb_get_nt_passwd(const samu *sam) {
    return checked(sam->nt_pw, sam->nt_pw.empty() || sam->nt_pw.size() == NT_HASH_LEN,
                   "(!sampass->nt_pw.data) || sampass->nt_pw.length == NT_HASH_LEN");
}

std::span<const uint8_t> pdb_get_pw_history(const samu *sam) {
    return checked(sam->nt_pw_his, sam->nt_pw_his.size() % PW_HISTORY_ENTRY_LEN == 0,
                   "(!sampass->nt_pw_his.data) || ((sampass->nt_pw_his.length % "
                   "PW_HISTORY_ENTRY_LEN) == 0)");
}

bool pdb_set_lanman_passwd(samu *sam, std::span<const uint8_t> hash, samu_value_state state) {
    sam->lm_pw = lp_lanman_auth() ? secret(hash) : secret();
    return pdb_set_init_flags(sam, SAMU_LM_PW, state);
}

bool pdb_set_nt_passwd(samu *sam, std::span<const uint8_t> hash, samu_value_state state) {
    sam->nt_pw = secret(hash);
    return pdb_set_init_flags(sam, SAMU_NT_PW, state);
}

bool pdb_set_pw_history(samu *sam, std::span<const uint8_t> history, samu_value_state state) {
    sam->nt_pw_his = secret(history); // copied first: history may be a view of the old one
    return pdb_set_init_flags(sam, SAMU_PW_HISTORY, state);
}

bool pdb_set_plaintext_pw_only(samu *sam, const secret &password, samu_value_state state) {
    sam->plaintext_pw = password;
    return pdb_set_init_flags(sam, SAMU_PLAINTEXT_PW, state);
}

uint32_t pdb_history_length(std::span<const uint8_t> history) {
    uint32_t length = 0;
    if (!pdb_get_account_policy(POLICY_PASSWORD_HISTORY, length))
        length = uint32_t(history.size() / PW_HISTORY_ENTRY_LEN);
    return std::min(length, 1024u); // a damaged policy must not ask for gigabytes
}

secret pdb_resize_history(std::span<const uint8_t> history, uint32_t entries) {
    secret resized(entries * PW_HISTORY_ENTRY_LEN);
    std::copy_n(history.begin(), std::min(history.size(), resized.size()), resized.data());
    return resized;
}

static bool add_to_history(samu *sam, const secret &nt_hash) {
    const auto old = pdb_get_pw_history(sam);
    secret history = pdb_resize_history(old, pdb_history_length(old));
    if (!history.empty()) {
        uint8_t *entries = history.data();
        memmove(entries + PW_HISTORY_ENTRY_LEN, entries, history.size() - PW_HISTORY_ENTRY_LEN);
        memset(entries, 0, 16); // no salt
        memcpy(entries + 16, nt_hash.bytes().data(), NT_HASH_LEN);
    }
    return pdb_set_pw_history(sam, history.bytes(), SAMU_VALUE_CHANGED);
}

// A hash has "_" in the place of what is no text in the unix character set, and ends at a NUL.
// Where that set is ASCII, as it is when the configured one is unknown, each byte of an accented
// letter reads as a letter of its own: only the way back tells.
static bool has_hash_of_its_own(const secret &password) {
    if (password.text().find('\0') != std::string_view::npos)
        return false;
    const auto text = convert_secret(CHARSET_UNIX, CHARSET_UTF16LE, password.bytes(), false);
    return text && convert_secret(CHARSET_UTF16LE, CHARSET_UNIX, text->bytes(), false);
}

bool pdb_set_plaintext_passwd(samu *sam, const secret &password) {
    if (!has_hash_of_its_own(password)) // another password would be stored
        return false;
    const secret nt_hash = nt_hash_of(password.text());
    hash16 lm_hash;
    const bool has_lm = E_deshash(password.text(), lm_hash.out());
    return pdb_set_nt_passwd(sam, nt_hash.bytes(), SAMU_VALUE_CHANGED) &&
           pdb_set_lanman_passwd(sam, has_lm ? lm_hash.bytes() : std::span<const uint8_t>(),
                                 SAMU_VALUE_CHANGED) &&
           pdb_set_plaintext_pw_only(sam, password, SAMU_VALUE_CHANGED) &&
           pdb_set_pass_last_set_time(sam, time(nullptr), SAMU_VALUE_CHANGED) &&
           (!(sam->acct_ctrl & ACB_NORMAL) || add_to_history(sam, nt_hash));
}

// ---- SIDs

bool pdb_set_user_sid(samu *sam, const dom_sid &sid, samu_value_state state) {
    sam->user_sid = dom_sid_dup(sid);
    PASSDB_LOG(10, "pdb_set_user_sid: setting user sid %s\n", dom_sid_string(sid).c_str());
    return pdb_set_init_flags(sam, SAMU_USER_SID, state);
}

bool pdb_set_user_sid_from_string(samu *sam, const std::string &text, samu_value_state state) {
    PASSDB_LOG(10, "pdb_set_user_sid_from_string: setting user sid %s\n", text.c_str());
    dom_sid sid;
    if (!string_to_sid(sid, text)) {
        PASSDB_LOG(1, "pdb_set_user_sid_from_string: %s isn't a valid SID!\n", text.c_str());
        return false;
    }
    return pdb_set_user_sid(sam, sid, state);
}

// The SID of the user's Unix group, when that is a group of the local domain.
static std::optional<dom_sid> domain_group_of(const std::string &user, gid_t gid) {
    dom_sid sid;
    gid_to_sid(sid, gid);
    if (is_null_sid(sid))
        return {};
    uint32_t rid;
    if (sid_peek_check_rid(get_global_sam_sid(), sid, rid)) {
        if (rid == RID_ADMINS || rid == RID_USERS)
            return sid;
    } else if (!pdb_gid_to_sid(gid, sid)) {
        return {};
    }
    PASSDB_LOG(10, "do lookup_sid(%s) for group of user %s\n", dom_sid_string(sid).c_str(),
               user.c_str());
    lsa_SidType type = SID_NAME_UNKNOWN;
    if (lookup_sid(sid, nullptr, nullptr, &type) && type == SID_NAME_DOM_GRP)
        return sid;
    PASSDB_LOG(3, "Primary group %s for user %s is a %s and not a domain group\n",
               dom_sid_string(sid).c_str(), user.c_str(), sid_type_lookup(type));
    return {};
}

const dom_sid *pdb_get_group_sid(samu *sam) {
    if (!sam->group_sid) {
        const auto user = sam->unix_pw ? sam->unix_pw : Get_Pwnam_alloc(sam->username);
        if (!user) {
            PASSDB_LOG(0, "pdb_get_group_sid: Failed to find Unix account for %s\n",
                       sam->username.c_str());
            return nullptr;
        }
        const auto group = domain_group_of(sam->username, user->pw_gid);
        sam->group_sid = group ? *group : local_sid(RID_USERS);
    }
    return &*sam->group_sid;
}

bool pdb_set_group_sid(samu *sam, const dom_sid &sid, samu_value_state state) {
    gid_t gid;
    sam->group_sid = sid_to_gid(sid, gid) ? dom_sid_dup(sid) : local_sid(RID_USERS);
    PASSDB_LOG(10, "pdb_set_group_sid: setting group sid %s\n",
               dom_sid_string(*sam->group_sid).c_str());
    return pdb_set_init_flags(sam, SAMU_GROUP_SID, state);
}

static uint32_t local_rid(const dom_sid *sid) {
    uint32_t rid;
    return sid && sid_peek_check_rid(get_global_sam_sid(), *sid, rid) ? rid : 0;
}

uint32_t pdb_get_user_rid(const samu *sam) { return sam ? local_rid(&sam->user_sid) : 0; }
uint32_t pdb_get_group_rid(samu *sam) { return sam ? local_rid(pdb_get_group_sid(sam)) : 0; }

bool pdb_set_user_sid_from_rid(samu *sam, uint32_t rid, samu_value_state state) {
    const dom_sid sid = local_sid(rid);
    if (!sam || !pdb_set_user_sid(sam, sid, state))
        return false;
    PASSDB_LOG(10, "pdb_set_user_sid_from_rid:\n\tsetting user sid %s from rid %u\n",
               dom_sid_string(sid).c_str(), rid);
    return true;
}

bool pdb_set_group_sid_from_rid(samu *sam, uint32_t rid, samu_value_state state) {
    const dom_sid sid = local_sid(rid);
    if (!sam || !pdb_set_group_sid(sam, sid, state))
        return false;
    PASSDB_LOG(10, "pdb_set_group_sid_from_rid:\n\tsetting group sid %s from rid %u\n",
               dom_sid_string(sid).c_str(), rid);
    return true;
}

// ---- whole records

bool pdb_copy_sam_account(samu *dst, samu *src) {
    if (!init_samu_from_buffer(dst, SAMU_BUFFER_LATEST, init_buffer_from_samu(src).bytes()))
        return false;
    dst->methods = src->methods;
    dst->stored = src->stored;
    dst->stored_rid = src->stored_rid;
    dst->unix_pw = src->unix_pw;
    return !src->group_sid || pdb_set_group_sid(dst, *src->group_sid, SAMU_VALUE_SET);
}

// "Full Name,room,phone,phone"
static std::string full_name(const std::string &gecos) {
    return std::count(gecos.begin(), gecos.end(), ',') == 3 ? gecos.substr(0, gecos.find(','))
                                                            : gecos;
}

static void set_defaults_of_user(samu *sam, const unix_user &user) {
    const auto expanded = [&](const std::string &setting) {
        return hmem_sub_specified(setting, user.pw_name, global_myname(), user.pw_uid, user.pw_gid);
    };
    pdb_set_profile_path(sam, expanded(lp_logon_path()), SAMU_VALUE_DEFAULT);
    pdb_set_homedir(sam, expanded(lp_logon_home()), SAMU_VALUE_DEFAULT);
    pdb_set_dir_drive(sam, expanded(lp_logon_drive()), SAMU_VALUE_DEFAULT);
    pdb_set_logon_script(sam, expanded(lp_logon_script()), SAMU_VALUE_DEFAULT);
}

static NTSTATUS fill_from_unix(samu *sam, const std::optional<unix_user> &user, bool create) {
    if (!user)
        return NT_STATUS_NO_SUCH_USER;
    pdb_set_username(sam, user->pw_name, SAMU_VALUE_SET);
    pdb_set_fullname(sam, full_name(user->pw_gecos), SAMU_VALUE_SET);
    pdb_set_domain(sam, get_global_sam_name(), SAMU_VALUE_DEFAULT);
    sam->unix_pw = user;

    if (strequal(user->pw_name, lp_guestaccount()))
        return pdb_set_user_sid_from_rid(sam, RID_GUEST, SAMU_VALUE_DEFAULT)
                   ? NT_STATUS_OK
                   : NT_STATUS_NO_SUCH_USER;

    if (user->pw_name.ends_with('$')) {
        pdb_set_acct_ctrl(sam, ACB_WSTRUST, SAMU_VALUE_DEFAULT);
    } else {
        pdb_set_acct_ctrl(sam, ACB_NORMAL, SAMU_VALUE_DEFAULT);
        set_defaults_of_user(sam, *user);
    }

    uint32_t rid;
    if (create && pdb_capabilities() & PDB_CAP_STORE_RIDS) {
        if (!pdb_new_rid(rid)) {
            PASSDB_LOG(3, "Could not allocate a new RID\n");
            return NT_STATUS_ACCESS_DENIED;
        }
    } else if (user->pw_uid > max_algorithmic_uid()) { // the RID is that of another user
        PASSDB_LOG(0, "User id %u of %s is too high for a RID\n", user->pw_uid,
                   user->pw_name.c_str());
        return NT_STATUS_INTERNAL_ERROR;
    } else {
        rid = algorithmic_pdb_uid_to_user_rid(user->pw_uid);
    }
    return pdb_set_user_sid_from_rid(sam, rid, SAMU_VALUE_SET) ? NT_STATUS_OK
                                                               : NT_STATUS_INTERNAL_ERROR;
}

NTSTATUS samu_set_unix(samu *sam, const std::optional<unix_user> &user) {
    return fill_from_unix(sam, user, false);
}

NTSTATUS samu_alloc_rid_unix(samu *sam, const std::optional<unix_user> &user) {
    return fill_from_unix(sam, user, true);
}
