// Every described record: a sample with its size goes out, comes back and survives damage.
#include "base/testing.h"
#include "ndr/drsblobs.h"
#include "ndr/drsuapi.h"
#include "ndr/lsa.h"
#include "ndr/notify.h"
#include "ndr/svcctl.h"
#include "ndr/testing.h"
#include "ndr/xattr.h"
#include "text/charcnv.h"

#include <random>

constexpr int whole = NDR_DO_SCALARS | NDR_DO_BUFFERS;

static DATA_BLOB pushed(const any_record &record, uint32_t flags) {
    ndr_push ndr;
    ndr.flags = flags;
    EXPECT_EQ(record.push(ndr), NDR_ERR_SUCCESS);
    auto bytes = ndr_push_blob(ndr);
    return {bytes.begin(), bytes.end()};
}

static ndr_error_code pulled(any_record &record, std::span<const uint8_t> bytes, uint32_t flags) {
    ndr_pull ndr(bytes);
    ndr.flags = flags;
    return record.pull(ndr);
}

TEST(Records, SizesAndRoundTrip) {
    for (auto &record : every_record()) {
        SCOPED_TRACE(record->name);
        const DATA_BLOB bytes = pushed(*record, 0);
        EXPECT_EQ(bytes.size(), record->size ? record->size : bytes.size());
        for (uint32_t flags : {0u, +NDR_BIG_ENDIAN, +NDR_USE_NDR64, +NDR_NO_ALIGN}) {
            SCOPED_TRACE(flags);
            ASSERT_EQ(pulled(*record, pushed(*record, flags), flags), NDR_ERR_SUCCESS);
            EXPECT_EQ(data_blob_hex_string(pushed(*record, 0)), data_blob_hex_string(bytes));
        }
    }
}

// Whatever comes in ends with a record that can be printed and written, or with an error.
TEST(Records, Damage) {
    silent_conversions silent;
    no_log quiet;
    std::mt19937 random(8);
    auto below = [&](size_t n) { return size_t(random() % n); };
    for (uint32_t flags : {0u, +NDR_BIG_ENDIAN, +NDR_USE_NDR64})
        for (auto &record : every_record()) {
            const DATA_BLOB bytes = pushed(*record, flags);
            for (int i = 0; i < 300 && !bytes.empty(); i++) {
                DATA_BLOB damaged = bytes;
                for (size_t changes = below(4); changes > 0; changes--)
                    damaged[below(damaged.size())] = uint8_t(below(2) ? random() : 0xFF);
                if (below(3) == 0)
                    damaged.resize(below(damaged.size() + 1));
                damaged.shrink_to_fit(); // so that the sanitizer sees the end
                if (pulled(*record, damaged, flags) != NDR_ERR_SUCCESS)
                    continue;
                for (uint32_t print_flags : {0u, +NDR_PRINT_SET_VALUES})
                    ndr_print_string_with([&](ndr_print &ndr) {
                        ndr.flags = print_flags;
                        record->print(ndr);
                    });
                ndr_push again; // may refuse what it was given
                (void)record->push(again);
            }
        }
}

TEST(Records, ListsDoNotExhaustTheStack) {
    auto list = [](int items) {
        ndr_push ndr;
        for (int i = 0; i < items; i++) // a pointer to the next one and an empty object
            for (uint32_t word : {uint32_t(i + 1 < items), 0u, 0u, 0u, 0u})
                EXPECT_EQ(ndr_push_uint32(ndr, whole, word), NDR_ERR_SUCCESS);
        ndr_pull in(ndr_push_blob(ndr));
        drsuapi_DsReplicaObjectListItem first;
        ndr_error_code code = ndr_get_described(in, whole, first);
        std::string text = code == NDR_ERR_SUCCESS ? ndr_print_struct_string("first", first) : "";
        return std::pair(code, text);
    };
    EXPECT_EQ(list(1900).first, NDR_ERR_SUCCESS);
    EXPECT_EQ(list(100000).first, NDR_ERR_RANGE);
    std::string text = list(3).second; // flat
    size_t items = 0;
    for (size_t at = 0; (at = text.find("\n    next_object: struct drsuapi_", at)) != text.npos;
         at++)
        items++;
    EXPECT_EQ(items, 2u);
}

// A few bytes that ask for the same megabyte again and again.
TEST(Records, TargetsDoNotOverlapWithoutEnd) {
    constexpr uint32_t COUNT = 100000, LONG = 1000000;
    no_log quiet;
    ndr_push out;
    EXPECT_EQ(ndr_push_uint32(out, whole, COUNT), NDR_ERR_SUCCESS);
    for (uint32_t i = 0; i < COUNT; i++)
        EXPECT_EQ(ndr_push_uint32(out, whole, 4 + 4 * COUNT), NDR_ERR_SUCCESS);
    for (uint32_t word : {0u, 0u, +TRUST_AUTH_TYPE_CLEAR, LONG})
        EXPECT_EQ(ndr_push_uint32(out, whole, word), NDR_ERR_SUCCESS);
    EXPECT_EQ(ndr_push_zero(out, LONG), NDR_ERR_SUCCESS);
    trustCurrentPasswords back;
    EXPECT_EQ(ndr_pull_struct_blob(ndr_push_blob(out), back), NDR_ERR_RANGE);
}

TEST(Records, FaultyInput) {
    struct {
        const char *name, *input;
        std::function<ndr_error_code(std::span<const uint8_t>)> pull;
        ndr_error_code code;
    } cases[] = {
#define CASE(type, input, code)                                                                    \
    {#type, input,                                                                                 \
     [](std::span<const uint8_t> in) {                                                             \
         type r;                                                                                   \
         return ndr_pull_struct_blob(in, r);                                                       \
     },                                                                                            \
     code}
        CASE(notify_array, "ffffffff00000000", NDR_ERR_BUFSIZE),
        CASE(xattr_DosAttrib, "00000000 00000000", NDR_ERR_BAD_SWITCH),
        CASE(xattr_DosAttrib, "01000300 00000000", NDR_ERR_BAD_SWITCH),
        CASE(xattr_DosEAs, "0100000001000000 02000000 7800000000000000", NDR_ERR_ARRAY_SIZE),
        CASE(drsuapi_DsReplicaOID, "11270000", NDR_ERR_RANGE),
        CASE(drsuapi_DsReplicaOID, "0200000001000000 02000000 2b86", NDR_ERR_SUBCONTEXT),
        CASE(drsuapi_DsReplicaOID, "0300000001000000 02000000 2b06", NDR_ERR_ARRAY_SIZE),
        CASE(security_ace, "00000800 00000000 0101000000000001 00000000", NDR_ERR_BUFSIZE),
#undef CASE
    };
    for (auto &c : cases)
        EXPECT_EQ(c.pull(unhex(c.input)), c.code) << c.name << " " << c.input;

    DATA_BLOB out;
    notify_entry_array too_few{2, {notify_entry()}};
    EXPECT_EQ(ndr_push_struct_blob(out, too_few), NDR_ERR_ARRAY_SIZE);
    lsa_String too_long;
    too_long.string = std::string(40000, 'a');
    EXPECT_EQ(ndr_push_struct_blob(out, too_long), NDR_ERR_LENGTH);
    drsuapi_DsReplicaOID two_arcs;
    two_arcs.oid = "1.2";
    EXPECT_EQ(ndr_push_struct_blob(out, two_arcs), NDR_ERR_SUBCONTEXT);
}

TEST(Records, ServiceArray) {
    std::vector<ENUM_SERVICE_STATUSW> services(2), back(2);
    for (ENUM_SERVICE_STATUSW &service : services)
        service.service_name = service.display_name = "a";
    ndr_push out;
    ASSERT_EQ(ndr_push_ENUM_SERVICE_STATUSW_array(out, services), NDR_ERR_SUCCESS);
    EXPECT_EQ(out.offset, 88u);
    for (auto [at, place] : {std::pair(0, 72), {4, 76}, {36, 80}, {40, 84}})
        EXPECT_EQ(out.data[size_t(at)], place);
    ndr_pull in(ndr_push_blob(out)), cut(ndr_push_blob(out).first(71));
    ASSERT_EQ(ndr_pull_ENUM_SERVICE_STATUSW_array(in, back), NDR_ERR_SUCCESS);
    EXPECT_EQ(back[1].display_name, "a");
    EXPECT_EQ(ndr_pull_ENUM_SERVICE_STATUSW_array(cut, back), NDR_ERR_BUFSIZE);
}
