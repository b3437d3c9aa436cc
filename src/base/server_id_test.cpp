#include "base/server_id.h"

#include <gtest/gtest.h>

TEST(ServerId, Text) {
    EXPECT_EQ(interpret_pid("123abc").id, 123);
    for (const char *text : {"-5", "abc", ""})
        EXPECT_FALSE(procid_valid(interpret_pid(text))) << text;
    EXPECT_TRUE(procid_is_me(interpret_pid(procid_str(procid_self()))));
}
