#include "text/str_list.h"

#include <gtest/gtest.h>

namespace {

TEST(StrList, SplitsAndJoins) {
    using L = str_list;
    EXPECT_EQ(str_list_make("a, b;;c "), (L{"a", "b", "c"}));
    EXPECT_EQ(str_list_make(" ,"), L());
    EXPECT_EQ(str_list_make_shell("one two \"three four\" fi\"ve"),
              (L{"one", "two", "three four", "fi\"ve"}));
    EXPECT_EQ(str_list_make_shell("\"\" word \"open end"), (L{"", "word", "open end"}));
    EXPECT_EQ(str_list_make_v3("a,\"b c\";d"), (L{"a", "b c", "d"}));
    EXPECT_EQ(str_list_join_shell({"a b", "", "c"}, ' '), "\"a b\" \"\" c");
    EXPECT_EQ(str_list_join({"a", "b"}, ','), "a,b");
    L list{"b", "a", "b"};
    str_list_remove(list, "b");
    EXPECT_EQ(list, (L{"a", "b"}));
    str_list_append(list, list);
    str_list_unique(list);
    EXPECT_EQ(list, (L{"a", "b"}));
    EXPECT_TRUE(str_list_check_ci(list, "B") && !str_list_check(list, "B"));
    L insert{"x%u%u"};
    str_list_substitute(insert, "%u", "`");
    EXPECT_EQ(insert, L{"x__"});
}

} // namespace
