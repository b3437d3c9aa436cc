#pragma once
// Operations of the local security authority: SIDs of names, names of SIDs.
#include "base/dom_sid.h"
#include "ndr/lsa.h"
#include "ndr/ndr_interface.h"

// ---- opening the policy

struct lsa_QosInfo {
    uint32_t len = 12;
    uint16_t impersonation_level = 2;
    uint8_t context_mode = 1, effective_only = 0;

    static constexpr auto ndr_name = "lsa_QosInfo";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("len", r.len);
        v("impersonation_level", r.impersonation_level, wire::uint1632);
        v("context_mode", r.context_mode);
        v("effective_only", r.effective_only);
    }
};

struct lsa_ObjectAttribute { // only the last is ever there
    uint32_t len = 24;
    std::optional<uint8_t> root_dir;
    std::optional<lsa_String> object_name;
    uint32_t attributes = 0;
    uint32_t sec_desc = 0; // a null pointer
    std::optional<lsa_QosInfo> sec_qos;

    static constexpr auto ndr_name = "lsa_ObjectAttribute";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("len", r.len);
        v("root_dir", r.root_dir);
        v("object_name", r.object_name);
        v("attributes", r.attributes);
        v("sec_desc", r.sec_desc, wire::uint3264);
        v.range(r.sec_desc, 0, 0);
        v("sec_qos", r.sec_qos);
    }
};

template <class Name> struct lsa_open_policy {
    struct {
        std::optional<Name> system_name;
        lsa_ObjectAttribute attr;
        uint32_t access_mask = 0;
    } in;
    struct {
        policy_handle handle;
        NTSTATUS result{};
    } out;

    static void ndr_in(auto &v, auto &r) {
        v("system_name", r.in.system_name);
        v("attr", r.in.attr);
        v("access_mask", r.in.access_mask);
    }
    static void ndr_out(auto &v, auto &r) {
        v("handle", r.out.handle);
        v("result", r.out.result);
    }
};
struct lsa_OpenPolicy : lsa_open_policy<uint16_t> { // one character
    static constexpr auto ndr_name = "lsa_OpenPolicy";
    static constexpr uint16_t opnum = 6;
};
struct lsa_OpenPolicy2 : lsa_open_policy<std::string> {
    static constexpr auto ndr_name = "lsa_OpenPolicy2";
    static constexpr uint16_t opnum = 44;
};

// ---- look-ups. Entries name their domain by its place in the reply's list.

inline constexpr uint32_t lsa_no_domain = 0xFFFFFFFF, lsa_no_rid = 0xFFFFFFFF;

template <class T> struct lsa_list { // requests have an empty one where the reply's will stand
    uint32_t count = 0;
    std::vector<T> entries;

    static constexpr auto ndr_name = "lsa_list";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v.computed("count", r.count, [&] { return r.entries.size(); });
        v("entries", r.entries, wire::list{r.count});
    }
};

struct lsa_DomainInfo {
    lsa_StringLarge name;
    std::optional<dom_sid> sid;

    static constexpr auto ndr_name = "lsa_DomainInfo";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("name", r.name);
        v("sid", r.sid, wire::dom_sid2);
    }
};
struct lsa_RefDomainList {
    lsa_list<lsa_DomainInfo> domains;
    uint32_t max_size = 0;

    static constexpr auto ndr_name = "lsa_RefDomainList";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("domains", r.domains);
        v("max_size", r.max_size);
    }
};

struct lsa_SidPtr {
    std::optional<dom_sid> sid;

    static constexpr auto ndr_name = "lsa_SidPtr";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) { v("sid", r.sid, wire::dom_sid2); }
};
struct lsa_TranslatedSid { // in its domain
    uint16_t sid_type = SID_NAME_USE_NONE;
    uint32_t rid = 0, sid_index = 0;

    static constexpr auto ndr_name = "lsa_TranslatedSid";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("sid_type", r.sid_type, wire::uint1632);
        v("rid", r.rid);
        v("sid_index", r.sid_index);
    }
};
struct lsa_TranslatedSid3 {
    uint16_t sid_type = SID_NAME_USE_NONE;
    std::optional<dom_sid> sid;
    uint32_t sid_index = 0, flags = 0;

    static constexpr auto ndr_name = "lsa_TranslatedSid3";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("sid_type", r.sid_type, wire::uint1632);
        v("sid", r.sid, wire::dom_sid2);
        v("sid_index", r.sid_index);
        v("flags", r.flags);
    }
};
struct lsa_TranslatedName {
    uint16_t sid_type = SID_NAME_USE_NONE;
    lsa_String name;
    uint32_t sid_index = 0;

    static constexpr auto ndr_name = "lsa_TranslatedName";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("sid_type", r.sid_type, wire::uint1632);
        v("name", r.name);
        v("sid_index", r.sid_index);
    }
};
struct lsa_TranslatedName2 : lsa_TranslatedName {
    uint32_t flags = 0;

    static constexpr auto ndr_name = "lsa_TranslatedName2";
    static void ndr(auto &v, auto &r) {
        lsa_TranslatedName::ndr(v, r);
        v("flags", r.flags);
    }
};

// Each look-up has two forms. The older one needs the handle of a policy, the newer one a
// connection that the server trusts.
template <class Sid, bool BY_HANDLE> struct lsa_lookup_names {
    struct {
        policy_handle handle;
        uint32_t num_names = 0;
        std::vector<lsa_String> names;
        lsa_list<Sid> sids;
        uint16_t level = 1;
        uint32_t count = 0, lookup_options = 0, client_revision = 0;
    } in;
    struct {
        std::optional<lsa_RefDomainList> domains;
        lsa_list<Sid> sids;
        uint32_t count = 0; // how many were found
        NTSTATUS result{};
    } out;

    static void ndr_in(auto &v, auto &r) {
        if constexpr (BY_HANDLE)
            v("handle", r.in.handle);
        v.computed("num_names", r.in.num_names, [&] { return r.in.names.size(); });
        v("names", r.in.names, wire::conformant<>{v.pulling ? r.in.num_names : r.in.names.size()});
        v("sids", r.in.sids);
        v("level", r.in.level, wire::uint1632);
        v("count", r.in.count);
        if constexpr (!BY_HANDLE) {
            v("lookup_options", r.in.lookup_options);
            v("client_revision", r.in.client_revision);
        }
    }
    static void ndr_out(auto &v, auto &r) {
        v("domains", r.out.domains);
        v("sids", r.out.sids);
        v("count", r.out.count);
        v("result", r.out.result);
    }
};
struct lsa_LookupNames : lsa_lookup_names<lsa_TranslatedSid, true> {
    static constexpr auto ndr_name = "lsa_LookupNames";
    static constexpr uint16_t opnum = 14;
};
struct lsa_LookupNames4 : lsa_lookup_names<lsa_TranslatedSid3, false> {
    static constexpr auto ndr_name = "lsa_LookupNames4";
    static constexpr uint16_t opnum = 77;
};

template <class Name, bool BY_HANDLE> struct lsa_lookup_sids {
    struct {
        policy_handle handle;
        lsa_list<lsa_SidPtr> sids;
        lsa_list<Name> names;
        uint16_t level = 1;
        uint32_t count = 0, lookup_options = 0, client_revision = 0;
    } in;
    struct {
        std::optional<lsa_RefDomainList> domains;
        lsa_list<Name> names;
        uint32_t count = 0; // how many were found
        NTSTATUS result{};
    } out;

    static void ndr_in(auto &v, auto &r) {
        if constexpr (BY_HANDLE)
            v("handle", r.in.handle);
        v("sids", r.in.sids);
        v("names", r.in.names);
        v("level", r.in.level, wire::uint1632);
        v("count", r.in.count);
        if constexpr (!BY_HANDLE) {
            v("lookup_options", r.in.lookup_options);
            v("client_revision", r.in.client_revision);
        }
    }
    static void ndr_out(auto &v, auto &r) {
        v("domains", r.out.domains);
        v("names", r.out.names);
        v("count", r.out.count);
        v("result", r.out.result);
    }
};
struct lsa_LookupSids : lsa_lookup_sids<lsa_TranslatedName, true> {
    static constexpr auto ndr_name = "lsa_LookupSids";
    static constexpr uint16_t opnum = 15;
};
struct lsa_LookupSids3 : lsa_lookup_sids<lsa_TranslatedName2, false> {
    static constexpr auto ndr_name = "lsa_LookupSids3";
    static constexpr uint16_t opnum = 76;
};

extern const ndr_interface_table ndr_table_lsarpc;
