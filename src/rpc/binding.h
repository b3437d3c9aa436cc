#pragma once
// Bindings: where and how a server of an interface is reached. As text
//
//     [UUID@][TRANSPORT:]HOST[\[ENDPOINT,OPTION,...\]]
//
// such as "ncacn_np:srv[\pipe\samr,sign,seal]", and as a protocol tower, the form of the endpoint
// mapper.
#include "base/ntstatus.h"
#include "ndr/epmapper.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

enum dcerpc_transport_t { // what carries the packets, of those that this suite has
    NCACN_NP = 1,         // a named pipe of an SMB connection
    NCACN_IP_TCP = 2,
    NCALRPC = 8, // a local socket
};

enum : uint32_t { // dcerpc_binding::flags, of those options that mean something here
    DCERPC_CONNECT = 0x00000010,
    DCERPC_SIGN = 0x00000020,
    DCERPC_SEAL = 0x00000040,
    DCERPC_AUTH_SPNEGO = 0x00008000,
};

struct dcerpc_binding {
    uint32_t transport = 0; // a dcerpc_transport_t or another known number; 0: none named
    ndr_syntax_id object = {};
    std::optional<std::string> host = {}, target_host = {}, endpoint = {};
    std::vector<std::string> options = {}; // neither the endpoint nor a flag
    uint32_t flags = 0, assoc_group_id = 0;
};

NTSTATUS dcerpc_parse_binding(std::string_view text, dcerpc_binding &binding);
// None for an unknown transport.
std::optional<std::string> dcerpc_binding_string(const dcerpc_binding &binding);

// A tower holds the interface, as the binding's object, the endpoint and an IPv4 address; for any
// other host it has 0.0.0.0.
NTSTATUS dcerpc_binding_build_tower(const dcerpc_binding &binding, epm_tower &tower);
NTSTATUS dcerpc_binding_from_tower(const epm_tower &tower, dcerpc_binding &binding);

// ---- single floors

NTSTATUS dcerpc_floor_get_lhs_data(const epm_floor &floor, ndr_syntax_id &syntax);
std::optional<std::string> dcerpc_floor_get_rhs_data(const epm_floor &floor);
NTSTATUS dcerpc_floor_set_rhs_data(epm_floor &floor, const std::string &text);
std::string epm_floor_string(const epm_floor &floor); // for people

// ---- known transports

std::optional<uint32_t> dcerpc_transport_by_tower(const epm_tower &tower);
std::optional<uint32_t> dcerpc_transport_by_endpoint_protocol(uint8_t protocol);
const char *derpc_transport_string_by_transport(uint32_t transport); // null: unknown
