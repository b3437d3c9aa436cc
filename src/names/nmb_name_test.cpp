#include "config/util_names.h"
#include "names/nmb_name.h"

#include <gtest/gtest.h>

namespace {

std::string text_of(const DATA_BLOB &wire) { return {wire.begin(), wire.end()}; }

std::string many(std::string_view unit, int times) {
    std::string text;
    while (times-- > 0)
        text += unit;
    return text;
}

TEST(NmbName, IsWrittenAsPairsOfLetters) {
    using namespace std::literals;
    EXPECT_EQ(text_of(name_mangle("fred", 0x20)), " EGFCEFEE" + many("CA", 12) + "\0"s);
    EXPECT_EQ(text_of(name_mangle("*", 0x20)), " CK" + many("A", 30) + "\0"s);
    // In packets the wildcard keeps its type.
    EXPECT_EQ(text_of(nmb_name_wire({"*", "", 0x20})), " CK" + many("A", 28) + "CA\0"s);
    EXPECT_EQ(text_of(nmb_name_wire({"X", "", 0x1b})), " FI" + many("CA", 14) + "BL\0"s);
}

TEST(NmbName, BecomesUpperCaseInTheDosCharset) {
    EXPECT_EQ(make_nmb_name("müller", 0x120).name, "M\x9ALLER");
    EXPECT_EQ(make_nmb_name("müller", 0x120).name_type, 0x20);
    EXPECT_EQ(make_nmb_name("a-name-that-is-too-long", 0).name, "A-NAME-THAT-IS-");
    EXPECT_EQ(make_nmb_name("\x01\x02__MSBROWSE__\x02", 1).name, "\x01\x02__MSBROWSE__\x02");
}

TEST(NmbName, CarriesTheScopeWithoutEmptyLabels) {
    set_global_scope("a..corp.");
    const DATA_BLOB wire = name_mangle("x", 0);
    set_global_scope("");
    EXPECT_EQ(text_of(wire).substr(33), std::string("\1A\4CORP\0", 8));
    EXPECT_EQ(name_len(wire), int(wire.size()));
    EXPECT_EQ(nmb_namestr({"FRED", "A.CORP", 0x20}), "FRED<20>.A.CORP");
}

TEST(NmbName, EqualWhateverTheCaseButNotTheType) {
    EXPECT_TRUE(nmb_name_equal({"M\x9ALLER", "", 0x20}, {"m\x81ller", "", 0x20}));
    EXPECT_FALSE(nmb_name_equal({"A", "", 0x20}, {"A", "", 0}));
    EXPECT_FALSE(nmb_name_equal({"A", "X", 0}, {"A", "", 0}));
}

TEST(NmbName, LengthStaysInsideThePacket) {
    const struct {
        DATA_BLOB packet;
        int length;
    } cases[] = {
        {{}, -1},         {{0}, 1},       {{0xC0, 12}, 2},   {{0xC0}, -1},
        {{1, 'a', 0}, 3}, {{1, 'a'}, -1}, {{2, 'a', 0}, -1}, {{1, 'a', 1, 'b', 0, 9}, 5},
    };
    for (const auto &[packet, length] : cases)
        EXPECT_EQ(name_len(packet), length) << hex_text(packet);
}

TEST(NmbName, IsFoundThroughAPointer) {
    DATA_BLOB packet = name_mangle("müller", 0x1b);
    data_blob_append(packet, DATA_BLOB{0xC0, 0, 0xC0, 99});
    std::string name;
    EXPECT_EQ(name_extract(packet, 0, name), 0x1b);
    EXPECT_EQ(name, "MÜLLER         ");
    EXPECT_EQ(name_extract(packet, packet.size() - 4, name), 0x1b);
    EXPECT_EQ(name, "MÜLLER         ");
    EXPECT_EQ(name_extract(packet, packet.size() - 2, name), -1); // refers to nothing
    EXPECT_EQ(name_extract(packet, packet.size() - 1, name), -1);
    EXPECT_EQ(name_extract(packet, packet.size(), name), -1);
    packet[5] = 'Q';
    EXPECT_EQ(name_extract(packet, 0, name), 0);
    EXPECT_EQ(name, "");
}

} // namespace
