#include "base/debug.h"
#include "base/sys_accounts.h"
#include "base/testing.h"
#include "config/auth_info.h"
#include "config/dynconfig.h"
#include "config/loadparm.h"
#include "config/name_match.h"
#include "config/substitute.h"
#include "config/username.h"
#include "config/util_names.h"
#include "config/util_paths.h"
#include "evhub/interface.h"

#include <cerrno>
#include <cstdlib>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <thread>

TEST(Dynconfig, KeepsItsOwnCopy) {
    const auto built_in = std::string(get_dyn_LMHOSTSFILE());
    EXPECT_TRUE(is_default_dyn_LMHOSTSFILE());
    std::string path = "/tmp/x";
    set_dyn_LMHOSTSFILE(path);
    path = "/tmp/y";
    EXPECT_EQ(get_dyn_LMHOSTSFILE(), "/tmp/x");
    EXPECT_FALSE(is_default_dyn_LMHOSTSFILE());
    set_dyn_LMHOSTSFILE("/tmp/long enough for the heap");
    set_dyn_LMHOSTSFILE(get_dyn_LMHOSTSFILE());
    EXPECT_EQ(get_dyn_LMHOSTSFILE(), "/tmp/long enough for the heap");
    set_dyn_LMHOSTSFILE(built_in);
}

TEST(MachineNames, UpperCaseAndEachOnce) {
    set_global_myname("server");
    set_netbios_aliases({"Server", "alias1", "ALIAS1"});
    EXPECT_EQ(my_netbios_names(), (std::vector<std::string>{"SERVER", "ALIAS1"}));
    EXPECT_TRUE(is_myname("Alias1"));
    EXPECT_FALSE(is_myname("alias2"));
    set_global_myworkgroup("work");
    EXPECT_EQ(lp_workgroup(), "WORK");
    EXPECT_TRUE(is_myworkgroup("Work"));
}

TEST(MachineNames, NamesAndAddressesOfThisMachine) {
    set_global_myname("server");
    set_netbios_aliases({"alias1"});
    interfaces_configure({"192.0.2.10/24"});
    load_interfaces();
    for (const char *own : {"\\\\LOCALHOST", "Server", "ALIAS1", "127.0.0.1", "::1", "192.0.2.10"})
        EXPECT_TRUE(is_myname_or_ipaddr(own)) << own;
    for (const char *other : {"", "\\\\", "0.0.0.0", "127.0.0.2", "192.0.2.11"})
        EXPECT_FALSE(is_myname_or_ipaddr(other)) << other;
    gfree_interfaces();
}

TEST(Paths, MakeTheirDirectory) {
    const std::string dir = test_directory() + "/lock";
    const mode_t mask = umask(022);
    lp_do_parameter(-1, "lock directory", dir + "//");
    EXPECT_EQ(lock_path("x.kvs"), dir + "/x.kvs");
    struct stat st{};
    EXPECT_EQ(stat(dir.c_str(), &st), 0);
    EXPECT_EQ(st.st_mode & 07777, 0755u);
    umask(mask);
}

// Without its slash it has no name.
TEST(Paths, TheRootDirectoryIsNotLookedForInTheCurrentOne) {
    const std::string shared = test_directory();
    chmod(shared.c_str(), 01777);
    in_child([&] {
        ASSERT_EQ(chdir(shared.c_str()), 0);
        const timespec long_ago[2] = {};
        ASSERT_EQ(utimensat(AT_FDCWD, ".", long_ago, 0), 0);
        lp_do_parameter(-1, "lock directory", "/");
        EXPECT_EQ(lock_path("x.kvs"), "/x.kvs");
        struct stat st{};
        ASSERT_EQ(stat(".", &st), 0);
        EXPECT_EQ(st.st_mtime, 0);
    });
}

TEST(Paths, ADirectoryThatAStrangerMadeFirstBecomesRoots) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root takes directories over";
    const std::string shared = test_directory(), dir = shared + "/lock";
    const mode_t mask = umask(022);
    chmod(shared.c_str(), 01777);
    lp_do_parameter(-1, "lock directory", dir);
    for (const bool link : {false, true}) {
        ASSERT_EQ(link ? symlink("/", dir.c_str()) : mkdir(dir.c_str(), 0770), 0);
        ASSERT_EQ(lchown(dir.c_str(), 65534, 65534), 0);
        lock_path("x.kvs");
        struct stat st{};
        EXPECT_EQ(lstat(dir.c_str(), &st), 0);
        EXPECT_EQ(st.st_mode & (S_IFMT | S_IWGRP | S_IWOTH), mode_t{S_IFDIR});
        EXPECT_EQ(st.st_uid, 0u);
        EXPECT_EQ(bool(st.st_mode & S_IROTH), link); // what was closed to others stays so
        rmdir(dir.c_str());
    }
    umask(mask);
}

TEST(Paths, NoStrangerIsFasterThanRoot) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root takes directories over";
    const std::string shared = test_directory(), dir = shared + "/lock";
    chmod(shared.c_str(), 01777);
    lp_do_parameter(-1, "lock directory", dir);
    std::vector<std::jthread> strangers;
    for (int i = 0; i < 6; i++)
        strangers.emplace_back([&](const std::stop_token &end) {
            syscall(SYS_setresuid, -1, 65534, -1); // of this thread alone
            while (!end.stop_requested())
                (void)!symlink("/", dir.c_str());
        });
    for (int i = 0; i < 100; i++) {
        lock_path("x.kvs");
        struct stat st{};
        ASSERT_EQ(lstat(dir.c_str(), &st), 0);
        ASSERT_TRUE(S_ISDIR(st.st_mode) && st.st_uid == 0) << i;
        rmdir(dir.c_str());
    }
}

TEST(Paths, AStrangersLinkAboveLeadsToNothingOfRoots) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root takes directories over";
    const std::string shared = test_directory(), above = shared + "/vexil", his = shared + "/his";
    const std::string roots = test_directory(), dir = roots + "/lock";
    chmod(shared.c_str(), 01777);
    ASSERT_EQ(mkdir(his.c_str(), 0755), 0);
    ASSERT_EQ(chmod(his.c_str(), 01777), 0);
    ASSERT_EQ(lchown(his.c_str(), 65534, 65534), 0);
    ASSERT_EQ(mkdir(dir.c_str(), 0700), 0);
    struct stat before{}, after{};
    ASSERT_EQ(stat(dir.c_str(), &before), 0);
    lp_do_parameter(-1, "lock directory", above + "/lock");
    std::vector<std::jthread> strangers;
    for (int i = 0; i < 6; i++)
        strangers.emplace_back([&, i](const std::stop_token &end) {
            syscall(SYS_setresuid, -1, 65534, -1); // of this thread alone
            const std::string link = shared + "/" + std::to_string(i), own = his + "/lock";
            while (!end.stop_requested()) {
                for (const std::string &target : {his, roots})
                    if (symlink(target.c_str(), link.c_str()) == 0)
                        rename(link.c_str(), above.c_str());
                (void)!(i % 2 ? mkdir(own.c_str(), 0755) : symlink("/", own.c_str()));
            }
        });
    for (int i = 0; i < 3000; i++) {
        lock_path("x.kvs");
        ASSERT_EQ(lstat(dir.c_str(), &after), 0) << i;
        ASSERT_EQ(after.st_ino, before.st_ino) << i;
        ASSERT_EQ(after.st_mode, before.st_mode) << i;
        if (unlink((his + "/lock").c_str()) != 0)
            rmdir((his + "/lock").c_str());
    }
}

TEST(Macros, Basic) {
    set_global_myname("server");
    free_local_machine_name();
    set_remote_machine_name(" Client;1 ", false);
    setenv("SUBSTITUTE_TEST", "a%U$", 1);
    setenv("SUBSTITUTE_EMPTY", "", 1);
    unsetenv("SUBSTITUTE_UNSET");
    const std::pair<const char *, const char *> cases[] = {
        {"%U-%U/%D", "bob-bob/DOM"},
        {"%m", "client_1"},
        {"\\\\%L\\x", "\\\\SERVER\\x"},
        {"%L %LOGONSERVER% %L", "SERVER %LOGONSERVER% SERVER"},
        {"%w", "\\"},
        {"x%$(SUBSTITUTE_EMPTY)%D%", "xDOM%"},
        {"%I %i %R", "0.0.0.0 0.0.0.0 UNKNOWN"},
        {"%$(SUBSTITUTE_TEST)", "a_U_"}, // what is inserted is not expanded
        {"%$(SUBSTITUTE_UNSET)%z%", "%$(SUBSTITUTE_UNSET)%z%"},
        {"%$x %$(no end", "%$x %$(no end"},
        {"%(NoSuch) %(no end", "%(NoSuch) %(no end"},
        {"", ""},
    };
    for (auto [text, expanded] : cases)
        EXPECT_EQ(alloc_sub_basic("Bob", "dom", text), expanded) << text;
    EXPECT_EQ(alloc_sub_basic("a;b%D", "dom", "%U"), "a_b_d");

    set_longvar_domainsid([] { return std::optional<std::string>("S-1-5-21"); });
    EXPECT_EQ(alloc_sub_basic("", "", "<%(domainsid)>"), "<S-1-5-21>");
    set_longvar_domainsid(nullptr);
}

TEST(Macros, AdvancedAndSpecified) {
    EXPECT_EQ(alloc_sub_advanced("share", "joe", "/x", 0, "Bob", "dom", "%S %u %P %U"),
              "share joe /x bob");
    EXPECT_EQ(hmem_sub_specified("%U %u %g %D", "Bob", "Dom", uid_t(-1), gid_t(-1)),
              "Bob Bob NO_GROUP Dom");
}

TEST(Macros, SessionNames) {
    sub_set_smb_name(" Host1$ ");
    EXPECT_EQ(get_current_username(), "host1$");
    sub_set_smb_name("   "); // changes nothing
    EXPECT_EQ(get_current_username(), "host1$");
    sub_set_smb_name("a;b");
    EXPECT_EQ(get_current_username(), "a_b");
    set_current_user_info("Bob", "bob", "DOM");
    EXPECT_EQ(get_current_username(), "Bob");
    set_current_user_info("", "", "");

    set_local_machine_name("Fixed", true);
    set_local_machine_name("other", true);
    EXPECT_EQ(get_local_machine_name(), "fixed");
    set_local_machine_name("*smbserv", false);
    EXPECT_EQ(get_local_machine_name(), "0.0.0.0");
    free_local_machine_name();
}

TEST(ConfigurationText, Quotes) {
    EXPECT_EQ(lp_string("\"cn=a, o=b\""), "cn=a, o=b");
    EXPECT_EQ(lp_string("\"a\" \"b\""), "\"a\" \"b\"");
    EXPECT_EQ(lp_string(""), "");
}

// A user database that knows one name and remembers what it was asked.
namespace {
std::vector<std::string> asked;
std::string known;
passwd *one_user(const char *name) {
    static passwd user{};
    static char home[] = "/home/x", empty[] = "";
    asked.push_back(name);
    user.pw_name = known.data();
    user.pw_dir = home;
    user.pw_passwd = user.pw_gecos = user.pw_shell = empty;
    return known == name ? &user : nullptr;
}
} // namespace

TEST(UserLookup, TriesSpellingsInOrder) {
    const account_functions before = sys_accounts;
    sys_accounts.getpwnam = one_user;
    flush_pwnam_cache();
    lp_do_parameter(-1, "username level", "2");

    known = "nobody has it";
    asked.clear();
    EXPECT_FALSE(Get_Pwnam_alloc("a1Bc"));
    EXPECT_EQ(asked, (std::vector<std::string>{"a1bc", "a1Bc", "A1BC", "A1bc", "a1Bc", "a1bC",
                                               "A1Bc", "A1bC", "a1BC"}));

    known = std::string(255, 'a');
    EXPECT_TRUE(Get_Pwnam_alloc(known));
    EXPECT_FALSE(Get_Pwnam_alloc(known + "a")); // a longer name is not cut

    known = "m_ller";
    EXPECT_FALSE(Get_Pwnam_alloc("m\xFCller")); // undecodable, but not the same
    known = "m\xFCller";
    EXPECT_TRUE(Get_Pwnam_alloc("m\xFCller"));

    known = "aBc";
    EXPECT_EQ(get_user_home_dir("ABC"), "/home/x");
    asked.clear();
    EXPECT_TRUE(getpwnam_alloc("aBc")); // remembered
    EXPECT_TRUE(asked.empty());
    flush_pwnam_cache();
    EXPECT_TRUE(getpwnam_alloc("aBc"));
    EXPECT_EQ(asked.size(), 1u);

    lp_do_parameter(-1, "username level", "0");
    sys_accounts = before;
    flush_pwnam_cache();
}

TEST(UserLookup, ALookUpThatFailedIsNoUnknownUserInTheLog) {
    const account_functions before = sys_accounts;
    setup_logging("test", true);
    const auto log_of = [](passwd *(*getpwnam)(const char *)) {
        sys_accounts.getpwnam = getpwnam;
        testing::internal::CaptureStdout();
        EXPECT_FALSE(getpwnam_alloc("nobody has it"));
        dbgflush();
        return testing::internal::GetCapturedStdout();
    };
    const auto unknown = [](const char *) -> passwd * { return errno = ENOENT, nullptr; };
    const auto fails = [](const char *) -> passwd * { return errno = EMFILE, nullptr; };
    EXPECT_EQ(log_of(unknown), "");
    EXPECT_EQ(log_of(fails), "Can't look up the Unix user nobody has it: Too many open files\n");
    sys_accounts = before;
}

TEST(NameMatch, UnixWildcards) {
    const struct {
        const char *pattern, *name;
        bool matches;
    } cases[] = {
        {"A*B", "axxb", true},   {"*?", "", true},        {"b*ll", "ball", true},
        {"b*ll", "bal", false},  {"*ll", "lxll", true},   {"abc", "abc.", true},
        {"abc", "abc.d", false}, {"a?c", "abc", true},    {"a??", "a", true},
        {"a?c", "a", false},     {"*.x.*", "a.x", false}, {"*a*b*c", "xaybzbc", true},
        {"", "", true},          {"*a", "aaaab", false},
    };
    for (auto [pattern, name, matches] : cases)
        EXPECT_EQ(unix_wild_match(pattern, name), matches) << pattern << " " << name;
    EXPECT_FALSE(unix_wild_match("*a*a*a*a*a*a*a*a*b", std::string(100000, 'a'))); // and soon
}

TEST(NameMatch, Lists) {
    const auto list = set_namearray("/a.txt//b*/");
    ASSERT_EQ(list.size(), 2u);
    EXPECT_FALSE(list[0].is_wild);
    EXPECT_TRUE(list[1].is_wild);
    EXPECT_TRUE(set_namearray("//").empty());
    EXPECT_TRUE(is_in_path("/home/u/A.TXT", list, false));
    EXPECT_FALSE(is_in_path("/home/u/A.TXT", list, true));
    EXPECT_TRUE(is_in_path("bcd", list, true));
    EXPECT_FALSE(is_in_path("/b/c", list, true));
    EXPECT_FALSE(mask_match("x", ".", false));
    EXPECT_TRUE(ms_has_wild("file<1"));
}

TEST(AuthInfo, SigningWords) {
    user_auth_info info = user_auth_info_init();
    EXPECT_EQ(info.signing_state, SIGNING_UNSET);
    EXPECT_TRUE(set_cmdline_auth_info_signing_state(info, "Forced"));
    EXPECT_EQ(info.signing_state, SIGNING_REQUIRED);
    EXPECT_TRUE(set_cmdline_auth_info_signing_state(info, "AUTO"));
    EXPECT_EQ(info.signing_state, SIGNING_ON);
    EXPECT_FALSE(set_cmdline_auth_info_signing_state(info, "perhaps"));
    EXPECT_EQ(info.signing_state, SIGNING_UNSET);
}

TEST(AuthInfo, APasswordThatCannotBeReadIsNotGiven) {
    in_child([] {
        setsid(); // without a terminal
        close(STDIN_FILENO);
        user_auth_info info = user_auth_info_init();
        set_cmdline_auth_info_getpass(info);
        EXPECT_FALSE(get_cmdline_auth_info_got_pass(info));
    });
}
