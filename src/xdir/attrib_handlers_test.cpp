#include "xdir/xdir_module.h"

#include <gtest/gtest.h>

namespace {

struct attributes_test : testing::Test {
    xdir_context *context = xdir_init(nullptr);
    ~attributes_test() override { hmem_free(context); }

    std::string canonical(const char *syntax, const std::string &value) {
        return xdir_attrib_handler_syntax(*context, syntax)
            ->canonicalise(*context, value)
            .value_or("(none)");
    }
    int compare(const char *syntax, const std::string &a, const std::string &b) {
        int difference = xdir_attrib_handler_syntax(*context, syntax)->comparison(*context, a, b);
        return difference < 0 ? -1 : difference > 0;
    }
};

TEST_F(attributes_test, canonical_forms) {
    struct {
        const char *syntax, *value, *wanted;
    } cases[] = {
        {XDIR_SYNTAX_INTEGER, "0x10", "16"},
        {XDIR_SYNTAX_INTEGER, "010", "8"},
        {XDIR_SYNTAX_INTEGER, "12abc", "(none)"},
        {XDIR_SYNTAX_OCTET_STRING, " a ", " a "},
        // Keys of stored records are made from these odd forms.
        {XDIR_SYNTAX_DIRECTORY_STRING, "A  B", "A BB"},
        {XDIR_SYNTAX_DIRECTORY_STRING, "A   B", "A B B"},
        {XDIR_SYNTAX_DIRECTORY_STRING, "A  B  C", "A B CCC"},
        {XDIR_SYNTAX_DIRECTORY_STRING, "  Domain  Users ", "DOMAIN USERSS"},
        {XDIR_SYNTAX_DIRECTORY_STRING, "b\xC3\xBCro", "B\xC3\xBCRO"},
        {XDIR_SYNTAX_DIRECTORY_STRING, "   ", ""},
        {XDIR_SYNTAX_DN, "cn=a, rid=b", "CN=A,RID=b"},
        {XDIR_SYNTAX_DN, "a", "(none)"},
        {XDIR_SYNTAX_UTC_TIME, "20240229123456Z", "20240229123456.0Z"},
    };
    for (auto [syntax, value, wanted] : cases)
        EXPECT_EQ(canonical(syntax, value), wanted) << value;
}

TEST_F(attributes_test, comparisons) {
    struct {
        const char *syntax, *a, *b;
        int wanted;
    } cases[] = {
        {XDIR_SYNTAX_INTEGER, "10", "9", 1},
        {XDIR_SYNTAX_INTEGER, "0", "4294967296", -1},
        {XDIR_SYNTAX_OCTET_STRING, "b", "aa", -1}, // by length first
        {XDIR_SYNTAX_OCTET_STRING, "a", "\xC3", -1},
        {XDIR_SYNTAX_DIRECTORY_STRING, " Domain Users", "DOMAIN  USERS  ", 0},
        {XDIR_SYNTAX_DIRECTORY_STRING, "abc", "ABD", -1},
        {XDIR_SYNTAX_DIRECTORY_STRING, "a b", "ab", -1},
        {XDIR_SYNTAX_DIRECTORY_STRING, "b\xC3\xBC  ro", "B\xC3\xBC RO", 0},
        {XDIR_SYNTAX_DN, "cn=a,dc=b", "CN=A, DC=B", 0},
        {XDIR_SYNTAX_UTC_TIME, "20240229123456Z", "20240229123457Z", -1},
    };
    for (auto [syntax, a, b, wanted] : cases) {
        EXPECT_EQ(compare(syntax, a, b), wanted) << a << " and " << b;
        EXPECT_EQ(compare(syntax, b, a), -wanted) << b << " and " << a;
    }
}

TEST_F(attributes_test, a_class_equals_those_below_it) {
    xdir_subclass_add(*context, "top", "person");
    xdir_subclass_add(*context, "person", "user");
    xdir_subclass_add(*context, "user", "top"); // a loop must end
    EXPECT_EQ(compare(XDIR_SYNTAX_OBJECTCLASS, "Top", "USER"), 0);
    EXPECT_NE(compare(XDIR_SYNTAX_OBJECTCLASS, "top", "group"), 0);
    xdir_subclass_remove(*context, "person");
    EXPECT_NE(compare(XDIR_SYNTAX_OBJECTCLASS, "top", "user"), 0);
    EXPECT_EQ(compare(XDIR_SYNTAX_OBJECTCLASS, "user", "person"), 0);
}

TEST_F(attributes_test, code_comes_before_the_database_and_star_last) {
    auto canonicalise = [&](const char *name, const char *value) {
        return xdir_attrib_handler(*context, name).canonicalise(*context, value);
    };
    auto handler = [&](const char *name, const char *syntax) {
        auto copy = *xdir_attrib_handler_syntax(*context, syntax);
        copy.name = name;
        return copy;
    };
    EXPECT_EQ(canonicalise("ntName", "a"), "a");
    EXPECT_EQ(canonicalise("CN", "a"), "A");
    context->database_rules.handlers = {handler("*", XDIR_SYNTAX_INTEGER),
                                        handler("cn", XDIR_SYNTAX_INTEGER),
                                        handler("ntName", XDIR_SYNTAX_DIRECTORY_STRING)};
    EXPECT_EQ(canonicalise("CN", "a"), "A");
    EXPECT_EQ(canonicalise("NTNAME", "a"), "A");
    EXPECT_EQ(canonicalise("other", "0x10"), "16");
    xdir_remove_attrib_handler(*context, "other"); // takes the "*"
    EXPECT_EQ(canonicalise("other", "0x10"), "0x10");
    EXPECT_EQ(canonicalise("NTNAME", "a"), "A");
}

TEST_F(attributes_test, names) {
    for (auto name : {"@IDXATTR", "cn-1", "*", "a"})
        EXPECT_TRUE(xdir_valid_attr_name(name)) << name;
    for (auto name : {"", "1cn", "c_n", "-a", "**", "\xC3\xBC"})
        EXPECT_FALSE(xdir_valid_attr_name(name)) << name;
    EXPECT_EQ(xdir_attr_cmp("objectClass", "OBJECTCLASS"), 0);
    EXPECT_LT(xdir_attr_cmp("a", "ab"), 0);
    EXPECT_EQ(xdir_attr_dn("DN"), 0);
    EXPECT_EQ(xdir_attr_dn("cn"), -1);
}

} // namespace
