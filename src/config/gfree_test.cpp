#include "base/debug.h"
#include "config/gfree.h"
#include "config/loadparm.h"
#include "config/util_names.h"
#include "text/charcnv.h"
#include "text/util_str.h"

#include <gtest/gtest.h>

namespace {

TEST(GfreeTest, EverythingWorksAgainAfterwards) {
    for (int i = 0; i < 2; i++) {
        EXPECT_TRUE(lp_do_parameter(-1, "netbios name", "otherone"));
        EXPECT_TRUE(lp_do_parameter(-1, "ldap admin dn", "cn=x"));
        EXPECT_TRUE(debug_parse_levels("passdb:7"));
        EXPECT_EQ("OTHERONE", global_myname());
        gfree_all();
        EXPECT_NE("OTHERONE", global_myname());
        EXPECT_EQ("", lp_ldap_admin_dn());
        EXPECT_FALSE(debug_enabled(DEBUG_PASSDB, 7));
        EXPECT_TRUE(strequal("abc", "ABC"));
        std::u16string wide;
        EXPECT_TRUE(push_ucs2_hmem(wide, "abc"));
        EXPECT_EQ(u"abc", wide);
    }
}

} // namespace
