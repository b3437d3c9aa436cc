#pragma once
// Globally unique identifiers (RFC 4122).
#include <array>
#include <cstdint>
#include <span>
#include <string>

struct GUID {
    uint32_t time_low = 0;
    uint16_t time_mid = 0;
    uint16_t time_hi_and_version = 0;
    std::array<uint8_t, 2> clock_seq{};
    std::array<uint8_t, 6> node{};

    bool operator==(const GUID &) const = default;
};

struct policy_handle { // what a server gives out for an open object
    uint32_t handle_type = 0;
    GUID uuid;

    bool operator==(const policy_handle &) const = default;
};
inline bool policy_hnd_equal(const policy_handle &a, const policy_handle &b) { return a == b; }
inline bool is_valid_policy_hnd(const policy_handle &handle) { return handle != policy_handle{}; }

// The 16 bytes that travel: the numbers little-endian, the rest as it stands.
using flat_guid = std::array<uint8_t, 16>;
flat_guid smb_uuid_pack(const GUID &guid);
GUID smb_uuid_unpack(std::span<const uint8_t, 16> flat);
std::string guid_binstring(const GUID &guid); // the flat form escaped for directory filters
