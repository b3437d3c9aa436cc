/*
 * Tests the allocator through its public functions. The fixture compares the number of blocks
 * under the root before and after a test, so each test must free what it makes. Most tests on
 * lifetime build small trees of noisy blocks, free some of them and compare the letters gathered
 * in order: a small letter for a destructor that ran, a capital for the object's end. The last
 * test provokes misuse in child processes.
 */
#include "base/hmem_more.h"

#include <cstring>
#include <gtest/gtest.h>
#include <string>

namespace {

// Nothing may be left on the hidden root after a test.
class HmemTest : public testing::Test {
  protected:
    // The string is static and shared by all tests, so it has to start empty each time.
    HmemTest() : before_(hmem_total_blocks(nullptr)) { order.clear(); }
    ~HmemTest() override { EXPECT_EQ(before_, hmem_total_blocks(nullptr)); }

    static inline std::string order; // what was released, in order

    // A block that notes the run of its destructor as a letter and of ~noisy() as the capital.
    struct noisy {
        char letter;
        // How many more times the destructor says no. With 1, the first run gives -1 and leaves 0,
        // the second gives 0 and lets the block go.
        int refusals = 0;
        explicit noisy(char l) : letter(l) {}
        noisy(const noisy &) = delete;
        ~noisy() { order += char(toupper(letter)); }
    };
    static noisy *make(HMEM_CTX *ctx, char letter, int refusals = 0) {
        noisy *block = hmem_make<noisy>(ctx, letter);
        block->refusals = refusals;
        hmem_set_destructor(
            block, +[](noisy *n) {
                order += n->letter;
                return n->refusals-- > 0 ? -1 : 0;
            });
        return block;
    }

  private:
    size_t before_;
};

// The tree is a with the children b and d, and c under b. The destructor of a runs first, then d
// as the newest child goes completely (dD), then b with c inside it (bcCB), and A comes last.
TEST_F(HmemTest, ChildrenOutliveTheDestructorAndDieNewestFirst) {
    noisy *a = make(nullptr, 'a');
    make(make(a, 'b'), 'c');
    make(a, 'd');
    EXPECT_EQ(4u, hmem_total_blocks(a));
    EXPECT_EQ(4 * sizeof(noisy), hmem_total_size(a));
    EXPECT_EQ(0, hmem_free(a));
    EXPECT_EQ("adDbcCBA", order);
}

// The first attempt leaves only the a of the refusal; b is not touched. The second attempt adds
// abBA.
TEST_F(HmemTest, RefusalKeepsTheBlock) {
    noisy *a = make(nullptr, 'a', 1);
    make(a, 'b');
    EXPECT_EQ(-1, hmem_free(a));
    EXPECT_EQ(2u, hmem_total_blocks(a));
    EXPECT_EQ(0, hmem_free(a));
    EXPECT_EQ("aabBA", order);
}

// b refuses once while a dies, so it moves under the root together with c, whose destructor has
// not run yet. The second call then frees both.
TEST_F(HmemTest, ARefusingChildSurvivesItsParent) {
    noisy *a = make(nullptr, 'a');
    noisy *b = make(a, 'b', 1);
    make(b, 'c');
    EXPECT_EQ(0, hmem_free(a));
    EXPECT_EQ("abA", order);
    EXPECT_EQ(0, hmem_free(b));
    EXPECT_EQ("abAbcCB", order);
}

TEST_F(HmemTest, FreeFromInsideTheDestructor) {
    struct node {
        node *child = nullptr;
        int again = 0;
    };
    node *parent = hmem_make<node>(nullptr);
    parent->child = hmem_make<node>(parent);
    hmem_set_destructor(
        parent, +[](node *n) {
            n->again = hmem_free(n); // refused, and not run again
            EXPECT_EQ(-1, n->again);
            hmem_free(n->child);
            return 0;
        });
    EXPECT_EQ(0, hmem_free(parent));

    // A child whose destructor frees its parent: both go, once.
    static node *above;
    above = hmem_make<node>(nullptr);
    node *child = hmem_make<node>(above);
    // Freeing above meets this child, which is being freed already and gives -1, so it is moved
    // under the root. above goes, the destructor returns 0, and the child is then detached from
    // the root and freed.
    hmem_set_destructor(child, +[](node *) { return hmem_free(above); });
    EXPECT_EQ(0, hmem_free(child));
}

TEST_F(HmemTest, MovedOutOfADyingParent) {
    static noisy *saved;
    noisy *a = make(nullptr, 'a');
    saved = make(a, 'b');
    // Replaces the destructor set by make(), which is why no small a is noted. The stolen block is
    // no longer among the children when they are freed, so b is missing too.
    hmem_set_destructor(
        a, +[](noisy *) {
            hmem_steal(nullptr, saved);
            return 0;
        });
    hmem_free(a);
    EXPECT_EQ("A", order);
    noisy *rest = saved;
    EXPECT_EQ(saved, hmem_move(nullptr, rest));
    EXPECT_EQ(nullptr, rest);
    hmem_free(saved);
}

// If the owner goes first, the shared block moves under the other parent; if the other goes first,
// only its reference is dropped. In both cases the destructor waits for the second call.
TEST_F(HmemTest, TwoParentsWhicheverGoesFirst) {
    for (bool owner_first : {true, false}) {
        order.clear();
        HMEM_CTX *owner = hmem_new(nullptr);
        HMEM_CTX *other = hmem_new(nullptr);
        noisy *shared = make(owner, 's');
        EXPECT_EQ(shared, hmem_reference(other, shared));
        EXPECT_EQ(1u, hmem_reference_count(shared));
        hmem_free(owner_first ? owner : other);
        EXPECT_EQ("", order);
        hmem_free(owner_first ? other : owner);
        EXPECT_EQ("sS", order);
    }
}

// With the newer b as the user, b dies first and its reference ends, then a goes. With a as the
// user, freeing b only moves it under a, so it dies between a and A.
TEST_F(HmemTest, SiblingThatRefersToItsSibling) {
    for (bool user_newer : {true, false}) {
        order.clear();
        HMEM_CTX *top = hmem_new(nullptr);
        noisy *first = make(top, 'a');
        noisy *second = make(top, 'b');
        user_newer ? hmem_reference(second, first) : hmem_reference(first, second);
        hmem_free(top);
        EXPECT_EQ(user_newer ? "bBaA" : "abBA", order);
    }
}

TEST_F(HmemTest, TopLevelBlockStaysUntilItIsFreed) {
    HMEM_CTX *user = hmem_new(nullptr);
    noisy *shared = make(nullptr, 's');
    hmem_reference(user, shared);
    hmem_free(user);
    EXPECT_EQ("", order);

    user = hmem_new(nullptr);
    hmem_reference(user, shared);
    EXPECT_EQ(0, hmem_free(shared)); // now it belongs to the user
    EXPECT_EQ("", order);
    // The root is no longer the parent after the move, and it never holds references, so this call
    // has nothing to let go.
    EXPECT_EQ(-1, hmem_unlink(nullptr, shared));
    EXPECT_EQ(0, hmem_unlink(user, shared));
    EXPECT_EQ("sS", order);
    hmem_free(user);
}

TEST_F(HmemTest, ReallocationKeepsAllLinks) {
    HMEM_CTX *top = hmem_new(nullptr);
    HMEM_CTX *user = hmem_new(nullptr);
    int *older = hmem_array<int>(top, 1);
    int *block = hmem_array<int>(top, 4);
    int *newer = hmem_array<int>(top, 1);
    int *child = hmem_array<int>(block, 1);
    // The blocks older and newer are the siblings on both sides of block, child hangs below it,
    // user refers to it and it refers to target; thus each kind of link is there to be mended.
    int *target = hmem_array<int>(top, 1);
    static int runs;
    runs = 0;
    hmem_set_destructor(block, +[](int *) { return runs++, 0; });
    hmem_reference(user, block);
    hmem_reference(block, target);
    block[3] = 42;

    // The block goes from 16 to 400,000 and 40,000,000 bytes and back to 16; realloc() may move it
    // at each step.
    for (size_t count : {100'000u, 10'000'000u, 4u})
        block = hmem_realloc_array(nullptr, block, count);
    EXPECT_EQ(42, block[3]);
    EXPECT_EQ(16u, hmem_get_size(block));
    // 0x4000000 elements of 4 bytes reach the size limit exactly, so this throws before realloc()
    // is called.
    EXPECT_THROW((void)hmem_realloc_array(nullptr, block, 0x4000000), std::bad_alloc);
    EXPECT_EQ(42, block[3]);

    EXPECT_EQ(0, hmem_free(newer));
    EXPECT_EQ(0, hmem_free(older));
    EXPECT_EQ(0, hmem_free(child));
    EXPECT_EQ(0, hmem_free(target)); // goes under its user, the block
    EXPECT_EQ(2u, hmem_total_blocks(block));
    // The reference from user saves the block, which moves there with target below it; its
    // destructor has not run yet.
    hmem_free(top);
    EXPECT_EQ(0, runs);
    hmem_free(user);
    EXPECT_EQ(1, runs);
}

TEST_F(HmemTest, ThrowingConstructorLeavesNothing) {
    struct thrower {
        thrower() { throw std::string("no"); }
    };
    // hmem_make() frees the block before it passes the exception on; the fixture would notice one
    // left behind.
    EXPECT_THROW(hmem_make<thrower>(nullptr), std::string);
    EXPECT_THROW(hmem_named_const(nullptr, 0x10000000, "big"), std::bad_alloc);
    // Here the product of count and element size overflows size_t.
    EXPECT_THROW(hmem_array<uint64_t>(nullptr, SIZE_MAX / 4), std::bad_alloc);
}

TEST_F(HmemTest, WhoeverHandlesMissingMemoryIsAskedFirst) {
    std::set_new_handler([] { throw std::string("handled"); });
    EXPECT_THROW(hmem_named_const(nullptr, 0x10000000, "big"), std::string);
    // The handler is global to the process and would otherwise stay for later tests.
    std::set_new_handler(nullptr);
}

TEST_F(HmemTest, TextsAndNames) {
    HMEM_CTX *ctx = hmem_init("pool %d", 7);
    EXPECT_STREQ("pool 7", hmem_get_name(ctx));
    char *text = hmem_asprintf(ctx, "%s-%d", "a", 1);
    // The text "a-1" has 3 characters, and the plus sign with 300 digits adds 301, which makes
    // 304.
    text = hmem_asprintf_append(text, "+%0*d", 300, 2);
    EXPECT_EQ(304u, strlen(text));
    EXPECT_STREQ("abc", hmem_strndup(ctx, "abcdef", 3));
    EXPECT_EQ(nullptr, hmem_strdup(ctx, nullptr));
    EXPECT_NE(nullptr, hmem_memdup(ctx, "", 0));
    EXPECT_EQ(0, hmem_free(nullptr));

    std::string copy = "char"; // texts are compared, not addresses
    EXPECT_EQ(text, hmem_get_type(text, copy.c_str()));
    EXPECT_EQ(text, hmem_get_type<char>(text));
    EXPECT_EQ(nullptr, hmem_get_type<int>(text));
    hmem_free(ctx);
}

using HmemDeathTest = HmemTest;

TEST_F(HmemDeathTest, MisuseEndsInTheAbortHook) {
    int *block = hmem_zero<int>(nullptr);
    int *child = hmem_zero<int>(block);
    EXPECT_DEATH(hmem_get_type_abort<char>(block), "name\\[int\\] expected\\[char\\]");
    EXPECT_DEATH(hmem_steal(child, block), "below itself");
    // The address is aligned and the header before it lies inside the zeroed array, so the check
    // fails on the mark and not on the alignment.
    alignas(16) char wild[256] = {};
    EXPECT_DEATH(hmem_free(wild + 128), "bad or freed pointer");
    EXPECT_EXIT(
        {
            hmem_set_abort_fn([](const char *) { _exit(7); });
            hmem_get_type_abort<char>(block);
        },
        testing::ExitedWithCode(7), "");
    hmem_free(block);
}

} // namespace
