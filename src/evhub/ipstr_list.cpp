#include "evhub/ipstr_list.h"

#include "base/tokens.h"
#include "evhub/socket_names.h"
#include "evhub/util_addr.h"

#include <cstdlib>

std::string ipstr_list_make(const std::vector<ip_service> &list) {
    std::string text;
    for (const ip_service &entry : list) {
        std::string address = print_sockaddr(entry.ss);
        if (entry.ss.ss_family != AF_INET)
            address = "[" + address + "]";
        text += (text.empty() ? "" : ",") + address + ":" + std::to_string(entry.port);
    }
    return text;
}

std::vector<ip_service> ipstr_list_parse(std::string_view text) {
    std::vector<ip_service> list;
    for (std::string item; next_token_hmem(text, item, ",");) {
        ip_service entry;
        size_t end = item.rfind(']'), colon = item.rfind(':');
        if (colon != item.npos && (end == item.npos || colon > end)) {
            entry.port = atoi(item.c_str() + colon + 1);
            item.resize(colon);
        }
        if (item.starts_with('['))
            item = end == item.npos ? "" : item.substr(1, end - 1);
        if (!interpret_string_addr(entry.ss, item, AI_NUMERICHOST))
            entry.ss = {};
        list.push_back(entry);
    }
    return list;
}
