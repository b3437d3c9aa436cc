#include "smb/by_heart.h"

namespace {

const std::string start = "smb d5 - 04616e6e0004504300\n";

std::string block(const std::string &group, const std::string &text) {
    const char size[] = {char(text.size()), 0};
    return "smb d7 " + group + " 01" + hex(bytes_of(std::string_view(size, 2))) +
           hex(bytes_of(text)) + "\n";
}

} // namespace

TEST(Messages, GoOutInBlocks) {
    const std::string many(127, 'x');
    expect_operations({
        {"message PC ann hello", start + block("0700", "hello") + "smb d6 0700 -",
         "0 0700 -\n0 - -\n0 - -", "ok"},
        {"message PC ann -", start + block("0000", "") + "smb d6 0000 -", "0 - -\n0 - -\n0 - -",
         "ok"}, // no group is group 0
        {"message PC ann " + many, start + block("0700", many) + "smb d6 0700 -",
         "0 0700 -\n0 - -\n0 - -", "ok"},
        {"message PC ann " + many + "y",
         start + block("0700", many) + block("0700", "y") + "smb d6 0700 -",
         "0 0700 -\n0 - -\n0 - -\n0 - -", "ok"},
        {"message PC ann \u0436", start + block("0700", "_") + "smb d6 0700 -",
         "0 0700 -\n0 - -\n0 - -", "ok"},
    });
}

TEST(Messages, TheFirstBlockThatFailsIsTheLast) {
    expect_operations({
        {"message PC ann hello", start, "0xc0000022 - -", "fail NT_STATUS_ACCESS_DENIED"},
        {"message PC ann hello", start + block("0700", "hello"), "0 0700 -\n0xc0000022 - -",
         "fail NT_STATUS_ACCESS_DENIED"},
    });
}
