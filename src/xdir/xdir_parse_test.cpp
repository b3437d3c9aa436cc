/*
 * Checks filter parsing mostly by reading a text, writing its tree back and comparing the result,
 * so one expected string covers both directions. Tables hold the accepted texts with their written
 * form and the refused ones. Further tests try the nesting limit, the escaping of every byte value
 * and the renaming of attributes inside a tree. The tests share a helper but no state.
 */
#include "xdir/xdir_parse.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

namespace {

// The two placeholders keep a refused text apart from a tree that cannot be written. The writer
// makes neither, since a simple item it writes has an operator.
std::string back(std::string_view text) {
    auto tree = xdir_parse_tree(text);
    return tree ? xdir_filter_from_tree(*tree).value_or("(unwritable)") : "(none)";
}

TEST(parse, reads_filters) {
    // The written form can differ from the text read: blanks inside a value come back as \20, hex
    // digits in upper case, and a doubled star as one.
    std::pair<std::string, std::string> cases[] = {
        {"", "(|(objectClass=*)(distinguishedName=*))"},
        {"ntName=x", "(ntName=x)"},
        {" ( cn = x y ) junk", "(cn=x\\20y)"},
        {"(a=1)(b=2)", "(a=1)"},
        {"(cn=*)", "(cn=*)"},
        {"(cn=)", "(cn=)"},
        {"(cn=*a*b)", "(cn=*a*b)"},
        {"(cn=a**b)", "(cn=a*b)"},
        {"(cn=a\\29)", "(cn=a\\29)"},
        {"(cn:dn:=x)", "(cn:dn:=x)"},
        // The examples of RFC 4515, section 4.
        {"(&(objectClass=Person)(|(sn=Jensen)(cn=Babs J*)))",
         "(&(objectClass=Person)(|(sn=Jensen)(cn=Babs\\20J*)))"},
        {"(o=univ*of*mich*)", "(o=univ*of*mich*)"},
        {"(seeAlso=)", "(seeAlso=)"},
        {"(cn:caseExactMatch:=Fred Flintstone)", "(cn:caseExactMatch:=Fred\\20Flintstone)"},
        {"(sn:dn:2.4.6.8.10:=Barney Rubble)", "(sn:dn:2.4.6.8.10:=Barney\\20Rubble)"},
        {"(o:dn:=Ace Industry)", "(o:dn:=Ace\\20Industry)"},
        {"(:1.2.3:=Wilma Flintstone)", "(:1.2.3:=Wilma\\20Flintstone)"},
        {"(cn=*\\2A*)", "(cn=*\\2A*)"},
        {"(filename=C:\\5cMyFile)", "(filename=C:\\5CMyFile)"},
        {"(bin=\\00\\00\\00\\04)", "(bin=\\00\\00\\00\\04)"},
        {"(!(a>=1))", "(!(a>=1))"},
        {"(&(a<=1) (b~=2) )", "(&(a<=1)(b~=2))"},
    };
    for (auto &[text, wanted] : cases)
        EXPECT_EQ(back(text), wanted) << text;
}

TEST(parse, refuses_the_rest) {
    // The first has neither "dn" nor a rule before ":=". In the second the name ends at the first
    // dot, where no operator stands.
    for (auto text : {"(cn:=Betty Rubble)",
                      "(1.3.6.1.4.1.1466.0=\\04\\02\\48\\69)",
                      "(cn=**)",
                      "(cn=a\\zz)",
                      "(cn=a\\4)",
                      "(cn=a\\ 4)",
                      "(cn>5)",
                      "(cn<5)",
                      "(my_attr=x)",
                      "(@IDXATTR=x)",
                      "(&)",
                      "(|)",
                      "(!)",
                      "(&(a=1)(b))",
                      "(a=1",
                      "((a=1))",
                      "()",
                      "(",
                      "cn",
                      "(&(cn:x)(o:dn:=y))"})
        EXPECT_EQ(back(text), "(none)") << text;
}

TEST(parse, nesting_is_limited) {
    auto nested = [](int levels) {
        std::string text = "(a=1)";
        // The innermost item is a level too, so the count starts at 1 and nested(1) is "(a=1)".
        for (int i = 1; i < levels; ++i)
            text = "(!" + text + ")";
        return text;
    };
    EXPECT_EQ(back(nested(100)), nested(100));
    EXPECT_EQ(back(nested(101)), "(none)");
    std::string deep;
    for (int i = 0; i < 100000; ++i)
        deep += "(!";
    EXPECT_EQ(back(deep), "(none)");
}

TEST(parse, values_and_names) {
    EXPECT_EQ(xdir_binary_encode("a*(b)"), "a\\2A\\28b\\29");
    EXPECT_EQ(xdir_binary_encode("\xC3"), "\\C3");
    std::string all;
    for (int c = 0; c < 256; ++c)
        all += char(c);
    EXPECT_EQ(xdir_binary_decode(xdir_binary_encode(all)), all);
    // Through the parser as well, where a bare ')' would end the value and a bare '*' would split
    // it.
    EXPECT_EQ(xdir_parse_tree("(cn=" + xdir_binary_encode(all) + ")")->value, all);

    auto tree = xdir_parse_tree("(&(a=1)(!(A=*))(|(b=2)(a:1.2:=3)))");
    xdir_parse_tree_attr_replace(*tree, "a", "c");
    EXPECT_EQ(xdir_filter_from_tree(*tree), "(&(c=1)(!(c=*))(|(b=2)(c:1.2:=3)))");
}

} // namespace
