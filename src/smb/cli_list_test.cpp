#include "smb/by_heart.h"
#include "smb/cli_list.h"

namespace {

// ---- entries as servers write them

struct entry_of_both {
    std::string name, short_name = "";
    uint32_t next = 0, index = 0;
    uint16_t short_length = uint16_t(2 * short_name.size());
    uint32_t length = uint32_t(2 * name.size());

    std::string text() const {
        std::string brief = wide(short_name);
        brief.resize(48, '0');
        return le32(next) + le32(index) + nt_time(1) + nt_time(2) + nt_time(3) + nt_time(4) +
               le64(0x100000005) + le64(0) + le32(0x120) + le32(length) + le32(0) +
               le16(short_length) + brief + wide(name);
    }
};

const std::string date = "292bd40d"; // 2001-09-09 01:46:40
std::string standard(const std::string &name, const std::string &pad) {
    return le32(0) + date + date + date + le32(9) + le32(0) + le16(0x20) +
           hex({std::array{uint8_t(2 * name.size())}}) + pad + wide(name) + "0000";
}

const std::string first = "trans2 1 1600"
                          "560506000401"
                          "000000002a000000 -",
                  next = "trans2 2 0700"
                         "56050401";

// ---- tests

TEST(Listings, TheSearchGoesOnBehindTheLastName) {
    expect_operations({
        {"list * 22", first,
         "0 070002000100 " + entry_of_both{"one", "ONE~1", 100, 1}.text() + // 94 + 6
             entry_of_both{"two"}.text(),
         "> - 4294967301 32 3 2 4 one ONE~1 *\n> - 4294967301 32 3 2 4 two - *\nok 2"},
        {"list * 22", first + "\n" + next + le32(9) + "0600" + wide("one") + "0000 -",
         "0 070001000000 " + entry_of_both{"one", "", 0, 9}.text() + "\n0 01000100 " +
             entry_of_both{"two"}.text(),
         "> - 4294967301 32 3 2 4 one - *\n> - 4294967301 32 3 2 4 two - *\nok 2"},
    });
}

TEST(Listings, HowASearchEnds) {
    const std::string one = entry_of_both{"one"}.text(), two = entry_of_both{"two"}.text(),
                      some = "0 070001000000 " + one + "\n",
                      both = first + "\n" + next + le32(0) + "0600" + wide("one") + "0000 -";
    const std::string line = "> - 4294967301 32 3 2 4 one - *\n", ok = line + "ok 1",
                      odd = "> - 4294967301 32 3 2 4 _ - *\n";
    const auto unreadable = [](const std::string &name) {
        const std::string text = entry_of_both{"?"}.text();
        return text.substr(0, text.size() - name.size()) + name;
    };
    expect_operations({
        {"list * 22", first, "0xc000000f - -", "fail"}, // no such file
        {"list * 22", first, "1/18 - -", "fail"},       // the same in DOS
        {"list * 22", first, "0x80000006 - -", "fail"},
        {"list * 22", first, "0 070000000100 00", "ok 0"},
        {"list * 22", both, some + "1/18 - -", ok},
        {"list * 22", both, some + "0x80000006 - -", ok},
        {"list * 22", both, some + "0xc0000022 - -", "fail"},
        {"list * 22", both, some + "0 00000000 00", ok},
        {"list * 22", first + "\n" + first, "2/1 - -\n0 070001000100 " + one, ok}, // busy
        // The name that came last comes again: the search is over, but nothing is lost.
        {"list * 22", both, some + "0 02000000 " + entry_of_both{"one", "", 100}.text() + two,
         line + line + "> - 4294967301 32 3 2 4 two - *\nok 3"},
        // Two names that no Unix text can hold look alike.
        {"list * 22",
         first + "\n" + next + le32(0) + "060000d80000 -\n" + next + le32(0) + "060001d80000 -",
         "0 070001000000 " + unreadable("00d8") + "\n0 01000000 " + unreadable("01d8") +
             "\n0 01000100 " + two,
         odd + odd + "> - 4294967301 32 3 2 4 two - *\nok 3"},
        // Nothing follows the last entry, whatever it says.
        {"list * 22", first,
         "0 070002000100 " + entry_of_both{"one", "", 100}.text() +
             entry_of_both{"two", "", 4}.text(),
         line + "> - 4294967301 32 3 2 4 two - *\nok 2"},
        // More are announced than came.
        {"list * 22", first, "0 0700ffff0100 " + one, ok},
    });
}

TEST(Listings, ServersBeforeNTHaveAnotherForm) {
    fake_profile old;
    old.capabilities &= ~uint32_t{CAP_NT_SMBS};
    const std::string line = " 9 32 1000000000 1000000000 1000000000 ";
    const auto unreadable = [](const std::string &name) {
        std::string text = standard("?", "00");
        return text.replace(text.size() - 8, 4, name);
    };
    expect_operations(
        {{"list * 22",
          "trans2 1 16005605060001000000"
          "00002a000000 -\n"
          "trans2 2 07005605010000000000"
          "0600" +
              wide("b") + "0000 -",
          // 27 bytes, a pad, "a" with its terminator: the next one begins at 32, and needs it too
          "0 070002000000 " + standard("a", "00") + standard("b", "00") + "\n1/18 - -",
          "> -" + line + "a - *\n> -" + line + "b - *\nok 2"},
         // Two names that no Unix text can hold look alike here, too.
         {"list * 22",
          "trans2 1 16005605060001000000"
          "00002a000000 -\n"
          "trans2 2 07005605010000000000"
          "060000d80000 -\n"
          "trans2 2 07005605010000000000"
          "060001d80000 -",
          "0 070001000000 " + unreadable("00d8") + "\n0 01000000 " + unreadable("01d8") +
              "\n0 01000100 " + standard("b", "00"),
          "> -" + line + "_ - *\n> -" + line + "_ - *\n> -" + line + "b - *\nok 3"}},
        old);
}

TEST(Listings, OneWithoutEndIsNoEmptyDirectory) {
    fake_smb server;
    const auto answer = [turn = 0](const fake_trans &trans) mutable -> fake_trans_reply {
        DATA_BLOB data = unhex(entry_of_both{(trans.setup[0] + turn++) % 2 ? "a" : "b"}.text());
        data.resize(trans.max_data);
        return {.params = fake_words(trans.setup[0] == 1 ? std::initializer_list<uint16_t>{7, 1, 0}
                                                         : std::initializer_list<uint16_t>{1, 0}),
                .data = data};
    };
    server.on_trans(SMBtrans2, 1, answer);
    server.on_trans(SMBtrans2, 2, answer);
    fake_client client(server);
    ASSERT_EQ(client.log_on("", "", "pub"), NT_STATUS_OK);
    client.cli->max_buffer_size = 0xFFFF;
    const auto callback = [](const std::string &, const cli_file_info &, const std::string &) {};
    EXPECT_EQ(cli_list(client.cli, "*", 0, callback), -1);
    EXPECT_TRUE(cli_is_error(client.cli));
}

TEST(Listings, DamagedEntriesHaveNoName) {
    cli_state *cli = cli_initialise_ex(0);
    const auto reads = [&](uint16_t level, const std::string &octets) {
        const DATA_BLOB data = unhex(octets);
        cli_file_info entry;
        cli_list_position position;
        const size_t taken =
            interpret_long_filename({cli, level, true, {data}}, 0, entry, position);
        EXPECT_LE(taken, data.size());
        EXPECT_GT(taken, 0u);
        return entry.name + " " + std::to_string(data.size() - taken);
    };
    const auto both = [&](const entry_of_both &entry, const std::string &more = "") {
        return reads(FIND_FILE_BOTH_DIRECTORY_INFO, entry.text() + more);
    };
    EXPECT_EQ(both({"ab"}), "ab 0");
    EXPECT_EQ(both({"ab", "", 98}, "0000"), "ab 2");
    EXPECT_EQ(both({"ab", "", 97}, "0000"), " 0"); // would begin in this one
    EXPECT_EQ(both({"ab", "", 0xFFFFFFFF}, "0000"), "ab 0");
    EXPECT_EQ(both({"ab", "x*", 0, 0, 25}), " 0");
    EXPECT_EQ(both({"ab", "", 0, 0, 0, 5}), " 0");
    EXPECT_EQ(both({"ab", "", 0, 0, 0, 0xFFFFFFF0}), " 0");
    EXPECT_EQ(reads(FIND_FILE_BOTH_DIRECTORY_INFO, "00"), " 0");
    EXPECT_EQ(reads(INFO_STANDARD, standard("a", "00")), "a 0");
    EXPECT_EQ(reads(INFO_STANDARD, standard("a", "00").substr(0, 54)), " 0"); // without the name
    EXPECT_EQ(reads(INFO_STANDARD, standard("a", "00").substr(0, 52)), " 0");
    cli_shutdown(cli);
}

TEST(Listings, TheOldestServersSearchByKeys) {
    const auto prepare = [](cli_state *cli) { cli->protocol = PROTOCOL_LANMAN1; };
    fake_profile profile = without_unicode();
    profile.max_buffer = 4356;
    const auto entry = [](const std::string &key, const std::string &name) {
        std::string text = hex(bytes_of(name));
        text.resize(26, '0');
        return key + "20" + "d40d292b" + le32(9) + text;
    };
    const std::string key1 = std::string(40, '0') + "01", key2 = std::string(40, '0') + "02",
                      begin = "smb 81 62001600 042a00050000",
                      more = "smb 81 62001600 0400051500" + key2 + " -",
                      close = "smb 84 00001600 0400051500" + key2,
                      two = "0 0200 015600" + entry(key1, "A.TXT") + entry(key2, "B");
    const auto line = [](const std::string &name) {
        return "> \\ 9 32 1000000000 1000000000 1000000000 " + name + " " + name + " *\n";
    };
    const std::string again = more.substr(0, more.size() - 2);
    expect_operations(
        {
            {"list * 22", begin + "\n" + again + "\n" + close, two + "\n1/18 - -\n0 - -",
             line("A.TXT") + line("B") + "ok 2"},
            {"list * 22", begin + "\n" + again + "\n" + close, two + "\n0 0000 010000\n2/1 - -",
             line("A.TXT") + line("B") + "ok 2"},
            {"list * 22", begin + "\n" + again + "\n" + close, two + "\n1/5 - -\n0 - -", "fail"},
            {"list * 22", begin, "1/18 - -", "ok 0"},
            {"list * 22", begin, "1/3 - -", "fail"},
            {"list * 22", begin, "0 0300 015600" + entry(key1, "A") + entry(key2, "B"), "ok 0"},
        },
        profile, prepare);
}

} // namespace
