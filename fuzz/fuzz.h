// The frame of the programs in this folder. Each reads bytes from outside with the code that the
// house reads them with, and is run on millions of inputs, made by changing sound ones.
//
//     build-fuzz/fuzz_NAME FILE             tries one input, such as a finding
//     build-fuzz/fuzz_NAME --seeds FOLDER   writes the sound inputs
#pragma once

#include "base/data_blob.h"
#include "base/frame.h"
#include "base/random.h"
#include "base/sys_accounts.h"
#include "config/loadparm.h"

#include <algorithm>
#include <cassert>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>
#include <vector>

// Each program defines these two. The second returns, whatever the input is; an assertion that
// fails makes it a finding as well.
std::vector<std::string> seeds();
void try_input(std::string_view input);

inline std::string_view text_of(const auto &bytes) {
    return {reinterpret_cast<const char *>(bytes.data()), bytes.size()};
}

// Ends the process unless both are the same, and shows them.
inline void expect_same(std::string_view a, std::string_view b) {
    if (a == b)
        return;
    for (std::string_view text : {a, b}) {
        for (unsigned char c : text)
            fprintf(stderr, c >= ' ' && c < 0x7f ? "%c" : "\\%02x", c);
        fputs("\n", stderr);
    }
    assert(!"the same");
}

// Both sides of a logon have the same keys whenever the packets are the same.
inline void leave_nothing_to_chance() {
    set_random_source([](std::span<uint8_t> out) { std::ranges::fill(out, 0x55); });
}

// For files and stores; it vanishes with the process.
inline const std::string &scratch_folder() {
    static const struct folder {
        std::string path = std::filesystem::temp_directory_path() / "fuzz-XXXXXX";
        folder() { assert(mkdtemp(path.data())); }
        ~folder() { std::filesystem::remove_all(path); }
    } folder;
    return folder.path;
}

// The path of a file that holds the input and nothing else.
inline const std::string &file_with(std::string_view input) {
    static const std::string path = scratch_folder() + "/input";
    std::ofstream(path, std::ios::binary | std::ios::trunc) << input;
    return path;
}

extern "C" int LLVMFuzzerInitialize(int *argc, char ***argv) {
    for (const char *name : {"private dir", "lock directory", "state directory", "cache directory"})
        lp_do_parameter(-1, name, scratch_folder());
    sys_accounts.getpwnam = [](const char *name) {
        static char tux[] = "tux", none[] = "";
        static passwd user{tux, none, 1000, 1000, none, none, none};
        return strcmp(name, tux) == 0 ? &user : nullptr;
    };
    if (*argc == 3 && strcmp((*argv)[1], "--seeds") == 0) {
        hmem_frame frame;
        int number = 0;
        for (const std::string &seed : seeds())
            std::ofstream((*argv)[2] + ("/seed-" + std::to_string(number++)), std::ios::binary)
                << seed;
        exit(0);
    }
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
    hmem_frame frame;
    try_input({reinterpret_cast<const char *>(data), size});
    return 0;
}
