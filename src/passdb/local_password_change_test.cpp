#include "base/util_file.h"
#include "passdb/local_password_change.h"
#include "passdb/machine_sid.h"
#include "passdb/testing.h"
#include "security/flag_mapping.h" // the ACB_ flags

namespace {

// One account, kept in memory.
struct one_account final : pdb_methods {
    static inline one_account *latest;
    bool there = false, fail_update = false;
    uint32_t acct_ctrl = ACB_NORMAL;
    bool has_lm = false, has_nt = false;
    int updates = 0;

    one_account() {
        name = "one";
        latest = this;
    }
    NTSTATUS getsampwnam(samu *user, const std::string &name) override {
        if (!there)
            return NT_STATUS_NO_SUCH_USER;
        user->username = name;
        user->acct_ctrl = acct_ctrl;
        user->user_sid = local_sid(3000);
        const secret hash(size_t(16));
        user->lm_pw = has_lm ? hash : secret();
        user->nt_pw = has_nt ? hash : secret();
        return NT_STATUS_OK;
    }
    NTSTATUS getsampwsid(samu *user, const dom_sid &) override { return getsampwnam(user, "tux"); }
    NTSTATUS add_sam_account(samu *user) override {
        there = true;
        acct_ctrl = user->acct_ctrl;
        return NT_STATUS_OK;
    }
    NTSTATUS update_sam_account(samu *user) override {
        if (fail_update)
            return NT_STATUS_ACCESS_DENIED;
        updates++;
        acct_ctrl = user->acct_ctrl;
        has_nt = !user->nt_pw.empty();
        return NT_STATUS_OK;
    }
    NTSTATUS delete_sam_account(samu *) override {
        there = false;
        return NT_STATUS_OK;
    }
};

NTSTATUS init(pdb_methods *&methods, const char *) {
    methods = hmem_make<one_account>(hmem_autofree_context());
    return NT_STATUS_OK;
}

class LocalPasswordChange : public PassdbTest {
  protected:
    LocalPasswordChange() {
        (void)smb_register_passdb(PASSDB_INTERFACE_VERSION, "one", init);
        lp_do_parameter(-1, "passdb backend", "one");
        initialize_password_db(true, nullptr);
        account = one_account::latest;
    }
    NTSTATUS change(uint32_t flags, const char *user = "tux") {
        const secret password("Password");
        return local_password_change(user, flags, &password, error, message);
    }
    one_account *account;
    std::string error, message;
};

constexpr uint32_t U = ACB_NORMAL, D = ACB_DISABLED, N = ACB_PWNOTREQ;

} // namespace

TEST_F(LocalPasswordChange, FlagsAndMessages) {
    const struct {
        uint32_t before;
        bool has_lm;
        uint32_t flags;
        uint32_t after;
        const char *message;
    } cases[] = {
        {U, false, PWFLAG_DISABLE_USER, U | D, "Disabled user tux.\n"},
        {U | D, false, PWFLAG_ENABLE_USER, U, "Enabled user tux.\n"},
        {U, false, PWFLAG_NO_PASSWORD, U | N, "User tux password set to none.\n"},
        {U | N, false, PWFLAG_SET_PASSWORD, U, ""},
        // The first password enables an account.
        {U | D, false, PWFLAG_SET_PASSWORD, U, ""},
        {U | D, true, PWFLAG_SET_PASSWORD, U | D, ""},
        {U, false, PWFLAG_NO_PASSWORD | PWFLAG_SET_PASSWORD, U, "User tux password set to none.\n"},
        {U, false, PWFLAG_SET_PASSWORD | PWFLAG_DISABLE_USER, U | D, "Disabled user tux.\n"},
        {U, false, PWFLAG_DISABLE_USER | PWFLAG_ENABLE_USER, U, "Enabled user tux.\n"},
        // An account that is there is not added.
        {U, false, PWFLAG_ADD_USER | PWFLAG_SET_PASSWORD, U, ""},
    };
    for (const auto &c : cases) {
        account->there = true;
        account->acct_ctrl = c.before;
        account->has_lm = c.has_lm;
        EXPECT_EQ(change(c.flags), NT_STATUS_OK);
        EXPECT_EQ(account->acct_ctrl, c.after) << c.before << " " << c.flags;
        EXPECT_EQ(message, c.message);
        EXPECT_EQ(error, "");
    }
}

TEST_F(LocalPasswordChange, DeletesWhateverElseIsAskedFor) {
    account->there = true;
    EXPECT_EQ(change(PWFLAG_DELETE_USER | PWFLAG_SET_PASSWORD), NT_STATUS_OK);
    EXPECT_EQ(message, "Deleted user tux.\n");
    EXPECT_FALSE(account->there);
    EXPECT_EQ(account->updates, 0);
    EXPECT_EQ(change(PWFLAG_DELETE_USER), NT_STATUS_NO_SUCH_USER);
    EXPECT_EQ(error, "Failed to find entry for user tux.\n");
}

// Not "domeve", who may be somebody else.
TEST_F(LocalPasswordChange, DeletingRemovesTheUnixUserOfThatName) {
    const std::string removed = directory() + "/removed";
    const std::string remove = script("remove", "printf %s \"$1\" > " + removed);
    for (const char *name : {"dom\\eve", "eve"})
        for (const char *quoting : {" %u", " \"%u\"", " '%u'"}) {
            lp_do_parameter(-1, "delete user script", remove + quoting);
            account->there = true;
            EXPECT_EQ(change(PWFLAG_DELETE_USER, name), NT_STATUS_OK);
            EXPECT_EQ(file_load(removed), name) << quoting;
        }
    lp_do_parameter(-1, "delete user script", "");
}

TEST_F(LocalPasswordChange, AddsADisabledAccountAndThenChangesIt) {
    EXPECT_EQ(change(PWFLAG_ADD_USER | PWFLAG_SET_PASSWORD), NT_STATUS_OK);
    EXPECT_EQ(message, "Added user tux.\n");
    EXPECT_EQ(account->acct_ctrl, U);
    account->there = false;
    EXPECT_EQ(change(PWFLAG_ADD_USER | PWFLAG_NO_PASSWORD), NT_STATUS_OK);
    EXPECT_EQ(message, "Added user tux.\n");
    EXPECT_EQ(account->acct_ctrl, U | D | N);
    account->there = false;
    EXPECT_EQ(change(PWFLAG_ADD_USER, "ghost"), NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(error, "Failed to add entry for user ghost.\n");
}

TEST_F(LocalPasswordChange, APasswordThatIsRefusedMakesNoAccount) {
    const secret password("m\xfcller"); // not in the unix charset
    EXPECT_EQ(local_password_change("tux", PWFLAG_ADD_USER | PWFLAG_SET_PASSWORD, &password, error,
                                    message),
              NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(error, "Failed to set password for user tux.\n");
    EXPECT_FALSE(account->there);
}

TEST_F(LocalPasswordChange, ReportsWhatFailed) {
    account->there = true;
    account->fail_update = true;
    EXPECT_EQ(change(PWFLAG_SET_PASSWORD), NT_STATUS_ACCESS_DENIED);
    EXPECT_EQ(error, "Failed to modify entry for user tux.\n");
    EXPECT_EQ(local_password_change("tux", PWFLAG_SET_PASSWORD, nullptr, error, message),
              NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(error, "Failed to set password for user tux.\n");
    EXPECT_EQ(message, "");
}
