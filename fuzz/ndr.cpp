// Marshalled records. The first byte says which one, the second in which byte order and syntax.
#include "fuzz.h"
#include "messaging/messages_ndr.h"
#include "ndr/drsblobs.h"
#include "ndr/drsuapi.h"
#include "ndr/eventlog.h"
#include "ndr/named_pipe_auth.h"
#include "ndr/notify.h"
#include "ndr/samr.h"
#include "ndr/svcctl.h"
#include "ndr/xattr.h"
#include "security/secdesc.h"

static constexpr uint32_t syntaxes[] = {0, NDR_BIG_ENDIAN, NDR_USE_NDR64};

// What was read can be written, and reads back the same.
template <class T> static void try_record(std::span<const uint8_t> bytes, uint32_t flags) {
    const auto pull = [&](ndr_pull &ndr, int pass, T &record) {
        ndr.flags = flags;
        return ndr_get_described(ndr, pass, record);
    };
    const auto push = [&](ndr_push &ndr, int pass, const T &record) {
        ndr.flags = flags;
        return ndr_put_described(ndr, pass, record);
    };
    T record, again;
    DATA_BLOB written, second;
    if (ndr_pull_struct_blob(bytes, record, pull) != NDR_ERR_SUCCESS)
        return;
    ndr_print_struct_string("record", record);
    if (ndr_push_struct_blob(written, record, push) == NDR_ERR_SUCCESS) {
        assert(ndr_pull_struct_blob(written, again, pull) == NDR_ERR_SUCCESS);
        assert(ndr_push_struct_blob(second, again, push) == NDR_ERR_SUCCESS);
        expect_same(text_of(second), text_of(written));
    }
}

static void try_call(std::span<const uint8_t> bytes, uint32_t flags) {
    samr_ChangePasswordUser2 call;
    ndr_pull ndr(bytes);
    ndr.flags = flags;
    if (ndr_pull_call(ndr, NDR_IN, call) == NDR_ERR_SUCCESS)
        ndr_print_function_string(ndr_print_call<samr_ChangePasswordUser2>, "call", NDR_IN, call);
}

static constexpr void (*records[])(std::span<const uint8_t>, uint32_t) = {
    try_record<security_descriptor>,
    try_record<sec_desc_buf>,
    try_record<lsa_String>,
    try_record<lsa_StringLarge>,
    try_record<lsa_AsciiString>,
    try_record<lsa_PrivilegeSet>,
    try_call,
    try_record<messaging_array>,
    try_record<dbwrap_kvs2_changes>,
    try_record<netr_SamInfo3>,
    try_record<named_pipe_auth_req>,
    try_record<named_pipe_auth_rep>,
    try_record<notify_array>,
    try_record<eventlog_Record_kvs>,
    try_record<ENUM_SERVICE_STATUSW>,
    try_record<trustAuthInOutBlob>,
    try_record<trustDomainPasswords>,
    try_record<xattr_DosAttrib>,
    try_record<xattr_DOSATTRIB>,
    try_record<xattr_NTACL>,
    try_record<xattr_DosStreams>,
    try_record<xattr_DosEAs>,
    try_record<kvs_xattrs>,
    try_record<drsuapi_DsGetNCChangesCtr1TS>,
    try_record<drsuapi_DsGetNCChangesCtr6TS>,
    try_record<drsuapi_DsGetNCChangesMSZIPCtr6>,
};

std::vector<std::string> seeds() {
    std::vector<std::string> all;
    const auto add = [&](int number, const auto &record) {
        DATA_BLOB bytes;
        assert(ndr_push_struct_blob(bytes, record) == NDR_ERR_SUCCESS);
        all.push_back(std::string{char(number), 0} + std::string(text_of(bytes)));
    };
    sec_desc_buf buf;
    buf.sd = security_descriptor_dacl_create(
        0, "S-1-5-18", "S-1-5-32-544", {{"S-1-1-0", SEC_ACE_TYPE_ACCESS_ALLOWED, 0xF003F, 0}});
    lsa_String text;
    text.string = "text";
    add(0, *buf.sd);
    add(1, buf);
    add(2, text);
    add(7, messaging_array{1, {messaging_rec{2, MSG_PING, {}, {}, DATA_BLOB(5)}}});
    add(9, netr_SamInfo3());
    add(10, named_pipe_auth_req());
    add(12, notify_array{1, {notify_depth{1, 2, 1, {notify_entry()}}}});
    add(13, eventlog_Record_kvs());
    add(16, trustDomainPasswords());
    add(17, xattr_DosAttrib{1, {}});
    add(21, xattr_DosEAs{1, {{xattr_EA{"a", DATA_BLOB(3)}}}});
    add(23, drsuapi_DsGetNCChangesCtr1TS());
    add(24, drsuapi_DsGetNCChangesCtr6TS());
    add(25, drsuapi_DsGetNCChangesMSZIPCtr6());
    samr_ChangePasswordUser2 call;
    call.in.account = text;
    call.in.nt_verifier.emplace();
    ndr_push ndr;
    assert(ndr_push_call(ndr, NDR_IN, call) == NDR_ERR_SUCCESS);
    all.push_back(std::string("\6\0", 2) + std::string(text_of(ndr_push_blob(ndr))));
    return all;
}

void try_input(std::string_view input) {
    if (input.size() < 2)
        return;
    const auto bytes = data_blob_string_const(input.substr(2));
    records[uint8_t(input[0]) % std::size(records)](
        bytes, syntaxes[uint8_t(input[1]) % std::size(syntaxes)]);
}
