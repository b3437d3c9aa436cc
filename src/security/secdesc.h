#pragma once
// Security descriptors: building and marshalling. The records are those of ndr/security.h, their
// editing and comparison stands in security/secdesc_edit.h.
#include "base/data_blob.h"
#include "ndr/security.h"

#include <span>

// ---- Entries and lists

void init_sec_ace(security_ace &ace, const dom_sid &trustee, security_ace_type type,
                  uint32_t access_mask, uint8_t flags);
void sec_ace_copy(security_ace &dest, const security_ace &src);
security_acl make_sec_acl(uint8_t revision, std::span<const security_ace> aces);
std::optional<security_acl> dup_sec_acl(const std::optional<security_acl> &acl);

// ---- Descriptors. sd_size receives the marshalled size.

security_descriptor make_sec_desc(uint8_t revision, uint16_t type,
                                  const std::optional<dom_sid> &owner_sid,
                                  const std::optional<dom_sid> &group_sid,
                                  const std::optional<security_acl> &sacl,
                                  const std::optional<security_acl> &dacl, size_t &sd_size);
security_descriptor make_standard_sec_desc(const std::optional<dom_sid> &owner_sid,
                                           const std::optional<dom_sid> &group_sid,
                                           const std::optional<security_acl> &dacl,
                                           size_t &sd_size);
security_descriptor dup_sec_desc(const security_descriptor &sd);
sec_desc_buf make_sec_desc_buf(size_t size, const std::optional<security_descriptor> &sd);
sec_desc_buf dup_sec_desc_buf(const sec_desc_buf &buf);

// ---- The self-relative form of files and packets, and the same with its size before it. Damaged
// data give a status other than NT_STATUS_OK.

NTSTATUS marshall_sec_desc(const security_descriptor &sd, DATA_BLOB &data);
NTSTATUS marshall_sec_desc_buf(const sec_desc_buf &buf, DATA_BLOB &data);
NTSTATUS unmarshall_sec_desc(std::span<const uint8_t> data, security_descriptor &sd);
NTSTATUS unmarshall_sec_desc_buf(std::span<const uint8_t> data, sec_desc_buf &buf);
