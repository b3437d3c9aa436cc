/*
 * Checks single values of the account flag and audit name translations, including inputs that have
 * no counterpart.
 */
#include "security/audit.h"
#include "security/flag_mapping.h"

#include <gtest/gtest.h>

TEST(FlagMapping, Numbers) {
    EXPECT_EQ(ds_acb2uf(0x11), 0x202u);
    EXPECT_EQ(ds_uf2acb(0x202), 0x11u);
    // No table row has this bit, so it is dropped.
    EXPECT_EQ(ds_acb2uf(0x40000), 0u);
    EXPECT_EQ(ds_uf2atype(0x1200), 0x30000000u); // normal wins
    EXPECT_EQ(ds_gtype2atype(3), 0u);
    EXPECT_EQ(ds_atype_map(0x10000001), SID_NAME_DOM_GRP);
    EXPECT_EQ(ds_atype_map(0x40000000), SID_NAME_UNKNOWN);
}

TEST(Audit, Names) {
    uint32_t category;
    // The lower-case spelling shows that case is ignored.
    EXPECT_TRUE(get_audit_category_from_param("logon", category));
    EXPECT_STREQ(audit_description_str(category), "Logon events");
    // The whole word must match; "DIRECTORY" is the known one.
    EXPECT_FALSE(get_audit_category_from_param("directory services", category));
    EXPECT_EQ(audit_category_str(9), nullptr);
    EXPECT_EQ(audit_policy_str(3), "Success, Failure");
    EXPECT_EQ(audit_policy_str(4), std::nullopt);
}
