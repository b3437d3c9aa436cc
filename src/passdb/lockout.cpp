#include "passdb/lockout.h"

#include "passdb/account_pol.h"
#include "passdb/log.h"
#include "passdb/pdb.h"
#include "security/flag_mapping.h" // the ACB_ flags

static constexpr uint32_t never = 0xffffffff;

static bool forget_failures(samu *sam) {
    return pdb_set_bad_password_count(sam, 0, SAMU_VALUE_CHANGED) &&
           pdb_set_bad_password_time(sam, 0, SAMU_VALUE_CHANGED);
}

// Is the last failure more than the given time ago? In 64 bits: policies count minutes.
static bool is_past(const samu *sam, uint32_t minutes, time_t now) {
    return sam->bad_password_time + int64_t{minutes} * 60 < now;
}

bool pdb_update_bad_password_count(samu *sam, bool *updated) {
    if (pdb_get_bad_password_count(sam) == 0) {
        PASSDB_LOG(9, "No bad password attempts.\n");
        return true;
    }
    uint32_t minutes;
    if (!pdb_get_account_policy(POLICY_RESET_COUNT_MINUTES, minutes)) {
        PASSDB_LOG(0, "pdb_update_bad_password_count: pdb_get_account_policy failed.\n");
        return false;
    }
    if (minutes == 0 || minutes == never) {
        PASSDB_LOG(9, "No reset time, can't reset bad pw count\n");
        return true;
    }
    const time_t now = time(nullptr);
    PASSDB_LOG(7, "LastBadPassword=%d, resettime=%d, current time=%d.\n",
               int(sam->bad_password_time), int(minutes), int(now));
    if (is_past(sam, minutes, now)) {
        if (!forget_failures(sam))
            return false;
        if (updated)
            *updated = true;
    }
    return true;
}

bool pdb_update_autolock_flag(samu *sam, bool *updated) {
    const char *name = sam->username.c_str();
    if (!(pdb_get_acct_ctrl(sam) & ACB_AUTOLOCK)) {
        PASSDB_LOG(9, "pdb_update_autolock_flag: Account %s not autolocked, no check needed\n",
                   name);
        return true;
    }
    uint32_t minutes;
    if (!pdb_get_account_policy(POLICY_LOCKOUT_DURATION, minutes)) {
        PASSDB_LOG(0, "pdb_update_autolock_flag: pdb_get_account_policy failed.\n");
        return false;
    }
    if (minutes == 0 || minutes == never) {
        PASSDB_LOG(9, "pdb_update_autolock_flag: No reset duration, can't reset autolock\n");
        return true;
    }
    const time_t now = time(nullptr);
    PASSDB_LOG(7,
               "pdb_update_autolock_flag: Account %s, LastBadPassword=%d, duration=%lld, current "
               "time =%d.\n",
               name, int(sam->bad_password_time), 60LL * minutes, int(now));
    if (sam->bad_password_time == 0) {
        PASSDB_LOG(1,
                   "pdb_update_autolock_flag: Account %s administratively locked out with no bad "
                   "password time. Leaving locked out.\n",
                   name);
        return true;
    }
    if (is_past(sam, minutes, now)) {
        if (!pdb_set_acct_ctrl(sam, sam->acct_ctrl & ~ACB_AUTOLOCK, SAMU_VALUE_CHANGED) ||
            !forget_failures(sam))
            return false;
        if (updated)
            *updated = true;
    }
    return true;
}

bool pdb_increment_bad_password_count(samu *sam) {
    uint32_t limit;
    if (!pdb_get_account_policy(POLICY_BAD_LOCKOUT_ATTEMPT, limit)) {
        PASSDB_LOG(0, "pdb_increment_bad_password_count: pdb_get_account_policy failed.\n");
        return false;
    }
    if (limit == 0) {
        PASSDB_LOG(9, "No lockout policy, don't track bad passwords\n");
        return true;
    }
    if (!pdb_update_autolock_flag(sam) || !pdb_update_bad_password_count(sam))
        return false;
    const uint16_t count = std::min(pdb_get_bad_password_count(sam) + 1, 0xffff);
    if (!pdb_set_bad_password_count(sam, count, SAMU_VALUE_CHANGED) ||
        !pdb_set_bad_password_time(sam, time(nullptr), SAMU_VALUE_CHANGED))
        return false;
    if (count < limit)
        return true;
    if (!pdb_set_acct_ctrl(sam, sam->acct_ctrl | ACB_AUTOLOCK, SAMU_VALUE_CHANGED)) {
        PASSDB_LOG(1, "pdb_increment_bad_password_count:failed to set 'autolock' flag. \n");
        return false;
    }
    return true;
}
