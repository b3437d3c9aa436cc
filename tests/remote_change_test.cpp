// Passwords on servers, changed with the built tool. The server is fake_server.
#include "crypto/password_hash.h"
#include "run_tool.h"
#include "text/testing.h"
#include "text/util_str.h"

#include <arpa/inet.h>
#include <chrono>

namespace {

class RemoteChange : public ToolTest {
  protected:
    void SetUp() override {
        ToolTest::SetUp();
        unsetenv("ZERIRO_PROG"); // of the shell, or of the test before
        std::ofstream(T + "/in") << "OldPass1\nNewPass2\nNewPass2\n";
    }

    // The tool finds this server, whatever the machine.
    void serve(const std::string &options) {
        log = T + "/log";
        std::filesystem::remove(log);
        setenv("ZERIRO_PROG", (fake_server + " --log " + log + " " + options).c_str(), 1);
    }

    std::string fake_server = programs + "/fake_server";
    std::string log;
};

const std::string alice = "--user alice:OldPass1 ";
const std::string perhaps = "The password may have been changed all the same.\n";

struct change {
    std::string server;
    bool lanman;       // "client lanman auth"
    std::string error; // empty: success
    bool changed = false;
};
const std::string refused = "machine 127.0.0.1 rejected the password change: Error was : ";
const change changes[] = {
    {alice, false, "", true},
    {alice + "--no-extended", false, "", true},
    {alice + "--signing required", true, "", true},
    {alice + "--max-buffer 1200", false, "", true},
    {"--session 8300000182", false,
     "machine 127.0.0.1 rejected the session setup. Error was : Called name not present.\n"},
    {"--session ''", false,
     "machine 127.0.0.1 rejected the session setup. Error was : Call returned zero bytes (EOF).\n"},
    {"--smb 0x72=close", false,
     "machine 127.0.0.1 rejected the negotiate protocol. Error was : NT_STATUS_PIPE_BROKEN.\n"},
    {"--dialect 0xFFFF", false,
     "machine 127.0.0.1 rejected the negotiate protocol. Error was : "
     "NT_STATUS_INVALID_NETWORK_RESPONSE.\n"},
    {"--user alice:Another1", false,
     "Could not connect to machine 127.0.0.1: NT_STATUS_LOGON_FAILURE\n"},
    {"--user bob:OldPass1", true,
     "Could not connect to machine 127.0.0.1: NT_STATUS_LOGON_FAILURE\n"},

    // Expired, or to be changed: over an anonymous session.
    {"--user alice:OldPass1:0xC0000071", false, "", true},
    {"--user alice:OldPass1:0xC0000224 --no-extended", false, "", true},
    {"--user alice:OldPass1:0xC0000071 --user ::0xC0000022", false,
     "machine 127.0.0.1 rejected the session setup. Error was : NT_STATUS_ACCESS_DENIED.\n"},

    {alice + "--smb 0x75=0xC00000CC", false,
     "machine 127.0.0.1 rejected the tconX on the IPC$ share. Error was : "
     "NT_STATUS_BAD_NETWORK_NAME.\n"},

    // No account manager: the older protocol, if it is allowed.
    {alice + "--samr none", false,
     "SAMR connection to machine 127.0.0.1 failed. Error was NT_STATUS_OBJECT_NAME_NOT_FOUND, but "
     "LANMAN password changes are disabled\n"},
    {alice + "--samr nak", false,
     "SAMR connection to machine 127.0.0.1 failed. Error was NT_STATUS_NETWORK_ACCESS_DENIED, but "
     "LANMAN password changes are disabled\n"},
    {alice + "--samr none", true, "", true},
    {alice + "--samr nak", true, "", true},
    {alice + "--samr none --rap 86", true, refused + "RAP86: The specified password is invalid.\n"},
    {alice + "--samr none --smb 0x25=close", true,
     refused + "Call returned zero bytes (EOF).\n" + perhaps},
    {alice + "--samr none --smb 0x25=0", true,
     refused + "NT_STATUS_INVALID_NETWORK_RESPONSE.\n" + perhaps},

    // What the server says to the change.
    {alice + "--samr status=0xC000006C", true, refused + "Password restriction.\n"},
    {alice + "--samr fault=0x6F7", true, refused + "NT code 0x000006f7.\n"},
    {alice + "--samr status=0xC0000022", false,
     "SAMR connection to machine 127.0.0.1 failed. Error was NT_STATUS_ACCESS_DENIED, but LANMAN "
     "password changed are disabled\n"},
    {alice + "--samr status=0xC0000022", true, "", true},
    {alice + "--samr status=0xC0000022 --samr status=0xC000006A", true,
     "machine 127.0.0.1 rejected the (anonymous) password change: Error was : Wrong Password.\n"},

    // It has got the change, but nobody knows what it says.
    {alice + "--samr close", true, refused + "Pipe broken.\n" + perhaps},
    {alice + "--samr empty", true, refused + "Buffer too small.\n" + perhaps},
    {alice + "--samr signature", true, refused + "NT_STATUS_INVALID_NETWORK_RESPONSE.\n" + perhaps,
     true},
    {alice + "--samr lost=0xC0000022 --samr well", true,
     "machine 127.0.0.1 rejected the (anonymous) password change: Error was : Wrong Password.\n" +
         perhaps,
     true},
};

TEST_F(RemoteChange, OneTextSaysWhyThePasswordWasNotChanged) {
    const std::string done = "Password changed for user alice on 127.0.0.1.\n";
    for (const change &c : changes) {
        SCOPED_TRACE(c.server);
        serve(c.server);
        configure(c.lanman ? "client lanman auth = yes\n" : "");
        EXPECT_EQ(run("-s -r 127.0.0.1 alice"), c.error.empty() ? 0 : 1);
        EXPECT_EQ(err, c.error);
        EXPECT_EQ(out.ends_with(done), c.error.empty()) << out;
        const std::string seen = content(log);
        EXPECT_EQ(seen.find("password alice NewPass2\n") != seen.npos, c.changed) << seen;
        EXPECT_EQ(seen.find("fault"), seen.npos) << seen;
    }
}

TEST_F(RemoteChange, NobodyIsAskedWhoHasNoAddressOrDoesNotListen) {
    configure("name resolve order = lmhosts host\n");
    expect("-s -r 127.0.0.9 alice", 1, "",
           "Unable to connect to SMB server on machine 127.0.0.9. Error was : "
           "NT_STATUS_CONNECTION_REFUSED.\n");
    serve(alice);
    expect("-s -r no.such.host.invalid alice", 1, "",
           "Unable to find an IP address for machine no.such.host.invalid.\n");
    EXPECT_EQ(content(log), "");
}

TEST_F(RemoteChange, ASilentServerIsGivenUpAfterTwentySeconds) {
    const auto start_time = std::chrono::steady_clock::now();
    serve("--session silent");
    const pid_t session = start("-s -r 127.0.0.1 alice", "session");
    serve(alice + "--samr silent");
    const pid_t samr = start("-s -r 127.0.0.1 alice", "samr");
    EXPECT_EQ(wait_for(session), 1);
    EXPECT_EQ(wait_for(samr), 1);
    const auto seconds = std::chrono::steady_clock::now() - start_time;
    EXPECT_GE(seconds, std::chrono::seconds(20));
    EXPECT_LE(seconds, std::chrono::seconds(30)); // not twice, whatever else the machine does
    EXPECT_EQ(
        content(T + "/err-session"),
        "machine 127.0.0.1 rejected the session setup. Error was : Call timed out: server did "
        "not respond after 20000 milliseconds.\n");
    EXPECT_EQ(content(T + "/err-samr"), refused + "NT_STATUS_IO_TIMEOUT.\n" + perhaps);
}

TEST_F(RemoteChange, OtherUsersChangeTheirPasswordOnThisMachine) {
    chmod(T.c_str(), 0755);
    chmod((T + "/lan.conf").c_str(), 0644); // whatever the umask
    // The programs may stand where only root can look.
    std::filesystem::copy_file(tool, T + "/credtable");
    std::filesystem::copy_file(fake_server, T + "/fake_server");
    fake_server = T + "/fake_server";
    serve(alice);
    const std::string command = "setpriv --reuid=65534 --regid=65534 --clear-groups " + T +
                                "/credtable -c " + T + "/lan.conf -s -U alice < " + T + "/in > " +
                                T + "/out 2> " + T + "/err";
    EXPECT_EQ(system(command.c_str()), 0);
    EXPECT_EQ(content(T + "/out"), "Password changed for user alice\n");
    EXPECT_EQ(content(T + "/err"), "");
}

TEST_F(RemoteChange, TheDomainBelongsToTheLogonNotToTheUser) {
    configure("nsbridge separator = +\n");
    for (const std::string name : {"HOME\\alice", "HOME/alice", "HOME+alice"}) {
        serve(alice);
        expect("-s -r 127.0.0.1 '" + name + "'", 0,
               "Password changed for user " + name + " on 127.0.0.1.\n");
    }
}

// Without ZERIRO_PROG: a server that listens as real ones do.
TEST_F(RemoteChange, ItAlsoWorksOverTheNetwork) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(445);
    inet_pton(AF_INET, "127.0.0.77", &address.sin_addr);
    const unique_fd listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const int on = 1;
    setsockopt(listener.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    if (bind(listener.get(), reinterpret_cast<sockaddr *>(&address), sizeof address) ||
        listen(listener.get(), 5))
        GTEST_SKIP() << "something else listens";
    const std::string log = T + "/log";
    const pid_t server = fork();
    if (server == 0) {
        dup2(accept(listener.get(), nullptr, nullptr), 0);
        execl(fake_server.c_str(), "fake_server", "--user", "alice:OldPass1", "--log", log.c_str(),
              nullptr);
        _exit(1);
    }
    expect("-s -r 127.0.0.77 alice", 0, "Password changed for user alice on 127.0.0.77.\n");
    EXPECT_EQ(wait_for(server), 0);
    EXPECT_EQ(content(log), "logon alice NT_STATUS_OK\npassword alice NewPass2\n");
}

TEST_F(RemoteChange, TheLogHoldsNothingSecret) {
    serve(alice);
    EXPECT_EQ(run("-s -D 10 -r 127.0.0.1 alice"), 0);
    EXPECT_GT(out.size(), 1000u);
    std::vector<std::string> secrets = {"OldPass1", "NewPass2"};
    for (const std::string &password : {secrets[0], secrets[1]}) {
        std::array<uint8_t, 16> nt_hash, lm_hash;
        nt_lm_owf_gen(password, nt_hash, lm_hash);
        for (std::span<const uint8_t> bytes : {std::span<const uint8_t>(nt_hash), {lm_hash}})
            secrets.push_back(hex(bytes.first(7))); // a dump has 8 bytes in a row
        secrets.push_back(hex(bytes_of(password)));
    }
    std::string digits; // without the blanks between them
    std::ranges::copy_if(out, std::back_inserter(digits), [](char c) { return c != ' '; });
    strlower_m(digits);
    for (const std::string &secret : secrets)
        EXPECT_EQ((out + digits).find(secret), std::string::npos) << secret;
}

} // namespace
