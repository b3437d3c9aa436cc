// Tests of the engine below the descriptions: numbers, texts, sub-contexts, relative pointers.
#include "base/testing.h"
#include "ndr/lsa.h"
#include "ndr/testing.h"

#include <algorithm>

constexpr int whole = NDR_DO_SCALARS | NDR_DO_BUFFERS;

static std::string hex(ndr_push &ndr) { return data_blob_hex_string(ndr_push_blob(ndr)); }

// What a value behind one byte looks like, and whether it comes back.
template <class T>
static void check(const char *what, uint32_t flags, T value, const char *expected,
                  ndr_error_code (*push)(ndr_push &, int, T),
                  ndr_error_code (*pull)(ndr_pull &, int, T &)) {
    SCOPED_TRACE(what);
    ndr_push out;
    out.flags = flags;
    ASSERT_EQ(ndr_push_uint8(out, whole, 0xFF), NDR_ERR_SUCCESS);
    ASSERT_EQ(push(out, whole, value), NDR_ERR_SUCCESS);
    EXPECT_EQ(hex(out).substr(2), expected);
    ndr_pull in(ndr_push_blob(out));
    in.flags = flags;
    in.offset = 1;
    T back{};
    ASSERT_EQ(pull(in, whole, back), NDR_ERR_SUCCESS);
    EXPECT_EQ(back, value);
    EXPECT_EQ(in.remaining(), 0u);
    ndr_pull cut(ndr_push_blob(out).first(out.offset - 1));
    cut.flags = flags;
    cut.offset = 1;
    EXPECT_EQ(pull(cut, whole, back), NDR_ERR_BUFSIZE);
}
#define CHECK(name, flags, value, expected)                                                        \
    check(#name, flags, value, expected, ndr_push_##name, ndr_pull_##name)

TEST(Ndr, Numbers) {
    constexpr uint64_t n = 0x0011223344556677;
    CHECK(uint8, 0, uint8_t{0x12}, "12");
    CHECK(int16, 0, int16_t{-2}, "00feff");
    CHECK(uint16, NDR_BIG_ENDIAN, uint16_t{0x1234}, "001234");
    CHECK(uint32, 0, 0x56789ABCu, "000000bc9a7856");
    CHECK(uint32, NDR_BIG_ENDIAN, 0x56789ABCu, "00000056789abc");
    CHECK(uint32, NDR_BIG_ENDIAN | NDR_LITTLE_ENDIAN, 0x56789ABCu, "000000bc9a7856");
    CHECK(uint32, NDR_NO_ALIGN, 0x56789ABCu, "bc9a7856");
    CHECK(udlong, 0, n, "0000007766554433221100");
    CHECK(udlong, NDR_BIG_ENDIAN, n, "0000004455667700112233");
    CHECK(udlongr, 0, n, "0000003322110077665544");
    CHECK(hyper, 0, n, "000000000000007766554433221100");
    CHECK(NTTIME_1sec, 0, uint64_t{30'000'000}, "000000000000000300000000000000");
    CHECK(uint1632, 0, uint16_t{0x1234}, "003412");
    CHECK(uint1632, NDR_USE_NDR64, uint16_t{0x1234}, "00000034120000");
    CHECK(uint3264, 0, 0x1234u, "00000034120000");
    CHECK(uint3264, NDR_USE_NDR64, 0x1234u, "000000000000003412000000000000");
    CHECK(time_t, 0, time_t{-1}, "000000ffffffff");
    CHECK(time_t, 0, time_t{0xF0000000}, "000000000000f0");
    CHECK(double, 0, 1.5, "00000000000000000000000000f83f");
    CHECK(NTSTATUS, 0, NT_STATUS_WRONG_PASSWORD, "0000006a0000c0");

    // Values that their places cannot hold.
    ndr_push out;
    ASSERT_EQ(ndr_push_time_t(out, whole, time_t{1} << 40), NDR_ERR_SUCCESS);
    ASSERT_EQ(ndr_push_time_t(out, whole, -2), NDR_ERR_SUCCESS);
    ASSERT_EQ(ndr_push_pointer(out, whole, uint64_t{1} << 40), NDR_ERR_SUCCESS);
    EXPECT_EQ(hex(out), "feffffff00000000ffffffff");
    no_log quiet;
    uint32_t narrow;
    uint16_t narrower;
    DATA_BLOB high = unhex("01000000 01000000");
    ndr_pull in(high);
    in.flags = NDR_USE_NDR64;
    EXPECT_EQ(ndr_pull_uint3264(in, whole, narrow), NDR_ERR_NDR64);
    in.offset = 0;
    in.flags |= NDR_BIG_ENDIAN;
    EXPECT_EQ(ndr_pull_uint1632(in, whole, narrower), NDR_ERR_NDR64);
}

TEST(Ndr, AddressesPointersBlobs) {
    ndr_push out;
    ASSERT_EQ(ndr_push_ipv4address(out, whole, "10.0.0.1"), NDR_ERR_SUCCESS);
    EXPECT_EQ(hex(out), "0100000a");
    std::string address;
    ndr_pull in(ndr_push_blob(out));
    ASSERT_EQ(ndr_pull_ipv4address(in, whole, address), NDR_ERR_SUCCESS);
    EXPECT_EQ(address, "10.0.0.1");
    EXPECT_EQ(ndr_push_ipv4address(out, whole, "::1"), NDR_ERR_IPV4ADDRESS);

    int a = 0, b = 0;
    ndr_push unique, full;
    for (const int *target : {&a, &b, (int *)nullptr, &a})
        ASSERT_EQ(ndr_push_unique_ptr(unique, target), NDR_ERR_SUCCESS);
    EXPECT_EQ(hex(unique), "00000200040002000000000008000200");
    for (const int *target : {&a, &b, &a})
        ASSERT_EQ(ndr_push_full_ptr(full, target), NDR_ERR_SUCCESS);
    EXPECT_EQ(hex(full), "010000000200000001000000");

    struct {
        uint32_t flags;
        const char *expected;
    } blobs[] = {{0, "ff00000002000000abcd"}, {NDR_REMAINING, "ffabcd"}, {NDR_ALIGN4, "ff000000"}};
    for (auto &blob : blobs) {
        ndr_push ndr;
        ndr.flags = blob.flags;
        ASSERT_EQ(ndr_push_uint8(ndr, whole, 0xFF), NDR_ERR_SUCCESS);
        ASSERT_EQ(ndr_push_DATA_BLOB(ndr, whole, {0xAB, 0xCD}), NDR_ERR_SUCCESS);
        EXPECT_EQ(hex(ndr), blob.expected);
    }
}

TEST(Ndr, BuffersAndFlags) {
    ndr_push ndr;
    ndr.offset = 1023;
    ASSERT_EQ(ndr_push_uint8(ndr, whole, 1), NDR_ERR_SUCCESS);
    EXPECT_EQ(ndr.data.size(), 2048u);
    ndr_push large;
    ASSERT_EQ(ndr_push_zero(large, 5000), NDR_ERR_SUCCESS);
    EXPECT_EQ(large.data.size(), 5001u);
    EXPECT_EQ(ndr_push_expand(large, UINT32_MAX), NDR_ERR_BUFSIZE);

    uint32_t flags = NDR_BIG_ENDIAN | NDR_USE_NDR64 | NDR_REMAINING | NDR_RELATIVE_REVERSE;
    ndr_set_flags(flags, NDR_LITTLE_ENDIAN | NDR_ALIGN4 | NDR_NO_RELATIVE_REVERSE);
    EXPECT_EQ(flags, NDR_LITTLE_ENDIAN | NDR_ALIGN4 | NDR_NO_RELATIVE_REVERSE);

    uint32_t value = 7;
    DATA_BLOB five(5);
    EXPECT_EQ(ndr_pull_struct_blob(five, value), NDR_ERR_SUCCESS);
    EXPECT_EQ(ndr_pull_struct_blob_all(five, value), NDR_ERR_UNREAD_BYTES);
    EXPECT_EQ(ndr_size_struct(value, 0), 4u);
    EXPECT_EQ(ndr_size_struct(value, NDR_SIZE_ONLY), 0u);
    EXPECT_EQ(ndr_errstr(ndr_error_code(19)), "Unknown NDR error: 19");
    EXPECT_EQ(ndr_map_error2ntstatus(NDR_ERR_UNREAD_BYTES), NT_STATUS_PORT_MESSAGE_TOO_LONG);
}

TEST(Ndr, Strings) {
    constexpr uint32_t L = NDR_STR_LEN4, S = NDR_STR_SIZE4, N = NDR_STR_NOTERM, C = NDR_STR_CHARLEN,
                       A = NDR_STR_ASCII, S2 = NDR_STR_SIZE2, B = NDR_STR_BYTESIZE,
                       Z = NDR_STR_NULLTERM, R = NDR_REMAINING;
    struct {
        uint32_t flags;
        const char *text, *expected;
        ndr_error_code pull = NDR_ERR_SUCCESS;
    } cases[] = {
        {L | S, "ab", "03000000 00000000 03000000 610062000000"},
        {L | S | N, "ab", "02000000 00000000 02000000 61006200"},
        {L | S | C, "ab", "02000000 00000000 02000000 610062000000"},
        {L | A, "ab", "00000000 03000000 616200"},
        {S | NDR_BIG_ENDIAN, "ab", "00000003 006100620000"},
        {S2 | NDR_STR_UTF8, "\u00e4", "0300 c3a400"},
        {S2 | N | B | A, "ab", "0200 6162"},
        {S | B, "ab", "06000000 610062000000", NDR_ERR_STRING},
        {Z, "ab", "610062000000"},
        {Z | A, "", "00"},
        {N | R, "ab", "61006200"},
        {S | N, "", "00000000"},
        {L | N | C | Z | R, "", "", NDR_ERR_STRING},
    };
    for (auto &c : cases) {
        SCOPED_TRACE(c.expected);
        ndr_push out;
        out.flags = c.flags;
        ASSERT_EQ(ndr_push_string(out, whole, c.text), NDR_ERR_SUCCESS);
        EXPECT_EQ(hex(out), data_blob_hex_string(unhex(c.expected)));
        ndr_pull in(ndr_push_blob(out));
        in.flags = c.flags;
        std::string text;
        EXPECT_EQ(ndr_pull_string(in, whole, text), c.pull);
        EXPECT_EQ(text, c.pull == NDR_ERR_SUCCESS ? c.text : "");
    }

    struct {
        uint32_t flags;
        const char *input;
        ndr_error_code code;
        const char *text = "";
    } pulls[] = {
        {L | S, "02000000 00000000 03000000 610062000000", NDR_ERR_STRING},
        {L | S, "03000000 01000000 03000000 610062000000", NDR_ERR_STRING},
        {S, "00000080 6100", NDR_ERR_BUFSIZE}, // the length in bytes would be 0 in 32 bits
        {N, "6100", NDR_ERR_STRING},
        {Z, "61006200", NDR_ERR_SUCCESS, "ab"},
        {S | A, "04000000 61006200", NDR_ERR_SUCCESS, "a"},
    };
    for (auto &c : pulls) {
        DATA_BLOB input = unhex(c.input);
        ndr_pull in(input);
        in.flags = c.flags;
        std::string text;
        EXPECT_EQ(ndr_pull_string(in, whole, text), c.code) << c.input;
        EXPECT_EQ(text, c.text);
    }
    ndr_push out;
    out.flags = S2;
    EXPECT_EQ(ndr_push_string(out, whole, std::string(65535, 'a')), NDR_ERR_LENGTH);
    out.flags = Z | A;
    ASSERT_EQ(ndr_push_string(out, whole, std::string_view("a\0b", 3)), NDR_ERR_SUCCESS);
    EXPECT_EQ(hex(out), "6100");
}

TEST(Ndr, StringLists) {
    auto push = [](uint32_t flags, const ndr_strings &texts) {
        ndr_push ndr;
        ndr.flags = flags;
        EXPECT_EQ(ndr_push_string_array(ndr, whole, texts), NDR_ERR_SUCCESS);
        EXPECT_EQ(ndr.flags, flags);
        return hex(ndr);
    };
    auto pull = [](uint32_t flags, const char *input) {
        DATA_BLOB data = unhex(input);
        ndr_pull ndr(data);
        ndr.flags = flags;
        ndr_strings texts;
        ndr_error_code code = ndr_pull_string_array(ndr, whole, texts);
        return code == NDR_ERR_SUCCESS ? texts : ndr_strings{ndr_errstr(code)};
    };
    constexpr uint32_t listed = NDR_STR_NULLTERM | NDR_STR_ASCII,
                       to_end = NDR_STR_NOTERM | NDR_REMAINING | NDR_STR_ASCII;
    EXPECT_EQ(push(listed, {"a", "b"}), "6100620000");
    EXPECT_EQ(push(to_end, {"a", "b"}), "610062");
    EXPECT_EQ(pull(listed, "6100620000"), (ndr_strings{"a", "b"}));
    EXPECT_EQ(pull(to_end, "61000062"), (ndr_strings{"a", "", "b"}));
    EXPECT_EQ(pull(listed, "610062"), (ndr_strings{"a", "b"})); // the end may be missing
    EXPECT_EQ(pull(NDR_STR_NOTERM | NDR_REMAINING, "610000"), ndr_strings{"NDR_ERR_BUFSIZE"});
    EXPECT_EQ(pull(NDR_STR_NOTERM, "6100"), ndr_strings{"NDR_ERR_STRING"});
}

TEST(Ndr, CharacterFields) {
    ndr_push out;
    ASSERT_EQ(ndr_push_charset(out, whole, "ab", 3, 2, CHARSET_UTF16LE), NDR_ERR_SUCCESS);
    ASSERT_EQ(ndr_push_charset(out, whole, "abcd", 2, 1, CHARSET_DOS), NDR_ERR_SUCCESS);
    EXPECT_EQ(hex(out), "6100620000006162");
    ndr_pull in(ndr_push_blob(out));
    std::string text;
    ASSERT_EQ(ndr_pull_charset(in, whole, text, 3, 2, CHARSET_UTF16LE), NDR_ERR_SUCCESS);
    EXPECT_EQ(text, "ab");
    in.offset = 0;
    EXPECT_EQ(ndr_check_string_terminator(in, 3, 2), NDR_ERR_SUCCESS);
    EXPECT_EQ(ndr_check_string_terminator(in, 2, 2), NDR_ERR_ARRAY_SIZE);
    EXPECT_EQ(ndr_check_string_terminator(in, 0, 2), NDR_ERR_SUCCESS);
    EXPECT_EQ(ndr_check_string_terminator(in, 0x80000001, 2), NDR_ERR_BUFSIZE);
    EXPECT_EQ(in.offset, 0u);
    EXPECT_EQ(ndr_charset_length("ab", CHARSET_UTF8), 3u);
}

TEST(Ndr, CountedTextsInACharsetOfSeveralBytes) {
    set_charsets("UTF-8", "LOCALE", "UTF-8");
    lsa_AsciiString text, back;
    text.string = "a\u00e4";
    DATA_BLOB bytes;
    EXPECT_EQ(ndr_push_struct_blob(bytes, text), NDR_ERR_SUCCESS);
    EXPECT_EQ(ndr_pull_struct_blob(bytes, back), NDR_ERR_SUCCESS);
    EXPECT_EQ(back.string, text.string);
    set_charsets("UTF-8", "LOCALE", "CP850");
}

TEST(Ndr, Tokens) {
    ndr_token_list list;
    int a = 0, b = 0;
    uint32_t value = 0;
    list.store(&a, 1);
    list.store(&a, 2);
    list.store(&b, 3);
    EXPECT_EQ(ndr_token_peek(list, &a), 2u);
    auto any = [](const void *, const void *) { return 0; };
    ASSERT_EQ(ndr_token_retrieve_cmp_fn(list, nullptr, value, any, true), NDR_ERR_SUCCESS);
    EXPECT_EQ(value, 3u);
    for (uint32_t expected : {2, 1}) {
        ASSERT_EQ(ndr_token_retrieve(list, &a, value), NDR_ERR_SUCCESS);
        EXPECT_EQ(value, expected);
    }
    EXPECT_EQ(ndr_token_retrieve(list, &a, value), NDR_ERR_TOKEN);
}

TEST(Ndr, Subcontexts) {
    struct {
        uint32_t header;
        int64_t size;
        uint32_t flags;
        const char *expected;
    } cases[] = {
        {0, NDR_NO_SIZE, 0, "0102030405"},
        {0, 7, 0, "01020304050000"},
        {2, NDR_NO_SIZE, 0, "0500 0102030405"},
        {4, 6, 0, "06000000 010203040500"},
        {4, NDR_NO_SIZE, NDR_USE_NDR64, "0500000000000000 0102030405"},
        {NDR_TYPE_SERIALISATION, NDR_NO_SIZE, 0,
         "01100800 cccccccc 08000000 00000000 0102030405000000"},
        {NDR_TYPE_SERIALISATION, NDR_NO_SIZE, NDR_BIG_ENDIAN,
         "01000008 cccccccc 00000008 00000000 0102030405000000"},
    };
    const DATA_BLOB content{1, 2, 3, 4, 5};
    for (auto &c : cases) {
        SCOPED_TRACE(c.expected);
        ndr_push out, sub;
        out.flags = c.flags;
        ASSERT_EQ(ndr_push_subcontext_start(out, sub, c.header, c.size), NDR_ERR_SUCCESS);
        ASSERT_EQ(ndr_push_array_uint8(sub, whole, content), NDR_ERR_SUCCESS);
        ASSERT_EQ(ndr_push_subcontext_end(out, sub, c.header, c.size), NDR_ERR_SUCCESS);
        EXPECT_EQ(hex(out), data_blob_hex_string(unhex(c.expected)));

        ndr_pull in(ndr_push_blob(out)), part;
        in.flags = c.flags;
        DATA_BLOB back(5);
        ASSERT_EQ(ndr_pull_subcontext_start(in, part, c.header, c.size), NDR_ERR_SUCCESS);
        ASSERT_EQ(ndr_pull_array_uint8(part, whole, back), NDR_ERR_SUCCESS);
        ASSERT_EQ(ndr_pull_subcontext_end(in, part, c.header, c.size), NDR_ERR_SUCCESS);
        EXPECT_EQ(back, content);
        EXPECT_EQ(in.remaining(), 0u);
    }

    struct {
        uint32_t header;
        int64_t size;
        const char *input;
        ndr_error_code code;
    } faults[] = {
        {2, 6, "0500 0102030405", NDR_ERR_SUBCONTEXT},
        {2, NDR_NO_SIZE, "0600 0102030405", NDR_ERR_BUFSIZE},
        {0, 6, "0102030405", NDR_ERR_BUFSIZE},
        {3, NDR_NO_SIZE, "0102030405", NDR_ERR_SUBCONTEXT},
        {NDR_TYPE_SERIALISATION, NDR_NO_SIZE, "01010800 cccccccc 00000000 00000000",
         NDR_ERR_SUBCONTEXT},
        {NDR_TYPE_SERIALISATION, NDR_NO_SIZE, "01100800 cccccccc 01000000 00000000 00",
         NDR_ERR_SUBCONTEXT},
    };
    for (auto &c : faults) {
        DATA_BLOB input = unhex(c.input);
        ndr_pull in(input), part;
        EXPECT_EQ(ndr_pull_subcontext_start(in, part, c.header, c.size), c.code) << c.input;
    }
}

TEST(Ndr, RelativePointers) {
    int target = 0;
    ndr_push forward;
    ASSERT_EQ(ndr_push_zero(forward, 8), NDR_ERR_SUCCESS);
    ASSERT_EQ(ndr_push_relative_ptr1(forward, &target), NDR_ERR_SUCCESS);
    ASSERT_EQ(ndr_push_zero(forward, 28), NDR_ERR_SUCCESS);
    ASSERT_EQ(ndr_push_relative_ptr2_start(forward, &target), NDR_ERR_SUCCESS);
    EXPECT_EQ(forward.data[8], 40);
    EXPECT_EQ(forward.offset, 40u);

    // A target of 5 bytes at 20 goes to the end of 64 bytes, aligned down to 58.
    ndr_push out, area;
    out.flags = NDR_RELATIVE_REVERSE | NDR_ALIGN2;
    ASSERT_EQ(ndr_push_subcontext_start(out, area, 0, 64), NDR_ERR_SUCCESS);
    ASSERT_EQ(ndr_push_relative_ptr1(area, &target), NDR_ERR_SUCCESS);
    area.offset = 20;
    ASSERT_EQ(ndr_push_relative_ptr2_start(area, &target), NDR_ERR_SUCCESS);
    ASSERT_EQ(ndr_push_bytes(area, "abcde", 5), NDR_ERR_SUCCESS);
    ASSERT_EQ(ndr_push_relative_ptr2_end(area, &target), NDR_ERR_SUCCESS);
    EXPECT_EQ(area.offset, 20u);
    EXPECT_EQ(area.relative_end_offset, 58u);
    ASSERT_EQ(ndr_push_subcontext_end(out, area, 0, 64), NDR_ERR_SUCCESS);
    EXPECT_EQ(hex(out), "3a000000" + std::string(2 * 54, '0') + "616263646500");

    ndr_push fresh;
    fresh.flags = NDR_RELATIVE_REVERSE;
    ASSERT_EQ(ndr_push_relative_ptr1(fresh, &target), NDR_ERR_SUCCESS);
    ASSERT_EQ(ndr_push_relative_ptr2_start(fresh, &target), NDR_ERR_SUCCESS);
    EXPECT_EQ(ndr_push_relative_ptr2_end(fresh, &target), NDR_ERR_RELATIVE);
    fresh.relative_end_offset = UINT32_MAX;
    EXPECT_EQ(ndr_push_relative_ptr2_start(fresh, &target), NDR_ERR_RELATIVE);

    DATA_BLOB four(4);
    ndr_pull in(four);
    in.relative_base_offset = 8;
    EXPECT_EQ(ndr_pull_relative_ptr1(in, &target, UINT32_MAX - 7), NDR_ERR_BUFSIZE); // wraps to 0
    EXPECT_EQ(ndr_pull_relative_ptr2(in, &target), NDR_ERR_TOKEN);
}

TEST(Ndr, Guids) {
    const GUID guid{0x12345678, 0x9abc, 0xdef0, {0x01, 0x23}, {0x45, 0x67, 0x89, 0xab, 0xcd, 0xef}};
    EXPECT_EQ(GUID_string(guid), "12345678-9abc-def0-0123-456789abcdef");
    EXPECT_EQ(GUID_string2(guid), "{12345678-9abc-def0-0123-456789abcdef}");
    EXPECT_EQ(NS_GUID_string(guid), "12345678-9abcdef0-01234567-89abcdef");
    EXPECT_EQ(GUID_hexstring(guid), "78563412bc9af0de0123456789abcdef");
    GUID back;
    for (const std::string &text : {GUID_string(guid), GUID_string2(guid), GUID_hexstring(guid)}) {
        back = {};
        EXPECT_EQ(GUID_from_string(text, back), NT_STATUS_OK);
        EXPECT_EQ(back, guid);
    }
    EXPECT_EQ(NS_GUID_from_string(NS_GUID_string(guid), back), NT_STATUS_OK);
    EXPECT_EQ(back, guid);
    for (const char *text :
         {"12345678-9abc-def0-0123-456789abcdef0", "x2345678-9abc-def0-0123-456789abcdef",
          "x8563412bc9af0de0123456789abcdef", ""})
        EXPECT_EQ(GUID_from_string(text, back), NT_STATUS_INVALID_PARAMETER) << text;
    GUID random = GUID_random();
    EXPECT_EQ(random.time_hi_and_version >> 12, 4);
    EXPECT_EQ(random.clock_seq[0] >> 6, 2);
    EXPECT_FALSE(policy_handle_empty({1, {}}));
}

TEST(Ndr, Sids) {
    const dom_sid four = *dom_sid_parse_hmem("S-1-5-21-1-2-3"),
                  six = *dom_sid_parse_hmem("S-1-5-21-1-2-3-4-5");
    const std::string plain = "0104000000000005 15000000 01000000 02000000 03000000";
    auto pushed = [](auto push, const dom_sid &sid) {
        ndr_push ndr;
        ndr_error_code code = push(ndr, whole, sid);
        return code == NDR_ERR_SUCCESS ? hex(ndr) : ndr_errstr(code);
    };
    auto pulled = [](auto pull, const std::string &input) {
        DATA_BLOB data = unhex(input);
        ndr_pull ndr(data);
        dom_sid sid = *dom_sid_parse_hmem("S-1-1-0");
        ndr_error_code code = pull(ndr, whole, sid);
        return code == NDR_ERR_SUCCESS ? dom_sid_string(sid) : ndr_errstr(code);
    };
    auto packed = [](const std::string &text) { return data_blob_hex_string(unhex(text)); };
    EXPECT_EQ(pushed(ndr_push_dom_sid, four), packed(plain));
    EXPECT_EQ(pushed(ndr_push_dom_sid2, four), packed("04000000" + plain));
    EXPECT_EQ(pushed(ndr_push_dom_sid28, four), packed(plain + "00000000"));
    EXPECT_EQ(pushed(ndr_push_dom_sid28, six), "NDR_ERR_RANGE");
    EXPECT_EQ(pushed(ndr_push_dom_sid0, {}), "");
    dom_sid bad = four;
    bad.num_auths = 16;
    EXPECT_EQ(pushed(ndr_push_dom_sid, bad), "NDR_ERR_RANGE");

    EXPECT_EQ(pulled(ndr_pull_dom_sid, plain), "S-1-5-21-1-2-3");
    EXPECT_EQ(pulled(ndr_pull_dom_sid, "01ff000000000005"), "NDR_ERR_RANGE");
    EXPECT_EQ(pulled(ndr_pull_dom_sid2, "03000000" + plain), "NDR_ERR_ARRAY_SIZE");
    EXPECT_EQ(pulled(ndr_pull_dom_sid28, plain + "00000000"), "S-1-5-21-1-2-3");
    EXPECT_EQ(pulled(ndr_pull_dom_sid28, "0106000000000005" + std::string(40, '1')), "S-0-0");
    EXPECT_EQ(pulled(ndr_pull_dom_sid28, plain), "NDR_ERR_BUFSIZE");
    EXPECT_EQ(pulled(ndr_pull_dom_sid0, ""), "S-0-0");
}

TEST(Ndr, PrintedLines) {
    auto lines = [](uint32_t flags, auto print) {
        return ndr_print_string_with([&](ndr_print &ndr) {
            ndr.flags = flags;
            ndr.depth = 0;
            print(ndr);
        });
    };
    EXPECT_EQ(lines(0,
                    [](ndr_print &ndr) {
                        ndr_print_bitmap_flag(ndr, 4, "FIELD", 0x30, 0x20);
                        ndr_print_bitmap_flag(ndr, 4, "BIT", 0x04, 0x04);
                        ndr_print_time_t(ndr, "t", -1);
                        ndr_print_enum(ndr, "e", "E", nullptr, 9);
                        ndr_print_string_array(ndr, "s", {"a"});
                    }),
              "0x02: FIELD                     (2)\n"
              "   1: BIT                      \n"
              "t                        : (time_t)-1\n"
              "e                        : UNKNOWN_ENUM_VALUE (9)\n"
              "s: ARRAY(1)\n"
              "    [0]                      : 'a'\n");
    auto count = [&](size_t size) {
        std::string text = lines(NDR_PRINT_HEX, [&](ndr_print &ndr) {
            ndr_print_array_uint8(ndr, "b", DATA_BLOB(size, 0xAB));
        });
        return std::ranges::count(text, '\n');
    };
    EXPECT_EQ(count(600), 1);
    EXPECT_EQ(count(601), 602);
}
