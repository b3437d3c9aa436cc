// Reading and updating one account among 10,000 accounts and among 10: the first should take at
// most 3 times as long.
#include "base/frame.h"
#include "base/sys_accounts.h"
#include "bench/measure.h"
#include "config/loadparm.h"
#include "dbwrap/dbwrap_util.h"
#include "passdb/pdb.h"

#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <vector>

// Builds a password database file for each size through the passdb functions, then times a lookup,
// a password change and an update of one account in each. The backend is state of the whole
// process: open_accounts points it at a file and must run before any account is touched, so main
// calls it again before each timed round. The medians of the two series give the printed ratio.
static void open_accounts(const std::string &path) {
    lp_do_parameter(-1, "passdb backend", "kvssam:" + path);
    initialize_password_db(true, nullptr);
}

static void fill(const std::string &path, int accounts) {
    open_accounts(path);
    uint32_t rid;
    pdb_new_rid(rid); // makes the file
    hmem_frame frame;
    db_context *db = db_open(frame, path.c_str(), 0, 0, O_RDWR, 0600); // the backend's own handle
    // One transaction around the loop, so that 10,000 accounts do not each pay for a commit of
    // their own.
    db_transaction all(*db, "cancel failed");
    for (int i = 0; i < accounts; i++) {
        hmem_frame one;
        samu *sam = samu_new(one);
        pdb_set_username(sam, "user" + std::to_string(i), SAMU_VALUE_SET);
        // User 0 gets RID 2000 and user 9999 gets 11999, so no two accounts share a SID.
        pdb_set_user_sid_from_rid(sam, 2000 + i, SAMU_VALUE_SET);
        if (!NT_STATUS_IS_OK(pdb_add_sam_account(sam)))
            exit(1);
    }
    if (!all.commit())
        exit(1);
}

static double microseconds(const std::string &user, int round) {
    hmem_frame frame;
    pdb_getsampwnam(samu_new(frame), user); // opens the file
    return 1e6 * seconds([&] {
               // A second object, so that the timed lookup starts from an empty one instead of the
               // one filled above.
               samu *sam = samu_new(frame);
               if (!pdb_getsampwnam(sam, user) ||
                   !pdb_set_plaintext_passwd(sam, secret("Password" + std::to_string(round))) ||
                   !NT_STATUS_IS_OK(pdb_update_sam_account(sam)))
                   exit(1);
           });
}

int main() {
    char pattern[] = "/tmp/bench-accounts-XXXXXX";
    const std::string root = mkdtemp(pattern);
    for (const char *name : {"private dir", "lock directory", "state directory", "cache directory"})
        lp_do_parameter(-1, name, root);
    // Each name yields the same entry, so user0 to user9999 need not exist on the system. The
    // entry and its text are static because the caller gets a pointer to them.
    sys_accounts.getpwnam = [](const char *) {
        static char text[] = "user";
        static passwd user{text, text, 1000, 1000, text, text, text};
        return &user;
    };
    constexpr int sizes[] = {10, 10000}, rounds = 200;
    const auto path = [&](int accounts) { return root + "/" + std::to_string(accounts) + ".kvs"; };
    for (int accounts : sizes)
        fill(path(accounts), accounts);
    std::vector<double> times[2];
    for (int round = 0; round < rounds; round++) // by turns: what else the disk does meets both
        for (int i : {0, 1}) {
            open_accounts(path(sizes[i]));
            // In round 199 this is user9 among 10 accounts and user199 among 10,000. The round
            // also makes the password, so an account that comes up again gets a new one.
            times[i].push_back(microseconds("user" + std::to_string(round % sizes[i]), round));
        }
    double figures[2];
    for (int i : {0, 1}) {
        figures[i] = median(times[i]);
        printf("among %5d accounts: %.0f us\n", sizes[i], figures[i]);
    }
    printf("ratio %.2f (at most 3)\n", figures[1] / figures[0]);
    std::filesystem::remove_all(root);
}
