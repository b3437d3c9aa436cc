#include "base/replace.h"

#include <gtest/gtest.h>

namespace {

// Formats that the compiler would object to.
template <class... Args> std::string print(const char *format, Args... args) {
    char buffer[200] = "";
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-security"
    int length = rep_snprintf(buffer, sizeof(buffer), format, args...);
#pragma GCC diagnostic pop
    return length == -1 ? "refused" : std::string(buffer, length);
}

TEST(ReplaceTest, Formatter) {
    EXPECT_EQ("1.500000", print("%e", 1.5));
    EXPECT_EQ("0.250000000", print("%.12f", 0.25));
    EXPECT_EQ("3", print("%.0f", 2.5));
    EXPECT_EQ("-0010.0", print("%07.1f", -9.99));
    EXPECT_EQ("1234", print("%p", reinterpret_cast<void *>(0x1234)));
    EXPECT_EQ("(NULL)", print("%s", static_cast<const char *>(nullptr)));
    EXPECT_EQ("ab|  ab|ab  |", print("%.2s|%4.2s|%-*s|", "abc", "abc", 4, "ab"));
    EXPECT_EQ("b a", print("%2$s %1$s", "a", "b"));
    EXPECT_EQ("   42", print("%2$*1$d", 5, 42));
    EXPECT_EQ("refused", print("%s %2$s", "a", "b"));
    EXPECT_EQ("refused", print("%0$s", "a"));
    EXPECT_EQ("refused", print("%1$s %1$d", "a"));
    EXPECT_EQ("refused", print("%q"));
    EXPECT_EQ("refused", print("%"));
    EXPECT_EQ("x", print("%5c", 'x'));
    EXPECT_EQ("42   |", print("%-5d|", 42));
    EXPECT_EQ("-0042 +7  8", print("%05d %+d % d", -42, 7, 8));
    EXPECT_EQ("18446744073709551615", print("%llu", UINT64_MAX));
    EXPECT_EQ("-9223372036854775808", print("%ld", INT64_MIN));
    EXPECT_EQ("4294967295 ff 007 FF -1 100%",
              print("%u %hhx %.3o %X %hhd %d%%", -1, -1, 7, 255, 255, 100));
}

TEST(ReplaceTest, BuffersAreNeverOverrun) {
    char buffer[] = "xxxxxxxxx";
    EXPECT_EQ(8, rep_snprintf(buffer, 5, "%s", "abcdefgh"));
    EXPECT_STREQ("abcd", buffer);
    EXPECT_EQ(3, rep_snprintf(nullptr, 0, "%d", 123));
    EXPECT_EQ(5u, rep_strlcpy(buffer, "hello", 4));
    EXPECT_STREQ("hel", buffer);
    EXPECT_EQ(0u, rep_strlcpy(buffer, "hello", 0));
    EXPECT_EQ(5u, rep_strlcat(buffer, "ab", 5));
    EXPECT_STREQ("hela", buffer);
    EXPECT_EQ(6u, rep_strlcat(buffer, "ab", 5));
    EXPECT_STREQ("hela", buffer);
}

TEST(ReplaceTest, Dates) {
    tm time = {};
    EXPECT_STREQ(" rest", rep_strptime("sun 9 SEPTEMBER 68 rest", "%a %e %b %y", &time));
    EXPECT_EQ(168, time.tm_year);
    EXPECT_EQ(8, time.tm_mon);
    EXPECT_EQ(0, time.tm_wday); // computed
    EXPECT_EQ(nullptr, rep_strptime("25:00", "%H:%M", &time));
}

} // namespace
