// An SMB server without a network: it serves the connection that is its standard input, as programs
// of the suite start it when ZERIRO_PROG names it.
//
//   fake_server [--user NAME:PASSWORD[:STATUS]]... [--signing off|on|required] [--no-extended]
//               [--max-buffer N] [--session HEX] [--rap N] [--log FILE]
//
// STATUS, a number, is what the user is told after the right password; --session is the answer to a
// NetBIOS session request, --rap that to a right password change over the old protocol. FILE gets a
// line for each logon ("logon USER STATUS"), each new password ("password USER NEW") and each fault
// of the client ("fault TEXT").
#include "base/debug.h"
#include "base/frame.h"
#include "smb/testing.h"
#include "text/testing.h"

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <functional>

static uint32_t number(const std::string &text) {
    return uint32_t(strtoul(text.c_str(), nullptr, 0));
}

int main(int argc, char **argv) {
    hmem_frame frame;
    debug_level[DEBUG_ALL] = -1;
    fake_profile profile;
    std::ofstream log;

    const std::map<std::string, std::function<void(const std::string &)>> options = {
        {"--user",
         [&](const std::string &text) {
             const size_t name = text.find(':'), last = text.rfind(":0x");
             if (name == std::string::npos)
                 return;
             test_account &user = profile.users[text.substr(0, name)];
             user.password = text.substr(name + 1, last == text.npos ? last : last - name - 1);
             if (last != text.npos)
                 user.status = NTSTATUS{number(text.substr(last + 1))};
         }},
        {"--signing",
         [&](const std::string &text) {
             profile.security = text == "required" ? 0xF : text == "on" ? 7 : 3;
         }},
        {"--max-buffer", [&](const std::string &text) { profile.max_buffer = number(text); }},
        {"--session", [&](const std::string &text) { profile.session_answer = unhex(text); }},
        {"--rap", [&](const std::string &text) { profile.rap_status = uint16_t(number(text)); }},
        {"--log", [&](const std::string &text) { log.open(text, std::ios::app); }},
        {"-d", [](const std::string &) {}},
    };
    for (int i = 1; i < argc; i++) {
        const std::string name = argv[i];
        if (name == "--no-extended") {
            profile.capabilities &= 0x7FFFFFFF;
        } else if (name == "-F" || name == "-S") {
        } else if (const auto option = options.find(name);
                   option != options.end() && i + 1 < argc) {
            option->second(argv[++i]);
        } else {
            fprintf(stderr, "fake_server: unknown option %s\n", argv[i]);
            return 2;
        }
    }

    fake_smb server(profile);
    server.log = [&](const std::string &line) { log << line << std::endl; };
    return server.serve(0);
}
