// Share security and the shares of ordinary users.
#include "base/util_file.h"
#include "config/loadparm_services.h"
#include "config/testing.h"
#include "dbwrap/dbwrap_util.h"
#include "registry/sharesec.h"
#include "registry/usershare.h"
#include "security/secdesc.h"
#include "security/util_sid.h"

#include <fcntl.h>
#include <fstream>
#include <sys/stat.h>
#include <utime.h>

// Follows share access lists from their short text form to their stored record, and the files
// through which ordinary users offer directories. The fixture gives a test its own directory.
// Whatever reaches the security database through the registry functions runs in a child process,
// because their handle is a static that stays open until the process ends. The later tests write
// files of users, load them as services, then change or remove them and check which services and
// which stored lists remain. Steps that need root are skipped for other users.
TEST(ShareSecurity, AccessListsOfUserShares) {
    const struct {
        const char *text;
        // The expected masks hold the generic bit together with the file rights it maps to:
        // 0x80000000 | 0x00120089 for read, 0x10000000 | 0x001F01FF for full access. A denying
        // entry has the full mask as well, so the type has to be compared too.
        uint32_t mask; // 0: refused
        uint8_t type;
    } cases[] = {
        {"", 0x80120089, SEC_ACE_TYPE_ACCESS_ALLOWED},
        {"S-1-1-0:r", 0x80120089, SEC_ACE_TYPE_ACCESS_ALLOWED},
        {"S-1-1-0:F", 0x101F01FF, SEC_ACE_TYPE_ACCESS_ALLOWED},
        {"S-1-1-0:d", 0x101F01FF, SEC_ACE_TYPE_ACCESS_DENIED},
        {"S-1-1-0:X", 0, 0},
        {"S-1-1-0", 0, 0},
        {"S-1-1-0:FR", 0, 0},
        {"S-1-1-0:F,", 0, 0},
        {"S-1-1-0,S-1-5-32-544:F", 0, 0},
        {"everybody:F", 0, 0},
    };
    for (const auto &[text, mask, type] : cases) {
        const auto sd = parse_usershare_acl(text);
        // A nonzero mask doubles as the expectation that the text is accepted, so a refused text
        // needs no column of its own.
        ASSERT_EQ(sd.has_value(), mask != 0) << text;
        if (sd) {
            EXPECT_EQ(sd->dacl->aces.at(0).access_mask, mask) << text;
            EXPECT_EQ(sd->dacl->aces[0].type, type);
            EXPECT_EQ(sd->dacl->aces[0].trustee, global_sid_World);
        }
    }
    EXPECT_EQ(parse_usershare_acl("S-1-1-0:R,S-1-5-32-544:F")->dacl->aces.size(), 2u);
}

namespace {

// Fixture for the tests that need files: a database with a chosen version, or a directory with
// files of users.
class Shares : public testing::Test {
  protected:
    // A database as another version has left it, with one record.
    void make_database(std::optional<int32_t> version) {
        // Opened directly and not through share_info_db_init(), which would upgrade the version
        // before the test could see what becomes of it.
        db_context *db = db_open(nullptr, (dir + "/share_info.kvs").c_str(), 0, KVS_DEFAULT,
                                 O_RDWR | O_CREAT, 0600);
        DATA_BLOB sd;
        // The record grants read, since the default for a missing record grants everything:
        // 0x80120089 later means that the record was kept, 0x101F01FF that it has gone.
        EXPECT_EQ(marshall_sec_desc(get_share_security_default(RIGHT_GENERIC_READ), sd),
                  NT_STATUS_OK);
        EXPECT_EQ(dbwrap_store_bystring(db, "SECDESC/Data", sd, KVS_REPLACE), NT_STATUS_OK);
        // Without a value the key is not written at all, which is a different case from a stored
        // 0.
        if (version) {
            EXPECT_EQ(dbwrap_store_int32(db, "INFO/version", *version), 0);
        }
        // The handle is given up before a child opens the same path.
        hmem_free(db);
    }

    const std::string dir = suite_directory(); // each test opens its database in a child
};

// Needs a descriptor to exist, as the optional is not checked: the database must have opened. A
// share without a record is fine, it yields the default mask 0x101F01FF.
uint32_t mask_of(const char *share) { return get_share_security(share)->dacl->aces[0].access_mask; }

} // namespace

TEST_F(Shares, SecurityIsStoredByName) {
    in_child([&] {
        const NT_USER_TOKEN everyone{{global_sid_World}, {}};
        EXPECT_TRUE(share_access_check(everyone, "Data", 0x1F01FF)) << "no record: all may";
        EXPECT_TRUE(set_share_security("Data", get_share_security_default(RIGHT_GENERIC_READ)));
        EXPECT_EQ(mask_of("Data"), 0x80120089u);
        // The key is built from the name as given, so another spelling finds no record and gets
        // the default for everyone.
        EXPECT_EQ(mask_of("data"), 0x101F01FFu);
        // The stored list grants 0x120089 of the file rights, and a request for 0x1F01FF fails if
        // a single bit is missing.
        EXPECT_FALSE(share_access_check(everyone, "Data", 0x1F01FF));
        EXPECT_TRUE(delete_share_security("Data"));
        // Deleting a record that does not exist counts as failure. Other tests rely on this to
        // find out whether a list was still stored.
        EXPECT_FALSE(delete_share_security("Data"));
        EXPECT_EQ(mask_of("Data"), 0x101F01FFu);
    });
}

// KEPT and EMPTIED both end with a usable database and differ in whether the old record survives.
// REFUSED leaves no handle, and every access fails.
TEST_F(Shares, VersionsOfTheDatabase) {
    enum { KEPT, EMPTIED, REFUSED };
    const struct {
        std::optional<int32_t> version;
        int outcome;
    } cases[] = {{2, KEPT},    {1, KEPT},     {0x01000000, KEPT}, {std::nullopt, EMPTIED},
                 {0, EMPTIED}, {-7, EMPTIED}, {3, REFUSED}};
    for (const auto &[version, outcome] : cases) {
        make_database(version);
        // A child for each version: the handle is static, so a second case in the same process
        // would go on with the database of the first.
        in_child([&] {
            EXPECT_EQ(share_info_db_init(), outcome != REFUSED);
            if (outcome == REFUSED) {
                // Even the system token is refused, because without a database there is no
                // descriptor to check it against.
                EXPECT_FALSE(share_access_check(get_system_token(), "Data", 1));
                // An empty descriptor will do, as the function returns before it looks at it.
                EXPECT_FALSE(set_share_security("Data", {}));
            } else {
                EXPECT_EQ(mask_of("Data"), outcome == KEPT ? 0x80120089u : 0x101F01FFu);
            }
        });
        // The next case must start from nothing. Otherwise the one without a version would find
        // the 2 that the upgrade of the case before it has stored, and its record would be kept.
        std::filesystem::remove(dir + "/share_info.kvs");
    }
}

// Takes one directory of user files through its life in a single child, so that the numbers and
// settings of earlier steps still hold in later ones: accepted files first, then refused ones,
// then loading the whole directory as root.
TEST_F(Shares, OfUsers) {
    const std::string shares = dir + "/usershares", allowed = dir + "/allowed";
    std::filesystem::create_directories(allowed + "/pub");
    std::filesystem::create_directories(dir + "/secret");
    // The link lies inside the allowed directory but leads out of it, so a comparison of the path
    // as text would let it pass.
    std::filesystem::create_directory_symlink(dir + "/secret", allowed + "/link");
    std::filesystem::create_directory(shares);
    // Others have no access, and the sticky bit keeps users from removing each other's files. The
    // last step opens the directory to everyone and expects a refusal.
    std::filesystem::permissions(shares, std::filesystem::perms(01770));
    auto file = [&](const std::string &name, const std::string &path,
                    const std::string &version = "1", const std::string &more = "") {
        // The stream is a temporary that closes at the end of the statement, so the file is
        // complete before it is processed. A second call with the same name overwrites it.
        std::ofstream(shares + "/" + name) << "#VERSION " << version << "\npath=" << path
                                           << "\ncomment=\"Some text\"\nusershare_acl=S-1-1-0:F\n"
                                           << more;
    };
    in_child([&] {
        lp_do_parameter(-1, "usershare path", shares);
        lp_do_parameter(-1, "usershare max shares", "20");
        lp_do_parameter(-1, "usershare allow guests", "yes");
        lp_do_parameter(-1, "usershare prefix allow list", allowed);
        // The denied directory is inside the allowed one, so the allow list alone would accept it.
        lp_do_parameter(-1, "usershare prefix deny list", allowed + "/private/");

        file("good", allowed + "/pub", "2", "guest_ok=y\n");
        // The result is the number of the service, or -1 if the file is refused.
        const int good = process_usershare_file(shares, "good", -1);
        ASSERT_GE(good, 0);
        EXPECT_EQ(lp_pathname(good), allowed + "/pub");
        EXPECT_EQ(lp_comment(good), "Some text");
        EXPECT_TRUE(lp_guest_ok(good));
        EXPECT_FALSE(lp_readonly(good));

        // The blank before the y is enough for guests to stay out, while the rest of the file is
        // still accepted.
        file("closed", allowed + "/pub", "2", "guest_ok= y\n");
        const int closed = process_usershare_file(shares, "closed", -1);
        ASSERT_GE(closed, 0);
        EXPECT_FALSE(lp_guest_ok(closed));
        std::filesystem::remove(shares + "/closed");

        // What the administrator forbids ends also for shares that are known already.
        lp_do_parameter(-1, "usershare allow guests", "no");
        // The file has not changed, yet the call must apply the new setting and return the same
        // number.
        EXPECT_EQ(process_usershare_file(shares, "good", -1), good);
        EXPECT_FALSE(lp_guest_ok(good));
        lp_do_parameter(-1, "usershare allow guests", "yes");
        // One more newline than before is tolerated, and with the setting back the share admits
        // guests again under its old number.
        file("good", allowed + "/pub", "2", "guest_ok=y\n\n");
        EXPECT_EQ(process_usershare_file(shares, "good", -1), good);
        EXPECT_TRUE(lp_guest_ok(good));
        lp_do_parameter(-1, "usershare allow guests", "no");
        // The reverse order: the file is written while guests are forbidden, so its own guest_ok=y
        // must not count.
        file("good", allowed + "/pub", "2", "guest_ok=y\n");
        EXPECT_EQ(process_usershare_file(shares, "good", -1), good);
        EXPECT_FALSE(lp_guest_ok(good));

        // Whatever a user may write, it opens no other directory and replaces no other share.
        std::filesystem::create_directory(allowed + "/private");
        // The directory exists under this literal name, so the refusal below cannot come from a
        // missing path.
        std::filesystem::create_directory(allowed + "/%U");
        const std::string refused[] = {"",
                                       "pub",
                                       allowed + "/../secret",
                                       allowed + "/link",
                                       dir + "/secret",
                                       allowed + "/private",
                                       allowed + "/missing",
                                       allowed + "/%U"};
        for (const std::string &path : refused) {
            file("bad", path);
            EXPECT_EQ(process_usershare_file(shares, "bad", -1), -1) << path;
        }
        // With version 2 the guest_ok line is required; the same text passes as version 1.
        file("v2", allowed + "/pub", "2"); // a line is missing
        EXPECT_EQ(process_usershare_file(shares, "v2", -1), -1);
        file("homes", allowed + "/pub");
        EXPECT_EQ(process_usershare_file(shares, "homes", -1), -1);
        // The path differs from that of the accepted share, so the check of lp_pathname() below
        // would notice a replacement.
        file("GOOD", allowed); // names of shares have no case
        EXPECT_EQ(process_usershare_file(shares, "GOOD", -1), -1);
        EXPECT_EQ(lp_pathname(good), allowed + "/pub");
        // Stands for a share that does not come from a user's file. Its name is taken, and it has
        // to outlive the removal of all user files.
        lp_add_service("static", -1);
        file("static", allowed + "/pub");
        EXPECT_EQ(process_usershare_file(shares, "static", -1), -1);
        file("open", allowed + "/pub");
        std::filesystem::permissions(shares + "/open", std::filesystem::perms(0666));
        EXPECT_EQ(process_usershare_file(shares, "open", -1), -1);
        // The target is the accepted file next to it, so what is refused is the link and not the
        // contents.
        std::filesystem::create_symlink("good", shares + "/symlink");
        EXPECT_EQ(process_usershare_file(shares, "symlink", -1), -1);
        // A plain open for reading would block here until somebody writes, and the test would hang
        // instead of failing.
        mkfifo((shares + "/fifo").c_str(), 0600);
        EXPECT_EQ(process_usershare_file(shares, "fifo", -1), -1);
        // Leaves just the accepted file in the directory for the steps that load all of it.
        for (const char *name : {"bad", "v2", "homes", "GOOD", "static", "open", "symlink", "fifo"})
            std::filesystem::remove(shares + "/" + name);

        if (geteuid() != 0)
            return; // the directory has to be root's
        file("second", allowed + "/pub");
        load_usershare_shares();
        EXPECT_EQ(lp_servicenumber("good"), good);
        const int second = lp_servicenumber("second");
        EXPECT_GE(second, 0);
        std::filesystem::remove(shares + "/second");
        // No new load is needed: the lookup by name notices the missing file itself.
        EXPECT_EQ(lp_servicenumber("second"), -1) << "found, but its file has gone";
        std::filesystem::remove(shares + "/good");
        load_usershare_shares();
        EXPECT_EQ(find_a_service("good"), -1);
        EXPECT_GE(find_a_service("static"), 0);

        // Refused first and deleted later: nobody who uses the name again inherits the list.
        file("second", allowed + "/pub");
        load_usershare_shares();
        // Now others may write the file, so the next load drops the share that the previous one
        // accepted.
        std::filesystem::permissions(shares + "/second", std::filesystem::perms(0666));
        load_usershare_shares();
        EXPECT_EQ(find_a_service("second"), -1);
        std::filesystem::remove(shares + "/second");
        load_usershare_shares();
        // False means that no record was found, so the load after the removal had already deleted
        // it.
        EXPECT_FALSE(delete_share_security("second")) << "it was still there";

        std::filesystem::permissions(shares, std::filesystem::perms(0777));
        file("good", allowed + "/pub");
        EXPECT_EQ(load_usershare_service("good"), -1) << "a directory for everyone";
    });
}

// Forces one order of events between two processes: the server sees that the file has gone and
// waits to delete the list, and meanwhile the file is made again. The deletion must then not
// happen.
TEST_F(Shares, AShareMadeAnewKeepsItsAccessList) {
    if (geteuid() != 0 || access("/proc/locks", R_OK) != 0)
        GTEST_SKIP() << "the directory has to be root's, and waiting processes visible";
    const std::string shares = dir + "/usershares", name = shares + "/mine";
    std::filesystem::create_directory(shares);
    std::filesystem::permissions(shares, std::filesystem::perms(01770));
    lp_do_parameter(-1, "usershare path", shares);
    lp_do_parameter(-1, "usershare max shares", "20");
    const std::string file = "#VERSION 1\npath=" + dir + "\ncomment=\nusershare_acl=S-1-1-0:R\n";
    ASSERT_TRUE(file_save(name, file));

    int loaded[2], removed[2];
    // Both calls return 0 on success, so the combined value is 0 only if neither failed.
    ASSERT_EQ(pipe(loaded) | pipe(removed), 0);
    char byte = 0;
    const pid_t server = sys_fork();
    if (server == 0) {
        load_usershare_service("mine");
        write_all(loaded[1], &byte, 1);
        sys_read(removed[0], &byte, 1);
        // Exits with 0 if the name is not found. _exit() keeps the child from running the rest of
        // the test program.
        _exit(lp_servicenumber("mine") != -1); // finds no file and wants to delete the list
    }
    ASSERT_EQ(sys_read(loaded[0], &byte, 1), 1);
    std::filesystem::remove(name);
    // Without O_CREAT, as the server has created the database by now. It is opened after the fork,
    // so the two processes do not share a handle.
    db_context *db =
        db_open(nullptr, (dir + "/share_info.kvs").c_str(), 0, KVS_DEFAULT, O_RDWR, 0600);
    // While this transaction is open, the server cannot begin the one in which it deletes.
    ASSERT_EQ(db->transaction_start(), 0);
    write_all(removed[1], &byte, 1);
    // The blanks keep process 12 from matching a line of process 123.
    const std::string waits = " " + std::to_string(server) + " ";
    for (bool waiting = false; !waiting;) { // for our transaction
        std::ifstream locks("/proc/locks");
        // Lines with an arrow in /proc/locks are requests that wait for a lock.
        for (std::string line; std::getline(locks, line);)
            waiting |= line.find("->") != line.npos && line.find(waits) != line.npos;
    }
    ASSERT_TRUE(file_save(name, file)); // its list is the one that is stored
    ASSERT_EQ(db->transaction_commit(), 0);
    hmem_free(db);
    int status = -1;
    waitpid(server, &status, 0);
    EXPECT_EQ(status, 0);
    // The stored read list must still be there; a deleted one would show as 0x101F01FF.
    in_child([] { EXPECT_EQ(mask_of("mine"), 0x80120089u) << "open to everyone"; });
    for (int fd : {loaded[0], loaded[1], removed[0], removed[1]})
        close(fd);
}

TEST_F(Shares, OneThatIsTooManyKeepsItsAccessListForOtherProcesses) {
    if (geteuid() != 0)
        GTEST_SKIP() << "the directory has to be root's";
    const std::string shares = dir + "/usershares";
    std::filesystem::create_directory(shares);
    std::filesystem::permissions(shares, std::filesystem::perms(01770));
    in_child([&] {
        lp_do_parameter(-1, "usershare path", shares);
        // The first round loads both shares and stores their lists, the second has room for one.
        for (const char *most : {"9", "1"}) {
            usleep(20'000); // until a file that is written anew has a new time
            for (const char *name : {"a", "b"})
                file_save(shares + "/" + name,
                          "#VERSION 1\npath=" + dir + "\ncomment=\nusershare_acl=S-1-1-0:R\n");
            lp_do_parameter(-1, "usershare max shares", most);
            load_usershare_shares();
        }
        // Exactly one of the two is left. Which one is not fixed, so the test names neither.
        EXPECT_NE(find_a_service("a") < 0, find_a_service("b") < 0);
        for (const char *name : {"a", "b"})
            EXPECT_EQ(mask_of(name), 0x80120089u) << name << " is open to everyone";
    });
}

TEST_F(Shares, AUserDoesNotInheritThePathOfAnother) {
    if (geteuid() != 0)
        GTEST_SKIP() << "files of several users";
    const std::string path = dir + "/alices", name = dir + "/pub";
    std::filesystem::create_directory(path);
    ASSERT_EQ(chown(path.c_str(), 1001, 1001), 0);
    // Makes the file anew for the given user with the same text and time, so that nothing but the
    // owner tells the two files apart.
    auto share_as = [&](uid_t user) {
        std::filesystem::remove(name);
        file_save(name, "#VERSION 1\npath=" + path + "\ncomment=\nusershare_acl=S-1-1-0:F\n");
        EXPECT_EQ(chown(name.c_str(), user, user), 0);
        const utimbuf same_time{1000, 1000};
        utime(name.c_str(), &same_time);
        return process_usershare_file(dir, "pub", -1);
    };
    in_child([&] {
        EXPECT_GE(share_as(1001), 0);
        // The directory belongs to 1001, so the acceptance of the first file must not carry over
        // to the second.
        EXPECT_EQ(share_as(1002), -1);
    });
}

TEST_F(Shares, TheAdministratorsSectionReplacesAUsersShare) {
    if (geteuid() != 0)
        GTEST_SKIP() << "the directory has to be root's";
    const std::string shares = dir + "/usershares";
    std::filesystem::create_directory(shares);
    std::filesystem::permissions(shares, std::filesystem::perms(01770));
    auto share = [&](const std::string &comment) {
        file_save(shares + "/data", "#VERSION 1\npath=" + dir + "\ncomment=" + comment +
                                        "\nusershare_acl=S-1-1-0:F\n");
    };
    auto load = [&](const std::string &sections) {
        file_save(dir + "/conf", "[global]\nlock directory = " + dir + "\nusershare path = " +
                                     shares + "\nusershare max shares = 20\n" + sections);
        EXPECT_TRUE(lp_load(dir + "/conf", {.initialize_globals = true}));
        load_usershare_shares();
    };
    in_child([&] {
        share("first");
        load("");
        EXPECT_EQ(lp_pathname(lp_servicenumber("data")), dir);
        load("[data]\npath = /srv\n");
        // The user's file changes after the section has taken the name, so the lookup must not
        // load it over the section.
        share("second");
        EXPECT_EQ(lp_pathname(lp_servicenumber("data")), "/srv");
        EXPECT_TRUE(lp_readonly(lp_servicenumber("data")));
        std::filesystem::remove(shares + "/data");
        // The service is now the administrator's, so it does not end with the user's file.
        EXPECT_GE(lp_servicenumber("data"), 0);
    });
}
