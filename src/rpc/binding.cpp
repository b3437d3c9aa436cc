#include "rpc/binding.h"

#include "base/debug.h"
#include "base/format.h"
#include "base/nterr.h"
#include "evhub/util_addr.h"
#include "text/util_str.h"

#include <algorithm>
#include <array>
#include <span>

struct transport_row {
    const char *name;
    uint32_t number;
    std::array<uint8_t, 3> floors; // above the two syntaxes; some have only two
    std::span<const uint8_t> protocols() const {
        return std::span(floors).first(floors[2] ? 3 : 2);
    }
};
static constexpr transport_row rpc_transports[] = {
    {"ncacn_np", NCACN_NP, {EPM_PROTOCOL_NCACN, EPM_PROTOCOL_SMB, EPM_PROTOCOL_NETBIOS}},
    {"ncacn_ip_tcp", NCACN_IP_TCP, {EPM_PROTOCOL_NCACN, EPM_PROTOCOL_TCP, EPM_PROTOCOL_IP}},
    {"ncacn_http", 11, {EPM_PROTOCOL_NCACN, EPM_PROTOCOL_HTTP, EPM_PROTOCOL_IP}},
    {"ncadg_ip_udp", 3, {EPM_PROTOCOL_NCADG, EPM_PROTOCOL_UDP, EPM_PROTOCOL_IP}},
    {"ncalrpc", NCALRPC, {EPM_PROTOCOL_NCALRPC, EPM_PROTOCOL_NAMED_PIPE}},
    {"ncacn_unix_stream", 9, {EPM_PROTOCOL_NCACN, EPM_PROTOCOL_UNIX_DS}},
    {"ncadg_unix_dgram", 10, {EPM_PROTOCOL_NCADG, EPM_PROTOCOL_UNIX_DS}},
    {"ncacn_at_dsp", 6, {EPM_PROTOCOL_NCACN, EPM_PROTOCOL_APPLETALK, EPM_PROTOCOL_DSP}},
    {"ncadg_at_ddp", 7, {EPM_PROTOCOL_NCADG, EPM_PROTOCOL_APPLETALK, EPM_PROTOCOL_DDP}},
    {"ncacn_vns_ssp", 5, {EPM_PROTOCOL_NCACN, EPM_PROTOCOL_STREETTALK, EPM_PROTOCOL_VINES_SPP}},
    {"ncacn_vns_ipc", 4, {EPM_PROTOCOL_NCACN, EPM_PROTOCOL_STREETTALK, EPM_PROTOCOL_VINES_IPC}},
    {"ncadg_ipx", 12, {EPM_PROTOCOL_NCADG, EPM_PROTOCOL_IPX}},
    {"ncacn_spx", 13, {EPM_PROTOCOL_NCACN, EPM_PROTOCOL_NCALRPC, EPM_PROTOCOL_UUID}}, // as peers do
};

static constexpr struct {
    const char *keyword;
    uint32_t bits;
} binding_options[] = {
    {"sign", DCERPC_SIGN},          {"seal", DCERPC_SEAL}, {"connect", DCERPC_CONNECT},
    {"spnego", DCERPC_AUTH_SPNEGO}, {"ntlm", 0x00040000},  {"krb5", 0x00010000},
    {"validate", 0x0000000C},       {"print", 0x00000003}, {"padcheck", 0x00002000},
    {"bigendian", 0x00000080},      {"smb2", 0x00020000},  {"hdrsign", 0x00100000},
    {"ndr64", 0x00200000},
};

template <class Rows, class Matches> static auto *find_row(const Rows &rows, Matches matches) {
    const auto row = std::ranges::find_if(rows, matches);
    return row == std::end(rows) ? nullptr : &*row;
}

const char *derpc_transport_string_by_transport(uint32_t transport) {
    const auto *row = find_row(rpc_transports, [&](auto &r) { return r.number == transport; });
    return row ? row->name : nullptr;
}

std::optional<uint32_t> dcerpc_transport_by_endpoint_protocol(uint8_t protocol) {
    const auto *row = find_row(rpc_transports, [&](auto &r) { return r.floors[1] == protocol; });
    return row ? std::optional(row->number) : std::nullopt;
}

static constexpr size_t syntax_floors = 2; // the interface and how its calls travel

std::optional<uint32_t> dcerpc_transport_by_tower(const epm_tower &tower) {
    if (tower.floors.size() < syntax_floors)
        return std::nullopt;
    const auto floors = std::span(tower.floors).subspan(syntax_floors);
    const auto protocol = [](const epm_floor &floor) { return floor.lhs.protocol; };
    const auto *row = find_row(rpc_transports, [&](auto &r) {
        return std::ranges::equal(r.protocols(), floors, {}, {}, protocol);
    });
    return row ? std::optional(row->number) : std::nullopt;
}

// ---- texts

static bool take_option(dcerpc_binding &binding, const std::string &piece) {
    const auto *row =
        find_row(binding_options, [&](auto &r) { return strequal(r.keyword, piece); });
    if (row)
        binding.flags |= row->bits;
    return row;
}

NTSTATUS dcerpc_parse_binding(std::string_view text, dcerpc_binding &binding) {
    constexpr size_t uuid_size = 36;
    binding = {};
    if (text.find('@') == uuid_size) {
        const NTSTATUS status = GUID_from_string(text.substr(0, uuid_size), binding.object.uuid);
        if (status != NT_STATUS_OK) {
            DEBUG(0, "Failed parsing UUID\n");
            return status;
        }
        text.remove_prefix(uuid_size + 1);
    }
    if (const size_t colon = text.find(':'); colon != text.npos) {
        const std::string name(text.substr(0, colon));
        const auto *row = find_row(rpc_transports, [&](auto &r) { return strequal(r.name, name); });
        if (!row) {
            DEBUG(0, "Unknown dcerpc transport '%s'\n", name.c_str());
            return NT_STATUS_INVALID_PARAMETER;
        }
        binding.transport = row->number;
        text.remove_prefix(colon + 1);
    }
    const size_t bracket = text.find('[');
    binding.host = binding.target_host = text.substr(0, bracket);
    if (bracket == text.npos)
        return NT_STATUS_OK;
    if (!text.ends_with(']'))
        return NT_STATUS_INVALID_PARAMETER;
    text = text.substr(bracket + 1, text.size() - bracket - 2);

    for (size_t from = 0, comma = 0; comma != text.npos; from = comma + 1) {
        comma = text.find(',', from);
        binding.options.emplace_back(text.substr(from, comma - from));
    }
    std::erase_if(binding.options,
                  [&](const std::string &piece) { return take_option(binding, piece); });
    if (binding.options.empty())
        return NT_STATUS_OK;
    if (!binding.options[0].empty())
        binding.endpoint = binding.options[0];
    binding.options.erase(binding.options.begin());
    return NT_STATUS_OK;
}

std::optional<std::string> dcerpc_binding_string(const dcerpc_binding &binding) {
    std::string text;
    if (!GUID_all_zero(binding.object.uuid))
        text = GUID_string(binding.object.uuid) + "@";
    if (binding.transport != 0) {
        const char *name = derpc_transport_string_by_transport(binding.transport);
        if (!name)
            return std::nullopt;
        text += std::string(name) + ":";
    }
    text += binding.host.value_or("");
    if (!binding.endpoint && binding.options.empty() && binding.flags == 0)
        return text;
    text += "[" + binding.endpoint.value_or("");
    for (const std::string &option : binding.options)
        text += "," + option;
    for (const auto &[keyword, bits] : binding_options)
        if (binding.flags & bits)
            text += std::string(",") + keyword;
    return text + "]";
}

// ---- floors

static DATA_BLOB floor_syntax_blob(const ndr_syntax_id &syntax) {
    ndr_push out;
    out.flags = NDR_NO_ALIGN;
    if (ndr_push_GUID(out, NDR_DO_SCALARS, syntax.uuid) != NDR_ERR_SUCCESS ||
        ndr_push_uint16(out, NDR_DO_SCALARS, uint16_t(syntax.if_version)) != NDR_ERR_SUCCESS)
        return {};
    const auto bytes = ndr_push_blob(out);
    return {bytes.begin(), bytes.end()};
}

NTSTATUS dcerpc_floor_get_lhs_data(const epm_floor &floor, ndr_syntax_id &syntax) {
    ndr_pull in(floor.lhs.lhs_data);
    in.flags = NDR_NO_ALIGN;
    uint16_t version = 0;
    ndr_error_code code = ndr_pull_GUID(in, NDR_DO_SCALARS, syntax.uuid);
    if (code == NDR_ERR_SUCCESS)
        code = ndr_pull_uint16(in, NDR_DO_SCALARS, version);
    syntax.if_version = version;
    return ndr_map_error2ntstatus(code);
}

static void log_unsupported(const epm_floor &floor) {
    DEBUG(0, "Unsupported lhs protocol %d\n", floor.lhs.protocol);
}

NTSTATUS dcerpc_floor_set_rhs_data(epm_floor &floor, const std::string &text) {
    switch (epm_rule_of(floor.lhs.protocol).rhs) {
    case EPM_RHS_PORT:
        floor.rhs.port = uint16_t(atoi(text.c_str()));
        return NT_STATUS_OK;
    case EPM_RHS_VERSION:
        floor.rhs.minor_version = 0;
        return NT_STATUS_OK;
    case EPM_RHS_ADDRESS:
        floor.rhs.ipaddr = text;
        return NT_STATUS_OK;
    case EPM_RHS_TEXT:
        floor.rhs.text = text;
        return NT_STATUS_OK;
    case EPM_RHS_NONE:
        return NT_STATUS_OK;
    case EPM_RHS_BYTES:
        break;
    }
    log_unsupported(floor);
    return NT_STATUS_NOT_SUPPORTED;
}

std::optional<std::string> dcerpc_floor_get_rhs_data(const epm_floor &floor) {
    const uint8_t protocol = floor.lhs.protocol;
    const auto unless = [](bool absent, const std::string &text) {
        return absent ? std::nullopt : std::optional(text);
    };
    switch (epm_rule_of(protocol).rhs) {
    case EPM_RHS_PORT:
        return unless(floor.rhs.port == 0 && protocol != EPM_PROTOCOL_VINES_SPP &&
                          protocol != EPM_PROTOCOL_VINES_IPC,
                      std::to_string(floor.rhs.port));
    case EPM_RHS_ADDRESS:
        return floor.rhs.ipaddr;
    case EPM_RHS_TEXT:
        return unless(floor.rhs.text.empty() && protocol != EPM_PROTOCOL_STREETTALK,
                      floor.rhs.text);
    case EPM_RHS_VERSION:
    case EPM_RHS_NONE:
        return std::nullopt;
    case EPM_RHS_BYTES:
        break;
    }
    log_unsupported(floor);
    return std::nullopt;
}

std::string epm_floor_string(const epm_floor &floor) {
    constexpr GUID ndr64 = ndr_uuid_text("71710533-beba-4937-8319-b5dbef9ccc36").uuid;
    if (floor.lhs.protocol == EPM_PROTOCOL_UUID) {
        ndr_syntax_id syntax;
        if (dcerpc_floor_get_lhs_data(floor, syntax) != NT_STATUS_OK)
            return "IPX:" + data_blob_hex_string(floor.rhs.unknown);
        if (syntax.uuid == ndr_transfer_syntax.uuid)
            return "NDR";
        if (syntax.uuid == ndr64)
            return "NDR64";
        return format_string(" uuid %s/0x%02x", GUID_string(syntax.uuid).c_str(),
                             syntax.if_version);
    }
    const auto [protocol, rhs, name] = epm_rule_of(floor.lhs.protocol);
    if (!name)
        return format_string("UNK(%02x):", protocol);
    switch (rhs) {
    case EPM_RHS_PORT:
        return std::string(name) + ":" + std::to_string(floor.rhs.port);
    case EPM_RHS_ADDRESS:
        return std::string(name) + ":" + floor.rhs.ipaddr;
    case EPM_RHS_TEXT:
        return std::string(name) + ":" + floor.rhs.text;
    default:
        return name;
    }
}

// ---- towers

NTSTATUS dcerpc_binding_build_tower(const dcerpc_binding &binding, epm_tower &tower) {
    const auto *row =
        find_row(rpc_transports, [&](auto &r) { return r.number == binding.transport; });
    if (!row) {
        DEBUG(0, "Unable to find transport with id '%d'\n", int(binding.transport));
        return NT_STATUS_UNSUCCESSFUL;
    }
    tower = {};
    for (const ndr_syntax_id &syntax : {binding.object, ndr_transfer_syntax}) {
        epm_floor &floor = tower.floors.emplace_back();
        floor.lhs = {EPM_PROTOCOL_UUID, floor_syntax_blob(syntax)};
        floor.rhs.unknown = {0, 0};
    }
    for (const uint8_t protocol : row->protocols())
        tower.floors.emplace_back().lhs.protocol = protocol;

    NTSTATUS status = NT_STATUS_OK;
    if (binding.endpoint)
        status = dcerpc_floor_set_rhs_data(tower.floors[3], *binding.endpoint);
    if (status != NT_STATUS_OK || tower.floors.size() < 5)
        return status;
    epm_floor &host = tower.floors[4];
    if (!binding.host && host.lhs.protocol != EPM_PROTOCOL_IP)
        return status;
    const bool fits = binding.host && is_ipaddress_v4(*binding.host);
    return dcerpc_floor_set_rhs_data(host, fits ? *binding.host : "0.0.0.0");
}

NTSTATUS dcerpc_binding_from_tower(const epm_tower &tower, dcerpc_binding &binding) {
    binding = {};
    const auto transport = dcerpc_transport_by_tower(tower);
    if (!transport)
        return NT_STATUS_NOT_SUPPORTED;
    binding.transport = *transport;
    const NTSTATUS status = dcerpc_floor_get_lhs_data(tower.floors[0], binding.object);
    if (status != NT_STATUS_OK) {
        DEBUG(1, "Error pulling object uuid and version: %s", nt_errstr(status).c_str());
        return status;
    }
    binding.endpoint = dcerpc_floor_get_rhs_data(tower.floors[3]); // all transports have a fourth
    if (tower.floors.size() < 5)
        return NT_STATUS_OK;
    binding.host = binding.target_host = dcerpc_floor_get_rhs_data(tower.floors[4]);
    return binding.host ? NT_STATUS_OK : NT_STATUS_NO_MEMORY;
}
