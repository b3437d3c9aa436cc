#include "base/ads_status.h"

#include <gtest/gtest.h>

namespace {

TEST(AdsStatus, RefusesTheWrongKind) {
    EXPECT_EQ(ads_ntstatus(ads_build_nt_error(ENUM_ADS_ERROR_NT, NT_STATUS_NO_LOGON_SERVERS)),
              NT_STATUS_NO_LOGON_SERVERS);
    EXPECT_EQ(ads_build_error(ENUM_ADS_ERROR_NT, 5, 0).rc, -1);
    EXPECT_EQ(ads_ntstatus({ENUM_ADS_ERROR_LDAP, 3, 0}), NT_STATUS_UNSUCCESSFUL);
}

} // namespace
