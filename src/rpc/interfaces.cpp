#include "rpc/interfaces.h"

#include "base/module.h"
#include "ndr/echo.h"
#include "ndr/epmapper.h"
#include "ndr/lsarpc.h"
#include "ndr/netr.h"
#include "ndr/samr.h"

// Interfaces of which no call is declared.
static constexpr ndr_interface_table bare(const char *name, ndr_uuid_text uuid, uint32_t version,
                                          ndr_interface_names endpoints) {
    return ndr_interface<>(name, uuid, version, endpoints);
}

constinit const ndr_interface_table
    ndr_table_dssetup =
        bare("dssetup", "3919286a-b10c-11d0-9ba8-00c04fd92ef5", 0, {"ncacn_np:[\\pipe\\lsarpc]"}),
    ndr_table_srvsvc =
        bare("srvsvc", "4b324fc8-1670-01d3-1278-5a47bf6ee188", 3, {"ncacn_np:[\\pipe\\srvsvc]"}),
    ndr_table_wkssvc =
        bare("wkssvc", "6bffd098-a112-3610-9833-46c3f87e345a", 1, {"ncacn_np:[\\pipe\\wkssvc]"}),
    ndr_table_winreg =
        bare("winreg", "338cd001-2244-31f1-aaaa-900038001003", 1, {"ncacn_np:[\\pipe\\winreg]"}),
    ndr_table_spoolss =
        bare("spoolss", "12345678-1234-abcd-ef00-0123456789ab", 1, {"ncacn_np:[\\pipe\\spoolss]"}),
    ndr_table_netdfs =
        bare("netdfs", "4fc742e0-4a10-11cf-8273-00aa004ae673", 3, {"ncacn_np:[\\pipe\\netdfs]"}),
    ndr_table_initshutdown = bare("initshutdown", "894de0c0-0d55-11d3-a322-00c04fa321a1", 1,
                                  {"ncacn_np:[\\pipe\\InitShutdown]"}),
    ndr_table_svcctl =
        bare("svcctl", "367abb81-9844-35f1-ad32-98f038001003", 2, {"ncacn_np:[\\pipe\\svcctl]"}),
    ndr_table_eventlog = bare("eventlog", "82273fdc-e32a-18c3-3f78-827929dc23ea", 0,
                              {"ncacn_np:[\\pipe\\eventlog]"}),
    ndr_table_ntsvcs =
        bare("ntsvcs", "8d9f4e40-a03d-11ce-8f69-08003e30051b", 1, {"ncacn_np:[\\pipe\\ntsvcs]"}),
    ndr_table_drsuapi =
        bare("drsuapi", "e3514235-4b06-11d1-ab04-00c04fc2dcd2", 4, {"ncacn_ip_tcp:"});

static std::vector<const ndr_interface_table *> &registry() {
    static std::vector<const ndr_interface_table *> known{
        &ndr_table_lsarpc,   &ndr_table_dssetup, &ndr_table_samr,         &ndr_table_netlogon,
        &ndr_table_srvsvc,   &ndr_table_wkssvc,  &ndr_table_winreg,       &ndr_table_spoolss,
        &ndr_table_netdfs,   &ndr_table_rpcecho, &ndr_table_initshutdown, &ndr_table_svcctl,
        &ndr_table_eventlog, &ndr_table_ntsvcs,  &ndr_table_epmapper,     &ndr_table_drsuapi};
    return known;
}

const ndr_interface_table *get_iface_from_syntax(const ndr_syntax_id &syntax) {
    for (const ndr_interface_table *table : registry())
        if (table->syntax_id == syntax)
            return table;
    return nullptr;
}

const ndr_interface_table *get_iface_from_name(std::string_view name) {
    for (const ndr_interface_table *table : registry())
        if (table->name == name)
            return table;
    return nullptr;
}

bool smb_register_ndr_interface(const ndr_interface_table *table) {
    if (!get_iface_from_syntax(table->syntax_id)) {
        registry().push_back(table);
        ++module_registrations;
    }
    return true;
}

std::string get_pipe_name_from_syntax(const ndr_syntax_id &syntax) {
    constexpr std::string_view prefix = "ncacn_np:[\\pipe\\";
    const ndr_interface_table *table = get_iface_from_syntax(syntax);
    if (table)
        for (const std::string_view endpoint : table->endpoints)
            if (endpoint.starts_with(prefix)) {
                const size_t backslash = prefix.size() - 1, end = endpoint.find(']');
                return end == endpoint.npos
                           ? "PIPE"
                           : std::string(endpoint.substr(backslash, end - backslash));
            }
    return "Interface " + GUID_string(syntax.uuid) + "." + std::to_string(int(syntax.if_version));
}
