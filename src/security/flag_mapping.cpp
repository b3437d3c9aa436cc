/*
 * Converts account flags between two bit layouts through one table that is read in either
 * direction, and derives account types from flags or group types. The type numbers keep the kind
 * of account in their top four bits, which is all that ds_atype_map looks at.
 */
#include "security/flag_mapping.h"

#include "base/debug.h"

static constexpr struct flag_pair {
    uint32_t uf, acb;
} flags[] = {
    {0x2, ACB_DISABLED},
    {0x8, ACB_HOMDIRREQ},
    {0x20, ACB_PWNOTREQ},
    {0x100, ACB_TEMPDUP},
    {0x200, ACB_NORMAL},
    {0x20000, ACB_MNS},
    {0x800, ACB_DOMTRUST},
    {0x1000, ACB_WSTRUST},
    {0x2000, ACB_SVRTRUST},
    {0x10000, ACB_PWNOEXP},
    {0x10, ACB_AUTOLOCK},
    {0x80, ACB_ENC_TXT_PWD_ALLOWED},
    {0x40000, ACB_SMARTCARD_REQUIRED},
    {0x80000, ACB_TRUSTED_FOR_DELEGATION},
    {0x100000, ACB_NOT_DELEGATED},
    {0x200000, ACB_USE_DES_KEY_ONLY},
    {0x400000, ACB_DONT_REQUIRE_PREAUTH},
    {0x800000, ACB_PW_EXPIRED},
    {0x2000000, ACB_NO_AUTH_DATA_REQD},
};

// Each row whose from bit is set adds its to bit, so row order is irrelevant. For example uf
// 0x10020 matches 0x10000 and 0x20 and gives acb 0x204.
static uint32_t translate(uint32_t bits, uint32_t flag_pair::*from, uint32_t flag_pair::*to) {
    uint32_t result = 0;
    for (const flag_pair &flag : flags)
        if (bits & flag.*from)
            result |= flag.*to;
    return result;
}
uint32_t ds_acb2uf(uint32_t acb) { return translate(acb, &flag_pair::acb, &flag_pair::uf); }
uint32_t ds_uf2acb(uint32_t uf) { return translate(uf, &flag_pair::uf, &flag_pair::acb); }

// The order of the tests decides when several bits are set: 0x2800 gives 0x30000001, because
// 0x3000 is tested before 0x800.
uint32_t ds_uf2atype(uint32_t uf) {
    if (uf & 0x300) // normal, temporary duplicate
        return 0x30000000;
    if (uf & 0x3000) // trust of a workstation, of a server
        return 0x30000001;
    if (uf & 0x800) // trust between domains
        return 0x30000002;
    return 0;
}

uint32_t ds_gtype2atype(uint32_t gtype) {
    // The whole value must match, so a further bit in gtype leads to 0.
    switch (gtype) {
    case 2:
    case 8: // distribution: global, universal
        return 0x10000001;
    case 4: // distribution: local
        return 0x20000001;
    case 0x80000002:
    case 0x80000008: // security: global, universal
        return 0x10000000;
    case 0x80000004:
    case 0x80000005: // security: local, built in
        return 0x20000000;
    }
    return 0;
}

lsa_SidType ds_atype_map(uint32_t atype) {
    // 0x20000001 >> 28 is 2, an alias. A type of 0 ends up as unknown.
    switch (atype >> 28) {
    case 1:
        return SID_NAME_DOM_GRP;
    case 2:
        return SID_NAME_ALIAS;
    case 3:
        return SID_NAME_USER;
    }
    DEBUG(1, "hmm, need to map account type 0x%x\n", atype);
    return SID_NAME_UNKNOWN;
}
