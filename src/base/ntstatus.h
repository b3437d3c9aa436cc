#pragma once
// NTSTATUS, the result of most operations, with its names. Texts and mappings are in base/nterr.h.
#include <cstdint>

enum class [[nodiscard]] NTSTATUS : uint32_t {}; // a type of its own: no mix-up with WERROR or int

#define X(name, code, windows) inline constexpr NTSTATUS name{code};
#include "base/nt_names.inc"
#undef X

constexpr bool NT_STATUS_IS_OK(NTSTATUS s) { return s == NT_STATUS_OK; }
constexpr bool NT_STATUS_IS_ERR(NTSTATUS s) { return (uint32_t(s) & 0xC0000000u) == 0xC0000000u; }
constexpr uint32_t NT_STATUS_V(NTSTATUS s) { return uint32_t(s); }

// A DOS error of the old protocol inside an NTSTATUS.
constexpr NTSTATUS NT_STATUS_DOS(uint8_t cls, uint16_t code) {
    return NTSTATUS{0xF1000000u | uint32_t{cls} << 16 | code};
}
constexpr bool NT_STATUS_IS_DOS(NTSTATUS s) { return uint32_t(s) >> 24 == 0xF1; }
constexpr uint8_t NT_STATUS_DOS_CLASS(NTSTATUS s) { return uint8_t(uint32_t(s) >> 16); }
constexpr uint16_t NT_STATUS_DOS_CODE(NTSTATUS s) { return uint16_t(uint32_t(s)); }
