#include "tool/options.h"

#include <gtest/gtest.h>

namespace {

struct command_line {
    std::vector<std::string> words;
    std::vector<char *> argv;
    explicit command_line(std::vector<std::string> w) : words(std::move(w)) {
        words.insert(words.begin(), "credtable");
        for (auto &word : words)
            argv.push_back(word.data());
        argv.push_back(nullptr);
    }
    auto parse(uid_t uid) { return parse_options(int(words.size()), argv.data(), uid); }
};

TEST(options, flags_and_names) {
    const struct {
        std::vector<std::string> words;
        uid_t uid;
        int64_t flags; // -1: the command line ends the program
        const char *user;
    } cases[] = {
        {{}, 0, 0x240, ""},
        {{}, 1000, 0x40, ""},
        {{"tux"}, 0, 0x240, "tux"},
        {{"tux"}, 1000, -1, ""},
        {{"tux", "-a"}, 0, 0x241, "tux"},
        {{"-x", "tux"}, 0, 0x202, "tux"},
        {{"-e", "-n", "tux"}, 0, 0x228, "tux"},
        {{"-a", "-n", "tux"}, 0, 0x221, "tux"},
        {{"-m", "-i", "-d"}, 0, 0x314, ""},
        {{"-U", "tux"}, 1000, 0x40, "tux"},
        {{"-U", "tux", "bin"}, 0, -1, ""},
        {{"a", "b"}, 0, -1, ""},
        {{"-a", "-L"}, 0, 0x241, ""},
        {{"-L"}, 1000, -1, ""},
        {{"-q"}, 0, -1, ""},
        {{"-r"}, 0, -1, ""},
    };
    for (const auto &c : cases) {
        auto parsed = command_line(c.words).parse(c.uid);
        const auto *o = std::get_if<options>(&parsed);
        EXPECT_EQ(o ? int64_t(o->flags) : -1, c.flags) << testing::PrintToString(c.words);
        EXPECT_EQ(o ? o->user : "", c.user) << testing::PrintToString(c.words);
    }
}

TEST(options, directory_secret) {
    command_line line({"-w", "geheim"});
    EXPECT_EQ(std::get<options>(line.parse(0)).directory_secret.text(), "geheim");
    EXPECT_EQ(line.words[2], "XXXXXX");
    command_line emptied({"-w", "geheim", "-W"});
    EXPECT_TRUE(std::get<options>(emptied.parse(0)).directory_secret.empty());
    command_line longer({"-w", std::string(300, 'a')});
    EXPECT_EQ(std::get<early_end>(longer.parse(0)).text, too_long_text);
    EXPECT_EQ(longer.words[2], std::string(300, 'X'));
}

} // namespace
