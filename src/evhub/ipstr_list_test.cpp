#include "evhub/ipstr_list.h"
#include "evhub/socket_names.h"

#include <gtest/gtest.h>

TEST(IpstrList, TextAndBack) {
    const std::string text = "10.0.0.1:445,[fe80::1]:139";
    std::vector<ip_service> list = ipstr_list_parse(text);
    ASSERT_EQ(list.size(), 2u);
    EXPECT_EQ(print_sockaddr(list[1].ss), "fe80::1");
    EXPECT_EQ(list[1].port, 139);
    EXPECT_EQ(ipstr_list_make(list), text);

    list = ipstr_list_parse("[::1],[::2,10.0.0.2,nonsense:5");
    ASSERT_EQ(list.size(), 4u);
    EXPECT_EQ(print_sockaddr(list[0].ss), "::1");
    EXPECT_EQ(list[0].port, 0);
    EXPECT_EQ(list[1].ss.ss_family, AF_UNSPEC);
    EXPECT_EQ(print_sockaddr(list[2].ss), "10.0.0.2");
    EXPECT_EQ(list[3].ss.ss_family, AF_UNSPEC);
    EXPECT_EQ(list[3].port, 5);
    EXPECT_TRUE(ipstr_list_parse("").empty());
}
