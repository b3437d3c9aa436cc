// Looks names up from a shell, for tests with other programs and for people:
//
//   names_drive [-c lan.conf] [-D LEVEL] [lmhosts=FILE] [nbt=PORT] [ldap=PORT] [dns=PORT] COMMAND
//
//   resolve NAME [TYPE [v4]]          the address of a name, as the settings say
//   lookup ORDER NAME TYPE [SITE]     ADDRESS:PORT, one on a line, by the methods of ORDER
//   status ADDRESS NAME TYPE WANTED   the name that a host has registered
//   dcs DOMAIN [SITE]                 the domain controllers, as lookup shows them
//   ping ADDRESS REALM                what a domain controller says about itself
//
// Types are hexadecimal, 20 unless given. The ports are those of other servers than the usual ones,
// DNS on 127.0.0.1. A failure prints its status, or "false", on standard error and ends with 1.
#include "base/debug.h"
#include "base/nterr.h"
#include "config/dynconfig.h"
#include "config/loadparm.h"
#include "dbwrap/dbwrap.h"
#include "evhub/interface.h"
#include "evhub/socket_names.h"
#include "names/cldap.h"
#include "names/dc_list.h"
#include "names/nmb_name.h"
#include "names/nmb_socket.h"
#include "names/resolve.h"
#include "names/test_dns.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <map>

using words = std::vector<std::string>;

static uint16_t ldap_port = 389;

static int type_of(const words &args, size_t index) {
    return args.size() > index ? int(strtol(args[index].c_str(), nullptr, 16)) : NBT_NAME_SERVER;
}

static std::optional<std::string> optional_word(const words &args, size_t index) {
    return args.size() > index ? std::optional(args[index]) : std::nullopt;
}

static int fail(const std::string &why) {
    fprintf(stderr, "%s\n", why.c_str());
    return 1;
}

static int print(NTSTATUS status, const std::vector<ip_service> &list) {
    if (!NT_STATUS_IS_OK(status))
        return fail(nt_errstr(status));
    for (const ip_service &entry : list)
        printf("%s\n", ipstr_list_make({entry}).c_str());
    return 0;
}

static int resolve(const words &args) {
    sockaddr_storage address;
    if (!resolve_name(args[0], address, type_of(args, 1), args.size() > 2))
        return fail("false");
    printf("%s\n", print_sockaddr(address).c_str());
    return 0;
}

static int lookup(const words &args) {
    std::vector<ip_service> list;
    const NTSTATUS status =
        internal_resolve_name(args[1], type_of(args, 2), optional_word(args, 3), list, args[0]);
    return print(status, list);
}

static int status(const words &args) {
    sockaddr_storage address;
    std::string name;
    if (!interpret_string_addr(address, args[0], AI_NUMERICHOST) ||
        !name_status_find(args[1], type_of(args, 2), type_of(args, 3), address, name))
        return fail("false");
    printf("%s\n", name.c_str());
    return 0;
}

static int dcs(const words &args) {
    std::vector<ip_service> list;
    const NTSTATUS status = get_sorted_dc_list(args[0], optional_word(args, 1), list, false);
    return print(status, list);
}

static int ping(const words &args) {
    NETLOGON_SAM_LOGON_RESPONSE_EX reply;
    if (!ads_cldap_netlogon_5(args[0], args[1], reply, ldap_port))
        return fail("false");
    printf("%s", ndr_print_struct_string("reply", reply).c_str());
    return 0;
}

struct command {
    size_t least; // arguments
    int (*run)(const words &);
};
static const std::map<std::string, command> commands = {
    {"resolve", {1, resolve}}, {"lookup", {3, lookup}}, {"status", {4, status}},
    {"dcs", {1, dcs}},         {"ping", {2, ping}},
};

static const std::map<std::string, std::function<void(const char *)>> settings = {
    {"lmhosts", [](const char *value) { set_dyn_LMHOSTSFILE(value); }},
    {"nbt", [](const char *value) { nmb_transport.port = uint16_t(atoi(value)); }},
    {"ldap", [](const char *value) { ldap_port = uint16_t(atoi(value)); }},
    {"dns", [](const char *value) { use_dns_server(uint16_t(atoi(value))); }},
};

int main(int argc, char **argv) {
    debug_set_logfile("/dev/stderr");
    std::string conf = get_dyn_CONFIGFILE(), level = "0";
    int at = 1;
    for (; at + 1 < argc && argv[at][0] == '-'; at += 2)
        (!strcmp(argv[at], "-c") ? conf : level) = argv[at + 1];
    if (!lp_load(conf, {.global_only = true, .initialize_globals = true}))
        return fail("cannot load " + conf);
    dbwrap_configure();
    debug_parse_levels(level);
    load_interfaces();
    for (const char *equals; at < argc && (equals = strchr(argv[at], '=')); at++) {
        const auto setting = settings.find(std::string(argv[at], size_t(equals - argv[at])));
        if (setting == settings.end())
            return fail("unknown setting " + std::string(argv[at]));
        setting->second(equals + 1);
    }
    const auto found = at < argc ? commands.find(argv[at]) : commands.end();
    const words args(argv + std::min(at + 1, argc), argv + argc);
    if (found == commands.end() || args.size() < found->second.least)
        return fail("see the beginning of tests/names_drive.cpp");
    return found->second.run(args);
}
