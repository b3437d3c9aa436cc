// An SMB server without a network: it serves the connection that is its standard input, as programs
// of the suite start it when ZERIRO_PROG names it.
//
//   fake_server [--user NAME:PASSWORD[:STATUS]]... [--signing off|on|required] [--no-extended]
//               [--max-buffer N] [--dialect N] [--session HEX] [--rap N] [--delay MS]
//               [--smb COMMAND=WHAT]... [--samr WHAT]... [--flags N] [--answers FILE]
//               [--requests FILE] [--log FILE]
//
// Behind the pipes "rpcecho", "lsarpc", "netlogon" and "epmapper" stands the domain of
// rpc/test_domain.h; machines are users like "BOX$". --flags are what it offers to machines.
//
// STATUS, a number, is what the user is told after the right password; that of the user "" is told
// to anonymous ones. --session is the answer to a NetBIOS session request, or "silent", --rap that
// to a right password change over the old protocol. --delay holds back every answer.
//
// --smb tells what comes instead of the answer to an SMB command: a status, "close" or "silent".
// --samr does so for the account manager, which stands behind the pipe "samr": "none" (no such
// pipe), "nak" (the bind is refused), "status=N" (the change is refused), "fault=N", "signature"
// (one bit of the answer is wrong), "empty" (an answer without a result), "lost=N" (the change is
// made, but the pipe gives this status), "close" or "silent".
// Given several times, each is for one opening of the pipe, the last for all that follow.
//
// --answers has a line for each request after the tree connect, as fake_smb::script tells; what
// came goes to the file of --requests, in the same form without the status.
//
// The log gets a line for each logon ("logon USER STATUS"), each new password ("password USER NEW")
// and each fault of the client ("fault TEXT").
#include "base/debug.h"
#include "base/frame.h"
#include "base/util_file.h"
#include "rpc/test_domain.h"
#include "smb/testing.h"
#include "text/str_list.h"
#include "text/testing.h"

#include <cstdio>
#include <cstdlib>
#include <deque>
#include <fstream>
#include <functional>

static uint32_t number(const std::string &text) {
    return uint32_t(strtoul(text.c_str(), nullptr, 0));
}

// What ends the connection, or leaves the client waiting. Other words: nothing.
static void leave(const std::string &what) {
    char ignored[4096];
    while (what == "silent" && sys_read(0, ignored, sizeof ignored) > 0)
        ;
    if (what == "close" || what == "silent")
        _exit(0);
}

struct no_result : samr_ChangePasswordUser2 {
    static void ndr_out(auto &, auto &) {}
};

static void spoil(rpc_peer &peer, const std::string &what) {
    constexpr uint8_t response = 2, bind_ack = 12, bind_nak = 13;
    const std::string name = what.substr(0, what.find('='));
    const uint32_t value = number(what.substr(std::min(name.size() + 1, what.size())));
    if (name == "status" || name == "fault" || name == "close" || name == "silent")
        peer.on<samr_ChangePasswordUser2>(ndr_table_samr, [=](samr_ChangePasswordUser2 &call) {
            leave(name);
            if (name == "fault")
                throw rpc_fault{value};
            call.out.result = NTSTATUS{value};
        });
    if (name == "empty")
        peer.on<no_result>(ndr_table_samr, [](no_result &) {});
    peer.tamper = [=](DATA_BLOB &packet) {
        if (name == "lost" && packet[2] == response)
            throw fake_trans_reply{.status = value};
        if (name == "signature" && packet[2] == response)
            packet.back() ^= 1;
        if (name == "nak" && packet[2] == bind_ack)
            packet = {5, 0, bind_nak, 3, 16, 0, 0, 0, 20, 0, 0, 0, packet[12], 0, 0, 0, 0, 0, 0, 0};
    };
}

int main(int argc, char **argv) {
    hmem_frame frame;
    debug_level[DEBUG_ALL] = -1;
    fake_profile profile;
    std::map<uint8_t, std::string> commands;
    std::deque<std::string> samr;
    uint32_t flags = 0x600FFFFF;
    std::ofstream log, requests;
    std::optional<std::vector<std::string>> answers;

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
        {"--dialect", [&](const std::string &text) { profile.dialect = uint16_t(number(text)); }},
        {"--session",
         [&](const std::string &text) {
             leave(text);
             profile.session_answer = unhex(text);
         }},
        {"--rap", [&](const std::string &text) { profile.rap_status = uint16_t(number(text)); }},
        {"--delay", [&](const std::string &text) { profile.delay = number(text); }},
        {"--smb",
         [&](const std::string &text) {
             commands[uint8_t(number(text))] = text.substr(text.find('=') + 1);
         }},
        {"--samr", [&](const std::string &text) { samr.push_back(text); }},
        {"--flags", [&](const std::string &text) { flags = number(text); }},
        {"--answers", [&](const std::string &text) { answers = file_lines_load(text); }},
        {"--requests", [&](const std::string &text) { requests.open(text); }},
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
    server.log = [&](const std::string &line) {
        const std::string_view mark = "request ";
        if (line.starts_with(mark))
            requests << line.substr(mark.size()) << '\n' << std::flush;
        else
            log << line << '\n' << std::flush;
    };
    if (answers)
        server.script(*answers);
    for (const auto &[command, what] : commands)
        server.on(command, [what = what](const fake_request &) -> std::vector<fake_reply> {
            leave(what);
            return {{.status = number(what)}};
        });
    test_domain domain(server.profile.users);
    domain.negotiate_flags = flags;
    const auto pipe = [&](const std::string &spoilt) -> fake_pipe {
        auto peer = std::make_shared<rpc_peer>(&server.profile.users);
        domain.serve(*peer);
        spoil(*peer, spoilt);
        return [&server, peer](std::span<const uint8_t> message) {
            DATA_BLOB answer = peer->take(message);
            for (const std::string &fault : str_list_make(std::exchange(peer->faults, ""), "\n"))
                server.log("fault " + fault);
            return answer;
        };
    };
    for (const char *name : {"rpcecho", "lsarpc", "netlogon", "epmapper"})
        server.on_pipe(name, [&] { return pipe("well"); });
    if (samr.empty())
        samr = {"well"};
    if (samr.front() != "none")
        server.on_pipe("samr", [&] {
            const std::string what = samr.front();
            if (samr.size() > 1)
                samr.pop_front();
            return pipe(what);
        });
    return server.serve(0);
}
