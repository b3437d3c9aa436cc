#include "base/testing.h"
#include "smb/by_heart.h"
#include "smb/cli_dfs.h"
#include "smb/encryption.h"
#include "text/charcnv.h"

#include <list>

namespace {

constexpr uint32_t CAPABILITIES = 0x8000C05C | CAP_DFS | CAP_UNIX;

std::string terminated(std::string_view text) { return wide(text) + "0000"; }

// The answer to a question for who serves a path.
std::string referral_to(std::string_view target, size_t consumed) {
    return le16(uint16_t(consumed)) + "010000000000" + "03001200000000000100" + "3c00" +
           "00000000" + "1200" + terminated(target);
}
std::string question(std::string_view path) { return "trans2 16 0300" + terminated(path) + " -"; }
std::string look(std::string_view path) {
    return "trans2 5 010100000000" + terminated(path) + " -";
}

const std::string not_covered = "0xc0000257 - -", not_found = "0xc0000034 - -";

} // namespace

TEST(Dfs, PathsAreTakenApart) {
    expect_operations({
        {"dfs_path_split \\srv\\data\\a\\b", "", "", "ok srv data a\\b"},
        {"dfs_path_split \\srv\\data", "", "", "ok srv data -"},
        {"dfs_path_split \\srv", "", "", "ok - - -"},
        {"dfs_path_split srv\\data", "", "", "ok - - -"},
        {"dfs_path_split -", "", "", "ok - - -"},
    });
    for (const auto &[path, cleaned] : {std::pair{"\\/a\\b", "a\\b"},
                                        {"a\\b\\", "a\\b"},
                                        {"a\\b*c\\d", "a"},
                                        {"a/?b*", "a"},
                                        {"a*", "a"},
                                        {"\\*", ""},
                                        {"", ""}})
        EXPECT_EQ(dfs_clean_path(path), cleaned) << path;
}

TEST(Dfs, ALetterThatEndsInABackslashSeparatesNothing) {
    set_charsets("CP932", "LOCALE", "CP850");
    const std::string so = "\x83\x5C"; // one letter
    std::string server, share, extra_path;
    dfs_path_split("\\srv\\" + so + "a\\b", server, share, extra_path);
    EXPECT_EQ(share, so + "a");
    EXPECT_EQ(extra_path, "b");
    EXPECT_EQ(dfs_clean_path(so), so);
    EXPECT_EQ(dfs_clean_path("a\\" + so + "*"), "a");
    expect_operations(
        {{"qpathinfo_basic " + so, "trans2 5 010100000000bd300000 -", "0 - -", "fail"}});
    set_charsets("UTF-8", "LOCALE", "CP850");
}

TEST(Dfs, ReferralsAreRead) {
    const std::string path = "\\SRV\\pub\\a", ask = question(path),
                      other = "020014000000000000000000000000000000ffff", // another form
        third = "03001200000000000500"
                "0600"
                "00000000"
                "1200";
    expect_operations({
        {"dfs_get_referral " + path, ask, "0 - " + referral_to("\\B\\data", 16),
         "> 1 60 \\B\\data\nok 1 8"},
        {"dfs_get_referral " + path, ask,
         "0 - 1000020000000000" + other + third + terminated("\\B\\c"), "> 5 6 \\B\\c\nok 1 8"},
        {"dfs_get_referral " + path, ask, "0 - ffff000000000000", "ok 0 10"},
        {"dfs_get_referral " + path, ask, "0 - 100000", "fail"},
        {"dfs_get_referral " + path, ask, "0 - 1000010000000000", "fail"},
        {"dfs_get_referral " + path, ask, "0 - 1000010000000000" + third, "fail"}, // no path there
        {"dfs_get_referral " + path, ask,
         "0 - 1000ffff000000000300000000000000000000000000" + std::string(16, '0'),
         "fail"}, // a step of nothing
        {"dfs_get_referral " + path, ask, not_found, "fail"},
    });
}

TEST(Dfs, ReferralsDoNotShareOneLongPath) {
    std::string records;
    for (size_t left = 5; left > 0; left--)
        records += "03001200000000000500060000000000" + le16(uint16_t(18 * left));
    std::vector<CLIENT_DFS_REFERRAL> referrals;
    EXPECT_TRUE(
        read_referrals(unhex("1000050000000000" + records + terminated("\\B\\data")), referrals));
    EXPECT_EQ(referrals.size(), 5u);
    EXPECT_FALSE(read_referrals(
        unhex("1000050000000000" + records + terminated("\\B\\" + std::string(1000, 'x'))),
        referrals));
}

TEST(Dfs, APathOfAnotherShareStays) {
    expect_operations({{"resolve_path a\\b", "", "", "ok SERVER pub a\\b"}});
    expect_operations(
        {
            {"resolve_path a\\b*", look("\\SERVER\\pub\\a"), "0 0000 " + std::string(80, '0'),
             "ok SERVER pub \\SERVER\\pub\\a\\b*"},
            {"resolve_path a", look("\\SERVER\\pub\\a"), not_found,
             "ok SERVER pub \\SERVER\\pub\\a"},
            {"resolve_path a", look("\\SERVER\\pub\\a"), "0xc0000022 - -", "fail"},
            {"resolve_path a", look("\\SERVER\\pub\\a"), "1/2 - -", "fail"},
        },
        {}, [](cli_state *cli) { cli->dfs_root = true; });
}

namespace {

// Connections that are there already, so that no new one is made.
struct dfs_tree {
    struct node {
        fake_smb server;
        std::optional<fake_client> client;
    };
    std::list<node> nodes;

    cli_state *add(const std::string &host, const std::string &share, bool dfs_root,
                   const std::vector<std::string> &answers) {
        node &made = nodes.emplace_front();
        made.server.script(answers);
        cli_state *cli = made.client.emplace(made.server).cli;
        cli->dest_host = host;
        EXPECT_EQ(made.client->log_on("", "", share), NT_STATUS_OK);
        cli->dfs_root = dfs_root;
        if (nodes.size() > 1) {
            cli->prev = std::next(nodes.begin())->client->cli;
            cli->prev->next = cli;
        }
        return cli;
    }
};

} // namespace

TEST(Dfs, AReferralLeadsToAnotherServer) {
    dfs_tree tree;
    cli_state *root = tree.add("A", "pub", true, {"trans2 5 " + not_covered});
    tree.add("A", "IPC$", false, {"trans2 16 0 - " + referral_to("\\B\\data\\old", 20)});
    cli_state *other = tree.add("B", "data", false, {});
    cli_state *target = nullptr;
    std::string path;
    EXPECT_TRUE(cli_resolve_path("", nullptr, root, "dir\\sub\\*", target, path));
    EXPECT_EQ(target, other);
    EXPECT_EQ(path, "old\\sub\\*");
    EXPECT_EQ(other->dfs_mountpoint, "\\pub\\dir");
}

TEST(Dfs, APathStandsBelowTheDirectoryOfItsReferral) {
    const struct {
        const char *path, *target;
        size_t consumed; // by "\\A\\pub" 12, with the separator behind it 14
        const char *there;
    } cases[] = {
        {"*", "\\B\\data\\old", 12, "old\\*"},   {"*", "\\B\\data\\old", 14, "old\\*"},
        {"*", "\\B\\data\\old\\", 12, "old\\*"}, {"*", "\\B\\data", 14, "*"},
        {"a", "\\B\\data\\old\\", 16, "old"},
    };
    for (const auto &[path, target, consumed, there] : cases) {
        dfs_tree tree;
        cli_state *root = tree.add("A", "pub", true, {"trans2 5 " + not_covered});
        tree.add("A", "IPC$", false, {"trans2 16 0 - " + referral_to(target, consumed)});
        tree.add("B", "data", false, {});
        cli_state *found = nullptr;
        std::string resolved;
        EXPECT_TRUE(cli_resolve_path("", nullptr, root, path, found, resolved));
        EXPECT_EQ(resolved, there) << target;
    }
}

TEST(Dfs, WithPosixNamesToo) {
    dfs_tree tree;
    cli_state *root = tree.add("A", "pub", true, {"trans2 5 " + not_covered});
    tree.add("A", "IPC$", false, {"trans2 16 0 - " + referral_to("\\B\\data", 20)});
    cli_state *other = tree.add("B", "data", true, {"trans2 5 " + not_found});
    for (cli_state *cli : {root, other})
        cli->posix_capabilities = 0x10;
    cli_state *target = nullptr;
    std::string path;
    EXPECT_TRUE(cli_resolve_path("", nullptr, root, "/dir/sub", target, path));
    EXPECT_EQ(target, other);
    EXPECT_EQ(path, "/B/data/sub");
}

TEST(Dfs, EachServerGetsItsOwnSeparators) {
    for (const bool posix_root : {true, false}) {
        dfs_tree tree;
        cli_state *root = tree.add("A", "pub", true, {"trans2 5 " + not_covered});
        tree.add("A", "IPC$", false, {"trans2 16 0 - " + referral_to("\\B\\data\\old\\er", 20)});
        cli_state *other = tree.add("B", "data", false, {});
        (posix_root ? root : other)->posix_capabilities = 0x10;
        cli_state *target = nullptr;
        std::string path;
        EXPECT_TRUE(cli_resolve_path("", nullptr, root, posix_root ? "/dir/sub/a" : "dir\\sub\\a",
                                     target, path));
        EXPECT_EQ(path, posix_root ? "old\\er\\sub\\a" : "old/er/sub/a");
    }
}

TEST(Dfs, ServersThatReferToEachOtherAreLeft) {
    dfs_tree tree;
    const std::vector<std::string> away(9, "trans2 5 " + not_covered),
        to_itself(9, "trans2 16 0 - " + referral_to("\\A\\pub\\dir", 20));
    cli_state *root = tree.add("A", "pub", true, away);
    tree.add("A", "IPC$", false, to_itself);
    cli_state *target = nullptr;
    std::string path;
    EXPECT_FALSE(cli_resolve_path("", nullptr, root, "dir\\sub", target, path));
    EXPECT_EQ(target, nullptr);
}

TEST(Dfs, ALostConnectionIsNoAnswer) {
    dfs_tree tree;
    const no_log quiet;
    cli_state *root = tree.add("A", "pub", true, {"trans2 5 " + not_found});
    cli_state *target = nullptr;
    std::string path;
    EXPECT_TRUE(cli_resolve_path("", nullptr, root, "dir", target, path));
    shutdown(root->fd.get(), SHUT_RDWR);
    EXPECT_FALSE(cli_resolve_path("", nullptr, root, "dir", target, path));
}

namespace {

// A machine whose shares "old..." stand for others.
struct proxy_server {
    uint16_t port = 0;
    test_server server;

    explicit proxy_server(const std::map<std::string, std::string> &moved)
        : server(
              [moved](int fd, std::string &note) {
                  fake_smb smb({.capabilities = CAPABILITIES, .users = {{"games", {"OldPass1"}}}});
                  smb.on_trans(0x32, 16, [&](const fake_trans &trans) {
                      std::string path;
                      for (size_t i = 2; i + 2 < trans.params.size(); i += 2)
                          path += char(trans.params[i]);
                      const std::string share = path.substr(path.rfind('\\') + 1);
                      note += share + " ";
                      const auto to = moved.find(share);
                      if (to == moved.end())
                          return fake_trans_reply{.status = 0xC0000225};
                      return fake_trans_reply{
                          .data = unhex(referral_to("\\127.0.0.1\\" + to->second, 8))};
                  });
                  if (smb.serve(fd) != 0)
                      note += "fault ";
              },
              port) {}
};

} // namespace

TEST(Dfs, AShareThatStandsForAnotherIsLeftForThatOne) {
    proxy_server machine({{"old", "older"}, {"older", "new"}, {"self", "SELF"}});
    const cli_cm_options options{.port = machine.port};
    cli_state *cli = do_connect("127.0.0.1", "old", {}, options);
    ASSERT_TRUE(cli);
    EXPECT_EQ(cli->share, "new");
    std::string server = "none", share = "none";
    EXPECT_TRUE(cli_check_msdfs_proxy(cli, "old", server, share, false, "", nullptr));
    EXPECT_EQ(server + " " + share, "127.0.0.1 older");
    EXPECT_FALSE(cli_check_msdfs_proxy(cli, "IPC$", server, share, false, "", nullptr));
    EXPECT_EQ(cli->share, "new");
    const secret word("x");
    EXPECT_TRUE(cli_tdis(cli)); // the tree is the old one again
    cli_shutdown(cli);

    cli = do_connect("", "\\\\127.0.0.1\\self", {}, options);
    ASSERT_TRUE(cli);
    EXPECT_EQ(cli->dest_host + " " + cli->share, "127.0.0.1 self");
    cli_shutdown(cli);
    for (const char *const no_share : {"\\\\127.0.0.1", "\\1127.0.0.1\\self"})
        EXPECT_EQ(do_connect("", no_share, {}, options), nullptr);
    EXPECT_EQ(machine.server.finish(), "old older new old self ");
}

TEST(Dfs, ALostConnectionIsMadeAgain) {
    proxy_server machine({});
    const no_log quiet;
    const user_auth_info nobody;
    const cli_cm_options options{.port = machine.port};
    dfs_tree tree;
    cli_state *root = tree.add("A", "pub", true, {});
    cli_state *first = cli_cm_open(root, "127.0.0.1", "b", &nobody, options);
    ASSERT_TRUE(first);
    EXPECT_EQ(cli_cm_open(root, "127.0.0.1", "B", &nobody, options), first);
    shutdown(first->fd.get(), SHUT_RDWR);
    EXPECT_NE(cli_echo(first, 1, {}), NT_STATUS_OK);
    cli_state *second = cli_cm_open(root, "127.0.0.1", "b", &nobody, options);
    ASSERT_TRUE(second);
    EXPECT_EQ(cli_echo(second, 1, {}), NT_STATUS_OK);
}

TEST(Dfs, AConnectionInClearIsNoneForWhoeverWantsEncryption) {
    dfs_tree tree;
    const no_log quiet;
    cli_state *root = tree.add("A", "pub", true, {});
    EXPECT_EQ(cli_cm_open(root, "a", "PUB", nullptr), root);
    EXPECT_EQ(cli_cm_open(root, "a", "PUB", nullptr, {.force_encryption = true}), nullptr);
}

TEST(Dfs, SharesThatStandForEachOtherAreLeft) {
    proxy_server machine({{"a", "b"}, {"b", "a"}});
    EXPECT_EQ(do_connect("127.0.0.1", "a", {}, {.port = machine.port}), nullptr);
    EXPECT_EQ(machine.server.finish(), "a b a b a b a b a ");
}

TEST(Dfs, EncryptionIsForcedOnEveryTree) {
    proxy_server machine({{"old", "new"}, {"older", "new"}});
    user_auth_info user;
    user.username = "games";
    user.password = secret("OldPass1");
    cli_state *cli =
        do_connect("127.0.0.1", "old", user, {.force_encryption = true, .port = machine.port});
    ASSERT_TRUE(cli);
    EXPECT_EQ(cli->share, "new");
    EXPECT_TRUE(cli_encryption_on(cli));
    cli_shutdown(cli);
    EXPECT_EQ(machine.server.finish(), "old new ");
}
