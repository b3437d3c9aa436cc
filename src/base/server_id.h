#pragma once
// The identities of processes in the messages between them.
#include <cstdint>
#include <string>
#include <string_view>
#include <sys/types.h>

struct server_id {
    int32_t id = -1; // the process id; -1: no process
    bool operator==(const server_id &) const = default;
};

server_id procid_self();
server_id server_id_self();
server_id pid_to_procid(pid_t pid);
pid_t procid_to_pid(const server_id &id);
bool procid_equal(const server_id &a, const server_id &b);
bool cluster_id_equal(const server_id &a, const server_id &b);
bool procid_valid(const server_id &id);
bool procid_is_local(const server_id &id);
bool procid_is_me(const server_id &id);
std::string procid_str(const server_id &id);
std::string procid_str_static(const server_id &id);
server_id interpret_pid(std::string_view text);

// The number of this node in a cluster.
uint32_t get_my_vnn();
void set_my_vnn(uint32_t vnn);
