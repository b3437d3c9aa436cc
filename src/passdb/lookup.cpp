#include "passdb/lookup.h"

#include "base/util_misc.h"
#include "config/loadparm.h"
#include "config/util_names.h"
#include "passdb/local_domain.h"
#include "passdb/log.h"
#include "passdb/machine_sid.h"
#include "passdb/nsbridge.h"
#include "passdb/pdb.h"
#include "passdb/secrets.h"
#include "security/util_sid.h"
#include "security/wellknown.h"
#include "text/charcnv.h"
#include "text/clean_name.h"
#include "text/util_str.h"

#include <algorithm>

// ---- names to SIDs

namespace {

struct named_sid {
    std::string domain, name;
    dom_sid sid{};
    lsa_SidType type = SID_NAME_UNKNOWN;

    bool found(const dom_sid &found_sid, lsa_SidType found_type) {
        sid = found_sid;
        type = found_type;
        return true;
    }
    bool found_in(const dom_sid &domain_sid, uint32_t rid, lsa_SidType found_type) {
        type = found_type;
        return sid_compose(sid, domain_sid, rid);
    }
    // The name is that of a domain.
    bool found_domain(const dom_sid &domain_sid) {
        std::swap(domain, name);
        return found(domain_sid, SID_NAME_DOMAIN);
    }
};

bool find_local_account(named_sid &it, int flags) {
    uint32_t rid;
    lsa_SidType type;
    return lookup_global_sam_name(it.name, flags, rid, type) &&
           it.found_in(get_global_sam_sid(), rid, type);
}

bool find_builtin(named_sid &it) {
    uint32_t rid;
    return lookup_builtin_name(it.name, rid) &&
           it.found_in(global_sid_Builtin, rid, SID_NAME_ALIAS);
}

bool find_unix_user(named_sid &it) {
    dom_sid sid;
    return lookup_unix_user_name(it.name, sid) && it.found(sid, SID_NAME_USER);
}

bool find_unix_group(named_sid &it) {
    dom_sid sid;
    return lookup_unix_group_name(it.name, sid) && it.found(sid, SID_NAME_DOM_GRP);
}

// The name is that of a domain whose SID is among the secrets.
bool find_stored_domain(named_sid &it, const char *failure) {
    dom_sid sid;
    if (secrets_fetch_domain_sid(it.name, sid))
        return it.found_domain(sid);
    PASSDB_LOG(3, "%s", failure);
    return false;
}

// Did the bridge find it? Nothing: it knows no such name, and the search goes on. It names the
// domain that it found the name in.
std::optional<bool> find_through_bridge(named_sid &it) {
    if (!is_domain_controller()) {
        it.domain = lp_workgroup();
        if (nsbridge_lookup_name(it.domain, it.name, it.sid, it.type))
            return true;
        return std::nullopt;
    }
    if (!nsbridge_lookup_name("", it.name, it.sid, it.type))
        return std::nullopt;
    if (it.type == SID_NAME_DOMAIN) {
        std::swap(it.domain, it.name);
        return true;
    }
    dom_sid domain_sid = it.sid;
    uint32_t rid;
    std::string none;
    lsa_SidType type;
    if (sid_split_rid(domain_sid, rid) && nsbridge_lookup_sid(domain_sid, it.domain, none, type) &&
        type == SID_NAME_DOMAIN)
        return true;
    PASSDB_LOG(2, "nsbridge could not find the domain's name it just looked up for us\n");
    return false;
}

// A name without a domain, or in one that nobody knows: the places in their order.
bool find_isolated(named_sid &it, int flags) {
    if (flags & LOOKUP_WELLKNOWN) {
        dom_sid sid;
        if (lookup_wellknown_name(it.name, sid, it.domain))
            return it.found(sid, SID_NAME_WKN_GRP);
    }
    if (flags & (LOOKUP_BUILTIN | LOOKUP_REMOTE) && strequal(it.name, builtin_domain_name()))
        return it.found_domain(global_sid_Builtin);
    if (flags & LOOKUP_DOMAIN) {
        if (strequal(it.name, get_global_sam_name()))
            return find_stored_domain(it, "Could not fetch my SID\n");
        if (!is_domain_controller() && strequal(it.name, lp_workgroup()))
            return find_stored_domain(it, "Could not fetch the domain SID\n");
    }
    if (flags & LOOKUP_REMOTE && is_domain_controller()) {
        dom_sid sid;
        if (pdb_get_trusteddom_pw(it.name, nullptr, &sid, nullptr))
            return it.found_domain(sid);
    }
    if (flags & LOOKUP_BUILTIN && find_builtin(it)) {
        it.domain = builtin_domain_name();
        return true;
    }
    if (flags & LOOKUP_DOMAIN && find_local_account(it, flags)) {
        it.domain = get_global_sam_name();
        return true;
    }
    if (!(flags & LOOKUP_REMOTE))
        return false;
    if (const auto found = find_through_bridge(it))
        return *found;
    if (flags & LOOKUP_NO_NSS)
        return false;
    if (find_unix_user(it)) {
        it.domain = unix_users_domain_name();
        return true;
    }
    it.domain = unix_groups_domain_name();
    return find_unix_group(it);
}

bool find_name(named_sid &it, int flags) {
    if (flags & LOOKUP_DOMAIN && strequal(it.domain, get_global_sam_name()))
        return find_local_account(it, flags);
    if (flags & LOOKUP_BUILTIN && strequal(it.domain, builtin_domain_name()))
        return it.name.empty() ? it.found_domain(global_sid_Builtin) : find_builtin(it);
    if (!it.domain.empty() && flags & ~(LOOKUP_ISOLATED | LOOKUP_DOMAIN) &&
        nsbridge_lookup_name(it.domain, it.name, it.sid, it.type))
        return true;
    if (!(flags & LOOKUP_NO_NSS)) {
        if (strequal(it.domain, unix_users_domain_name()))
            return find_unix_user(it);
        if (strequal(it.domain, unix_groups_domain_name()))
            return find_unix_group(it);
    }
    if (it.domain.empty() && !(flags & LOOKUP_ISOLATED))
        return false;
    return find_isolated(it, flags);
}

template <class T> void hand_out(T *out, const T &value) {
    if (out)
        *out = value;
}

} // namespace

bool lookup_name(const std::string &full_name, int flags, std::string *domain, std::string *name,
                 dom_sid *sid, lsa_SidType *type) {
    named_sid it;
    split_domain_user(full_name, it.domain, it.name);
    PASSDB_LOG(10, "lookup_name: %s => %s (domain), %s (name)\n", full_name.c_str(),
               it.domain.c_str(), it.name.c_str());
    PASSDB_LOG(10, "lookup_name: flags = 0x0%x\n", unsigned(flags));
    if (!find_name(it, flags))
        return false;
    hand_out(domain, strupper_hmem(it.domain));
    hand_out(name, it.name);
    hand_out(sid, it.sid);
    hand_out(type, it.type);
    return true;
}

bool lookup_name_lanconf(const std::string &full_name, int flags, std::string *domain,
                         std::string *name, dom_sid *sid, lsa_SidType *type) {
    const std::string separator = lp_nsbridge_separator();
    const size_t qualified =
        separator.empty() ? std::string::npos : strchr_m(full_name, separator[0]);
    if (qualified != std::string::npos) {
        std::string with_backslash = full_name;
        with_backslash[qualified] = '\\';
        return lookup_name(with_backslash, flags, domain, name, sid, type);
    }
    const char *unix_domain =
        flags & LOOKUP_GROUP ? unix_groups_domain_name() : unix_users_domain_name();
    return lookup_name(get_global_sam_name() + '\\' + full_name, flags, domain, name, sid, type) ||
           lookup_name(std::string(unix_domain) + '\\' + full_name, flags, domain, name, sid, type);
}

// ---- SIDs to names

// The name of a SID that is a domain.
static std::optional<std::string> name_of_domain(const dom_sid &sid) {
    if (sid_check_is_domain(sid))
        return get_global_sam_name();
    if (sid_check_is_builtin(sid))
        return builtin_domain_name();
    if (const char *name; sid_check_is_wellknown_domain(sid, &name))
        return name;
    if (sid_check_is_unix_users(sid))
        return unix_users_domain_name();
    if (sid_check_is_unix_groups(sid))
        return unix_groups_domain_name();
    if (sid.num_auths != 4)
        return {};
    if (is_domain_controller()) {
        std::vector<trustdom_info> trusted;
        if (NT_STATUS_IS_OK(pdb_enum_trusteddoms(trusted)))
            for (const auto &domain : trusted)
                if (domain.sid == sid)
                    return domain.name;
        return {};
    }
    std::string domain, name;
    lsa_SidType type;
    if (nsbridge_lookup_sid(sid, domain, name, type) && type == SID_NAME_DOMAIN)
        return domain;
    return {};
}

static bool level_accepts(int level, const dom_sid &domain) {
    bool accepted = false;
    if (level == 1)
        accepted = true;
    else if (level == 2)
        accepted = !sid_check_is_builtin(domain) && !sid_check_is_wellknown_domain(domain, nullptr);
    else if (level == 3 || level == 4 || level == 6)
        accepted = sid_check_is_domain(domain);
    PASSDB_LOG(10, "%s SID %s in level %d\n", accepted ? "Accepting" : "Rejecting",
               dom_sid_string(domain).c_str(), level);
    return accepted;
}

// The names and types of the RIDs of one domain, and the domain's name.
static bool lookup_rids(const dom_sid &domain, const std::vector<uint32_t> &rids,
                        std::string &domain_name, std::vector<std::string> &names,
                        std::vector<lsa_SidType> &types) {
    PASSDB_LOG(10, "lookup_rids called for domain sid '%s'\n", dom_sid_string(domain).c_str());
    names.assign(rids.size(), {});
    types.assign(rids.size(), SID_NAME_UNKNOWN);

    if (sid_check_is_domain(domain)) {
        domain_name = get_global_sam_name();
        const NTSTATUS status = pdb_lookup_rids(domain, rids, names, types);
        return status == NT_STATUS_OK || status == NT_STATUS_NONE_MAPPED ||
               status == STATUS_SOME_UNMAPPED;
    }
    const auto each = [&](const char *name, lsa_SidType type, auto find) {
        domain_name = name;
        for (size_t i = 0; i < rids.size(); i++)
            if (find(rids[i], names[i]))
                types[i] = type;
        return true;
    };
    if (sid_check_is_builtin(domain))
        return each(builtin_domain_name(), SID_NAME_ALIAS, lookup_builtin_rid);
    if (const char *name; sid_check_is_wellknown_domain(domain, &name))
        return each(name, SID_NAME_WKN_GRP, [&](uint32_t rid, std::string &found) {
            dom_sid sid;
            std::string its_domain;
            return sid_compose(sid, domain, rid) && lookup_wellknown_sid(sid, its_domain, found);
        });
    if (sid_check_is_unix_users(domain))
        return each(unix_users_domain_name(), SID_NAME_USER, [](uint32_t uid, std::string &found) {
            found = uidtoname(uid);
            return true;
        });
    if (sid_check_is_unix_groups(domain))
        return each(unix_groups_domain_name(), SID_NAME_DOM_GRP,
                    [](uint32_t gid, std::string &found) {
                        found = gidtoname(gid);
                        return true;
                    });
    if (!nsbridge_lookup_rids(domain, rids, domain_name, names, types)) {
        domain_name.clear();
        names.assign(rids.size(), {});
        types.assign(rids.size(), SID_NAME_UNKNOWN);
    }
    return true;
}

// Names the SIDs of one domain, all together.
static bool name_members(lsa_dom_info &domain, std::vector<lsa_name_info> &names) {
    std::vector<uint32_t> rids;
    for (uint32_t i : domain.idxs)
        rids.push_back(names[i].rid);
    std::string domain_name;
    std::vector<std::string> found;
    std::vector<lsa_SidType> types;
    if (!lookup_rids(domain.sid, rids, domain_name, found, types))
        return false;
    if (domain.name.empty())
        domain.name = domain_name;
    for (size_t i = 0; i < rids.size(); i++) {
        lsa_name_info &name = names[domain.idxs[i]];
        name.type = types[i];
        if (types[i] != SID_NAME_UNKNOWN)
            name.name = found[i];
    }
    return true;
}

NTSTATUS lookup_sids(std::span<const dom_sid> sids, int level, std::vector<lsa_dom_info> &domains,
                     std::vector<lsa_name_info> &names) {
    domains.assign(LOOKUP_MAX_DOMAINS, {});
    names.assign(sids.size(), {});

    for (size_t i = 0; i < sids.size(); i++) {
        lsa_name_info &name = names[i];
        dom_sid domain = sids[i];
        const auto domain_name = name_of_domain(domain);
        if (domain_name) {
            name.type = SID_NAME_DOMAIN;
            if (sid_check_is_builtin(domain))
                name.name = builtin_domain_name();
        } else if (!sid_split_rid(domain, name.rid)) {
            return NT_STATUS_INVALID_SID;
        }
        if (!level_accepts(level, domain)) {
            name = {};
            name.type = SID_NAME_UNKNOWN;
            continue;
        }

        const auto place = std::find_if(domains.begin(), domains.end(), [&](const auto &known) {
            return !known.valid || known.sid == domain;
        });
        if (place == domains.end())
            return NT_STATUS_NONE_MAPPED;
        if (!place->valid)
            *place = {true, domain, domain_name.value_or(""), {}};
        name.dom_idx = uint32_t(place - domains.begin());
        if (name.type == SID_NAME_USE_NONE)
            place->idxs.push_back(uint32_t(i));
    }

    for (auto &domain : domains)
        if (domain.valid && !name_members(domain, names))
            return NT_STATUS_NO_MEMORY;
    return NT_STATUS_OK;
}

bool lookup_sid(const dom_sid &sid, std::string *domain, std::string *name, lsa_SidType *type) {
    const std::string text = dom_sid_string(sid);
    PASSDB_LOG(10, "lookup_sid called for SID '%s'\n", text.c_str());
    std::vector<lsa_dom_info> domains;
    std::vector<lsa_name_info> names;
    if (!NT_STATUS_IS_OK(lookup_sids({&sid, 1}, 1, domains, names)) ||
        names[0].type == SID_NAME_UNKNOWN || (name && !names[0].name)) {
        PASSDB_LOG(10, "failed to lookup sid %s\n", text.c_str());
        return false;
    }
    const std::string found = names[0].name.value_or("");
    const std::string &its_domain = domains[names[0].dom_idx].name;
    hand_out(domain, its_domain);
    hand_out(name, found);
    hand_out(type, names[0].type);
    PASSDB_LOG(10, "Sid %s -> %s\\%s(%d)\n", text.c_str(), its_domain.c_str(), found.c_str(),
               names[0].type);
    return true;
}
