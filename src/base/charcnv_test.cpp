#include "base/charcnv.h"
#include "base/converters.h"
#include "base/util_unistr.h"
#include <cerrno>
#include <fstream>
#include <gtest/gtest.h>

namespace {

// Converts into a large buffer; "FAILED" when it fails.
std::string convert(charset_t from, charset_t to, std::string_view text, bool allow_bad = true) {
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
    EXPECT_EQ(convert_string(CHARSET_UNIX, CHARSET_UTF16LE, "abc", 4, out, 4, true), 4u);
    EXPECT_EQ(errno, E2BIG);
    EXPECT_EQ(std::string(out, 5), std::string("a\0b\0#", 5));
    EXPECT_EQ(convert_string(CHARSET_UNIX, CHARSET_DOS, "ab", size_t(-1), out, 8, true), 3u);
    EXPECT_EQ(convert_string(CHARSET_UTF16LE, CHARSET_UNIX, u"\u00e9\u00e9", 4, out, 3, true), 2u);
    EXPECT_EQ(convert_string(CHARSET_UNIX, CHARSET_DOS, "ab", 0, out, 8, true), 0u);
    std::string text(5000, 'a'), back;
    std::u16string wide;
    for (size_t i = 0; i < text.size(); i += 50)
        text.replace(i, 2, "\xC3\xA9");
    ASSERT_TRUE(push_ucs2_hmem(wide, text) && pull_ucs2_hmem(back, wide));
    EXPECT_EQ(back, text);
}

TEST(Charcnv, FollowsTheSettings) {
    set_charsets("ISO-8859-1", "no such charset", "CP437");
    EXPECT_EQ(convert(CHARSET_UNIX, CHARSET_UTF8, "\xE9"), "\xC3\xA9");
    EXPECT_EQ(convert(CHARSET_UTF16LE, CHARSET_DISPLAY, {"\xE9\0", 2}), "_");
    EXPECT_EQ(convert(CHARSET_UNIX, CHARSET_DOS, "\xE9"), "\x82");
    EXPECT_TRUE(isvalid83_w(0xE9));
    EXPECT_TRUE(isvalid83_w(0x3B1));           // alpha: in CP437, not in CP850
    set_charsets("UTF-8", "LOCALE", "CP1255"); // holds letters back that marks may follow
    for (std::string text : {"\xD7\x90\xD7\x91", "\xD7\x92z"}) {
        std::string dos, back;
        push_ascii_hmem(dos, text);
        pull_ascii_hmem(back, dos);
        EXPECT_EQ(back, text);
    }
    set_charsets("UTF-8", "LOCALE", "CP850");
    EXPECT_TRUE(isvalid83_w(0xE9));
    EXPECT_FALSE(isvalid83_w(0x3B1));
    EXPECT_TRUE(isvalid83_w('~') && isvalid83_w(0) && !isvalid83_w('/'));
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
        if (row.codepoint != INVALID_CODEPOINT) {
            EXPECT_EQ(push_codepoint(bytes, row.codepoint), row.size);
            EXPECT_EQ(std::string(bytes, row.size), row.text.substr(0, row.size));
        }
    }
}

TEST(Converters, HexEscapes) {
    smb_iconv_t push = smb_iconv_open("ucs2-hex", "UTF-16LE"),
                pull = smb_iconv_open("UTF-8", "UCS2-HEX");
    auto run = [](const smb_iconv_t &handle, std::string_view text) {
        char out[100], *end = out;
        const char *in = text.data();
        size_t in_left = text.size(), out_left = sizeof(out);
        if (smb_iconv(*handle, &in, &in_left, &end, &out_left) == size_t(-1))
            return std::string(errno == EINVAL ? "EINVAL" : "error");
        return std::string(out, end);
    };
    EXPECT_EQ(run(push, {"a\0\xE9\0@\0", 6}), "a@00e9@0040");
    EXPECT_EQ(run(pull, "a@00e9@0040"), "a\xC3\xA9@");
    EXPECT_EQ(run(pull, "@00e"), "EINVAL");
    EXPECT_FALSE(smb_iconv_open("no such charset", "UTF-8"));
}

// The C library knows the same charset by another name.
TEST(Converters, CP850IsThatOfTheCLibrary) {
    auto result = [](const smb_iconv_t &handle, const void *text, size_t size) {
        auto in = static_cast<const char *>(text);
        char out[4], *end = out;
        size_t out_left = sizeof(out);
        smb_iconv(*handle, &in, &size, &end, &out_left);
        return std::string(out, end);
    };
    smb_iconv_t ours = smb_iconv_open("CP850", "UTF-16LE"),
                theirs = smb_iconv_open("IBM850", "UTF-16LE");
    ASSERT_TRUE(ours && theirs);
    for (unsigned unit = 0; unit < 0x10000; unit++)
        ASSERT_EQ(result(ours, &unit, 2), result(theirs, &unit, 2)) << unit;
    ours = smb_iconv_open("UTF-16LE", "CP850");
    theirs = smb_iconv_open("UTF-16LE", "IBM850");
    for (unsigned byte = 0; byte < 0x100; byte++)
        ASSERT_EQ(result(ours, &byte, 1), result(theirs, &byte, 1)) << byte;
}

// A charset from a module: every unit is the byte behind it in the alphabet.
TEST(Converters, AsksTheModuleLoaderLast) {
    static std::string asked;
    static const charset_functions next_letter{
        "next-letter", nullptr,
        [](void *, const char **in, size_t *in_left, char **out, size_t *out_left) -> size_t {
            for (; *in_left >= 2 && *out_left; *in += 2, *in_left -= 2, --*out_left)
                *(*out)++ = char(**in + 1);
            return 0;
        }};
    set_charset_module_loader([](const std::string &subsystem, const std::string &module) {
        asked += subsystem + ":" + module + " ";
        return module == "next-letter" ? smb_register_charset(&next_letter)
                                       : NT_STATUS_UNSUCCESSFUL;
    });
    EXPECT_FALSE(smb_iconv_open("/tmp/library", "UTF-8"));
    EXPECT_FALSE(smb_iconv_open("unknown", "UTF-8"));
    smb_iconv_t handle = smb_iconv_open("next-letter", "CP850");
    ASSERT_TRUE(handle);
    const char *in = "abc";
    char out[4] = "", *end = out;
    size_t in_left = 3, out_left = 3;
    EXPECT_EQ(smb_iconv(*handle, &in, &in_left, &end, &out_left), 0u);
    EXPECT_STREQ(out, "bcd");
    EXPECT_EQ(asked, "charset:unknown charset:next-letter ");
    EXPECT_FALSE(NT_STATUS_IS_OK(smb_register_charset(&next_letter)));
    set_charset_module_loader(nullptr);
}

TEST(CaseTables, KnowAccentsAndKeepLateScripts) {
    gfree_case_tables();
    load_case_tables(TEST_CASE_TABLES);
    const struct {
        char16_t lower, upper;
    } pairs[] = {{'a', 'A'}, {0xE9, 0xC9}, {0xFF, 0x178}, {0x3B1, 0x391}, {0x44F, 0x42F}};
    for (auto [lower, upper] : pairs) {
        EXPECT_EQ(toupper_w(lower), upper);
        EXPECT_EQ(tolower_w(upper), lower);
        EXPECT_EQ(toupper_w(upper), upper);
    }
    for (char16_t u : {0x130, 0x131, 0xB5, 0xDF, 0x10D0, 0x13A0, 0xAB70, 0x1C90, 0xD800})
        EXPECT_TRUE(toupper_w(u) == u && tolower_w(u) == u) << int(u);
    EXPECT_EQ(hmem_strdup_upper("fran\xC3\xA7ois"), "FRAN\xC3\x87OIS");
    EXPECT_EQ(hmem_strdup_lower("FRAN\xC3\x87OIS"), "fran\xC3\xA7ois");
    char name[8] = "\xC3\xA9t\xC3\xA9";
    EXPECT_EQ(unix_strupper(name, 6, name, sizeof(name)), 6u);
    EXPECT_STREQ(name, "\xC3\x89T\xC3\x89");
}

TEST(CaseTables, WithoutFilesOnlyAsciiHasCases) {
    gfree_case_tables();
    std::string directory = testing::TempDir();
    std::ofstream(directory + "/upcase.dat") << std::string(131071, 'x'); // one byte short
    load_case_tables(directory);
    EXPECT_EQ(toupper_w('z'), 'Z');
    EXPECT_EQ(tolower_w('A'), 'a');
    EXPECT_EQ(toupper_w(0xE9), 0xE9);
    remove((directory + "/upcase.dat").c_str());
    gfree_case_tables();
}

} // namespace
