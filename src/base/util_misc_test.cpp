#include "base/file_id.h"
#include "base/util_misc.h"

#include <gtest/gtest.h>

namespace {

TEST(UtilMiscTest, NamesAndNumbers) {
    EXPECT_EQ("root", uidtoname(0));
    EXPECT_EQ("root", gidtoname(0));
    EXPECT_EQ("4000000000", uidtoname(4000000000));
    EXPECT_EQ(0u, nametouid("root"));
    EXPECT_EQ(0u, nametogid("root"));
    EXPECT_EQ(1000u, nametouid("1000"));
    EXPECT_EQ(16u, nametogid("0x10"));
    for (const char *neither : {"10x", "", "no such name", "4294967296", "-0"}) {
        EXPECT_EQ(uid_t(-1), nametouid(neither)) << neither;
        EXPECT_EQ(gid_t(-1), nametogid(neither)) << neither;
    }
}

TEST(UtilMiscTest, LargeArraysDouble) {
    std::vector<int> array;
    for (int i = 0; i < 129; i++)
        add_to_large_array(array, i);
    EXPECT_EQ(256u, array.capacity());
}

TEST(FileIdTest, FormsOfAnIdentifier) {
    const file_id id = {1, 0x1122334455667788, 3};
    uint8_t wire[24];
    push_file_id_24(wire, id);
    EXPECT_EQ(id, pull_file_id_24(wire));
    EXPECT_EQ(0x88, wire[8]);
    EXPECT_EQ("1:2:0", file_id_string_tos({1, 2, 0}));
}

} // namespace
