#include "base/thread_hooks.h"

#include <gtest/gtest.h>

static std::string calls;

TEST(thread_hooks, once_under_the_lock) {
    static const smb_thread_functions functions = {
        [](const char *name, void *&mutex, std::source_location) {
            mutex = const_cast<char *>(name);
            calls += std::string(name) + " ";
            return 0;
        },
        [](void *mutex, smb_thread_lock_type operation, std::source_location) {
            EXPECT_STREQ(static_cast<char *>(mutex), "smb_once");
            calls += operation == SMB_THREAD_LOCK ? "lock " : "unlock ";
            return 0;
        }};
    bool once = false;
    EXPECT_TRUE(smb_thread_once(once, [] { calls += "ran "; })); // without locks
    EXPECT_EQ(smb_thread_set_functions(&functions), 0);
    EXPECT_FALSE(smb_thread_once(once, [] { calls += "again "; }));
    EXPECT_EQ(calls, "ran global_lock_0 smb_once lock unlock ");
    global_tfp = nullptr;
}
