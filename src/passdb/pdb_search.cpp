#include "passdb/pdb_search.h"

#include "passdb/log.h"
#include "passdb/machine_sid.h"
#include "passdb/pdb.h"

pdb_search *pdb_search_init(HMEM_CTX *ctx, pdb_search_type type) {
    auto *search = hmem_make<pdb_search>(ctx);
    search->type = type;
    return search;
}

std::span<const pdb_search_entry> pdb_search_entries(pdb_search *search, uint32_t start_idx,
                                                     uint32_t max_entries) {
    auto &cache = search->cache;
    const uint64_t end = uint64_t(start_idx) + max_entries;
    while (max_entries > 0 && cache.size() < end && !search->search_ended) {
        pdb_search_entry entry;
        if (search->next_entry(entry)) {
            cache.push_back(std::move(entry));
        } else {
            search->search_ended = true;
            search->next_entry = nullptr;
        }
    }
    if (start_idx >= cache.size())
        return {};
    return std::span(cache).subspan(start_idx,
                                    std::min<size_t>(max_entries, cache.size() - start_idx));
}

static pdb_search *started(pdb_search *search, bool ok) {
    if (ok)
        return search;
    hmem_free(search);
    return nullptr;
}

pdb_search *pdb_search_users(HMEM_CTX *ctx, uint32_t acct_ctrl) {
    auto *search = pdb_search_init(ctx, PDB_SEARCH_USERS);
    return started(search, pdb_get_methods()->search_users(search, acct_ctrl));
}

pdb_search *pdb_search_groups(HMEM_CTX *ctx) {
    auto *search = pdb_search_init(ctx, PDB_SEARCH_GROUPS);
    return started(search, pdb_get_methods()->search_groups(search));
}

pdb_search *pdb_search_aliases(HMEM_CTX *ctx, const dom_sid &sid) {
    auto *search = pdb_search_init(ctx, PDB_SEARCH_ALIASES);
    return started(search, pdb_get_methods()->search_aliases(search, sid));
}

// ---- groups and aliases come from the group mapping

static bool pdb_search_grouptype(pdb_search *search, const dom_sid &domain, lsa_SidType type) {
    std::vector<group_map> groups;
    if (!pdb_enum_group_mapping(&domain, type, groups, true)) {
        PASSDB_LOG(0, "Could not enum groups\n");
        return false;
    }
    for (const group_map &group : groups)
        search->cache.push_back({.rid = group.sid.subs().back(),
                                 .account_name = group.nt_name,
                                 .fullname = {},
                                 .description = group.comment});
    search->search_ended = true;
    return true;
}

bool pdb_methods::search_groups(pdb_search *search) {
    return pdb_search_grouptype(search, get_global_sam_sid(), SID_NAME_DOM_GRP);
}

bool pdb_methods::search_aliases(pdb_search *search, const dom_sid &domain) {
    return pdb_search_grouptype(search, domain, SID_NAME_ALIAS);
}
