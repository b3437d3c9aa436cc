#pragma once
// The syntax of "lan.conf" and of every other file of sections and parameters. What names and
// values mean is the caller's business.
#include <functional>
#include <string>
#include <string_view>

// Calls back for each "[name]" and each "name = value", in the order of the file. False when the
// file cannot be read or is larger than 16 MiB, its syntax is wrong or a callback gives false; what
// was called back by then stays. A callback may parse another file.
//
// Lines that end in a backslash go on in the next one. "#" and ";" begin a comment only as the
// first character of a line. Lines without "=" are logged and left out.
bool pm_process(
    const std::string &file_name, const std::function<bool(std::string_view section)> &section_fn,
    const std::function<bool(std::string_view name, std::string_view value)> &parameter_fn);
