#include "ndr/epmapper.h"

epm_protocol_rule epm_rule_of(uint8_t protocol) {
    static constexpr epm_protocol_rule rules[] = {
        {EPM_PROTOCOL_TCP, EPM_RHS_PORT, "TCP"},
        {EPM_PROTOCOL_UDP, EPM_RHS_PORT, "UDP"},
        {EPM_PROTOCOL_HTTP, EPM_RHS_PORT, "HTTP"},
        {EPM_PROTOCOL_VINES_SPP, EPM_RHS_PORT},
        {EPM_PROTOCOL_VINES_IPC, EPM_RHS_PORT},
        {EPM_PROTOCOL_NCACN, EPM_RHS_VERSION, "RPC-C"},
        {EPM_PROTOCOL_NCADG, EPM_RHS_VERSION, "RPC"},
        {EPM_PROTOCOL_IP, EPM_RHS_ADDRESS, "IP"},
        {EPM_PROTOCOL_SMB, EPM_RHS_TEXT, "SMB"},
        {EPM_PROTOCOL_NAMED_PIPE, EPM_RHS_TEXT, "NAMED-PIPE"},
        {EPM_PROTOCOL_NETBIOS, EPM_RHS_TEXT, "NetBIOS"},
        {EPM_PROTOCOL_UNIX_DS, EPM_RHS_TEXT, "Unix"},
        {EPM_PROTOCOL_STREETTALK, EPM_RHS_TEXT},
        {EPM_PROTOCOL_NCALRPC, EPM_RHS_NONE, "NCALRPC"},
        {EPM_PROTOCOL_NULL, EPM_RHS_NONE},
        {EPM_PROTOCOL_DNET_NSP, EPM_RHS_BYTES, "DNET/NSP"},
        {EPM_PROTOCOL_NETBEUI, EPM_RHS_BYTES, "NETBeui"},
        {EPM_PROTOCOL_SPX, EPM_RHS_BYTES, "SPX"},
        {EPM_PROTOCOL_NB_IPX, EPM_RHS_BYTES, "NB_IPX"},
    };
    for (const epm_protocol_rule &rule : rules)
        if (rule.protocol == protocol)
            return rule;
    return {protocol};
}

NDR_BODY(epm_tower)

constinit const ndr_interface_table ndr_table_epmapper = ndr_interface<epm_Map>(
    "epmapper", "e1af8308-5d1f-11c9-91a4-08002b14a0fa", 3,
    {"ncacn_np:[\\pipe\\epmapper]", "ncacn_ip_tcp:[135]", "ncalrpc:[EPMAPPER]"});
