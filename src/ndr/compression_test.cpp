#include "ndr/lzxpress.h"
#include "ndr/mszip.h"
#include "ndr/ndr_compression.h"
#include "ndr/testing.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>

static DATA_BLOB text(const std::string &s) { return {s.begin(), s.end()}; }

static DATA_BLOB xpress(const DATA_BLOB &plain) {
    DATA_BLOB out(lzxpress_bound(plain.size()));
    out.resize(size_t(lzxpress_compress(plain, out)));
    return out;
}

TEST(Lzxpress, Vectors) {
    EXPECT_EQ(xpress({}), DATA_BLOB());
    EXPECT_EQ(xpress({7}), unhex("00000000 07"));
    EXPECT_EQ(xpress(DATA_BLOB(8, 'a')), unhex("00000040 61 0400"));
    EXPECT_EQ(xpress(DATA_BLOB(300, 'a')), unhex("00000060 61 0700 9f ff 1501 0700"));

    struct {
        const char *input;
        size_t room;
        const char *expected;
    } cases[] = {{"00000040 61 0400", 5, "aaaaa"},
                 {"00000020 6162 1000 63", 9, "abc"},        // reaches too far back
                 {"00000040 61 0700 0f ff 0000", 9, "aaaa"}, // a length of 0 in 16 bits is 3
                 {"00000040 61 07", 9, "a"},
                 {"000000", 9, ""}};
    for (auto &c : cases) {
        DATA_BLOB out(c.room);
        out.resize(size_t(lzxpress_decompress(unhex(c.input), out)));
        EXPECT_EQ(out, text(c.expected)) << c.input;
    }
}

static ndr_error_code packed(int algorithm, const DATA_BLOB &plain, DATA_BLOB &out) {
    ndr_push sub, content;
    NDR_CHECK(ndr_push_compression_start(sub, content, algorithm, NDR_NO_SIZE));
    NDR_CHECK(ndr_push_array_uint8(content, NDR_DO_SCALARS, plain));
    NDR_CHECK(ndr_push_compression_end(sub, content, algorithm, NDR_NO_SIZE));
    auto bytes = ndr_push_blob(sub);
    out.assign(bytes.begin(), bytes.end());
    return NDR_ERR_SUCCESS;
}

TEST(NdrCompression, RoundTrip) {
    std::mt19937 random(1);
    DATA_BLOB noise(0x5000), same(0x10000, 'x');
    std::ranges::generate(noise, [&] { return uint8_t(random()); });
    DATA_BLOB twice = noise; // the second half is found in the chunk before
    twice.insert(twice.end(), noise.begin(), noise.end());
    for (int algorithm : {DRSUAPI_COMPRESSION_TYPE_MSZIP, DRSUAPI_COMPRESSION_TYPE_XPRESS})
        for (const DATA_BLOB &plain : {DATA_BLOB(), DATA_BLOB(0x8000), same, twice}) {
            SCOPED_TRACE(plain.size());
            DATA_BLOB bytes;
            ASSERT_EQ(packed(algorithm, plain, bytes), NDR_ERR_SUCCESS);
            ndr_pull sub(bytes), content;
            ASSERT_EQ(ndr_pull_compression_start(sub, content, algorithm, uint32_t(plain.size())),
                      NDR_ERR_SUCCESS);
            EXPECT_EQ(DATA_BLOB(content.data.begin(), content.data.end()), plain);
            EXPECT_EQ(sub.remaining(), 0u);
            ndr_pull again(bytes), wrong;
            EXPECT_EQ(ndr_pull_compression_start(again, wrong, algorithm, 1), NDR_ERR_COMPRESSION);
        }
    ndr_push sub, content;
    EXPECT_EQ(ndr_push_compression_start(sub, content, 4, NDR_NO_SIZE), NDR_ERR_COMPRESSION);
}

TEST(NdrCompression, ChunksOfOtherLengths) {
    constexpr int MSZIP = DRSUAPI_COMPRESSION_TYPE_MSZIP, XPRESS = DRSUAPI_COMPRESSION_TYPE_XPRESS;
    struct {
        int algorithm;
        const char *input; // for 3 bytes
        ndr_error_code code;
    } cases[] = {{XPRESS, "03000000 05000000 0000000061", NDR_ERR_SUCCESS}, // the rest is zeros
                 {MSZIP, "03000000 04000000 434b0300", NDR_ERR_COMPRESSION},
                 {MSZIP, "01800000 04000000 434b0300", NDR_ERR_COMPRESSION},
                 {MSZIP, "00000000 05000000 434b0300", NDR_ERR_BUFSIZE}};
    for (auto &c : cases) {
        DATA_BLOB bytes = unhex(c.input);
        ndr_pull sub(bytes), content;
        EXPECT_EQ(ndr_pull_compression_start(sub, content, c.algorithm, 3), c.code) << c.input;
        if (c.code == NDR_ERR_SUCCESS) {
            EXPECT_TRUE(std::ranges::equal(content.data, DATA_BLOB{'a', 0, 0}));
        }
    }
}

TEST(Mszip, BlocksShareTheirWindow) {
    std::mt19937 random(2);
    DATA_BLOB plain(0x8000), bytes;
    std::ranges::generate(plain, [&] { return uint8_t(random()); });
    plain.insert(plain.end(), plain.begin() + 20000, plain.begin() + 21000);
    ASSERT_EQ(packed(DRSUAPI_COMPRESSION_TYPE_MSZIP, plain, bytes), NDR_ERR_SUCCESS);
    ndr_pull in(bytes);
    auto state = ZIPdecomp_state(), fresh = ZIPdecomp_state();
    for (size_t done = 0; done < plain.size();) {
        uint32_t size, compressed;
        ASSERT_EQ(ndr_pull_uint32(in, 0, size), NDR_ERR_SUCCESS);
        ASSERT_EQ(ndr_pull_uint32(in, 0, compressed), NDR_ERR_SUCCESS);
        auto block = in.data.subspan(in.offset, compressed);
        ASSERT_EQ(ndr_pull_advance(in, compressed), NDR_ERR_SUCCESS);
        DATA_BLOB out(size), alone(size);
        ASSERT_EQ(ZIPdecompress(*state, block, out), 0);
        EXPECT_TRUE(std::ranges::equal(out, std::span(plain).subspan(done, size)));
        if (done > 0) {
            EXPECT_EQ(ZIPdecompress(*fresh, block, alone), 0);
            EXPECT_NE(alone, out);
        }
        done += size;
    }
    DATA_BLOB out(10), long_out(0x8001), long_in(38915);
    EXPECT_EQ(ZIPdecompress(*state, text("XK\3"), out), 2);
    EXPECT_EQ(ZIPdecompress(*state, text("CK\7"), out), 2); // there is no block type 3
    EXPECT_EQ(ZIPdecompress(*state, long_in, out), 5);
    EXPECT_EQ(ZIPdecompress(*state, text("CK"), long_out), 6);
}
