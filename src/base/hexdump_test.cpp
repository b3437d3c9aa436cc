#include "base/hexdump.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace {

TEST(Hexdump, FullAndShortLines) {
    EXPECT_EQ(hexdump_text(bytes_of("ABCDEFGHIJKLMNOPQRST")),
              "[0000] 41 42 43 44 45 46 47 48   49 4A 4B 4C 4D 4E 4F 50   ABCDEFGH IJKLMNOP\n"
              "[0010] 51 52 53 54 " +
                  std::string(38, ' ') + "QRST \n");
    DATA_BLOB zeros(64);
    std::string all = hexdump_text(zeros), skipped = hexdump_text(zeros, true);
    EXPECT_EQ(std::count(all.begin(), all.end(), '\n'), 4);
    std::string line = all.substr(6, all.find('\n') - 5);
    EXPECT_EQ(skipped, "[0000]" + line + "skipping zero buffer bytes\n[0030]" + line);
}

} // namespace
