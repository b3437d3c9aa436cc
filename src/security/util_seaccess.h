#pragma once
// Access rights: their generic forms, and whether a token has those it asks for.
#include "ndr/security.h"
#include "security/nt_token.h"

enum access_right : uint32_t { // MS-DTYP 2.4.3
    RIGHT_DELETE = 0x00010000,
    RIGHT_READ_CONTROL = 0x00020000,
    RIGHT_WRITE_DAC = 0x00040000,
    RIGHT_WRITE_OWNER = 0x00080000,
    RIGHT_SYNCHRONIZE = 0x00100000,
    RIGHT_MAXIMUM_ALLOWED = 0x02000000,
    RIGHT_GENERIC_ALL = 0x10000000,
    RIGHT_GENERIC_EXECUTE = 0x20000000,
    RIGHT_GENERIC_WRITE = 0x40000000,
    RIGHT_GENERIC_READ = 0x80000000,
};

// What the generic or the standard rights mean for one kind of object.
struct generic_mapping {
    uint32_t read, write, execute, all;
};
struct standard_mapping {
    uint32_t read, write, execute, all;
};
inline constexpr generic_mapping file_generic_mapping{0x120089, 0x120116, 0x1200A0, 0x1F01FF};

void se_map_generic(uint32_t &access_mask, const generic_mapping &mapping);
void se_map_standard(uint32_t &access_mask, const standard_mapping &mapping);
void security_acl_map_generic(security_acl &acl, const generic_mapping &mapping);

// NT_STATUS_OK or NT_STATUS_ACCESS_DENIED. Only the status tells: access_granted may hold rights
// after a denial too. With "maximum allowed" it receives what the token may do.
NTSTATUS se_access_check(const security_descriptor &sd, const NT_USER_TOKEN &token,
                         uint32_t access_desired, uint32_t &access_granted);
