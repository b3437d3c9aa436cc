// Every described record: a sample with its size goes out, comes back and survives damage.
#include "base/charcnv.h"
#include "base/debug.h"
#include "base/encode.h"
#include "ndr/drsblobs.h"
#include "ndr/drsuapi.h"
#include "ndr/eventlog.h"
#include "ndr/named_pipe_auth.h"
#include "ndr/notify.h"
#include "ndr/samr.h"
#include "ndr/svcctl.h"
#include "ndr/winreg.h"
#include "ndr/xattr.h"
#include <gtest/gtest.h>
#include <random>

namespace {

const dom_sid sid = *dom_sid_parse_hmem("S-1-5-21-1-2-3");

secret secret_of(size_t size) { return secret(std::span<const uint8_t>(DATA_BLOB(size, 0x5A))); }

security_descriptor descriptor() {
    security_descriptor sd;
    sd.owner_sid = sd.group_sid = sid;
    security_ace plain, object;
    plain.trustee = object.trustee = sid;
    object.type = SEC_ACE_TYPE_ACCESS_ALLOWED_OBJECT;
    object.object.flags = SEC_ACE_OBJECT_TYPE_PRESENT | SEC_ACE_INHERITED_OBJECT_TYPE_PRESENT;
    sd.dacl = sd.sacl = security_acl{2, 0, 2, {plain, object}};
    return sd;
}

netr_SamInfo3 logon() {
    netr_SamInfo3 r;
    r.base.effectivename.string = "user";
    r.base.groupids = {{512, 7}, {513, 7}};
    r.base.key = secret_of(16);
    r.base.logondomainid = sid;
    r.sids = {{sid, 7}, {std::nullopt, 7}};
    return r;
}

named_pipe_auth_req_info3 client() {
    named_pipe_auth_req_info3 r;
    r.client_name = "b\u00e4r";
    r.client_addr = "10.0.0.1";
    r.server_name = "";
    r.sam_info3 = logon();
    r.session_key_length = 16;
    r.session_key = secret_of(16);
    r.gssapi_delegated_creds_length = 3;
    r.gssapi_delegated_creds = secret_of(3);
    return r;
}

notify_entry watch() {
    notify_entry r;
    r.server.id = 42;
    r.path = "abc";
    return r;
}

AuthenticationInformation authentication(uint32_t type) {
    AuthenticationInformation r;
    r.AuthType = type;
    r.AuthInfo.nt4owf.password = secret_of(16);
    r.AuthInfo.clear.password = secret_of(5);
    return r;
}

drsuapi_DsReplicaObject object() {
    drsuapi_DsReplicaObject r;
    r.pname.emplace().stringname = "DC=example";
    r.pname->sid = sid;
    ATTR attribute;
    attribute.paval.resize(2);
    attribute.paval[0].pval = secret_of(5);
    r.pattr = {attribute, attribute};
    return r;
}

template <class Reply> void fill(Reply &r) {
    r.pnc.emplace().stringname = "DC=example";
    r.puptodatevecsrc.emplace().rgcursors.resize(2);
    PrefixTableEntry prefix;
    prefix.prefix.oid = "1.2.840.113556.1.4.1";
    r.prefixtablesrc.pprefixentry = {prefix};
    r.pobjects = std::make_unique<drsuapi_DsReplicaObjectListItemEx>();
    r.pobjects->object = object();
    r.pobjects->parent_object_guid.emplace();
    r.pobjects->meta_data_ctr.emplace().rgmetadata.resize(2);
    r.pobjects->next_object = std::make_unique<drsuapi_DsReplicaObjectListItemEx>();
}

drsuapi_DsGetNCChangesCtr6 reply6() {
    drsuapi_DsGetNCChangesCtr6 r;
    fill(r);
    r.rgvalues.resize(1);
    r.rgvalues[0].aval.pval = secret_of(2);
    return r;
}

// A record with the functions that a test needs; the level is that of a union.
struct sample {
    const char *name;
    std::function<ndr_error_code(ndr_push &)> push;
    // Reads, prints and writes again what was read; the push may refuse it.
    std::function<ndr_error_code(ndr_pull &, DATA_BLOB &again)> recode;
    size_t size; // 0 where nobody has fixed it
};

constexpr int whole = NDR_DO_SCALARS | NDR_DO_BUFFERS;

template <class T> sample make(T r, size_t size = 0, uint32_t level = 0) {
    auto shared = std::make_shared<T>(std::move(r));
    const char *name = "";
    if constexpr (requires { T::ndr_name; })
        name = T::ndr_name;
    return {name,
            [=](ndr_push &ndr) {
                ndr.switch_tokens.store(shared.get(), level);
                return ndr_put_described(ndr, whole, *shared);
            },
            [=](ndr_pull &ndr, DATA_BLOB &again) {
                T back{};
                ndr.switch_tokens.store(&back, level);
                NDR_CHECK(ndr_get_described(ndr, whole, back));
                for (uint32_t flags : {0u, +NDR_PRINT_SET_VALUES})
                    (void)ndr_print_string_with([&](ndr_print &out) {
                        out.flags = flags;
                        out.switch_tokens.store(&back, level);
                        ndr_show_described(out, "r", back);
                    });
                (void)ndr_push_union_blob(again, back, level, ndr_put_described);
                return NDR_ERR_SUCCESS;
            },
            size};
}

std::vector<sample> samples() {
    std::vector<sample> all;
    auto add = [&]<class T>(size_t size, uint32_t level, auto edit) {
        T r{};
        edit(r);
        all.push_back(make<T>(std::move(r), size, level));
    };
#define ADD(type, size, level, ...)                                                                \
    add.operator()<type>(size, level, [&]([[maybe_unused]] type &r) { __VA_ARGS__; })
    ADD(GUID, 16, 0);
    ADD(dom_sid, 24, 0, r = sid);
    ADD(file_id, 24, 0);
    ADD(server_id, 4, 0);
    ADD(policy_handle, 20, 0, r = {1, {0x12345678}});
    ADD(security_descriptor, 20 + 2 * 24 + 2 * (8 + 32 + 68), 0, r = descriptor());
    ADD(sec_desc_buf, 8, 0);
    ADD(sec_desc_buf, 12 + 284, 0, r.sd = descriptor());
    ADD(lsa_String, 8, 0);
    ADD(lsa_StringLarge, 8 + 12 + 6, 0, r.string = "abc");
    ADD(lsa_AsciiString, 8 + 12 + 3, 0, r.string = "abc");
    ADD(lsa_AsciiStringLarge, 8 + 12 + 3, 0, r.string = "abc");
    ADD(lsa_PrivilegeSet, 12 + 12, 0, r.count = 1; r.set.resize(1));
    ADD(netr_SamInfo3, 204, 0);
    ADD(netr_SamInfo3, 0, 0, r = logon());
    for (uint32_t type : {0, 1, 4, 5, 7, 3})
        ADD(winreg_Data, 0, type, r = {"ab", 1, {"a", "b"}, {1, 2, 3}});

    ADD(named_pipe_auth_req, 16, 0);
    ADD(named_pipe_auth_req, 16 + 204, 0, r.level = 1);
    ADD(named_pipe_auth_req, 52, 0, r.level = 2);
    ADD(named_pipe_auth_req, 60, 0, r.level = 3);
    ADD(named_pipe_auth_req, 0, 0, r.level = 2; r.info.info2 = client());
    ADD(named_pipe_auth_req, 0, 0, r.level = 3; r.info.info3 = client());
    for (uint32_t level : {0, 1, 2, 3})
        ADD(named_pipe_auth_rep, level < 2 ? 20 : 36, 0, r.level = level);

    ADD(notify_entry, 52, 0, r = watch());
    ADD(notify_array, 4, 0);
    ADD(notify_array, 20, 0, r.num_depths = 1; r.depth.resize(1));
    ADD(notify_array, 24 + 56 + 52, 0, r.num_depths = 1;
        r.depth = {notify_depth{0, 0, 2, {watch(), watch()}}});
    ADD(notify_entry_array, 8 + 52, 0, r = {1, {watch()}});
    ADD(notify_event, 12, 0);

    ADD(eventlog_Record_kvs, 88, 0);
    ADD(eventlog_Record_kvs, 88 + 6 + 10 + 3 + 1, 0, r.source_name = "App"; r.num_of_strings = 2;
        r.strings = {"a", "bc"}; r.sid = {1, 2, 3}; r.data = {4});
    ADD(ENUM_SERVICE_STATUSW, 36 + 4, 0, r.service_name = "a");

    for (auto [type, size] : {std::pair(0, 16), {1, 32}, {2, 24}, {3, 20}})
        ADD(AuthenticationInformation, size, 0, r = authentication(type));
    ADD(trustAuthInOutBlob, 12 + 24, 0, r.count = 1; r.current = {{authentication(2)}});
    ADD(trustAuthInOutBlob, 12, 0, r.current.emplace(); r.previous.emplace());
    ADD(trustDomainPasswords, 512 + 8 + 24 + 4 + 8, 0,
        r.outgoing = {1, {authentication(TRUST_AUTH_TYPE_CLEAR)}});

    for (auto [version, size] : {std::pair(0xFFFF, 8), {1, 44}, {2, 57 + 3}, {3, 48}})
        ADD(xattr_DosAttrib, size, 0, r.version = version; r.info.oldinfo2.name = "abc");
    ADD(xattr_DOSATTRIB, 5, 0, r.version = 0xFFFF; r.info.compatinfoFFFF.attrib = 0x20);
    ADD(xattr_DOSATTRIB, 56, 0, r.version = 3; r.info.info3 = {XATTR_DOSINFO_ATTRIB, {0x20}});
    ADD(xattr_DOSATTRIB, 8 + 44, 0, r.version = 3; r.info.info3.info.attrib = 0x20);
    ADD(xattr_NTACL, 8, 0, r.version = 1);
    ADD(xattr_NTACL, 8 + 284, 0, r.version = 1; r.info.sd = descriptor());
    ADD(xattr_NTACL, 28, 0, r.version = 2; r.info.sd_hs2.emplace());
    ADD(xattr_NTACL, 80 + 284, 0, r.version = 3; r.info.sd_hs3.emplace().sd = descriptor());
    ADD(xattr_DosStreams, 8, 0);
    ADD(xattr_DosStreams, 12, 0, r.streams.emplace());
    ADD(xattr_DosStreams, 12 + 24 + 22, 0, r = {2, {{{0, 5, 8, "a"}, {0, 5, 8, "a"}}}});
    ADD(xattr_DosEAs, 12 + 11, 0, r = {1, {{{"x", {1, 2, 3}}}}});
    ADD(kvs_xattrs, 15, 0, r = {1, {{"x", {1, 2, 3}}}});

    ADD(drsuapi_DsReplicaOID, 8 + 4 + 9, 0, r.oid = "1.2.840.113556.1.4.1");
    ADD(drsuapi_DsReplicaOID, 8 + 4 + 3, 0, r.oid = "ff0102");
    ADD(drsuapi_DsReplicaObjectIdentifier3, 56 + 6, 0, r.dn = "ab");
    ADD(drsuapi_DsReplicaObjectIdentifier3Binary, 56 + 6 + 2 + 4 + 3, 0, r.dn = "ab";
        r.binary = {1, 2, 3});
    ADD(drsuapi_DsReplicaObjectListItem, 0, 0, r.object = object();
        r.next_object = std::make_unique<drsuapi_DsReplicaObjectListItem>());
    ADD(drsuapi_DsGetNCChangesCtr1, 0, 0, fill(r));
    ADD(drsuapi_DsGetNCChangesCtr6, 0, 0, r = reply6());
    ADD(drsuapi_DsGetNCChangesMSZIPCtr1, 12, 0);
    ADD(drsuapi_DsGetNCChangesCompressedCtr, 0, 0x00020001, fill(r.mszip1.ts.emplace().ctr1));
    ADD(drsuapi_DsGetNCChangesCompressedCtr, 0, 0x00020006, r.mszip6.ts.emplace().ctr6 = reply6());
    ADD(drsuapi_DsGetNCChangesCompressedCtr, 0, 0x00030001, fill(r.xpress1.ts.emplace().ctr1));
    ADD(drsuapi_DsGetNCChangesCompressedCtr, 0, 0x00030006, r.xpress6.ts.emplace().ctr6 = reply6());
#undef ADD
    return all;
}

DATA_BLOB pushed(const sample &s, uint32_t flags) {
    ndr_push ndr;
    ndr.flags = flags;
    EXPECT_EQ(s.push(ndr), NDR_ERR_SUCCESS);
    auto bytes = ndr_push_blob(ndr);
    return {bytes.begin(), bytes.end()};
}

} // namespace

TEST(Records, SizesAndRoundTrip) {
    for (const sample &s : samples()) {
        SCOPED_TRACE(s.name);
        DATA_BLOB bytes = pushed(s, 0), again;
        EXPECT_EQ(bytes.size(), s.size ? s.size : bytes.size());
        ndr_pull in(bytes);
        ASSERT_EQ(s.recode(in, again), NDR_ERR_SUCCESS);
        EXPECT_EQ(data_blob_hex_string(again), data_blob_hex_string(bytes));
        for (uint32_t flags : {+NDR_BIG_ENDIAN, +NDR_USE_NDR64, +NDR_NO_ALIGN}) {
            SCOPED_TRACE(flags);
            DATA_BLOB other = pushed(s, flags);
            ndr_pull other_in(other);
            other_in.flags = flags;
            ASSERT_EQ(s.recode(other_in, again), NDR_ERR_SUCCESS);
            EXPECT_EQ(data_blob_hex_string(again), data_blob_hex_string(bytes));
        }
    }
}

// Whatever comes in ends with a record that can be printed and written, or with an error.
TEST(Records, Damage) {
    silent_conversions silent;
    debug_level[0] = -1;
    std::mt19937 random(8);
    auto below = [&](size_t n) { return size_t(random() % n); };
    for (const sample &s : samples())
        for (uint32_t flags : {0u, +NDR_BIG_ENDIAN, +NDR_USE_NDR64}) {
            const DATA_BLOB bytes = pushed(s, flags);
            for (int i = 0; i < 300 && !bytes.empty(); i++) {
                DATA_BLOB damaged = bytes, again;
                for (size_t changes = below(4); changes > 0; changes--)
                    damaged[below(damaged.size())] = uint8_t(below(2) ? random() : 0xFF);
                if (below(3) == 0)
                    damaged.resize(below(damaged.size() + 1));
                damaged.shrink_to_fit(); // so that the sanitizer sees the end
                ndr_pull in(damaged);
                in.flags = flags;
                (void)s.recode(in, again);
            }
        }
    debug_level[0] = 0;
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
    debug_level[0] = -1;
    ndr_push out;
    EXPECT_EQ(ndr_push_uint32(out, whole, COUNT), NDR_ERR_SUCCESS);
    for (uint32_t i = 0; i < COUNT; i++)
        EXPECT_EQ(ndr_push_uint32(out, whole, 4 + 4 * COUNT), NDR_ERR_SUCCESS);
    for (uint32_t word : {0u, 0u, +TRUST_AUTH_TYPE_CLEAR, LONG})
        EXPECT_EQ(ndr_push_uint32(out, whole, word), NDR_ERR_SUCCESS);
    EXPECT_EQ(ndr_push_zero(out, LONG), NDR_ERR_SUCCESS);
    trustCurrentPasswords back;
    EXPECT_EQ(ndr_pull_struct_blob(ndr_push_blob(out), back), NDR_ERR_RANGE);
    debug_level[0] = 0;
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
        CASE(xattr_DosAttrib,
             "00000000"
             "00000000",
             NDR_ERR_BAD_SWITCH),
        CASE(xattr_DosAttrib,
             "01000300"
             "00000000",
             NDR_ERR_BAD_SWITCH),
        CASE(xattr_DosEAs,
             "0100000001000000"
             "02000000"
             "7800000000000000",
             NDR_ERR_ARRAY_SIZE),
        CASE(drsuapi_DsReplicaOID, "11270000", NDR_ERR_RANGE),
        CASE(drsuapi_DsReplicaOID,
             "0200000001000000"
             "02000000"
             "2b86",
             NDR_ERR_SUBCONTEXT),
        CASE(drsuapi_DsReplicaOID,
             "0300000001000000"
             "02000000"
             "2b06",
             NDR_ERR_ARRAY_SIZE),
        CASE(security_ace,
             "00000800"
             "00000000"
             "0101000000000001"
             "00000000",
             NDR_ERR_BUFSIZE),
#undef CASE
    };
    for (auto &c : cases)
        EXPECT_EQ(c.pull(strhex_to_data_blob(c.input)), c.code) << c.name << " " << c.input;

    DATA_BLOB out;
    notify_entry_array too_few{2, {watch()}};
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
