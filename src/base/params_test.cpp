/*
 * Writes small configuration files and compares what pm_process calls back with the expected list.
 * The helper parse joins the calls into one string, so a comparison covers their order as well as
 * their content. One test holds files that parse to the end, the other faults and refusals, where
 * the calls made before the stop must still be there.
 */
#include "base/params.h"
#include "base/testing.h"
#include "base/util_file.h"

namespace {

// What the parser called back, as "[section]" and "name=value", each with a bar behind it.
std::string parse(std::string_view contents, bool expected = true, const char *refuse = "") {
    static const std::string path = test_directory() + "/lan.conf";
    EXPECT_TRUE(file_save(path, contents));
    std::string calls;
    bool result = pm_process(
        path,
        [&](std::string_view section) {
            calls += "[" + std::string(section) + "]|";
            // With the default "" nothing is refused, since the parser rejects an empty name
            // before it calls back.
            return section != refuse;
        },
        [&](std::string_view name, std::string_view value) {
            calls += std::string(name) + "=" + std::string(value) + "|";
            return name != refuse;
        });
    EXPECT_EQ(expected, result) << contents;
    return calls;
}

TEST(ParamsTest, GoodFiles) {
    using namespace std::string_view_literals;
    // Names and values far longer than a usual line must come through uncut.
    const std::string longest(5000, 'x');
    struct {
        std::string contents;
        std::string calls;
    } cases[] = {
        {"", ""},
        {"# only\n\n  ; comments", ""},
        {"[ my   share ]\n", "[my share]|"},
        {"[global] anything\na=1", "[global]|a=1|"},
        {"   path =   /tmp/a  b   \n", "path=/tmp/a  b|"},
        {"log   level=3", "log level=3|"},
        {"name =\nother =   ", "name=|other=|"},
        {"a = b = c\ncomment = x # y\n", "a=b = c|comment=x # y|"},
        {"a = one \\  \n   two\n", "a=one    two|"},
        {"my \\\n  name = 1\nmy\\\nname = 2\n[s \\\n t]", "my name=1|myname=2|[s t]|"},
        {"a = 1\r\n[b]\r\nc = 2\r3\r\n", "a=1|[b]|c=23|"},
        {"justaname\na = 1\ncut off", "a=1|"},
        {"\\ a = 1\n", "a=1|"},
        {std::string("a = 1\n\0b = 2\n"sv), "a=1|"},
        {std::string("a = 1\0b = 2\n"sv), "a=1|b=2|"},
        {"\xc3\xa9 = \xff", "\xc3\xa9=\xff|"},
        {longest + " = " + longest, longest + "=" + longest + "|"},
    };
    for (const auto &c : cases)
        EXPECT_EQ(c.calls, parse(c.contents));
}

TEST(ParamsTest, FaultsEndTheParse) {
    using namespace std::string_view_literals;
    EXPECT_EQ("a=1|", parse("a = 1\n= value\nb = 2\n", false));
    // An empty name, a missing bracket, a line end without a backslash and a NUL: none may reach
    // the callback.
    for (std::string_view faulty : {"[]"sv, "[ ]"sv, "[global"sv, "[glo\nbal]"sv, "[a\0b]"sv})
        EXPECT_EQ("", parse(faulty, false));
    EXPECT_EQ("[a]|", parse("[a]\nb = 1\n", false, "a"));
    EXPECT_EQ("b=1|", parse("b = 1\nc = 2\n", false, "b"));
    // Null callbacks are enough here, because loading fails before a parser exists.
    for (const char *file : {"/nonexistent", "/dev/zero"}) // the second one never ends
        EXPECT_FALSE(pm_process(file, nullptr, nullptr));
}

} // namespace
