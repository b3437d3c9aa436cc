#include "base/util_file.h"
#include "text/charcnv.h"
#include "text/escape.h"
#include "text/smbrun.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace {

TEST(Escape, ShellCommands) {
    const struct {
        const char *command, *escaped;
    } cases[] = {{"a b;c", "a b\\;c"},        {"'a;b'", "'a;b'"},
                 {"\"a$b\"", "\"a\\$b\""},    {"\"a\\$b\" $c", "\"a\\$b\" \\$c"},
                 {"'it'|sh", "'it'\\|sh"},    {"a\\;b", "a\\;b"},
                 {"\xC3\xA9&", "\xC3\xA9\\&"}};
    for (const auto &row : cases)
        EXPECT_EQ(escape_shell_string(row.command), row.escaped);
    EXPECT_FALSE(escape_shell_string("a\xFF"));
}

// The second byte of this character is a "|".
TEST(Escape, ShellCommandsInCharsetsWithSpecialBytes) {
    set_charsets("CP932", "LOCALE", "CP850");
    const std::string po = "\x83|";
    const struct {
        std::string command, printed;
    } cases[] = {{po + "id", po + "id"},
                 {"\"a " + po + "id\"", "a " + po + "id"},
                 {"'a " + po + "id'", "a " + po + "id"},
                 {"\"\\" + po + " ;echo x #\"", "\\" + po + " ;echo x #"},
                 {"\\" + po + "id", po + "id"}};
    for (const auto &row : cases) {
        int out = -1;
        EXPECT_EQ(smbrun("printf %s " + row.command, &out), 0);
        EXPECT_EQ(fd_load(out), row.printed);
        close(out);
    }
    set_charsets("UTF-8", "LOCALE", "CP850");
}

TEST(Escape, DirectoryAndUrl) {
    EXPECT_EQ(escape_ldap_string("a*(b)\\"), "a\\2a\\28b\\29\\5c");
    EXPECT_EQ(escape_rdn_val_string_alloc("Smith, John"), "Smith\\, John");
    EXPECT_EQ(rfc1738_escape("a b%c"), "a%20b%25c");
    EXPECT_EQ(rfc1738_escape_unescaped("a b%c\xFF"), "a%20b%c%FF");
    EXPECT_EQ(rfc1738_escape_part("a/b"), "a%2Fb");
    std::string url = "a%20b%%c%00%zz%4";
    rfc1738_unescape(url);
    EXPECT_EQ(url, "a b%c%%zz%4");
}

} // namespace
