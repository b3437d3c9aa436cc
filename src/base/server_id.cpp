#include "base/server_id.h"

#include "base/debug.h"

#include <charconv>
#include <unistd.h>

server_id procid_self() { return pid_to_procid(getpid()); }
server_id server_id_self() { return procid_self(); }
server_id pid_to_procid(pid_t pid) { return {pid}; }
pid_t procid_to_pid(const server_id &id) { return id.id; }
bool procid_equal(const server_id &a, const server_id &b) { return a == b; }
bool cluster_id_equal(const server_id &a, const server_id &b) { return a == b; }
bool procid_valid(const server_id &id) { return id.id != -1; }
bool procid_is_local(const server_id &) { return true; }
bool procid_is_me(const server_id &id) { return id.id == getpid(); }
std::string procid_str(const server_id &id) { return std::to_string(id.id); }
std::string procid_str_static(const server_id &id) { return procid_str(id); }

server_id interpret_pid(std::string_view text) {
    server_id id;
    std::from_chars(text.data(), text.data() + text.size(), id.id);
    return id.id < 0 ? server_id() : id;
}

static uint32_t my_vnn = 0;
uint32_t get_my_vnn() { return my_vnn; }
void set_my_vnn(uint32_t vnn) {
    DEBUG(10, "vnn pid %d = %u\n", int(getpid()), vnn);
    my_vnn = vnn;
}
