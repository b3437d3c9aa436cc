#include "security/util_sid.h"
#include "security/wellknown.h"

#include <gtest/gtest.h>

static dom_sid S(const char *text) { return dom_sid_parse_hmem(text).value(); }

TEST(UtilSid, Texts) {
    const std::string fifteen = "S-1-5-1-2-3-4-5-6-7-8-9-10-11-12-13-14-15";
    struct {
        std::string text;
        const char *shown; // null: refused
    } cases[] = {{"S-1-5-21-1-2-3-1000", "S-1-5-21-1-2-3-1000"},
                 {"s-1-5-32", "S-1-5-32"},
                 {"S-1-5-", "S-1-5-0"},
                 {"S-1-5-32x", "S-1-5-32"},
                 {"S-1-4294967295-1", "S-1-4294967295-1"},
                 {fifteen + "-16", fifteen.c_str()},
                 {"S-1-5", nullptr},
                 {"S-1", nullptr},
                 {"X-1-5", nullptr}};
    for (auto &c : cases) {
        auto sid = string_sid_hmem(c.text);
        ASSERT_EQ(sid.has_value(), c.shown != nullptr) << c.text;
        if (sid) {
            EXPECT_EQ(sid_string_hmem(*sid), c.shown);
        }
    }
}

TEST(UtilSid, PeekCheckRid) {
    uint32_t rid = 7;
    EXPECT_FALSE(sid_peek_check_rid(S("S-1-5-32"), S("S-1-5-32-544-1"), rid));
    EXPECT_EQ(rid, 7u);
    EXPECT_TRUE(sid_peek_check_rid(S("S-1-5-32"), S("S-1-5-32-544"), rid));
    EXPECT_EQ(rid, 544u);
    EXPECT_FALSE(sid_peek_check_rid(S("S-1-5-21"), S("S-1-5-32-544"), rid));
    EXPECT_EQ(rid, 0xFFFFFFFFu);
}

TEST(UtilSid, BinaryForm) {
    dom_sid sid = S("S-1-5-21-1-2-3"), back;
    DATA_BLOB bytes = {1, 4, 0, 0, 0, 0, 0, 5, 21, 0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0};
    DATA_BLOB out(24);
    ASSERT_TRUE(sid_linearize(out, sid));
    EXPECT_EQ(out, bytes);
    EXPECT_FALSE(sid_linearize(std::span(out).first(23), sid));
    EXPECT_EQ(sid_binstring_hex(S("S-1-5-18")), "010100000000000512000000");
    EXPECT_EQ(sid_binstring(S("S-1-5")), "\\01\\00\\00\\00\\00\\00\\00\\05");
    ASSERT_TRUE(sid_parse(bytes, back));
    EXPECT_EQ(back, sid);
    EXPECT_FALSE(sid_parse(std::span(bytes).first(23), back));
    EXPECT_FALSE(sid_parse(std::span(bytes).first(7), back));
    bytes.resize(200);
    bytes[1] = 16;
    EXPECT_FALSE(sid_parse(bytes, back));
}

TEST(UtilSid, MappableAndTypes) {
    EXPECT_TRUE(non_mappable_sid(S("S-1-5-32-544")));
    EXPECT_TRUE(non_mappable_sid(S("S-1-5-18")));
    EXPECT_FALSE(non_mappable_sid(S("S-1-5-21-1-2-3-500")));
    EXPECT_STREQ(sid_type_lookup(SID_NAME_USER), "User");
    EXPECT_STREQ(sid_type_lookup(SID_NAME_COMPUTER), "Computer");
    EXPECT_STREQ(sid_type_lookup(0), "SID *TYPE* is INVALID");
    EXPECT_STREQ(sid_type_lookup(10), "SID *TYPE* is INVALID");
}

TEST(WellKnown, SidsToNames) {
    struct {
        const char *sid, *domain, *name; // name null: not found
    } cases[] = {{"S-1-5-18", "NT Authority", "SYSTEM"},
                 {"S-1-1-0", "", "Everyone"},
                 {"S-1-5-7", "NT Authority", "AnonymousLogon"},
                 {"S-1-5-5", "NT Authority", nullptr},
                 {"S-1-5-32-544", "-", nullptr},
                 {"S-1-5", "-", nullptr}};
    for (auto &c : cases) {
        std::string domain = "-", name;
        EXPECT_EQ(lookup_wellknown_sid(S(c.sid), domain, name), c.name != nullptr) << c.sid;
        EXPECT_EQ(domain, c.domain) << c.sid;
        EXPECT_EQ(name, c.name ? c.name : "");
    }
}

TEST(WellKnown, NamesToSids) {
    for (const char *name : {"anonymous logon", "ANONYMOUSLOGON"}) {
        dom_sid sid;
        std::string domain;
        ASSERT_TRUE(lookup_wellknown_name(name, sid, domain)) << name;
        EXPECT_EQ(sid, global_sid_Anonymous);
        EXPECT_EQ(domain, "NT Authority");
    }
    uint32_t rid = 0;
    EXPECT_TRUE(lookup_builtin_name("administrators", rid));
    EXPECT_EQ(rid, 544u);
    std::string name;
    EXPECT_TRUE(lookup_builtin_rid(553, name));
    EXPECT_EQ(name, "RAS Servers");
    EXPECT_FALSE(lookup_builtin_rid(555, name));
}

TEST(WellKnown, Domains) {
    EXPECT_TRUE(sid_check_is_builtin(S("S-1-5-32")));
    EXPECT_TRUE(sid_check_is_in_builtin(S("S-1-5-32-544")));
    EXPECT_FALSE(sid_check_is_in_builtin(S("S-1-5-32-544-1")));
    EXPECT_TRUE(sid_check_is_in_wellknown_domain(S("S-1-1")));
    EXPECT_FALSE(sid_check_is_in_wellknown_domain(S("S-1-5-21-1-2-3")));
    dom_sid sid;
    ASSERT_TRUE(uid_to_unix_users_sid(1000, sid));
    EXPECT_EQ(dom_sid_string(sid), "S-1-22-1-1000");
    EXPECT_TRUE(sid_check_is_in_unix_users(sid));
    EXPECT_FALSE(sid_check_is_in_unix_groups(sid));
}
