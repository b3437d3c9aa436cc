#include "smb/fake_client.h"
#include "smb/fsinfo.h"
#include "text/testing.h"

#include <gtest/gtest.h>

namespace {

// Answers every query with these octets, and is asked by the function.
template <class F> auto asked(const std::string &data, const F &ask) {
    fake_smb server;
    server.on_trans(SMBtrans2, 3,
                    [&](const fake_trans &) { return fake_trans_reply{.data = unhex(data)}; });
    fake_client client(server);
    EXPECT_EQ(client.log_on("", "", "pub"), NT_STATUS_OK);
    return ask(client.cli);
}

std::string volume(const std::string &data,
                   bool (*query)(cli_state *cli, std::optional<fs_volume> &volume)) {
    return asked(data, [&](cli_state *cli) -> std::string {
        std::optional<fs_volume> found;
        if (!query(cli, found))
            return "false";
        if (!found)
            return "nothing";
        return found->label + " " + std::to_string(found->serial_number) + " " +
               std::to_string(found->created);
    });
}

} // namespace

TEST(FileSystem, UnixExtensionsAreRememberedByTheConnection) {
    for (const bool whole : {true, false})
        asked(whole ? "0100 0200 0f010000 00000000" : "0100 0200 0f010000 000000",
              [&](cli_state *cli) {
                  cli->posix_capabilities = 5;
                  unix_extensions found;
                  EXPECT_EQ(cli_unix_extensions_version(cli, found),
                            whole ? NT_STATUS_OK : NT_STATUS_INVALID_NETWORK_RESPONSE);
                  EXPECT_EQ(found.minor, whole ? 2 : 0);
                  EXPECT_EQ(cli->posix_capabilities, whole ? 0x10Fu : 5u);
              });
}

TEST(FileSystem, VolumesAndTheirLabels) {
    const std::string created = "0080 3ed5 deb1 9d01 ", number = "07000000"; // 1970
    EXPECT_EQ(volume(created + number + "04000000 0000 48006900", cli_get_fs_volume_info),
              "Hi 7 0");
    EXPECT_EQ(volume(created + number + "05000000 0000 48006900", cli_get_fs_volume_info), "false");
    EXPECT_EQ(volume(created + number + "ffffffff 0000 48006900", cli_get_fs_volume_info), "false");
    EXPECT_EQ(volume(created + number + "00000000 0000", cli_get_fs_volume_info), " 7 0");
    EXPECT_EQ(volume(created + number + "00000000 00", cli_get_fs_volume_info), "nothing");
    EXPECT_EQ(volume(number + "04 48006900", cli_get_fs_volume_info_old), "Hi 7 0");
    EXPECT_EQ(volume(number + "05 48006900", cli_get_fs_volume_info_old), "false");
    EXPECT_EQ(volume(number, cli_get_fs_volume_info_old), "nothing");
}

TEST(FileSystem, AttributesComeWithTheirNames) {
    for (const std::string tail : {"ff000000 04000000", "ff000000 040000"})
        asked("07000000" + tail, [&](cli_state *cli) {
            std::optional<uint32_t> attributes;
            EXPECT_TRUE(cli_get_fs_attr_info(cli, attributes));
            EXPECT_EQ(attributes, tail.size() == 17 ? std::optional(7u) : std::nullopt);
        });
}

TEST(FileSystem, SizesComeInOneLengthOnly) {
    const std::string units = "0100000000000000 0200000000000000 0300000000000000 ";
    for (const std::string tail : {"04000000 05000000", "04000000 050000", "04000000 0500000000"})
        asked(units + tail, [&](cli_state *cli) {
            std::optional<fs_full_size> size;
            EXPECT_TRUE(cli_get_fs_full_size_info(cli, size));
            ASSERT_EQ(size.has_value(), tail.size() == 17);
            const fs_full_size found = size.value_or(fs_full_size{1, 2, 3, 4, 5});
            EXPECT_EQ((std::array{found.total_units, found.caller_units, found.actual_units,
                                  found.sectors_per_unit, found.bytes_per_sector}),
                      (std::array<uint64_t, 5>{1, 2, 3, 4, 5}));
        });
    asked("01000000 02000000 0300000000000000 0400000000000000 0500000000000000 0600000000000000"
          "0700000000000000 0800000000000000",
          [](cli_state *cli) {
              std::optional<posix_fs_info> info;
              EXPECT_TRUE(cli_get_posix_fs_info(cli, info));
              ASSERT_TRUE(info);
              EXPECT_EQ(info->block_size, 2u);
              EXPECT_EQ(info->identifier, 8u);
          });
}
