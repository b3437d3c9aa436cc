#include "base/testing.h"
#include "evhub/socket_names.h"
#include "names/lmhosts.h"

#include <fstream>

namespace {

TEST(Lmhosts, GivesTheEntriesThatCanBeUnderstood) {
    const std::string path = test_directory() + "/lmhosts";
    std::ofstream(path) << "# a comment\n"
                           "192.168.1.5 SERVER#20\r\n"
                           "192.168.1.6 Server #PRE\n"
                           "\n"
                           "192.168.1.7\n"
                           "192.168.1.8 four #PRE columns too\n"
                           "192.168.1.9 group #DOM:SALES\n"
                           "192.168.1.10 bare#\n"
                           "192.168.1.11 bad#xy\n"
                           "192.168.1.12 \\\n"
                           "    joined#1cx\n"
                           "nowhere lost\n"
                           "::1 last";
    std::ofstream(path, std::ios::app) << "\n#" << std::string(1023, '-') << "::1 remark\n::2 end";
    const struct {
        const char *name;
        int type;
        const char *address;
    } expected[] = {{"SERVER", 0x20, "192.168.1.5"},
                    {"Server", -1, "192.168.1.6"},
                    {"joined", 0x1c, "192.168.1.12"},
                    {"lost", -1, "0.0.0.0"},
                    {"last", -1, "::1"},
                    {"end", -1, "::2"}};
    const no_log quiet;
    const auto file = startlmhosts(path);
    ASSERT_TRUE(file);
    std::string name;
    int type;
    sockaddr_storage address;
    for (const auto &entry : expected) {
        ASSERT_TRUE(getlmhostsent(*file, name, type, address)) << entry.name;
        EXPECT_EQ(name, entry.name);
        EXPECT_EQ(type, entry.type) << name;
        EXPECT_EQ(print_sockaddr(address), entry.address) << name;
    }
    EXPECT_FALSE(getlmhostsent(*file, name, type, address)) << name;
}

TEST(Lmhosts, MayBeMissing) { EXPECT_FALSE(startlmhosts("/nonexistent/lmhosts")); }

} // namespace
