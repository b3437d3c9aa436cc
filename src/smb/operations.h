#pragma once
// The operations of this room by name, for tests/smb_drive.cpp, the tests and the fuzzer.
//
// An operation is called as the function is, without `cli_`, connection and outputs. Its answer has
// a line "> FIELD ..." for each element of a list, then "ok FIELD ..." with all other results, or
// "fail", with the status where the function gives one. Numbers are decimal, texts as encode_word
// writes them, bytes hexadecimal; "-" is an empty one.
#include "smb/client.h"
#include "text/testing.h"

using smb_operation = std::function<std::string(cli_state *cli, const words &args)>;
const std::map<std::string, smb_operation> &smb_operations();

// The answer to a line, without its line end; "fail" for an unknown operation.
std::string smb_operate(cli_state *cli, std::string_view line);
