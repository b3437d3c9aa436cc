#pragma once
// Records of the local security authority.
#include <cstdint>
#include <vector>

struct lsa_LUID {
    uint32_t low = 0, high = 0; // the local form, LUID, has the high word first
};

struct lsa_LUIDAttribute {
    lsa_LUID luid;
    uint32_t attribute = 0;
};

struct lsa_PrivilegeSet {
    uint32_t count = 0;
    uint32_t unknown = 0;
    std::vector<lsa_LUIDAttribute> set;
};
