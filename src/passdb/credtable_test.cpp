// The text password file: its lines, and the backend on real files.
#include "base/testing.h"
#include "base/util_file.h"
#include "passdb/cred_table.h"
#include "passdb/local_domain.h"
#include "passdb/machine_sid.h"
#include "passdb/testing.h"

#include <csignal>
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

const std::string LM = "E52CAC67419A9A224A3B108F3FA6CB6D", NT = "A4F49C406510BDCAB6824EE7C30FD852",
                  NONE(32, 'X'), FREE = "NO PASSWORD" + std::string(21, 'X');

std::string hex(const secret &hash) {
    return hash.empty() ? "-" : std::string(pdb_sethexpwd(hash.bytes(), 0).text());
}

// What a line says, or what is wrong with it.
std::string read_line(const std::string &line) {
    std::string problem;
    const auto entry = parse_credtable_line(line, problem);
    if (!entry)
        return problem;
    char rest[32];
    snprintf(rest, sizeof(rest), " %x %lx", entry->acct_ctrl, long(entry->pass_last_set_time));
    return entry->name + " " + std::to_string(entry->uid) + " " + hex(entry->lm_hash) + " " +
           hex(entry->nt_hash) + rest + problem;
}

TEST(CredtableLine, Reads) {
    const std::string lm = "tux:1000:" + LM + ":", both = lm + NT + ":", user = "tux 1000 " + LM,
                      bad = "malformed password entry for user tux (";
    const std::pair<std::string, std::string> cases[] = {
        {both + "[DU         ]:LCT-5F0A1B2C:\n", user + " " + NT + " 11 5f0a1b2c"},
        {both + "[           ]:lct-5F0A1B2C", user + " " + NT + " 10 5f0a1b2c"},
        {both + "[]:LCT-5F0A1B2:\n", user + " " + NT + " 10 0"},
        {both + "[UX]:LCT-8000000A:\n", user + " " + NT + " 210 7fffffff"},
        {both + "[U:LCT-5F0A1B2C:\n", user + " " + NT + " 10 0"},
        {both + "\n", user + " " + NT + " 10 0"},
        {lm + "\n", user + " - 10 0"},
        {lm + "[D]:LCT-5F0A1B2C:\n", user + " - 1 5f0a1b2c"},
        {"box$:1:" + LM + ":\n", "box$ 1 " + LM + " - 80 0"},
        {"box$:1:no password" + std::string(21, '*') + ":" + NONE + ":\n", "box$ 1 - - 84 0"},
        {"tux:4294967294:*" + LM.substr(1) + ":" + NT.substr(1) + "z:[U]:\n",
         "tux 4294967294 - - 10 0"},
        {"tux:1:" + std::string(32, 'z') + ":\n",
         "tux 1 - - 10 0Malformed Lanman password entry for user tux (non hex chars)\n"},
        {"tux\n", "malformed password entry (no :)\n"},
        {"tux:-1:" + LM + ":\n", "user name tux has a negative uid.\n"},
        {"tux:x1:" + LM + ":\n", bad + "uid not number)\n"},
        {"tux:\n", bad + "uid not number)\n"},
        {"tux:1000", bad + "no : after uid)\n"},
        {"tux:10x:" + LM + ":\n", bad + "no : after uid)\n"},
        {"tux:1000:" + LM, bad + "passwd too short)\n"},
        {"tux:1000:" + LM + "\n", bad + "no terminating :)\n"},
    };
    for (const auto &[line, expected] : cases)
        EXPECT_EQ(read_line(line), expected) << line;
}

TEST(CredtableLine, Changes) {
    cred_table entry;
    entry.name = "tux";
    entry.uid = 7; // stays what it is
    entry.nt_hash = *pdb_gethexpwd(NT);
    entry.pass_last_set_time = 0x5f0a1b2c;
    const std::string old_hashes = FREE + ":" + LM + ":", hashes = NONE + ":" + NT + ":",
                      old_format = " Using old credtable format for user tux. This is no longer "
                                   "supported.!\nmod_smbfilepwd_entry:  No changes made, "
                                   "failing.!\n",
                      bad = "malformed password entry for user tux (";
    const struct {
        std::string old;
        uint32_t flags;
        std::string changed;
    } cases[] = {
        {old_hashes + "[U          ]:LCT-00000000:\n", 0x11,
         hashes + "[DU         ]:LCT-5F0A1B2C:"},
        {old_hashes + "[U          ]:lct-00000000:", 0x11, hashes + "[DU         ]:LCT-5F0A1B2C:"},
        {"*[locked by admin, see ticket 7]:" + LM + ":[U          ]:LCT-00000000:\n", 0x11,
         hashes + "[DU         ]:LCT-5F0A1B2C:"},
        // No time that could be replaced: the flags are stored all the same.
        {old_hashes + "[U          ]:LCT-00000000\n", 0x11, hashes + "[DU         ]"},
        {old_hashes + "[U          ]", 0x11, hashes + "[DU         ]"},
        // No flags: only what the line stands for without them.
        {old_hashes + "\n", 0x10, hashes},
        {old_hashes + "\n", 0x11, old_format},
        {old_hashes, 0x14, FREE + ":" + NT + ":"},
        {old_hashes + "[U         ]:LCT-00000000:\n", 0x11, old_format},
        {old_hashes + "[U           ]:LCT-00000000:\n", 0x11, old_format},
        {FREE + ":\n", 0x10, bad + "passwd too short)\n"},
        {FREE + ":" + LM + "\n", 0x10, bad + "no terminating :)\n"},
    };
    for (const auto &[old, flags, expected] : cases) {
        entry.acct_ctrl = uint16_t(flags);
        const std::string line = "TUX:1000:" + old;
        std::string problem;
        const auto change = change_credtable_line("tux:1000:" + old, entry, problem);
        EXPECT_EQ(change ? std::string(change->text.text()) : problem, expected) << line;
        if (change) {
            EXPECT_EQ(change->offset, 9u);
        }
    }
}

class Credtable : public PassdbTest {
  protected:
    Credtable() {
        static int number;
        path = directory() + "/pw-" + std::to_string(number++);
        lp_do_parameter(-1, "passdb backend", "credtable:" + path);
        initialize_password_db(true, nullptr);
    }
    ~Credtable() override { lp_do_parameter(-1, "rename user script", ""); }

    samu *make_account(const char *name, uid_t uid) {
        samu *sam = samu_new(frame);
        pdb_set_username(sam, name, SAMU_VALUE_SET);
        pdb_set_user_sid_from_rid(sam, algorithmic_pdb_uid_to_user_rid(uid), SAMU_VALUE_SET);
        return sam;
    }
    static std::string line(const std::string &name, int uid, const std::string &rest = "") {
        return name + ":" + std::to_string(uid) + ":" + NONE + ":" + NONE + ":" +
               (rest.empty() ? "[U          ]:LCT-00000000:" : rest) + "\n";
    }
    std::string content() { return file_load(path).value_or("none"); }
    void write(const std::string &text) {
        file_save(path, text);
        chmod(path.c_str(), 0640);
    }
    // All accounts with one of the flags.
    std::string names(uint32_t flags) {
        std::string found;
        pdb_search *search = pdb_search_users(frame, flags);
        for (const auto &entry : pdb_search_entries(search, 0, 100))
            found += entry.account_name + " ";
        return found;
    }

    std::string path;
};

TEST_F(Credtable, AddsAndFindsAccounts) {
    accounts.add_user("pingu", 1001, 1001);
    ASSERT_EQ(pdb_add_sam_account(make_account("tux", 1000)), NT_STATUS_OK);
    EXPECT_EQ(pdb_add_sam_account(make_account("TUX", 1000)), NT_STATUS_USER_EXISTS);
    write(content().substr(0, content().size() - 1)); // an editor that left the newline out
    ASSERT_EQ(pdb_add_sam_account(make_account("pingu", 1001)), NT_STATUS_OK);
    EXPECT_EQ(content(), line("tux", 1000) + line("pingu", 1001));
    struct stat status;
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 07777, 0600u);

    samu *found = samu_new(frame);
    ASSERT_TRUE(pdb_getsampwsid(found, local_sid(3002)));
    EXPECT_EQ(found->username, "pingu");
    pdb_set_acct_ctrl(found, ACB_NORMAL | ACB_DISABLED, SAMU_VALUE_CHANGED);
    ASSERT_EQ(pdb_delete_sam_account(found), NT_STATUS_OK);
    write(content().substr(0, content().size() - 1));
    ASSERT_EQ(pdb_add_sam_account(found), NT_STATUS_OK);
    EXPECT_EQ(pdb_update_sam_account(found), NT_STATUS_OK) << "its line is another one by now";
    EXPECT_EQ(pdb_get_methods()->getsampwsid(samu_new(frame), local_sid(3004)),
              NT_STATUS_UNSUCCESSFUL);
}

TEST_F(Credtable, RefusesNamesThatAreNoNameInALine) {
    write(line("tux", 1000));
    for (const std::string name : {"", "#tux", "a:b", "a\nb", "a\x7f"})
        EXPECT_EQ(pdb_add_sam_account(make_account(name.c_str(), 1)), NT_STATUS_INVALID_PARAMETER);
    EXPECT_EQ(pdb_add_sam_account(make_account(std::string(200, 'x').c_str(), 1)),
              NT_STATUS_INVALID_PARAMETER);
    EXPECT_EQ(content(), line("tux", 1000));
}

TEST_F(Credtable, TheGuestHasItsOwnUserId) {
    samu *guest = samu_new(frame);
    ASSERT_TRUE(guest_user_info(guest));
    ASSERT_EQ(pdb_add_sam_account(guest), NT_STATUS_OK);
    ASSERT_EQ(pdb_add_sam_account(make_account("root", 0)), NT_STATUS_OK);
    EXPECT_EQ(content(), line("nobody", 65534) + line("root", 0));
    samu *found = samu_new(frame);
    ASSERT_EQ(pdb_get_methods()->getsampwsid(found, local_sid(1000)), NT_STATUS_OK);
    EXPECT_EQ(found->username, "root");
}

// Users come and go, and their ids with them.
TEST_F(Credtable, AnOldUserIdInALineIsNotWhoTheAccountIs) {
    write(line("tux", 0) + line("root", 77));
    samu *tux = samu_new(frame), *root = samu_new(frame);
    ASSERT_TRUE(pdb_getsampwsid(root, local_sid(1000)));
    EXPECT_EQ(root->username, "root");
    ASSERT_TRUE(pdb_getsampwsid(tux, local_sid(3000)));
    EXPECT_EQ(tux->username, "tux");
    EXPECT_EQ(pdb_delete_user(root), NT_STATUS_ACCESS_DENIED);
    EXPECT_EQ(pdb_delete_user(tux), NT_STATUS_OK);
    EXPECT_EQ(content(), line("root", 77));
}

// Twice the id plus the base would begin again with the SIDs of root.
TEST_F(Credtable, AnIdThatIsTooHighForASidGetsNoneOfAnother) {
    accounts.add_user("far", 1u << 31, 5);
    accounts.add_group("far", 1u << 31);
    const no_log quiet;
    write(line("tux", 1000));
    uint32_t rid;
    EXPECT_FALSE(NT_STATUS_IS_OK(pdb_create_user("far", ACB_NORMAL, rid)));
    EXPECT_EQ(content(), line("tux", 1000));
    EXPECT_FALSE(pdb_getsampwsid(samu_new(frame), local_sid(1000)));
    EXPECT_EQ(pdb_create_dom_group("far", rid), NT_STATUS_ACCESS_DENIED);
}

TEST_F(Credtable, ChangesAnAccountInItsPlace) {
    const std::string before = "# ours\n" + std::string(300, 'x') + "\n\n",
                      after = std::string(9, '\0') + line("z", 3); // after a power failure
    write(before + line("tux", 1000) + after);
    samu *tux = samu_new(frame);
    ASSERT_TRUE(pdb_getsampwnam(tux, "Tux"));
    pdb_set_acct_ctrl(tux, ACB_NORMAL | ACB_DISABLED, SAMU_VALUE_CHANGED);
    ASSERT_EQ(pdb_update_sam_account(tux), NT_STATUS_OK);
    EXPECT_EQ(content(), before + line("tux", 1000, "[DU         ]:LCT-00000000:") + after);
    EXPECT_EQ(pdb_update_sam_account(make_account("other", 1)), NT_STATUS_UNSUCCESSFUL);

    const std::string old = "tux:1000:" + NONE + ":" + NONE + ":\n"; // no room for the flag
    write(old);
    EXPECT_EQ(pdb_update_sam_account(tux), NT_STATUS_RETRY); // nor is it the line that was read
    ASSERT_TRUE(pdb_getsampwnam(tux, "tux"));
    pdb_set_acct_ctrl(tux, ACB_NORMAL | ACB_DISABLED, SAMU_VALUE_CHANGED);
    EXPECT_EQ(pdb_update_sam_account(tux), NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(content(), old);

    write("tux:damaged\n" + line("tux", 1000)); // nothing to wait for
    ASSERT_TRUE(pdb_getsampwnam(tux, "tux"));
    EXPECT_EQ(pdb_update_sam_account(tux), NT_STATUS_UNSUCCESSFUL);

    unlink(path.c_str());
    EXPECT_EQ(pdb_update_sam_account(tux), NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(content(), "none"); // a change makes no file
}

// One wrong word in the configuration, and this backend works on the file of the other.
TEST_F(Credtable, AFileThatHoldsNoLinesStaysAsItIs) {
    const std::string database = std::string("KVS file\n\0\0", 11) + line("tux", 1000);
    write(database);
    const no_log quiet;
    EXPECT_FALSE(NT_STATUS_IS_OK(pdb_add_sam_account(make_account("root", 0))));
    EXPECT_FALSE(NT_STATUS_IS_OK(pdb_update_sam_account(make_account("tux", 1000))));
    EXPECT_FALSE(NT_STATUS_IS_OK(pdb_delete_sam_account(make_account("tux", 1000))));
    EXPECT_EQ(content(), database);
}

TEST_F(Credtable, AWriteThatEndsEarlyLeavesTheOldPassword) {
    write(line("tux", 1000));
    samu *tux = make_account("tux", 1000);
    pdb_set_nt_passwd(tux, std::vector<uint8_t>(16, 0x77), SAMU_VALUE_CHANGED);
    const no_log quiet; // the limit holds for its file, too
    signal(SIGXFSZ, SIG_IGN);
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit within_the_hash{50, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &within_the_hash);
    const NTSTATUS status = pdb_update_sam_account(tux);
    setrlimit(RLIMIT_FSIZE, &before);
    signal(SIGXFSZ, SIG_DFL);
    EXPECT_EQ(status, NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(content(), line("tux", 1000));
}

TEST_F(Credtable, DeletesEveryLineOfAnAccount) {
    const std::string left_behind = path + "." + std::to_string(getpid());
    file_save(left_behind, "killed");
    write("# ours\n" + line("tux", 1) + line("a", 2) + "b:3:" + LM + ":\n\nbad\n" + line("TUX", 4));
    const std::string before = content();
    EXPECT_EQ(pdb_delete_sam_account(make_account("gone", 1000)), NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(content(), before);
    ASSERT_EQ(pdb_delete_sam_account(make_account("tux", 1000)), NT_STATUS_OK);
    EXPECT_EQ(content(),
              line("a", 2) + "b:3:" + LM + ":" + NONE + ":[U          ]:LCT-00000000:\n");
    EXPECT_NE(access(left_behind.c_str(), F_OK), 0);
}

TEST_F(Credtable, RenamesTogetherWithTheScript) {
    samu *tux = make_account("tux", 1000);
    write(line("tux", 1000));
    const auto rename = [&](const char *script) {
        lp_do_parameter(-1, "rename user script", script);
        return pdb_get_methods()->rename_sam_account(tux, "Pingu");
    };
    EXPECT_EQ(rename(""), NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(rename("false %uold %unew"), NT_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(content(), line("tux", 1000));
    ASSERT_TRUE(pdb_getsampwnam(tux, "tux"));
    const std::string changed = line("tux", 1000, "[DU         ]:LCT-00000000:");
    write(changed); // by another process
    EXPECT_EQ(rename("true"), NT_STATUS_RETRY);
    EXPECT_EQ(content(), changed);
    write(line("tux", 1000));
    EXPECT_EQ(rename("test %uold-%unew = tux-Pingu"), NT_STATUS_OK);
    EXPECT_EQ(content(), line("Pingu", 1000));
}

TEST_F(Credtable, SearchesPassOverAccountsWithoutAUnixUser) {
    write(line("root", 0) + line("gone", 5) + line("tux", 1000, "[DU         ]:LCT-00000000:"));
    EXPECT_EQ(names(0), "root tux ");
    EXPECT_EQ(names(ACB_DISABLED), "tux ");
}

// Does a process wait for a lock of the open file?
bool is_awaited(int fd) {
    struct stat status;
    fstat(fd, &status);
    const std::string inode = ":" + std::to_string(status.st_ino) + " ";
    std::ifstream locks("/proc/locks");
    for (std::string lock; std::getline(locks, lock);)
        if (lock.find("->") != lock.npos && lock.find(inode) != lock.npos)
            return true;
    return false;
}

// A writer that waited for the lock works on the file that is there by then, however often that
// happens.
TEST_F(Credtable, AReplacedFileIsOpenedAgain) {
    write(line("tux", 1000) + line("old", 1));
    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    const pid_t holder = fork();
    if (holder == 0) {
        const auto open_locked = [](const std::string &name) {
            const int fd = open(name.c_str(), O_RDWR);
            struct flock lock = {};
            lock.l_type = F_WRLCK;
            lock.l_len = 1;
            fcntl(fd, F_SETLK, &lock);
            return fd;
        };
        int fd = open_locked(path);
        (void)!::write(ready[1], "x", 1);
        for (int replaced = 0; replaced < 9; replaced++) {
            // Until the other one waits for the lock.
            for (int i = 0; i < 300 && !is_awaited(fd); i++)
                usleep(1000);
            file_save(path + ".new", line("tux", 1000));
            const int next = open_locked(path + ".new");
            rename((path + ".new").c_str(), path.c_str());
            close(fd);
            fd = next;
        }
        _exit(0);
    }
    char byte;
    ASSERT_EQ(read(ready[0], &byte, 1), 1);
    accounts.add_user("new", 2, 2);
    EXPECT_EQ(pdb_add_sam_account(make_account("new", 2)), NT_STATUS_OK);
    waitpid(holder, nullptr, 0);
    close(ready[0]);
    close(ready[1]);
    EXPECT_EQ(content(), line("tux", 1000) + line("new", 2));
}

} // namespace
