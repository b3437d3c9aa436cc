#include "config/loadparm.h"
#include "tool/credtable.h"
#include "tool/options.h"
#include "tool/services.h"

#include <gtest/gtest.h>
#include <pwd.h>
#include <unistd.h>

namespace {

// Notes what it is asked for, and answers as told.
struct fake_services : tool_services {
    std::string calls;
    stored_password stored = stored_password::hash;
    bool store_works = true;
    NTSTATUS result = NT_STATUS_OK;
    std::string error, message;

    bool secrets_init() override { return true; }
    bool initialize_password_db() override { return true; }
    const char *make_sure_of_machine_sid() override { return nullptr; }
    bool secrets_store_ldap_pw(const std::string &dn, const secret &password) override {
        calls += "store " + dn + " " + std::string(password.text());
        return store_works;
    }
    stored_password find_stored_password(const std::string &) override { return stored; }
    NTSTATUS local_password_change(const std::string &user, uint32_t flags, const secret *password,
                                   std::string &e, std::string &m) override {
        char hex[16];
        snprintf(hex, sizeof hex, " %x ", flags);
        calls += "local " + user + hex + (password ? std::string(password->text()) : "(none)");
        e = error;
        m = message;
        return result;
    }
    NTSTATUS remote_password_change(const std::string &machine, const std::string &user,
                                    const secret &old_password, const secret &new_password,
                                    std::string &e) override {
        calls += "remote " + machine + " " + user + " " + std::string(old_password.text()) + " " +
                 std::string(new_password.text());
        e = error;
        return result;
    }
    void load_interfaces() override { calls += "interfaces "; }
};

struct outcome {
    int status;
    std::string out, err;
};

// Runs the tool's work on the words of a command line, with `input` as its standard input.
outcome run(fake_services &services, uid_t uid, std::vector<std::string> words,
            const std::string &input = "") {
    words.insert(words.begin(), "credtable");
    std::vector<char *> argv;
    for (auto &word : words)
        argv.push_back(word.data());
    argv.push_back(nullptr);
    auto o = std::get<options>(parse_options(int(words.size()), argv.data(), uid));

    int ends[2];
    EXPECT_EQ(pipe(ends), 0);
    EXPECT_EQ(write(ends[1], input.data(), input.size()), ssize_t(input.size()));
    close(ends[1]);
    const int before = dup(0);
    dup2(ends[0], 0);
    close(ends[0]);
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    const int status = change_passwords(services, o);
    std::string err = testing::internal::GetCapturedStderr();
    std::string out = testing::internal::GetCapturedStdout();
    dup2(before, 0);
    close(before);
    return {status, out, err};
}

TEST(credtable, options_and_input_decide_the_change) {
    using enum stored_password;
    const std::string mismatch = "Mismatch - password unchanged.\n";
    const std::string no_password = mismatch + "Unable to get new password.\n";
    const std::string no_trust_password = mismatch + "Unable to get newpassword.\n";
    const std::string longest(255, 'x'), long_input = longest + "\n" + longest + "\n";
    const std::string too_long = "A password has at most 255 bytes.\nUnable to get new password.\n";
    const std::string remote = "interfaces remote ", changed = "Password changed for user tux";
    const std::string none = "Unable to get new password.\n",
                      zero = "A password has no zero bytes.\n";
    const std::string with_zero("a\0b\na\0b\n", 8), me = getpwuid(getuid())->pw_name;
    const struct {
        uid_t uid;
        std::vector<std::string> words;
        std::string input;
        int status;
        std::string calls;
        std::string out = "", err = "";
        stored_password stored = hash;
    } cases[] = {
        {0, {"-s", "tux"}, "a\na\n", 0, "local tux 240 a"},
        {0, {"-s", "tux"}, "a\nb\n", 1, "", "", no_password},
        {0, {"-s", "tux"}, "", 0, "local tux 240 "},
        {0, {"-s", "tux"}, long_input, 0, "local tux 240 " + longest},
        {0, {"-s", "tux"}, "x" + long_input, 1, "", "", too_long},
        {0, {"-s", "tux"}, with_zero, 1, "", "", zero + none},
        {0, {"-a", "-m", "HOST$"}, "", 0, "local HOST$ 251 host"},
        {0, {"-m", "host"}, "", 0, "local host$ 250 (none)"},
        {0, {"-s", "-a", "-i", "DOM"}, "a\na\n", 0, "local DOM$ 341 a"},
        {0, {"-s", "-a", "-i", "DOM"}, "a\nb\n", 1, "", "", no_trust_password},
        {0, {"-e", "tux"}, "", 0, "local tux 208 (none)"},
        {0, {"-s", "-e", "tux"}, "a\na\n", 0, "local tux 248 a", "", "", no_hash},
        {0, {"-e", "-n", "tux"}, "", 0, "local tux 228 NO PASSWORD", "", "", no_hash},
        {0, {"-e", "x"}, "", 1, "", "", "Failed to find user x in passdb backend.\n", no_account},
        {0, {"-a", "-x", "tux"}, "", 1, "", usage_text},
        {0, {"-x", "-r", "srv", "tux"}, "", 1, "", usage_text},
        {0,
         {"-s", "-r", "srv", "tux"},
         "o\nn\nn\n",
         0,
         remote + "srv tux o n",
         changed + " on srv.\n"},
        // The end of input is no new password for a server, but an empty line is.
        {0, {"-s", "-r", "srv", "tux"}, "o\n", 1, "interfaces ", "", none},
        {0, {"-s", "-r", "srv", "tux"}, "o\n\n", 0, remote + "srv tux o ", changed + " on srv.\n"},
        {0, {"-i", "-r", "srv", "tux"}, "", 1, "interfaces ", "", "Invalid remote operation!\n"},
        {1000, {"-U", "tux", "-s"}, "o\nn\nn\n", 0, remote + "127.0.0.1 tux o n", changed + "\n"},
        {1000, {"-U", "tux", "-s"}, "o", 1, "interfaces ", "", none},
        {1000,
         {"-s"},
         "o\nn\nn\n",
         0,
         remote + "127.0.0.1 " + me + " o n",
         "Password changed for user " + me + "\n"},
        {1000, {"-a"}, "", 1, "", usage_text},
    };
    for (const auto &c : cases) {
        fake_services services;
        services.stored = c.stored;
        const outcome got = run(services, c.uid, c.words, c.input);
        const std::string name = testing::PrintToString(c.words) + " " + c.input;
        EXPECT_EQ(got.status, c.status) << name;
        EXPECT_EQ(services.calls, c.calls) << name;
        EXPECT_EQ(got.out, c.out) << name;
        EXPECT_EQ(got.err, c.err) << name;
    }
}

TEST(credtable, prints_what_comes_back) {
    fake_services services;
    services.message = "Added user tux.\n";
    EXPECT_EQ(run(services, 0, {"-n", "tux"}).out, "Added user tux.\n");
    services = {};
    services.result = NT_STATUS_ACCESS_DENIED;
    outcome got = run(services, 0, {"-n", "tux"});
    EXPECT_EQ(got.err, "Failed to change password!\n");
    EXPECT_EQ(got.status, 1);
    services.error = "No.\n";
    EXPECT_EQ(run(services, 0, {"-n", "tux"}).err, "No.\n");
}

TEST(credtable, directory_password) {
    ASSERT_TRUE(lp_do_parameter(-1, "ldap admin dn", ""));
    fake_services services;
    EXPECT_EQ(run(services, 0, {"-w", "x"}).status, 1);
    EXPECT_EQ(services.calls, "");

    ASSERT_TRUE(lp_do_parameter(-1, "ldap admin dn", "cn=a"));
    outcome got = run(services, 0, {"-w", "x"});
    EXPECT_EQ(got.status, 0);
    EXPECT_EQ(got.out, "Setting stored password for \"cn=a\" in secrets.kvs\n");
    EXPECT_EQ(services.calls, "store cn=a x");

    services = {};
    got = run(services, 0, {"-W", "-s"}, "p\nq\n");
    EXPECT_EQ(got.status, 1);
    EXPECT_EQ(got.err, "Mismatch - password unchanged.\n");
    EXPECT_EQ(services.calls, "");
    services.store_works = false;
    EXPECT_EQ(run(services, 0, {"-W", "-s"}, "p\np\n").status, 1);
}

} // namespace
