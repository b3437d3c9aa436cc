#pragma once
// A hash or key of 16 bytes on its way through a computation; it is wiped behind us.
#include "base/secret.h"
#include "crypto/des.h"

struct hash16 : secret {
    hash16() : secret(size_t(16)) {}
    bytes_out<16> out() { return bytes_out<16>(data(), 16); }
};
