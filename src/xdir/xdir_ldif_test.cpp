/*
 * Checks the LDIF reader and writer against fixed texts and against each other. The fixture's read
 * helper flattens the first record of a text into one line per element; its write helper joins the
 * printed pieces and compares their length with the returned count. Tests that need the reader's
 * position or the parsed fields call xdir_ldif_read_string directly, since it moves the caller's
 * pointer on to the next record.
 */
#include "base/testing.h"
#include "xdir/xdir_module.h"

#include <fstream>

using namespace std::string_literals;

namespace {

struct ldif_test : testing::Test {
    xdir_context *context = xdir_init(nullptr);
    std::string log;
    ldif_test() {
        xdir_set_debug(*context, [this](int, const std::string &text) { log += text; });
    }
    // The debug sink appends to log, so the context is freed in the destructor body, while log
    // still exists.
    ~ldif_test() override { hmem_free(context); }

    // Name, "=", values with "|" between them; one line for each element.
    std::string read(const std::string &text) {
        const char *pos = text.c_str();
        auto ldif = xdir_ldif_read_string(*context, pos);
        if (!ldif)
            return "(none)";
        std::string elements;
        for (auto &element : ldif->msg.elements) {
            elements += element.name + "=";
            for (auto &value : element.values)
                elements += value + "|";
            elements += "\n";
        }
        return elements;
    }

    std::string write(const xdir_ldif &ldif) {
        std::string text;
        int count = xdir_ldif_write(
            *context,
            [&](std::string_view piece) {
                text += piece;
                return int(piece.size());
            },
            ldif);
        // The result must be the sum of what the printer returned; any other number is shown in
        // parentheses, so a refused record reads (-1).
        return count == int(text.size()) ? text : "(" + std::to_string(count) + ")";
    }
};

TEST_F(ldif_test, reads_one_record_after_the_other) {
    const char *text = "\n# first\ndn: @INDEXLIST\n@IDXATTR: gidNumber\n@IDXATTR: ntName\n\n\n"
                       "dn: @ATTRIBUTES\nntName: CASE_INSENSITIVE";
    auto first = xdir_ldif_read_string(*context, text);
    ASSERT_TRUE(first);
    EXPECT_TRUE(xdir_dn_check_special(*first->msg.dn, "@INDEXLIST"));
    ASSERT_EQ(first->msg.elements.size(), 1u);
    EXPECT_EQ(first->msg.elements[0].values.size(), 2u);
    auto second = xdir_ldif_read_string(*context, text);
    ASSERT_TRUE(second);
    EXPECT_EQ(xdir_msg_find_attr_as_string(second->msg, "ntname", ""), "CASE_INSENSITIVE");
    // The second record ends without a newline. The pointer then rests on the terminating zero,
    // and a further read gives no record.
    EXPECT_EQ(*text, 0);
    EXPECT_FALSE(xdir_ldif_read_string(*context, text));
}

TEST_F(ldif_test, reads_lines) {
    // A malformed line after the first attribute ends the record but keeps what came before it:
    // the bad base64 under sn leaves cn=x, and ou does not appear. An empty value is accepted
    // alone, but as a second value of cn it voids the record.
    std::pair<std::string, std::string> cases[] = {
        {"dn: a=b\ncn: x\n y\n", "cn=xy|\n"},
        {"dn: a=b\ncn: x\n# between\n y\nsn: z\n", "cn=xy|\nsn=z|\n"},
        {"dn: a=b\ncn: x \r\n\r\ncn: y\n", "cn=x \r|\n"}, // carriage returns are ordinary
        {"dn: a=b\ncn:: dGVzdA==\n", "cn=test|\n"},
        {"dn: a=b\ncn: x\nsn:: dG*z\nou: y\n", "cn=x|\n"},
        {"dn: a=b\ncn: x\nno colon\nou: y\n", "cn=x|\n"},
        {"dn: a=b\ncn:\n", "cn=|\n"},
        {"dn: a=b\ncn: a\ncn:\n", "(none)"},
        {"dn:: YT1i\ncn: x", "cn=x|\n"},
        {"cn: x\n", "(none)"},
        {"dn: x\n", "(none)"},
        {"dn: a=b\nadd: 1\n", "(none)"},
        {"# only\n\n", "(none)"},
    };
    for (auto &[text, wanted] : cases)
        EXPECT_EQ(read(text), wanted) << text;
    EXPECT_NE(log.find("First line of ldif must be a dn not 'cn'"), log.npos);
}

TEST_F(ldif_test, takes_in_plain_files_only) {
    std::string dir = test_directory(), file = dir + "/x";
    std::ofstream(file) << "a\nb";
    EXPECT_EQ(read("dn: a=b\ncn:< file://" + file + "\nsn: y\n"), "cn=a\nb|\nsn=y|\n");
    // Each of these paths is refused, which ends the record. Here sn stands before cn to show that
    // the earlier element survives.
    for (const auto &path : {file + "y", dir, "/dev/zero"s, "/dev/null"s})
        EXPECT_EQ(read("dn: a=b\nsn: y\ncn:< file://" + path + "\n"), "sn=y|\n") << path;
    EXPECT_EQ(read("dn: a=b\ncn:< http://x\n"), "cn=http://x|\n");
}

TEST_F(ldif_test, modifications_come_back_as_written) {
    std::string text =
        "dn: a=b\nchangetype: modify\nreplace: cn\ncn: x\ncn: y\n-\nadd: sn\nsn: z\n-\n"
        "delete: ou\n-\n\n";
    const char *pos = text.c_str();
    auto ldif = xdir_ldif_read_string(*context, pos);
    ASSERT_TRUE(ldif);
    EXPECT_EQ(ldif->changetype, XDIR_CHANGETYPE_MODIFY);
    ASSERT_EQ(ldif->msg.elements.size(), 3u);
    EXPECT_EQ(ldif->msg.elements[0].flags, unsigned(XDIR_FLAG_REPLACE));
    EXPECT_EQ(write(*ldif), text);
    EXPECT_EQ(write({7, ldif->msg}), "(-1)");
}

TEST_F(ldif_test, long_lines_are_folded) {
    xdir_message msg{xdir_dn_explode("a=b"), {{0, "cn", {std::string(160, 'x')}}}};
    // Lines hold up to 78 characters: "cn: " and 74 of the value, then a space and 77 more, then a
    // space and the last 9; 74 + 77 + 9 = 160.
    EXPECT_EQ(write({0, msg}), "dn: a=b\ncn: " + std::string(74, 'x') + "\n " +
                                   std::string(77, 'x') + "\n " + std::string(9, 'x') + "\n\n");
    // Names of 73 to 77 characters bring the separator to the fold at 78. The second value starts
    // with a newline and is therefore encoded, so both ": " and ":: " are tried there.
    for (size_t name : {1, 73, 74, 75, 76, 77, 200})
        for (size_t length : {1, 2, 3, 76, 77, 78, 79, 154, 155, 156}) {
            msg.elements = {{0,
                             std::string(name, 'n'),
                             {std::string(length, 'x'), "\n" + std::string(length, 'y')}}};
            std::string text = write({0, msg});
            const char *pos = text.c_str();
            auto back = xdir_ldif_read_string(*context, pos);
            ASSERT_TRUE(back);
            EXPECT_EQ(back->msg.elements[0].values, msg.elements[0].values) << text;
        }
}

TEST_F(ldif_test, odd_values_are_encoded) {
    std::pair<std::string, std::string> cases[] = {
        {" x", "cn:: IHg="},   {"x ", "cn: x "}, {":x", "cn:: Ong="},
        {"a\nb", "cn:: YQpi"}, {"", "cn: "},
    };
    for (auto &[value, line] : cases)
        EXPECT_EQ(write({0, {xdir_dn_explode("a=b"), {{0, "cn", {value}}}}}),
                  "dn: a=b\n" + line + "\n\n");
    // The DN line follows the same rule as values: a newline inside a component gets it encoded.
    EXPECT_EQ(write({0, {xdir_dn{{{"a", "b\nc"}}}, {}}}), "dn:: YT1iXApj\n\n");
}

} // namespace
