#pragma once
// Accounts in three vocabularies: the account-control flags of the account database, the flags of
// the directory, and the directory's type numbers.
#include "base/dom_sid.h"

#include <cstdint>

enum : uint32_t {
    ACB_DISABLED = 0x1,
    ACB_HOMDIRREQ = 0x2,
    ACB_PWNOTREQ = 0x4,
    ACB_TEMPDUP = 0x8,
    ACB_NORMAL = 0x10,
    ACB_MNS = 0x20,
    ACB_DOMTRUST = 0x40,
    ACB_WSTRUST = 0x80,
    ACB_SVRTRUST = 0x100,
    ACB_PWNOEXP = 0x200,
    ACB_AUTOLOCK = 0x400,
    ACB_ENC_TXT_PWD_ALLOWED = 0x800,
    ACB_SMARTCARD_REQUIRED = 0x1000,
    ACB_TRUSTED_FOR_DELEGATION = 0x2000,
    ACB_NOT_DELEGATED = 0x4000,
    ACB_USE_DES_KEY_ONLY = 0x8000,
    ACB_DONT_REQUIRE_PREAUTH = 0x10000,
    ACB_PW_EXPIRED = 0x20000,
    ACB_NO_AUTH_DATA_REQD = 0x80000,
};

// Flags that the other side lacks are dropped.
uint32_t ds_acb2uf(uint32_t acb);
uint32_t ds_uf2acb(uint32_t uf);

// 0 for what is unknown.
uint32_t ds_uf2atype(uint32_t uf);
uint32_t ds_gtype2atype(uint32_t gtype);
lsa_SidType ds_atype_map(uint32_t atype);
