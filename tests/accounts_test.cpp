// Local accounts, managed by root with the built tool. The accounts are those of system users that
// every installation has.
#include "base/child.h"
#include "base/frame.h"
#include "config/loadparm.h"
#include "crypto/password_hash.h"
#include "dbwrap/dbwrap_util.h"
#include "failing_calls.h"
#include "kvs/pack.h"
#include "passdb/account_pol.h"
#include "passdb/groupdb_records.h"
#include "passdb/machine_sid.h"
#include "passdb/pdb.h"
#include "passdb/secrets.h"
#include "run_tool.h"
#include "security/flag_mapping.h" // the ACB_ flags
#include "text/testing.h"
#include "xdir/xdir.h"

#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <sys/mount.h>
#include <thread>
#include <unistd.h>

namespace {

const std::vector<std::string> users = {"daemon", "bin",  "sys",  "games", "man",
                                        "lp",     "mail", "news", "uucp",  "proxy"};

class Accounts : public ToolTest {
  protected:
    // The accounts by name, with their RIDs. Every name has one RID and every RID one name.
    std::map<std::string, std::string> accounts() {
        hmem_frame frame;
        std::map<std::string, std::string> found;
        db_context *db = db_open(frame, (T + "/private/passdb.kvs").c_str(), 0, 0, O_RDWR, 0);
        if (!db)
            return found;
        size_t names = 0;
        db->traverse_read([&](db_record *record) {
            const std::string_view key = record->key.text();
            names += key.starts_with("USER_");
            if (key.starts_with("RID_")) {
                EXPECT_TRUE(found.emplace(record->value.text().data(), key.substr(4, 8)).second);
            }
            return 0;
        });
        EXPECT_EQ(names, found.size());
        for (const auto &[name, rid] : found)
            EXPECT_TRUE(dbwrap_fetch_bystring(db, ("USER_" + name).c_str())) << name;
        return found;
    }

    // The account as this process reads it, under a frame of the caller.
    samu *read(HMEM_CTX *ctx, const std::string &user) {
        use_files_of_tool();
        samu *sam = samu_new(ctx);
        initialize_password_db(true, nullptr);
        EXPECT_TRUE(pdb_getsampwnam(sam, user));
        close_account_policy();
        secrets_shutdown();
        reset_global_sam_sid();
        return sam;
    }

    // The record of an account without the seven times at its start; "" when there is none.
    std::string stored(const std::string &user) {
        hmem_frame frame;
        db_context *db = db_open(frame, (T + "/private/passdb.kvs").c_str(), 0, 0, O_RDWR, 0);
        const auto record = db ? dbwrap_fetch_bystring(db, ("USER_" + user).c_str()) : std::nullopt;
        return record ? std::string(record->begin() + 28, record->end()) : "";
    }
};

// Where a flush costs nothing; with each backend.
class AccountsInMemory : public Accounts, public testing::WithParamInterface<const char *> {
  protected:
    AccountsInMemory() { T = test_directory("/dev/shm"); }
    void SetUp() override {
        Accounts::SetUp();
        configure("  passdb backend = " + std::string(GetParam()) + ":" + path() + "\n");
    }
    std::string path() { return T + "/private/passdb.kvs"; }
    bool is_text() { return GetParam() == std::string("credtable"); }

    // The account, but for the times; "" when there is none.
    std::string stored(const std::string &user) {
        if (!is_text())
            return Accounts::stored(user);
        const std::string text = "\n" + content(path());
        const size_t line = text.find("\n" + user + ":");
        return line == text.npos ? "" : text.substr(line, text.find("LCT-", line) - line);
    }
};
INSTANTIATE_TEST_SUITE_P(, AccountsInMemory, testing::Values("kvssam", "credtable"));

const char policies[][40] = {
    "min password length",           "password history",     "user must logon to change password",
    "maximum password age",          "minimum password age", "lockout duration",
    "reset count minutes",           "bad lockout attempt",  "disconnect time",
    "refuse machine password change"};

} // namespace

TEST_F(Accounts, TheFirstAccountSetsUpEverything) {
    std::string expected = "kvssam_open: Converting version 0.0 database to version 4.0.\n"
                           "kvssam_convert_backup: updated " +
                           T + "/private/passdb.kvs file.\n";
    for (int i = 0; i < 10; i++)
        expected += "account_policy_get: kvs_fetch_uint32 failed for type " +
                    std::to_string(i + 1) + " (" + policies[i] + "), returning 0\n";
    expect("-s -a games", 0, expected + "Added user games.\n");
    expect("-s -a games", 0, "");
    EXPECT_EQ(accounts(), (std::map<std::string, std::string>{{"games", "000003e8"}}));
    EXPECT_EQ(std::filesystem::status(T + "/private/passdb.kvs").permissions(),
              std::filesystem::perms(0600));
}

TEST_F(Accounts, EveryOperationAndItsRefusals) {
    expect("-D 0 -s -a games", 0, "Added user games.\n");
    expect("-d games", 0, "Disabled user games.\n");
    expect("-e games", 0, "Enabled user games.\n");
    expect("-n games", 0, "User games password set to none.\n");
    expect("-x games", 0, "Deleted user games.\n");
    expect("-x games", 1, "", "Failed to find entry for user games.\n");
    expect("-s -a ghost", 1, "", "Failed to add entry for user ghost.\n");
    expect("-s -a games", 0, "Added user games.\n");
    EXPECT_EQ(accounts()["games"], "000003e9"); // RIDs are not used twice
    expect("-s -a root", 0, "Added user root.\n");
    expect("-x root", 1, "", "Failed to delete entry for user root.\n");
    EXPECT_EQ(accounts().size(), 2u);
}

// Every field of the account has a value, and each command converts its file first.
TEST_F(Accounts, ACommandChangesOnlyWhatItIsFor) {
    struct {
        uint32_t last_set, flags;
        DATA_BLOB lm_hash, nt_hash, history;
    } now;
    const auto account = [&] {
        const auto text = [](const std::string &s) {
            return DATA_BLOB(s.c_str(), s.c_str() + s.size() + 1);
        };
        DATA_BLOB record;
        kvs_pack_append(record, "ddddddd", 1, 2, 3, 4, now.last_set, 5, SAMU_TIME_MAX);
        kvs_pack_append(record, "BBBB", text("games"), text("DOM"), text("NT%U"), text("Full%U"));
        kvs_pack_append(record, "BBBB", text(decode_word("%C3%BC*200") + "%U"), text("%U:"),
                        text("%U%m.cmd"), text("\\\\srv\\profiles\\%U\\%m"));
        kvs_pack_append(record, "BBBB", text("desc%U"), text("ws%U"), text("%Um"), text("dial%U"));
        kvs_pack_append(record, "ddBBB", 1000, 513, now.lm_hash, now.nt_hash, now.history);
        kvs_pack_append(record, "dwdBwwd", now.flags, 7, 20, DATA_BLOB(32, 0x5A), 8, 9, 10);
        return record;
    };

    ASSERT_EQ(run("-s -a games"), 0) << err;
    hmem_frame frame;
    db_context *policies =
        db_open(frame, (T + "/lock/account_policy.kvs").c_str(), 0, 0, O_RDWR, 0);
    ASSERT_EQ(dbwrap_store_uint32(policies, "password history", 1), 0);
    for (const std::string expand : {"no", "yes"}) {
        configure("  lanman auth = yes\n  passdb expand explicit = " + expand + "\n");
        constexpr uint32_t flags = ACB_NORMAL | ACB_PWNOEXP;
        now = {1000000, flags, DATA_BLOB(16, 1), DATA_BLOB(16, 2), DATA_BLOB(32, 3)};
        for (const auto &[command, new_flags] :
             {std::pair("-d", flags | ACB_DISABLED), std::pair("-e", flags),
              std::pair("-n", flags | ACB_PWNOTREQ), std::pair("-s", flags)}) {
            hmem_frame frame;
            const std::string path = T + "/private/passdb.kvs";
            db_context *db = db_open(frame, path.c_str(), 0, 0, O_RDWR, 0);
            ASSERT_EQ(dbwrap_store_bystring(db, "USER_games", account(), 0), NT_STATUS_OK);
            ASSERT_EQ(dbwrap_store_int32(db, "INFO/version", 3), 0);
            hmem_free(db);
            ASSERT_EQ(run(std::string(command) + " games"), 0) << err;

            db = db_open(frame, path.c_str(), 0, 0, O_RDWR, 0);
            const DATA_BLOB stored = dbwrap_fetch_bystring(db, "USER_games").value();
            now.flags = new_flags;
            if (command == std::string("-s")) {
                now.last_set = get_le32(&stored[16]);
                now.lm_hash = unhex("E52CAC67419A9A224A3B108F3FA6CB6D");
                now.nt_hash = unhex("A4F49C406510BDCAB6824EE7C30FD852");
                now.history = DATA_BLOB(16);
                now.history.insert(now.history.end(), now.nt_hash.begin(), now.nt_hash.end());
            }
            EXPECT_EQ(stored, account()) << command;
        }
    }
}

TEST_F(Accounts, ClosedStandardOutputHarmsNoDatabase) {
    expect("-D 0 -s -a games", 0, "Added user games.\n");
    const std::string command = tool + " -c " + T + "/lan.conf -x ghost <&- >&- 2>&-";
    EXPECT_EQ(WEXITSTATUS(wait_child(start_shell(command))), 1);
    expect("-d games", 0, "Disabled user games.\n");
}

TEST_F(Accounts, OtherBackends) {
    configure("  passdb backend = nsbc_sam\n");
    expect("-s -a games", 1, "", "Failed to add entry for user games.\n");
    expect("-d games", 1, "", "Failed to find entry for user games.\n");
    configure("  passdb backend = nosuch\n");
    EXPECT_EQ(run("-d games"), 1);
    EXPECT_TRUE(out.starts_with("No builtin nor plugin backend for nosuch found\n")) << out;
    EXPECT_NE(out.find("pdb_get_methods_reload: failed to get pdb methods for backend nosuch"),
              std::string::npos)
        << out;
}

TEST_F(Accounts, TextFile) {
    const std::string path = T + "/private/pw", hashes = "games:5:" + std::string(32, 'X') +
                                                         ":A4F49C406510BDCAB6824EE7C30FD852:";
    configure("  passdb backend = credtable:" + path + "\n");
    expect("-D 0 -s -a games", 0,
           "startsmbfilepwent_internal: file " + path +
               " did not exist. File successfully created.\nAdded user games.\n");
    const std::string line = content(path), time = line.substr(line.find("LCT-"));
    EXPECT_EQ(line, hashes + "[U          ]:" + time);
    EXPECT_EQ(time.size(), 14u);
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));
    expect("-D 0 -d games", 0, "Disabled user games.\n");
    EXPECT_EQ(content(path), hashes + "[DU         ]:" + time);

    configure("  lanman auth = yes\n  passdb backend = credtable:" + path + "\n");
    expect("-D 0 -s games", 0, "");
    EXPECT_TRUE(content(path).starts_with("games:5:E52CAC67419A9A224A3B108F3FA6CB6D:"));
    expect("-D 0 -x games", 0, "Deleted user games.\n");
    EXPECT_EQ(content(path), "");
}

// A deletion replaces the text file: the one that root has moved, not the link to it.
TEST_F(Accounts, RootMayMoveTheStores) {
    const std::string policies = T + "/lock/account_policy.kvs";
    for (const std::string name : {"kvssam", "credtable"}) {
        const std::string path = T + "/private/" + name;
        configure("  passdb backend = " + name + ":" + path + "\n");
        ASSERT_EQ(run("-s -a games"), 0);
        ASSERT_EQ(run("-s -a bin"), 0);
        for (const std::string &store : {path, policies})
            if (!std::filesystem::is_symlink(store)) {
                std::filesystem::rename(store, store + "-moved");
                std::filesystem::create_symlink(store + "-moved", store);
            }
        expect("-D 0 -s games", 0, "");
        expect("-D 0 -x bin", 0, "Deleted user bin.\n");
        EXPECT_TRUE(std::filesystem::is_symlink(path));
        expect("-D 0 -d games", 0, "Disabled user games.\n");
    }
}

// Additions, changes and deletions of one text file, none of which may undo another.
TEST_F(Accounts, TextFileManyAtOnce) {
    configure("  passdb backend = credtable:" + T + "/private/pw\n");
    const auto all = [&](const std::string &option, const std::string &answer) {
        std::vector<pid_t> running;
        for (size_t i = 0; i < users.size(); i++)
            running.push_back(
                start("-D 0 -s " + (i % 2 ? option : "-a") + " " + users[i], users[i]));
        for (size_t i = 0; i < users.size(); i++) {
            EXPECT_EQ(wait_for(running[i]), 0)
                << content(T + "/out-" + users[i]) << content(T + "/err-" + users[i]);
            if (i % 2) {
                EXPECT_TRUE(content(T + "/out-" + users[i]).ends_with(answer + users[i] + ".\n"));
            }
        }
    };
    all("-a", "Added user ");
    all("-d", "Disabled user ");
    const std::string before = content(T + "/private/pw");
    EXPECT_EQ(std::count(before.begin(), before.end(), '\n'), 10) << before;
    all("-x", "Deleted user ");
    const std::string after = content(T + "/private/pw");
    EXPECT_EQ(std::count(after.begin(), after.end(), '\n'), 5) << after;
}

TEST_F(Accounts, FilesThatAreNotOurs) {
    const std::string path = T + "/private/passdb.kvs";
    std::ofstream(path) << "hello\n";
    chmod(path.c_str(), 0600);
    EXPECT_EQ(run("-d games"), 1);
    EXPECT_NE(out.find("kvssam_open: Failed to open/create KVS passwd [" + path + "]\n"),
              std::string::npos)
        << out;
    EXPECT_EQ(content(path), "hello\n");

    std::filesystem::remove(path);
    {
        hmem_frame frame;
        db_context *db = db_open(frame, path.c_str(), 0, 0, O_RDWR | O_CREAT, 0600);
        ASSERT_EQ(dbwrap_store_int32(db, "INFO/version", 5), 0);
    }
    const std::string before = content(path);
    EXPECT_EQ(run("-d games"), 1);
    EXPECT_TRUE(out.starts_with("kvssam_open: unknown version => 5\n")) << out;
    EXPECT_EQ(content(path), before);
}

TEST_F(Accounts, MachineAccountThroughItsScript) {
    if (unshare(CLONE_NEWNS) != 0 || mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0)
        GTEST_SKIP() << "needs a mount namespace of its own";
    const std::string passwd = T + "/passwd";
    std::filesystem::copy("/etc/passwd", passwd);
    ASSERT_EQ(mount(passwd.c_str(), "/etc/passwd", nullptr, MS_BIND, nullptr), 0);
    std::ofstream(T + "/add") << "#!/bin/sh\necho \"$1:x:4711:4711::/:/bin/false\" >> " << passwd;
    chmod((T + "/add").c_str(), 0755);
    configure("  add machine script = " + T + "/add %u\n");
    expect("-D 0 -a -m BOX1", 0, "Added user BOX1$.\n");
    EXPECT_NE(content(passwd).find("\nbox1$:x:4711"), std::string::npos);
    hmem_frame frame;
    const samu *machine = read(frame, "box1$");
    EXPECT_EQ(machine->acct_ctrl, ACB_WSTRUST);
    uint8_t hash[16]; // its first password is its name
    E_md4hash("box1", hash);
    EXPECT_EQ(machine->nt_pw, secret(std::span<const uint8_t>(hash)));
    umount("/etc/passwd");
}

TEST_F(Accounts, ManyAtOnceOnAnEmptySystem) {
    std::vector<pid_t> running;
    for (const auto &user : users)
        running.push_back(start("-D 0 -s -a " + user, user));
    for (size_t i = 0; i < users.size(); i++) {
        EXPECT_EQ(wait_for(running[i]), 0) << content(T + "/err-" + users[i]);
        EXPECT_EQ(content(T + "/out-" + users[i]), "Added user " + users[i] + ".\n");
    }
    EXPECT_EQ(accounts().size(), users.size());
}

// For hours, with other moments in each round: --gtest_filter=*:KilledAtAnyMoment --gtest_shuffle
// --gtest_repeat=-1
TEST_F(Accounts, KilledAtAnyMoment) {
    ASSERT_EQ(run("-D 0 -s -a " + users[0]), 0) << err;
    const auto begin = std::chrono::steady_clock::now();
    ASSERT_EQ(run("-D 0 -s " + users[0]), 0) << err;
    const auto change = std::chrono::steady_clock::now() - begin;
    std::mt19937 random(testing::UnitTest::GetInstance()->random_seed());
    std::vector<std::string> reported;
    for (int round = 0; round < 6; round++)
        for (const auto &user : users) {
            const pid_t pid = start("-D 0 -s -a " + user, user);
            std::this_thread::sleep_for(random() % 2000 * change / 1000);
            kill(pid, SIGKILL);
            wait_for(pid);
            if (!content(T + "/out-" + user).empty())
                reported.push_back(user);
        }
    const auto there = accounts();
    for (const auto &user : reported)
        EXPECT_TRUE(there.count(user)) << user;
    for (const auto &user : users)
        EXPECT_EQ(run("-D 0 -s -a " + user), 0) << out << err;
    EXPECT_EQ(accounts().size(), users.size());
}

// Every call that changes a file fails once, and is once the last thing that happens.
TEST_P(AccountsInMemory, AnyWriteMayFail) {
    ASSERT_EQ(run("-s -a games"), 0);
    ASSERT_EQ(run("-s -n games"), 0);
    failing_calls first([&] { return start("-h"); });
    if (!first.works())
        GTEST_SKIP() << "system calls cannot be watched here";
    first.fail(0, 0);
    wait_for(first.pid);

    std::filesystem::copy(T + "/private", T + "/kept");
    const auto start_afresh = [&] {
        std::filesystem::remove_all(T + "/private");
        std::filesystem::copy(T + "/kept", T + "/private");
    };
    for (const std::string command : {"-D 0 -s games", "-D 0 -x games", "-D 0 -s -a man"}) {
        const std::string user = command.substr(command.rfind(' ') + 1);
        start_afresh();
        const std::string before = stored(user);
        ASSERT_EQ(run(command), 0) << err;
        const std::string after = stored(user);
        ASSERT_NE(before, after);

        const auto fails = [&](int call, int error) {
            start_afresh();
            failing_calls calls([&] { return start(command); });
            const bool failed = calls.fail(call, error);
            const int status = wait_for(calls.pid);
            const std::string now = stored(user);
            out = content(T + "/out-");
            err = content(T + "/err-");
            SCOPED_TRACE(command + ": call " + std::to_string(call) + ", status " +
                         std::to_string(status) + "\n" + out + err);
            if (status == 0 || out.find("ed user ") != out.npos) {
                EXPECT_EQ(now, after);
            } else if (error != 0) {
                EXPECT_EQ(status, 1);
                // A text file has been replaced when the directory's flush fails.
                EXPECT_TRUE(now != after || (is_text() && after.empty()));
                EXPECT_TRUE(err.starts_with("Failed to "));
            }
            // A new account is there, but disabled, before it has its password.
            EXPECT_TRUE(now == before || now == after || before.empty());
            if (error == 0 && now != after) {
                EXPECT_EQ(run(command), 0) << err;
                EXPECT_EQ(stored(user).size(), after.size()); // the RID may be a later one
            }
            return failed;
        };
        for (const int error : {EIO, 0}) // 0: killed
            for (int call = 1; fails(call, error); call++)
                ;
    }
}

// Not even under two configurations that share nothing but the accounts.
TEST_F(Accounts, NoChangeUndoesAnother) {
    mkdir((T + "/lock2").c_str(), 0755);
    for (const std::string name : {"kvssam", "credtable"}) {
        const std::string backend = name + ":" + T + "/private/" + name;
        const std::string accounts = "  passdb backend = " + backend + "\n";
        lp_do_parameter(-1, "passdb backend", backend);
        configure(accounts + "  lock directory = " + T + "/lock2\n");
        std::filesystem::rename(T + "/lan.conf", T + "/other.conf");
        configure(accounts);
        ASSERT_EQ(run("-s -a games"), 0);
        for (int round = 0; round < 10; round++) {
            ASSERT_EQ(run("-s -e games"), 0);
            ASSERT_EQ(run("-s games"), 0);
            const pid_t first = start("-d games", "1"),
                        second = start("-c " + T + "/other.conf -n games", "2");
            EXPECT_EQ(wait_for(first), 0);
            EXPECT_EQ(wait_for(second), 0);
            hmem_frame frame;
            ASSERT_EQ(read(frame, "games")->acct_ctrl, ACB_NORMAL | ACB_DISABLED | ACB_PWNOTREQ);
        }
    }
    lp_do_parameter(-1, "passdb backend", "kvssam");
}

TEST_F(Accounts, AnUnusableGroupFileIsReportedOnce) {
    const std::string path = T + "/lock/group_mapping.xdir";
    std::ofstream(path) << "no database";
    expect("-D 0 -s -a games", 0,
           "Failed to open group mapping xdir '" + path +
               "' - 'Input/output error'\nAdded user games.\n");
    std::filesystem::remove(path);
    std::filesystem::create_symlink("elsewhere", path);
    ASSERT_EQ(lchown(path.c_str(), 65534, 65534), 0);
    expect("-D 0 -s -a bin", 0,
           "open_state_file: refusing to use " + path +
               ": it is a symbolic link\nFailed to open group mapping xdir '" + path +
               "' - 'Too many levels of symbolic links'\nAdded user bin.\n");
}

// The directory may be one that a stranger made first.
TEST_F(Accounts, ALinkInThePlaceOfTheNewGroupFileChangesNoOtherMode) {
    const std::string path = T + "/lock/group_mapping.xdir", other = T + "/other";
    std::ofstream(other) << "untouched";
    ASSERT_EQ(chmod(other.c_str(), 0644), 0);
    std::filesystem::create_symlink(other, path + "-link");
    const std::jthread stranger([&](const std::stop_token &end) {
        while (!end.stop_requested() && !std::filesystem::exists(path))
            ;
        std::filesystem::rename(path + "-link", path);
    });
    EXPECT_EQ(run("-s -a games"), 0);
    EXPECT_EQ(std::filesystem::status(other).permissions(), std::filesystem::perms(0644));
}

TEST_F(Accounts, AStrangersOldGroupFileIsIgnored) {
    const std::string path = T + "/lock/group_mapping.kvs";
    std::ofstream(path) << "evil";
    ASSERT_EQ(chown(path.c_str(), 65534, 65534), 0);
    expect("-D 0 -s -a games", 0,
           "Ignoring " + path + ", which belongs to uid 65534\nAdded user games.\n");
    EXPECT_EQ(content(path), "evil");
}

TEST_F(Accounts, GroupsOfTheOldFileAreTakenOver) {
    const std::string old_path = T + "/lock/group_mapping.kvs";
    dom_sid admins, users, member;
    ASSERT_TRUE(dom_sid_parse("S-1-5-32-544", admins) && dom_sid_parse("S-1-5-32-545", users) &&
                dom_sid_parse("S-1-5-21-1-2-3-4", member));
    {
        hmem_frame frame;
        db_context *db = db_open(frame, old_path.c_str(), 0, 0, O_RDWR | O_CREAT, 0600);
        const auto store = [&](const char *key, KVS_DATA value) {
            ASSERT_EQ(dbwrap_store_bystring(db, key, value, 0), NT_STATUS_OK);
        };
        store("UNIXGROUP/S-1-5-32-544", pack_group({50, admins, SID_NAME_ALIAS, "Admins", ""}));
        store("UNIXGROUP/S-1-5-32-545", // no Unix group: not worth keeping
              pack_group({GROUP_NOT_MAPPED, users, SID_NAME_ALIAS, "Users", ""}));
        store("MEMBEROF/S-1-5-21-1-2-3-4", string_term_kvs_data(" S-1-5-32-544 S-1-5-32-545"));
    }
    expect("-D 0 -s -a games", 0,
           "Ignoring orphaned alias record 'S-1-5-32-545'\nAdded user games.\n");
    EXPECT_FALSE(std::filesystem::exists(old_path));
    EXPECT_TRUE(std::filesystem::exists(old_path + ".upgraded"));

    hmem_frame frame;
    xdir_global_init();
    xdir_context *directory = xdir_init(frame);
    ASSERT_EQ(xdir_connect(*directory, "kvs://" + T + "/lock/group_mapping.xdir"), XDIR_SUCCESS);
    xdir_result found;
    ASSERT_EQ(
        xdir_search(*directory, found, nullptr, XDIR_SCOPE_SUBTREE, {}, "(objectClass=groupMap)"),
        XDIR_SUCCESS);
    ASSERT_EQ(found.msgs.size(), 1u);
    EXPECT_EQ(xdir_msg_find_attr_as_string(found.msgs[0], "ntName", ""), "Admins");
    EXPECT_EQ(xdir_msg_find_attr_as_string(found.msgs[0], "member", ""), "S-1-5-21-1-2-3-4");
}
