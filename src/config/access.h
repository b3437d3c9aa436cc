#pragma once
// May a host connect? Decided by "hosts allow" and "hosts deny". A word of a list is a name, an
// address, ".domain", "network.", ADDRESS/MASK, "@netgroup", a pattern, ALL, FAIL or LOCAL; what
// follows EXCEPT are exceptions. The allow list comes first.
#include <functional>
#include <string>
#include <vector>

bool check_access(int socket, const std::vector<std::string> &allow,
                  const std::vector<std::string> &deny);
bool allow_access(const std::vector<std::string> &deny, const std::vector<std::string> &allow,
                  const std::string &client_name, const std::string &client_addr);

struct access_client {
    std::string name, addr;
};
bool list_match(const std::vector<std::string> &list, const access_client &client,
                const std::function<bool(const std::string &, const access_client &)> &match);
bool client_match(const std::string &token, const access_client &client);
bool string_match(const std::string &token, const std::string &text);
