/*
 * Loads small configuration texts and checks what the accessors, the dump and the change detection
 * make of them. Most tests write a file into the test directory, load it and compare single
 * settings, while the dump tests load their own output again and expect the same values. The
 * settings are global to the process, so the fixture puts the defaults back after a test; state
 * beyond them, such as the debug level or the current user, is reset in the test bodies. Near the
 * end a store in memory takes the place of the registry, with a hook that changes it in the middle
 * of a load.
 */
#include "base/debug.h"
#include "base/sys_accounts.h"
#include "base/testing.h"
#include "config/dynconfig.h"
#include "config/loadparm_dump.h"
#include "config/loadparm_load.h"
#include "config/loadparm_services.h"
#include "config/substitute.h"
#include "config/username.h"
#include "config/util_names.h"
#include "text/charcnv.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <utility>

namespace {

class Loadparm : public testing::Test {
  protected:
    // Runs after each test of the fixture, also after one that stopped at an ASSERT. Services go
    // by number, and without this the next test would find them under their old names.
    ~Loadparm() override {
        for (int service = 0; service < lp_numservices(); service++)
            lp_remove_service(service);
        lp().backend_override = 0;
        lp().defaults = fresh_defaults;
        lp().defaults_saved.reset();
    }
    // The stream is a temporary, closed at the end of its statement, so the text is complete on
    // disk before the path is returned. A second call with the same name replaces the file.
    std::string file(const std::string &name, const std::string &text) {
        std::ofstream(dir + "/" + name) << text;
        return dir + "/" + name;
    }
    // Loads the text as the tool does, or with all its services.
    bool load(const std::string &text, bool global_only = true) {
        // With global_only the sections of services are read over. initialize_globals makes the
        // load start from the built-in values, so that several loads in one test do not add up.
        return lp_load(file("lan.conf", text),
                       {.global_only = global_only, .initialize_globals = true});
    }

    const std::string dir = test_directory();
    // Copied while the fixture is built, before the test body can change anything; the destructor
    // writes it back.
    service_record fresh_defaults = lp().defaults;
};

// Without show_defaults the dump leaves out what equals the default, so its text can be compared
// as a whole.
std::string dumped(bool show_defaults = false) {
    std::ostringstream out;
    lp_dump(out, show_defaults, lp_numservices());
    return out.str();
}

} // namespace

// Whoever adds or removes a parameter has to adjust these numbers. The 423 entries exceed the 241
// + 131 = 372 slots, so at least 51 of them have no slot to themselves.
TEST(ParameterTable, Places) {
    EXPECT_EQ(parm_table.size(), 423u);
    EXPECT_EQ(parm_global_slots, 241);
    EXPECT_EQ(parm_local_slots, 131);
}

// Case and blanks do not count in a name, and a synonym leads to its main name. An inverse one
// also reports that the value has to be turned round: "Writable" is "read only" with the opposite
// meaning. Names with a colon are accepted without being in the table and come back as they are.
TEST(ParameterTable, Names) {
    const struct {
        const char *name, *canonical;
        bool inverse;
    } cases[] = {
        {"Writable", "read only", true},  {"READONLY", "read only", false},
        {"public", "guest ok", false},    {"vfsobject", "vfs objects", false},
        {"group", "group", false},        {"x:y", "x:y", false},
        {"-valid", "-valid", false},      {"enable spoolss", "disable spoolss", true},
        {"loglevel", "log level", false}, {"set directory", "set directory", false},
    };
    for (const auto &[name, canonical, inverse] : cases) {
        // Fresh in each round, so that a result left from the case before cannot pass for a new
        // one.
        std::string found;
        bool inverted = false;
        EXPECT_TRUE(lp_canonicalize_parameter(name, found, inverted)) << name;
        EXPECT_EQ(found, canonical);
        EXPECT_EQ(inverted, inverse) << name;
    }
    EXPECT_FALSE(lp_parameter_is_valid("-x"));
    EXPECT_FALSE(lp_parameter_is_valid("no such option"));
    EXPECT_TRUE(lp_parameter_is_global("workgroup"));
    EXPECT_FALSE(lp_parameter_is_global("path"));

    std::string name, value;
    // Writable = yes turns into read only = no. A word that is no boolean has no opposite, so the
    // conversion as a whole fails.
    EXPECT_TRUE(lp_canonicalize_parameter_with_value("Writable", "yes", name, value));
    EXPECT_EQ(name + "=" + value, "read only=no");
    EXPECT_FALSE(lp_canonicalize_parameter_with_value("writable", "perhaps", name, value));
}

TEST(ParameterTable, EachListedParameterHasTheSameColumns) {
    std::ostringstream out;
    show_parameter_list(out);
    // The newline in front ties a match to the start of a line. The first text also fixes that
    // "comment" directly follows the heading [local].
    for (const char *line :
         {"[local]\ncomment=P_STRING,FLAG_GLOBAL\n", "\nworkgroup=P_USTRING,\n",
          "\nconfig backend=P_ENUM,file|registry,FLAG_HIDE\n",
          "\nsecurity=P_ENUM,SHARE|USER|SERVER|DOMAIN,\n",
          "\ndisable spoolss=P_BOOL, (synonyms: [i]enable spoolss)\n",
          "\nenable spoolss=P_BOOLREV,FLAG_HIDE (inverse synonym of disable spoolss)\n"})
        EXPECT_NE(out.str().find(line), std::string::npos) << line;
}

// An empty file leaves the built-in values. The service number -1 asks for the defaults that
// services start from.
TEST_F(Loadparm, StartValues) {
    ASSERT_TRUE(load(""));
    EXPECT_EQ(lp_workgroup(), "WORKGROUP");
    EXPECT_EQ(lp_private_dir(), get_dyn_PRIVATE_DIR());
    EXPECT_EQ(lp_logon_home(), "\\\\%N\\%U");
    EXPECT_EQ(lp_passdb_backend(), "kvssam");
    EXPECT_EQ(lp_security(), SEC_USER);
    EXPECT_EQ(lp_server_role(), ROLE_STANDALONE);
    EXPECT_EQ(lp_default_server_announce(), 0x00809A03u);
    EXPECT_TRUE(lp_enable_privileges());
    EXPECT_FALSE(lp_lanman_auth());
    EXPECT_EQ(lp_create_mask(-1), 0744);
    // Left without values on purpose: with no range configured the call returns false, and the
    // numbers are not looked at.
    uint32_t low, high;
    EXPECT_FALSE(lp_idmap_uid(low, high));
}

// Options of services that stand outside a section become the defaults at -1. The second load has
// to clear a list, a string, a boolean and a mask there.
TEST_F(Loadparm, ServiceDefaultsOfTheLastLoadAreGone) {
    ASSERT_TRUE(load("valid users = joe\ncomment = old\nguest ok = yes\ncreate mask = 0777\n"));
    ASSERT_TRUE(load(""));
    EXPECT_TRUE(lp_valid_users(-1).empty());
    EXPECT_EQ(lp_comment(-1), "");
    EXPECT_FALSE(lp_guest_ok(-1));
    EXPECT_EQ(lp_create_mask(-1), 0744);
}

TEST_F(Loadparm, GlobalSection) {
    // An include takes effect where it stands: this value replaces the cn=a set one line earlier.
    const std::string included = file("F", "ldap admin dn = cn=f\n");
    // One pair of quotes around the whole value is dropped, but "a" "b" keeps its quotes because
    // they do not enclose one single text. Lines under [data] do not reach the global value,
    // whereas [GLOB AL S] leads back to the global section. A missing include changes nothing and
    // is no failure.
    const std::pair<std::string, const char *> cases[] = {
        {"LDAPAdminDN = \"cn=a, o=b\"", "cn=a, o=b"},
        {"ldap admin dn = \"a\" \"b\"", "\"a\" \"b\""},
        {"ldap admin dn = cn=a\n[data]\nldap admin dn = cn=b", "cn=a"},
        {"ldap admin dn = cn=a\n[data]\nldap admin dn = cn=b\n[GLOB AL S]\nldap admin dn = cn=c",
         "cn=c"},
        {"ldap admin dn = cn=a\ninclude = " + included, "cn=f"},
        {"ldap admin dn = cn=a\ninclude = \"" + included + "\"", "cn=f"},
        {"ldap admin dn = cn=a\ninclude = /missing", "cn=a"},
    };
    for (const auto &[lines, dn] : cases) {
        EXPECT_TRUE(load("[global]\n" + lines + "\n")) << lines;
        EXPECT_EQ(lp_ldap_admin_dn(), dn) << lines;
    }
}

TEST_F(Loadparm, WhatFailsALoad) {
    // load() writes its text to lan.conf in this directory, so the line names the very file being
    // read.
    const std::string includes_itself = "include = " + dir + "/lan.conf";
    // Each bad line follows a good one, so even the last failed load has set the name that is
    // checked after the loop.
    for (const std::string &line : std::vector<std::string>{
             "idmap uid = 100-50", "copy = x", "include = registry", "= x", includes_itself})
        EXPECT_FALSE(load("ldap admin dn = cn=a\n" + line + "\n")) << line;
    EXPECT_EQ(lp_ldap_admin_dn(), "cn=a"); // what was set before the failure stays
    // A link to itself exists but cannot be opened. That differs from a missing include, which is
    // passed over.
    std::filesystem::create_symlink("loop", dir + "/loop");
    EXPECT_FALSE(load("include = " + dir + "/loop\n")) << "nobody knows what it holds";
    // The main file must exist, unlike an included one.
    EXPECT_FALSE(lp_load(dir + "/missing", {.global_only = true, .initialize_globals = true}));

    // Unknown names and unusable values are no reason to fail. The deadtime line has to stay last,
    // since the check after the loop reads what the last load left.
    for (const char *line : {"idmap uid = 1000 - 2000", "no such option = 1", "create mask = 9",
                             "security = ads", "Base Options = 1", "deadtime = 99999999999999"})
        EXPECT_TRUE(load(std::string(line) + "\n")) << line;
    // Too large for 32 bits, the number ends at the upper limit instead of wrapping round.
    EXPECT_EQ(lp_deadtime(), INT32_MAX);
    uint32_t low = 0, high = 0;
    ASSERT_TRUE(load("idmap uid = 1000 - 2000\n"));
    EXPECT_TRUE(lp_idmap_uid(low, high));
    EXPECT_EQ(std::pair(low, high), std::pair(1000u, 2000u));
}

// Plain numbers follow the prefixes of C: 010 is 8 and 0x10 is 16. Masks are octal even without a
// leading zero, so 711 gives 0711.
TEST_F(Loadparm, Values) {
    ASSERT_TRUE(load("create mask = 0755\ndirectory mask = 711\ndeadtime = 010\nmax ttl = 0x10\n"
                     "netbios aliases = one \"two three\"\nsecurity = domain\n"
                     "lanman auth = perhaps\nuse mmap = OFF\nkeepalive =\n"
                     "passdb backend = first second\n"));
    EXPECT_EQ(lp_create_mask(-1), 0755);
    EXPECT_EQ(lp_dir_mask(-1), 0711);
    EXPECT_EQ(lp_deadtime(), 8);
    EXPECT_EQ(lp_max_ttl(), 16);
    EXPECT_EQ(lp_netbios_aliases(), (str_list{"one", "two three"}));
    EXPECT_EQ(lp_server_role(), ROLE_DOMAIN_MEMBER);
    EXPECT_FALSE(lp_use_mmap());
    // A number with nothing after the equals sign reads as -1, not as 0 or the default.
    EXPECT_EQ(lp_keepalive(), -1);
    // Of several backends only the first one counts.
    EXPECT_EQ(lp_passdb_backend(), "first");
    EXPECT_TRUE(lp_do_parameter(-1, "create mask", "9")); // not octal: stays
    EXPECT_EQ(lp_create_mask(-1), 0755);
    // Valid numbers end one below lp_numservices(), so this one names no service and the call
    // fails.
    EXPECT_FALSE(lp_do_parameter(lp_numservices(), "path", "/x"));
}

TEST_F(Loadparm, CharsetsInQuotes) {
    ASSERT_TRUE(load("dos charset = \"CP437\"\ndisplay charset = \"LOCALE\"\n"));
    EXPECT_EQ(charset_name(CHARSET_DOS), "CP437");
    // What LOCALE turns into is left open here; the check only rules out that the text was taken
    // with its quotes.
    EXPECT_NE(charset_name(CHARSET_DISPLAY), "\"LOCALE\"");
    // The charsets are not part of what the fixture restores, so an empty load brings back the
    // start values for the tests that follow.
    ASSERT_TRUE(load(""));
}

// The two weaker methods read as off although they are switched on after the NTLMv2 line: the rule
// outweighs the order in the file.
TEST_F(Loadparm, ClientAuthenticationFollowsNtlmv2) {
    ASSERT_TRUE(load("client NTLMv2 auth = yes\nclient lanman auth = yes\n"
                     "client plaintext auth = yes\n"));
    EXPECT_FALSE(lp_client_lanman_auth());
    EXPECT_FALSE(lp_client_plaintext_auth());
}

// Domain logons alone make a primary controller. Giving up the domain master or joining with
// security = domain makes it a backup, and share security keeps the server standalone.
TEST_F(Loadparm, ServerRole) {
    const std::pair<const char *, int> cases[] = {
        {"domain logons = yes\n", ROLE_DOMAIN_PDC},
        {"domain logons = yes\ndomain master = no\n", ROLE_DOMAIN_BDC},
        {"domain logons = yes\nsecurity = share\n", ROLE_STANDALONE},
        {"domain logons = yes\nsecurity = domain\n", ROLE_DOMAIN_BDC},
    };
    for (auto [lines, role] : cases) {
        ASSERT_TRUE(load(lines));
        EXPECT_EQ(lp_server_role(), role) << lines;
        // Left unset, the domain master setting follows the role: it holds for the primary
        // controller only.
        EXPECT_EQ(lp_domain_master(), role == ROLE_DOMAIN_PDC) << lines;
    }
}

TEST_F(Loadparm, DirectoriesFollowTheLockDirectory) {
    // The directories follow each other only where the built-in paths are the same, so other
    // builds have nothing to check here.
    if (get_dyn_STATEDIR() != get_dyn_LOCKDIR())
        GTEST_SKIP() << "this build keeps them apart";
    ASSERT_TRUE(load("lock directory = /a\n"));
    EXPECT_EQ(lp_statedir(), "/a");
    // A state directory of its own ends the following for that one alone; the cache directory
    // still goes with the lock directory.
    ASSERT_TRUE(load("lock directory = /a\nstate directory = /b\n"));
    EXPECT_EQ(lp_statedir(), "/b");
    EXPECT_EQ(lp_cachedir(), "/a");
}

TEST_F(Loadparm, Dump) {
    const std::string name = file("lan.conf", "[global]\nworkgroup = foo\n[data]\npath = /x\n"
                                              "writable = yes\n");
    // save_defaults keeps the values the dump compares with; only what differs from them is
    // written.
    ASSERT_TRUE(lp_load(name, {.save_defaults = true, .initialize_globals = true}));
    // The dump shows the stored form, not the text of the file: the workgroup is in capitals, and
    // writable = yes appears as read only = No.
    EXPECT_EQ(dumped(), "[global]\n\tworkgroup = FOO\n\n[data]\n\tpath = /x\n\tread only = No\n");

    std::ostringstream one;
    // Service and parameter are found whatever the case or blanks. Only the bare value is written,
    // and the refused third call adds nothing to the text.
    EXPECT_TRUE(dump_a_parameter(lp_servicenumber("DATA"), "readonly", one, false));
    EXPECT_TRUE(dump_a_parameter(-1, "max protocol", one, true));
    EXPECT_FALSE(dump_a_parameter(-1, "config backend", one, true));
    EXPECT_EQ(one.str(), "No\nNT1\n");

    const std::string changed = dumped(); // reads back as the same
    ASSERT_TRUE(
        lp_load(file("again.conf", changed), {.save_defaults = true, .initialize_globals = true}));
    EXPECT_EQ(dumped(), changed);
    // 0744 is the built-in mask, which the shorter dump leaves out.
    EXPECT_NE(dumped(true).find("\n\tcreate mask = 0744\n"), changed.npos);
}

// The own values of b equal the defaults but differ from those of a. The copy must not replace
// them, and the dump must not lose them, or b would come back writable and open to guests. Only
// the path is taken from a.
TEST_F(Loadparm, DumpOfACopiedServiceReadsBack) {
    const std::string name = file("lan.conf", "[a]\npath = /a\nread only = no\nguest ok = yes\n"
                                              "[b]\nread only = yes\nguest ok = no\ncopy = a\n");
    ASSERT_TRUE(lp_load(name, {.save_defaults = true, .initialize_globals = true}));
    ASSERT_TRUE(
        lp_load(file("again.conf", dumped()), {.save_defaults = true, .initialize_globals = true}));
    EXPECT_TRUE(lp_readonly(lp_servicenumber("b")));
    EXPECT_FALSE(lp_guest_ok(lp_servicenumber("b")));
    EXPECT_EQ(lp_pathname(lp_servicenumber("b")), "/a");
}

TEST_F(Loadparm, DumpedServicesKeepTheirDirectoryAndPrintingCommands) {
    const lp_load_options options{.save_defaults = true, .initialize_globals = true};
    // Joins three settings of the defaults and of both sections into one text, so that a single
    // comparison covers them.
    const auto values = [] {
        std::string all;
        for (const int service : {-1, lp_servicenumber("a"), lp_servicenumber("b")})
            all += lp_pathname(service) + "\n" + lp_lpqcommand(service) + "\n" +
                   lp_lppausecommand(service) + "\n";
        return all;
    };
    // The path of a differs from the default only in the case of one letter, so a comparison that
    // ignores case would drop it from the dump. The empty lppause command has to stay empty, and
    // the change of printing in b must not cost it its own lpq command with the quotes inside.
    ASSERT_TRUE(lp_load(file("lan.conf", "path = /srv/data\nprinting = cups\nlppause command =\n"
                                         "[a]\npath = /srv/Data\n"
                                         "[b]\nprinting = sysv\nlpq command = lpq -P'%p'\n"),
                        options));
    const std::string before = values(), changed = dumped();
    // Without this, services left from the first load could hide something missing from the dump.
    lp_kill_all_services();
    ASSERT_TRUE(lp_load(file("again.conf", changed), options));
    EXPECT_EQ(values(), before);
}

TEST_F(Loadparm, WordsOfADumpedListStayTheSame) {
    const lp_load_options options{.save_defaults = true, .initialize_globals = true};
    // Separators, a blank and an empty word come through only if the dump puts quotes around them;
    // otherwise a,b would return as two words.
    const str_list users = {"a,b", "c;d", "", "e f", "g"};
    ASSERT_TRUE(
        lp_load(file("lan.conf", "admin users = \"a,b\" \"c;d\" \"\" \"e f\" g\n"), options));
    EXPECT_EQ(lp_admin_users(-1), users);
    ASSERT_TRUE(lp_load(file("again.conf", dumped()), options));
    EXPECT_EQ(lp_admin_users(-1), users);
}

// A section starts from the defaults set above it, hence a is writable. Names ignore case, so [A]
// continues [a] and two services remain. The copy in b fills in what b has not set itself, and a
// global option inside a section is ignored.
TEST_F(Loadparm, Services) {
    ASSERT_TRUE(load("read only = no\nx:y = global\n"
                     "[a]\npath = /a\ncomment = A\nvfs objects = one two\na:b = mine\n"
                     "[b]\npath = /b\ncomment = B\ncopy = a\nworkgroup = ignored\n"
                     "[A]\nguest ok = yes\n",
                     false));
    const int a = lp_servicenumber("a"), b = lp_servicenumber("B");
    ASSERT_EQ(lp_numservices(), 2);
    EXPECT_FALSE(lp_readonly(a));
    EXPECT_EQ(lp_comment(b), "B");
    EXPECT_EQ(lp_pathname(b), "/b");
    EXPECT_EQ(lp_vfs_objects(b), (str_list{"one", "two"}));
    EXPECT_TRUE(lp_guest_ok(a)); // the second section goes on with the first
    // The copy was made before [A] opened the section again, so b keeps the option that a loses
    // there.
    EXPECT_EQ(lp_parm_const_string(b, "a", "b"), "mine");
    EXPECT_EQ(lp_parm_const_string(a, "a", "b"), ""); // but its options start anew
    // What a section lacks is looked up among the global options, again without regard to case.
    EXPECT_EQ(lp_parm_const_string(a, "X", "Y"), "global");
    EXPECT_EQ(lp_workgroup(), "WORKGROUP");

    // A removed service leaves its number free. Until a new service takes that number, reading
    // through it yields the defaults.
    lp_remove_service(a);
    EXPECT_EQ(lp_servicenumber("a"), -1);
    EXPECT_EQ(lp_pathname(a), lp_pathname(-1));
    EXPECT_EQ(lp_add_service("new", -1), a);

    // A section can only be copied once it has been read, so neither a later one nor the section
    // itself will do. The store can be included from the global section, not from a service.
    EXPECT_FALSE(load("[c]\ncopy = later\n[later]\npath = /x\n", false));
    EXPECT_FALSE(load("[d]\ncopy = d\n", false));
    EXPECT_FALSE(load("[e]\npath = /e\ninclude = registry\n", false));
}

// The names differ in one byte that is not valid UTF-8. If such bytes were dropped or replaced by
// a common character, both sections would become one and the first path would read /2.
TEST_F(Loadparm, SectionsNamedInAnotherCharsetStayApart) {
    ASSERT_TRUE(load("[B\xFCro]\npath = /1\n[B\xF6ro]\npath = /2\n", false));
    EXPECT_EQ(lp_pathname(lp_servicenumber("B\xFCro")), "/1");
    EXPECT_EQ(lp_pathname(lp_servicenumber("B\xF6ro")), "/2");
}

// After the removal the old slots exist but are empty. Looking up a name and adding a service,
// here as a copy of the defaults, have to cope with that.
TEST_F(Loadparm, ASectionMayFollowARemovedOne) {
    ASSERT_TRUE(load("[a]\npath = /a\n", false));
    lp_kill_all_services();
    EXPECT_TRUE(lp_copy_service(-1, "b"));
    EXPECT_TRUE(share_defined("b"));
}

// Opening the section again in the same file does not undo -valid = no. Once the services are
// removed, a new load brings it back.
TEST_F(Loadparm, ASectionThatWasSwitchedOffComesBack) {
    ASSERT_TRUE(load("[a]\npath = /a\n-valid = no\n[a]\ncomment = still off\n", false));
    EXPECT_FALSE(share_defined("a"));
    lp_kill_all_services();
    ASSERT_TRUE(load("[a]\npath = /a\n", false));
    EXPECT_TRUE(share_defined("a"));
}

TEST_F(Loadparm, AutomaticServices) {
    const account_functions before = sys_accounts;
    // Replaces the account lookup, so the test does not depend on the users of the machine. The
    // entry is static because the caller gets a pointer to it.
    sys_accounts.getpwnam = [](const char *name) -> passwd * {
        static char user[] = "joe", home[] = "/home/joe", nothing[] = "";
        static passwd joe{user, nothing, 1, 1, nothing, home, nothing};
        return strcmp(name, user) == 0 ? &joe : nullptr;
    };
    // Answers remembered from real lookups would bypass the function above; the flush after the
    // load likewise drops the invented user.
    flush_pwnam_cache();
    // A preloaded name with an account gets a service modelled on [homes], and an unknown name
    // gets none. The other options shape the automatic services: the server string appears in the
    // comment of IPC$, and restrict anonymous = 2 closes it to guests.
    const std::string name = file("lan.conf", "preload = joe, nobody-known\nserver string = test\n"
                                              "restrict anonymous = 2\nenable asu support = yes\n"
                                              "[homes]\nread only = no\n"
                                              "[printers]\ncomment = All\n");
    ASSERT_TRUE(lp_load(name, {.add_ipc = true, .initialize_globals = true}));
    sys_accounts = before;
    flush_pwnam_cache();

    const int joe = lp_servicenumber("joe"), ipc = lp_servicenumber("IPC$"),
              printers = lp_servicenumber("printers");
    EXPECT_EQ(lp_pathname(joe), "/home/joe");
    EXPECT_EQ(lp_comment(joe), "Home directory of joe");
    EXPECT_FALSE(lp_readonly(joe));
    EXPECT_EQ(lp_servicenumber("nobody-known"), -1);
    EXPECT_EQ(lp_comment(ipc), "IPC Service (test)");
    EXPECT_FALSE(lp_guest_ok(ipc));
    EXPECT_TRUE(share_defined("ADMIN$"));
    EXPECT_TRUE(lp_print_ok(printers)) << "whatever the file says";
    EXPECT_FALSE(lp_snum_ok(printers)) << "it has no path";

    lp_add_one_printer("laser", "Second floor");
    // The iteration passes over services that do not print, so joe and IPC$ are missing from the
    // expected list.
    share_iterator all = share_list_all();
    std::vector<std::string> found;
    while (const auto printer = next_printer(all))
        found.push_back(lp_servicename(printer->service) + ": " + lp_comment(printer->service));
    EXPECT_EQ(found, (std::vector<std::string>{"printers: All", "laser: Second floor"}));

    lp_kill_all_services(); // those from the file; homes and printers made by themselves stay
    EXPECT_EQ(lp_servicenumber("printers"), -1);
    EXPECT_EQ(lp_servicenumber("joe"), joe);
}

// The included file ends inside [b], and that section stays open for the line after the include.
// So "from b" belongs to b, although it is written under [a].
TEST_F(Loadparm, AnIncludedFileMayChangeTheSection) {
    const std::string included = file("F", "comment = from a\n[b]\npath = /b\n");
    ASSERT_TRUE(load("[a]\npath = /a\ninclude = " + included + "\ncomment = from b\n", false));
    EXPECT_EQ(lp_comment(lp_servicenumber("a")), "from a");
    EXPECT_EQ(lp_comment(lp_servicenumber("b")), "from b");
}

// %U stands for the user name. Its slash becomes an underscore, so the include reads a_b in the
// test directory instead of b in a directory a.
TEST_F(Loadparm, NamesFromOutsideAddNoPartToAPath) {
    file("a_b", "os level = 3\n");
    set_current_user_info("a/b", "", "");
    EXPECT_TRUE(load("include = " + dir + "/%U\n"));
    EXPECT_EQ(lp_os_level(), 3);
    // The user information is not among the settings the fixture restores.
    set_current_user_info("", "", "");
}

TEST_F(Loadparm, LogLevelOfTheToolStays) {
    AllowDebugChange = false; // as the command line leaves it
    const int before = debug_level[0];
    EXPECT_TRUE(load("log level = 10\n"));
    EXPECT_EQ(debug_level[0], before);
    AllowDebugChange = true;
}

// A name set by the program outweighs the file, even when the load comes later.
TEST_F(Loadparm, LogFileOfTheCallerStays) {
    lp_set_logfile("/log.of.the.caller");
    EXPECT_TRUE(load("log file = /another\n"));
    EXPECT_EQ(lp_logfile(), "/log.of.the.caller");
    // This choice is kept apart from the defaults, so the destructor would leave it in place for
    // later tests.
    lp().log_file.reset();
}

TEST_F(Loadparm, LogsNoSecrets) {
    ASSERT_TRUE(load("")); // nothing is logged before
    setup_logging("test", true);
    // Level 10 makes the load log the options it reads. The old level is kept to be put back
    // before the checks.
    const int before = std::exchange(debug_level[0], 10);
    testing::internal::CaptureStdout();
    EXPECT_TRUE(load("x:Bind Password = hunter2\nx:other = seen\n"));
    // Text still in the buffer would miss the capture.
    dbgflush();
    const std::string log = testing::internal::GetCapturedStdout();
    debug_level[0] = before;
    // Proves that options are logged at all; without it the absence of the password would say
    // nothing.
    EXPECT_NE(log.find("x:other = seen"), log.npos);
    EXPECT_EQ(log.find("hunter2"), log.npos);
}

// A parametric option has no type in a table: the accessor decides how the text is read. The
// default passed in counts for a missing option and for an empty number.
TEST_F(Loadparm, ParametricOptions) {
    ASSERT_TRUE(load("t:int = 0x10\nt:bool = yes\nt:list = a, b\nt:enum = USER\nt:empty =\n"));
    EXPECT_EQ(lp_parm_int(-1, "t", "int", 5), 16);
    EXPECT_EQ(lp_parm_int(-1, "t", "empty", 5), 5);
    EXPECT_TRUE(lp_parm_bool(-1, "T", "Bool", false));
    EXPECT_EQ(lp_parm_string_list(-1, "t", "list"), (str_list{"a", "b"}));
    EXPECT_EQ(lp_parm_enum(-1, "t", "enum", enum_security, 7), SEC_USER);
    EXPECT_EQ(lp_parm_enum(-1, "t", "none", enum_security, 7), 7);
    EXPECT_EQ(lp_parm_const_string(-1, "t", "none", "fallback"), "fallback");
}

TEST_F(Loadparm, NoticesChangedFiles) {
    const std::string included = file("F", "");
    ASSERT_TRUE(load("include = " + included + "\n"));
    EXPECT_FALSE(lp_file_list_changed());
    // The time is set by hand because writing the file again at once could leave it with the same
    // timestamp.
    std::filesystem::last_write_time(included,
                                     std::filesystem::file_time_type() + std::chrono::hours(1));
    EXPECT_TRUE(lp_file_list_changed());
    // Reporting a change also takes note of the new time, so one change is announced once.
    EXPECT_FALSE(lp_file_list_changed());
}

// Nothing is loaded here: the first access has to set up the defaults without losing what was set
// by hand.
TEST_F(Loadparm, SetByHandBeforeAnyLoad) {
    EXPECT_TRUE(lp_do_parameter(-1, "private dir", dir));
    EXPECT_EQ(lp_private_dir(), dir);
    set_global_myname("server");
    EXPECT_EQ(global_myname(), "SERVER");
    EXPECT_EQ(lp_os_level(), 20); // reading a setting does not start the names over
    EXPECT_EQ(global_myname(), "SERVER");
}

// A stored configuration in memory.
namespace {
// The contents are static because the opener makes a new object per call, while the test changes
// them from outside. The number stands for the state of the store and has to be raised by hand
// with a change.
class memory_store : public lanconf_ops {
  public:
    static inline std::vector<lanconf_service> sections;
    static inline uint64_t number = 1;
    static inline std::function<void()> after_next_read; // what another process does then

    WERROR init(const std::optional<std::string> &) override { return WERR_OK; }
    WERROR open_conf() override { return WERR_OK; }
    int close_conf() override { return 0; }
    void get_csn(uint64_t &csn, const lanconf_name &, const char *) override { csn = number; }
    WERROR get_share_names(std::vector<lanconf_name> &names) override {
        for (const auto &section : sections)
            names.push_back(section.name);
        return WERR_OK;
    }
    bool share_exists(const lanconf_name &service) override {
        std::vector<lanconf_name> names;
        return W_ERROR_IS_OK(get_share_names(names)) && lanconf_find_in_array(service, names);
    }
    // The section is copied out before the hook runs, so the caller gets the old contents while
    // the number has already moved on.
    WERROR get_share(const lanconf_name &service, std::optional<lanconf_service> &out) override {
        out.reset();
        for (const auto &section : sections)
            if (section.name == service)
                out = section;
        // The hook is taken out before it is called. It therefore runs once, yet may put itself
        // back for the next read.
        if (const auto change = std::exchange(after_next_read, nullptr))
            change();
        return out ? WERR_OK : WERR_NO_SUCH_SERVICE;
    }
    WERROR get_parameter(const lanconf_name &, const std::string &, std::string &) override {
        return WERR_INVALID_PARAM;
    }
    WERROR get_includes(const lanconf_name &, std::vector<std::string> &) override {
        return WERR_OK;
    }
};
} // namespace

TEST_F(Loadparm, StoredConfiguration) {
    lp_set_lanconf_opener([](HMEM_CTX *mem, lanconf_ctx *&conf, const std::string &) {
        return lanconf_init_internal(mem, conf, {}, std::make_unique<memory_store>());
    });
    // Names and values belong together by position. The entry without a name holds what stands
    // outside any section.
    memory_store::sections = {{"global", {"workgroup", "wins support"}, {"stored", "yes"}},
                              {std::nullopt, {"comment"}, {"outside of any section"}},
                              {"data", {"path"}, {"/data"}}};

    // The include comes after the workgroup line, so the stored value wins, while the os level,
    // which the store does not have, stays at 7.
    ASSERT_TRUE(load("workgroup = file\nos level = 7\ninclude = registry\n"));
    EXPECT_EQ(lp_workgroup(), "STORED");
    EXPECT_EQ(lp_os_level(), 7);
    EXPECT_TRUE(lp_registry_shares());
    EXPECT_FALSE(lp_file_list_changed());
    memory_store::number++;
    EXPECT_TRUE(lp_file_list_changed());
    EXPECT_TRUE(lp_load_initial_only(file("lan.conf", "include = registry\n")));
    EXPECT_EQ(lp_workgroup(), "WORKGROUP"); // that load does not ask the store

    // Of a file that names the store as the whole configuration nothing else counts.
    ASSERT_TRUE(lp_load_with_registry_shares(
        file("lan.conf", "os level = 7\n[file]\npath = /x\n[global]\nconfig backend = registry\n"),
        {.initialize_globals = true}));
    EXPECT_EQ(lp_workgroup(), "STORED");
    EXPECT_EQ(lp_os_level(), 20);
    EXPECT_EQ(lp_servicenumber("file"), -1);
    EXPECT_EQ(lp_pathname(lp_servicenumber("data")), "/data");

    // What another process changes during the load is not lost.
    memory_store::after_next_read = [] {
        // Section 0 is "global" and its value 0 the workgroup. The load sees that the number moved
        // while it was reading and reads once more, which gives NEWER and leaves no change to
        // report.
        memory_store::sections[0].param_values[0] = "newer";
        memory_store::number++;
    };
    ASSERT_TRUE(load("include = registry\n"));
    EXPECT_EQ(lp_workgroup(), "NEWER");
    EXPECT_FALSE(lp_file_list_changed());

    // Whoever changes something all the time does not hold up the load.
    static const std::function<void()> again = [] {
        memory_store::number++;
        memory_store::after_next_read = again;
    };
    again();
    EXPECT_TRUE(load("include = registry\n"));
    EXPECT_TRUE(lp_file_list_changed());
    memory_store::after_next_read = nullptr;
    // A load in peace, so that the next check starts from a number that is up to date.
    ASSERT_TRUE(load("include = registry\n"));

    // Nor is lost what changes between the parts of a load: the global section is the old one.
    memory_store::number++;
    // Reads the services only. The change must still be reported, because the global section was
    // not read again.
    EXPECT_TRUE(process_registry_shares());
    EXPECT_TRUE(lp_file_list_changed());
    memory_store::sections.erase(memory_store::sections.begin());
    ASSERT_TRUE(load("include = registry\n"));
    EXPECT_FALSE(lp_file_list_changed()) << "a missing section was read, too";

    lanconf_ctx &store = *lp_lanconf_ctx();
    // The existing section is called "data"; the case makes no difference.
    EXPECT_EQ(lanconf_create_share(store, "DATA"), WERR_FILE_EXISTS);
    EXPECT_EQ(lanconf_delete_share(store, "none"), WERR_NO_SUCH_SERVICE);
}

// The forward search finds the first match and the reverse one the last: "a" stands at 0 and, as
// "A", at 3. The place for no name is found only by the forward search.
TEST(Lanconf, Search) {
    const std::vector<lanconf_name> names = {"a", std::nullopt, "b", "A"};
    uint32_t place = 9;
    EXPECT_TRUE(lanconf_find_in_array("A", names, &place));
    EXPECT_EQ(place, 0u);
    EXPECT_TRUE(lanconf_reverse_find_in_array("a", names, &place));
    EXPECT_EQ(place, 3u);
    EXPECT_TRUE(lanconf_find_in_array(std::nullopt, names));
    EXPECT_FALSE(lanconf_reverse_find_in_array(std::nullopt, names));
    EXPECT_FALSE(lanconf_find_in_array("c", names, &place));
}
