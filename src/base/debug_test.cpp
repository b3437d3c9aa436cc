#include "base/debug.h"
#include "base/testing.h"
#include "base/util_file.h"

#include <cerrno>
#include <unistd.h>

namespace {

class DebugTest : public testing::Test {
  protected:
    DebugTest() {
        gfree_debugsyms();
        debug_set_logfile(log_);
        debug_settings plain;
        plain.loaded = true;
        plain.timestamp = false;
        debug_configure(plain);
    }
    ~DebugTest() override {
        gfree_debugsyms();
        dup2(saved_stderr_, STDERR_FILENO); // a log that is opened again takes its place
        close(saved_stderr_);
    }
    std::string logged() { return file_load(log_).value_or(""); }

    const std::string log_ = test_directory() + "/log";
    int saved_stderr_ = dup(STDERR_FILENO);
};

TEST_F(DebugTest, LevelLists) {
    struct {
        const char *text;
        bool result;
        int all, passdb, auth;
    } cases[] = {
        {"3 passdb:10 auth:5", true, 3, 10, 5},
        {"passdb:7", true, 1, 7, 0},
        {"10x", true, 10, 0, 0},
        {"2 passdb:4 auth", false, 2, 4, 0},
        {"2 passdb: auth:5", false, 2, 0, 0},
        {"", false, 1, 0, 0},
    };
    for (const auto &c : cases) {
        gfree_debugsyms();
        EXPECT_EQ(c.result, debug_parse_levels(c.text)) << c.text;
        EXPECT_EQ(c.all, debug_level[DEBUG_ALL]) << c.text;
        EXPECT_EQ(c.passdb, debug_level[DEBUG_PASSDB]) << c.text;
        EXPECT_EQ(c.auth, debug_level[DEBUG_AUTH]) << c.text;
    }
    AllowDebugChange = false;
    EXPECT_TRUE(debug_parse_levels("9 nonsense"));
    AllowDebugChange = true;
    EXPECT_EQ(1, debug_level[0]);
}

TEST_F(DebugTest, OwnLevelOfAClassDecides) {
    debug_level[0] = 5;
    EXPECT_TRUE(debug_enabled(DEBUG_PASSDB, 5)); // no classes yet
    debug_parse_levels("passdb:2");
    EXPECT_EQ(5, debug_level[0]);
    EXPECT_TRUE(debug_enabled(DEBUG_PASSDB, 2));
    EXPECT_FALSE(debug_enabled(DEBUG_PASSDB, 3));
    EXPECT_TRUE(debug_enabled(DEBUG_AUTH, 5));
    EXPECT_FALSE(debug_enabled(DEBUG_AUTH, 6));
    debug_level[0] = -1;
    EXPECT_TRUE(debug_enabled(DEBUG_AUTH, 0));
    debug_level[0] = 5000;
    EXPECT_FALSE(debug_enabled(DEBUG_ALL, 1001));
}

TEST_F(DebugTest, UnknownClassIsAdded) {
    EXPECT_TRUE(debug_parse_levels("foo:4"));
    EXPECT_EQ("debug_lookup_classname(foo): Unknown class\n", logged());
    EXPECT_STREQ("foo", debug_classname_from_index(20));
    EXPECT_EQ(4, debug_level[20]);
    EXPECT_EQ(nullptr, debug_classname_from_index(21));
    EXPECT_NE(std::string::npos, debug_list_class_names_and_levels().find(" kvs:1 "));
}

TEST_F(DebugTest, LinesAreWrittenWhole) {
    errno = ENOENT;
    DEBUG(0, "one ");
    EXPECT_EQ("", logged());
    DEBUG_MORE(0, "line\n%s", std::string(2000, 'x').c_str());
    EXPECT_EQ("one line\n" + std::string(1023, 'x') + " +>\n", logged());
    dbgflush();
    EXPECT_EQ("one line\n" + std::string(1023, 'x') + " +>\n" + std::string(977, 'x'), logged());
    EXPECT_EQ(ENOENT, errno);
}

TEST_F(DebugTest, Headers) {
    debug_settings settings;
    settings.class_name = true;
    debug_configure(settings);
    DEBUG_CLASS(DEBUG_AUTH, 1, "a\nb\n");
    std::string text = logged();
    EXPECT_EQ('[', text[0]);
    EXPECT_NE(std::string::npos, text.find(",  1, class=auth] ")) << text;
    EXPECT_NE(std::string::npos, text.find("(TestBody)\n  a\n  b\n")) << text;
}

TEST_F(DebugTest, AssertionsNameThePlaceThatMadeThem) {
    debug_configure({});
    const std::string line = std::to_string(__LINE__ + 1);
    log_assertion(DEBUG_AUTH, "1 > 2");
    const std::string text = logged(), place = "base/debug_test.cpp";
    EXPECT_NE(text.npos,
              text.find("] " + place + ":" + line + "(TestBody)\n  PANIC: assert failed at " +
                        place + "(" + line + "): 1 > 2\n"))
        << text;
}

TEST_F(DebugTest, StandardOutputHasNoHeaders) {
    debug_configure({});
    testing::internal::CaptureStdout();
    setup_logging_stdout();
    DEBUG(1, "to the terminal\n");
    DEBUG(2, "too detailed\n");
    EXPECT_EQ("to the terminal\n", testing::internal::GetCapturedStdout());
}

TEST_F(DebugTest, LogThatCannotBeReplacedGoesOn) {
    DEBUG(0, "before\n");
    debug_settings settings = debug_current_settings();
    settings.log_file = "/nonexistent/log";
    debug_configure(settings);
    EXPECT_FALSE(reopen_logs());
    DEBUG(0, "after\n");
    EXPECT_EQ("before\nUnable to open new log file /nonexistent/log: No such file or directory\n"
              "after\n",
              logged());
}

TEST_F(DebugTest, LargeLogIsMovedAway) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root's logs are moved";
    debug_settings settings = debug_current_settings();
    settings.max_log_size = 1;
    debug_configure(settings);
    for (int i = 0; i < 101; i++)
        DEBUG(0, "%s\n", std::string(20, 'x').c_str());
    EXPECT_EQ(99u * 21, file_load(log_ + ".old")->size());
    EXPECT_EQ(2u * 21, logged().size());
}

} // namespace
