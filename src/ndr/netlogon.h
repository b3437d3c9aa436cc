#pragma once
// Records of the logon service (MS-NRPC 2.2.1.4.12).
#include "base/dom_sid.h"
#include "base/secret.h"
#include "base/time.h"
#include <array>
#include <optional>
#include <string>
#include <vector>

struct netr_RidWithAttribute {
    uint32_t rid = 0, attributes = 0;
};
struct netr_SidAttr {
    std::optional<dom_sid> sid;
    uint32_t attributes = 0; // SE_GROUP_...
};
inline constexpr uint32_t SE_GROUP_RESOURCE = 0x20000000; // of the resource's own domain

struct netr_SamBaseInfo {
    NTTIME logontime = 0, logofftime = 0, kickofftime = 0;
    NTTIME passwordlastset = 0, passwordcanchange = 0, passwordmustchange = 0;
    std::string effectivename, fullname, logonscript, profilepath, homedirectory,
        homedirectorydrive;
    uint16_t logoncount = 0, badpasswordcount = 0;
    uint32_t userid = 0, primarygroupid = 0;
    uint32_t groupcount = 0;
    std::vector<netr_RidWithAttribute> groupids;
    uint32_t userflags = 0;
    secret key; // 16 bytes
    std::string logonserver, logondomainname;
    std::optional<dom_sid> logondomainid;
    secret LMSessKey; // 8 bytes
    std::array<uint32_t, 8> expansionroom{};
};

struct netr_SamInfo3 { // what a domain controller says about a user who has logged on
    netr_SamBaseInfo base;
    uint32_t sidcount = 0;
    std::vector<netr_SidAttr> sids;
};
