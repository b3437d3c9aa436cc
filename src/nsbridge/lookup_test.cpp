#include "nsbridge/nsbclient.h"
#include "nsbridge/testing.h"

#include <gtest/gtest.h>

using names = std::vector<std::string>;

static nsbcDomainSid sid_of(const char *text) {
    nsbcDomainSid sid;
    EXPECT_EQ(nsbcStringToSid(text, sid), NSBC_ERR_SUCCESS) << text;
    return sid;
}

TEST(SidText, OnlyWholeNumbersThatFitAreRead) {
    const std::string fifteen = "S-1-5-1-2-3-4-5-6-7-8-9-10-11-12-13-14-4294967295";
    for (const auto &[text, again] : std::initializer_list<std::pair<std::string, std::string>>{
             {"S-1-5-21-1-2-3-500", "S-1-5-21-1-2-3-500"},
             {"s-1-5-21", "S-1-5-21"},
             {"S-1-5-", "S-1-5"},
             {"S-1-5-21-", "S-1-5-21"},
             {fifteen, fifteen}})
        EXPECT_EQ(nsbcSidToString(sid_of(text.c_str())), again);

    for (const auto &[text, error] : std::initializer_list<std::pair<std::string, nsbcErr>>{
             {"", NSBC_ERR_INVALID_PARAM},
             {"X-1-5-1", NSBC_ERR_INVALID_PARAM},
             {"S1-5-1", NSBC_ERR_INVALID_PARAM},
             {"S-1-5", NSBC_ERR_INVALID_SID},
             {"S-0-5-1", NSBC_ERR_INVALID_SID},
             {"S--5-1", NSBC_ERR_INVALID_SID},
             {"S-257-5-1", NSBC_ERR_INVALID_SID},
             {"S-1-4294967296-1", NSBC_ERR_INVALID_SID},
             {"S-1-5--1", NSBC_ERR_INVALID_SID},
             {"S-1-5-21-4294967796", NSBC_ERR_INVALID_SID},
             {"S-1-5-21 ", NSBC_ERR_INVALID_SID},
             {"S-1-5- 21", NSBC_ERR_INVALID_SID},
             {fifteen + "-1", NSBC_ERR_INVALID_SID}}) {
        nsbcDomainSid sid;
        EXPECT_EQ(nsbcStringToSid(text, sid), error) << text;
    }
}

TEST(GuidText, TwoFormsAreRead) {
    const std::string text = "12345678-9abc-def0-0123-456789abcdef";
    for (const std::string &form : {text, "{" + text + "}"}) {
        nsbcGuid guid;
        EXPECT_EQ(nsbcStringToGuid(form, guid), NSBC_ERR_SUCCESS);
        EXPECT_EQ(nsbcGuidToString(guid), text);
    }
    nsbcGuid guid;
    for (const char *other : {"1234", "123456789abcdef00123456789abcdef", "0123456789abcdef"})
        EXPECT_EQ(nsbcStringToGuid(other, guid), NSBC_ERR_UNKNOWN_FAILURE) << other;
}

TEST(Lookup, ANameHasASidAndASidAName) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_LOOKUP_NAME, {.fields = {{8, "S-1-5-21-7"}, {264, bridge_number(2)}}});
    nsbcDomainSid sid;
    nsbcSidType type;
    ASSERT_EQ(nsbcLookupName("DOM", "staff", sid, type), NSBC_ERR_SUCCESS);
    EXPECT_EQ(daemon.log().back().text(280), "DOM");
    EXPECT_EQ(daemon.log().back().text(536), "staff");
    EXPECT_EQ(nsbcSidToString(sid), "S-1-5-21-7");
    EXPECT_STREQ(nsbcSidTypeString(type), "SID_DOM_GROUP");

    daemon.answer(NSBR_CMD_LOOKUP_SID,
                  {.fields = {{8, "DOM"}, {264, "staff"}, {520, bridge_number(10)}}});
    std::string domain, name;
    ASSERT_EQ(nsbcLookupSid(sid, &domain, &name, &type), NSBC_ERR_SUCCESS);
    EXPECT_EQ(daemon.log().back().text(280), "S-1-5-21-7");
    EXPECT_EQ(domain + "\\" + name, "DOM\\staff");
    EXPECT_STREQ(nsbcSidTypeString(type), "Unknown type");
    EXPECT_EQ(nsbcLookupSid(sid, nullptr, nullptr, nullptr), NSBC_ERR_SUCCESS);
}

TEST(Lookup, RidsHaveNamesAndTypes) {
    bridge_daemon daemon;
    const auto look_up = [&](const std::string &lines) {
        daemon.answer(NSBR_CMD_LOOKUP_RIDS, {.fields = {{8, "DOM"}}, .extra = lines});
        std::string domain;
        names found;
        std::vector<nsbcSidType> types;
        const nsbcErr error =
            nsbcLookupRids(sid_of("S-1-5-21"), {500, UINT32_MAX}, domain, found, types);
        for (size_t i = 0; i < found.size(); i++)
            domain += " " + found[i] + "=" + std::to_string(types[i]);
        return error ? nsbcErrorString(error) : domain;
    };
    EXPECT_EQ(look_up("1 root\n2 all of them\n"), "DOM root=1 all of them=2");
    EXPECT_EQ(daemon.log().back().extra, std::string("500\n4294967295\n\0", 16));
    for (const char *lines : {"", "1 root\n", "1 root\n2 all", "1 root\n\n", "1 root\n2\n",
                              "1 a\n2 b\n3 c\n", "x a\n2 b\n"})
        EXPECT_EQ(look_up(lines), "NSBC_ERR_INVALID_RESPONSE") << lines;
}

TEST(Lookup, SidsComeOneOnALine) {
    bridge_daemon daemon;
    const nsbcDomainSid domain = sid_of("S-1-5-21");
    const auto count = [](uint32_t n) {
        return std::map<size_t, std::string>{{8, bridge_number(n)}};
    };
    const std::string lines = "S-1-5-32-544\nS-1-5-32-545\n";
    daemon.answer(NSBR_CMD_USER_SIDS, {.fields = count(1), .extra = lines});
    daemon.answer(NSBR_CMD_USER_DOMAIN_GROUPS, {.fields = count(2), .extra = lines});
    daemon.answer(NSBR_CMD_SID_ALIASES, {.fields = count(2), .extra = lines});
    std::vector<nsbcDomainSid> sids;
    EXPECT_EQ(nsbcLookupUserSids(domain, false, sids), NSBC_ERR_SUCCESS);
    EXPECT_EQ(sids, std::vector{sid_of("S-1-5-32-544")});
    EXPECT_EQ(nsbcLookupUserSids(domain, true, sids), NSBC_ERR_SUCCESS);
    EXPECT_EQ(sids.size(), 2u);
    std::vector<uint32_t> rids;
    EXPECT_EQ(nsbcGetSidAliases(domain, sids, rids), NSBC_ERR_SUCCESS);
    EXPECT_EQ(daemon.log().back().extra, lines);
    EXPECT_EQ(rids, (std::vector<uint32_t>{544, 545}));

    for (const auto &[n, extra, error] :
         std::initializer_list<std::tuple<uint32_t, std::string, nsbcErr>>{
             {1, "", NSBC_ERR_INVALID_RESPONSE},
             {UINT32_MAX, lines, NSBC_ERR_INVALID_RESPONSE},
             {1, "S-1-5-32-544", NSBC_ERR_INVALID_RESPONSE},
             {1, "S-1-5-\n", NSBC_ERR_INVALID_RESPONSE},
             {1, "S-1-5\n", NSBC_ERR_INVALID_SID}}) {
        daemon.answer(NSBR_CMD_SID_ALIASES, {.fields = count(n), .extra = extra});
        EXPECT_EQ(nsbcGetSidAliases(domain, {}, rids), error) << n << extra;
    }
    EXPECT_EQ(rids.size(), 2u); // untouched
}

TEST(Lookup, ListsAreSplitAtCommas) {
    bridge_daemon daemon;
    names found = {"old"};
    daemon.answer(NSBR_CMD_LIST_USERS, {});
    EXPECT_EQ(nsbcListUsers("", found), NSBC_ERR_SUCCESS);
    EXPECT_EQ(found, names{});
    daemon.answer(NSBR_CMD_LIST_GROUPS, {.extra = std::string("staff,games\0,ghosts", 19)});
    EXPECT_EQ(nsbcListGroups("DOM", found), NSBC_ERR_SUCCESS);
    EXPECT_EQ(found, (names{"staff", "games"}));
    EXPECT_EQ(daemon.log().back().text(24), "DOM");
}

TEST(Lookup, AUserIsDisplayedWithTheFullName) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_SID_TO_UID, {.fields = {{8, bridge_number(70000)}}});
    daemon.answer(NSBR_CMD_USER_BY_UID, {.fields = {{8, "jo"}, {8 + 520, "Jo Doe"}}});
    for (const auto &[type, expected] : {std::pair(1, "Jo Doe"), {2, "jo"}}) {
        daemon.answer(NSBR_CMD_LOOKUP_SID,
                      {.fields = {{8, "DOM"}, {264, "jo"}, {520, bridge_number(uint32_t(type))}}});
        std::string domain, name;
        nsbcSidType found;
        EXPECT_EQ(nsbcGetDisplayName(sid_of("S-1-5-21-1"), domain, name, found), NSBC_ERR_SUCCESS);
        EXPECT_EQ(name, expected);
    }
}
