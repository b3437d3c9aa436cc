#pragma once
// Security descriptors: editing by trustee, comparing, and building from the text forms of SIDs.
#include "security/secdesc.h"

#include <initializer_list>

// One SID's entries. A list without entries is refused with NT_STATUS_INVALID_PARAMETER.
NTSTATUS sec_ace_add_sid(std::vector<security_ace> &aces, const dom_sid &sid, uint32_t access_mask);
NTSTATUS sec_ace_del_sid(std::vector<security_ace> &aces, const dom_sid &sid);
NTSTATUS sec_ace_mod_sid(std::vector<security_ace> &aces, const dom_sid &sid, uint32_t access_mask);
NTSTATUS sec_desc_add_sid(security_descriptor &sd, const dom_sid &sid, uint32_t access_mask,
                          size_t &sd_size);
NTSTATUS sec_desc_del_sid(security_descriptor &sd, const dom_sid &sid, size_t &sd_size);
NTSTATUS sec_desc_mod_sid(security_descriptor &sd, const dom_sid &sid, uint32_t access_mask);

enum : uint32_t { // which parts of a descriptor a request is about
    SECINFO_OWNER = 0x1,
    SECINFO_GROUP = 0x2,
    SECINFO_DACL = 0x4,
    SECINFO_SACL = 0x8,
    SECINFO_UNPROTECTED_SACL = 0x10000000,
    SECINFO_UNPROTECTED_DACL = 0x20000000,
    SECINFO_PROTECTED_SACL = 0x40000000,
    SECINFO_PROTECTED_DACL = 0x80000000,
};
uint32_t get_sec_info(const security_descriptor &sd);

// ---- Comparing

bool sec_ace_equal(const security_ace &a, const security_ace &b);
// In any order; security_acl_equal wants the same one.
bool sec_acl_equal(const std::optional<security_acl> &a, const std::optional<security_acl> &b);
bool security_ace_equal(const security_ace &a, const security_ace &b);
bool security_acl_equal(const std::optional<security_acl> &a, const std::optional<security_acl> &b);
bool security_descriptor_equal(const security_descriptor &a, const security_descriptor &b);
// Of the control bits those of the mask, and the lists whose "present" bit is in it.
bool security_descriptor_mask_equal(const security_descriptor &a, const security_descriptor &b,
                                    uint16_t mask);

// ---- Descriptors from the text forms of SIDs. These leave the size of a list alone.

struct security_ace_text {
    const char *sid;
    security_ace_type type;
    uint32_t access_mask;
    uint8_t flags;
};
std::optional<security_ace> security_ace_create(const char *sid, security_ace_type type,
                                                uint32_t access_mask, uint8_t flags);
security_descriptor security_descriptor_initialise(); // self-relative and empty
// A null owner or group is left out. None when a SID does not parse.
std::optional<security_descriptor>
security_descriptor_dacl_create(uint16_t type, const char *owner_sid, const char *group_sid,
                                std::initializer_list<security_ace_text> aces);
std::optional<security_descriptor>
security_descriptor_sacl_create(uint16_t type, const char *owner_sid, const char *group_sid,
                                std::initializer_list<security_ace_text> aces);
bool security_descriptor_append(security_descriptor &sd,
                                std::initializer_list<security_ace_text> aces);

NTSTATUS security_descriptor_dacl_add(security_descriptor &sd, const security_ace &ace);
NTSTATUS security_descriptor_sacl_add(security_descriptor &sd, const security_ace &ace);
// All entries of the trustee; NT_STATUS_OBJECT_NAME_NOT_FOUND when there are none.
NTSTATUS security_descriptor_dacl_del(security_descriptor &sd, const dom_sid &trustee);
NTSTATUS security_descriptor_sacl_del(security_descriptor &sd, const dom_sid &trustee);

security_acl security_acl_dup(const security_acl &acl);
std::optional<security_acl> security_acl_concatenate(const std::optional<security_acl> &first,
                                                     const std::optional<security_acl> &second);
security_descriptor security_descriptor_copy(const security_descriptor &sd);
