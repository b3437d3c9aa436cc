#include "names/lmhosts.h"

#include "base/debug.h"
#include "base/tokens.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>

std::unique_ptr<XFILE> startlmhosts(const std::string &path) {
    std::unique_ptr<XFILE> file = x_fopen(path, O_RDONLY, 0);
    if (!file)
        DEBUG(4, "startlmhosts: Can't open lmhosts file %s. Error was %s\n", path.c_str(),
              strerror(errno));
    return file;
}

// Takes the type off a name that has one: "PDC#1b". False when nothing readable follows the "#".
static bool split_type(std::string &name, int &type) {
    type = -1;
    const size_t mark = name.find('#');
    if (mark == std::string::npos)
        return true;
    const char *digits = name.c_str() + mark + 1;
    char *end;
    type = int(strtol(digits, &end, 16));
    if (end == digits)
        return false;
    name.resize(mark);
    return true;
}

bool getlmhostsent(XFILE &file, std::string &name, int &type, sockaddr_storage &address) {
    while (const std::optional<std::string> line = fgets_slash(file)) {
        if (line->starts_with('#'))
            continue;
        std::string_view rest = *line;
        std::string ip, flags, extra;
        if (!next_token_hmem(rest, ip))
            continue;
        if (!next_token_hmem(rest, name)) {
            DEBUG(0, "getlmhostsent: Ill formed hosts line [%s]\n", line->c_str());
            continue;
        }
        if (next_token_hmem(rest, flags) && next_token_hmem(rest, extra)) {
            DEBUG(0, "getlmhostsent: too many columns in lmhosts file (obsolete syntax)\n");
            continue;
        }
        DEBUG(4, "getlmhostsent: lmhost entry: %s %s %s\n", ip.c_str(), name.c_str(),
              flags.c_str());
        if (flags.find_first_of("GS") != std::string::npos) {
            DEBUG(0, "getlmhostsent: group flag in lmhosts ignored (obsolete)\n");
            continue;
        }
        if (!interpret_string_addr(address, ip, AI_NUMERICHOST))
            DEBUG(0, "getlmhostsent: invalid address %s.\n", ip.c_str());
        if (split_type(name, type))
            return true;
        DEBUG(0, "getlmhostsent: invalid name %s containing '#'.\n", name.c_str());
    }
    return false;
}
