#include "base/testing.h"
#include "kvs/pack.h"
#include "kvs/util_kvs.h"

#include <fcntl.h>

using namespace std::literals;

TEST(pack, layout) {
    uint8_t buf[7]{};
    EXPECT_EQ(kvs_pack(nullptr, 0, "dP", 7, "ab"), 7);
    EXPECT_EQ(kvs_pack(buf, 7, "dP", 7, "ab"), 7);
    EXPECT_EQ(DATA_BLOB(buf, buf + 7), (DATA_BLOB{7, 0, 0, 0, 'a', 'b', 0}));

    DATA_BLOB all;
    EXPECT_TRUE(kvs_pack_append(all, "bwpP?fB", 0x1ff, 0x10002, &buf, "x", "yz", DATA_BLOB{9, 8}));
    EXPECT_EQ(all, (DATA_BLOB{0xff, 2, 0, 1, 0, 0, 0, 'x', 0, 'y', 'z', 0, 2, 0, 0, 0, 9, 8}));
    uint8_t b;
    uint16_t w;
    bool p;
    std::string x, yz;
    DATA_BLOB blob;
    EXPECT_EQ(kvs_unpack(all, "bwpP?fB", b, w, p, x, yz, blob), int(all.size()));
    EXPECT_EQ(b, 0xff);
    EXPECT_EQ(w, 2);
    EXPECT_TRUE(p);
    EXPECT_EQ(x + yz, "xyz");
    EXPECT_EQ(blob, (DATA_BLOB{9, 8}));
}

TEST(pack, short_buffers) {
    // What fits is written, and the rest is counted.
    uint8_t buf[6];
    memset(buf, 0xee, sizeof(buf));
    EXPECT_EQ(kvs_pack(buf, 6, "bdw", 1, 2, 3), 7);
    EXPECT_EQ(DATA_BLOB(buf, buf + 6), (DATA_BLOB{1, 2, 0, 0, 0, 0xee}));

    uint32_t d;
    std::string text;
    DATA_BLOB blob;
    EXPECT_EQ(kvs_unpack(DATA_BLOB{1, 2, 3}, "d", d), -1);
    EXPECT_EQ(kvs_unpack(DATA_BLOB{'a', 'b'}, "P", text), -1);
    EXPECT_EQ(kvs_unpack(DATA_BLOB{2, 0, 0, 0, 1}, "B", blob), -1);
    EXPECT_EQ(kvs_unpack(DATA_BLOB{0xff, 0xff, 0xff, 0xff, 1}, "B", blob), -1);
    DATA_BLOB longest(256, 'a');
    longest.back() = 0;
    EXPECT_EQ(kvs_unpack(longest, "f", text), 256);
    longest.insert(longest.begin(), 'a');
    EXPECT_EQ(kvs_unpack(longest, "f", text), -1);
    EXPECT_EQ(kvs_unpack(longest, "P", text), 257);
}

struct util_kvs : testing::Test {
    const std::string directory = test_directory(), path = directory + "/kvs";
};

TEST_F(util_kvs, a_handle_is_shared) {
    HMEM_CTX *a = hmem_new(nullptr), *b = hmem_new(nullptr);
    kvs_wrap *first = kvs_wrap_open(a, path.c_str(), 0, 0, O_RDWR | O_CREAT, 0600);
    ASSERT_TRUE(first);
    EXPECT_EQ(kvs_wrap_open(b, (directory + "/./kvs").c_str(), 0, 0, O_RDWR, 0600), first);
    EXPECT_TRUE(kvs_wrap_open(a, nullptr, 0, KVS_INTERNAL, O_RDWR | O_CREAT, 0600));
    hmem_free(a);
    EXPECT_EQ(kvs_find_open(path.c_str()), first->kvs);
    hmem_free(b);
    EXPECT_EQ(kvs_find_open(path.c_str()), nullptr);
}

TEST_F(util_kvs, counters) {
    kvs_context *kvs = kvs_open_log(path.c_str(), 0, 0, O_RDWR | O_CREAT, 0600);
    uint32_t old = 1000;
    EXPECT_TRUE(kvs_change_uint32_atomic(kvs, "n", old, 1));
    EXPECT_EQ(old, 1000u);
    EXPECT_TRUE(kvs_change_uint32_atomic(kvs, "n", old, 1));
    EXPECT_EQ(old, 1001u);
    EXPECT_EQ(kvs_fetch_int32(kvs, "n"), 1002);
    EXPECT_EQ(kvs_trans_store_bystring(kvs, "n", "abc"sv, 0), 0);
    EXPECT_FALSE(kvs_change_uint32_atomic(kvs, "n", old, 1));
    EXPECT_EQ(kvs_fetch_int32(kvs, "n"), -1);
    kvs_close(kvs);
}

TEST_F(util_kvs, a_lock_with_a_limit) {
    kvs_context *kvs = kvs_open_log(path.c_str(), 0, 0, O_RDWR | O_CREAT, 0600);
    int ready[2], done[2];
    ASSERT_EQ(pipe(ready) + pipe(done), 0);
    const pid_t child = fork();
    if (child == 0) {
        kvs_lock_bystring(kvs, "k");
        char byte = 0;
        (void)!write(ready[1], &byte, 1);
        close(done[1]);
        (void)!read(done[0], &byte, 1);
        _exit(0);
    }
    char byte;
    ASSERT_EQ(read(ready[0], &byte, 1), 1);
    EXPECT_EQ(kvs_lock_bystring_with_timeout(kvs, "k", 1), -1);
    EXPECT_EQ(kvs_error(kvs), KVS_ERR_LOCK);
    close(done[1]);
    waitpid(child, nullptr, 0);
    EXPECT_EQ(kvs_lock_bystring_with_timeout(kvs, "k", 1), 0);
    kvs_close(kvs);
}
