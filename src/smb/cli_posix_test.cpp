#include "smb/by_heart.h"

#include <fcntl.h>

namespace {

std::string path(const std::string &level) { return level + "0000000061000000"; } // "a"

TEST(PosixFiles, EachOperationIsOneRequest) {
    // An open is a request for oplocks, flags, permissions, nothing, and the wish for no answer.
    const auto open = [](const std::string &flags, const std::string &permissions) {
        return "trans2 6 " + path("0902") + " 00000000" + flags + permissions + "00000000ffff";
    };
    const auto open_line = [](int flags) {
        return "posix_open a " + std::to_string(flags) + " 0644";
    };
    const std::string opened = "0 - 000007000000000000000000", all_ones = "ffffffffffffffff";
    const std::string kept = all_ones + all_ones + all_ones + all_ones + all_ones;
    const auto basic = [&](const std::string &uid, const std::string &gid,
                           const std::string &mode) {
        return "trans2 6 " + path("0002") + " " + kept + uid + "00000000" + gid + "00000000" +
               std::string(56, '0') + mode + "00000000" + std::string(16, '0');
    };
    expect_operations({
        {open_line(O_RDWR | O_CREAT | O_TRUNC), open("54000000", "a4010000"), opened, "ok 7"},
        {open_line(O_RDWR | O_CREAT | O_TRUNC | O_DIRECTORY), open("50020000", "a4010000"), opened,
         "ok 7"},
        {open_line(O_WRONLY | O_EXCL | O_APPEND | O_DSYNC | O_DIRECT), open("a2090000", "a4010000"),
         opened, "ok 7"},
        {open_line(O_RDONLY), open("01000000", "a4010000"), "0 - 0000070000000000000000",
         "fail NT_STATUS_DATA_ERROR"},
        {"posix_mkdir a 040755", open("10020000", "ed010000"), opened, "ok"},
        {"posix_unlink a", "trans2 6 " + path("0a02") + " 0000", "0 - -", "ok"},
        {"posix_rmdir a", "trans2 6 " + path("0a02") + " 0100", "0xc0000101 - -",
         "fail NT_STATUS_DIRECTORY_NOT_EMPTY"},
        {"posix_chmod a 0100644", basic("ffffffff", "ffffffff", "a4010000"), "0 - -", "ok"},
        {"posix_chown a 1 2", basic("01000000", "02000000", "ffffffff"), "0 - -", "ok"},
        {"posix_symlink to a", "trans2 6 " + path("0102") + " 74006f000000", "0 - -", "ok"},
        {"posix_hardlink to a", "trans2 6 " + path("0302") + " 74006f000000", "0 - -", "ok"},
        {"posix_getfacl a", "trans2 5 " + path("0402") + " -", "0 - 01000200", "ok 01000200"},
    });
}

TEST(PosixFiles, ALinksTargetIsCutToTheBuffer) {
    const std::string request = "trans2 5 " + path("0102") + " -";
    expect_operations({
        {"posix_readlink a 100", request, "0 - 74006f000000", "ok to"},
        {"posix_readlink a 1", request, "0 - 74006f000000", "ok t"},
        {"posix_readlink a 0x7fffffff", request, "0 - 74006f000000", "ok to"},
        {"posix_readlink a 100", request, "0 - 74006f01", "fail NT_STATUS_DATA_ERROR"},
        {"posix_readlink a 100", request, "0 0000 -", "fail NT_STATUS_DATA_ERROR"},
        {"posix_readlink a 0x80000000", "", "", "fail NT_STATUS_INVALID_PARAMETER"},
    });
    expect_operations({{"posix_readlink a 1", "trans2 5 0102000000006100 -", "0 - 7400", "ok t"}},
                      without_unicode());
}

TEST(PosixFiles, AStatHas96Bytes) {
    const auto status = [](uint32_t type) {
        return "0 - " + le64(100) + le64(4096) + nt_time(1) + nt_time(2) + nt_time(3) + le64(4) +
               le64(5) + le32(type) + le64(6) + le64(7) + le64(8) + le64(0170644) + le32(9);
    };
    const std::string request = "trans2 5 " + path("0002") + " -";
    expect_operations({
        {"posix_stat a", request, status(1), "ok 100 8 1 2 3 4 5 16804 8 9"}, // 040644
        {"posix_stat a", request, status(7), "ok 100 8 1 2 3 4 5 420 8 9"},   // 0644
        {"posix_stat a", request, status(1).substr(0, 4 + 2 * 95), "fail NT_STATUS_DATA_ERROR"},
        {"posix_stat a", request, status(1) + le32(0), "fail NT_STATUS_INVALID_NETWORK_RESPONSE"},
    });
}

} // namespace
