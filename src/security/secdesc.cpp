#include "security/secdesc.h"

#include "base/debug.h"

// ---- Entries and lists

void init_sec_ace(security_ace &ace, const dom_sid &trustee, security_ace_type type,
                  uint32_t access_mask, uint8_t flags) {
    ace.type = type;
    ace.flags = flags;
    ace.size = uint16_t(8 + ndr_size_dom_sid(trustee));
    ace.access_mask = access_mask;
    ace.trustee = trustee;
}

void sec_ace_copy(security_ace &dest, const security_ace &src) { dest = src; }

security_acl make_sec_acl(uint8_t revision, std::span<const security_ace> aces) {
    security_acl acl{revision, 8, uint32_t(aces.size()), {aces.begin(), aces.end()}};
    for (const security_ace &ace : aces)
        acl.size += ace.size;
    return acl;
}

std::optional<security_acl> dup_sec_acl(const std::optional<security_acl> &acl) {
    return acl ? std::optional(make_sec_acl(acl->revision, acl->aces)) : std::nullopt;
}

// ---- Descriptors

security_descriptor make_sec_desc(uint8_t revision, uint16_t type,
                                  const std::optional<dom_sid> &owner_sid,
                                  const std::optional<dom_sid> &group_sid,
                                  const std::optional<security_acl> &sacl,
                                  const std::optional<security_acl> &dacl, size_t &sd_size) {
    if (sacl)
        type |= SEC_DESC_SACL_PRESENT;
    if (dacl)
        type |= SEC_DESC_DACL_PRESENT;
    security_descriptor sd{revision,         type, owner_sid, group_sid, dup_sec_acl(sacl),
                           dup_sec_acl(dacl)};
    sd_size = ndr_size_security_descriptor(sd);
    return sd;
}

security_descriptor make_standard_sec_desc(const std::optional<dom_sid> &owner_sid,
                                           const std::optional<dom_sid> &group_sid,
                                           const std::optional<security_acl> &dacl,
                                           size_t &sd_size) {
    return make_sec_desc(SECURITY_DESCRIPTOR_REVISION_1, SEC_DESC_SELF_RELATIVE, owner_sid,
                         group_sid, std::nullopt, dacl, sd_size);
}

security_descriptor dup_sec_desc(const security_descriptor &sd) {
    size_t size;
    return make_sec_desc(sd.revision, sd.type, sd.owner_sid, sd.group_sid, sd.sacl, sd.dacl, size);
}

sec_desc_buf make_sec_desc_buf(size_t size, const std::optional<security_descriptor> &sd) {
    return {uint32_t(size), sd ? std::optional(dup_sec_desc(*sd)) : std::nullopt};
}

sec_desc_buf dup_sec_desc_buf(const sec_desc_buf &buf) {
    return make_sec_desc_buf(buf.sd_size, buf.sd);
}

// ---- The self-relative form

template <class Record>
static NTSTATUS marshall(const char *name, const Record &record, DATA_BLOB &data) {
    ndr_error_code code = ndr_push_struct_blob(data, record);
    if (code != NDR_ERR_SUCCESS)
        DEBUG(0, "ndr_push_%s failed: %s\n", name, ndr_errstr(code).c_str());
    return ndr_map_error2ntstatus(code);
}

template <class Record>
static NTSTATUS unmarshall(const char *name, std::span<const uint8_t> data, Record &record) {
    if (data.empty())
        return NT_STATUS_INVALID_PARAMETER;
    record = {};
    ndr_error_code code = ndr_pull_struct_blob(data, record);
    if (code != NDR_ERR_SUCCESS)
        DEBUG(0, "ndr_pull_%s failed: %s\n", name, ndr_errstr(code).c_str());
    return ndr_map_error2ntstatus(code);
}

NTSTATUS marshall_sec_desc(const security_descriptor &sd, DATA_BLOB &data) {
    return marshall("security_descriptor", sd, data);
}
NTSTATUS marshall_sec_desc_buf(const sec_desc_buf &buf, DATA_BLOB &data) {
    return marshall("sec_desc_buf", buf, data);
}
NTSTATUS unmarshall_sec_desc(std::span<const uint8_t> data, security_descriptor &sd) {
    return unmarshall("security_descriptor", data, sd);
}
NTSTATUS unmarshall_sec_desc_buf(std::span<const uint8_t> data, sec_desc_buf &buf) {
    return unmarshall("sec_desc_buf", data, buf);
}
