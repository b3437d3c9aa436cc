/*
 * Runs xdir_match_msg on one fixed record, with the filter varied in one table and the base and
 * scope in the other. The fixture parses filter and base anew for each call and gathers debug
 * messages, so that a test can check the log as well as the result.
 */
#include "xdir/xdir_module.h"

#include <gtest/gtest.h>

namespace {

struct match_test : testing::Test {
    xdir_context *context = xdir_init(nullptr);
    std::string log;
    xdir_message msg{xdir_dn_explode("cn=a,dc=x"),
                     {{0, "objectClass", {"GROUPMAP"}},
                      {0, "cn", {"aaa", "Domain Users"}},
                      {0, "uidNumber", {"5", "12"}},
                      {0, "flags", {"14"}},
                      {0, "small", {"12"}},
                      {0, "negative", {"-2147483646"}}}};
    match_test() {
        xdir_set_debug(*context, [this](int, const std::string &text) { log += text; });
        // Compared as plain text, 12 would come before 4, and (uidNumber<=4) would hold.
        xdir_set_attrib_handler_syntax(*context, "uidNumber", XDIR_SYNTAX_INTEGER);
    }
    ~match_test() override { hmem_free(context); }

    int match(const char *filter, const char *base = nullptr, int scope = XDIR_SCOPE_SUBTREE) {
        // Null and empty bases differ: null is passed on as no base, which skips the scope test,
        // while "" becomes a DN to test against.
        auto dn = xdir_dn_new(*context, base);
        return xdir_match_msg(*context, msg, xdir_parse_tree(filter).value(), base ? &*dn : nullptr,
                              scope);
    }
};

TEST_F(match_test, filters) {
    std::pair<const char *, int> cases[] = {
        {"(objectClass=groupMap)", 1},
        {"(cn=DOMAIN  users)", 1},
        {"(cn=b)", 0},
        {"(sn=b)", 0},
        {"(distinguishedName=CN=A,DC=X)", 1},
        {"(dn=cn=b,dc=x)", 0},
        {"(dn=nonsense)", 0},
        {"(dn=*)", 1},
        {"(cn=*)", 1},
        {"(sn=*)", 0},
        {"(uidNumber>=10)", 1},
        {"(uidNumber>=13)", 0},
        {"(uidNumber<=10)", 1},
        {"(uidNumber<=4)", 0},
        {"(cn~=aaa)", 0},
        {"(&(cn=aaa)(sn=*))", 0},
        {"(|(sn=*)(cn=aaa))", 1},
        {"(!(cn=aaa))", 0},
        {"(cn=do*users)", 1},
        {"(cn=dom*n u*s)", 1},
        {"(cn=*use*)", 1},
        {"(cn=*main)", 0},
        {"(cn=main*)", 0},
        {"(cn=users*domain)", 0},
        {"(cn=*aa)", 0}, // the last occurrence is looked for in whole steps
        {"(cn=*a)", 1},
        {"(cn=*\\20)", 1},
        {"(flags:1.2.840.113556.1.4.803:=6)", 1},
        {"(small:1.2.840.113556.1.4.803:=6)", 0},
        {"(small:1.2.840.113556.1.4.804:=6)", 1},
        {"(negative:1.2.840.113556.1.4.803:=2)", 1},
        {"(cn:dn:1.2.3:=x)", -1},
        {"(cn:1.2.3:=x)", -1},
        {"(!(cn:dn:1.2.3:=x))", 0},
        {"(&(cn:1.2.3:=x)(cn=aaa))", 1},
    };
    for (auto [filter, wanted] : cases)
        EXPECT_EQ(match(filter), wanted) << filter;
    // The dn flag is looked at before the rule id, so cn:dn:1.2.3 logs this message and not the
    // one about an unknown rule.
    EXPECT_NE(log.find("xdir: dnAttributes extended match not supported yet"), log.npos);
}

TEST_F(match_test, scopes) {
    // The record has two components. The empty base has none, so the record is in its subtree but
    // not one level below it; cn=b,cn=a,dc=x is longer than the record and fits in no scope.
    struct {
        const char *base;
        int at_base, one_level, subtree;
    } cases[] = {
        {"cn=A,dc=X", 1, 0, 1}, {"dc=x", 0, 1, 1},           {"", 0, 0, 1},
        {"dc=y", 0, 0, 0},      {"cn=b,cn=a,dc=x", 0, 0, 0},
    };
    for (auto [base, at_base, one_level, subtree] : cases) {
        // The empty filter lets this record through, so the scope alone decides.
        EXPECT_EQ(match("", base, XDIR_SCOPE_BASE), at_base) << base;
        EXPECT_EQ(match("", base, XDIR_SCOPE_ONELEVEL), one_level) << base;
        EXPECT_EQ(match("", base, XDIR_SCOPE_SUBTREE), subtree) << base;
    }
}

} // namespace
