#pragma once
// A search lists users, groups or aliases page by page. Entries that were read are kept, so that
// pages can be read in any order and again.
#include "base/dom_sid.h"
#include "base/hmem.h"

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

enum pdb_search_type { PDB_SEARCH_USERS, PDB_SEARCH_GROUPS, PDB_SEARCH_ALIASES };

struct pdb_search_entry {
    uint32_t index = 0;
    uint32_t rid = 0;
    uint32_t acct_ctrl = 0;
    std::string account_name, fullname, description;
};

// A backend fills the cache at once and ends the search, or gives it a function that hands out the
// next entry whenever a caller wants more; false: there are no more.
struct pdb_search {
    pdb_search_type type;
    std::vector<pdb_search_entry> cache;
    bool search_ended = false;
    std::function<bool(pdb_search_entry &)> next_entry;
};

pdb_search *pdb_search_init(HMEM_CTX *ctx, pdb_search_type type);
// What there is of one page; valid until the next call.
std::span<const pdb_search_entry> pdb_search_entries(pdb_search *search, uint32_t start_idx,
                                                     uint32_t max_entries);

// Null when the backend cannot search. Users: only those with one of the flags; 0: all.
pdb_search *pdb_search_users(HMEM_CTX *ctx, uint32_t acct_flags);
pdb_search *pdb_search_groups(HMEM_CTX *ctx);
pdb_search *pdb_search_aliases(HMEM_CTX *ctx, const dom_sid &sid);
