#include "tool/options.h"

#include "base/getpass.h"

#include <cstdlib>
#include <cstring>
#include <getopt.h>

const char usage_text[] = "When run by root:\n"
                          "    credtable [options] [username]\n"
                          "otherwise:\n"
                          "    credtable [options]\n"
                          "\n"
                          "options:\n"
                          "  -L                   local mode (must be first option)\n"
                          "  -h                   print this usage message\n"
                          "  -s                   use stdin for password prompt\n"
                          "  -c lan.conf file     Use the given path to the lan.conf file\n"
                          "  -D LEVEL             debug level\n"
                          "  -r MACHINE           remote machine\n"
                          "  -U USER              remote username\n"
                          "extra options when run by root or in local mode:\n"
                          "  -a                   add user\n"
                          "  -d                   disable user\n"
                          "  -e                   enable user\n"
                          "  -i                   interdomain trust account\n"
                          "  -m                   machine trust account\n"
                          "  -n                   set no password\n"
                          "  -W                   use stdin ldap admin password\n"
                          "  -w PASSWORD          ldap admin password\n"
                          "  -x                   delete user\n"
                          "  -R ORDER             name resolve order\n";

const char too_long_text[] = "A password has at most 255 bytes.\n";

static std::string cut(const char *text) { return std::string(text, strnlen(text, name_limit)); }

std::variant<options, early_end> parse_options(int argc, char **argv, uid_t real_uid) {
    options o;
    bool user_given = false;
    if (real_uid == 0)
        o.flags |= PWFLAG_ROOT_MODE;
    const auto instead_of_setting = [&](uint32_t flag) {
        o.flags = (o.flags & ~PWFLAG_SET_PASSWORD) | flag;
    };

    optind = 0; // start afresh, whoever parsed before
    for (int c; (c = getopt(argc, argv, "c:axdehminjr:sw:R:D:U:LW")) != -1;) {
        switch (c) {
        case 'L':
            if (real_uid != 0)
                return early_end{"credtable -L can only be used by root.\n", early_end::errors};
            o.flags |= PWFLAG_ROOT_MODE;
            break;
        case 'c':
            o.config_file = optarg;
            break;
        case 'a':
            o.flags |= PWFLAG_ADD_USER;
            break;
        case 'x':
            instead_of_setting(PWFLAG_DELETE_USER);
            break;
        case 'd':
            instead_of_setting(PWFLAG_DISABLE_USER);
            break;
        case 'e':
            instead_of_setting(PWFLAG_ENABLE_USER);
            break;
        case 'm':
            o.flags |= PWFLAG_MACHINE_ACCOUNT;
            break;
        case 'i':
            o.flags |= PWFLAG_INTERDOMAIN_ACCOUNT;
            break;
        case 'j':
            return early_end{"See 'domtool join' for this functionality\n", early_end::display};
        case 'n':
            o.new_password = secret("NO PASSWORD");
            instead_of_setting(PWFLAG_NO_PASSWORD);
            break;
        case 'r':
            o.remote = optarg;
            break;
        case 's':
            o.from_stdin = true;
            break;
        case 'w':
            o.directory_secret = secret(std::string_view(optarg));
            memset(optarg, 'X', strlen(optarg));
            if (o.directory_secret.size() > longest_password)
                return early_end{too_long_text, early_end::errors};
            o.flags |= PWFLAG_DIRECTORY_ADMIN_PW;
            break;
        case 'W':
            o.directory_secret = secret();
            o.flags |= PWFLAG_DIRECTORY_ADMIN_PW;
            break;
        case 'R':
            o.resolve_order = optarg;
            break;
        case 'D':
            o.debug_level = atoi(optarg);
            break;
        case 'U':
            user_given = true;
            o.user = cut(optarg);
            break;
        default:
            return early_end{usage_text};
        }
    }

    const int names = argc - optind;
    if (names > 1 || (names == 1 && (user_given || !(o.flags & PWFLAG_ROOT_MODE))))
        return early_end{usage_text};
    if (names == 1)
        o.user = cut(argv[optind]);
    return o;
}
