/*
 * Tests the order in which elements leave the cache, the ownership of objects in cache and
 * dictionary, and calls without a process-wide cache. Eviction is checked through lookups, which
 * change the order of use themselves, and the freeing of a cached object through the count of hmem
 * blocks.
 */
#include "base/frame.h"
#include "base/hmem_more.h"
#include "dbwrap/memcache.h"

#include <gtest/gtest.h>

using namespace std::literals;

static const KVS_DATA a = "a"sv, b = "b"sv, c = "c"sv, text = "value"sv;

TEST(memcache, the_least_recently_used_goes) {
    hmem_frame frame;
    memcache *one = memcache_init(frame, 1);
    memcache_add(one, MEMCACHE_STRING, a, text);
    EXPECT_FALSE(memcache_lookup(one, MEMCACHE_STRING, a)); // larger than the limit

    const DATA_BLOB large(1000);
    // Two values of 1000 bytes fit with their overhead, a third does not.
    memcache *cache = memcache_init(frame, 2500);
    memcache_add(cache, MEMCACHE_STRING, a, large);
    memcache_add(cache, MEMCACHE_STRING, b, large);
    // This lookup makes b the oldest, so adding c drops b.
    EXPECT_TRUE(memcache_lookup(cache, MEMCACHE_STRING, a));
    memcache_add(cache, MEMCACHE_STRING, c, large);
    EXPECT_TRUE(memcache_lookup(cache, MEMCACHE_STRING, a));
    EXPECT_FALSE(memcache_lookup(cache, MEMCACHE_STRING, b));
    memcache_add(cache, MEMCACHE_STRING, a, "x"sv);
    EXPECT_EQ(memcache_lookup(cache, MEMCACHE_STRING, a)->text(), "x");
    EXPECT_TRUE(memcache_lookup(cache, MEMCACHE_STRING, c));
    // The order is c, a by now. Since a stays last, adding b drops it although it was just
    // written.
    memcache_add(cache, MEMCACHE_STRING, a, "y"sv); // in its old place, also in the order of use
    memcache_add(cache, MEMCACHE_STRING, b, large);
    EXPECT_FALSE(memcache_lookup(cache, MEMCACHE_STRING, a));
    EXPECT_TRUE(memcache_lookup(cache, MEMCACHE_STRING, c));
    memcache_add(cache, MEMCACHE_STRING, b, "x"sv);
    // Longer than the x before it, so b is made anew in front of c, and c is the next to go.
    memcache_add(cache, MEMCACHE_STRING, b, "xy"sv); // one that grows is the latest used
    memcache_add(cache, MEMCACHE_STRING, a, large);
    EXPECT_TRUE(memcache_lookup(cache, MEMCACHE_STRING, b));
}

TEST(memcache, objects_belong_to_it) {
    hmem_frame frame;
    memcache *cache = memcache_init(frame, 0);
    char *object = hmem_strdup(frame, "object");
    // Counted with the object already there; the flush has to lower it by exactly that one.
    const size_t blocks = hmem_total_blocks(nullptr);
    memcache_add_hmem(cache, MEMCACHE_USER, a, object);
    EXPECT_EQ(object, nullptr);
    EXPECT_STREQ(memcache_lookup_hmem<char>(cache, MEMCACHE_USER, a), "object");
    EXPECT_FALSE(memcache_lookup(cache, MEMCACHE_USER, a));
    // The same key under another kind is an element of its own, which the flush leaves alone.
    memcache_add(cache, MEMCACHE_STRING, a, text);
    memcache_flush(cache, MEMCACHE_USER);
    EXPECT_EQ(hmem_total_blocks(nullptr), blocks - 1);
    EXPECT_TRUE(memcache_lookup(cache, MEMCACHE_STRING, a));
}

TEST(memcache, without_a_global_one) {
    memcache_add(nullptr, MEMCACHE_STRING, a, text);
    EXPECT_FALSE(memcache_lookup(nullptr, MEMCACHE_STRING, a));
    memcache_set_global(memcache_init(nullptr, 0));
    memcache_add(nullptr, MEMCACHE_STRING, a, text);
    EXPECT_TRUE(memcache_lookup(nullptr, MEMCACHE_STRING, a));
    memcache_set_global(nullptr);
    EXPECT_FALSE(memcache_lookup(nullptr, MEMCACHE_STRING, a));
}

TEST(hmem_dict, takes_and_gives) {
    hmem_frame frame;
    hmem_dict *dict = hmem_dict_init(frame);
    void *object = hmem_strdup(nullptr, "object");
    EXPECT_TRUE(hmem_dict_set(dict, a, &object));
    EXPECT_EQ(object, nullptr);
    EXPECT_EQ(hmem_dict_traverse(dict, [](KVS_DATA, void *) { return 7; }), 7);
    // Without a context the dictionary stays the owner, so setting the same pointer must keep the
    // object alive.
    object = hmem_dict_fetch(dict, a, nullptr);
    EXPECT_TRUE(hmem_dict_set(dict, a, &object)); // the same again
    EXPECT_STREQ(static_cast<char *>(hmem_dict_fetch(dict, a, nullptr)), "object");
    EXPECT_STREQ(static_cast<char *>(hmem_dict_fetch(dict, a, frame)), "object");
    EXPECT_EQ(hmem_dict_fetch(dict, a, frame), nullptr);
}
