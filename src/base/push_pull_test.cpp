/*
 * Checks the functions that write and read strings in SMB buffers, the bounds checks on offsets
 * and the length fields of a packet. Many cases sit right at an edge: room for the text but not
 * its terminator, an odd byte left over, an offset that wraps. Sizes count bytes, including
 * terminators and padding.
 */
#include "base/bounds.h"
#include "base/charcnv.h"
#include "base/push_pull.h"
#include "base/smb_header.h"
#include <cerrno>
#include <gtest/gtest.h>

namespace {

using namespace std::string_literals;

std::span<const uint8_t> bytes(std::string_view text) { return data_blob_string_const(text); }

TEST(PushPull, Pushes) {
    char out[16];
    auto written = [&](size_t size) { return std::string(out, size); };
    EXPECT_EQ(written(push_ascii(out, "abc", 4, STRFLAG_TERMINATE)), "abc\0"s);
    // Three bytes hold the text but not its terminator, which is then left out.
    EXPECT_EQ(written(push_ascii(out, "abc", 3, STRFLAG_TERMINATE)), "abc");
    EXPECT_EQ(written(push_ascii(out, "a\xC3\xA9", 16, STRFLAG_UPPER)).front(), 'A');
    // The target is one byte past the base, so a zero byte comes first to align the text: 1 + 2 *
    // 2 + 2 = 7.
    EXPECT_EQ(written(push_ucs2(out, out + 1, "ab", 8, STRFLAG_TERMINATE)).size(), 7u);
    EXPECT_EQ(std::string(out + 1, 7), "\0a\0b\0\0\0"s);
    EXPECT_EQ(written(push_ucs2(nullptr, out, "ab", 3, STRFLAG_UPPER)), "A\0"s);
    // The 0x8000 selects UTF-16 here, and STRFLAG_ASCII overrides it in the next call.
    EXPECT_EQ(written(push_string_base(out, 0x8000, out, "a", 16, 0)), "a\0"s);
    EXPECT_EQ(written(push_string_base(out, 0x8000, out, "a", 16, STRFLAG_ASCII)), "a");
    // 14 digits, one byte for the accented letter and a terminator fill the 16-byte field; "xyz"
    // is cut, which errno reports.
    EXPECT_EQ(push_ascii_nstring(out, "12345678901234\xC3\xA9xyz"), 15u);
    EXPECT_EQ(errno, E2BIG);
    EXPECT_EQ(written(16), "12345678901234\x82\0"s);
}

TEST(PushPull, PullsNoFurtherThanTheSpan) {
    // Two letters, a terminator and a "z" behind it that must stay unread: with STRFLAG_TERMINATE
    // 6 of the 8 bytes are consumed.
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
        EXPECT_EQ(pull_string_fn(nullptr, 0, field, bytes(row.src), sizeof(field), row.flags),
                  row.consumed);
        EXPECT_STREQ(field, row.text);
        EXPECT_EQ(pull_string_hmem_fn(nullptr, 0, text, bytes(row.src), row.flags), row.consumed);
        EXPECT_EQ(text, row.text);
    }
    char field[4];
    const std::string odd = "#a\0\0\0"s;
    pull_ucs2(odd.data(), field, bytes(odd).subspan(1), sizeof(field), 0);
    EXPECT_STREQ(field, ""); // one byte skipped: "\0\0"
    // The accented letter needs two bytes in UTF-8, but "ab" and the terminator leave one of the
    // four.
    pull_ascii(field, bytes("ab\x82\x82"), sizeof(field), 0);
    EXPECT_STREQ(field, "ab"); // never half a character
    std::string text;
    EXPECT_EQ(pull_string_hmem_fn(nullptr, 0, text, DATA_BLOB(0x100000, 'a'),
                                  STRFLAG_ASCII | STRFLAG_TERMINATE),
              0u);
    EXPECT_DEATH(pull_string_fn(nullptr, 0, field, {}, 4, 0), "");
}

TEST(Bounds, NothingBeyondTheEnd) {
    EXPECT_FALSE(trans_oob(10, 4, 6));
    EXPECT_TRUE(trans_oob(10, 4, 7));
    // In 32 bits this sum would wrap to 1 and look small enough.
    EXPECT_TRUE(trans_oob(10, 0xFFFFFFFF, 2));
    const DATA_BLOB blob{1, 2, 3, 4, 'a', 0, 'b'};
    const uint8_t *start = blob.data();
    EXPECT_EQ(get_safe_SVAL(blob, start, 5, -1), 'b' << 8);
    EXPECT_EQ(get_safe_SVAL(blob, start, 6, -1), -1);
    EXPECT_EQ(get_safe_IVAL(blob, start, 0, -1), 0x04030201);
    // This offset plus 4 wraps to 2, so comparing the plain sum with the size would let it
    // through.
    EXPECT_EQ(get_safe_IVAL(blob, start + 1, SIZE_MAX - 1, -1), -1);
    EXPECT_FALSE(is_offset_safe(std::span(blob).subspan(1), start, 2));
    EXPECT_STREQ(get_safe_str_ptr(blob, start, 4), "a");
    EXPECT_EQ(get_safe_str_ptr(blob, start, 6), nullptr);
    EXPECT_EQ(utf16_len_n(u"ab", 10), 6u);
    EXPECT_EQ(utf16_len_n(u"ab", 4), 4u);
    EXPECT_EQ(ascii_len_n("ab", 2), 2u);
    EXPECT_EQ(ascii_len_n("ab", 9), 3u);
}

TEST(SmbHeader, LengthsFollowTheByteCount) {
    DATA_BLOB packet(39);
    EXPECT_EQ(set_message_bcc(packet.data(), 0), 39u);
    EXPECT_EQ(message_push_blob(packet, bytes("0123456789")), 10);
    EXPECT_EQ(packet.size(), 49u);
    // The length leaves out the 4 bytes it stands in: 49 - 4 = 45.
    EXPECT_EQ(packet[3], 45);
    EXPECT_EQ(packet[37], 10);
    // 10 + 65535 is more than the 16-bit byte count can hold, and the packet must stay as it was.
    EXPECT_EQ(message_push_blob(packet, DATA_BLOB(0xFFFF)), -1);
    EXPECT_EQ(packet.size(), 49u);
    packet[36] = 200; // words that are not there
    EXPECT_EQ(message_push_blob(packet, bytes("x")), -1);
    EXPECT_EQ(interpret_protocol("nt1", 9), 5);
    EXPECT_EQ(interpret_protocol("SMB2", 9), 9);
    EXPECT_EQ(map_share_mode_to_deny_mode(7, 0), 4);
    EXPECT_EQ(map_share_mode_to_deny_mode(8, 0x20000), 7);
}

} // namespace
