#include "nsbridge/nsbclient.h"
#include "nsbridge/testing.h"

#include <gtest/gtest.h>

using names = std::vector<std::string>;

static std::string text_field(std::string text) {
    text.resize(256);
    return text;
}
static std::string user_entry(const std::string &name, uint32_t uid) {
    return text_field(name) + text_field("*") + bridge_number(uid) + bridge_number(100) +
           text_field("Full Name") + text_field("/home") + text_field("/bin/sh");
}
static std::string group_entry(const std::string &name, uint32_t members, uint32_t offset) {
    return text_field(name) + text_field("*") + bridge_number(100) + bridge_number(members) +
           bridge_number(offset);
}

TEST(Entries, AUserHasAllFields) {
    bridge_daemon daemon;
    for (uint32_t command : {NSBR_CMD_USER_BY_NAME, NSBR_CMD_USER_BY_UID, NSBR_CMD_USER_BY_SID})
        daemon.answer(command, {.fields = {{8, user_entry("jo", 70000)}}});
    unix_user user;
    ASSERT_EQ(nsbcGetpwnam("jo", user), NSBC_ERR_SUCCESS);
    EXPECT_EQ(daemon.log().back().text(280), "jo");
    EXPECT_EQ(user.pw_name + user.pw_passwd + user.pw_gecos + user.pw_dir + user.pw_shell,
              "jo*Full Name/home/bin/sh");
    EXPECT_EQ(user.pw_uid, 70000u);
    EXPECT_EQ(user.pw_gid, 100u);
    ASSERT_EQ(nsbcGetpwuid(70000, user), NSBC_ERR_SUCCESS);
    EXPECT_EQ(daemon.log().back().get(280), 70000u);
    ASSERT_EQ(nsbcGetpwsid({1, 1, {0, 0, 0, 0, 0, 5}, {7}}, user), NSBC_ERR_SUCCESS);
    EXPECT_EQ(daemon.log().back().text(280), "S-1-5-7");
}

TEST(Entries, ALongNameIsCut) {
    bridge_daemon daemon;
    unix_user user;
    EXPECT_EQ(nsbcGetpwnam(std::string(300, 'x'), user), NSBC_ERR_DOMAIN_NOT_FOUND);
    EXPECT_EQ(daemon.log().back().text(280), std::string(255, 'x'));
}

TEST(Entries, AGroupHasAsManyMembersAsItSaysAndListsBoth) {
    bridge_daemon daemon;
    for (const auto &[count, expected] : {std::pair(3u, names{"a", "b"}), {1u, {"a"}}, {0u, {}}}) {
        daemon.answer(NSBR_CMD_GROUP_BY_NAME,
                      {.fields = {{8, group_entry("staff", count, 0)}}, .extra = "a,b"});
        unix_group group;
        ASSERT_EQ(nsbcGetgrnam("staff", group), NSBC_ERR_SUCCESS);
        EXPECT_EQ(group.gr_name, "staff");
        EXPECT_EQ(group.gr_gid, 100u);
        EXPECT_EQ(group.gr_mem, expected);
    }
}

TEST(Entries, TheGroupsOfAUserMustAllBeThere) {
    bridge_daemon daemon;
    std::vector<gid_t> gids;
    for (const auto &[count, error] : {std::pair(2u, NSBC_ERR_SUCCESS),
                                       {3u, NSBC_ERR_INVALID_RESPONSE},
                                       {0x40000001u, NSBC_ERR_INVALID_RESPONSE}}) {
        daemon.answer(NSBR_CMD_GROUPS_OF_USER, {.fields = {{8, bridge_number(count)}},
                                                .extra = bridge_number(7) + bridge_number(8)});
        EXPECT_EQ(nsbcGetGroups("jo", gids), error) << count;
    }
    EXPECT_EQ(gids, (std::vector<gid_t>{7, 8}));
}

TEST(Entries, UsersComeInBatches) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_USER_ENUM_START, {});
    daemon.answer(NSBR_CMD_USER_ENUM_NEXT, {.fields = {{8, bridge_number(2)}},
                                            .extra = user_entry("a", 1) + user_entry("b", 2)});
    daemon.answer(NSBR_CMD_USER_ENUM_END, {});
    ASSERT_EQ(nsbcSetpwent(), NSBC_ERR_SUCCESS);
    for (const char *name : {"a", "b", "a"}) {
        unix_user user;
        ASSERT_EQ(nsbcGetpwent(user), NSBC_ERR_SUCCESS);
        EXPECT_EQ(user.pw_name, name);
    }
    EXPECT_EQ(daemon.log().back().get(280), 500u);
    ASSERT_EQ(nsbcEndpwent(), NSBC_ERR_SUCCESS);

    for (const auto &[count, error] :
         {std::pair(0u, NSBC_ERR_DOMAIN_NOT_FOUND), {2u, NSBC_ERR_INVALID_RESPONSE}}) {
        daemon.answer(NSBR_CMD_USER_ENUM_NEXT,
                      {.fields = {{8, bridge_number(count)}}, .extra = user_entry("a", 1)});
        unix_user user;
        EXPECT_EQ(nsbcGetpwent(user), error);
    }
    EXPECT_EQ(daemon.commands(), (std::vector<uint32_t>{0, 48, 7, 9, 9, 8, 9, 9}));
}

TEST(Entries, MembersOfGroupsStandBehindAllGroups) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_GROUP_ENUM_START, {});
    const std::string members("a,b\0c\0", 6);
    daemon.answer(NSBR_CMD_GROUP_ENUM_NEXT,
                  {.fields = {{8, bridge_number(4)}},
                   .extra = group_entry("first", 2, 0) + group_entry("second", 1, 4) +
                            group_entry("nobody", 1, 6) + group_entry("beyond", 1, 7) + members});
    ASSERT_EQ(nsbcSetgrent(), NSBC_ERR_SUCCESS);
    unix_group group;
    for (const names &expected : {names{"a", "b"}, {"c"}, {}}) {
        ASSERT_EQ(nsbcGetgrent(group), NSBC_ERR_SUCCESS);
        EXPECT_EQ(group.gr_mem, expected) << group.gr_name;
    }
    EXPECT_EQ(nsbcGetgrent(group), NSBC_ERR_INVALID_RESPONSE);

    daemon.answer(NSBR_CMD_GROUP_LIST_NEXT,
                  {.fields = {{8, bridge_number(1)}}, .extra = group_entry("alone", 2, 0)});
    EXPECT_EQ(nsbcGetgrlist(group), NSBC_ERR_SUCCESS);
    EXPECT_EQ(group.gr_name, "alone");
    EXPECT_EQ(group.gr_mem, names{});
}
