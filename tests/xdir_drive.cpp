// Works on a directory database by hand and for tests: xdir_drive [-r] [-m MODULES] FILE
//
// Each line of the standard input is a command; its output ends with "= CODE MESSAGE".
//   ldif                 applies the record that follows, up to its blank line
//   base DN              sets the base of searches and the record that `rename` moves
//   search SCOPE FILTER  0 base, 1 one level, 2 subtree
//   rename DN            renames the base record
//   start commit cancel  a transaction
#include "xdir/xdir.h"

#include <getopt.h>
#include <iostream>

static std::string read_record() {
    std::string text;
    for (std::string line; std::getline(std::cin, line) && !line.empty();)
        text += line + "\n";
    return text;
}

static int apply(xdir_context &dir, const xdir_ldif &ldif) {
    switch (ldif.changetype) {
    case XDIR_CHANGETYPE_MODIFY:
        return xdir_modify(dir, ldif.msg);
    case XDIR_CHANGETYPE_DELETE:
        return xdir_delete(dir, *ldif.msg.dn);
    }
    return xdir_add(dir, ldif.msg);
}

static int search(xdir_context &dir, const std::optional<xdir_dn> &base, const std::string &args) {
    char *filter;
    int scope = int(strtol(args.c_str(), &filter, 10));
    xdir_result result;
    int code = xdir_search(dir, result, base ? &*base : nullptr, scope, std::nullopt, "%s", filter);
    xdir_dump_results(dir, result, stdout);
    return code;
}

static void say(const std::string &line) {
    puts(line.c_str());
    fflush(stdout);
}

int main(int argc, char **argv) {
    unsigned flags = 0;
    std::vector<std::string> options;
    for (int option; (option = getopt(argc, argv, "rm:")) != -1;) {
        if (option == 'r')
            flags = XDIR_CONNECT_READ_ONLY;
        else if (option == 'm')
            options.push_back(std::string("modules:") + optarg);
        else
            return 2;
    }
    if (optind + 1 != argc) {
        fprintf(stderr, "Usage: %s [-r] [-m MODULES] FILE\n", argv[0]);
        return 2;
    }
    xdir_global_init();
    xdir_context &dir = *xdir_init(nullptr);
    auto answer = [&](int code) {
        std::string error = xdir_errstring(dir);
        while (error.ends_with('\n'))
            error.pop_back();
        say("= " + std::to_string(code) + (code ? " " + error : ""));
    };
    if (int code = xdir_connect(dir, std::string("kvs://") + argv[optind], flags, options)) {
        answer(code);
        return 1;
    }

    std::optional<xdir_dn> base;
    for (std::string line; std::getline(std::cin, line);) {
        size_t blank = std::min(line.find(' '), line.size());
        std::string command = line.substr(0, blank);
        std::string args = line.substr(std::min(blank + 1, line.size()));
        if (command == "ldif") {
            std::string text = read_record();
            const char *pos = text.c_str();
            if (auto ldif = xdir_ldif_read_string(dir, pos))
                answer(apply(dir, *ldif));
            else
                say("= -1 bad ldif");
        } else if (command == "base") {
            base = args.empty() ? std::nullopt : xdir_dn_explode(args);
            say(args.empty() || base ? "= 0" : "= 34");
        } else if (command == "search") {
            answer(search(dir, base, args));
        } else if (command == "rename") {
            auto to = xdir_dn_explode(args);
            answer(base && to ? xdir_rename(dir, *base, *to) : int(XDIR_INVALID_DN_SYNTAX));
        } else if (command == "start") {
            answer(xdir_transaction_start(dir));
        } else if (command == "commit") {
            answer(xdir_transaction_commit(dir));
        } else if (command == "cancel") {
            answer(xdir_transaction_cancel(dir));
        } else {
            say("= -1 no such command");
        }
    }
    hmem_free(&dir);
    return 0;
}
