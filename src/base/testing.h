#pragma once
// For the tests of all rooms.
#include "base/debug.h"
#include "base/system.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>
#include <string>
#include <vector>

// Those that test_directory has made.
inline struct made_directories {
    std::vector<std::string> paths;
    pid_t owner = getpid(); // a child that exits leaves them alone

    void remove() {
        std::error_code ignored;
        if (getpid() == owner)
            for (const std::string &path : paths)
                std::filesystem::remove_all(path, ignored);
    }
    ~made_directories() { remove(); }
} made_directories;

// An empty directory, removed with all it holds when the process ends.
inline std::string
test_directory(const std::string &parent = std::filesystem::temp_directory_path()) {
    std::string path = parent + "/credtable-test-XXXXXX";
    if (!mkdtemp(path.data()))
        abort();
    return made_directories.paths.emplace_back(path);
}

struct no_log { // while it lives, for tests that provoke messages
    no_log() { debug_level[DEBUG_ALL] = -1; }
    ~no_log() { debug_level[DEBUG_ALL] = level_before; }
    const int level_before = debug_level[DEBUG_ALL];
};

// Runs the body, with its expectations, in a process of its own: for what cannot be undone in this
// one, as a store that stays open or rights that are given up.
template <class Body> void in_child(const Body &body) {
    const pid_t child = sys_fork();
    if (child == 0) {
        made_directories.paths.clear();
        made_directories.owner = getpid();
        body();
        made_directories.remove();
        fflush(stdout);
        _exit(testing::Test::HasFailure());
    }
    int status;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}
