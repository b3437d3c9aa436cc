#pragma once
// Passwords from a terminal or a descriptor. They go straight into the wiping buffer.
#include "base/secret.h"

#include <optional>

inline constexpr size_t longest_password = 255;

// One line without its newline, read byte by byte, so that nothing behind it is taken. The end of
// input gives an empty one, or none if end_is_empty is false. None and EMSGSIZE: the line is longer
// than a password. None otherwise: the descriptor cannot be read, or is a terminal that was closed.
std::optional<secret> read_line(int fd, bool end_is_empty = true);

// Prompts on the terminal and reads without echo; without a terminal, prompts on standard error and
// reads standard input. An interrupt ends the process with status 1. None and EMSGSIZE as above; on
// a terminal the line is dropped then. None otherwise: the input cannot be read, or ends before a
// line begins.
std::optional<secret> rep_getpass(const char *prompt);
