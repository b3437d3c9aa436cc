#include "text/charcnv.h"
#include "text/push_pull.h"

#include <cerrno>
#include <gtest/gtest.h>

namespace {

using namespace std::string_literals;

TEST(PushPull, Pushes) {
    char out[16];
    auto written = [&](size_t size) { return std::string(out, size); };
    EXPECT_EQ(written(push_ascii(out, "abc", 4, STRFLAG_TERMINATE)), "abc\0"s);
    EXPECT_EQ(written(push_ascii(out, "abc", 3, STRFLAG_TERMINATE)), "abc");
    EXPECT_EQ(written(push_ascii(out, "a\xC3\xA9", 16, STRFLAG_UPPER)).front(), 'A');
    EXPECT_EQ(written(push_ucs2(out, out + 1, "ab", 8, STRFLAG_TERMINATE)).size(), 7u);
    EXPECT_EQ(std::string(out + 1, 7), "\0a\0b\0\0\0"s);
    EXPECT_EQ(written(push_ucs2(nullptr, out, "ab", 3, STRFLAG_UPPER)), "A\0"s);
    EXPECT_EQ(written(push_string_base(out, 0x8000, out, "a", 16, 0)), "a\0"s);
    EXPECT_EQ(written(push_string_base(out, 0x8000, out, "a", 16, STRFLAG_ASCII)), "a");
    EXPECT_EQ(push_ascii_nstring(out, "12345678901234\xC3\xA9xyz"), 15u);
    EXPECT_EQ(errno, E2BIG);
    EXPECT_EQ(written(16), "12345678901234\x82\0"s);
}

TEST(PushPull, AFullFieldEndsBehindTheLastWholeLetter) {
    std::string accents;
    for (int i = 0; i < 300; i++)
        accents += "\xC3\xA9";
    char field[257] = {};
    auto &whole = reinterpret_cast<char(&)[256]>(field);
    EXPECT_EQ(push_utf8_fstring(whole, accents), 255u);
    EXPECT_EQ(field, accents.substr(0, 254));
    EXPECT_EQ(push_ascii_fstring(whole, accents), 256u);
    EXPECT_EQ(field, std::string(255, '\x82'));
    EXPECT_EQ(push_utf8_fstring(whole, "abc"), 4u);
    EXPECT_STREQ(field, "abc");
    set_charsets("UTF-8", "LOCALE", "UTF-8");
    EXPECT_EQ(push_ascii_fstring(whole, accents), 255u);
    set_charsets("UTF-8", "LOCALE", "CP850");
}

TEST(PushPull, PullsNoFurtherThanTheSpan) {
    const std::string wide = "\xE9\0b\0\0\0z\0"s;
    const struct {
        std::string src;
        int flags;
        const char *text;
        size_t consumed;
    } cases[] = {
        {wide, STRFLAG_UNICODE | STRFLAG_TERMINATE,
         "\xC3\xA9"
         "b",
         6},
        {wide.substr(0, 4), STRFLAG_UNICODE | STRFLAG_TERMINATE,
         "\xC3\xA9"
         "b",
         4},
        {wide.substr(0, 3), STRFLAG_UNICODE, "\xC3\xA9", 2},
        {"abc\0######"s, STRFLAG_ASCII | STRFLAG_TERMINATE, "abc", 4},
        {"\x82xy", STRFLAG_ASCII, "\xC3\xA9xy", 3},
        {"", STRFLAG_UNICODE, "", 0},
    };
    for (const auto &row : cases) {
        char field[16];
        std::string text;
        EXPECT_EQ(pull_string_fn(nullptr, 0, field, bytes_of(row.src), sizeof(field), row.flags),
                  row.consumed);
        EXPECT_STREQ(field, row.text);
        EXPECT_EQ(pull_string_hmem_fn(nullptr, 0, text, bytes_of(row.src), row.flags),
                  row.consumed);
        EXPECT_EQ(text, row.text);
    }
    char field[4];
    const std::string odd = "#a\0\0\0"s;
    pull_ucs2(odd.data(), field, bytes_of(odd).subspan(1), sizeof(field), 0);
    EXPECT_STREQ(field, ""); // one byte skipped: "\0\0"
    pull_ascii(field, bytes_of("ab\x82\x82"), sizeof(field), 0);
    EXPECT_STREQ(field, "ab"); // never half a character
    std::string text;
    EXPECT_EQ(pull_string_hmem_fn(nullptr, 0, text, DATA_BLOB(0x100000, 'a'),
                                  STRFLAG_ASCII | STRFLAG_TERMINATE),
              0u);
    EXPECT_DEATH(pull_string_fn(nullptr, 0, field, {}, 4, 0), "");
}

} // namespace
