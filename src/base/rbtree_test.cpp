/*
 * Builds a tree of 200 records, first in ascending and then in shuffled order, and takes it apart
 * again. After each change check() verifies the colours, the parent pointers and the walk in both
 * directions. insert() does what the tree leaves to its caller: find the empty place, link the
 * node, then call rb_insert_color.
 */
#include "base/rbtree.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace {

struct record : rb_node {
    int key = 0;
};

int key_of(const rb_node *node) { return static_cast<const record *>(node)->key; }

void insert(rb_root &root, record &r) {
    rb_node *parent = nullptr, **link = &root.top;
    while (*link) {
        parent = *link;
        // Equal keys go to the right, behind those already there.
        link = r.key < key_of(parent) ? &parent->rb_left : &parent->rb_right;
    }
    rb_link_node(&r, parent, link);
    rb_insert_color(&r, &root);
}

// The number of black nodes on every path down; -1 when a rule is broken.
int black_height(const rb_node *node) {
    if (!node)
        return 0;
    for (const rb_node *child : {node->rb_left, node->rb_right}) {
        if (child && (child->rb_parent != node || (!node->rb_black && !child->rb_black)))
            return -1;
    }
    int left = black_height(node->rb_left), right = black_height(node->rb_right);
    // Comparing left with right also catches a -1 that comes from the right side alone.
    return left == -1 || left != right ? -1 : left + node->rb_black;
}

void check(const rb_root &root, size_t count) {
    ASSERT_NE(-1, black_height(root.top));
    std::vector<int> forwards, backwards;
    for (rb_node *n = rb_first(&root); n; n = rb_next(n))
        forwards.push_back(key_of(n));
    for (rb_node *n = rb_last(&root); n; n = rb_prev(n))
        backwards.push_back(key_of(n));
    ASSERT_EQ(count, forwards.size());
    ASSERT_TRUE(std::is_sorted(forwards.begin(), forwards.end()));
    std::reverse(backwards.begin(), backwards.end());
    ASSERT_EQ(forwards, backwards);
}

TEST(Rbtree, StaysBalancedInAnyOrder) {
    // The fixed seed makes a failure repeatable.
    std::mt19937 random(1);
    for (bool shuffled : {false, true}) {
        rb_root root;
        // The tree points into this vector, so it must not grow while records are linked.
        std::vector<record> records(200);
        std::vector<size_t> order(records.size());
        for (size_t i = 0; i < records.size(); i++)
            records[i].key = int(order[i] = i);
        for (size_t done = 0; done < order.size(); done++) {
            if (done == 0 && shuffled)
                std::shuffle(order.begin(), order.end(), random);
            insert(root, records[order[done]]);
            // A failed ASSERT leaves only check() itself; this macro makes the test stop as well.
            ASSERT_NO_FATAL_FAILURE(check(root, done + 1));
        }
        record other;
        other.key = 100;
        rb_replace_node(&records[100], &other, &root);
        ASSERT_NO_FATAL_FAILURE(check(root, order.size()));
        // The first record goes back in, because the removal below works on the records of the
        // vector.
        rb_replace_node(&other, &records[100], &root);
        if (shuffled)
            std::shuffle(order.begin(), order.end(), random);
        for (size_t left = order.size(); left-- > 0;) {
            rb_erase(&records[order[left]], &root);
            ASSERT_NO_FATAL_FAILURE(check(root, left));
        }
        EXPECT_EQ(nullptr, root.top);
    }
}

} // namespace
