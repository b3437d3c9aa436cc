#pragma once
// The end of the process after an internal error.
#include <functional>
#include <string>

// Settings of the configuration, handed over after each load.
struct fault_settings {
    // Gives a shell command that is run before the end, or nothing.
    std::function<std::string()> panic_action = {};
    bool enable_core_files = true;
    std::string log_directory = {}; // holds the core directory when there is no "log file"
};
void fault_configure(fault_settings settings);

// Logs the reason and the call stack, runs the panic action and ends the process: with a core
// file when dump_core_setup has prepared a place for it, else with status 1.
[[noreturn]] void smb_panic(const char *reason);

void log_stack_trace();
[[noreturn]] void dump_core();
void dump_core_setup(const char *program);

// Turns SIGSEGV, SIGBUS and SIGABRT into panics. The callback is never called.
void fault_setup(void (*callback)(void *));
