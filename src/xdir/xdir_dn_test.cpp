/*
 * Checks distinguished names from text to components and back, then folding, comparison and the
 * building of names from others. Each test gets its own context from the fixture, and most build
 * their input with the fixture's dn(), which reads a text that must be valid. Reading is tested
 * with tables of accepted and refused texts, and writing by a round trip that tries every byte
 * value. The comparison tests rely on the attribute rules that xdir_init leaves in the context.
 */
#include "xdir/xdir_module.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

namespace {

struct dn_test : testing::Test {
    xdir_context *context = xdir_init(nullptr);
    ~dn_test() override { hmem_free(context); }

    // value() throws when the text is no DN, so a mistake in a test's own input fails that test
    // instead of going on with an empty name.
    xdir_dn dn(std::string_view text) { return xdir_dn_explode(text).value(); }
};

TEST_F(dn_test, reads_names_and_values) {
    using components = std::vector<std::pair<std::string, std::string>>;
    // Raw strings show the backslashes just as the parser gets them. The cases cover blanks around
    // names and values, ";" as separator, a separator at the end, hex escapes, and quotes, inside
    // which "\0" stays two characters.
    std::pair<std::string, components> cases[] = {
        {"", {}},
        {"UID=jsmith,DC=example,DC=net", {{"UID", "jsmith"}, {"DC", "example"}, {"DC", "net"}}},
        {" cn = a b ;\ndc=b ", {{"cn", "a b"}, {"dc", "b"}}},
        {"cn=a,", {{"cn", "a"}}},
        {R"(CN=James \"Jim\" Smith\, III,DC=net)",
         {{"CN", "James \"Jim\" Smith, III"}, {"DC", "net"}}},
        {R"(CN=Before\0dAfter)", {{"CN", "Before\rAfter"}}},
        {R"(CN=Lu\C4\8Di\C4\87)", {{"CN", "Lu\xC4\x8Di\xC4\x87"}}},
        {R"(cn="a,b\0" ,dc=c)", {{"cn", R"(a,b\0)"}, {"dc", "c"}}},
        {R"(a=a\\,dc=c)", {{"a", "a\\"}, {"dc", "c"}}},
        {R"(a=a\\\,dc,dc=c)", {{"a", "a\\,dc"}, {"dc", "c"}}},
        {"@INDEX:A:b=c,d", {{"@SPECIAL", "@INDEX:A:b=c,d"}}},
    };
    for (auto &[text, wanted] : cases) {
        auto dn = xdir_dn_explode(text);
        ASSERT_TRUE(dn) << text;
        components read;
        // The components have no comparison of their own, so they are copied into pairs that
        // EXPECT_EQ can compare.
        for (auto &component : dn->components)
            read.emplace_back(component.name, component.value);
        EXPECT_EQ(read, wanted) << text;
    }
}

TEST_F(dn_test, refuses_what_is_no_name) {
    // Most entries break one rule each: a missing or empty value, a bad name, a bare special
    // character, an unfinished escape or an open quote. " @a=b" is refused only for its leading
    // blank, as "@a=b" would be kept whole.
    for (std::string text : {"cn",
                             "cn=",
                             "cn=,dc=b",
                             "cn=a,dc=",
                             "cn=a,,dc=b",
                             "cn= ,dc=b",
                             "=a",
                             "1cn=a",
                             "c_n=a",
                             " @SPECIAL=a",
                             " @a=b",
                             "cn=a+b",
                             "cn=a=b",
                             "cn=a\\gb",
                             "cn=a\\4",
                             "cn=a\\4 b",
                             "cn=a\\ b",
                             "cn=a\\",
                             "cn=\"a",
                             "cn=\"a\"b",
                             "cn=\"\"",
                             "<GUID=1>",
                             "OU=Sales+CN=J.  Smith,DC=example,DC=net",
                             "1.3.6.1.4.1.1466.0=#04024869"})
        EXPECT_FALSE(xdir_dn_explode(text)) << text;
    // The form refused by xdir_dn_explode above is taken by this function, in lower case too.
    EXPECT_TRUE(xdir_dn_is_special(*xdir_dn_explode_or_special("<guid=1>")));
}

TEST_F(dn_test, every_value_survives_its_text) {
    // Blanks, newlines and backslashes at the ends are where trimming and escaping meet. The
    // suffix s keeps the zero byte, which would otherwise end the literal.
    std::vector<std::string> values = {" ",     "  a  ", "\na\n", "a\\", "\\",
                                       "\"a\"", "#a",    "a\0b"s, "\t"};
    // Puts each byte at both ends of a value, where the first and last positions have rules of
    // their own. An int counter is needed, as a char could not reach 256.
    for (int c = 0; c < 256; ++c)
        values.push_back(std::string{char(c), 'x', char(c)});
    for (auto &value : values) {
        // The second component puts a separator behind the value. A backslash left unescaped at
        // the value's end would swallow it, and the count of 2 would not come out.
        xdir_dn dn{{{"cn", value}, {"dc", "x"}}};
        auto text = xdir_dn_linearize(dn);
        ASSERT_TRUE(text);
        auto back = xdir_dn_explode(*text);
        ASSERT_TRUE(back) << *text;
        EXPECT_EQ(back->components[0].value, value) << *text;
        EXPECT_EQ(back->components.size(), 2u) << *text;
    }
    EXPECT_EQ(xdir_dn_linearize({{{"cn", "a,b"}}}), "cn=a\\,b");
    EXPECT_EQ(xdir_dn_linearize({{{"cn", ""}}}), std::nullopt);
}

TEST_F(dn_test, folds_by_the_rules_of_each_attribute) {
    // The value of "cn" is folded while that of "rid" keeps its case; both names go into upper
    // case.
    EXPECT_EQ(xdir_dn_linearize_casefold(*context, dn("cn=a b,rid=x")), "CN=A B,RID=x");
    EXPECT_EQ(xdir_dn_linearize_casefold(*context, dn("@attributes")), "@attributes");
    EXPECT_EQ(xdir_dn_cmp(*context, "cn=a,dc=B", "CN=A,DC=b"), 0);
    EXPECT_NE(xdir_dn_cmp(*context, "rid=a", "rid=A"), 0);
    EXPECT_NE(xdir_dn_cmp(*context, "rid=a", "nonsense"), 0);
}

TEST_F(dn_test, knows_what_lies_below) {
    EXPECT_EQ(xdir_dn_compare_base(*context, dn("dc=com"), dn("cn=x,dc=COM")), 0);
    EXPECT_EQ(xdir_dn_compare_base(*context, dn(""), dn("cn=x")), 0);
    EXPECT_NE(xdir_dn_compare_base(*context, dn("cn=x"), dn("")), 0);
    EXPECT_NE(xdir_dn_compare_base(*context, dn("cn=x,dc=com"), dn("dc=com")), 0);
    // Matching begins at the back, so "dc=com" at the front does not count: "org" is what meets
    // "com".
    EXPECT_NE(xdir_dn_compare_base(*context, dn("dc=com"), dn("dc=com,dc=org")), 0);
    EXPECT_NE(xdir_dn_compare(*context, dn("dc=com"), dn("cn=x,dc=com")), 0);
}

TEST_F(dn_test, builds_names_from_others) {
    // Lets the tests compare one text or nullopt, whether the building or the writing gave none.
    auto text = [](const std::optional<xdir_dn> &dn) {
        return dn ? xdir_dn_linearize(*dn) : std::nullopt;
    };
    xdir_dn abc = dn("a=1,b=2,c=3"), old_base = dn("c=3"), new_base = dn("d=4,e=5");
    EXPECT_EQ(text(xdir_dn_get_parent(abc)), "b=2,c=3");
    EXPECT_EQ(text(xdir_dn_get_parent(old_base)), std::nullopt);
    EXPECT_EQ(text(xdir_dn_copy(dn(""))), std::nullopt);
    // Looks at the component directly, because the two empty ones in front have no text.
    EXPECT_EQ(xdir_dn_copy_partial(old_base, 3)->components[2].name, "c");
    EXPECT_EQ(text(xdir_dn_copy_rebase(abc, &old_base, &new_base)), "a=1,b=2,d=4,e=5");
    EXPECT_EQ(text(xdir_dn_string_compose(new_base, "c=%d", 3)), "c=3,d=4,e=5");
    EXPECT_EQ(text(xdir_dn_build_child("cn", "x,y", old_base)), "cn=x\\,y,c=3");
    EXPECT_EQ(text(xdir_dn_build_child("1", "x", old_base)), std::nullopt);
    EXPECT_EQ(text(xdir_dn_new_fmt(*context, "rid=%u,domain=%s", 513u, "S-1")),
              "rid=513,domain=S-1");
    EXPECT_EQ(xdir_dn_set_component(abc, 1, "x", "y"), 0);
    // 80 is the value of XDIR_OTHER. Index 3 is one past the last component, and the next line
    // shows that the failed call changed nothing.
    EXPECT_EQ(xdir_dn_set_component(abc, 3, "x", "y"), 80);
    EXPECT_EQ(text(abc), "a=1,x=y,c=3");
}

TEST_F(dn_test, canonical_form_is_domain_and_path) {
    std::pair<const char *, const char *> cases[] = {
        {"cn=users,dc=example,dc=com", "example.com/users"},
        {"ou=a,cn=b,dc=x", "x/b/a"},
        {"dc=example,dc=com", "example.com/"},
        {"", ""},
    };
    for (auto [text, wanted] : cases)
        EXPECT_EQ(xdir_dn_canonical_string(dn(text)), wanted);
    // Only the last separator differs from the plain form.
    EXPECT_EQ(xdir_dn_canonical_ex_string(dn("cn=users,dc=example,dc=com")), "example.com\nusers");
}

} // namespace
