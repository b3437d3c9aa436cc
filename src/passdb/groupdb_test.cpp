/*
 * Checks the group mapping stores at two levels. The GroupDb cases call the groupdb_backend
 * interface directly and run once per store, so both stores must give the same answers and status
 * codes. The GroupDbFile case damages the key-value file underneath an open store and checks what
 * is then reported. The Groups cases go through the pdb_ and smb_ functions, with Unix groups from
 * the fixture and scripts set as options. A store can outlive a case, so cases take away the
 * mappings they add and put damaged bytes back.
 */
#include "config/util_paths.h"
#include "kvs/kvs.h"
#include "passdb/groupdb.h"
#include "passdb/local_domain.h"
#include "passdb/machine_sid.h"
#include "passdb/testing.h"
#include "security/util_sid.h"

#include <unistd.h>

using GroupDbFile = PassdbTest;

// Both stores, with the same expectations.
class GroupDb : public PassdbTest, public ::testing::WithParamInterface<const char *> {
  protected:
    // The ASSERT macros return from the function and cannot be used in a constructor, so a store
    // that fails to start is recorded with EXPECT.
    GroupDb() {
        store = std::string_view(GetParam()) == "kvs" ? groupdb_kvs_init() : groupdb_xdir_init();
        EXPECT_TRUE(store);
    }
    static dom_sid sid(const char *text) {
        dom_sid sid;
        EXPECT_TRUE(dom_sid_parse(text, sid)) << text;
        return sid;
    }
    groupdb_backend *store;
    // The first two SIDs lie in the builtin domain S-1-5-32, the others in S-1-5-21-1-2-3. The
    // domain filter in Entries counts on that split.
    const dom_sid admins = sid("S-1-5-32-544"), users = sid("S-1-5-32-545"),
                  staff = sid("S-1-5-21-1-2-3-1000"), member = sid("S-1-5-21-1-2-3-2000");
};

// The parameter becomes the end of the test name, so a failure names the store, as in
// Stores/GroupDb.Entries/kvs, and not an index.
INSTANTIATE_TEST_SUITE_P(Stores, GroupDb, ::testing::Values("kvs", "xdir"),
                         [](const auto &info) { return std::string(info.param); });

TEST_P(GroupDb, Entries) {
    // The star is a wildcard in a search filter. The lookups below must take it literally: the
    // full name finds this entry, and "*" alone finds nothing.
    const group_map map{50, staff, SID_NAME_DOM_GRP, "Staff * Members", ""};
    ASSERT_TRUE(store->add_mapping_entry(map));
    ASSERT_TRUE(store->add_mapping_entry(
        {GROUP_NOT_MAPPED, admins, SID_NAME_ALIAS, "Administrators", "all of them"}));

    group_map found;
    ASSERT_TRUE(store->get_group_map_from_sid(staff, found));
    EXPECT_EQ(found.nt_name, map.nt_name);
    EXPECT_EQ(found.gid, 50u);
    EXPECT_EQ(found.sid, staff);
    EXPECT_TRUE(store->get_group_map_from_gid(50, found));
    EXPECT_FALSE(store->get_group_map_from_gid(51, found));
    // Stored as "Administrators", so a hit shows that case is ignored. The entry has no Unix
    // group, and GROUP_NOT_MAPPED must come back as an ordinary stored value.
    EXPECT_TRUE(store->get_group_map_from_ntname("administrators", found));
    EXPECT_EQ(found.gid, GROUP_NOT_MAPPED);
    EXPECT_EQ(found.comment, "all of them");
    EXPECT_TRUE(store->get_group_map_from_ntname("staff * members", found));
    EXPECT_FALSE(store->get_group_map_from_ntname("*", found));

    // Adding again replaces, an empty comment too.
    ASSERT_TRUE(store->add_mapping_entry({51, admins, SID_NAME_ALIAS, "Admins", ""}));
    ASSERT_TRUE(store->get_group_map_from_sid(admins, found));
    EXPECT_EQ(found.nt_name, "Admins");
    EXPECT_EQ(found.comment, "");

    std::vector<group_map> maps;
    ASSERT_TRUE(store->add_mapping_entry({GROUP_NOT_MAPPED, users, SID_NAME_ALIAS, "Users", ""}));
    // A null domain and SID_NAME_UNKNOWN turn both filters off, leaving staff with 50, admins with
    // 51 and users without a Unix group. Asking for mapped ones only then drops users, so 3
    // becomes 2.
    ASSERT_TRUE(store->enum_group_mapping(nullptr, SID_NAME_UNKNOWN, maps, false));
    EXPECT_EQ(maps.size(), 3u);
    ASSERT_TRUE(store->enum_group_mapping(nullptr, SID_NAME_UNKNOWN, maps, true));
    EXPECT_EQ(maps.size(), 2u);
    // The list is reused without clearing, so the size also shows that each call replaces the
    // earlier result. No match is a success with an empty list, as the next query expects.
    ASSERT_TRUE(store->enum_group_mapping(&global_sid_Builtin, SID_NAME_ALIAS, maps, false));
    EXPECT_EQ(maps.size(), 2u);
    ASSERT_TRUE(store->enum_group_mapping(&global_sid_Builtin, SID_NAME_DOM_GRP, maps, false));
    EXPECT_EQ(maps.size(), 0u);

    for (const auto &gone : {staff, admins, users})
        EXPECT_TRUE(store->group_map_remove(gone));
    EXPECT_FALSE(store->get_group_map_from_sid(staff, found));
}

TEST_P(GroupDb, Members) {
    // Three entries share group id 50, which adding allows. Memberships go by SID, so the shared
    // id does not matter here.
    for (const auto &alias : {admins, users})
        ASSERT_TRUE(store->add_mapping_entry({50, alias, SID_NAME_ALIAS, "x", ""}));
    ASSERT_TRUE(store->add_mapping_entry({50, staff, SID_NAME_DOM_GRP, "y", ""}));

    // A repeated add has its own status. An entry that is a domain group and a SID without an
    // entry are both answered as a missing alias.
    EXPECT_EQ(store->add_aliasmem(admins, member), NT_STATUS_OK);
    EXPECT_EQ(store->add_aliasmem(admins, member), NT_STATUS_MEMBER_IN_ALIAS);
    EXPECT_EQ(store->add_aliasmem(users, member), NT_STATUS_OK);
    EXPECT_EQ(store->add_aliasmem(staff, member), NT_STATUS_NO_SUCH_ALIAS);
    EXPECT_EQ(store->add_aliasmem(sid("S-1-5-32-551"), member), NT_STATUS_NO_SUCH_ALIAS);

    std::vector<dom_sid> sids;
    // Asked twice without clearing: SIDs are added to the list only if they are not in it yet, so
    // the count is 2 and not 4.
    ASSERT_EQ(store->one_alias_membership(member, sids), NT_STATUS_OK);
    ASSERT_EQ(store->one_alias_membership(member, sids), NT_STATUS_OK);
    EXPECT_EQ(sids.size(), 2u);
    ASSERT_EQ(store->enum_aliasmem(admins, sids), NT_STATUS_OK);
    EXPECT_EQ(sids, (std::vector{member}));

    // A new name keeps the members.
    ASSERT_TRUE(store->add_mapping_entry({50, admins, SID_NAME_ALIAS, "z", ""}));
    // Succeeds only if the membership outlived the new name. The second removal merely has to
    // fail; its exact status is left open.
    EXPECT_EQ(store->del_aliasmem(admins, member), NT_STATUS_OK);
    EXPECT_FALSE(NT_STATUS_IS_OK(store->del_aliasmem(admins, member)));
    EXPECT_EQ(store->del_aliasmem(users, member), NT_STATUS_OK);
    // The lookup adds to the list and never empties it, so the earlier hits must go first or the
    // check for an empty list would fail.
    sids.clear();
    ASSERT_EQ(store->one_alias_membership(member, sids), NT_STATUS_OK);
    EXPECT_TRUE(sids.empty());
    for (const auto &gone : {staff, admins, users})
        EXPECT_TRUE(store->group_map_remove(gone));
}

// Access may be denied to an alias.
TEST_F(GroupDbFile, AMembershipThatCannotBeReadIsNotNone) {
    groupdb_backend *store = groupdb_kvs_init();
    ASSERT_TRUE(store);
    // Borrows the descriptor of the open store. Opening and closing the file a second time would
    // drop the locks this process holds on it.
    const int file = kvs_fd(kvs_find_open(state_path("group_mapping.kvs").c_str()));
    constexpr off_t chains = 172;
    const std::string damaged(4 * 131, 'x');
    // Copied from the damaged text only to get its length, 4 * 131 = 524 bytes; pread then fills
    // it with the real content to be restored.
    std::string sound = damaged;
    ASSERT_EQ(pread(file, sound.data(), sound.size(), chains), ssize_t(sound.size()));
    ASSERT_EQ(pwrite(file, damaged.data(), damaged.size(), chains), ssize_t(damaged.size()));
    {
        const no_log quiet;
        const dom_sid member = local_sid(1000);
        std::vector<dom_sid> aliases;
        EXPECT_EQ(store->one_alias_membership(member, aliases), NT_STATUS_INTERNAL_DB_CORRUPTION);
        // This case adds no such alias, yet corruption is expected and not a missing alias: the
        // unreadable record must not be taken for an absent one.
        EXPECT_EQ(store->del_aliasmem(local_sid(9000), member), NT_STATUS_INTERNAL_DB_CORRUPTION);
    }
    // Runs even if an expectation above failed, since EXPECT does not leave the function, so the
    // file is whole again for whoever uses it next.
    EXPECT_EQ(pwrite(file, sound.data(), sound.size(), chains), ssize_t(sound.size()));
}

// ---- the operations of the account database on top

class Groups : public PassdbTest {
  protected:
    Groups() {
        new_account_file();
        accounts.add_group("staff", 50, {"tux"});
    }
    // The options live outside the fixture, so a script set by one case would otherwise still be
    // there in the next.
    ~Groups() override {
        for (const char *name : {"add group script", "add user to group script",
                                 "delete user from group script", "set primary group script"})
            lp_do_parameter(-1, name, "");
    }
};

TEST_F(Groups, ADomainGroupAndItsMembers) {
    uint32_t rid;
    ASSERT_EQ(pdb_create_dom_group("staff", rid), NT_STATUS_OK);
    const pdb_search *search = pdb_search_groups(frame);
    ASSERT_TRUE(search);
    const auto found = pdb_search_entries(const_cast<pdb_search *>(search), 0, 10);
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].account_name, "staff");
    EXPECT_EQ(found[0].rid, rid);

    samu *tux = samu_new(frame);
    ASSERT_EQ(samu_alloc_rid_unix(tux, getpwnam_alloc("tux")), NT_STATUS_OK);
    ASSERT_EQ(pdb_add_sam_account(tux), NT_STATUS_OK);
    const uint32_t member = tux->user_sid.subs().back();
    // The fixture lists tux in the Unix group, and that alone makes the account a member; no
    // membership was added through the database.
    EXPECT_EQ(pdb_add_groupmem(rid, member), NT_STATUS_MEMBER_IN_GROUP);
    std::vector<uint32_t> rids;
    // User and group share a domain, so replacing the last sub-authority of the user's SID gives
    // that of the group.
    dom_sid group = tux->user_sid;
    group.sub_auths[group.num_auths - 1] = rid;
    ASSERT_EQ(pdb_enum_group_members(group, rids), NT_STATUS_OK);
    EXPECT_EQ(rids, (std::vector{member}));

    const dom_sid alias = local_sid(9000);
    ASSERT_EQ(pdb_add_group_mapping_entry({51, alias, SID_NAME_ALIAS, "readers", ""}),
              NT_STATUS_OK);
    ASSERT_EQ(pdb_add_aliasmem(alias, tux->user_sid), NT_STATUS_OK);
    const std::vector asked{group, tux->user_sid};
    // Only the user's SID is in the alias, and the answer holds rids relative to the domain asked
    // about. The builtin domain therefore yields an empty list, which also replaces the 9000 found
    // here.
    ASSERT_EQ(pdb_enum_alias_memberships(get_global_sam_sid(), asked, rids), NT_STATUS_OK);
    EXPECT_EQ(rids, (std::vector{9000u}));
    ASSERT_EQ(pdb_enum_alias_memberships(global_sid_Builtin, asked, rids), NT_STATUS_OK);
    EXPECT_TRUE(rids.empty());
    EXPECT_EQ(pdb_delete_group_mapping_entry(alias), NT_STATUS_OK);

    EXPECT_EQ(pdb_delete_dom_group(rid), NT_STATUS_OK);
    EXPECT_EQ(pdb_delete_dom_group(rid), NT_STATUS_NO_SUCH_GROUP);
    EXPECT_EQ(pdb_create_alias("new alias", rid), NT_STATUS_ACCESS_DENIED); // no bridge, no gid
}

// Of two mappings of one Unix group neither is found by its id or name.
TEST_F(Groups, AUnixGroupIsOneDomainGroup) {
    uint32_t rid, second;
    ASSERT_EQ(pdb_create_dom_group("staff", rid), NT_STATUS_OK);
    // A second mapping would make the lookups below ambiguous, so creating it has to be refused.
    EXPECT_EQ(pdb_create_dom_group("staff", second), NT_STATUS_GROUP_EXISTS);
    group_map map;
    EXPECT_TRUE(pdb_getgrgid(map, 50));
    EXPECT_TRUE(pdb_getgrnam(map, "staff"));
    EXPECT_EQ(pdb_delete_dom_group(rid), NT_STATUS_OK);
}

TEST_F(Groups, TheGroupNoneStaysWhenItIsDescribed) {
    ASSERT_TRUE(pdb_set_dom_grp_info(local_sid(RID_USERS), {"Everyone", "all of us"}));
    alias_info info;
    ASSERT_TRUE(pdb_get_dom_grp_info(local_sid(RID_USERS), info));
    EXPECT_EQ(info.description, "all of us");
    EXPECT_EQ(pdb_delete_group_mapping_entry(local_sid(RID_USERS)), NT_STATUS_OK);
}

// Group id 0 means that nobody knows one; it is also that of root's group.
TEST_F(Groups, AScriptThatMakesNoGroupGivesNoneToRoot) {
    accounts.add_group("root", 0);
    // The command succeeds but prints no id. Success alone must not be read as id 0, which belongs
    // to an existing group here.
    lp_do_parameter(-1, "add group script", "true");
    uint32_t rid;
    EXPECT_EQ(pdb_create_dom_group("new", rid), NT_STATUS_ACCESS_DENIED);
    group_map map;
    EXPECT_FALSE(pdb_getgrgid(map, 0));
}

TEST_F(Groups, Scripts) {
    gid_t gid;
    EXPECT_EQ(smb_create_group("new", gid), -1);
    // The script prints "1234 new", and the id is expected to be 1234 despite the text after it.
    lp_do_parameter(-1, "add group script", "echo 1234 %g");
    EXPECT_EQ(smb_create_group("new", gid), 0);
    EXPECT_EQ(gid, 1234u);
    // A leading dash could be read as an option by the script, and a blank would split the name
    // into two arguments.
    EXPECT_EQ(smb_create_group("-rf", gid), -1);
    EXPECT_EQ(smb_create_group("a b", gid), -1);

    // The script succeeds only if "a;b" arrives as "a_b", so the semicolon cannot end the shell
    // command. With "b" the comparison fails, and that exit status must reach the caller.
    lp_do_parameter(-1, "add user to group script",
                    script("add", "[ \"$1 $2\" = 'a_b box1$' ]") + " %g %u");
    EXPECT_EQ(smb_add_user_group("a;b", "box1$"), 0);
    EXPECT_NE(smb_add_user_group("b", "box1$"), 0);
    lp_do_parameter(-1, "delete user from group script",
                    script("delete", "[ \"$1 $2\" = 'box1$ a_b' ]") + " %u %g");
    EXPECT_EQ(smb_delete_user_group("a;b", "box1$"), 0);

    // This one gets the name of the group as it is.
    lp_do_parameter(-1, "set primary group script",
                    script("set", "[ \"$1 $2\" = 'a%u;b tux' ]") + " %g %u");
    // The "%u" inside the name must not be replaced by the user in a second round, and the
    // semicolon must arrive as plain text.
    EXPECT_EQ(smb_set_primary_group("a%u;b", "tux"), 0);
}
