/*
 * Checks conversions between the configured charsets: round trips, '_' for bad characters,
 * cutting, passwords and changed settings. The tables go through convert(), which gives the same
 * input to the fixed-buffer and the allocating function and wants one answer from both.
 * set_charsets changes shared state, so a test that calls it sets UTF-8, LOCALE and CP850 again
 * before it ends; the other tests rely on those.
 */
#include "text/charcnv.h"
#include "text/letter_case.h"

#include <algorithm>
#include <cerrno>
#include <fstream>
#include <gtest/gtest.h>

namespace {

// Converts into a large buffer; "FAILED" when it fails.
std::string convert(charset_t from, charset_t to, std::string_view text, bool allow_bad = true) {
    // Has to hold the longest result of the tables: the fixed-buffer function cuts, the other does
    // not, and the comparison below would fail.
    char out[300];
    size_t size = convert_string(from, to, text.data(), text.size(), out, sizeof(out), allow_bad);
    DATA_BLOB blob;
    auto bytes = reinterpret_cast<const uint8_t *>(text.data());
    bool converted = convert_string_hmem(from, to, {bytes, text.size()}, blob, allow_bad);
    EXPECT_EQ(converted, size != size_t(-1));
    if (!converted)
        return "FAILED";
    EXPECT_EQ(std::string(blob.begin(), blob.end()), std::string(out, size));
    return std::string(out, size);
}

TEST(Charcnv, ConvertsBothWays) {
    using namespace std::string_literals;
    // The second row is U+233B4: less 0x10000 it is 0x133B4, so its halves are D84C and DFB4. The
    // fourth row ends in a lone half, D808, which a mere swap of bytes lets through.
    const struct {
        charset_t a, b;
        std::string text, other;
    } cases[] = {
        {CHARSET_UTF8, CHARSET_UTF16LE, "A\xE2\x89\xA2\xCE\x91.", "A\0\x62\x22\x91\x03.\0"s},
        {CHARSET_UNIX, CHARSET_UTF16LE, "\xF0\xA3\x8E\xB4", "\x4C\xD8\xB4\xDF"},
        {CHARSET_UTF16BE, CHARSET_UNIX, "\xD8\x08\xDF\x45", "\xF0\x92\x8D\x85"},
        {CHARSET_UTF16LE, CHARSET_UTF16BE, "a\0\x08\xD8"s, "\0a\xD8\x08"s},
        {CHARSET_UNIX, CHARSET_DOS, "x\xC3\xA9y", "x\x82y"},
        {CHARSET_UNIX, CHARSET_UTF16LE, "", ""},
    };
    for (const auto &row : cases) {
        EXPECT_EQ(convert(row.a, row.b, row.text, false), row.other);
        EXPECT_EQ(convert(row.b, row.a, row.other, false), row.text);
    }
}

// One '_' stands for each character that the target lacks and for each undecodable byte; nothing
// else is lost.
TEST(Charcnv, ReplacesWhatCannotBeConverted) {
    using namespace std::string_literals;
    // Undecodable bytes count one by one: E0 80 80 is an overlong zero and gives three '_', F4 90
    // 80 80 lies past U+10FFFF and gives four. A character that is merely lacking gives one,
    // whatever its length, as the surrogate pair in the last row shows.
    const struct {
        charset_t from, to;
        std::string text, replaced;
    } cases[] = {
        {CHARSET_UNIX, CHARSET_DOS, "a\xE2\x82\xAC"s + "b"s, "a_b"},
        {CHARSET_UNIX, CHARSET_DOS, "\xF0\xA3\x8E\xB4\xC3\xA9", "_\x82"},
        {CHARSET_UNIX, CHARSET_DOS, "\xC4\xAF", "_"}, // U+012F must not become "/"
        {CHARSET_UNIX, CHARSET_UNNAMED, "a\xC4\xAF\xC3\xA9z", "a__z"},
        {CHARSET_UNIX, CHARSET_UTF16LE, "\xE0\x80\x80z", "_\0_\0_\0z\0"s},
        {CHARSET_UNIX, CHARSET_UTF16LE, "\xF4\x90\x80\x80", "_\0_\0_\0_\0"s},
        {CHARSET_UNIX, CHARSET_UTF16BE, "\x80", "\0_"s},
        {CHARSET_UNIX, CHARSET_DOS, "\xFFz", "_z"},
        {CHARSET_UNIX, CHARSET_UTF16LE, "a\xC3", "a\0_\0"s},
        {CHARSET_UTF16LE, CHARSET_UNIX, "\xB4\xDFz\0"s, "_z"},
        {CHARSET_UTF16LE, CHARSET_DOS, "\x4C\xD8\xB4\xDFz\0"s, "_z"},
    };
    for (const auto &row : cases) {
        EXPECT_EQ(convert(row.from, row.to, row.text, true), row.replaced);
        EXPECT_EQ(convert(row.from, row.to, row.text, false), "FAILED");
    }
}

TEST(Charcnv, CutsWhatDoesNotFit) {
    char out[8] = "#######";
    // Four bytes hold two UTF-16 units, so 'c' and the terminator are dropped. errno tells of the
    // cut although the call succeeds, and the '#' must survive behind the limit.
    EXPECT_EQ(convert_string(CHARSET_UNIX, CHARSET_UTF16LE, "abc", 4, out, 4, true), 4u);
    EXPECT_EQ(errno, E2BIG);
    EXPECT_EQ(std::string(out, 5), std::string("a\0b\0#", 5));
    EXPECT_EQ(convert_string(CHARSET_UNIX, CHARSET_DOS, "ab", size_t(-1), out, 8, true), 3u);
    // Each é takes two bytes in UTF-8. Three bytes have room for one and a half, and the half is
    // not written.
    EXPECT_EQ(convert_string(CHARSET_UTF16LE, CHARSET_UNIX, u"\u00e9\u00e9", 4, out, 3, true), 2u);
    EXPECT_EQ(convert_string(CHARSET_UNIX, CHARSET_DOS, "ab", 0, out, 8, true), 0u);
    // An é replaces two letters at a time, so the text stays at 5000 bytes; its 4900 characters
    // become 9800 bytes in UTF-16.
    std::string text(5000, 'a'), back;
    std::u16string wide;
    for (size_t i = 0; i < text.size(); i += 50)
        text.replace(i, 2, "\xC3\xA9");
    ASSERT_TRUE(push_ucs2_hmem(wide, text) && pull_ucs2_hmem(back, wide));
    EXPECT_EQ(back, text);
}

// A password is converted whole or not at all.
TEST(Charcnv, SecretsAreNeverCut) {
    // Uses the result without a check, so it is for conversions that must succeed.
    auto converted = [](charset_t from, charset_t to, std::string_view text) {
        return std::string(convert_secret(from, to, bytes_of(text), false)->text());
    };
    EXPECT_EQ(converted(CHARSET_UNIX, CHARSET_UTF16LE, {"a\0b", 3}), std::string("a\0\0\0b\0", 6));
    set_charsets("UCS2-HEX", "LOCALE", "CP850");
    EXPECT_EQ(converted(CHARSET_DOS, CHARSET_UNIX, "\x82\x82"), "@00e9@00e9");
    set_charsets("UTF-8", "LOCALE", "CP850");
    EXPECT_FALSE(convert_secret(CHARSET_UNIX, CHARSET_DOS, bytes_of("\xE2\x82\xAC"), false));
}

// The C library converts in two steps, and the text between them has 4 bytes a character.
TEST(Charcnv, SecretsLeaveNothingBehind) {
    // ISO-8859-15 is not among the built-in converters, so the C library has to do the work.
    set_charsets("ISO-8859-15", "LOCALE", "CP850");
    const std::string_view password = "\xE9\xE8\xEA\xEB\xE0\xE2\xE4";
    EXPECT_TRUE(convert_secret(CHARSET_UNIX, CHARSET_UTF16LE, bytes_of(password), false));

    std::ifstream maps("/proc/self/maps"), memory("/proc/self/mem");
    std::string line;
    while (std::getline(maps, line) && !line.ends_with("[heap]"))
        ;
    size_t from = 0, to = 0;
    sscanf(line.c_str(), "%zx-%zx", &from, &to);
    std::vector<uint32_t> heap((to - from) / 4);
    memory.seekg(std::streamoff(from));
    memory.read(reinterpret_cast<char *>(heap.data()), std::streamsize(4 * heap.size()));
    // Compares each byte with a whole 32-bit word, so only the 4-byte form is found. That works
    // because these letters have the same numbers in ISO-8859-15 and in Unicode.
    EXPECT_TRUE(std::ranges::search(heap, bytes_of(password)).empty());
    set_charsets("UTF-8", "LOCALE", "CP850");
}

TEST(Charcnv, FollowsTheSettings) {
    set_charsets("ISO-8859-1", "no such charset", "CP437");
    EXPECT_EQ(convert(CHARSET_UNIX, CHARSET_UTF8, "\xE9"), "\xC3\xA9");
    EXPECT_EQ(convert(CHARSET_UTF16LE, CHARSET_DISPLAY, {"\xE9\0", 2}), "_");
    EXPECT_EQ(convert(CHARSET_UNIX, CHARSET_DOS, "\xE9"), "\x82");
    EXPECT_TRUE(isvalid83_w(0xE9));
    EXPECT_TRUE(isvalid83_w(0x3B1));           // alpha: in CP437, not in CP850
    set_charsets("UTF-8", "LOCALE", "CP1255"); // holds letters back that marks may follow
    // The first text ends in a letter that may still be held back, the second has a plain z behind
    // one.
    for (std::string text : {"\xD7\x90\xD7\x91", "\xD7\x92z"}) {
        std::string dos, back;
        push_ascii_hmem(dos, text);
        pull_ascii_hmem(back, dos);
        EXPECT_EQ(back, text);
    }
    set_charsets("CP1255", "LOCALE", "CP862"); // what has been read ahead is not bad, too
    // 80 is the euro sign, which CP862 lacks; E1 is a letter that has to follow as 81.
    EXPECT_EQ(convert(CHARSET_UNIX, CHARSET_DOS, "\x80\xE1"), "_\x81");
    EXPECT_EQ(convert(CHARSET_UNIX, CHARSET_UTF8, "\xE0\xFFz"), "\xD7\x90_z"); // and not lost
    // AB CC gives U+0259 and U+0300. A bad FF must neither swallow the second of them nor make it
    // come out twice, with or without a letter between.
    set_charsets("EUC-JISX0213", "LOCALE", "CP850"); // has characters that become two
    EXPECT_EQ(convert(CHARSET_UNIX, CHARSET_UTF8, "\xAB\xCC\x65\xFFz"), "\xC9\x99\xCC\x80"
                                                                        "e_z");
    EXPECT_EQ(convert(CHARSET_UNIX, CHARSET_UTF8, "\xAB\xCC\xFFz"), "\xC9\x99\xCC\x80_z");
    set_charsets("CP949", "LOCALE", "CP850"); // reports a character after it has taken it
    EXPECT_EQ(convert(CHARSET_UNIX, CHARSET_DOS, "\xA2\xE8"), "__");
    set_charsets("UTF-8", "LOCALE", "CP850");
    EXPECT_TRUE(isvalid83_w(0xE9));
    EXPECT_FALSE(isvalid83_w(0x3B1));
    EXPECT_TRUE(isvalid83_w('~') && isvalid83_w(0) && !isvalid83_w('/'));
    // Setting the same names again is no change, so what was derived from them stays valid.
    unsigned generation = charset_generation();
    set_charsets("UTF-8", "LOCALE", "CP850");
    EXPECT_EQ(charset_generation(), generation);
}

TEST(Charcnv, Codepoints) {
    const struct {
        std::string text;
        char32_t codepoint;
        size_t size;
    } cases[] = {{"A\xC3", 'A', 1},
                 {"\xC3\xA9z", 0xE9, 2},
                 {"\xF0\x92\x8D\x85z", 0x12345, 4},
                 {"\xC3", INVALID_CODEPOINT, 1}};
    for (const auto &row : cases) {
        size_t size;
        char bytes[5];
        EXPECT_EQ(next_codepoint(row.text, size), row.codepoint);
        EXPECT_EQ(size, row.size);
        // An undecodable byte has no character that could be written back.
        if (row.codepoint != INVALID_CODEPOINT) {
            EXPECT_EQ(push_codepoint(bytes, row.codepoint), row.size);
            EXPECT_EQ(std::string(bytes, row.size), row.text.substr(0, row.size));
        }
    }
}

} // namespace
