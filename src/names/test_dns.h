#pragma once
// For tests: the resolver asks a server on this machine, once, and waits a second for it.
#include <arpa/inet.h>
#include <cstdint>
#include <netinet/in.h>
#include <resolv.h>

inline void use_dns_server(uint16_t port) {
    res_init();
    _res.nscount = 1;
    _res.nsaddr_list[0].sin_family = AF_INET;
    _res.nsaddr_list[0].sin_port = htons(port);
    _res.nsaddr_list[0].sin_addr = {htonl(INADDR_LOOPBACK)};
    _res.retrans = _res.retry = 1;
}
