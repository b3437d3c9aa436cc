#include "base/dom_sid.h"

#include <gtest/gtest.h>

static dom_sid S(const char *text) { return dom_sid_parse_hmem(text).value(); }

TEST(DomSid, Texts) {
    const std::string fifteen = "S-1-5-1-2-3-4-5-6-7-8-9-10-11-12-13-14-15";
    struct {
        std::string text;
        const char *shown; // null: refused
    } cases[] = {{"S-1-5-32-544", "S-1-5-32-544"},
                 {"s-1-5-21-4294967295", "S-1-5-21-4294967295"},
                 {"S-1-5", "S-1-5"},
                 {"S-1-5-21-1-2-3x", "S-1-5-21-1-2-3"},
                 {"S-1-4294967295-1", "S-1-2147483647-1"},
                 {fifteen, fifteen.c_str()},
                 {fifteen + "-16", nullptr},
                 {"S-1-", nullptr},
                 {"S-1-5-", nullptr},
                 {"S-1-5--1", nullptr},
                 {"X-1-5", nullptr},
                 {"", nullptr}};
    for (auto &c : cases) {
        auto sid = dom_sid_parse_hmem(c.text);
        ASSERT_EQ(sid.has_value(), c.shown != nullptr) << c.text;
        if (sid) {
            EXPECT_EQ(dom_sid_string(*sid), c.shown);
        }
    }
    EXPECT_EQ(dom_sid_string(std::optional<dom_sid>()), "(NULL SID)");
}

TEST(DomSid, Order) {
    EXPECT_GT(dom_sid_compare(S("S-1-5-21-10"), S("S-1-5-21-9")), 0);
    EXPECT_LT(dom_sid_compare(S("S-1-5-21"), S("S-1-5-21-9")), 0);
    EXPECT_GT(dom_sid_compare(S("S-1-5-32"), S("S-1-1-32")), 0);
    dom_sid junk = S("S-1-5-32");
    junk.sub_auths[7] = 99; // beyond the count
    EXPECT_EQ(junk, S("S-1-5-32"));
}

TEST(DomSid, DomainsAndRids) {
    dom_sid builtin = S("S-1-5-32"), admins = S("S-1-5-32-544");
    EXPECT_TRUE(dom_sid_in_domain(builtin, admins));
    EXPECT_TRUE(dom_sid_in_domain(builtin, builtin));
    EXPECT_FALSE(dom_sid_in_domain(admins, builtin));
    EXPECT_FALSE(dom_sid_in_domain(S("S-1-1-32"), admins));

    EXPECT_EQ(dom_sid_add_rid(builtin, 544), admins);
    dom_sid full = S("S-1-5-1-2-3-4-5-6-7-8-9-10-11-12-13-14-15");
    EXPECT_EQ(dom_sid_add_rid(full, 16), std::nullopt);

    dom_sid domain;
    uint32_t rid = 0;
    EXPECT_EQ(dom_sid_split_rid(admins, &domain, &rid), NT_STATUS_OK);
    EXPECT_EQ(domain, builtin);
    EXPECT_EQ(rid, 544u);
    EXPECT_EQ(dom_sid_split_rid(S("S-1-5"), &domain, &rid), NT_STATUS_INVALID_PARAMETER);
}
