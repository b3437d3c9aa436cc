#pragma once
// Lists of addresses with ports as one text: "10.0.0.1:445,[fe80::1]:139".
#include <string>
#include <string_view>
#include <sys/socket.h>
#include <vector>

struct ip_service {
    sockaddr_storage ss{}; // AF_UNSPEC when there is no address
    int port = 0;          // 0: none
};

std::string ipstr_list_make(const std::vector<ip_service> &list);
// One entry for every item, also where its address cannot be read.
std::vector<ip_service> ipstr_list_parse(std::string_view text);
inline void ipstr_list_free(std::string &text) { text.clear(); }
