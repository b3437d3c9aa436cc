#pragma once
// The store: a directory in one file of the key-value engine. This header is for the store's own
// files; everybody else sees xdir_kvs_init() alone.
//
// Each record lies under the key "DN=" + its folded name. Records whose names begin with "@" are
// the store's own:
//
//   @BASEINFO      counts the changes and says when the last one was
//   @INDEXLIST     which attributes are indexed
//   @ATTRIBUTES    how attributes compare
//   @SUBCLASSES    which object classes lie below which
//   @INDEX:A:V     the names of the records whose attribute A has the value V
#include "kvs/kvs.h"
#include "xdir/xdir_module.h"

#include <set>

// What the special records say. It decides the keys of records and index entries, so there is
// either a whole cache or none.
struct xkv_cache {
    std::vector<std::string> indexed; // attributes
    xdir_message attributes;          // the record @ATTRIBUTES
};

struct xkv_private;

// An open file, shared by all connections of this process: the engine opens a file only once.
struct xkv_wrap {
    kvs_context *kvs = nullptr;
    bool read_only = false;
    unsigned cancelled = 0; // transactions that were; what was read before the last one is stale
    std::vector<xkv_private *> connections; // the first one's context gets the engine's messages

    ~xkv_wrap();
};
xkv_wrap *xkv_wrap_open(xkv_private &owner, const std::string &path, int hash_size, int kvs_flags,
                        int open_flags, mode_t mode);

// A connection.
struct xkv_private {
    xdir_context &context;
    xkv_wrap *wrap = nullptr;
    uint64_t sequence_number = 0; // of @BASEINFO, as last known here
    int kvs_seqnum = 0;           // the engine's own count of changes when the cache was checked
    unsigned cancelled = 0;       // the wrap's count at that time
    std::optional<xkv_cache> cache = std::nullopt;
};
inline xkv_private &xkv(xdir_module &module) {
    return *static_cast<xkv_private *>(module.private_data);
}
inline kvs_context *xkv_kvs(xdir_module &module) { return xkv(module).wrap->kvs; }

struct xkv_context : xdir_handle {
    xkv_context(xdir_module &module, struct xdir_request &request)
        : xdir_handle(module), request(request) {}
    struct xdir_request &request;
};
xkv_context &init_xkv_handle(xdir_module &module, struct xdir_request &request);

// ---- Records as bytes: 0, or -1 with errno ----

int xkv_pack_data(const xdir_message &msg, DATA_BLOB &data);
int xkv_unpack_data(xdir_context &context, std::span<const uint8_t> data, xdir_message &msg);

// ---- Records in the file ----

// Without the zero byte that ends it in the file. None: the name cannot be folded.
std::optional<std::string> xkv_key(xdir_context &context, const xdir_dn &dn);

// 1: found, 0: there is no such record, -1: it cannot be read.
int xkv_search_dn1(xdir_module &module, const xdir_dn &dn, xdir_message &msg);
// The record that a walk shows. False: it cannot be read.
bool xkv_read_walked(xdir_context &context, std::string_view key, KVS_DATA value,
                     xdir_message &msg);

// Stores a record and its index entries. -1: the index fails, and the record is as before.
int xkv_store(xdir_module &module, const xdir_message &msg, int mode);
int xkv_delete_noindex(xdir_module &module, const xdir_dn &dn);

int xkv_start_trans(xdir_module &module);
int xkv_end_trans(xdir_module &module);
int xkv_del_trans(xdir_module &module);

// ---- Searching ----

int xkv_search(xdir_module &module, struct xdir_request &request);
int xkv_add_attr_results(xdir_module &module, const xdir_message &msg, const xdir_attr_list &attrs,
                         std::vector<xdir_message> &results);
// Hands a record to the request's callback if it answers the search.
int xkv_deliver(xkv_context &search, xdir_message &&msg);

// ---- Indexes ----

// The index records that list a message; none when a value has no canonical form.
std::optional<std::set<std::string>> xkv_index_dns(xdir_module &module, const xdir_message &msg);
int xkv_index_add(xdir_module &module, const xdir_message &msg);
int xkv_index_del(xdir_module &module, const xdir_message &msg);
int xkv_index_del_value(xdir_module &module, const xdir_dn &dn, const std::string &index_dn);
int xkv_reindex(xdir_module &module); // after a change of the rules

// Delivers the records and gives the search's code; none when the indexes cannot answer it.
std::optional<int> xkv_search_indexed(xkv_context &search);

// ---- The cache ----

// Brings the cache up to date. While `reading`, nothing is written to the file.
int xkv_cache_load(xdir_module &module, bool reading = false);
int xkv_cache_reload(xdir_module &module);
int xkv_check_at_attributes_values(std::string_view value);
unsigned xkv_attribute_flags(xdir_module &module, std::string_view name);
