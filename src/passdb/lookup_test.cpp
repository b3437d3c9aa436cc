#include "dbwrap/memcache.h"
#include "passdb/lookup.h"
#include "passdb/machine_sid.h"
#include "passdb/testing.h"
#include "passdb/unix_ids.h"
#include "text/charcnv.h"

class Lookup : public PassdbTest {
  protected:
    Lookup() {
        new_account_file();
        accounts.add_group("staff", 50, {"tux"});
        samu *tux = samu_new(frame);
        EXPECT_EQ(samu_set_unix(tux, getpwnam_alloc("tux")), NT_STATUS_OK);
        pdb_set_user_sid_from_rid(tux, 1000, SAMU_VALUE_SET);
        EXPECT_EQ(pdb_add_sam_account(tux), NT_STATUS_OK);
        local = dom_sid_string(get_global_sam_sid());
    }
    static dom_sid sid(const std::string &text) {
        dom_sid sid;
        EXPECT_TRUE(dom_sid_parse(text, sid)) << text;
        return sid;
    }
    std::string local;
};

TEST_F(Lookup, Names) {
    const int all = LOOKUP_LOCAL | LOOKUP_REMOTE;
    const struct {
        const char *name;
        int flags;
        std::string sid; // "" when it is not found
        lsa_SidType type;
        const char *domain;
    } cases[] = {
        {"box\\Tux", all, local + "-1000", SID_NAME_USER, "BOX"},
        {"tux", all, local + "-1000", SID_NAME_USER, "BOX"},
        {"tux", LOOKUP_DOMAIN, "", SID_NAME_UNKNOWN, ""}, // isolated names are not wanted
        {"BOX\\ghost", all, "", SID_NAME_UNKNOWN, ""},
        {"None", all, local + "-513", SID_NAME_DOM_GRP, "BOX"},
        {"BOX", all, local, SID_NAME_DOMAIN, "BOX"},
        {"BUILTIN\\", LOOKUP_BUILTIN, "S-1-5-32", SID_NAME_DOMAIN, ""},
        {"builtin\\administrators", all, "S-1-5-32-544", SID_NAME_ALIAS, "BUILTIN"},
        {"Administrators", all, "S-1-5-32-544", SID_NAME_ALIAS, "BUILTIN"},
        {"everyone", all, "S-1-1-0", SID_NAME_WKN_GRP, ""},
        {"system", LOOKUP_LOCAL, "S-1-5-18", SID_NAME_WKN_GRP, "NT AUTHORITY"},
        {"Unix User\\root", all, "S-1-22-1-0", SID_NAME_USER, "UNIX USER"},
        {"Unix Group\\staff", all, "S-1-22-2-50", SID_NAME_DOM_GRP, "UNIX GROUP"},
        {"root", all, "S-1-22-1-0", SID_NAME_USER, "UNIX USER"},
        {"root", all | LOOKUP_NO_NSS, "", SID_NAME_UNKNOWN, ""},
        {"staff", all, "S-1-22-2-50", SID_NAME_DOM_GRP, "UNIX GROUP"},
        {"nowhere\\tux", all, local + "-1000", SID_NAME_USER, "BOX"},
    };
    for (const auto &c : cases) {
        std::string domain, name;
        dom_sid found{};
        lsa_SidType type = SID_NAME_UNKNOWN;
        EXPECT_EQ(lookup_name(c.name, c.flags, &domain, &name, &found, &type), !c.sid.empty())
            << c.name;
        if (c.sid.empty())
            continue;
        EXPECT_EQ(dom_sid_string(found), c.sid) << c.name;
        EXPECT_EQ(type, c.type) << c.name;
        EXPECT_EQ(domain, c.domain) << c.name;
    }
}

TEST_F(Lookup, NamesOfTheConfiguration) {
    dom_sid found;
    ASSERT_TRUE(lookup_name_lanconf("tux", LOOKUP_LOCAL, nullptr, nullptr, &found, nullptr));
    EXPECT_EQ(dom_sid_string(found), local + "-1000");
    ASSERT_TRUE(lookup_name_lanconf("staff", LOOKUP_LOCAL | LOOKUP_GROUP, nullptr, nullptr, &found,
                                    nullptr));
    EXPECT_EQ(dom_sid_string(found), "S-1-22-2-50");
    lp_do_parameter(-1, "nsbridge separator", "+");
    EXPECT_TRUE(
        lookup_name_lanconf("BUILTIN+Users", LOOKUP_LOCAL, nullptr, nullptr, &found, nullptr));
    lp_do_parameter(-1, "nsbridge separator", "\\");
    EXPECT_EQ(dom_sid_string(found), "S-1-5-32-545");
}

TEST_F(Lookup, ALetterThatEndsInABackslashNamesNoDomain) {
    set_charsets("CP932", "LOCALE", "CP850");
    const std::string name = "\x83\x5Ctux"; // four letters
    accounts.add_user(name.c_str(), 1001, 1001);
    for (const auto look_up : {lookup_name, lookup_name_lanconf}) {
        dom_sid found{};
        EXPECT_TRUE(look_up(name, LOOKUP_LOCAL | LOOKUP_REMOTE, nullptr, nullptr, &found, nullptr));
        EXPECT_EQ(dom_sid_string(found), "S-1-22-1-1001");
    }
    set_charsets("UTF-8", "LOCALE", "CP850");
}

TEST_F(Lookup, SidsTogether) {
    const std::vector<dom_sid> sids = {sid(local + "-1000"), sid("S-1-5-32-544"),
                                       sid("S-1-5-32"),      sid(local + "-999"),
                                       sid("S-1-22-1-0"),    sid("S-1-5-21-1-2-3-4")};
    std::vector<lsa_dom_info> domains;
    std::vector<lsa_name_info> names;
    ASSERT_EQ(lookup_sids(sids, 1, domains, names), NT_STATUS_OK);
    EXPECT_EQ(names[0].name, "tux");
    EXPECT_EQ(names[0].type, SID_NAME_USER);
    EXPECT_EQ(names[1].name, "Administrators");
    EXPECT_EQ(names[2].type, SID_NAME_DOMAIN);
    EXPECT_EQ(names[2].dom_idx, names[1].dom_idx);
    EXPECT_EQ(names[3].type, SID_NAME_UNKNOWN);
    EXPECT_EQ(names[4].name, "root");
    EXPECT_EQ(names[5].type, SID_NAME_UNKNOWN);
    EXPECT_EQ(domains[names[0].dom_idx].name, "BOX");

    ASSERT_EQ(lookup_sids(sids, 3, domains, names), NT_STATUS_OK); // the local domain alone
    EXPECT_EQ(names[0].name, "tux");
    EXPECT_EQ(names[1].type, SID_NAME_UNKNOWN);

    std::vector<dom_sid> many;
    for (uint32_t i = 0; i < 33; i++)
        many.push_back(sid("S-1-5-21-" + std::to_string(i) + "-2-3-4"));
    EXPECT_EQ(lookup_sids(many, 1, domains, names), NT_STATUS_NONE_MAPPED);
    many.resize(32);
    EXPECT_EQ(lookup_sids(many, 1, domains, names), NT_STATUS_OK);
    EXPECT_EQ(lookup_sids(std::vector{sid("S-1-7")}, 1, domains, names), NT_STATUS_INVALID_SID);
}

TEST_F(Lookup, IdsAndSids) {
    dom_sid found;
    uid_t id;
    uid_to_sid(found, 1000);
    EXPECT_EQ(dom_sid_string(found), local + "-1000");
    EXPECT_TRUE(sid_to_uid(found, id));
    EXPECT_EQ(id, 1000u);
    EXPECT_FALSE(sid_to_gid(found, id));
    uid_to_sid(found, 77);
    EXPECT_EQ(dom_sid_string(found), "S-1-22-1-77");
    EXPECT_TRUE(sid_to_uid(found, id));
    EXPECT_EQ(id, 77u);
    gid_to_sid(found, 50);
    EXPECT_EQ(dom_sid_string(found), "S-1-22-2-50");
    EXPECT_TRUE(sid_to_gid(found, id));
    EXPECT_EQ(id, 50u);
    EXPECT_FALSE(sid_to_uid(sid(local + "-999"), id));
    EXPECT_FALSE(sid_to_gid(sid("S-1-5-32-544"), id)); // nobody mapped it
}

TEST_F(Lookup, GroupsOfAUser) {
    accounts.add_group("many", 60, {"tux"});
    std::vector<gid_t> gids;
    ASSERT_TRUE(getgroups_unix_user("tux", 1000, gids));
    EXPECT_EQ(gids, (std::vector<gid_t>{1000, 50, 60}));
}

// What the process remembers of an id ends when an account or a group comes or goes.
TEST_F(Lookup, RememberedIdsFollowTheAccountsAndGroups) {
    memcache_set_global(memcache_init(nullptr, 0));
    accounts.add_user("new", 77, 50);
    const auto user = [] {
        dom_sid sid;
        uid_to_sid(sid, 77);
        return dom_sid_string(sid);
    };
    const auto group = [] {
        dom_sid sid;
        gid_to_sid(sid, 50);
        return dom_sid_string(sid);
    };
    EXPECT_EQ(user() + " " + group(), "S-1-22-1-77 S-1-22-2-50");
    uint32_t rid, group_rid;
    ASSERT_EQ(pdb_create_user("new", 0x10, rid), NT_STATUS_OK);
    ASSERT_EQ(pdb_create_dom_group("staff", group_rid), NT_STATUS_OK);
    EXPECT_EQ(user(), local + "-" + std::to_string(rid));
    EXPECT_EQ(group(), local + "-" + std::to_string(group_rid));
    samu *sam = samu_new(frame);
    ASSERT_TRUE(pdb_getsampwnam(sam, "new"));
    EXPECT_EQ(pdb_delete_user(sam), NT_STATUS_OK);
    EXPECT_EQ(pdb_delete_dom_group(group_rid), NT_STATUS_OK);
    EXPECT_EQ(user() + " " + group(), "S-1-22-1-77 S-1-22-2-50");
    memcache_set_global(nullptr);
}

// What the process remembers must not change the answers.
TEST_F(Lookup, WithTheMemoryCache) {
    memcache_set_global(memcache_init(nullptr, 0));
    for (int i = 0; i < 2; i++) {
        dom_sid user, group;
        uid_t id;
        uid_to_sid(user, 1000);
        EXPECT_EQ(dom_sid_string(user), local + "-1000");
        EXPECT_TRUE(sid_to_uid(user, id));
        EXPECT_EQ(id, 1000u);
        EXPECT_FALSE(sid_to_gid(user, id));
        gid_to_sid(group, 50);
        EXPECT_EQ(dom_sid_string(group), "S-1-22-2-50");
        samu *sam = samu_new(frame);
        EXPECT_TRUE(pdb_getsampwnam(sam, "tux"));
        EXPECT_TRUE(pdb_getsampwsid(samu_new(frame), user));
        pdb_set_comment(sam, "new", SAMU_VALUE_CHANGED);
        EXPECT_EQ(pdb_update_sam_account(sam), NT_STATUS_OK);
        samu *again = samu_new(frame);
        EXPECT_TRUE(pdb_getsampwsid(again, user));
        EXPECT_EQ(again->comment, "new");
    }
    memcache_set_global(nullptr);
}
