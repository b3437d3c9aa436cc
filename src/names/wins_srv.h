#pragma once
// The WINS servers of the setting "wins server". Entries may carry a tag: servers with one tag
// stand in for one another, servers of different tags know different names and are all asked. A
// server that does not answer counts as dead for ten minutes, for all processes, when asked from
// the same local address.
#include <netinet/in.h>
#include <string>
#include <vector>

unsigned wins_srv_count();
unsigned wins_srv_count_tag(const std::string &tag);
std::vector<std::string> wins_srv_tags();                  // each once, in the order of the setting
std::vector<in_addr> wins_srv_ips(const std::string &tag); // all of a tag, the dead as well
inline void wins_srv_tags_free(std::vector<std::string> &tags) { tags.clear(); }

// The first server of a tag that is not dead, the first of all when they are; 0.0.0.0 without any.
in_addr wins_srv_ip_tag(const std::string &tag, in_addr source);

bool wins_srv_is_dead(in_addr server, in_addr source);
void wins_srv_died(in_addr server, in_addr source); // does not prolong a mark that is there
void wins_srv_alive(in_addr server, in_addr source);
