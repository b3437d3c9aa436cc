#include "dbwrap/dbwrap_util.h"
#include "registry/reg_records.h"
#include "registry/testing.h"

#include <sys/wait.h>

static const std::string LONG_NAME(300, 'n');

static DATA_BLOB bytes(std::string_view text) { return {text.begin(), text.end()}; }

static std::vector<std::string> subkeys_of(const std::string &key) {
    regsubkey_ctr subkeys;
    EXPECT_NE(regdb_fetch_keys(key, subkeys), -1) << key;
    return subkeys.subkeys;
}

static registry_value text_value(const std::string &text) {
    registry_value value;
    value.type = REG_SZ;
    value.sz = text;
    return value;
}

// ---- Containers and records

TEST(RegistryObjects, Subkeys) {
    regsubkey_ctr ctr;
    for (const char *name : {"Foo", "b", "c", "FOO"})
        regsubkey_ctr_addkey(ctr, name);
    EXPECT_EQ(ctr.subkeys, (std::vector<std::string>{"Foo", "b", "c"}));
    EXPECT_EQ(regsubkey_ctr_delkey(ctr, "foo"), WERR_OK);
    EXPECT_EQ(regsubkey_ctr_delkey(ctr, "foo"), WERR_NOT_FOUND);
    EXPECT_EQ(regsubkey_ctr_delkey(ctr, "C"), WERR_OK); // found at its new place
    EXPECT_EQ(ctr.subkeys, std::vector<std::string>{"b"});
    EXPECT_EQ(regsubkey_ctr_specific_key(ctr, 1), nullptr);
}

TEST(RegistryObjects, Values) {
    regval_ctr ctr;
    regval_ctr_addvalue(ctr, LONG_NAME, REG_BINARY, bytes("1"));
    regval_ctr_addvalue(ctr, "a", REG_DWORD, bytes("\1\2\3\4"));
    EXPECT_EQ(regval_ctr_addvalue(ctr, LONG_NAME, REG_BINARY, bytes("2")), 2);
    EXPECT_EQ(regval_name(ctr.values[1]).size(), 255u);
    EXPECT_EQ(regval_dword(*regval_ctr_getvalue(ctr, "A")), 0x04030201u);
    EXPECT_EQ(regval_dword(ctr.values[1]), 0u);
}

TEST(RegistryObjects, TypedValues) {
    const struct {
        uint32_t type;
        DATA_BLOB data;
        WERROR status;
        const char *text;
    } cases[] = {
        {REG_SZ, {'x'}, WERR_OK, ""},
        {REG_SZ, {}, WERR_OK, ""},
        {REG_SZ, {'a', 0, 'b'}, WERR_INVALID_PARAM, ""},
        {REG_SZ, {'a', 0, 'b', 0, 0, 0}, WERR_OK, "ab"},
        {REG_EXPAND_SZ, {'a', 0, 'b', 0}, WERR_OK, "ab"},
        {REG_DWORD, DATA_BLOB(8), WERR_INVALID_PARAM, ""},
        {REG_QWORD, DATA_BLOB(8), WERR_INVALID_PARAM, ""},
    };
    for (const auto &[type, data, status, text] : cases) {
        registry_value value;
        EXPECT_EQ(registry_pull_value(value, type, data), status) << type << " " << data.size();
        EXPECT_EQ(value.sz, text);
    }
    DATA_BLOB data;
    registry_value value;
    value.type = REG_MULTI_SZ;
    value.multi_sz = {"a", "b"};
    ASSERT_EQ(registry_push_value(value, data), WERR_OK);
    registry_value back;
    ASSERT_EQ(registry_pull_value(back, REG_MULTI_SZ, data), WERR_OK);
    EXPECT_EQ(back.multi_sz, value.multi_sz);
    value.multi_sz = {"a", "", "b"};
    EXPECT_EQ(registry_push_value(value, data), WERR_INVALID_PARAM);
    value.type = REG_DWORD_BIG_ENDIAN;
    EXPECT_EQ(registry_push_value(value, data), WERR_INVALID_PARAM);
}

TEST(RegistryRecords, DamagedOnesAreNeverReadBeyondTheirEnd) {
    const DATA_BLOB list = pack_subkeys({"Ab", "c"});
    EXPECT_EQ(list, bytes(std::string_view("\2\0\0\0Ab\0c\0", 9)));
    regsubkey_ctr subkeys;
    regsubkey_ctr_addkey(subkeys, "before");
    for (size_t size = 0; size < list.size(); size++) {
        const DATA_BLOB cut(list.begin(), list.begin() + size);
        EXPECT_EQ(unpack_subkeys(cut, subkeys), size < 4 ? WERR_NOT_FOUND : WERR_REG_CORRUPT);
        EXPECT_TRUE(regsubkey_ctr_key_exists(subkeys, "before"));
    }

    regval_ctr values;
    regval_ctr_addvalue(values, "one", REG_BINARY, bytes("12345"));
    regval_ctr_addvalue(values, "empty", REG_BINARY, {});
    regval_ctr_addvalue(values, "two", REG_BINARY, bytes("6"));
    const DATA_BLOB record = pack_values(values);
    for (size_t size = 0; size <= record.size(); size++) {
        regval_ctr read;
        const DATA_BLOB cut(record.begin(), record.begin() + size);
        EXPECT_LE(regdb_unpack_values(read, cut), int(size));
        EXPECT_EQ(regval_ctr_numvals(read), size == record.size() ? 2 : size >= 21);
    }

    const DATA_BLOB sorted = pack_sorted_subkeys({"b", "Ärger", "a"});
    for (const char *name : {"A", "B", "ÄRGER"})
        EXPECT_EQ(search_sorted_subkeys(sorted, name), true) << name;
    EXPECT_EQ(search_sorted_subkeys(sorted, "AA"), false);
    for (size_t size = 0; size < sorted.size(); size++) {
        const DATA_BLOB cut(sorted.begin(), sorted.begin() + size);
        EXPECT_EQ(search_sorted_subkeys(cut, "ÄRGER"), std::nullopt) << size;
    }
    DATA_BLOB wild = sorted;
    wild[8] = wild[9] = wild[10] = wild[11] = 0xFF; // the offset in the middle
    EXPECT_EQ(search_sorted_subkeys(wild, "B"), std::nullopt);
}

// ---- The database

TEST_F(RegistryTest, SortedRecordOfANewRegistry) {
    const int seqnum = regdb_get_seqnum();
    ASSERT_TRUE(regdb_key_exists("hklm/software\\vexil"));
    EXPECT_EQ(dbwrap_fetch_bystring(regdb_db(), "VEXIL_SORTED_SUBKEYS/HKLM/SOFTWARE"),
              bytes(std::string_view("\3\0\0\0\x10\0\0\0\x1a\0\0\0\x23\0\0\0"
                                     "MICROSOFT\0POLICIES\0VEXIL\0",
                                     41)));
    EXPECT_EQ(init_registry_data(), WERR_OK);
    EXPECT_EQ(regdb_get_seqnum(), seqnum) << "nothing was missing, so nothing is written";

    regval_ctr values;
    EXPECT_EQ(regdb_fetch_values(R"(HKLM\SYSTEM\CurrentControlSet\Services\Eventlog)", values), 2);
    EXPECT_EQ(regval_sz(*regval_ctr_getvalue(values, "displayname")), "Event Log");
}

TEST_F(RegistryTest, ADeletedTreeDoesNotComeBack) {
    regval_ctr values;
    regval_ctr_addvalue(values, "v", REG_BINARY, bytes("x"));
    auto make = [&] {
        EXPECT_EQ(init_registry_key(R"(HKLM\A\B\C\D)"), WERR_OK);
        EXPECT_TRUE(regdb_store_values(R"(HKLM\A\B\C)", values));
        EXPECT_TRUE(regdb_key_exists(R"(HKLM\A\B\C\D)"));
    };
    make();
    EXPECT_EQ(regdb_remove_subkey(R"(HKLM\A)", "b"), WERR_OK);
    make();
    EXPECT_TRUE(regdb_store_keys(R"(HKLM\A)", {})); // the list that lacks B
    EXPECT_FALSE(regdb_key_exists(R"(HKLM\A\B)"));
    EXPECT_FALSE(regdb_key_exists(R"(HKLM\A\B\C)"));

    EXPECT_EQ(regdb_add_subkey(R"(HKLM\A)", "B"), WERR_OK);
    EXPECT_TRUE(subkeys_of(R"(HKLM\A\B)").empty());
    EXPECT_EQ(regdb_add_subkey(R"(HKLM\A\B)", "C"), WERR_OK);
    EXPECT_TRUE(subkeys_of(R"(HKLM\A\B\C)").empty());
    regval_ctr none;
    EXPECT_EQ(regdb_fetch_values(R"(HKLM\A\B\C)", none), 0);
}

TEST_F(RegistryTest, NamesOfSubkeys) {
    for (const std::string &name : {std::string(), LONG_NAME, std::string("a/b"),
                                    std::string("a\\b"), std::string("a\0b", 3)}) {
        EXPECT_EQ(regdb_add_subkey("HKU", name), WERR_INVALID_PARAM);
        EXPECT_EQ(regdb_remove_subkey("HKU", name), WERR_INVALID_PARAM);
        regsubkey_ctr subkeys;
        regsubkey_ctr_addkey(subkeys, name);
        EXPECT_FALSE(regdb_store_keys("HKU", subkeys));
    }
    EXPECT_TRUE(subkeys_of("HKU").empty());
    EXPECT_EQ(regdb_add_subkey("HKU", std::string(255, 'n')), WERR_OK);
    EXPECT_EQ(regdb_add_subkey("HKU", "Ärger"), WERR_OK);
    EXPECT_TRUE(regdb_key_exists("HKU\\ÄRGER"));
    EXPECT_EQ(regdb_add_subkey("NEW", "x"), WERR_OK) << "a base key comes with its first subkey";
    EXPECT_EQ(regdb_add_subkey("HKU\\none", "x"), WERR_NOT_FOUND);
    EXPECT_EQ(regdb_remove_subkey("HKU\\none", "x"), WERR_NOT_FOUND);
    EXPECT_EQ(regdb_remove_subkey("HKU", "x"), WERR_OK);
}

TEST_F(RegistryTest, ADamagedListIsNeitherEmptyNorOverwritten) {
    registry_key *key = open("HKU");
    const DATA_BLOB damaged = bytes(std::string_view("\3\0\0\0a\0", 6));
    ASSERT_EQ(dbwrap_store_bystring(regdb_db(), "HKU", damaged, KVS_REPLACE), NT_STATUS_OK);
    regsubkey_ctr subkeys;
    EXPECT_EQ(regdb_fetch_keys("HKU", subkeys), -1);
    std::string name;
    EXPECT_EQ(reg_enumkey(*key, 0, name), WERR_BADFILE);
    EXPECT_EQ(regdb_add_subkey("HKU", "b"), WERR_REG_CORRUPT);
    EXPECT_EQ(regdb_remove_subkey("HKU", "a"), WERR_REG_CORRUPT);
    EXPECT_FALSE(regdb_store_keys("HKU", subkeys));
    EXPECT_EQ(dbwrap_fetch_bystring(regdb_db(), "HKU"), damaged);
}

TEST_F(RegistryTest, OpenAndClose) {
    EXPECT_EQ(regdb_init(), WERR_OK);
    regdb_close();
    ASSERT_NE(regdb_db(), nullptr);
    ASSERT_EQ(dbwrap_store_int32(regdb_db(), REGDB_VERSION_KEY, 3), 0);
    regdb_close();
    EXPECT_EQ(regdb_get_seqnum(), -1);
    EXPECT_EQ(regdb_transaction_start(), WERR_REG_IO_FAILURE);
    regdb_close(); // one too many

    EXPECT_EQ(regdb_init(), WERR_OK);
    EXPECT_EQ(dbwrap_fetch_int32(regdb_db(), REGDB_VERSION_KEY), 1);
    EXPECT_FALSE(subkeys_of("HKLM\\software\\").empty()) << "an unknown version loses nothing";
}

// ---- Access

TEST_F(RegistryTest, DefaultDescriptor) {
    const NT_USER_TOKEN everyone{{global_sid_World}, {}};
    const registry_key_handle key{0, "HKLM\\SOFTWARE", 0, &regdb_ops};
    uint32_t granted = 0;
    EXPECT_TRUE(regkey_access_check(key, RIGHT_GENERIC_READ, granted, everyone));
    EXPECT_EQ(granted, 0x20019u);
    EXPECT_FALSE(regkey_access_check(key, RIGHT_GENERIC_WRITE, granted, everyone));

    // A descriptor that cannot be read may forbid what the default one allows.
    ASSERT_EQ(
        dbwrap_store_bystring(regdb_db(), "VEXIL_SECDESC/HKLM/SOFTWARE", bytes("?"), KVS_REPLACE),
        NT_STATUS_OK);
    EXPECT_FALSE(regkey_access_check(key, RIGHT_GENERIC_READ, granted, everyone));

    const registry_key_handle nowhere{0, "HKLM", 0, nullptr};
    regsubkey_ctr subkeys;
    security_descriptor sd;
    EXPECT_EQ(fetch_reg_keys(nowhere, subkeys), -1);
    EXPECT_EQ(create_reg_subkey(nowhere, "x"), WERR_NOT_SUPPORTED);
    EXPECT_EQ(regkey_set_secdesc(nowhere, nullptr), WERR_ACCESS_DENIED);
    EXPECT_EQ(regkey_get_secdesc(nowhere, sd), WERR_OK);
    EXPECT_EQ(sd.dacl->aces.size(), 3u);
}

TEST_F(RegistryTest, TheConfigurationKeyIsForDiskOperators) {
    for (const char *path : {KEY_LANCONF, "hklm/software/VEXIL/lanconf/share",
                             "\\HKLM\\SOFTWARE\\"
                             "Vexil\\lanconf\\"})
        EXPECT_EQ(reghook_cache_find(path), &lanconf_reg_ops) << path;
    for (const char *path : {"HKLM\\SOFTWARE\\Vexil", ""})
        EXPECT_EQ(reghook_cache_find(path), &regdb_ops) << path;

    registry_key *key;
    ASSERT_EQ(reg_open_path(frame, KEY_LANCONF, REG_KEY_READ, registry_create_admin_token(), key),
              WERR_OK);
    EXPECT_EQ(key->key.access_granted, 0xF003Fu);
    const NT_USER_TOKEN administrators{{global_sid_Builtin_Administrators}, {}};
    EXPECT_EQ(reg_open_path(frame, KEY_LANCONF, REG_KEY_READ, administrators, key),
              WERR_ACCESS_DENIED);
}

TEST_F(RegistryTest, AByteThatTheCharsetLacksLeadsPastNoHook) {
    static registry_ops guarded;
    ASSERT_EQ(reghook_cache_add("HKLM\\SOFTWARE\\a_b", &guarded), WERR_OK);
    EXPECT_EQ(reghook_cache_find("HKLM\\SOFTWARE\\a\xFC"
                                 "b"),
              &guarded);
}

TEST_F(RegistryTest, OperationsNeedTheirRights) {
    registry_key *hive = open("HKU"), *key = nullptr;
    ASSERT_EQ(reg_createkey(frame, *hive, "k\\leaf", REG_KEY_ALL, key), WERR_OK);
    const NT_USER_TOKEN everyone{{global_sid_World}, {}};
    ASSERT_EQ(reg_open_path(frame, "HKU\\k", REG_KEY_READ, everyone, key), WERR_OK);
    registry_value value;
    EXPECT_EQ(reg_queryvalue(*key, "v", value), WERR_BADFILE);
    EXPECT_EQ(reg_setvalue(*key, "v", text_value("x")), WERR_ACCESS_DENIED);
    EXPECT_EQ(reg_deletevalue(*key, "v"), WERR_ACCESS_DENIED);
    EXPECT_EQ(reg_setkeysecurity(*key, {}), WERR_ACCESS_DENIED);
    EXPECT_EQ(reg_deletekey(*key, "leaf"), WERR_ACCESS_DENIED);
    EXPECT_EQ(reg_createkey(frame, *key, "other", REG_KEY_READ, key), WERR_ACCESS_DENIED);
}

// ---- The API

TEST_F(RegistryTest, AClosedKeyHidesWhatIsBelow) {
    registry_key *key;
    ASSERT_EQ(reg_createkey(frame, *open("HKLM"), "closed\\below", REG_KEY_ALL, key), WERR_OK);
    security_descriptor nobody;
    ASSERT_EQ(reg_getkeysecurity(*key, nobody), WERR_OK);
    nobody.dacl->aces.clear();
    ASSERT_EQ(reg_setkeysecurity(*open("HKLM\\closed"), nobody), WERR_OK);
    const NT_USER_TOKEN user{{global_sid_World}, {}};
    registry_key *hive;
    ASSERT_EQ(reg_open_path(frame, "HKLM", REG_KEY_READ, user, hive), WERR_OK);
    EXPECT_EQ(reg_openkey(frame, *hive, "closed\\below", REG_KEY_READ, key), WERR_ACCESS_DENIED);
    EXPECT_EQ(reg_openkey(frame, *hive, "closed/below", REG_KEY_READ, key), WERR_BADFILE);
    EXPECT_EQ(reg_open_path(frame, "HKLM/closed/below", REG_KEY_READ, user, key), WERR_BADFILE);
}

TEST_F(RegistryTest, KeysAreMadeAndDeleted) {
    registry_key *hive = open("HKLM\\"), *key = nullptr;
    winreg_CreateAction action;
    ASSERT_EQ(reg_createkey(frame, *hive, "a", REG_KEY_ALL, key, &action), WERR_OK);
    ASSERT_EQ(reg_createkey(frame, *hive, R"(a\b\c)", REG_KEY_ALL, key, &action), WERR_OK);
    EXPECT_EQ(action, REG_CREATED_NEW_KEY);
    EXPECT_EQ(key->key.name, R"(HKLM\a\b\c)");
    ASSERT_EQ(reg_createkey(frame, *hive, R"(A\B\C\)", REG_KEY_ALL, key, &action), WERR_OK);
    EXPECT_EQ(action, REG_OPENED_EXISTING_KEY);
    EXPECT_EQ(reg_createkey(frame, *hive, "x/y", REG_KEY_ALL, key), WERR_INVALID_PARAM);

    ASSERT_EQ(reg_openkey(frame, *hive, "a\\", REG_KEY_ALL, key), WERR_OK);
    std::string name;
    EXPECT_EQ(reg_enumkey(*key, 0, name), WERR_OK);
    EXPECT_EQ(name, "b");
    EXPECT_EQ(reg_enumkey(*key, 1, name), WERR_NO_MORE_ITEMS);
    EXPECT_EQ(regdb_add_subkey(R"(HKLM\a)", "later"), WERR_OK);
    EXPECT_EQ(reg_enumkey(*key, 1, name), WERR_OK) << "the open key sees the change";

    EXPECT_EQ(reg_deletekey(*hive, "a"), WERR_ACCESS_DENIED) << "it has subkeys";
    EXPECT_EQ(reg_deletekey(*hive, R"(a\b\c)"), WERR_OK);
    EXPECT_EQ(reg_deletekey(*hive, R"(a\b\c)"), WERR_BADFILE);
    EXPECT_EQ(reg_deletesubkeys_recursive(*hive, "a"), WERR_OK);
    EXPECT_TRUE(subkeys_of(R"(HKLM\a)").empty());
    EXPECT_EQ(reg_deletekey_recursive(*hive, "a"), WERR_OK);
    EXPECT_EQ(reg_openkey(frame, *hive, "a", REG_KEY_READ, key), WERR_BADFILE);
}

TEST_F(RegistryTest, ValuesOfAKey) {
    registry_key *key = open("HKU");
    for (int i = 0; i < 5; i++)
        ASSERT_EQ(reg_setvalue(*key, "v" + std::to_string(i), text_value("text")), WERR_OK);
    ASSERT_EQ(reg_setvalue(*key, "V1", text_value("new")), WERR_OK);
    registry_value value;
    std::string name;
    ASSERT_EQ(reg_queryvalue(*key, "v1", value), WERR_OK);
    EXPECT_EQ(value.sz, "new");
    ASSERT_EQ(reg_enumvalue(*key, 4, &name, value), WERR_OK);
    EXPECT_EQ(name, "V1");
    EXPECT_EQ(reg_enumvalue(*key, 5, &name, value), WERR_NO_MORE_ITEMS);

    registry_key_info info;
    ASSERT_EQ(reg_queryinfokey(*key, info), WERR_OK);
    EXPECT_EQ(info.num_values, 5u);
    EXPECT_EQ(info.max_valnamelen, 2u);
    EXPECT_EQ(info.max_valbufsize, 10u);
    EXPECT_GT(info.secdescsize, 20u);

    EXPECT_EQ(reg_deletevalue(*key, "v2"), WERR_OK);
    EXPECT_EQ(reg_deletevalue(*key, "v2"), WERR_BADFILE);
    EXPECT_EQ(reg_deleteallvalues(*key), WERR_OK);
    EXPECT_EQ(reg_enumvalue(*key, 0, &name, value), WERR_NO_MORE_ITEMS);
}

TEST_F(RegistryTest, ACancelledChangeIsNotRemembered) {
    registry_key *key = open("HKU");
    ASSERT_EQ(regdb_transaction_start(), WERR_OK);
    ASSERT_EQ(reg_setvalue(*key, "v", text_value("x")), WERR_OK);
    registry_value value;
    EXPECT_EQ(reg_queryvalue(*key, "v", value), WERR_OK);
    EXPECT_EQ(reg_deletevalue(*key, "none"), WERR_BADFILE); // no reason to give up the rest
    ASSERT_EQ(regdb_transaction_cancel(), WERR_OK);
    EXPECT_EQ(reg_queryvalue(*key, "v", value), WERR_BADFILE);
}

TEST_F(RegistryTest, TwoProcessesLoseNoValue) {
    constexpr int count = 30;
    regdb_close(); // each process opens the file itself
    auto set_values = [](char process) {
        hmem_frame frame;
        registry_key *key;
        bool ok = W_ERROR_IS_OK(reg_open_path(frame, "HKU", REG_KEY_ALL, get_system_token(), key));
        for (int i = 0; ok && i < count; i++)
            ok = W_ERROR_IS_OK(reg_setvalue(*key, process + std::to_string(i), text_value("x")));
        return ok;
    };
    const pid_t child = fork();
    if (child == 0)
        _exit(set_values('c') ? 0 : 1);
    EXPECT_TRUE(set_values('p'));
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    ASSERT_EQ(regdb_open(), WERR_OK);
    regval_ctr values;
    EXPECT_EQ(regdb_fetch_values("HKU", values), 2 * count);
}

TEST_F(RegistryTest, OnlyLeavesAreDeletedWhileOthersWork) {
    regdb_close(); // each process opens the file itself
    constexpr int count = 40;
    auto path = [](int i) { return "k" + std::to_string(i); };
    const pid_t child = fork();
    if (child == 0) {
        registry_key *hive = open("HKU");
        for (int i = 0; i < count; i++)
            while (reg_deletekey(*hive, path(i)) == WERR_BADFILE) // not made yet
                usleep(100);
        _exit(0);
    }
    registry_key *hive = open("HKU"), *key;
    std::vector<int> made;
    for (int i = 0; i < count; i++)
        if (W_ERROR_IS_OK(reg_createkey(frame, *hive, path(i) + "\\below", REG_KEY_ALL, key)))
            made.push_back(i);
        else // the child may still wait for it
            EXPECT_EQ(regdb_add_subkey("HKU", path(i)), WERR_OK);
    waitpid(child, nullptr, 0);
    for (int i : made)
        EXPECT_TRUE(regdb_key_exists("HKU\\" + path(i) + "\\below")) << i;
    EXPECT_EQ(regdb_open(), WERR_OK);
}
