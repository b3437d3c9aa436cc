#include "base/testing.h"
#include "nsbridge/nsbclient.h"
#include "nsbridge/nsbridged.h"
#include "nsbridge/testing.h"

#include <chrono>

using commands = std::vector<uint32_t>;

static nsbcErr ping() { return nsbcRequestResponse(NSBR_CMD_PING); }

TEST(Nsbridged, TheFirstRequestSetsTheConnectionUp) {
    bridge_daemon daemon(false);
    daemon.answer(NSBR_CMD_PING, {});
    EXPECT_EQ(ping(), NSBC_ERR_SUCCESS);
    ASSERT_EQ(daemon.commands(), (commands{0, 48, 37}));
    for (const bridge_request &request : daemon.log()) {
        const uint32_t set_up = request.command == NSBR_CMD_PING ? 0 : 0x800;
        std::string expected;
        for (uint32_t word : {2096u, request.command, 0u, uint32_t(getpid()), set_up, 0u})
            expected += bridge_number(word);
        expected.resize(2096);
        EXPECT_EQ(request.record, expected) << request.command;
    }
}

TEST(Nsbridged, WithoutADaemonRequestsFailAtOnce) {
    const nsbridged_place before = std::exchange(nsbridged, {"/nonexistent/.nsbridged", 1000});
    nsbridge_close_sock();
    errno = 0;
    EXPECT_EQ(ping(), NSBC_ERR_NSBRIDGE_NOT_AVAILABLE);
    EXPECT_EQ(errno, ENOENT);
    nsbridged = before;
}

TEST(Nsbridged, AnotherInterfaceVersionIsNoDaemon) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_INTERFACE_VERSION, {.fields = {{8, bridge_number(22)}}});
    EXPECT_EQ(ping(), NSBC_ERR_NSBRIDGE_NOT_AVAILABLE);
    EXPECT_EQ(daemon.commands(), commands{0});
}

TEST(Nsbridged, TheEnvironmentTurnsItOff) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_PING, {});
    setenv("_NO_NSBRIDGED", "1", 1);
    EXPECT_EQ(ping(), NSBC_ERR_DOMAIN_NOT_FOUND);
    EXPECT_EQ(daemon.commands(), commands{});
    setenv("_NO_NSBRIDGED", "0", 1);
    EXPECT_EQ(ping(), NSBC_ERR_SUCCESS);
    unsetenv("_NO_NSBRIDGED");
}

// The socket and its directory must be root's or the caller's, and no links.
TEST(Nsbridged, OnlyATrustedSocketIsConnected) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_PING, {});
    const std::string good = nsbridged.directory, bad = test_directory();
    const auto answers = [](const std::string &directory) {
        nsbridge_close_sock();
        nsbridged.directory = directory;
        return ping() == NSBC_ERR_SUCCESS;
    };
    EXPECT_TRUE(answers(good));

    std::filesystem::create_directory_symlink(good, bad + "/link");
    EXPECT_FALSE(answers(bad + "/link"));
    std::filesystem::create_symlink(good + "/pipe", bad + "/pipe");
    EXPECT_FALSE(answers(bad));
    std::filesystem::remove(bad + "/pipe");
    close(creat((bad + "/pipe").c_str(), 0600));
    EXPECT_FALSE(answers(bad));
    EXPECT_FALSE(answers(good + std::string(100, '/'))); // the system would cut the path
    if (geteuid() == 0) {
        ASSERT_EQ(lchown((good + "/pipe").c_str(), 1, 1), 0);
        EXPECT_FALSE(answers(good));
        ASSERT_EQ(lchown((good + "/pipe").c_str(), 0, 0), 0);
        ASSERT_EQ(chown(good.c_str(), 1, 1), 0);
        EXPECT_FALSE(answers(good));
    }
}

TEST(Nsbridged, ARestartOfTheDaemonGoesUnnoticed) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_PING, {.then = bridge_answer::closes_after});
    EXPECT_EQ(ping(), NSBC_ERR_SUCCESS);
    EXPECT_EQ(ping(), NSBC_ERR_SUCCESS);
    EXPECT_EQ(daemon.commands(), (commands{0, 48, 37, 0, 48, 37}));
}

TEST(Nsbridged, ExtraDataTravelBothWaysWhole) {
    bridge_daemon daemon;
    const std::string much(300'000, 'x');
    daemon.answer(NSBR_CMD_SID_ALIASES, {.extra = much});
    nsbr_request_record request;
    request.extra = secret(much);
    nsbr_response_record response;
    ASSERT_EQ(nsbcRequestResponse(NSBR_CMD_SID_ALIASES, request, &response), NSBC_ERR_SUCCESS);
    EXPECT_TRUE(response.extra.text() == much);
    EXPECT_TRUE(daemon.log().back().extra == much);
}

TEST(Nsbridged, HalfAnAnswerIsNone) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_PING, {.fields = {{0, bridge_number(UINT32_MAX)}, {8, "some"}},
                                  .extra = "more",
                                  .then = bridge_answer::closes_after});
    nsbr_response_record response;
    EXPECT_EQ(nsbcRequestResponse(NSBR_CMD_PING, {}, &response), NSBC_ERR_NSBRIDGE_NOT_AVAILABLE);
    EXPECT_TRUE(all_zero(response.bytes()));
    EXPECT_TRUE(response.extra.empty());
    EXPECT_EQ(std::ranges::count(daemon.commands(), NSBR_CMD_PING), 10);
}

TEST(Nsbridged, ADaemonThatSaysTooMuchIsGivenUp) {
    bridge_daemon daemon(false);
    daemon.answer(NSBR_CMD_PRIV_PIPE_DIR, // one byte more than announced
                  {.fields = {{0, bridge_number(NSBR_RESPONSE_SIZE)}}, .extra = "x"});
    EXPECT_EQ(ping(), NSBC_ERR_NSBRIDGE_NOT_AVAILABLE);
    EXPECT_EQ(std::ranges::count(daemon.commands(), NSBR_CMD_PRIV_PIPE_DIR), 10);
}

TEST(Nsbridged, ASilentDaemonIsGivenUpAfterSevenSlicesOfFiveSeconds) {
    using namespace std::chrono;
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_INTERFACE_VERSION, {.then = bridge_answer::silent});
    nsbridged.second_ms = 2;
    const auto start = steady_clock::now();
    EXPECT_EQ(ping(), NSBC_ERR_NSBRIDGE_NOT_AVAILABLE);
    EXPECT_GE(steady_clock::now() - start, 70ms);
    EXPECT_EQ(daemon.commands(), commands{0}); // within the set-up nothing is tried again
}

TEST(Nsbridged, ADaemonThatReadsNothingIsGivenUpToo) {
    using namespace std::chrono;
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_PING, {.then = bridge_answer::deaf});
    ASSERT_EQ(ping(), NSBC_ERR_SUCCESS);
    nsbr_request_record request;
    request.extra = secret(size_t(4'000'000)); // more than waits on its way
    nsbridged.second_ms = 2;
    const auto start = steady_clock::now();
    EXPECT_EQ(nsbcRequestResponse(NSBR_CMD_SID_ALIASES, request), NSBC_ERR_NSBRIDGE_NOT_AVAILABLE);
    EXPECT_GE(steady_clock::now() - start, 70ms);
}

TEST(Nsbridged, ADaemonThatAcceptsNobodyIsGivenUpAfterThirtySeconds) {
    using namespace std::chrono;
    const std::string directory = test_directory();
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    strcpy(address.sun_path, (directory + "/pipe").c_str());
    const auto *any = reinterpret_cast<const sockaddr *>(&address);
    const unique_fd listener(socket(AF_UNIX, SOCK_STREAM, 0));
    ASSERT_EQ(bind(listener.get(), any, sizeof address), 0);
    ASSERT_EQ(listen(listener.get(), 0), 0);
    const unique_fd first(socket(AF_UNIX, SOCK_STREAM, 0)); // fills the queue
    ASSERT_EQ(sys_connect(first.get(), any), 0);

    const nsbridged_place before = std::exchange(nsbridged, {directory, 2});
    nsbridge_close_sock();
    const auto start = steady_clock::now();
    EXPECT_EQ(ping(), NSBC_ERR_NSBRIDGE_NOT_AVAILABLE);
    EXPECT_GE(steady_clock::now() - start, 60ms);
    nsbridged = before;
}

TEST(Nsbridged, PrivilegedRequestsNeedASocketOfTheirOwn) {
    for (bool offered : {true, false}) {
        bridge_daemon daemon(offered);
        daemon.answer(NSBR_CMD_ALLOCATE_UID, {});
        daemon.answer(NSBR_CMD_PING, {});
        EXPECT_EQ(nsbcRequestResponsePriv(NSBR_CMD_ALLOCATE_UID),
                  offered ? NSBC_ERR_SUCCESS : NSBC_ERR_NSBRIDGE_NOT_AVAILABLE);
        EXPECT_EQ(ping(), NSBC_ERR_SUCCESS);
        for (const bridge_request &request : daemon.log())
            EXPECT_EQ(request.privileged, offered && !request.get(16)) << request.command;
    }
}

TEST(Nsbridged, AChildMakesItsOwnConnection) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_PING, {});
    EXPECT_EQ(ping(), NSBC_ERR_SUCCESS);
    in_child([] { EXPECT_EQ(ping(), NSBC_ERR_SUCCESS); });
    EXPECT_EQ(ping(), NSBC_ERR_SUCCESS);
    EXPECT_EQ(daemon.commands(), (commands{0, 48, 37, 0, 48, 37, 37}));
}

TEST(Nsbridged, TheStandardDescriptorsStayFree) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_PING, {});
    in_child([] {
        close(STDIN_FILENO);
        EXPECT_EQ(ping(), NSBC_ERR_SUCCESS);
        EXPECT_EQ(fcntl(STDIN_FILENO, F_GETFD), -1);
    });
}

TEST(Nsbridged, StatusesHaveNames) {
    EXPECT_STREQ(nss_err_str(NSS_STATUS_UNAVAIL), "NSS_STATUS_UNAVAIL");
    EXPECT_STREQ(nss_err_str(-2), "NSS_STATUS_TRYAGAIN");
    EXPECT_STREQ(nss_err_str(2), "UNKNOWN RETURN CODE!!!!!!!");
    EXPECT_STREQ(nsbcErrorString(NSBC_ERR_PWD_CHANGE_FAILED), "NSBC_ERR_PWD_CHANGE_FAILED");
    EXPECT_STREQ(nsbcErrorString(nsbcErr(14)), "unknown nsbcErr value");
    EXPECT_STREQ(nsbcErrorString(nsbcErr(-1)), "unknown nsbcErr value");
}
