#include "ndr/epmapper.h"

epm_rhs_kind epm_rhs_kind_of(uint8_t protocol) {
    switch (protocol) {
    case EPM_PROTOCOL_TCP:
    case EPM_PROTOCOL_UDP:
    case EPM_PROTOCOL_HTTP:
    case EPM_PROTOCOL_VINES_SPP:
    case EPM_PROTOCOL_VINES_IPC:
        return EPM_RHS_PORT;
    case EPM_PROTOCOL_NCACN:
    case EPM_PROTOCOL_NCADG:
        return EPM_RHS_VERSION;
    case EPM_PROTOCOL_IP:
        return EPM_RHS_ADDRESS;
    case EPM_PROTOCOL_SMB:
    case EPM_PROTOCOL_NAMED_PIPE:
    case EPM_PROTOCOL_NETBIOS:
    case EPM_PROTOCOL_UNIX_DS:
    case EPM_PROTOCOL_STREETTALK:
        return EPM_RHS_TEXT;
    default:
        return EPM_RHS_BYTES;
    }
}

NDR_BODY(epm_tower)

constinit const ndr_interface_table ndr_table_epmapper = ndr_interface<epm_Map>(
    "epmapper", "e1af8308-5d1f-11c9-91a4-08002b14a0fa", 3,
    {"ncacn_np:[\\pipe\\epmapper]", "ncacn_ip_tcp:[135]", "ncalrpc:[EPMAPPER]"});
