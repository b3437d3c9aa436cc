#pragma once
// For the tests of the rooms that keep files.
#include "base/testing.h"
#include "config/loadparm.h"

// An empty directory in which the suite keeps all its files from now on.
inline std::string suite_directory() {
    const std::string path = test_directory();
    for (const char *name : {"private dir", "lock directory", "state directory", "cache directory"})
        EXPECT_TRUE(lp_do_parameter(-1, name, path));
    return path;
}
