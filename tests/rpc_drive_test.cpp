// The DCE/RPC client against fake_server, both as programs: all but the network is real.
#include "crypto/password_hash.h"
#include "passdb/secrets.h"
#include "run_tool.h"
#include "text/testing.h"

namespace {

struct RpcDrive : ToolTest {
    // What the drive answers to these lines.
    std::string drive(const std::string &environment, const std::string &arguments,
                      const std::string &lines) const {
        std::ofstream(T + "/lines") << lines;
        return output_of(environment + " " + programs + "/rpc_drive -c " + T + "/lan.conf " +
                         arguments + " < " + T + "/lines 2> " + T + "/log");
    }
    std::string ask(const std::string &binding, const std::string &interface,
                    const std::string &lines, const std::string &options = "") const {
        return drive("ZERIRO_PROG='" + programs + "/fake_server --user BOX$:MachPass0 " +
                         "--user alice:OldPass1 --log " + T + "/seen " + options + "'",
                     "-U alice%OldPass1 '" + binding + "' " + interface, lines);
    }
    void join_domain() { // this machine; the server knows its password
        use_files_of_tool();
        secrets_shutdown();
        ASSERT_TRUE(
            secrets_store_machine_password(secret("MachPass0"), lp_workgroup(), SEC_CHAN_WKSTA));
    }
    std::string seen() const { return content(T + "/seen"); }
};

} // namespace

TEST_F(RpcDrive, EchoComesBackOnEveryKindOfPipe) {
    for (const std::string flags :
         {"", "[,connect]", "[,sign]", "[,seal]", "[,sign,spnego]", "[,seal,spnego]"}) {
        EXPECT_EQ(ask("ncacn_np:127.0.0.1" + flags, "rpcecho",
                      "AddOne 41\nEchoData a%00b\nSinkData x*9000\nSourceData 3\nTestCall ab\n"
                      "TestCall2 5\nTestCall2 6\nTestSleep 0\nTestEnum 1 2 1\nTestEnum 2 1 2\n"
                      "TestSurrounding 1 2 3\nTestDoublePointer 5\nTestDoublePointer -\n"),
                  "ready\nok 42\nok a%00b\nok\nok %00%01%02\nok ab\nok 50 60\nok 70 80\nok 0\n"
                  "ok 1 2 1 2\nok 2 1 2 1 2\nok 1 2 3\nok 5\nok 0\n")
            << flags;
        EXPECT_EQ(seen().find("fault"), std::string::npos) << seen();
    }
}

TEST_F(RpcDrive, NamesAndSidsAreLookedUp) {
    EXPECT_EQ(ask("ncacn_np:127.0.0.1", "lsarpc",
                  "open_policy2 1\nlookup_names DOM%5Calice nobody\nlookup_names4 nobody\n"
                  "lookup_sids S-1-5-21-1-2-3-1000 S-1-1-0\n"),
              "ready\nok\n> S-1-5-21-1-2-3-1000 1 DOM\n> S-0-0 8 -\nok STATUS_SOME_UNMAPPED\n"
              "fail NT_STATUS_NONE_MAPPED\n"
              "> DOM alice 1\n> - - 8\nok STATUS_SOME_UNMAPPED\n");
}

TEST_F(RpcDrive, AMachineKeepsItsChain) {
    EXPECT_EQ(ask("ncacn_np:127.0.0.1", "netlogon",
                  "setup_creds BOX MachPass0 0x600fffff\nset_trust_password BOX MachPass0 Second1\n"
                  "set_trust_password BOX Second1 Third1\nsam_logon 3 DOM alice OldPass1\n"
                  "sam_logon 1 DOM alice OldPass1\nsam_network_logon DOM alice wrong\n"
                  "sam_network_logon DOM alice OldPass1\n"),
              "ready\nok 0x600fffff\nok\nok\nfail NT_STATUS_INVALID_INFO_CLASS\nok\n"
              "fail NT_STATUS_WRONG_PASSWORD\nok alice DOM\n");
    EXPECT_NE(seen().find("password BOX$ Third1\n"), std::string::npos) << seen();
}

TEST_F(RpcDrive, TheMachinesCredentialsProtectAPipe) {
    const std::string signed_pipe = "ncacn_np:127.0.0.1[,schannel]",
                      sealed_pipe = "ncacn_np:127.0.0.1[,schannel,seal]",
                      with_user = "ncacn_np:127.0.0.1[,schannel,seal,spnego]";
    EXPECT_EQ(ask(signed_pipe, "rpcecho", ""), "fail NT_STATUS_CANT_ACCESS_DOMAIN_INFO\n");
    join_domain();
    for (const std::string &binding : {signed_pipe, sealed_pipe, with_user}) {
        EXPECT_EQ(ask(binding, "rpcecho", "AddOne 41\nEchoData x*3\n"), "ready\nok 42\nok xxx\n");
        EXPECT_EQ(ask(binding, "netlogon", "sam_network_logon_ex DOM alice OldPass1\n"),
                  "ready\nok alice DOM\n");
        EXPECT_EQ(ask(binding, "rpcecho", "", "--flags 0x200fffff"),
                  "fail NT_STATUS_INVALID_NETWORK_RESPONSE\n");
    }
    EXPECT_EQ(seen().find("fault"), std::string::npos) << seen();
}

TEST_F(RpcDrive, AServerOfOurOwnIsStartedWithoutAShell) {
    const std::string with_blanks = T + "/a server; exit 3 $(touch " + "x)";
    std::filesystem::create_symlink(programs + "/fake_server", with_blanks);
    for (const std::string &path : {programs + "/fake_server", with_blanks})
        EXPECT_EQ(drive("SMB_PATH='" + path + "'", "local rpcecho", "AddOne 41\nEchoData x*9000\n"),
                  "ready\nok 42\nok " + std::string(9000, 'x') + "\n");
    EXPECT_EQ(drive("SMB_PATH='" + programs + "/fake_server --user x:y'", "local rpcecho", "")
                  .substr(0, 5),
              "fail ");

    // What it says arrives, however much it is, and nothing waits for it.
    std::ofstream(T + "/talks")
        << "#!/bin/sh\nhead -c 200000 /dev/zero | tr '\\0' y\necho \" $*\"\n"
        << "exec " << programs << "/fake_server >&-\n";
    chmod((T + "/talks").c_str(), 0755);
    EXPECT_EQ(drive("SMB_PATH=" + T + "/talks", "local rpcecho", "AddOne 41\n"), "ready\nok 42\n");
    const std::string log = content(T + "/log");
    EXPECT_EQ(std::ranges::count(log, 'y'), 200000);
    EXPECT_NE(log.find("y -F -S -d 1\n"), log.npos);
    EXPECT_NE(log.find("EOF from lansrvd stdout"), log.npos);
}

TEST_F(RpcDrive, NothingSecretIsLogged) {
    configure("  log level = 10\n");
    join_domain();
    EXPECT_EQ(
        ask("ncacn_np:127.0.0.1[,schannel]", "netlogon",
            "setup_creds BOX MachPass0 0x600fffff\nset_trust_password BOX MachPass0 NewPass2\n"
            "sam_logon 1 DOM alice OldPass1\nsam_logon 2 DOM alice OldPass1\n"),
        "ready\nok 0x600fffff\nok\nok\nok\n");
    const std::string log = content(T + "/log");
    EXPECT_NE(log.find("netr_LogonSamLogon"), log.npos);
    EXPECT_NE(log.find("NL_AUTH_MESSAGE"), log.npos);
    for (const std::string word : {"MachPass0", "OldPass1", "NewPass2"}) {
        EXPECT_EQ(log.find(word), log.npos) << word;
        std::string wide;
        for (char c : word)
            wide += std::string{c, '\0'};
        for (const std::string &digits : {hex(bytes_of(wide)), hex(nt_hash_of(word).bytes())})
            EXPECT_EQ(log.find(digits), log.npos) << word;
    }
}

TEST_F(RpcDrive, TextsAndTowers) {
    EXPECT_EQ(
        drive("", "",
              "binding srv[ep,Sign,foo,print]\ntower samr ncacn_ip_tcp:10.0.0.1[0]\n"
              "floors 0100010009040001020304\nbinding tcp:srv\n"),
        "ready\nok srv[ep,foo,sign,print]\nok 050013000d785734123412cdabef000123456789ac0100"
        "0200000013000d045d888aeb1cc9119fe808002b10486002000200000001000b0200000001000702000000"
        "01000904000a000001\n> IP:1.2.3.4\nok\nfail NT_STATUS_INVALID_PARAMETER\n");
}
