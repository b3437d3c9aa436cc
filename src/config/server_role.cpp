#include "base/debug.h"
#include "config/loadparm_settings.h"

static int server_role = ROLE_STANDALONE;
static uint32_t announce = 0;

int lp_server_role() { return server_role; }
bool is_domain_controller() {
    return server_role == ROLE_DOMAIN_PDC || server_role == ROLE_DOMAIN_BDC;
}
uint32_t lp_default_server_announce() { return announce; }

static constexpr const char *role_names[] = {"ROLE_STANDALONE", "ROLE_DOMAIN_MEMBER",
                                             "ROLE_DOMAIN_BDC", "ROLE_DOMAIN_PDC"};
const char *server_role_str(int role) {
    return role >= 0 && size_t(role) < std::size(role_names) ? role_names[role] : "";
}

static void set_default_server_announce_type() {
    enum : uint32_t {
        SV_TYPE_WORKSTATION = 0x1,
        SV_TYPE_SERVER = 0x2,
        SV_TYPE_DOMAIN_CTRL = 0x8,
        SV_TYPE_DOMAIN_BAKCTRL = 0x10,
        SV_TYPE_TIME_SOURCE = 0x20,
        SV_TYPE_DOMAIN_MEMBER = 0x100,
        SV_TYPE_PRINTQ_SERVER = 0x200,
        SV_TYPE_SERVER_UNIX = 0x800,
        SV_TYPE_NT = 0x1000,
        SV_TYPE_WFW = 0x2000,
        SV_TYPE_SERVER_NT = 0x8000,
        SV_TYPE_WIN95_PLUS = 0x400000,
        SV_TYPE_DFS_SERVER = 0x800000,
    };
    constexpr uint32_t by_system[] = {0, SV_TYPE_SERVER_NT | SV_TYPE_NT, SV_TYPE_WIN95_PLUS,
                                      SV_TYPE_WFW, SV_TYPE_NT};
    constexpr uint32_t by_role[] = {0, SV_TYPE_DOMAIN_MEMBER, SV_TYPE_DOMAIN_BAKCTRL,
                                    SV_TYPE_DOMAIN_CTRL};
    const global_values &globals = lp().globals;
    announce = SV_TYPE_WORKSTATION | SV_TYPE_SERVER | SV_TYPE_PRINTQ_SERVER | SV_TYPE_SERVER_UNIX |
               by_system[globals.get<int>("announce as")] | by_role[server_role];
    if (globals.get<bool>("time server"))
        announce |= SV_TYPE_TIME_SOURCE;
    if (lp_host_msdfs())
        announce |= SV_TYPE_DFS_SERVER;
}

void set_server_role() {
    const bool domain_logons = lp_domain_logons();
    int role = ROLE_STANDALONE;
    switch (lp_security()) {
    case SEC_SHARE:
        if (domain_logons)
            DEBUG(0, "Server's Role (logon server) conflicts with share-level security\n");
        break;
    case SEC_SERVER:
        if (domain_logons)
            DEBUG(0, "Server's Role (logon server) conflicts with server-level security\n");
        break;
    case SEC_DOMAIN:
        role = ROLE_DOMAIN_MEMBER;
        if (domain_logons) {
            DEBUG(1, "Server's Role (logon server) NOT ADVISED with domain-level security\n");
            role = ROLE_DOMAIN_BDC;
        }
        break;
    case SEC_ADS:
        role = domain_logons ? ROLE_DOMAIN_PDC : ROLE_DOMAIN_MEMBER;
        break;
    case SEC_USER:
        // The stored value counts: lp_domain_master() asks for the role itself.
        if (domain_logons)
            role = lp().globals.get<int>("domain master") ? ROLE_DOMAIN_PDC : ROLE_DOMAIN_BDC;
        break;
    default:
        DEBUG(0, "Server's Role undefined due to unknown security mode\n");
    }
    server_role = role;
    DEBUG(10, "set_server_role: role = %s\n", server_role_str(role));
    set_default_server_announce_type();
}
