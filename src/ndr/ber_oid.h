#pragma once
// Object identifiers: dotted text and the content octets of their BER form.
#include "base/data_blob.h"

// At least two arcs, each followed by a full stop. The first two share one octet and wrap there.
bool ber_write_OID_String(DATA_BLOB &octets, const std::string &text);
bool ber_read_OID_String(std::span<const uint8_t> octets, std::string &text);
