#pragma once
// The lmhosts file: a fixed table of names and addresses. Its format is in doc/lmhosts.md.
#include "base/xfile.h"
#include "evhub/util_addr.h"

std::unique_ptr<XFILE> startlmhosts(const std::string &path); // null: there is none to read
// The next entry; false at the end. Type -1 fits every type. An address that cannot be read is
// 0.0.0.0.
bool getlmhostsent(XFILE &file, std::string &name, int &type, sockaddr_storage &address);
inline void endlmhosts(std::unique_ptr<XFILE> &file) { file.reset(); }
