#include "ndr/testing.h"

#include "ndr/drsblobs.h"
#include "ndr/drsuapi.h"
#include "ndr/echo.h"
#include "ndr/epmapper.h"
#include "ndr/eventlog.h"
#include "ndr/lsarpc.h"
#include "ndr/named_pipe_auth.h"
#include "ndr/netr.h"
#include "ndr/notify.h"
#include "ndr/samr.h"
#include "ndr/svcctl.h"
#include "ndr/winreg.h"
#include "ndr/xattr.h"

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

lsa_String lsa_name(const char *name) {
    lsa_String r;
    r.string = name;
    return r;
}

lsa_RefDomainList domains() {
    lsa_RefDomainList r;
    r.domains.entries.resize(1);
    r.domains.entries[0].name.string = "DOM";
    r.domains.entries[0].sid = sid;
    return r;
}

epm_tower tower() { // one floor of each kind
    epm_tower r;
    for (uint8_t protocol : {EPM_PROTOCOL_UUID, EPM_PROTOCOL_NCACN, EPM_PROTOCOL_TCP,
                             EPM_PROTOCOL_IP, EPM_PROTOCOL_NAMED_PIPE})
        r.floors.push_back({{protocol, {}}, {135, 1, "10.0.0.1", "\\pipe\\samr", {0, 0}}});
    r.floors[0].lhs.lhs_data = DATA_BLOB(18, 1);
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
    attribute.attrval.paval.resize(2);
    attribute.attrval.paval[0].pval = secret_of(5);
    r.attrblock.pattr = {attribute, attribute};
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

} // namespace

std::vector<std::unique_ptr<any_record>> every_record() {
    std::vector<std::unique_ptr<any_record>> all;
    auto add = [&]<class Record>(const std::string &name, size_t size, uint32_t level, auto edit) {
        auto sample = std::make_unique<Record>();
        sample->name = name;
        sample->size = size;
        sample->level = level;
        edit(sample->r);
        all.push_back(std::move(sample));
    };
#define UNION(type, level, size, ...)                                                              \
    add.operator()<record_of<type>>(#type, size, level,                                            \
                                    [&]([[maybe_unused]] type &r) { __VA_ARGS__; })
#define ADD(type, size, ...) UNION(type, 0, size, __VA_ARGS__)
    ADD(GUID, 16);
    ADD(dom_sid, 24, r = sid);
    ADD(file_id, 24);
    ADD(server_id, 4);
    ADD(policy_handle, 20, r = {1, {0x12345678}});
    ADD(security_ace, 8 + 24, r.trustee = sid);
    ADD(security_acl, 8);
    ADD(security_descriptor, 20 + 2 * 24 + 2 * (8 + 32 + 68), r = descriptor());
    ADD(sec_desc_buf, 8);
    ADD(sec_desc_buf, 12 + 284, r.sd = descriptor());
    ADD(lsa_String, 8);
    ADD(lsa_StringLarge, 8 + 12 + 6, r.string = "abc");
    ADD(lsa_AsciiString, 8 + 12 + 3, r.string = "abc");
    ADD(lsa_AsciiStringLarge, 8 + 12 + 3, r.string = "abc");
    ADD(lsa_PrivilegeSet, 12 + 12, r.count = 1; r.set.resize(1));
    ADD(netr_Authenticator, 12);
    ADD(netr_SamInfo3, 204);
    ADD(netr_SamInfo3, 0, r = logon());
    ADD(netr_CryptPassword, 516, r = {secret_of(512), 7});
    ADD(samr_CryptPassword, 516, r.data = secret_of(516));
    ADD(samr_CryptPasswordEx, 532, r.data = secret_of(532));
    ADD(samr_DomInfo1, 24);
    ADD(epm_tower, 0, r = tower());
    UNION(samr_ConnectInfo, 1, 12, r.info1 = {2, 0});
    for (uint32_t type : {0, 1, 4, 5, 7, 3})
        UNION(winreg_Data, type, 0, r = {"ab", 1, {"a", "b"}, {1, 2, 3}});

    ADD(named_pipe_auth_req, 16);
    ADD(named_pipe_auth_req, 16 + 204, r.level = 1);
    ADD(named_pipe_auth_req, 52, r.level = 2);
    ADD(named_pipe_auth_req, 60, r.level = 3);
    ADD(named_pipe_auth_req, 0, r.level = 2; r.info.info2 = client());
    ADD(named_pipe_auth_req, 0, r.level = 3; r.info.info3 = client());
    for (uint32_t level : {0, 1, 2, 3})
        ADD(named_pipe_auth_rep, level < 2 ? 20 : 36, r.level = level);

    ADD(notify_entry, 52, r = watch());
    ADD(notify_depth, 12);
    ADD(notify_array, 4);
    ADD(notify_array, 20, r.num_depths = 1; r.depth.resize(1));
    ADD(notify_array, 24 + 56 + 52, r.num_depths = 1;
        r.depth = {notify_depth{0, 0, 2, {watch(), watch()}}});
    ADD(notify_entry_array, 8 + 52, r = {1, {watch()}});
    ADD(notify_event, 12);

    ADD(eventlog_Record_kvs, 88);
    ADD(eventlog_Record_kvs, 88 + 6 + 10 + 3 + 1, r.source_name = "App"; r.num_of_strings = 2;
        r.strings = {"a", "bc"}; r.sid = {1, 2, 3}; r.data = {4});
    ADD(ENUM_SERVICE_STATUSW, 36 + 4, r.service_name = "a");

    for (auto [type, size] : {std::pair(0, 16), {1, 32}, {2, 24}, {3, 20}})
        ADD(AuthenticationInformation, size, r = authentication(type));
    ADD(trustAuthInOutBlob, 12 + 24, r.count = 1; r.current = {{authentication(2)}});
    ADD(trustAuthInOutBlob, 12, r.current.emplace(); r.previous.emplace());
    ADD(trustCurrentPasswords, 8 + 24, r = {1, {authentication(TRUST_AUTH_TYPE_CLEAR)}});
    ADD(trustDomainPasswords, 512 + 8 + 24 + 4 + 8,
        r.outgoing = {1, {authentication(TRUST_AUTH_TYPE_CLEAR)}});

    for (auto [version, size] : {std::pair(0xFFFF, 8), {1, 44}, {2, 57 + 3}, {3, 48}})
        ADD(xattr_DosAttrib, size, r.version = version; r.info.oldinfo2.name = "abc");
    ADD(xattr_DOSATTRIB, 5, r.version = 0xFFFF; r.info.compatinfoFFFF.attrib = 0x20);
    ADD(xattr_DOSATTRIB, 56, r.version = 3; r.info.info3 = {XATTR_DOSINFO_ATTRIB, {0x20}});
    ADD(xattr_DOSATTRIB, 8 + 44, r.version = 3; r.info.info3.info.attrib = 0x20);
    UNION(xattr_DosInfo, 1, 44);
    ADD(xattr_DosInfoFFFFCompat, 4);
    ADD(xattr_DosInfo1, 40);
    ADD(xattr_DosInfo2Old, 53);
    ADD(xattr_DosInfo3, 44);
    UNION(xattr_NTACL_Info, 1, 8);
    ADD(security_descriptor_hash_v2, 20);
    ADD(security_descriptor_hash_v3, 70);
    ADD(xattr_NTACL, 8, r.version = 1);
    ADD(xattr_NTACL, 8 + 284, r.version = 1; r.info.sd = descriptor());
    ADD(xattr_NTACL, 28, r.version = 2; r.info.sd_hs2.emplace());
    ADD(xattr_NTACL, 80 + 284, r.version = 3; r.info.sd_hs3.emplace().sd = descriptor());
    ADD(xattr_DosStream, 21);
    ADD(xattr_DosStreams, 8);
    ADD(xattr_DosStreams, 12, r.streams.emplace());
    ADD(xattr_DosStreams, 12 + 24 + 22, r = {2, {{{0, 5, 8, "a"}, {0, 5, 8, "a"}}}});
    ADD(xattr_EA, 8);
    ADD(xattr_DosEAs, 12 + 11, r = {1, {{{"x", {1, 2, 3}}}}});
    ADD(kvs_xattrs, 15, r = {1, {{"x", {1, 2, 3}}}});

    ADD(drsuapi_DsReplicaOID, 8 + 4 + 9, r.oid = "1.2.840.113556.1.4.1");
    ADD(drsuapi_DsReplicaOID, 8 + 4 + 3, r.oid = "ff0102");
    ADD(drsuapi_DsReplicaObjectIdentifier3, 56 + 6, r.dn = "ab");
    ADD(drsuapi_DsReplicaObjectIdentifier3Binary, 56 + 6 + 2 + 4 + 3, r.dn = "ab";
        r.binary = {1, 2, 3});
    ADD(drsuapi_DsReplicaObjectListItem, 0, r.object = object();
        r.next_object = std::make_unique<drsuapi_DsReplicaObjectListItem>());
    ADD(drsuapi_DsReplicaObjectListItemEx, 0, r.object = object());
    ADD(drsuapi_DsReplicaObject, 0, r = object());
    ADD(drsuapi_DsReplicaMetaDataCtr, 0, r.rgmetadata.resize(2));
    ADD(drsuapi_DsGetNCChangesCtr1, 0, fill(r));
    ADD(drsuapi_DsGetNCChangesCtr6, 0, r = reply6());
    ADD(drsuapi_DsGetNCChangesCtr1TS, 0, fill(r.ctr1));
    ADD(drsuapi_DsGetNCChangesCtr6TS, 0, r.ctr6 = reply6());
    ADD(drsuapi_DsGetNCChangesMSZIPCtr1, 12);
    ADD(drsuapi_DsGetNCChangesMSZIPCtr6, 12);
    ADD(drsuapi_DsGetNCChangesXPRESSCtr1, 12);
    ADD(drsuapi_DsGetNCChangesXPRESSCtr6, 12);
    UNION(drsuapi_DsGetNCChangesCompressedCtr, 0x00020001, 0, fill(r.mszip1.ts.emplace().ctr1));
    UNION(drsuapi_DsGetNCChangesCompressedCtr, 0x00020006, 0,
          r.mszip6.ts.emplace().ctr6 = reply6());
    UNION(drsuapi_DsGetNCChangesCompressedCtr, 0x00030001, 0, fill(r.xpress1.ts.emplace().ctr1));
    UNION(drsuapi_DsGetNCChangesCompressedCtr, 0x00030006, 0,
          r.xpress6.ts.emplace().ctr6 = reply6());
#undef ADD
#undef UNION
#define CALL(interface, call, half, size, ...)                                                     \
    add.operator()<call_of<call>>(interface + std::to_string(call::opnum) +                        \
                                      (half == NDR_IN ? ":in" : ":out"),                           \
                                  size, half, [&]([[maybe_unused]] call &r) { __VA_ARGS__; })
    CALL("samr:", samr_ChangePasswordUser, NDR_IN, 0, r.in.lm_cross = {secret_of(16)});
    CALL("samr:", samr_ChangePasswordUser, NDR_OUT, 4);
    CALL("samr:", samr_ChangePasswordUser2, NDR_IN, 0, r.in.account.string = "user";
         r.in.nt_verifier = {secret_of(16)});
    CALL("samr:", samr_ChangePasswordUser2, NDR_OUT, 4);
    CALL("samr:", samr_ChangePasswordUser3, NDR_IN, 0, r.in.account.string = "user");
    CALL("samr:", samr_ChangePasswordUser3, NDR_OUT, 4 + 24 + 8 + 4, r.out.policy.emplace();
         r.out.reason = 2);
    CALL("samr:", samr_Connect2, NDR_IN, 8, r.in.access_mask = 1);
    CALL("samr:", samr_Connect2, NDR_OUT, 24);
    CALL("samr:", samr_Connect4, NDR_IN, 4 + 12 + 6 + 2 + 8, r.in.system_name = "ab");
    CALL("samr:", samr_Connect4, NDR_OUT, 24);
    CALL("samr:", samr_Connect5, NDR_IN, 4 + 8 + 12, r.in.level = 1);
    CALL("samr:", samr_Connect5, NDR_OUT, 4 + 12 + 24, r.out.level = 1);

    CALL("rpcecho:", echo_AddOne, NDR_IN, 4, r.in.in_data = 41);
    CALL("rpcecho:", echo_AddOne, NDR_OUT, 4, r.out.out_data = 42);
    CALL("rpcecho:", echo_EchoData, NDR_IN, 8 + 3, r.in.in_data = {1, 2, 3});
    CALL("rpcecho:", echo_EchoData, NDR_OUT, 4 + 3, r.in.in_data = r.out.out_data = {1, 2, 3});
    CALL("rpcecho:", echo_SinkData, NDR_IN, 8 + 3, r.in.data = {1, 2, 3});
    CALL("rpcecho:", echo_SourceData, NDR_OUT, 4 + 3, r.in.len = 3; r.out.data = {1, 2, 3});
    CALL("rpcecho:", echo_TestCall, NDR_IN, 12 + 6, r.in.s1 = "ab");
    CALL("rpcecho:", echo_TestCall, NDR_OUT, 4 + 12 + 6, r.out.s2 = "ab");
    for (auto [member, size] :
         {std::pair(1, 8), {2, 8}, {3, 12}, {4, 20}, {5, 28}, {6, 8}, {7, 28}})
        CALL("rpcecho:", echo_TestCall2, NDR_OUT, size_t(size), r.in.level = uint16_t(member));
    CALL("rpcecho:", echo_TestSleep, NDR_OUT, 4);
    for (auto [member, size] : {std::pair(ECHO_ENUM1, 16), {ECHO_ENUM2, 24}})
        CALL("rpcecho:", echo_TestEnum, NDR_IN, size_t(size), r.in.foo1 = member);
    CALL("rpcecho:", echo_TestSurrounding, NDR_IN, 8 + 6, r.in.data.surrounding = {1, 2, 3});
    CALL("rpcecho:", echo_TestDoublePointer, NDR_IN, 8 + 2, r.in.data.emplace() = 5);

    CALL("lsarpc:", lsa_OpenPolicy, NDR_IN, 8 + 24 + 4, r.in.system_name = 0x5C);
    CALL("lsarpc:", lsa_OpenPolicy2, NDR_IN, 0, r.in.system_name = "\\\\SRV";
         r.in.attr.sec_qos.emplace(); r.in.attr.object_name.emplace());
    CALL("lsarpc:", lsa_OpenPolicy2, NDR_OUT, 24);
    CALL("lsarpc:", lsa_LookupNames, NDR_IN, 0, r.in.names = {lsa_name("alice")});
    CALL("lsarpc:", lsa_LookupNames, NDR_OUT, 0, r.out.domains = domains();
         r.out.sids.entries = {{SID_NAME_USER, 1000, 0}});
    CALL("lsarpc:", lsa_LookupNames4, NDR_IN, 0, r.in.names = {lsa_name("alice"), lsa_name("bob")});
    CALL("lsarpc:", lsa_LookupNames4, NDR_OUT, 0, r.out.domains = domains();
         r.out.sids.entries = {{SID_NAME_USER, sid, 0, 0}, {SID_NAME_UNKNOWN, {}, 0, 0}});
    CALL("lsarpc:", lsa_LookupSids, NDR_IN, 0, r.in.sids.entries = {{sid}, {}});
    CALL("lsarpc:", lsa_LookupSids, NDR_OUT, 0, r.out.domains = domains();
         r.out.names.entries = {{SID_NAME_USER, lsa_name("alice"), 0}});
    CALL("lsarpc:", lsa_LookupSids3, NDR_IN, 0, r.in.sids.entries = {{sid}});
    CALL("lsarpc:", lsa_LookupSids3, NDR_OUT, 0, r.out.domains = domains();
         r.out.names.entries.resize(2));

    CALL("netlogon:", netr_ServerReqChallenge, NDR_IN, 4 + 12 + 4 + 8, r.in.computer_name = "B");
    CALL("netlogon:", netr_ServerReqChallenge, NDR_OUT, 12);
    CALL("netlogon:", netr_ServerAuthenticate2, NDR_IN, 0, r.in.server_name = "\\\\SRV");
    CALL("netlogon:", netr_ServerAuthenticate2, NDR_OUT, 16);
    CALL("netlogon:", netr_ServerPasswordSet, NDR_IN, 0, r.in.new_password = {secret_of(16)});
    CALL("netlogon:", netr_ServerPasswordSet, NDR_OUT, 16);
    CALL("netlogon:", netr_ServerPasswordSet2, NDR_IN, 0, r.in.new_password.data = secret_of(512));
    CALL("netlogon:", netr_LogonSamLogon, NDR_IN, 0, r.in.credential.emplace();
         r.in.logon_level = NetlogonInteractiveInformation; r.in.logon.password.emplace());
    for (uint16_t member : {2, 3})
        CALL("netlogon:", netr_LogonSamLogon, NDR_OUT, 0, r.in.validation_level = member;
             r.out.validation.sam2 = logon().base; r.out.validation.sam3 = logon());
    CALL("netlogon:", netr_LogonSamLogonEx, NDR_IN, 0,
         r.in.logon_level = NetlogonNetworkInformation;
         netr_NetworkInfo &network = r.in.logon.network.emplace(); network.nt.data = secret_of(24);
         network.lm.data = secret(size_t{0}));
    CALL("netlogon:", netr_LogonSamLogonEx, NDR_OUT, 0, r.in.validation_level = 3;
         r.out.validation.sam3 = logon());

    CALL("epmapper:", epm_Map, NDR_IN, 0, r.in.object.emplace(); r.in.map_tower = {0, 0, tower()});
    CALL("epmapper:", epm_Map, NDR_OUT, 0, r.out.towers = {epm_twr_t{0, 0, tower()}, std::nullopt});
#undef CALL
    return all;
}
