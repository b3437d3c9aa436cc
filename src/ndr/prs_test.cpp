#include "base/testing.h"
#include "ndr/prs.h"
#include "ndr/rpc_hdr.h"
#include "text/encode.h"

static std::string written(const prs_buffer &ps) {
    return data_blob_hex_string(ps.buffer.first(ps.offset));
}

TEST(Prs, Growth) {
    struct {
        uint32_t size, offset, extra, expected;
    } cases[] = {{0, 0, 4, 128},
                 {0, 0, 300, 300},
                 {128, 128, 1, 256},
                 {1000, 1000, 1, 2000},
                 {100, 100, 200, 364}};
    for (auto &c : cases) {
        prs_buffer ps;
        ASSERT_TRUE(prs_init(ps, c.size, nullptr, MARSHALL));
        ps.offset = c.offset;
        EXPECT_TRUE(prs_grow(ps, c.extra));
        EXPECT_EQ(prs_data_size(ps), c.expected);
    }
    no_log quiet;
    prs_buffer in;
    ASSERT_TRUE(prs_init(in, 4, nullptr, UNMARSHALL));
    EXPECT_FALSE(prs_set_offset(in, 5));
    EXPECT_EQ(prs_mem_get(in, UINT32_MAX), nullptr);
    EXPECT_TRUE(prs_force_grow(in, 4));
    EXPECT_TRUE(prs_set_offset(in, 8));
    EXPECT_FALSE(prs_grow(in, UINT32_MAX));
}

TEST(Prs, FieldsBothWays) {
    for (bool big : {false, true}) {
        prs_buffer ps;
        ASSERT_TRUE(prs_init(ps, 0, nullptr, MARSHALL));
        prs_set_endian_data(ps, big);
        uint8_t byte = 0xFF;
        uint32_t word = 0x01020304;
        uint64_t longer = 0x1122334455667788;
        std::u16string text = u"ab", empty;
        uint16_t shorts[] = {1, 2};
        auto run = [&] {
            return prs_uint8("", ps, 0, byte) && prs_align(ps) && prs_uint32("", ps, 0, word) &&
                   prs_uint64("", ps, 0, longer) && prs_unistr("", ps, 0, text) &&
                   prs_unistr("", ps, 0, empty) && prs_uint16s(false, "", ps, 0, shorts);
        };
        ASSERT_TRUE(run());
        EXPECT_EQ(written(ps), big ? "ff00000001020304556677881122334400610062000000000001"
                                     "0002"
                                   : "ff0000000403020188776655443322116100620000000000010002"
                                     "00");
        uint32_t end = ps.offset;
        byte = 0, word = 0, longer = 0, text = u"", shorts[1] = 0;
        ps.offset = 0;
        prs_switch_type(ps, UNMARSHALL);
        ps.buffer[2] = 0xAA;
        ASSERT_TRUE(run());
        EXPECT_EQ(ps.offset, end);
        EXPECT_EQ(word, 0x01020304u);
        EXPECT_EQ(longer, 0x1122334455667788u);
        EXPECT_EQ(text, u"ab");
        EXPECT_EQ(shorts[1], 2);
        EXPECT_EQ(ps.buffer[2], 0); // padding is zeroed while reading, too
    }
}

TEST(Prs, CopiesAndMemory) {
    prs_buffer ps, other;
    DATA_BLOB data{1, 2, 3, 4};
    ASSERT_TRUE(prs_init_data_blob(ps, data, nullptr));
    EXPECT_EQ(prs_offset(ps), 4u);
    ASSERT_TRUE(prs_init(other, 0, nullptr, MARSHALL));
    ASSERT_TRUE(prs_append_prs_data(other, ps));
    EXPECT_TRUE(prs_append_some_data(other, data, 1, 2));
    EXPECT_FALSE(prs_append_some_data(other, data, 3, 2));
    EXPECT_FALSE(prs_append_some_data(other, data, 3, UINT32_MAX - 1));
    EXPECT_EQ(written(other), "010203040203");
    EXPECT_EQ(prs_data_blob(ps).size(), 4280u);

    prs_buffer borrowed;
    prs_give_memory(borrowed, std::span(data));
    uint32_t word = 0x0A0B0C0D;
    ASSERT_TRUE(prs_uint32("", borrowed, 0, word));
    EXPECT_EQ(data[0], 0x0D);
    no_log quiet;
    EXPECT_FALSE(prs_uint32("", borrowed, 0, word)); // not ours to enlarge
    EXPECT_EQ(prs_take_memory(other).size(), 128u);
    EXPECT_EQ(prs_data_size(other), 0u);
}

TEST(Prs, MemoryContext) {
    HMEM_CTX *ctx = hmem_new(nullptr);
    prs_buffer ps;
    ASSERT_TRUE(prs_init(ps, 0, ctx, UNMARSHALL));
    EXPECT_EQ(prs_get_mem_context(ps), ctx);
    EXPECT_EQ(prs_alloc_mem(ps, 4, 0), nullptr);
    auto *words = static_cast<uint32_t *>(prs_alloc_mem(ps, 4, 3));
    EXPECT_EQ(words[2], 0u);
    EXPECT_EQ(hmem_total_blocks(ctx), 2u);
    hmem_free(ctx);
}

TEST(RpcHdr, Bind) {
    RPC_HDR hdr;
    RPC_HDR_RB rb;
    RPC_CONTEXT context;
    init_rpc_hdr(hdr, DCERPC_PKT_BIND, 3, 1, 72, 0);
    hdr.pack_type[0] = 0;
    init_rpc_context(context, 0, {{0x12345778}, 1}, {{0x8a885d04}, 2});
    init_rpc_hdr_rb(rb, 4280, 4280, 0, context);
    prs_buffer ps;
    ASSERT_TRUE(prs_init(ps, 0, nullptr, MARSHALL));
    ASSERT_TRUE(smb_io_rpc_hdr("", hdr, ps, 0));
    EXPECT_EQ(written(ps), "05000b03100000004800000001000000");
    ASSERT_TRUE(smb_io_rpc_hdr_rb("", rb, ps, 0));
    EXPECT_EQ(ps.offset, 72u);

    RPC_HDR_RB back;
    prs_switch_type(ps, UNMARSHALL);
    ps.offset = RPC_HEADER_LEN;
    ASSERT_TRUE(smb_io_rpc_hdr_rb("", back, ps, 0));
    EXPECT_EQ(back.rpc_context.at(0).transfer.at(0), context.transfer[0]);
    ps.offset = RPC_HEADER_LEN;
    ps.buffer[RPC_HEADER_LEN + 8] = 0; // no contexts
    EXPECT_FALSE(smb_io_rpc_hdr_rb("", back, ps, 0));
    rb.num_contexts = 2; // more than there are
    EXPECT_FALSE(smb_io_rpc_hdr_rb("", rb, ps, 0));
}

TEST(RpcHdr, BigEndianPeersAndLongAddresses) {
    DATA_BLOB packet = strhex_to_data_blob("05000c03000000000048000000000001");
    RPC_HDR hdr;
    prs_buffer ps;
    prs_give_memory(ps, std::span(packet));
    prs_switch_type(ps, UNMARSHALL);
    ASSERT_TRUE(smb_io_rpc_hdr("", hdr, ps, 0));
    EXPECT_EQ(hdr.frag_len, 72);
    EXPECT_TRUE(ps.big_endian_data);

    RPC_HDR_BA ba, back;
    init_rpc_hdr_ba(ba, 1, 2, 3, std::string(299, 'a'), 1, 0, 0, {{7}, 2});
    prs_buffer out;
    ASSERT_TRUE(prs_init(out, 0, nullptr, MARSHALL));
    ASSERT_TRUE(smb_io_rpc_hdr_ba("", ba, out, 0));
    EXPECT_EQ(out.offset, 8u + 2 + 256 + 2 + 8 + 20); // address, padding, result, syntax
    prs_switch_type(out, UNMARSHALL);
    out.offset = 0;
    ASSERT_TRUE(smb_io_rpc_hdr_ba("", back, out, 0));
    EXPECT_EQ(back.addr.len, 300);
    EXPECT_EQ(back.transfer, ba.transfer);
}
