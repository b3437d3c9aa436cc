#pragma once
// Passwords from a terminal or a descriptor. They go straight into the wiping buffer.
#include "base/secret.h"

#include <optional>

// One line of at most 255 characters without its newline, read byte by byte, so that nothing behind
// it is taken. The rest of a longer line is the next reading; the end of input gives an empty one.
// None: the descriptor cannot be read, or is a terminal that was closed.
std::optional<secret> read_line(int fd);

// Prompts on the terminal and reads without echo; without a terminal, prompts on standard error and
// reads standard input. An interrupt ends the process with status 1. The rest of a longer line is
// dropped on a terminal. None: the input cannot be read, or ends before a line begins.
std::optional<secret> rep_getpass(const char *prompt);
