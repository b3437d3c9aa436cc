#include "smb/full_connection.h"

#include "base/debug.h"
#include "config/loadparm.h"
#include "evhub/socket_names.h"
#include "evhub/util_addr.h"
#include "names/resolve.h"

static NTSTATUS log_on_and_attach(cli_state *cli, const cli_target &target,
                                  const std::string &service, const std::string &service_type,
                                  const std::string &user, const std::string &domain,
                                  const secret *password) {
    cli->use_oplocks = target.flags & CLI_CONN_OPLOCKS;
    cli->use_level2_oplocks = target.flags & CLI_CONN_LEVEL2_OPLOCKS;
    NTSTATUS status = cli_session_setup(cli, user, password, domain);
    if (status != NT_STATUS_OK && !(target.flags & CLI_CONN_ANON_FALLBACK)) {
        DEBUG(1, "failed session setup with %s\n", nt_errstr(status).c_str());
        return status;
    }
    if (status != NT_STATUS_OK)
        status = cli_session_setup(cli, "", nullptr, domain);
    if (status != NT_STATUS_OK) {
        DEBUG(1, "anonymous failed session setup with %s\n", nt_errstr(status).c_str());
        return status;
    }
    const secret none;
    if (!password)
        password = &none;
    if (!service.empty())
        status = cli_tcon_andx(cli, service, service_type, password);
    if (status != NT_STATUS_OK) {
        DEBUG(1, "failed tcon_X with %s\n", nt_errstr(status).c_str());
        return status;
    }
    return cli_init_creds(cli, user, domain, password);
}

NTSTATUS cli_full_connection(cli_state *&cli, const cli_target &target, const std::string &service,
                             const std::string &service_type, const std::string &user,
                             const std::string &domain, const secret *password, bool *retry) {
    NTSTATUS status = cli_start_connection(cli, target, retry);
    if (status != NT_STATUS_OK)
        return status;
    status = log_on_and_attach(cli, target, service, service_type, user, domain, password);
    if (status != NT_STATUS_OK)
        cli_shutdown(std::exchange(cli, nullptr));
    return status;
}

bool attempt_netbios_session_request(cli_state *&cli, const std::string &source,
                                     const std::string &dest, sockaddr_storage *address) {
    const nmb_name calling = make_nmb_name(source, NBT_NAME_CLIENT);
    const nmb_name any = make_nmb_name("*SMBSERVER", NBT_NAME_SERVER);
    const nmb_name called = is_ipaddress(dest) ? any : make_nmb_name(dest, NBT_NAME_SERVER);
    if (cli_session_request(cli, calling, called))
        return true;
    const bool again = !nmb_name_equal(called, any);
    if (again) {
        cli_shutdown(cli);
        cli = cli_initialise();
        if (!cli)
            return false;
        if (cli_connect(cli, dest, address) == NT_STATUS_OK &&
            cli_session_request(cli, calling, any))
            return true;
    }
    DEBUG(0,
          "attempt_netbios_session_request: %s rejected the session for name *SMBSERVER with error "
          "%s%s\n",
          dest.c_str(), cli_errstr(cli).c_str(), again ? "" : ".");
    return false;
}

// ---- IPC$

static cli_state *connect_to_ipc(const std::string &server, const sockaddr_storage &address,
                                 const user_auth_info &user) {
    cli_target target{.host = server, .address = &address, .flags = CLI_CONN_ANON_FALLBACK};
    if (user.use_kerberos)
        target.flags |= CLI_CONN_USE_KERBEROS;
    cli_state *cli;
    const NTSTATUS status = cli_full_connection(cli, target, "IPC$", "IPC", user.username,
                                                lp_workgroup(), &user.password);
    return status == NT_STATUS_OK ? cli : nullptr;
}

cli_state *get_ipc_connect(const std::string &server, const sockaddr_storage &address,
                           const user_auth_info &user) {
    cli_state *cli = connect_to_ipc(server, address, user);
    std::string name;
    if (!cli && is_ipaddress(server) && name_status_find("*", 0, NBT_NAME_CLIENT, address, name))
        cli = connect_to_ipc(name, address, user);
    return cli;
}

constexpr char MASTER_BROWSER[] = "\x01\x02__MSBROWSE__\x02";

cli_state *get_ipc_connect_master_ip(const ip_service &browser, const user_auth_info &user,
                                     std::string &workgroup) {
    workgroup.clear();
    const std::string text = print_sockaddr(browser.ss);
    DEBUG(99, "Looking up name of master browser %s\n", text.c_str());
    std::string name;
    if (!name_status_find("*", 0, NBT_NAME_MASTER, browser.ss, name) &&
        !name_status_find(MASTER_BROWSER, NBT_NAME_MS, NBT_NAME_MASTER, browser.ss, name)) {
        DEBUG(99, "Could not retrieve name status for %s\n", text.c_str());
        return nullptr;
    }
    sockaddr_storage master;
    if (!find_master_ip(name, master)) {
        DEBUG(99, "Could not find master ip for %s\n", name.c_str());
        return nullptr;
    }
    workgroup = name;
    const std::string server = print_sockaddr(master);
    DEBUG(4, "found master browser %s, %s\n", name.c_str(), server.c_str());
    return get_ipc_connect(server, master, user);
}

cli_state *get_ipc_connect_master_ip_bcast(const user_auth_info &user, std::string &workgroup) {
    workgroup.clear();
    DEBUG(99, "Do broadcast lookup for workgroups on local network\n");
    std::vector<ip_service> browsers;
    if (name_resolve_bcast(MASTER_BROWSER, NBT_NAME_MS, browsers) != NT_STATUS_OK) {
        DEBUG(99, "No master browsers responded\n");
        return nullptr;
    }
    for (const ip_service &browser : browsers) {
        DEBUG(99, "Found master browser %s\n", print_sockaddr(browser.ss).c_str());
        if (cli_state *cli = get_ipc_connect_master_ip(browser, user, workgroup))
            return cli;
    }
    return nullptr;
}
