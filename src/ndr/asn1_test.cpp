#include "ndr/asn1.h"
#include "ndr/ber_oid.h"
#include "text/testing.h"

#include <gtest/gtest.h>

namespace {

std::string written(const auto &write) {
    asn1_data a;
    DATA_BLOB blob;
    write(a);
    return asn1_blob(a, blob) ? hex(blob) : "error";
}

struct loaded : asn1_data {
    explicit loaded(const std::string &octets) { asn1_load(*this, unhex(octets)); }
};

} // namespace

TEST(Asn1, LengthsTakeAsFewOctetsAsTheyNeed) {
    const struct {
        size_t size;
        std::string begin;
    } cases[] = {{0, "0400"},       {127, "047f"},       {128, "048180"},      {255, "0481ff"},
                 {256, "04820100"}, {65535, "0482ffff"}, {65536, "0483010000"}};
    for (const auto &[size, begin] : cases) {
        const std::string out =
            written([&](asn1_data &a) { asn1_write_OctetString(a, DATA_BLOB(size, 0xAB)); });
        EXPECT_EQ(out.substr(0, begin.size() + 2), begin + (size ? "ab" : ""));
        EXPECT_EQ(out.size(), begin.size() + 2 * size);
    }
}

TEST(Asn1, OuterLengthsCountTheLengthsInside) {
    const std::string out = written([](asn1_data &a) {
        asn1_pushed c(a, ber_context(1)), s(a, BER_SEQUENCE);
        asn1_write_OctetString(a, DATA_BLOB(125));
    });
    EXPECT_EQ(out.substr(0, 14), "a18181307f047d");
    loaded a(out);
    DATA_BLOB content;
    {
        asn1_started c(a, ber_context(1)), s(a, BER_SEQUENCE);
        asn1_read_OctetString(a, content);
    }
    EXPECT_FALSE(a.has_error);
    EXPECT_EQ(content.size(), 125u);
}

TEST(Asn1, Numbers) {
    const struct {
        int32_t value;
        const char *octets;
        int32_t read; // signs are not extended
    } cases[] = {{0, "020100", 0},
                 {127, "02017f", 127},
                 {128, "02020080", 128},
                 {255, "020200ff", 255},
                 {256, "02020100", 256},
                 {-1, "0201ff", 255},
                 {-128, "020180", 128},
                 {-129, "0202ff7f", 0xff7f},
                 {-256, "0202ff00", 0xff00},
                 {INT32_MAX, "02047fffffff", INT32_MAX},
                 {INT32_MIN, "020480000000", INT32_MIN}};
    for (const auto &[value, octets, read] : cases) {
        EXPECT_EQ(written([v = value](asn1_data &a) { asn1_write_Integer(a, v); }), octets);
        loaded a(octets);
        int32_t number = 1;
        EXPECT_TRUE(asn1_read_Integer(a, number));
        EXPECT_EQ(number, read) << octets;
    }
}

TEST(Asn1, OtherElementsAsTheyAreWritten) {
    const DATA_BLOB ab = unhex("ab");
    const struct {
        const char *octets;
        std::function<void(asn1_data &)> write;
    } cases[] = {
        {"0a012c", [](asn1_data &a) { asn1_write_enumerated(a, 300); }},
        {"0101ff010100",
         [](asn1_data &a) { asn1_write_BOOLEAN(a, true), asn1_write_BOOLEAN(a, false); }},
        {"8201ff", [](asn1_data &a) { asn1_write_BOOLEAN_context(a, true, 2); }},
        {"1b026869", [](asn1_data &a) { asn1_write_GeneralString(a, "hi"); }},
        {"8701ab", [&](asn1_data &a) { asn1_write_ContextSimple(a, 7, ab); }},
        {"030204ab", [&](asn1_data &a) { asn1_write_BitString(a, ab, 4); }},
        {"06022b06", [](asn1_data &a) { asn1_write_OID(a, "1.3.6"); }},
        {"error", [](asn1_data &a) { asn1_write_OID(a, "1.3.x"), asn1_write_uint8(a, 1); }},
        {"error", [](asn1_data &a) { asn1_push_tag(a, BER_SET); }},
        {"error", [](asn1_data &a) { asn1_pop_tag(a); }},
    };
    for (const auto &[octets, write] : cases)
        EXPECT_EQ(written(write), octets);
}

TEST(Asn1, WhatWasWrittenReadsBack) {
    loaded a("0101ff 8201fe 030204ab 0300");
    bool truth = false;
    EXPECT_TRUE(asn1_read_BOOLEAN(a, truth) && truth);
    EXPECT_TRUE(asn1_read_BOOLEAN_context(a, truth, 2) && !truth); // only ff is true
    DATA_BLOB bits;
    uint8_t padding;
    EXPECT_TRUE(asn1_read_BitString(a, bits, padding));
    EXPECT_EQ(hex(bits) + "/" + std::to_string(padding), "ab/4");
    EXPECT_FALSE(asn1_read_BitString(a, bits, padding)); // not even the count of unused bits
    EXPECT_TRUE(a.has_error && bits.empty() && padding == 0);
}

TEST(Asn1, TagsThatDoNotHoldWhatTheyPromise) {
    const struct {
        const char *octets;
        int64_t remaining;
    } cases[] = {{"04 03 112233", 3},
                 {"04 80 03 112233", 3},         // the indefinite form reads like one octet
                 {"04 84 00000003 112233", 3},   // more octets than needed
                 {"04 85 0100000003 112233", 3}, // 32 bits stay
                 {"04 82 0100 00112233445566778899", -1},
                 {"04 84 ffffffff 00", -1},
                 {"05 00", -1},
                 {"04", -1},
                 {"04 82 01", -1},
                 {"", -1}};
    for (const auto &[octets, remaining] : cases) {
        loaded a(octets);
        EXPECT_EQ(asn1_start_tag(a, BER_OCTET_STRING), remaining >= 0) << octets;
        EXPECT_EQ(asn1_tag_remaining(a), remaining) << octets;
        EXPECT_EQ(a.has_error, remaining < 0);
    }
}

TEST(Asn1, ATagIsReadToItsEndAndNoFurther) {
    for (size_t count : {1, 2, 3}) {
        loaded a("3002 1122 33");
        DATA_BLOB read(count);
        ASSERT_TRUE(asn1_start_tag(a, BER_SEQUENCE) && asn1_read(a, read));
        EXPECT_EQ(asn1_end_tag(a), count == 2);
        EXPECT_EQ(a.has_error, count != 2);
    }
}

TEST(Asn1, LookingAheadIsNoError) {
    loaded a("3000 01");
    ASSERT_TRUE(asn1_start_tag(a, BER_SEQUENCE));
    EXPECT_FALSE(asn1_peek_tag(a, 1)); // the tag has ended
    EXPECT_FALSE(a.has_error);
    ASSERT_TRUE(asn1_end_tag(a));
    uint8_t octets[2];
    EXPECT_FALSE(asn1_peek(a, octets));
    EXPECT_FALSE(a.has_error);
    EXPECT_EQ(a.offset, 3u);
    EXPECT_FALSE(asn1_read(a, octets));
    EXPECT_TRUE(a.has_error);

    loaded none("01");
    EXPECT_FALSE(asn1_peek_tag(none, 1)); // no tag is open
    EXPECT_TRUE(none.has_error);
}

TEST(Asn1, ChecksFailOnOtherValues) {
    const auto passes = [](const char *octets, const auto &check) {
        loaded a(octets);
        return check(a);
    };
    for (int value : {1, 2})
        EXPECT_EQ(passes("0a0101", [&](auto &a) { return asn1_check_enumerated(a, value); }),
                  value == 1);
    for (bool value : {true, false})
        EXPECT_EQ(passes("0101ff", [&](auto &a) { return asn1_check_BOOLEAN(a, value); }), value);
    for (std::string oid : {"1.3.6.1", "1.3.6.2"})
        EXPECT_EQ(passes("06032b0601", [&](auto &a) { return asn1_check_OID(a, oid); }),
                  oid == "1.3.6.1");
}

TEST(Asn1, AMegabyteOfOpenedTagsEndsAtOnce) {
    DATA_BLOB tags(1 << 20);
    for (size_t i = 0; i < tags.size(); i += 4)
        std::ranges::copy(unhex("3082ffff"), &tags[i]);
    asn1_data a;
    asn1_load_nocopy(a, tags);
    size_t depth = 0;
    while (asn1_start_tag(a, BER_SEQUENCE))
        depth++;
    EXPECT_EQ(depth, 128u);
    EXPECT_TRUE(a.has_error);

    asn1_data w;
    for (depth = 0; asn1_push_tag(w, BER_SEQUENCE);)
        depth++;
    EXPECT_EQ(depth, 128u);
}

TEST(Asn1, AStreamHoldsAWholeMessageOrNot) {
    size_t size = 0;
    EXPECT_EQ(asn1_full_tag(unhex("3005112233"), BER_SEQUENCE, size), STATUS_MORE_ENTRIES);
    EXPECT_EQ(asn1_full_tag(unhex("3005112233445566"), BER_SEQUENCE, size), NT_STATUS_OK);
    EXPECT_EQ(size, 7u);
    EXPECT_EQ(asn1_full_tag(unhex("3105112233445566"), BER_SEQUENCE, size), STATUS_MORE_ENTRIES);
}

TEST(Asn1, ObjectIdentifiers) {
    const struct {
        const char *text, *octets;
    } written[] = {{"1.3.6.1.5.5.2", "2b0601050502"},
                   {"1.2.840.113554.1.2.2", "2a864886f712010202"},
                   {"1.2.840.113556.1.4.803", "2a864886f7140104 8623"},
                   {"2.999.1", "3701"}, // the first two arcs share one octet
                   {"1.2.4294967295", "2a8fffffff7f"},
                   {"1.2", nullptr},
                   {"1.2.x", nullptr}};
    for (const auto &[text, octets] : written) {
        DATA_BLOB blob;
        ASSERT_EQ(ber_write_OID_String(blob, text), octets != nullptr) << text;
        EXPECT_EQ(blob, unhex(octets ? octets : ""));
    }
    const struct {
        const char *octets, *text;
    } read[] = {{"2b0601", "1.3.6.1"}, {"2b80", "1.3"}, {"2b", nullptr}, {"2b86", nullptr}};
    for (const auto &[octets, text] : read) {
        std::string out;
        ASSERT_EQ(ber_read_OID_String(unhex(octets), out), text != nullptr) << octets;
        EXPECT_EQ(out, text ? text : "");
    }
}
