#include "base/testing.h"
#include "names/nbt_name.h"
#include "text/testing.h"

namespace {

constexpr int whole = NDR_DO_SCALARS | NDR_DO_BUFFERS;

DATA_BLOB pushed(const std::vector<std::string> &names) {
    ndr_push out;
    for (const std::string &name : names)
        if (ndr_push_nbt_string(out, whole, name) != NDR_ERR_SUCCESS)
            return {};
    const auto bytes = ndr_push_blob(out);
    return {bytes.begin(), bytes.end()};
}

TEST(NbtName, WritesWhatStandsThereAlreadyAsAPointer) {
    const DATA_BLOB bytes = pushed({"a.example.lan", "b.example.lan", "example.lan", "", "lan"});
    EXPECT_EQ(hex(bytes), "0161076578616d706c65036c616e00"
                          "0162c002"
                          "c002"
                          "00"
                          "c00a");
    ndr_pull in(bytes);
    for (const char *expected : {"a.example.lan", "b.example.lan", "example.lan", "", "lan"}) {
        std::string name;
        ASSERT_EQ(ndr_pull_nbt_string(in, whole, name), NDR_ERR_SUCCESS);
        EXPECT_EQ(name, expected);
    }
    EXPECT_EQ(in.remaining(), 0u);
}

TEST(NbtName, RefusesNamesThatCannotBeWritten) {
    const no_log quiet;
    EXPECT_FALSE(pushed({std::string(62, 'x')}).empty());
    EXPECT_TRUE(pushed({std::string(63, 'x')}).empty());
    EXPECT_TRUE(pushed({"a..b"}).empty());
    ndr_push far;
    ASSERT_EQ(ndr_push_zero(far, 0x4000), NDR_ERR_SUCCESS);
    ASSERT_EQ(ndr_push_nbt_string(far, whole, "a"), NDR_ERR_SUCCESS);
    EXPECT_EQ(ndr_push_nbt_string(far, whole, "a"), NDR_ERR_STRING);
}

TEST(NbtName, ReadsNoMoreThanThereIs) {
    const std::string nine = "016101610161016101610161016101610161";
    const struct {
        std::string bytes;
        const char *name; // null: refused
        uint32_t place = 0;
    } cases[] = {
        {nine + "00", "a.a.a.a.a.a.a.a.a", 19},
        {nine + "016100", nullptr},
        {"3f" + std::string(126, '6') + "00",
         "fffffffffffffffffffffffffffffffffffffffffffffffffffffffffff"
         "ffff",
         65},
        {"c002016100", "a", 5}, // the position is behind the name that it refers to
        {"c002c004c006c008016100", "a", 11},
        {"c002c004c006c008c00a016100", nullptr},
        {"c000", nullptr},
        {"c0", nullptr},
        {"c005", nullptr},
        {"4161", nullptr},
        {"0261", nullptr},
        {"0161", nullptr},
        {"", nullptr},
    };
    const no_log quiet;
    for (const auto &[text, expected, place] : cases) {
        const DATA_BLOB bytes = unhex(text);
        ndr_pull in(bytes);
        std::string name;
        ASSERT_EQ(ndr_pull_nbt_string(in, whole, name) == NDR_ERR_SUCCESS, expected != nullptr)
            << text;
        if (expected) {
            EXPECT_EQ(name, expected);
            EXPECT_EQ(in.offset, place) << text;
        }
    }
}

TEST(NbtName, KeepsNameTypeAndScope) {
    const nbt_name names[] = {{"FRED", "corp", 0x20}, {"*", {}, 0}, {"FIFTEEN-LETTERS", {}, 0x1b}};
    for (const nbt_name &name : names) {
        DATA_BLOB blob;
        nbt_name read;
        EXPECT_EQ(nbt_name_to_blob(blob, name), NT_STATUS_OK);
        EXPECT_EQ(nbt_name_from_blob(blob, read), NT_STATUS_OK);
        EXPECT_EQ(nbt_name_string(read), nbt_name_string(name));

        ASSERT_EQ(ndr_push_struct_blob(blob, name, ndr_push_wrepl_nbt_name), NDR_ERR_SUCCESS);
        EXPECT_EQ(blob[4] == 0x1b, name.type == 0x1b);
        ASSERT_EQ(ndr_pull_struct_blob_all(blob, read, ndr_pull_wrepl_nbt_name), NDR_ERR_SUCCESS);
        EXPECT_EQ(nbt_name_string(read), nbt_name_string(name));
    }
    const no_log quiet;
    DATA_BLOB blob;
    EXPECT_FALSE(NT_STATUS_IS_OK(nbt_name_to_blob(blob, {"SIXTEEN-LETTERS-", {}, 0})));
    nbt_name read;
    EXPECT_FALSE(NT_STATUS_IS_OK(nbt_name_from_blob(unhex("02515100"), read)));
    EXPECT_EQ(nbt_name_string({"A<B", "x\xE9", 0x1b}), "A%3cB<1b>-x%e9");
}

TEST(NbtName, ARecordHoldsAddressesOrBytes) {
    nbt_res_rec record;
    record.name = {"FRED", {}, 0x20};
    record.rr_type = 0x20;
    record.addresses = {{0x6000, "10.0.0.1"}};
    ndr_push out;
    out.flags = NDR_BIG_ENDIAN | NDR_NO_ALIGN;
    ASSERT_EQ(ndr_push_nbt_res_rec(out, whole, record), NDR_ERR_SUCCESS);
    EXPECT_EQ(hex(ndr_push_blob(out).subspan(34)), "0020000000000000000660000a000001");
    record.data = {1, 2};
    ndr_push raw;
    raw.flags = out.flags;
    ASSERT_EQ(ndr_push_nbt_res_rec(raw, whole, record), NDR_ERR_SUCCESS);
    EXPECT_EQ(hex(ndr_push_blob(raw).subspan(42)), "00020102");
    ndr_pull in(ndr_push_blob(raw));
    in.flags = out.flags;
    ASSERT_EQ(ndr_pull_nbt_res_rec(in, whole, record), NDR_ERR_SUCCESS);
    EXPECT_EQ(record.data, (DATA_BLOB{1, 2}));
}

TEST(NbtName, CallsAHostByItsShortName) {
    const struct {
        std::optional<std::string> host;
        const char *called;
    } cases[] = {{{}, "*SMBSERVER"},
                 {"192.0.2.1", "*SMBSERVER"},
                 {"fs", "FS"},
                 {"fs.lan", "FS.LAN"},
                 {"fileserver01.example.lan", "FILESERVER01"},
                 {"twenty-letters-long-", "*SMBSERVER"},
                 {"sixteen-letters-.lan", "*SMBSERVER"}};
    for (const auto &[host, expected] : cases) {
        nbt_name called;
        nbt_choose_called_name(called, host, 0x20);
        EXPECT_EQ(called.name, expected);
    }
}

} // namespace
