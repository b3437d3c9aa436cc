#pragma once
// The text password file while somebody reads or changes it. Its lines: passdb/cred_table.h.
#include "base/system.h"
#include "passdb/cred_table.h"

// The text, and as long as the file is open for changes its descriptor and its lock. The lock
// vanishes with any descriptor of the file that the process closes: open it once at a time.
struct password_file {
    enum mode { read, change, update }; // update makes a missing file, and so does read

    unique_fd fd;
    secret text;
    size_t next = 0; // where the next line begins

    password_file() = default;
    password_file(password_file &&) = default;
    ~password_file();
};

// None and errno when the file can't be had.
std::optional<password_file> startsmbfilepwent(const std::string &path, password_file::mode mode);

// The next line that is neither empty nor a comment, with its newline; none at the end. The log
// calls it by the name of the operation.
std::string_view next_line(password_file &file, const char *operation);
std::optional<cred_table> getsmbfilepwent(password_file &file); // of the next line that is one
