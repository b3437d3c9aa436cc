#include "config/access.h"

#include "base/debug.h"
#include "config/name_match.h"
#include "evhub/interface.h"
#include "evhub/socket_names.h"
#include "evhub/util_addr.h"
#include "text/util_str.h"

#include <algorithm>
#include <cctype>
#include <netdb.h>
#include <optional>
#include <unistd.h>

namespace {

const char *yes_no(bool value) { return value ? "Yes" : "No"; }

// An IPv6 address has many spellings, and that of a neighbour comes with its zone: fe80::1%eth0.
bool same_address(const std::string &token, const std::string &text) {
    sockaddr_storage wanted, client;
    return is_ipaddress(token) && token.find('%') == token.npos && is_ipaddress(text) &&
           interpret_string_addr(wanted, token, AI_NUMERICHOST) &&
           interpret_string_addr(client, text, AI_NUMERICHOST) && sockaddr_equal(wanted, client);
}

// ADDRESS/BITS, ADDRESS/MASK or [ADDRESS]/MASK
bool masked_match(const std::string &token, const std::string &text) {
    const size_t slash = token.find('/');
    std::string network = token.substr(0, slash);
    if (token[0] == '[') {
        const size_t close = token.find(']');
        if (close == token.npos || close + 1 != slash)
            return false;
        network = token.substr(1, close - 1);
    }
    sockaddr_storage client, address, mask;
    return interpret_string_addr(client, text, AI_NUMERICHOST) &&
           interpret_string_addr(address, network, 0) && // may be a name
           interpret_netmask(mask, address, token.substr(slash + 1)) &&
           same_net(client, address, mask);
}

bool looks_masked(const std::string &token, const std::string &text) {
    const unsigned char first = text.empty() ? 0 : text[0];
    const bool v4 = token.find('.') != token.npos, v6 = token.find(':') != token.npos;
    return token.find('/') != token.npos &&
           ((isdigit(first) && v4) || token[0] == '[' || ((isxdigit(first) || first == ':') && v6));
}

bool netgroup_match(const std::string &netgroup, const std::string &text) {
    static const std::optional<std::string> domain = [] {
        char name[256] = {};
        const bool known = getdomainname(name, sizeof(name) - 1) == 0 && name[0] &&
                           std::string_view(name) != "(none)";
        if (!known)
            DEBUG(0, "Unable to get default yp domain. Try without it.\n");
        return known ? std::optional<std::string>(name) : std::nullopt;
    }();
    const bool found =
        innetgr(netgroup.c_str(), text.c_str(), nullptr, domain ? domain->c_str() : nullptr);
    DEBUG(5, "looking for %s of domain %s in netgroup %s gave %s\n", text.c_str(),
          domain ? domain->c_str() : "(ANY)", netgroup.c_str(), yes_no(found));
    return found;
}

bool only_ipaddrs_in_list(const std::vector<std::string> &list) {
    return std::all_of(list.begin(), list.end(), [](const std::string &token) {
        const bool plain = strequal(token, "ALL") || strequal(token, "FAIL") ||
                           strequal(token, "EXCEPT") || is_ipaddress(token) ||
                           token.find('/') != token.npos;
        if (!plain)
            DEBUG(3, "only_ipaddrs_in_list: list has non-ip address (%s)\n", token.c_str());
        return plain;
    });
}

} // namespace

bool string_match(const std::string &token, const std::string &text) {
    if (token.empty())
        return false;
    if (token[0] == '.')
        return text.size() > token.size() &&
               strequal(std::string_view(text).substr(text.size() - token.size()), token);
    if (token[0] == '@')
        return netgroup_match(token.substr(1), text);
    if (strequal(token, "ALL") || strequal(token, "FAIL"))
        return true;
    if (strequal(token, "LOCAL"))
        return text.find('.') == text.npos && !strequal(text, "unknown") && !is_ipaddress(text);
    if (strequal(token, text) || same_address(token, text))
        return true;
    if (token.back() == '.')
        return text.starts_with(token);
    if (looks_masked(token, text))
        return masked_match(token, text);
    return token.find_first_of("*?") != token.npos && unix_wild_match(token, text);
}

// "10.1." and "10.*" mean addresses: a host may be named 10.1.example by whoever owns the domain.
static bool means_addresses(const std::string &token) {
    return isdigit((unsigned char)token[0]) && token.find('.') != token.npos &&
           token.find_first_not_of("0123456789.*?") == token.npos;
}

bool client_match(const std::string &token, const access_client &client) {
    constexpr std::string_view mapped = "::ffff:"; // an IPv4 address as an IPv6 socket sees it
    auto is_mapped = [&](const std::string &text) {
        return strnequal(text, mapped, mapped.size());
    };
    return string_match(token, client.addr) ||
           (is_mapped(client.addr) && !is_mapped(token) &&
            string_match(token, client.addr.substr(mapped.size()))) ||
           (!client.name.empty() && !means_addresses(token) && string_match(token, client.name));
}

bool list_match(const std::vector<std::string> &list, const access_client &client,
                const std::function<bool(const std::string &, const access_client &)> &match) {
    const auto except = std::find_if(list.begin(), list.end(), [](const std::string &token) {
        return strequal(token, "EXCEPT");
    });
    auto matches = [&](const std::string &token) { return match(token, client); };
    return std::any_of(list.begin(), except, matches) && std::none_of(except, list.end(), matches);
}

bool allow_access(const std::vector<std::string> &deny, const std::vector<std::string> &allow,
                  const std::string &client_name, const std::string &client_addr) {
    // A host without a name comes under its address, with "_" for each colon.
    std::string nameless = client_addr;
    std::replace_if(
        nameless.begin(), nameless.end(), [](char c) { return c == ':' || c == '%'; }, '_');
    const access_client client{client_name == nameless ? "" : client_name, client_addr};
    auto in = [&](const std::vector<std::string> &list) {
        return list_match(list, client, client_match);
    };
    if (client_addr == "127.0.0.1" || client_addr == "::1")
        return !in(deny) || in(allow);
    if (allow.empty())
        return !in(deny);
    return in(allow) || (!deny.empty() && !in(deny));
}

bool check_access(int socket, const std::vector<std::string> &allow,
                  const std::vector<std::string> &deny) {
    if (allow.empty() && deny.empty())
        return true;
    std::string name;
    if (only_ipaddrs_in_list(allow) && only_ipaddrs_in_list(deny)) {
        DEBUG(3, "check_access: no hostnames in host allow/deny list.\n");
    } else {
        DEBUG(3, "check_access: hostnames in host allow/deny list.\n");
        name = get_peer_name(socket, true);
    }
    const std::string address = get_peer_addr(socket);
    const bool allowed = allow_access(deny, allow, name, address);
    if (allowed)
        DEBUG(2, "Allowed connection from %s (%s)\n", name.c_str(), address.c_str());
    else
        DEBUG(0, "Denied connection from %s (%s)\n", name.c_str(), address.c_str());
    return allowed;
}
