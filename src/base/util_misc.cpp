#include "base/util_misc.h"

#include "base/sys_accounts.h"

#include <cctype>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <optional>

std::string uidtoname(uid_t uid) {
    const passwd *user = sys_getpwuid(uid);
    return user ? user->pw_name : std::to_string(uid);
}

std::string gidtoname(gid_t gid) {
    const group *found = sys_getgrgid(gid);
    return found ? found->gr_name : std::to_string(gid);
}

// A number in any of the usual bases, when the text is nothing else.
static std::optional<uint32_t> whole_number(const std::string &text) {
    char *end;
    unsigned long number = strtoul(text.c_str(), &end, 0);
    if (!isdigit(static_cast<unsigned char>(text[0])) || *end != '\0' || number > UINT32_MAX)
        return {};
    return uint32_t(number);
}

uid_t nametouid(const std::string &name) {
    if (const passwd *user = sys_getpwnam(name.c_str()))
        return user->pw_uid;
    return whole_number(name).value_or(-1);
}

gid_t nametogid(const std::string &name) {
    if (std::optional<uint32_t> number = whole_number(name))
        return *number;
    const group *found = sys_getgrnam(name.c_str());
    return found ? found->gr_gid : -1;
}

bool yesno(const std::string &question) {
    fputs(question.c_str(), stdout);
    fflush(stdout);
    const int first = getchar();
    for (int c = first; c != '\n' && c != EOF;)
        c = getchar(); // or the rest of the line answers the next question
    return first == 'y' || first == 'Y';
}
