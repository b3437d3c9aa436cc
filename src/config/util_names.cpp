#include "config/util_names.h"

#include "base/debug.h"
#include "base/system.h"
#include "config/loadparm_settings.h"
#include "config/substitute.h"
#include "evhub/interface.h"
#include "evhub/socket_names.h"
#include "text/charcnv.h"
#include "text/util_str.h"

#include <algorithm>

static std::string myname, myworkgroup, myscope;
static std::vector<std::string> mynames;

// The settings set the names when they are initialised. That must not happen later than the first
// use, or the start values would overwrite what was set by hand.
static std::string &initialised(std::string &name) {
    init_globals(true);
    return name;
}

const std::string &global_myname() { return initialised(myname); }
const std::string &global_scope() { return initialised(myscope); }
std::string lp_workgroup() { return initialised(myworkgroup); }

static bool set_name(std::string &name, std::string_view value) {
    initialised(name) = strupper_hmem(value);
    return true;
}
bool set_global_myname(std::string_view name) { return set_name(myname, name); }
bool set_global_myworkgroup(std::string_view name) { return set_name(myworkgroup, name); }
bool set_global_scope(std::string_view scope) { return set_name(myscope, scope); }

bool set_netbios_aliases(const std::vector<std::string> &aliases) {
    mynames.clear();
    if (!global_myname().empty())
        mynames.push_back(global_myname());
    for (const std::string &alias : aliases)
        if (std::none_of(mynames.begin(), mynames.end(),
                         [&](const std::string &name) { return strequal(name, alias); }))
            mynames.push_back(strupper_hmem(alias));
    return true;
}

const std::vector<std::string> &my_netbios_names() { return mynames; }

bool is_myname(std::string_view name) {
    const bool mine = std::any_of(mynames.begin(), mynames.end(),
                                  [&](const std::string &one) { return strequal(one, name); });
    DEBUG(8, "is_myname(\"%.*s\") returns %d\n", int(name.size()), name.data(), mine);
    return mine;
}

bool is_myname_or_ipaddr(const std::string &server) {
    const size_t backslash = strrchr_m(server, '\\');
    std::string name = backslash == std::string::npos ? server : server.substr(backslash + 1);
    if (server.empty())
        return false;
    for (const std::string &own :
         {global_myname(), std::string("127.0.0.1"), std::string("::1"), std::string("localhost")})
        if (strequal(name, own))
            return true;
    if (is_myname(name))
        return true;
    if (const auto full = get_mydnsfullname(); full && strequal(name, *full))
        return true;

    sockaddr_storage address;
    if (!is_ipaddress(name) && interpret_string_addr(address, name, 0))
        name = print_sockaddr(address);
    if (!is_ipaddress(name) || !interpret_string_addr(address, name, AI_NUMERICHOST))
        return false;
    if (ismyaddr(address))
        return true;
    if (is_zero_addr(address) || is_loopback_addr(address))
        return false;
    const auto interfaces = get_interfaces().value_or(std::vector<iface_struct>{});
    return std::any_of(interfaces.begin(), interfaces.end(),
                       [&](const iface_struct &one) { return sockaddr_equal(one.ip, address); });
}

bool is_myworkgroup(std::string_view name) {
    const bool mine = strequal(lp_workgroup(), name);
    DEBUG(8, "is_myworkgroup(\"%.*s\") returns %d\n", int(name.size()), name.data(), mine);
    return mine;
}

std::string myhostname() {
    static const std::string name = get_myname();
    return name;
}

std::string get_global_sam_name() {
    return is_domain_controller() ? lp_workgroup() : global_myname();
}

bool init_names() {
    if (global_myname().empty())
        set_global_myname(myhostname());
    set_netbios_aliases(lp_netbios_aliases());
    set_local_machine_name(global_myname(), false);
    DEBUG(5, "Netbios name list:-\n");
    for (size_t i = 0; i < mynames.size(); i++)
        DEBUG(5, "my_netbios_names[%d]=\"%s\"\n", int(i), mynames[i].c_str());
    return true;
}

void gfree_names() {
    for (std::string *name : {&myname, &myworkgroup, &myscope})
        name->clear();
    mynames.clear();
    free_local_machine_name();
}
