/*
 * Keeps values and objects in a list ordered by use, with a map that leads from kind and key to
 * the list element. New elements enter at the front, lookups move theirs there, and when the
 * summed sizes pass the limit, elements leave from the back and their objects are freed. Calls
 * with a null cache go to the process-wide one. The dictionary at the end is separate: it owns its
 * objects too, but has neither an order of use nor a limit.
 */
#include "dbwrap/memcache.h"

#include <list>
#include <map>
#include <string>

namespace {

struct element {
    memcache_kind kind;
    std::string key;
    DATA_BLOB value;
    void *object = nullptr; // instead of a value
    size_t capacity = 0;    // the place that the value was given

    // Counts the capacity and not the present length, so that remove subtracts just what add has
    // added, even after a shorter value took the place.
    size_t size() const { return sizeof(element) + key.size() + capacity; }
};

using element_key = std::pair<memcache_kind, std::string>;

} // namespace

// size is the sum of the elements' size(), and each element has its entry in index. List iterators
// survive insertions, splices and the removal of other elements, so index can keep them.
struct memcache {
    explicit memcache(size_t max_size) : max_size(max_size) {}

    const size_t max_size;
    size_t size = 0;
    std::list<element> elements; // most recently used first
    std::map<element_key, std::list<element>::iterator> index;

    std::list<element>::iterator find(memcache_kind kind, KVS_DATA key) {
        const auto found = index.find({kind, std::string(key.text())});
        return found == index.end() ? elements.end() : found->second;
    }

    void remove(std::list<element>::iterator at) {
        size -= at->size();
        index.erase({at->kind, at->key});
        // The object is freed last, when the list, the index and the size no longer know the
        // element.
        void *object = at->object;
        elements.erase(at);
        hmem_free(object);
    }

    // A value no longer than the old one takes its place, also in the order of use.
    void add(memcache_kind kind, KVS_DATA key, KVS_DATA value, void *object) {
        const size_t needed = object ? sizeof(object) : value.dsize;
        auto at = find(kind, key);
        // Compares with the present length: after 1 byte has replaced 1000, a value of 2 bytes
        // makes a new element at the front.
        if (at != elements.end() && (at->object ? sizeof(object) : at->value.size()) < needed) {
            remove(at);
            at = elements.end();
        }
        if (at == elements.end()) {
            elements.push_front({kind, std::string(key.text()), {}, nullptr, needed});
            at = elements.begin();
            index[{kind, at->key}] = at;
            size += at->size();
        }
        void *old = std::exchange(at->object, object);
        at->value.assign(value.dptr, value.dptr + value.dsize);
        // Adding the same object again must not free it.
        if (old != object)
            hmem_free(old);
        // Even the new element goes if it exceeds the limit by itself.
        while (max_size > 0 && size > max_size && !elements.empty())
            remove(std::prev(elements.end()));
    }
};

static memcache *global_cache;

static memcache *chosen(memcache *cache) { return cache ? cache : global_cache; }

memcache *memcache_init(HMEM_CTX *mem_ctx, size_t max_size) {
    return hmem_make<memcache>(mem_ctx, max_size);
}

void memcache_set_global(memcache *cache) { hmem_free(std::exchange(global_cache, cache)); }
bool memcache_has_global() { return global_cache; }

void memcache_add(memcache *cache, memcache_kind kind, KVS_DATA key, KVS_DATA value) {
    cache = chosen(cache);
    if (cache && key.dsize > 0)
        cache->add(kind, key, value, nullptr);
}

void memcache_add_object(memcache *cache, memcache_kind kind, KVS_DATA key, void *object) {
    cache = chosen(cache);
    if (cache && key.dsize > 0 && object)
        cache->add(kind, key, kvs_null, hmem_steal(cache, object));
}

static element *lookup(memcache *cache, memcache_kind kind, KVS_DATA key) {
    cache = chosen(cache);
    if (!cache)
        return nullptr;
    const auto at = cache->find(kind, key);
    if (at == cache->elements.end())
        return nullptr;
    // splice relinks the node without copying it, so the iterator in index stays valid.
    cache->elements.splice(cache->elements.begin(), cache->elements, at);
    return &*at;
}

std::optional<KVS_DATA> memcache_lookup(memcache *cache, memcache_kind kind, KVS_DATA key) {
    const element *found = lookup(cache, kind, key);
    return found && !found->object ? std::optional<KVS_DATA>(found->value) : std::nullopt;
}

void *memcache_lookup_object(memcache *cache, memcache_kind kind, KVS_DATA key) {
    const element *found = lookup(cache, kind, key);
    return found ? found->object : nullptr;
}

void memcache_delete(memcache *cache, memcache_kind kind, KVS_DATA key) {
    cache = chosen(cache);
    if (!cache)
        return;
    if (const auto at = cache->find(kind, key); at != cache->elements.end())
        cache->remove(at);
}

void memcache_flush(memcache *cache, memcache_kind kind) {
    cache = chosen(cache);
    if (!cache)
        return;
    for (auto at = cache->elements.begin(); at != cache->elements.end();) {
        // Taken first, because remove invalidates at.
        const auto next = std::next(at);
        if (at->kind == kind)
            cache->remove(at);
        at = next;
    }
}

// --- the dictionary ---

struct hmem_dict {
    std::map<std::string, void *> objects; // children of the dictionary
};

hmem_dict *hmem_dict_init(HMEM_CTX *mem_ctx) { return hmem_make<hmem_dict>(mem_ctx); }

bool hmem_dict_set(hmem_dict *dict, KVS_DATA key, void **object) {
    const std::string name(key.text());
    const auto old = dict->objects.find(name);
    // Setting the object that is already there must not free it; it is just handed over again.
    if (old != dict->objects.end() && old->second != *object) {
        hmem_free(old->second);
        dict->objects.erase(old);
    }
    if (*object)
        dict->objects[name] = hmem_steal(dict, std::exchange(*object, nullptr));
    return true;
}

void *hmem_dict_fetch(hmem_dict *dict, KVS_DATA key, HMEM_CTX *mem_ctx) {
    const auto found = dict->objects.find(std::string(key.text()));
    if (found == dict->objects.end())
        return nullptr;
    void *object = found->second;
    if (mem_ctx) {
        dict->objects.erase(found);
        hmem_steal(mem_ctx, object);
    }
    return object;
}

int hmem_dict_traverse(hmem_dict *dict, const std::function<int(KVS_DATA key, void *object)> &fn) {
    // fn must not take out the key it is shown, as that would invalidate the iterator of this
    // loop.
    for (const auto &[key, object] : dict->objects)
        if (int result = fn(std::string_view(key), object))
            return result;
    return 0;
}
