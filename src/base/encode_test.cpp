#include "base/display.h"
#include "base/encode.h"
#include "base/escape.h"
#include "base/guid.h"
#include "base/hexdump.h"
#include <gtest/gtest.h>

namespace {

std::span<const uint8_t> bytes(std::string_view text) { return data_blob_string_const(text); }
std::string text(const DATA_BLOB &blob) { return {blob.begin(), blob.end()}; }

TEST(Hexdump, FullAndShortLines) {
    EXPECT_EQ(hexdump_text(bytes("ABCDEFGHIJKLMNOPQRST")),
              "[0000] 41 42 43 44 45 46 47 48   49 4A 4B 4C 4D 4E 4F 50   ABCDEFGH IJKLMNOP\n"
              "[0010] 51 52 53 54 " +
                  std::string(38, ' ') + "QRST \n");
    DATA_BLOB zeros(64);
    std::string all = hexdump_text(zeros), skipped = hexdump_text(zeros, true);
    EXPECT_EQ(std::count(all.begin(), all.end(), '\n'), 4);
    std::string line = all.substr(6, all.find('\n') - 5);
    EXPECT_EQ(skipped, "[0000]" + line + "skipping zero buffer bytes\n[0030]" + line);
}

TEST(Encode, Hex) {
    EXPECT_EQ(hex_encode(bytes("\x01\xAB")), "01AB");
    EXPECT_EQ(data_blob_hex_string(bytes("\x01\xAB")), "01ab");
    EXPECT_EQ(binary_string_rfc2254(bytes("\x01\xAB")), "\\01\\AB");
    const struct {
        const char *text, *bytes;
    } cases[] = {
        {"0a1B", "\x0A\x1B"}, {"0x0a1b", "\x0A\x1B"}, {"0a1", "\x0A"}, {"zz", ""}, {"", ""}};
    for (const auto &row : cases)
        EXPECT_EQ(text(strhex_to_data_blob(row.text)), row.bytes) << row.text;
    uint8_t one;
    EXPECT_EQ(strhex_to_str({&one, 1}, "0a1b"), 1u);
}

TEST(Encode, Base64) {
    const struct {
        const char *plain, *coded;
    } cases[] = {{"", ""},
                 {"f", "Zg=="},
                 {"fo", "Zm8="},
                 {"foo", "Zm9v"},
                 {"foob", "Zm9vYg=="},
                 {"fooba", "Zm9vYmE="},
                 {"foobar", "Zm9vYmFy"}};
    for (const auto &row : cases) {
        EXPECT_EQ(base64_encode_data_blob(bytes(row.plain)), row.coded);
        EXPECT_EQ(text(base64_decode_data_blob(row.coded)), row.plain);
    }
    EXPECT_EQ(text(base64_decode_data_blob("YQ")), std::string("a\0", 2));
}

TEST(Encode, Numbers) {
    const struct {
        const char *text;
        uint64_t size;
    } cases[] = {{"10K", 10240}, {"3g", 3221225472}, {" 7 m ", 7 << 20},
                 {"12", 12},     {"10X", 0},         {"", 0},
                 {"K", 0},       {"16777216P", 0},   {"99999999999999999999", 0}};
    for (const auto &row : cases)
        EXPECT_EQ(conv_str_size(row.text), row.size) << row.text;
    EXPECT_EQ(octal_string(493), "0755");
    EXPECT_EQ(octal_string(0), "00");
    EXPECT_EQ(octal_string(-1), "-1");
    EXPECT_EQ(sstring_sub("a<bc>d", '<', '>'), "bc");
    EXPECT_EQ(sstring_sub("a>bc<d", '<', '>'), "");
}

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

TEST(Guid, FlatForm) {
    const GUID guid{0x6ba7b810, 0x9dad, 0x11d1, {0x80, 0xb4}, {0x00, 0xc0, 0x4f, 0xd4, 0x30, 0xc8}};
    flat_guid flat = smb_uuid_pack(guid);
    EXPECT_EQ(hex_encode(flat), "10B8A76BAD9DD11180B400C04FD430C8");
    EXPECT_EQ(smb_uuid_unpack(flat), guid);
}

TEST(Display, TranslationMustTakeTheSameArguments) {
    const struct {
        const char *format, *other;
        bool same;
    } cases[] = {{"%s has %d\n", "%-10s: %5d 100%%", true},
                 {"%s", "%d", false},
                 {"%d", "%ld", false},
                 {"%s", "%s%s", false},
                 {"%s", "%n", false},
                 {"%d", "%*d", false},
                 {"none", "%s", false},
                 {"%s", "%2$s", false}};
    for (const auto &row : cases)
        EXPECT_EQ(same_conversions(row.format, row.other), row.same) << row.other;

    display_set_translation([](const char *message) {
        return std::string(message) == "Hello %s\n" ? "Bonjour %s\n" : "%s%s%s";
    });
    testing::internal::CaptureStdout();
    EXPECT_EQ(d_printf("Hello %s\n", "you"), 12);
    EXPECT_EQ(d_printf("%d", 5), 1);
    EXPECT_EQ(d_printf("%s", ""), -1);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Bonjour you\n5");
    display_set_translation({});
}

} // namespace
