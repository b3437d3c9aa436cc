#pragma once
// WERROR, the result of registry and configuration-store operations, with its names. Texts and
// mappings are in base/nterr.h.
#include <cstdint>

enum class [[nodiscard]] WERROR : uint32_t {};

#define X(name, code) inline constexpr WERROR name{code};
#define AGAIN(name, code)
#include "base/werr_names.inc"
#undef X
#undef AGAIN

constexpr bool W_ERROR_IS_OK(WERROR e) { return e == WERR_OK; }
