#include "text/converters.h"

#include <cerrno>
#include <gtest/gtest.h>

namespace {

// What a converter makes of a text, up to where it fails.
std::string run(const smb_iconv_t &handle, std::string_view text) {
    char out[100];
    conversion at{text.data(), text.size(), out, sizeof(out)};
    smb_iconv(*handle, at);
    return {out, at.out};
}

TEST(Converters, HexEscapes) {
    smb_iconv_t push = smb_iconv_open("ucs2-hex", "UTF-16LE"),
                pull = smb_iconv_open("UTF-8", "UCS2-HEX");
    EXPECT_EQ(run(push, {"a\0\xE9\0@\0", 6}), "a@00e9@0040");
    EXPECT_EQ(run(pull, "a@00e9@0040"), "a\xC3\xA9@");
    EXPECT_EQ(run(pull, "a@00e"), "a");
    EXPECT_EQ(errno, EINVAL);
    EXPECT_FALSE(smb_iconv_open("no such charset", "UTF-8"));
}

// The C library knows the same charset by another name.
TEST(Converters, CP850IsThatOfTheCLibrary) {
    smb_iconv_t ours = smb_iconv_open("CP850", "UTF-16LE"),
                theirs = smb_iconv_open("IBM850", "UTF-16LE");
    ASSERT_TRUE(ours && theirs);
    for (unsigned unit = 0; unit < 0x10000; unit++) {
        const char text[] = {char(unit), char(unit >> 8)};
        ASSERT_EQ(run(ours, {text, 2}), run(theirs, {text, 2})) << unit;
    }
    ours = smb_iconv_open("UTF-16LE", "CP850");
    theirs = smb_iconv_open("UTF-16LE", "IBM850");
    for (unsigned byte = 0; byte < 0x100; byte++) {
        const char text = char(byte);
        ASSERT_EQ(run(ours, {&text, 1}), run(theirs, {&text, 1})) << byte;
    }
}

// A charset from a module: every unit is the byte behind it in the alphabet.
TEST(Converters, AsksTheModuleLoaderLast) {
    static std::string asked;
    static const charset_functions next_letter{
        "next-letter", nullptr, [](void *, conversion &at) -> size_t {
            for (; at.in_left >= 2 && at.out_left; at.advance(2, 1))
                *at.out = char(*at.in + 1);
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
    EXPECT_EQ(run(handle, "abc"), "bcd");
    EXPECT_EQ(asked, "charset:unknown charset:next-letter ");
    EXPECT_FALSE(NT_STATUS_IS_OK(smb_register_charset(&next_letter)));
    set_charset_module_loader(nullptr);
}

} // namespace
