#include "config/username.h"

#include "base/debug.h"
#include "base/sys_accounts.h"
#include "config/loadparm.h"
#include "text/letter_case.h"
#include "text/util_str.h"

#include <cerrno>
#include <cstring>
#include <map>

namespace {

constexpr size_t LONGEST_NAME = 255;

std::map<std::string, unix_user> &name_cache() {
    static std::map<std::string, unix_user> cache;
    return cache;
}

// Every spelling with exactly n more capitals at or after start.
std::optional<unix_user> try_upper_case_combinations(std::string &name, size_t start, int n) {
    if (n <= 0 || start >= name.size())
        return getpwnam_alloc(name);
    for (size_t i = start; i + n <= name.size(); i++) {
        const char letter = name[i];
        name[i] = toupper_ascii_fast(letter);
        if (name[i] == letter)
            continue;
        if (auto found = try_upper_case_combinations(name, i + 1, n - 1))
            return found;
        name[i] = letter;
    }
    return {};
}

std::optional<unix_user> try_spellings(const std::string &given) {
    std::string name = given;
    strlower_m(name);
    // Bytes that the unix charset lacks have become "_": that would be another user.
    if (!strequal(name, given))
        return getpwnam_alloc(given);
    DEBUG(5, "Trying _Get_Pwnam(), username as lowercase is %s\n", name.c_str());
    if (auto found = getpwnam_alloc(name))
        return found;

    if (name != given) {
        DEBUG(5, "Trying _Get_Pwnam(), username as given is %s\n", given.c_str());
        if (auto found = getpwnam_alloc(given))
            return found;
    }

    strupper_m(name);
    if (name != given) {
        DEBUG(5, "Trying _Get_Pwnam(), username as uppercase is %s\n", name.c_str());
        if (auto found = getpwnam_alloc(name))
            return found;
    }

    strlower_m(name);
    const int most = lp_usernamelevel();
    DEBUG(5, "Checking combinations of %d uppercase letters in %s\n", most, name.c_str());
    for (int n = 1; n <= most; n++)
        if (auto found = try_upper_case_combinations(name, 0, n))
            return found;
    return {};
}

} // namespace

unix_user tcopy_passwd(const passwd &entry) {
    auto text = [](const char *s) { return std::string(s ? s : ""); };
    return {text(entry.pw_name),  text(entry.pw_passwd), entry.pw_uid,        entry.pw_gid,
            text(entry.pw_gecos), text(entry.pw_dir),    text(entry.pw_shell)};
}

std::optional<unix_user> getpwnam_alloc(const std::string &name) {
    if (auto cached = name_cache().find(name); cached != name_cache().end())
        return cached->second;
    errno = 0;
    const passwd *entry = sys_getpwnam(name.c_str());
    if (!entry) {
        // Other errors only mean that there is no such user.
        if (errno == EMFILE || errno == ENFILE || errno == ENOMEM || errno == EIO)
            DEBUG(0, "Can't look up the Unix user %s: %s\n", name.c_str(), strerror(errno));
        return {};
    }
    return name_cache().emplace(name, tcopy_passwd(*entry)).first->second;
}

std::optional<unix_user> getpwuid_alloc(uid_t uid) {
    const passwd *entry = sys_getpwuid(uid);
    return entry ? std::optional(tcopy_passwd(*entry)) : std::nullopt;
}

void flush_pwnam_cache() { name_cache().clear(); }

std::optional<unix_user> Get_Pwnam_alloc(const std::string &name) {
    if (name.empty()) {
        DEBUG(10, "Get_Pwnam: empty username!\n");
        return {};
    }
    DEBUG(5, "Finding user %s\n", name.c_str());
    std::optional<unix_user> found;
    if (name.size() <= LONGEST_NAME)
        found = try_spellings(name);
    DEBUG(5, "Get_Pwnam_internals %s find user [%s]!\n", found ? "did" : "didn't", name.c_str());
    return found;
}

std::optional<std::string> get_user_home_dir(const std::string &name) {
    auto user = Get_Pwnam_alloc(name);
    return user ? std::optional(user->pw_dir) : std::nullopt;
}
