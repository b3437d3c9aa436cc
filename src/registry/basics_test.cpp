/*
 * Checks the path tree that finds data by registry path and the conversion between registry texts
 * and their stored bytes.
 */
#include "registry/pathtree.h"
#include "registry/reg_types.h"

#include <gtest/gtest.h>

TEST(PathTree, TheDeepestDataWins) {
    int root, old_data, data;
    SORTED_TREE tree = pathtree_init(&root);
    EXPECT_EQ(pathtree_add(tree, "/A/B", &old_data), WERR_OK);
    // The same path in another case replaces the data, so the later lookups give data and not
    // old_data.
    EXPECT_EQ(pathtree_add(tree, "/a/b", &data), WERR_OK);
    EXPECT_EQ(pathtree_add(tree, "A", &data), WERR_INVALID_PARAM);
    EXPECT_EQ(pathtree_find(tree, "A/B/C/D"), &data);
    EXPECT_EQ(pathtree_find(tree, "/A/b"), &data);
    EXPECT_EQ(pathtree_find(tree, "/A"), &root);
    // A name must match as a whole: BC is not B, so the search ends at the root.
    EXPECT_EQ(pathtree_find(tree, "/A/BC"), &root);
    EXPECT_EQ(pathtree_find(tree, ""), &root);
}

TEST(RegTypes, Texts) {
    DATA_BLOB blob;
    ASSERT_TRUE(push_reg_sz(blob, ""));
    // Two zero bytes are the terminator alone, as characters take two bytes.
    EXPECT_EQ(blob, DATA_BLOB(2));
    ASSERT_TRUE(push_reg_multi_sz(blob, {"a", "b"}));
    EXPECT_EQ(blob, (DATA_BLOB{'a', 0, 0, 0, 'b', 0, 0, 0, 0, 0}));

    std::vector<std::string> texts;
    ASSERT_TRUE(pull_reg_multi_sz(blob, texts));
    EXPECT_EQ(texts, (std::vector<std::string>{"a", "b"}));
    ASSERT_TRUE(pull_reg_multi_sz(DATA_BLOB(2), texts));
    EXPECT_TRUE(texts.empty());

    std::string text;
    ASSERT_TRUE(pull_reg_sz(DATA_BLOB{0xE4, 0, 'b', 0}, text)); // no terminator
    EXPECT_EQ(text, "äb");
    EXPECT_FALSE(pull_reg_sz(DATA_BLOB{'a', 0, 'b'}, text));
    EXPECT_STREQ(reg_type_lookup(REG_MULTI_SZ), "REG_MULTI_SZ");
    EXPECT_STREQ(reg_type_lookup(12), "REG TYPE IS UNKNOWN");
}
