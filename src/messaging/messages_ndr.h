// A queue of messages as bytes.
#pragma once

#include "base/data_blob.h"
#include "config/server_id.h"

#include <optional>
#include <string>
#include <vector>

struct messaging_rec {
    uint32_t msg_version = 2;
    uint32_t msg_type = 0;
    server_id dest, src;
    DATA_BLOB buf;
    bool operator==(const messaging_rec &) const = default;
};

using messaging_array = std::vector<messaging_rec>;

DATA_BLOB push_messaging_array(const messaging_array &array);
// None when the bytes end early or count more messages than they can hold.
std::optional<messaging_array> pull_messaging_array(std::span<const uint8_t> bytes);
// For the log.
std::string print_messaging_array(const char *name, const messaging_array &array);
