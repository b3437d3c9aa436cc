#pragma once
// Identifies a process to the messages between processes; config/server_id.h has the operations.
#include <cstdint>

struct server_id {
    int32_t id = -1; // the process id; -1: no process
    bool operator==(const server_id &) const = default;
};
