#pragma once
// Records of the logon service (MS-NRPC 2.2.1).
#include "ndr/lsa.h"

struct netr_Credential {
    std::array<uint8_t, 8> data{};
    bool operator==(const netr_Credential &) const = default;

    static constexpr auto ndr_name = "netr_Credential";
    static constexpr uint32_t ndr_align = 1;
    static void ndr(auto &v, auto &r) { v("data", r.data); }
};

struct netr_Authenticator { // what each call carries on a credential chain
    netr_Credential cred;
    uint32_t timestamp = 0;

    static constexpr auto ndr_name = "netr_Authenticator";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("cred", r.cred);
        v("timestamp", r.timestamp);
    }
};

struct netr_RidWithAttribute {
    uint32_t rid = 0, attributes = 0;

    static constexpr auto ndr_name = "netr_RidWithAttribute";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("rid", r.rid);
        v("attributes", r.attributes);
    }
};

struct netr_SidAttr {
    std::optional<dom_sid> sid;
    uint32_t attributes = 0; // SE_GROUP_...

    static constexpr auto ndr_name = "netr_SidAttr";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("sid", r.sid, wire::dom_sid2);
        v("attributes", r.attributes);
    }
};
inline constexpr uint32_t SE_GROUP_RESOURCE = 0x20000000; // of the resource's own domain

struct netr_SamBaseInfo {
    NTTIME logontime = 0, logofftime = 0, kickofftime = 0;
    NTTIME passwordlastset = 0, passwordcanchange = 0, passwordmustchange = 0;
    lsa_String effectivename, fullname, logonscript, profilepath, homedirectory, homedirectorydrive;
    uint16_t logoncount = 0, badpasswordcount = 0;
    uint32_t userid = 0, primarygroupid = 0;
    uint32_t groupcount = 0;
    std::vector<netr_RidWithAttribute> groupids;
    uint32_t userflags = 0;
    secret key; // 16 bytes
    lsa_String logonserver, logondomainname;
    std::optional<dom_sid> logondomainid;
    secret LMSessKey; // 8 bytes
    std::array<uint32_t, 8> expansionroom{};

    static constexpr auto ndr_name = "netr_SamBaseInfo";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("logontime", r.logontime, wire::NTTIME);
        v("logofftime", r.logofftime, wire::NTTIME);
        v("kickofftime", r.kickofftime, wire::NTTIME);
        v("passwordlastset", r.passwordlastset, wire::NTTIME);
        v("passwordcanchange", r.passwordcanchange, wire::NTTIME);
        v("passwordmustchange", r.passwordmustchange, wire::NTTIME);
        v("effectivename", r.effectivename);
        v("fullname", r.fullname);
        v("logonscript", r.logonscript);
        v("profilepath", r.profilepath);
        v("homedirectory", r.homedirectory);
        v("homedirectorydrive", r.homedirectorydrive);
        v("logoncount", r.logoncount);
        v("badpasswordcount", r.badpasswordcount);
        v("userid", r.userid);
        v("primarygroupid", r.primarygroupid);
        v.computed("groupcount", r.groupcount, [&] { return r.groupids.size(); });
        v("groupids", r.groupids, wire::list{r.groupcount});
        v("userflags", r.userflags);
        v("key", r.key, wire::secret{16});
        v("logonserver", r.logonserver);
        v("logondomainname", r.logondomainname);
        v("logondomainid", r.logondomainid, wire::dom_sid2);
        v("LMSessKey", r.LMSessKey, wire::secret{8});
        v("expansionroom", r.expansionroom, wire::array{r.expansionroom.size()});
    }
};

struct netr_SamInfo3 { // what a domain controller says about a user who has logged on
    netr_SamBaseInfo base;
    uint32_t sidcount = 0;
    std::vector<netr_SidAttr> sids;

    static constexpr auto ndr_name = "netr_SamInfo3";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("base", r.base);
        v.computed("sidcount", r.sidcount, [&] { return r.sids.size(); });
        v("sids", r.sids, wire::list{r.sidcount});
    }
};
NDR_PUBLIC(netr_SamInfo3)

struct netr_CryptPassword { // an encrypted password buffer with its length apart
    secret data;
    uint32_t length = 0;

    static constexpr auto ndr_name = "netr_CryptPassword";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("data", r.data, wire::secret{512});
        v("length", r.length);
    }
};
