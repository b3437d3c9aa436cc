// Small values of this process in memory, with a limit on their size: the least recently used go
// first. A null cache stands for the process-wide one; until one is installed, nothing is found and
// nothing is kept.
#pragma once

#include "base/hmem.h"
#include "kvs/kvs.h"

enum memcache_kind : uint8_t {
    MEMCACHE_UID_SID = 1,
    MEMCACHE_SID_UID = 2,
    MEMCACHE_GID_SID = 3,
    MEMCACHE_SID_GID = 4,
    MEMCACHE_USER = 6,    // user name -> object
    MEMCACHE_ACCOUNT = 8, // SID -> object
    MEMCACHE_STRING = 10, // name -> a single text
};

struct memcache;

memcache *memcache_init(HMEM_CTX *mem_ctx, size_t max_size); // 0: no limit
void memcache_set_global(memcache *cache);                   // frees the one before
bool memcache_has_global();

void memcache_add(memcache *cache, memcache_kind kind, KVS_DATA key, KVS_DATA value);
// Valid until the element is replaced or removed.
std::optional<KVS_DATA> memcache_lookup(memcache *cache, memcache_kind kind, KVS_DATA key);
void memcache_delete(memcache *cache, memcache_kind kind, KVS_DATA key);
void memcache_flush(memcache *cache, memcache_kind kind);

// Objects belong to the cache once they are in it. The caller's pointer is cleared.
void memcache_add_object(memcache *cache, memcache_kind kind, KVS_DATA key, void *object);
void *memcache_lookup_object(memcache *cache, memcache_kind kind, KVS_DATA key);
template <class T>
void memcache_add_hmem(memcache *cache, memcache_kind kind, KVS_DATA key, T *&object) {
    memcache_add_object(cache, kind, key, std::exchange(object, nullptr));
}
template <class T> T *memcache_lookup_hmem(memcache *cache, memcache_kind kind, KVS_DATA key) {
    return static_cast<T *>(memcache_lookup_object(cache, kind, key));
}

// A map from byte strings to objects that it owns.
struct hmem_dict;

hmem_dict *hmem_dict_init(HMEM_CTX *mem_ctx);
// Clears the caller's pointer; a null object removes the key.
bool hmem_dict_set(hmem_dict *dict, KVS_DATA key, void **object);
// With a context the object is taken out and moves there.
void *hmem_dict_fetch(hmem_dict *dict, KVS_DATA key, HMEM_CTX *mem_ctx);
// In the order of the keys. A result other than 0 ends the walk and is returned.
int hmem_dict_traverse(hmem_dict *dict, const std::function<int(KVS_DATA key, void *object)> &fn);
