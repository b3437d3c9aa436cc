#pragma once
// The endpoint mapper: where a server offers an interface. It speaks of protocol towers; a floor
// names one protocol and what that needs to know.
#include "ndr/ndr_interface.h"

enum epm_protocol : uint8_t {
    EPM_PROTOCOL_DNET_NSP = 0x04,
    EPM_PROTOCOL_OSI_TP4 = 0x05,
    EPM_PROTOCOL_OSI_CLNS = 0x06,
    EPM_PROTOCOL_TCP = 0x07,
    EPM_PROTOCOL_UDP = 0x08,
    EPM_PROTOCOL_IP = 0x09,
    EPM_PROTOCOL_NCADG = 0x0A,
    EPM_PROTOCOL_NCACN = 0x0B,
    EPM_PROTOCOL_NCALRPC = 0x0C,
    EPM_PROTOCOL_UUID = 0x0D,
    EPM_PROTOCOL_IPX = 0x0E,
    EPM_PROTOCOL_SMB = 0x0F,
    EPM_PROTOCOL_NAMED_PIPE = 0x10,
    EPM_PROTOCOL_NETBIOS = 0x11,
    EPM_PROTOCOL_NETBEUI = 0x12,
    EPM_PROTOCOL_SPX = 0x13,
    EPM_PROTOCOL_NB_IPX = 0x14,
    EPM_PROTOCOL_DSP = 0x16,
    EPM_PROTOCOL_DDP = 0x17,
    EPM_PROTOCOL_APPLETALK = 0x18,
    EPM_PROTOCOL_VINES_SPP = 0x1A,
    EPM_PROTOCOL_VINES_IPC = 0x1B,
    EPM_PROTOCOL_STREETTALK = 0x1C,
    EPM_PROTOCOL_HTTP = 0x1F,
    EPM_PROTOCOL_UNIX_DS = 0x20,
    EPM_PROTOCOL_NULL = 0x21,
};

enum epm_rhs_kind : uint8_t { // what stands on the right-hand side of a floor
    EPM_RHS_BYTES,            // nothing that we can read
    EPM_RHS_NONE,
    EPM_RHS_PORT,
    EPM_RHS_VERSION,
    EPM_RHS_ADDRESS, // IPv4
    EPM_RHS_TEXT,
};
struct epm_protocol_rule {
    uint8_t protocol;
    epm_rhs_kind rhs = EPM_RHS_BYTES;
    const char *name = nullptr; // for people; may be null
};
epm_protocol_rule epm_rule_of(uint8_t protocol);

struct epm_lhs {
    uint8_t protocol = 0;
    DATA_BLOB lhs_data;

    static constexpr auto ndr_name = "epm_lhs";
    static constexpr uint32_t ndr_align = 1;
    static void ndr(auto &v, auto &r) {
        v("protocol", r.protocol);
        v("lhs_data", r.lhs_data, wire::rest{});
    }
};

struct epm_rhs { // the protocol has one of these
    uint16_t port = 0, minor_version = 0;
    std::string ipaddr, text;
    DATA_BLOB unknown;

    static constexpr auto ndr_name = "epm_rhs";
    static constexpr uint32_t ndr_align = 1;
    static constexpr auto ndr_level = nullptr;
    static void ndr(auto &v, auto &r, uint32_t protocol) {
        switch (epm_rule_of(uint8_t(protocol)).rhs) {
        case EPM_RHS_PORT:
            return v.with_flags(NDR_BIG_ENDIAN, [&] { v("port", r.port); });
        case EPM_RHS_VERSION:
            return v("minor_version", r.minor_version);
        case EPM_RHS_ADDRESS:
            return v.with_flags(NDR_BIG_ENDIAN, [&] { v("ipaddr", r.ipaddr, wire::ipv4address); });
        case EPM_RHS_TEXT:
            return v("text", r.text, wire::string{NDR_STR_ASCII | NDR_STR_NULLTERM});
        case EPM_RHS_BYTES:
            return v("unknown", r.unknown, wire::rest{});
        case EPM_RHS_NONE:
            return;
        }
    }
};

struct epm_floor {
    epm_lhs lhs;
    epm_rhs rhs;

    static constexpr auto ndr_name = "epm_floor";
    static constexpr uint32_t ndr_align = 1;
    static void ndr(auto &v, auto &r) {
        v("lhs", r.lhs, wire::subcontext<>{2});
        v("rhs", r.rhs, wire::subcontext<wire::choice>{2, NDR_NO_SIZE, {r.lhs.protocol}});
    }
};

struct epm_tower { // packed
    uint16_t num_floors = 0;
    std::vector<epm_floor> floors;

    static constexpr auto ndr_name = "epm_tower";
    static constexpr uint32_t ndr_align = 1;
    static constexpr uint32_t ndr_flags = NDR_LITTLE_ENDIAN | NDR_NO_ALIGN;
    static void ndr(auto &v, auto &r) {
        v.computed("num_floors", r.num_floors, [&] { return r.floors.size(); });
        v("floors", r.floors, wire::array<>{v.pulling ? r.num_floors : r.floors.size()});
    }
};
NDR_PUBLIC(epm_tower)

struct epm_twr_t { // a tower as it travels
    uint32_t size = 0, tower_length = 0;
    epm_tower tower;

    static constexpr auto ndr_name = "epm_twr_t";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        const auto length = [&] { return ndr_size_struct(r.tower, 0); };
        v.computed("size", r.size, length, wire::uint3264);
        v.computed("tower_length", r.tower_length, length);
        v.range(r.tower_length, r.size, r.size);
        v("tower", r.tower, wire::subcontext<>{0, v.pulling ? r.tower_length : NDR_NO_SIZE});
    }
};

// Gives the towers by which the host offers an interface; the one in the request has port 0.
struct epm_Map {
    static constexpr auto ndr_name = "epm_Map";
    static constexpr uint16_t opnum = 3;
    struct {
        std::optional<GUID> object;
        std::optional<epm_twr_t> map_tower;
        policy_handle entry_handle;
        uint32_t max_towers = 0;
    } in;
    struct {
        policy_handle entry_handle;
        uint32_t num_towers = 0;
        std::vector<std::optional<epm_twr_t>> towers;
        uint32_t result = 0;
    } out;

    static void ndr_in(auto &v, auto &r) {
        v.full("object", r.in.object);
        v.full("map_tower", r.in.map_tower);
        v("entry_handle", r.in.entry_handle);
        v("max_towers", r.in.max_towers);
    }
    static void ndr_out(auto &v, auto &r) {
        v("entry_handle", r.out.entry_handle);
        v.computed("num_towers", r.out.num_towers, [&] { return r.out.towers.size(); });
        const uint64_t count = v.pulling ? r.out.num_towers : r.out.towers.size();
        using towers = wire::array<wire::full<>>;
        v("towers", r.out.towers, wire::varying<towers>{count, {count}});
        v("result", r.out.result);
    }
};

extern const ndr_interface_table ndr_table_epmapper;
