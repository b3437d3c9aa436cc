// The stored configuration, in the registry and in a text file.
#include "config/dynconfig.h"
#include "config/loadparm_load.h"
#include "registry/lanconf_init.h"
#include "registry/testing.h"

#include <csignal>
#include <fstream>
#include <sys/resource.h>
#include <utime.h>

using strings = std::vector<std::string>;

namespace {

class Lanconf : public RegistryTest {
  protected:
    lanconf_ctx &store(const std::string &source) {
        lanconf_ctx *conf = nullptr;
        EXPECT_EQ(lanconf_init(frame, conf, source), WERR_OK) << source;
        return *conf;
    }
    std::string file(const std::string &text, time_t modified) {
        const std::string name = dir + "/lan.conf";
        std::ofstream(name) << text;
        // The time is set by hand, as two writes within one second could otherwise carry the same
        // one and the change go unseen.
        const utimbuf times{modified, modified};
        utime(name.c_str(), &times);
        return name;
    }
};

} // namespace

TEST_F(Lanconf, ParametersInTheRegistry) {
    lanconf_ctx &conf = store("registry");
    // A section has to be created first; setting a parameter does not make it.
    EXPECT_EQ(lanconf_set_parameter(conf, "data", "path", "/x"), WERR_NO_SUCH_SERVICE);
    ASSERT_EQ(lanconf_create_share(conf, "data"), WERR_OK);
    EXPECT_EQ(lanconf_create_share(conf, "DATA"), WERR_FILE_EXISTS);
    ASSERT_EQ(lanconf_create_share(conf, "global"), WERR_OK);

    // canonical names the parameter to read back and is null where the setting is refused. The
    // first row shows a synonym with the opposite sense, stored as read only = no. workgroup is
    // global, so data and the nameless section refuse it; the last three rows are barred from the
    // registry whatever the section.
    const struct {
        lanconf_name section;
        const char *name, *value;
        WERROR status;
        const char *canonical, *stored;
    } cases[] = {
        {"data", "Writable", "yes", WERR_OK, "read only", "no"},
        {"data", "writable", "perhaps", WERR_INVALID_PARAM, nullptr, nullptr},
        {"data", "no such option", "1", WERR_INVALID_PARAM, nullptr, nullptr},
        {"data", "workgroup", "w", WERR_INVALID_PARAM, nullptr, nullptr},
        {"global", "workgroup", "w", WERR_OK, "workgroup", "w"},
        {{}, "workgroup", "w", WERR_INVALID_PARAM, nullptr, nullptr},
        {{}, "comment", "c", WERR_OK, "COMMENT", "c"},
        {"global", "lock dir", "/x", WERR_INVALID_PARAM, nullptr, nullptr},
        {"global", "config backend", "file", WERR_INVALID_PARAM, nullptr, nullptr},
        {"global", "include", "/x", WERR_INVALID_PARAM, nullptr, nullptr},
    };
    for (const auto &[section, name, value, status, canonical, stored] : cases) {
        EXPECT_EQ(lanconf_set_parameter(conf, section, name, value), status) << name;
        std::string found;
        if (canonical) {
            EXPECT_EQ(lanconf_get_parameter(conf, section, canonical, found), WERR_OK) << name;
            EXPECT_EQ(found, stored);
        }
    }
    std::string value;
    // Reading and deleting take the canonical name, in any case, but not the synonym that setting
    // accepts.
    EXPECT_EQ(lanconf_get_parameter(conf, "data", "writable", value), WERR_INVALID_PARAM);
    EXPECT_EQ(lanconf_delete_parameter(conf, "data", "writable"), WERR_INVALID_PARAM);
    EXPECT_EQ(lanconf_delete_parameter(conf, "data", "Read Only"), WERR_OK);
    EXPECT_EQ(lanconf_delete_parameter(conf, "data", "Read Only"), WERR_INVALID_PARAM);
}

TEST_F(Lanconf, SectionsInTheRegistry) {
    lanconf_ctx &conf = store("REG:HKLM\\SOFTWARE\\Vexil\\other");
    std::vector<lanconf_name> names;
    EXPECT_EQ(lanconf_get_share_names(conf, names), WERR_OK);
    EXPECT_TRUE(names.empty());
    for (const char *name : {"b", "Global", "a"})
        ASSERT_EQ(lanconf_create_share(conf, name), WERR_OK);
    ASSERT_EQ(lanconf_set_parameter(conf, std::nullopt, "comment", "c"), WERR_OK);
    // Stored before the path, the includes still come out behind it in get_share.
    ASSERT_EQ(lanconf_set_includes(conf, "a", {"/one", "/two"}), WERR_OK);
    ASSERT_EQ(lanconf_set_parameter(conf, "a", "path", "/x"), WERR_OK);
    ASSERT_EQ(lanconf_get_share_names(conf, names), WERR_OK);
    // global comes before the others though it was created between them; b and a keep the order of
    // the registry.
    EXPECT_EQ(names, (std::vector<lanconf_name>{std::nullopt, "global", "b", "a"}));

    std::optional<lanconf_service> a;
    ASSERT_EQ(lanconf_get_share(conf, "a", a), WERR_OK);
    EXPECT_EQ(a->param_names, (strings{"path", "include", "include"}));
    EXPECT_EQ(a->param_values, (strings{"/x", "/one", "/two"}));
    EXPECT_EQ(lanconf_set_includes(conf, "a", {}), WERR_OK);
    strings includes{"?"};
    EXPECT_EQ(lanconf_get_includes(conf, "a", includes), WERR_OK);
    EXPECT_TRUE(includes.empty());

    // Values that something else has stored.
    registry_key *key = open("HKLM\\SOFTWARE\\Vexil\\other\\b");
    // One value with several fields filled; the type alone decides which of them is stored. So -7
    // is the number, a and b the list, and four bytes the binary data.
    registry_value value{REG_DWORD, uint32_t(-7), {}, {"a", "b"}, DATA_BLOB(4)};
    ASSERT_EQ(reg_setvalue(*key, "path", value), WERR_OK);
    value.type = REG_MULTI_SZ;
    ASSERT_EQ(reg_setvalue(*key, "comment", value), WERR_OK);
    value.type = REG_BINARY;
    ASSERT_EQ(reg_setvalue(*key, "x:y", value), WERR_OK);
    ASSERT_EQ(reg_setvalue(*key, "includes", value), WERR_OK);
    ASSERT_EQ(reg_setvalue(*key, "unknown", value), WERR_OK);
    ASSERT_EQ(lanconf_get_share(conf, "b", a), WERR_OK);
    // Three of five values are left: includes as binary data counts as an empty list, and unknown
    // is no parameter.
    EXPECT_EQ(a->param_values, (strings{"-7", "\"a\" \"b\" ", "binary (4 bytes)"}));

    uint64_t csn = 0;
    // The first call takes over the current number and reports a change from 0; the second finds
    // it equal. Deleting through the same store counts as a change as well.
    EXPECT_TRUE(lanconf_changed(conf, &csn, std::nullopt, nullptr));
    EXPECT_FALSE(lanconf_changed(conf, &csn, std::nullopt, nullptr));
    EXPECT_EQ(lanconf_delete_share(conf, "b"), WERR_OK);
    EXPECT_TRUE(lanconf_changed(conf, &csn, std::nullopt, nullptr));
    EXPECT_EQ(lanconf_delete_share(conf, "b"), WERR_NO_SUCH_SERVICE);
    // Only the values of the base key go; the sections stay, as the names below show.
    EXPECT_EQ(lanconf_delete_share(conf, std::nullopt), WERR_OK);
    ASSERT_EQ(lanconf_get_share_names(conf, names), WERR_OK);
    EXPECT_EQ(names, (std::vector<lanconf_name>{"global", "a"}));
    EXPECT_EQ(lanconf_drop(conf), WERR_OK);
    ASSERT_EQ(lanconf_get_share_names(conf, names), WERR_OK);
    EXPECT_TRUE(names.empty());
    EXPECT_EQ(lanconf_create_share(conf, "new"), WERR_OK);
}

TEST_F(Lanconf, TextFile) {
    // A parameter before the first heading belongs to the nameless section. Foo and foo are one
    // section under its first spelling, so /1, /x and /2 all end up in it.
    const std::string name = file("comment = before\n[Foo]\npath = /1\ninclude = /x\n"
                                  "[empty]\n[GLOBAL]\nworkgroup = w\n[foo]\npath = /2\n",
                                  1000);
    lanconf_ctx &conf = store(name);
    std::vector<lanconf_name> names;
    ASSERT_EQ(lanconf_get_share_names(conf, names), WERR_OK);
    EXPECT_EQ(names, (std::vector<lanconf_name>{std::nullopt, "global", "Foo", "empty"}));
    std::optional<lanconf_service> share;
    ASSERT_EQ(lanconf_get_share(conf, "FOO", share), WERR_OK);
    EXPECT_EQ(share->param_values, (strings{"/1", "/x", "/2"}));
    EXPECT_EQ(lanconf_get_share(conf, "empty", share), WERR_OK);
    // A section without parameters is listed and found, but yields no record.
    EXPECT_FALSE(share);
    std::string value;
    // Of two settings the later one counts.
    ASSERT_EQ(lanconf_get_parameter(conf, "foo", "PATH", value), WERR_OK);
    EXPECT_EQ(value, "/2");
    strings includes;
    ASSERT_EQ(lanconf_get_includes(conf, "foo", includes), WERR_OK);
    EXPECT_EQ(includes, strings{"/x"});
    EXPECT_FALSE(lanconf_is_writeable(conf));
    EXPECT_EQ(lanconf_set_parameter(conf, "foo", "path", "/3"), WERR_NOT_SUPPORTED);

    // Another time of modification makes the store read the file anew on the next call.
    file("[bar]\npath = /b\n", 2000);
    EXPECT_FALSE(lanconf_share_exists(conf, "foo"));
    file("[broken\n", 3000);
    EXPECT_EQ(lanconf_get_share_names(conf, names), WERR_CAN_NOT_COMPLETE);
    // The time goes back from 3000 to 2000: what counts is that it differs, not that it is later.
    file("[bar]\npath = /b\n", 2000);
    EXPECT_TRUE(lanconf_share_exists(conf, "bar"));
    std::filesystem::remove(name);
    EXPECT_EQ(lanconf_get_share_names(conf, names), WERR_BADFILE);

    lanconf_ctx *none = nullptr;
    EXPECT_EQ(lanconf_init(frame, none, "file:"), WERR_BADFILE);
    EXPECT_EQ(lanconf_init(frame, none, ""), WERR_INVALID_PARAM);
}

TEST_F(Lanconf, ASectionIsReadAtOneMoment) {
    // After each look another process sets the first value anew, which then stands last.
    static registry_ops busy = lanconf_reg_ops;
    busy.op_fetch_values = [](const std::string &key, regval_ctr &values) {
        const int count = regdb_fetch_values(key, values);
        // The caller gets the values from before the change, while the registry now holds them in
        // another order. Reading value by value through their positions would skip one and meet
        // another twice.
        regval_ctr changed = values;
        regval_ctr_copyvalue(changed, changed.values.at(0));
        EXPECT_TRUE(regdb_store_values(key, changed));
        return count;
    };
    lanconf_ctx &conf = store("registry:HKLM\\SOFTWARE\\Vexil\\busy");
    ASSERT_EQ(lanconf_create_share(conf, "a"), WERR_OK);
    for (const char *name : {"path", "comment", "volume"})
        ASSERT_EQ(lanconf_set_parameter(conf, "a", name, "x"), WERR_OK);
    // Hooked after the setup, so the three parameters above are stored undisturbed in their order.
    ASSERT_EQ(reghook_cache_add("HKLM\\SOFTWARE\\Vexil\\busy\\a", &busy), WERR_OK);
    std::optional<lanconf_service> a;
    ASSERT_EQ(lanconf_get_share(conf, "a", a), WERR_OK);
    EXPECT_EQ(a->param_names, (strings{"path", "comment", "volume"}));
}

// The loader keeps its store for life, so each of these has a process of its own.

TEST_F(Lanconf, TheLoaderReadsTheRegistry) {
    {
        lanconf_ctx &conf = store("registry:");
        ASSERT_EQ(lanconf_set_global_parameter(conf, "workgroup", "stored"), WERR_OK);
        ASSERT_EQ(lanconf_create_share(conf, "data"), WERR_OK);
        ASSERT_EQ(lanconf_set_parameter(conf, "data", "path", "/data"), WERR_OK);
        ASSERT_EQ(lanconf_create_share(conf, "empty"), WERR_OK);
        lanconf_shutdown(&conf);
    }
    const std::string name =
        file("[global]\nlock directory = " + dir + "\nworkgroup = w\ninclude = registry\n", 1000);
    in_child([&] {
        lp_set_lanconf_opener(lanconf_init);
        ASSERT_TRUE(lp_load_with_registry_shares(name, {.initialize_globals = true}));
        // The file sets w first, then its include brings in the registry, whose value wins.
        // lp_workgroup gives it in capitals.
        EXPECT_EQ(lp_workgroup(), "STORED");
        EXPECT_EQ(lp_pathname(lp_servicenumber("data")), "/data");
        EXPECT_GE(lp_servicenumber("empty"), 0);
        EXPECT_FALSE(lp_file_list_changed());
        // A change made through another store is seen too, since the sequence number belongs to
        // the whole registry.
        ASSERT_EQ(lanconf_set_parameter(store("registry:"), "data", "comment", "c"), WERR_OK);
        EXPECT_TRUE(lp_file_list_changed());

        // What cannot be read is not missing: a section, then the list of all sections.
        for (const char *damaged :
             {"HKLM/SOFTWARE/VEXIL/LANCONF/GLOBAL", "HKLM/SOFTWARE/VEXIL/LANCONF"}) {
            ASSERT_EQ(
                dbwrap_store_bystring(regdb_db(), damaged, DATA_BLOB{1, 0, 0, 0}, KVS_REPLACE),
                NT_STATUS_OK);
            // The sorted list of subkeys goes as well, so that it cannot answer in place of the
            // damaged record.
            ASSERT_EQ(dbwrap_delete_bystring(regdb_db(),
                                             "VEXIL_SORTED_SUBKEYS/HKLM/SOFTWARE/VEXIL/LANCONF"),
                      NT_STATUS_OK);
            // Loading has to fail here; going on without the section would silently drop its
            // settings.
            EXPECT_FALSE(lp_load(name, {.global_only = true, .initialize_globals = true}))
                << damaged;
        }
    });
}

TEST_F(Lanconf, TheRegistryAloneHoldsTheConfiguration) {
    {
        lanconf_ctx &conf = store("registry:");
        ASSERT_EQ(lanconf_set_global_parameter(conf, "workgroup", "stored"), WERR_OK);
        lanconf_shutdown(&conf);
    }
    const std::string name =
        file("[global]\nserver string = lost\nconfig backend = registry\n", 1000);
    in_child([&] {
        set_dyn_LOCKDIR(dir); // what the file says about directories is void, too
        set_dyn_STATEDIR(dir);
        lp_set_lanconf_opener(lanconf_init);
        EXPECT_TRUE(lp_load(name, {.global_only = true, .initialize_globals = true}));
        EXPECT_EQ(lp_workgroup(), "STORED");
        EXPECT_NE(lp_serverstring(), "lost");
    });
}

TEST_F(Lanconf, AFullDiskHidesNoSection) {
    {
        lanconf_ctx &conf = store("registry:");
        ASSERT_EQ(lanconf_set_global_parameter(conf, "workgroup", "stored"), WERR_OK);
        ASSERT_EQ(lanconf_create_share(conf, "old"), WERR_OK);
        ASSERT_EQ(lanconf_delete_share(conf, "old"), WERR_OK);
        lanconf_shutdown(&conf);
    }
    const std::string name =
        file("[global]\nlock directory = " + dir + "\ninclude = registry\n", 1000);
    in_child([&] {
        // Ignoring the signal turns a write beyond the limit into an error; by default it would
        // end the process.
        signal(SIGXFSZ, SIG_IGN);
        // One byte as the limit for files makes writes fail as on a full disk. It is set in the
        // child, so the parent keeps its own.
        const rlimit nothing{1, 1};
        ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &nothing), 0);
        lp_set_lanconf_opener(lanconf_init);
        EXPECT_TRUE(lp_load(name, {.global_only = true, .initialize_globals = true}));
        EXPECT_EQ(lp_workgroup(), "STORED");
    });
}

TEST_F(Lanconf, OrdinaryUsersNeitherMakeNorPlantIt) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can become another user";
    {
        lanconf_ctx &conf = store("registry:");
        ASSERT_EQ(lanconf_set_global_parameter(conf, "workgroup", "planted"), WERR_OK);
        lanconf_shutdown(&conf);
    }
    const std::string registry = dir + "/registry.kvs";
    const std::string name =
        file("[global]\nlock directory = " + dir + "\ninclude = registry\n", 1000);
    // The directory and the registry file are open to everybody, and the file belongs to an
    // ordinary user.
    chmod(dir.c_str(), 01777);
    chmod(registry.c_str(), 0666);
    ASSERT_EQ(chown(registry.c_str(), 1, 1), 0);
    const auto load_fails = [&] {
        // A child is needed because setresuid gives up all three ids and there is no way back to
        // root.
        in_child([&] {
            const no_log quiet;
            regdb_close(); // of the fixture
            ASSERT_EQ(setresuid(65534, 65534, 65534), 0);
            lp_set_lanconf_opener(lanconf_init);
            EXPECT_FALSE(lp_load(name, {.global_only = true, .initialize_globals = true}));
        });
    };
    // First with the planted file, then with none: the second load must not create one, although
    // the directory would let it.
    load_fails();
    std::filesystem::remove(registry);
    load_fails();
    EXPECT_FALSE(std::filesystem::exists(registry));
}

TEST_F(Lanconf, OfTwoProcessesOneMakesASection) {
    regdb_close(); // each process opens the file itself
    constexpr int count = 30;
    auto make_sections = [&] {
        lanconf_ctx &conf = store("registry:");
        int made = 0;
        for (int i = 0; i < count; i++)
            made += W_ERROR_IS_OK(lanconf_create_share(conf, "s" + std::to_string(i)));
        return made;
    };
    const pid_t child = fork();
    // _exit skips the clean-up of the test program, which belongs to the parent. The result
    // travels as the exit status, where 30 fits into the 0 to 255 that waitpid passes on.
    if (child == 0)
        _exit(make_sections());
    const int made = make_sections();
    int status = -1;
    waitpid(child, &status, 0);
    // Every name is made by one of the two, whichever comes first, so the counts add up to 30.
    EXPECT_EQ(made + WEXITSTATUS(status), count);
    EXPECT_EQ(regdb_open(), WERR_OK);
}
