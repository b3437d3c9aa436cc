// Reading and updating one account among 10,000 accounts and among 10: the first should take at
// most 3 times as long.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <vector>

#include "base/frame.h"
#include "base/sys_accounts.h"
#include "config/loadparm.h"
#include "dbwrap/dbwrap_util.h"
#include "passdb/local_domain.h"
#include "passdb/pdb.h"

static void fill(const std::string &path, int accounts) {
    lp_do_parameter(-1, "passdb backend", "kvssam:" + path);
    initialize_password_db(true, nullptr);
    uint32_t rid;
    pdb_new_rid(rid); // makes the file
    hmem_frame frame;
    db_context *db = db_open(frame, path.c_str(), 0, 0, O_RDWR, 0600); // the backend's own handle
    db_transaction all(*db, "cancel failed");
    for (int i = 0; i < accounts; i++) {
        hmem_frame one;
        samu *sam = samu_new(one);
        pdb_set_username(sam, "user" + std::to_string(i), SAMU_VALUE_SET);
        pdb_set_user_sid_from_rid(sam, 2000 + i, SAMU_VALUE_SET);
        if (!NT_STATUS_IS_OK(pdb_add_sam_account(sam)))
            exit(1);
    }
    if (!all.commit())
        exit(1);
}

static double microseconds_each(int accounts) {
    std::vector<double> times;
    for (int i = 0; i < 200; i++) {
        const auto start = std::chrono::steady_clock::now();
        hmem_frame frame;
        samu *sam = samu_new(frame);
        if (!pdb_getsampwnam(sam, "user" + std::to_string(i % accounts)) ||
            !pdb_set_plaintext_passwd(sam, secret("Password" + std::to_string(i))) ||
            !NT_STATUS_IS_OK(pdb_update_sam_account(sam)))
            exit(1);
        times.push_back(
            std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start)
                .count());
    }
    std::nth_element(times.begin(), times.begin() + 100, times.end());
    return times[100];
}

int main() {
    char path[] = "/tmp/accounts-bench-XXXXXX";
    const std::string root = mkdtemp(path);
    for (const char *name : {"private dir", "lock directory", "state directory", "cache directory"})
        lp_do_parameter(-1, name, root);
    sys_accounts.getpwnam = [](const char *) {
        static char text[] = "user";
        static passwd user{text, text, 1000, 1000, text, text, text};
        return &user;
    };
    double figures[2];
    for (int i = 0; i < 2; i++) {
        const int accounts = i == 0 ? 10 : 10000;
        fill(root + "/" + std::to_string(accounts) + ".kvs", accounts);
        figures[i] = microseconds_each(accounts);
        printf("among %5d accounts: %.0f us\n", accounts, figures[i]);
    }
    printf("ratio %.2f (at most 3)\n", figures[1] / figures[0]);
    std::filesystem::remove_all(root);
}
