#pragma once
// Asking for passwords, and handing the change to the side that carries it out.
#include "base/ntstatus.h"
#include "base/secret.h"

#include <cstdint>
#include <cstdio>
#include <optional>
#include <string>

class tool_services;

// A text for the user. Flushed at once: log lines reach the same outputs by another way.
void say(FILE *out, const std::string &text);

// None: the input cannot be read, or is longer than a password, which get_pass reports. The end of
// standard input is an empty password, or none if end_is_empty is false.
std::optional<secret> stdin_new_passwd(bool end_is_empty = true);
std::optional<secret> get_pass(const char *prompt, bool from_stdin, bool end_is_empty = true);

// Read twice; none when a reading fails, or when the two differ or hold a zero byte, which has been
// reported then. end_is_empty is for the first reading.
std::optional<secret> prompt_new_password(bool from_stdin, bool end_is_empty = true);

// Changes the password on `machine`, or here when there is none, and prints what comes back.
NTSTATUS dispatch_password_change(tool_services &services,
                                  const std::optional<std::string> &machine,
                                  const std::string &user,
                                  const std::optional<secret> &old_password,
                                  const std::optional<secret> &new_password, uint32_t flags);
