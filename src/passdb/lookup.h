#pragma once
// Names to SIDs and back. Unix ids and SIDs: passdb/unix_ids.h.
#include "base/dom_sid.h"
#include "base/ntstatus.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

enum : int {
    LOOKUP_ISOLATED = 0x01, // names without a domain
    LOOKUP_REMOTE = 0x02,   // trusted domains, the name-service bridge
    LOOKUP_GROUP = 0x04,    // lookup_name_lanconf: a group rather than a user
    LOOKUP_NO_NSS = 0x08,   // no Unix users and groups
    LOOKUP_BUILTIN = 0x10,
    LOOKUP_WELLKNOWN = 0x20,
    LOOKUP_DOMAIN = 0x40, // the local account domain
    LOOKUP_LOCAL = LOOKUP_ISOLATED | LOOKUP_BUILTIN | LOOKUP_WELLKNOWN | LOOKUP_DOMAIN,
};

struct lsa_name_info {
    uint32_t rid = 0;
    lsa_SidType type = SID_NAME_USE_NONE;
    std::optional<std::string> name; // none for most domains and for unknown SIDs
    uint32_t dom_idx = 0;
};

struct lsa_dom_info {
    bool valid = false;
    dom_sid sid{};
    std::string name;
    std::vector<uint32_t> idxs; // of the names in this domain
};

inline constexpr size_t LOOKUP_MAX_DOMAINS = 32;

// Results that a caller does not want may be null. The domain comes back in upper case.
bool lookup_name(const std::string &full_name, int flags, std::string *domain, std::string *name,
                 dom_sid *sid, lsa_SidType *type);
// For names as the configuration writes them.
bool lookup_name_lanconf(const std::string &full_name, int flags, std::string *domain,
                         std::string *name, dom_sid *sid, lsa_SidType *type);

// The level says which domains are wanted: 1 all, 2 all but BUILTIN and the well-known ones, 3, 4
// and 6 the local one. Of the LOOKUP_MAX_DOMAINS places in domains the first ones are valid.
NTSTATUS lookup_sids(std::span<const dom_sid> sids, int level, std::vector<lsa_dom_info> &domains,
                     std::vector<lsa_name_info> &names);
bool lookup_sid(const dom_sid &sid, std::string *domain, std::string *name, lsa_SidType *type);
