#pragma once
// NetBIOS names: 15 bytes for a machine, a group or a user, and one that says what the name stands
// for. On the wire each of the 16 bytes is two letters, and the scope follows as further labels.
#include "base/data_blob.h"

#include <array>
#include <optional>
#include <span>
#include <string>
#include <string_view>

enum : int { // what a name stands for: its 16th byte
    NBT_NAME_CLIENT = 0x00,
    NBT_NAME_MS = 0x01,
    NBT_NAME_USER = 0x03,
    NBT_NAME_SERVER = 0x20,
    NBT_NAME_PDC = 0x1B,
    NBT_NAME_LOGON = 0x1C, // the domain controllers
    NBT_NAME_MASTER = 0x1D,
    NBT_NAME_BROWSER = 0x1E,
};

struct nmb_name {      // texts in the DOS charset
    std::string name;  // in upper case, at most 15 bytes
    std::string scope; // at most 63
    uint8_t name_type = 0;
};

nmb_name make_nmb_name(std::string_view name, int type); // with the configured scope
bool nmb_name_equal(const nmb_name &a, const nmb_name &b);
std::string nmb_namestr(const nmb_name &name); // "FRED<20>"

// The name as packets hold it: length byte, 32 letters, the labels of the scope, a zero.
DATA_BLOB nmb_name_wire(const nmb_name &name);
// The same as session requests hold it, where "*" has no type.
DATA_BLOB name_mangle(const nmb_name &name);
DATA_BLOB name_mangle(std::string_view name, int type);

int name_len(std::span<const uint8_t> packet); // of the name at its start, or -1
// The name at a place of a packet, with its padding, in our own charset. Gives its type; 0 and no
// name for letters that are none, -1 when it does not lie inside the packet.
int name_extract(std::span<const uint8_t> packet, size_t offset, std::string &name);

// ---- the pieces

// Name, padding and type: the 16 bytes.
std::array<uint8_t, 16> put_name(std::string_view name, char pad, uint8_t type);
std::string nmb_trimmed(std::string name); // up to its first zero byte, without its padding
std::string nmb_letters(std::span<const uint8_t> bytes);
// None for anything but pairs of letters from A to P, and for more than 16 bytes.
std::optional<std::string> nmb_letters_decode(std::string_view letters);
