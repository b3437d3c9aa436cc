#include "base/debug.h"
#include "base/fault.h"
#include "base/testing.h"

#include <csignal>

namespace {

// Runs in the child of the death test: its log goes to where the test looks.
void log_to_stderr() {
    setup_logging_stdout();
    dup2(STDERR_FILENO, STDOUT_FILENO);
}

TEST(FaultDeathTest, PanicRunsTheActionAndEndsWithStatus1) {
    EXPECT_EXIT(
        {
            log_to_stderr();
            fault_configure({.panic_action = [] { return "echo acted >&2; exit 3"; }});
            smb_panic("no more");
        },
        testing::ExitedWithCode(1),
        "PANIC \\(pid [0-9]+\\): no more\nBACKTRACE: (.|\n)*calling panic action(.|\n)*acted\n"
        "smb_panic\\(\\): action returned status 3\nCan not dump core: corepath not set up\n");
}

TEST(FaultDeathTest, CoreFilesCanBeForbidden) {
    EXPECT_EXIT(
        {
            log_to_stderr();
            fault_configure({.enable_core_files = false});
            smb_panic("no more");
        },
        testing::ExitedWithCode(1), "core file administratively disabled");
}

TEST(FaultDeathTest, FatalSignalIsAPanic) {
    EXPECT_EXIT(
        {
            log_to_stderr();
            fault_setup(nullptr);
            raise(SIGSEGV);
        },
        testing::ExitedWithCode(1), "INTERNAL ERROR: Signal 11 in pid (.|\n)*internal error");
}

TEST(FaultDeathTest, ASecondFatalSignalEndsTheReport) {
    EXPECT_EXIT(
        {
            fault_setup(nullptr);
            fault_configure({.panic_action = []() -> std::string {
                raise(SIGSEGV);
                _exit(2);
            }});
            raise(SIGSEGV);
        },
        testing::ExitedWithCode(1), "");
}

TEST(FaultDeathTest, PreparedDirectoryReceivesTheCore) {
    const std::string directory = test_directory();
    EXPECT_EXIT(
        {
            log_to_stderr();
            debug_level[0] = 3;
            fault_configure({.log_directory = directory});
            dump_core_setup("fault_test");
            smb_panic("no more");
        },
        testing::KilledBySignal(SIGABRT), "dumping core in .*/cores/fault_test\n");
}

} // namespace
