#pragma once
// Globally unique identifiers (RFC 4122).
#include <array>
#include <cstdint>

struct GUID {
    uint32_t time_low = 0;
    uint16_t time_mid = 0;
    uint16_t time_hi_and_version = 0;
    std::array<uint8_t, 2> clock_seq{};
    std::array<uint8_t, 6> node{};

    bool operator==(const GUID &) const = default;
};
