#pragma once
// Runs the scripts by which the administrator keeps Unix users and groups in step with the account
// database.
#include <initializer_list>
#include <optional>
#include <string>

struct script_name {
    const char *macro; // "%u"
    std::string name;
    bool unchanged = false; // else characters that mean something to a shell become "_"
};

// A user's name for a script: in lower case. A name with bytes that the unix charset lacks stays as
// it is, and no script is run for it: in lower case it may be another user's.
std::string script_user_name(const std::string &name);

// Puts the names into the command and runs it. None when there is no command, or when a name could
// be taken for something else on a command line: one that begins with "-" or holds a blank, a quote
// or a control character. The log line begins with caller.
std::optional<int> run_admin_script(const char *caller, std::string command,
                                    std::initializer_list<script_name> names, int *outfd = nullptr);
