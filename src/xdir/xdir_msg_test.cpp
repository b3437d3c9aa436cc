#include "xdir/xdir_module.h"

#include <gtest/gtest.h>

namespace {

struct msg_test : testing::Test {
    xdir_context *context = xdir_init(nullptr);
    xdir_message msg{xdir_dn_explode("a=b"), {}};
    ~msg_test() override { hmem_free(context); }

    static std::vector<std::string> names(const xdir_message &msg) {
        std::vector<std::string> names;
        for (auto &element : msg.elements)
            names.push_back(element.name);
        return names;
    }
};
using texts = std::vector<std::string>;

TEST_F(msg_test, values_gather_under_their_name) {
    EXPECT_EQ(xdir_msg_add_string(msg, "cn", "a"), 0);
    EXPECT_EQ(xdir_msg_add_string(msg, "CN", "b"), 0);
    EXPECT_EQ(xdir_msg_add_string(msg, "ou", ""), 0);
    EXPECT_EQ(xdir_msg_add_fmt(msg, "sn", "%d", 5), 0);
    EXPECT_EQ(xdir_msg_add_fmt(msg, "ou", "%s", ""), 0);
    EXPECT_EQ(xdir_msg_add_empty(msg, "1abc", 0), 1);
    EXPECT_EQ(names(msg), (texts{"cn", "sn", "ou"}));
    EXPECT_EQ(msg.elements[0].values, (texts{"a", "b"}));
    EXPECT_EQ(msg.elements[2].values, (texts{""}));

    EXPECT_EQ(xdir_msg_copy_attr(msg, "cn", "name"), 0);
    EXPECT_EQ(names(msg), (texts{"name", "sn", "ou", "cn"}));
    xdir_msg_remove_attr(msg, "SN");
    EXPECT_EQ(names(msg), (texts{"name", "ou", "cn"}));
}

TEST_F(msg_test, the_name_of_an_attribute_to_copy_may_be_its_own) {
    msg.elements = {{0, "cn", {"a"}}};
    EXPECT_EQ(xdir_msg_copy_attr(msg, msg.elements[0].name, "name"), 0);
    EXPECT_EQ(names(msg), (texts{"name", "cn"}));
}

TEST_F(msg_test, typed_reads) {
    for (auto [name, value] : std::initializer_list<std::pair<const char *, const char *>>{
             {"hex", "0x10"},
             {"octal", "010"},
             {"junk", "12abc"},
             {"big", "4294967295"},
             {"wide", "18446744073709551615"},
             {"yes", "true"},
             {"no", "False"},
             {"maybe", "yes"},
             {"real", "1.5"},
             {"dn", "cn=x"}})
        xdir_msg_add_string(msg, name, value);
    xdir_msg_add_empty(msg, "empty", 0);
    EXPECT_EQ(xdir_msg_find_attr_as_int(msg, "hex", 0), 16);
    EXPECT_EQ(xdir_msg_find_attr_as_int(msg, "octal", 0), 8);
    EXPECT_EQ(xdir_msg_find_attr_as_int(msg, "junk", 0), 12);
    EXPECT_EQ(xdir_msg_find_attr_as_int(msg, "big", 0), -1);
    EXPECT_EQ(xdir_msg_find_attr_as_uint(msg, "big", 0), 4294967295u);
    EXPECT_EQ(xdir_msg_find_attr_as_int64(msg, "big", 0), 4294967295);
    EXPECT_EQ(xdir_msg_find_attr_as_uint64(msg, "wide", 0), UINT64_MAX);
    EXPECT_EQ(xdir_msg_find_attr_as_int(msg, "missing", 7), 7);
    EXPECT_EQ(xdir_msg_find_attr_as_int(msg, "empty", 7), 7);
    EXPECT_EQ(xdir_msg_find_attr_as_double(msg, "real", 0), 1.5);
    for (bool otherwise : {false, true}) {
        EXPECT_TRUE(xdir_msg_find_attr_as_bool(msg, "yes", otherwise));
        EXPECT_FALSE(xdir_msg_find_attr_as_bool(msg, "no", otherwise));
        EXPECT_EQ(xdir_msg_find_attr_as_bool(msg, "maybe", otherwise), otherwise);
    }
    EXPECT_EQ(xdir_msg_find_attr_as_string(msg, "HEX", ""), "0x10");
    EXPECT_TRUE(xdir_msg_find_attr_as_dn(*context, msg, "dn"));
    EXPECT_FALSE(xdir_msg_find_attr_as_dn(*context, msg, "hex"));
}

TEST_F(msg_test, difference_turns_one_into_the_other) {
    msg.elements = {{0, "same", {"1", "2"}}, {0, "changed", {"a"}}, {0, "gone", {"x"}}};
    xdir_message to{
        msg.dn, {{0, "new", {"n"}}, {0, "Same", {"2"}}, {0, "same", {"1"}}, {0, "changed", {"b"}}}};
    auto diff = xdir_msg_diff(*context, msg, to);
    ASSERT_TRUE(diff);
    ASSERT_EQ(names(*diff), (texts{"changed", "new", "gone"}));
    EXPECT_EQ(diff->elements[0].flags, unsigned(XDIR_FLAG_REPLACE));
    EXPECT_EQ(diff->elements[1].flags, unsigned(XDIR_FLAG_ADD));
    EXPECT_EQ(diff->elements[2].flags, unsigned(XDIR_FLAG_DELETE));
    EXPECT_TRUE(diff->elements[2].values.empty());
    EXPECT_TRUE(xdir_msg_diff(*context, msg, msg)->elements.empty());
    EXPECT_EQ(xdir_msg_element_compare({0, "x", {"a", "a"}}, {0, "x", {"a", "b"}}), 0);
    EXPECT_FALSE(xdir_msg_copy({xdir_dn{}, {}}));
}

TEST_F(msg_test, checked_before_a_write) {
    EXPECT_EQ(xdir_msg_sanity_check(*context, msg), 0);
    msg.elements = {{0, "cn", {"a", ""}}};
    EXPECT_EQ(xdir_msg_sanity_check(*context, msg), 21);
    EXPECT_EQ(xdir_errstring(*context), "Element cn has empty attribute in xdir message (a=b)!");
    EXPECT_EQ(xdir_msg_sanity_check(*context, {}), 34);
}

TEST_F(msg_test, times) {
    EXPECT_EQ(xdir_timestring(0), "19700101000000.0Z");
    for (auto text : {"20240229123456.0Z", "20240229123456Z", "20240229123456"})
        EXPECT_EQ(xdir_string_to_time(text), 1709210096) << text;
    for (auto text : {"2024", "", "2024022912345Z", "+2024022912345"})
        EXPECT_EQ(xdir_string_to_time(text), 0) << text;
}

} // namespace
