#include "ndr/netlogon.h"
#include "security/nt_token.h"
#include "security/util_sid.h"

#include <gtest/gtest.h>

static SE_PRIV both(const SE_PRIV &a, const SE_PRIV &b) {
    SE_PRIV sum = a;
    se_priv_add(sum, b);
    return sum;
}

TEST(Privileges, Table) {
    SE_PRIV mask;
    EXPECT_TRUE(se_priv_from_name("sediskoperatorprivilege", mask));
    EXPECT_EQ(mask, se_disk_operators);
    EXPECT_FALSE(se_priv_from_name("SeNothing", mask));
    EXPECT_STREQ(luid_to_privilege_name({0, 0x1003}), "SeDiskOperatorPrivilege");
    EXPECT_EQ(luid_to_privilege_name({1, 0x1003}), nullptr);
    EXPECT_EQ(luid_to_privilege_name({0, 7}), nullptr);
    EXPECT_TRUE(se_priv_put_all_privileges(mask));
    EXPECT_EQ(mask.mask[0], 0xFF0u);

    PRIVILEGE_SET set;
    EXPECT_TRUE(se_priv_to_privilege_set(set, se_priv_all));
    std::vector<uint32_t> luids;
    for (auto &entry : set.set)
        luids.push_back(entry.luid.low);
    EXPECT_EQ(luids, (std::vector<uint32_t>{6, 9, 17, 18, 24, 0x1001, 0x1002, 0x1003}));

    lsa_PrivilegeSet rpc{3, 0, {{{0x1003, 0}, 0}, {{0x1001, 1}, 0}, {{6, 0}, 0}}};
    EXPECT_FALSE(privilege_set_to_se_priv(mask, rpc)); // a high word ends the list
    EXPECT_EQ(mask, se_disk_operators);
}

TEST(Privileges, ChecksOfATokenWithOne) {
    NT_USER_TOKEN token{{}, se_disk_operators};
    SE_PRIV pair = both(se_disk_operators, se_print_operator);
    EXPECT_TRUE(user_has_privileges(token, se_disk_operators));
    EXPECT_FALSE(user_has_privileges(token, pair));
    EXPECT_TRUE(user_has_any_privilege(token, pair));
    EXPECT_FALSE(user_has_any_privilege(token, se_print_operator));
    EXPECT_TRUE(user_has_privileges(token, se_priv_none));
}

TEST(Token, Merge) {
    NT_USER_TOKEN a{{global_sid_World, global_sid_Network}, se_disk_operators};
    NT_USER_TOKEN b{{global_sid_System, global_sid_World}, se_print_operator};
    NT_USER_TOKEN merged = merge_nt_token(a, b);
    EXPECT_EQ(merged.user_sids,
              (std::vector<dom_sid>{global_sid_World, global_sid_Network, global_sid_System}));
    EXPECT_EQ(merged.privileges, both(se_disk_operators, se_print_operator));
}

TEST(Token, SidsOfALogon) {
    netr_SamInfo3 info3;
    std::vector<dom_sid> sids;
    EXPECT_EQ(sid_array_from_info3(info3, sids, true, true), NT_STATUS_INVALID_PARAMETER);
    info3.base.logondomainid = dom_sid_parse_hmem("S-1-5-21-1-2-3");
    info3.base.userid = 1000;
    info3.base.primarygroupid = 513;
    info3.base.groupids = {{513, 7}, {512, 7}};
    info3.sids = {{dom_sid_parse_hmem("S-1-18-1"), 7},
                  {dom_sid_parse_hmem("S-1-5-21-9"), SE_GROUP_RESOURCE | 7}};
    auto shown = [&](bool user, bool skip) {
        EXPECT_EQ(sid_array_from_info3(info3, sids, user, skip), NT_STATUS_OK);
        std::string text;
        for (auto &sid : sids)
            text += dom_sid_string(sid).substr(4) + " ";
        return text;
    };
    EXPECT_EQ(shown(true, false), "5-21-1-2-3-1000 5-21-1-2-3-513 5-21-1-2-3-512 18-1 5-21-9 ");
    EXPECT_EQ(shown(false, true), "5-21-1-2-3-513 5-21-1-2-3-512 18-1 ");
}
