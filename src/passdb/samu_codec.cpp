#include "passdb/samu_codec.h"

#include "config/loadparm.h"
#include "config/substitute.h"
#include "kvs/pack.h"
#include "passdb/log.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

// An account as it stands in the file. Texts include their NUL; none has no bytes at all.
struct stored_account {
    uint32_t logon_time = 0, logoff_time = 0, kickoff_time = 0, bad_password_time = 0;
    uint32_t pass_last_set_time = 0, pass_can_change_time = 0, pass_must_change_time = 0;
    DATA_BLOB username, domain, nt_username, full_name;
    DATA_BLOB home_dir, dir_drive, logon_script, profile_path;
    DATA_BLOB acct_desc, workstations, comment, munged_dial;
    uint32_t user_rid = 0, group_rid = 0;
    DATA_BLOB lm_pw, nt_pw, nt_pw_his;
    uint32_t acct_ctrl = 0, unused = 0;
    uint16_t logon_divs = 0;
    uint32_t hours_len = 0;
    DATA_BLOB hours;
    uint16_t bad_password_count = 0, logon_count = 0;
    uint32_t unknown_6 = 0;

    ~stored_account() {
        for (DATA_BLOB *hash : {&lm_pw, &nt_pw, &nt_pw_his})
            if (!hash->empty())
                explicit_bzero(hash->data(), hash->size());
    }

    // The fields in their order, each with its packing letter in the versions 0, 1, 2 and 3.
    template <class V> void fields(V field) {
        for (uint32_t *time : {&logon_time, &logoff_time, &kickoff_time})
            field("dddd", *time);
        field(" ddd", bad_password_time);
        for (uint32_t *time : {&pass_last_set_time, &pass_can_change_time, &pass_must_change_time})
            field("dddd", *time);
        for (DATA_BLOB *text :
             {&username, &domain, &nt_username, &full_name, &home_dir, &dir_drive, &logon_script,
              &profile_path, &acct_desc, &workstations, &comment, &munged_dial})
            field("BBBB", *text);
        field("dddd", user_rid);
        field("dddd", group_rid);
        field("BBBB", lm_pw);
        field("BBBB", nt_pw);
        field("  BB", nt_pw_his);
        field("wwwd", acct_ctrl);
        field("dd  ", unused);
        field("wwww", logon_divs);
        field("dddd", hours_len);
        field("BBBB", hours);
        field("wwww", bad_password_count);
        field("wwww", logon_count);
        field("dddd", unknown_6);
    }
};

constexpr uint32_t newest_version = 3;

DATA_BLOB with_nul(const std::string &text) {
    const auto *bytes = reinterpret_cast<const uint8_t *>(text.c_str());
    return {bytes, bytes + text.size() + 1};
}

// Ends at the stored length, whether a NUL is there or not.
std::string text_of(const DATA_BLOB &stored) {
    return {stored.begin(), std::find(stored.begin(), stored.end(), 0)};
}

uint32_t stored_time(time_t time) {
    return uint32_t(std::clamp<time_t>(time, INT32_MIN, SAMU_TIME_MAX));
}
time_t time_of(uint32_t stored) { return int32_t(stored); }

} // namespace

secret init_buffer_from_samu(samu *sam) {
    stored_account stored;
    stored.logon_time = stored_time(sam->logon_time);
    stored.logoff_time = stored_time(sam->logoff_time);
    stored.kickoff_time = stored_time(sam->kickoff_time);
    stored.bad_password_time = stored_time(sam->bad_password_time);
    stored.pass_last_set_time = stored_time(sam->pass_last_set_time);
    stored.pass_can_change_time = stored_time(sam->pass_can_change_time);
    stored.pass_must_change_time = stored_time(pdb_get_pass_must_change_time(sam));
    stored.username = with_nul(sam->username);
    stored.domain = with_nul(sam->domain);
    stored.nt_username = with_nul(sam->nt_username);
    stored.full_name = with_nul(sam->full_name);

    // What follows from the configuration is not stored: it changes with it.
    const auto unless_default = [&](samu_element element, const std::string &text) {
        if (pdb_get_init_flags(sam, element) == SAMU_VALUE_DEFAULT)
            return DATA_BLOB();
        const auto unchanged = sam->stored_texts.find(element);
        return unchanged != sam->stored_texts.end() ? unchanged->second : with_nul(text);
    };
    stored.home_dir = unless_default(SAMU_HOMEDIR, sam->home_dir);
    stored.dir_drive = unless_default(SAMU_DIR_DRIVE, sam->dir_drive);
    stored.logon_script = unless_default(SAMU_LOGON_SCRIPT, sam->logon_script);
    stored.profile_path = unless_default(SAMU_PROFILE_PATH, sam->profile_path);

    stored.acct_desc = with_nul(sam->acct_desc);
    stored.workstations = with_nul(sam->workstations);
    stored.comment = with_nul(sam->comment);
    stored.munged_dial = with_nul(sam->munged_dial);
    stored.user_rid = pdb_get_user_rid(sam);
    stored.group_rid = pdb_get_group_rid(sam);

    const auto bytes = [](std::span<const uint8_t> view) {
        return DATA_BLOB(view.begin(), view.end());
    };
    stored.lm_pw = bytes(pdb_get_lanman_passwd(sam));
    stored.nt_pw = bytes(pdb_get_nt_passwd(sam));
    if (const auto history = pdb_get_pw_history(sam); pdb_history_length(history) > 0)
        stored.nt_pw_his = bytes(history);
    stored.acct_ctrl = sam->acct_ctrl;
    stored.logon_divs = sam->logon_divs;
    stored.hours_len = sam->hours_len;
    stored.hours = bytes(sam->hours);
    stored.bad_password_count = sam->bad_password_count;
    stored.logon_count = sam->logon_count;
    stored.unknown_6 = sam->unknown_6;

    std::string format;
    std::vector<pack_arg> args;
    stored.fields([&](const char *letters, const auto &value) {
        if (letters[newest_version] == ' ')
            return;
        format += letters[newest_version];
        args.emplace_back(value);
    });
    secret buffer(size_t(kvs_pack_va(nullptr, 0, format.c_str(), args)));
    kvs_pack_va(buffer.data(), int(buffer.size()), format.c_str(), args);
    return buffer;
}

static bool unpack(stored_account &stored, uint32_t version, std::span<const uint8_t> buffer) {
    std::string format;
    std::vector<unpack_arg> args;
    stored.fields([&](const char *letters, auto &value) {
        if (letters[version] == ' ')
            return;
        format += letters[version];
        args.emplace_back(value);
    });
    return kvs_unpack_va(buffer, format.c_str(), args) >= 0;
}

static void set_times(samu *sam, uint32_t version, const stored_account &stored) {
    pdb_set_logon_time(sam, time_of(stored.logon_time), SAMU_VALUE_SET);
    pdb_set_logoff_time(sam, time_of(stored.logoff_time), SAMU_VALUE_SET);
    pdb_set_kickoff_time(sam, time_of(stored.kickoff_time), SAMU_VALUE_SET);
    if (version > 0)
        pdb_set_bad_password_time(sam, time_of(stored.bad_password_time), SAMU_VALUE_SET);
    pdb_set_pass_last_set_time(sam, time_of(stored.pass_last_set_time), SAMU_VALUE_SET);
    pdb_set_pass_can_change_time(sam, time_of(stored.pass_can_change_time), SAMU_VALUE_SET);
    pdb_set_pass_must_change_time(sam, time_of(stored.pass_must_change_time), SAMU_VALUE_SET);
}

static void set_texts(samu *sam, uint32_t version, const stored_account &stored) {
    pdb_set_username(sam, text_of(stored.username), SAMU_VALUE_SET);
    pdb_set_domain(sam, text_of(stored.domain), SAMU_VALUE_SET);
    pdb_set_nt_username(sam, text_of(stored.nt_username), SAMU_VALUE_SET);
    pdb_set_fullname(sam, text_of(stored.full_name), SAMU_VALUE_SET);
    pdb_set_acct_desc(sam, text_of(stored.acct_desc), SAMU_VALUE_SET);
    pdb_set_workstations(sam, text_of(stored.workstations), SAMU_VALUE_SET);
    pdb_set_munged_dial(sam, text_of(stored.munged_dial), SAMU_VALUE_SET);
    if (version >= 3)
        pdb_set_comment(sam, text_of(stored.comment), SAMU_VALUE_SET);
}

// What the record leaves out follows from the configuration.
static void set_paths(samu *sam, uint32_t version, const stored_account &stored) {
    const auto expanded = [&](const std::string &setting) {
        return hmem_sub_basic(sam->username, sam->domain, setting);
    };
    const auto set_path = [&](auto set, samu_element element, const DATA_BLOB &text,
                              const std::string &setting) {
        if (text.empty()) {
            set(sam, expanded(setting), SAMU_VALUE_DEFAULT);
            return;
        }
        std::string path = text_of(text);
        if (version >= 2) {
            path.resize(std::min<size_t>(path.size(), 255));
            if (lp_passdb_expand_explicit())
                standard_sub_basic(sam->username, sam->domain, path, 256);
        }
        set(sam, path, SAMU_VALUE_SET);
        sam->stored_texts[element] = text;
    };
    set_path(pdb_set_homedir, SAMU_HOMEDIR, stored.home_dir, lp_logon_home());
    set_path(pdb_set_logon_script, SAMU_LOGON_SCRIPT, stored.logon_script, lp_logon_script());
    set_path(pdb_set_profile_path, SAMU_PROFILE_PATH, stored.profile_path, lp_logon_path());
    if (!stored.dir_drive.empty())
        pdb_set_dir_drive(sam, text_of(stored.dir_drive), SAMU_VALUE_SET);
    else
        pdb_set_dir_drive(sam, version >= 2 ? lp_logon_drive() : expanded(lp_logon_drive()),
                          SAMU_VALUE_DEFAULT);
}

static void set_passwords(samu *sam, uint32_t version, const stored_account &stored) {
    if (stored.lm_pw.size() == LM_HASH_LEN)
        pdb_set_lanman_passwd(sam, stored.lm_pw, SAMU_VALUE_SET);
    if (stored.nt_pw.size() == NT_HASH_LEN)
        pdb_set_nt_passwd(sam, stored.nt_pw, SAMU_VALUE_SET);

    std::span<const uint8_t> history = stored.nt_pw_his;
    if (history.size() % PW_HISTORY_ENTRY_LEN != 0) {
        log_assertion(DEBUG_PASSDB, "(nt_pw_hist_len % PW_HISTORY_ENTRY_LEN) == 0");
        history = history.first(history.size() - history.size() % PW_HISTORY_ENTRY_LEN);
    }
    const uint32_t entries = version >= 2 ? pdb_history_length(history) : 0;
    pdb_set_pw_history(sam, pdb_resize_history(history, entries).bytes(), SAMU_VALUE_SET);
}

bool init_samu_from_buffer(samu *sam, uint32_t level, std::span<const uint8_t> buffer) {
    if (level > SAMU_BUFFER_LATEST)
        return false;
    const uint32_t version = std::min(level, newest_version);
    if (!sam || buffer.empty()) {
        PASSDB_LOG(0, "init_samu_from_buffer_v%u: NULL parameters found!\n", version);
        return false;
    }
    stored_account stored;
    if (!unpack(stored, version, buffer))
        return false;

    set_times(sam, version, stored);
    set_texts(sam, version, stored);
    set_paths(sam, version, stored);
    set_passwords(sam, version, stored);
    // The stored group is not read: the group is that of the Unix user.
    if (!pdb_set_user_sid_from_rid(sam, stored.user_rid, SAMU_VALUE_SET))
        return false;
    pdb_set_hours_len(sam, stored.hours_len, SAMU_VALUE_SET);
    pdb_set_bad_password_count(sam, stored.bad_password_count, SAMU_VALUE_SET);
    pdb_set_logon_count(sam, stored.logon_count, SAMU_VALUE_SET);
    pdb_set_unknown_6(sam, stored.unknown_6, SAMU_VALUE_SET);
    pdb_set_acct_ctrl(sam, stored.acct_ctrl, SAMU_VALUE_SET);
    pdb_set_logon_divs(sam, stored.logon_divs, SAMU_VALUE_SET);
    return pdb_set_hours(sam, stored.hours, SAMU_VALUE_SET);
}
