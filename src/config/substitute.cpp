#include "config/substitute.h"

#include "base/debug.h"
#include "base/server_id.h"
#include "base/server_stubs.h"
#include "base/smb_header.h"
#include "base/time.h"
#include "base/util_misc.h"
#include "base/version.h"
#include "config/loadparm.h"
#include "config/username.h"
#include "config/util_names.h"
#include "evhub/socket_names.h"
#include "text/charcnv.h"
#include "text/string_sub.h"
#include "text/util_str.h"

#include <cstdlib>
#include <unistd.h>

user_info current_user_info;
std::string remote_proto = "UNKNOWN";

namespace {

struct machine_name {
    std::string name;
    bool permanent = false;
};
machine_name local_machine, remote_machine;
std::string smb_user_name;
std::function<std::optional<std::string>()> domain_sid_source;

std::string trimmed(std::string_view text) {
    std::string result(text);
    trim_char(result, ' ', ' ');
    return result;
}

// Letters, digits and ".", blank, "-" and "_" stay; anything else becomes "_".
std::string safe_name(const std::string &name) {
    std::string result(name.size() + 1, '\0');
    alpha_strcpy_fn(result.data(), name.c_str(), ". _-", result.size());
    result.resize(name.size());
    return result;
}

std::string safe_lower_name(const std::string &name) { return strlower_hmem(safe_name(name)); }

} // namespace

void sub_set_smb_name(std::string_view name) {
    const std::string user = strlower_hmem(trimmed(name));
    if (user.empty())
        return;
    smb_user_name = safe_name(user);
    if (user.back() == '$') // a machine account
        smb_user_name.back() = '$';
}

void set_current_user_info(std::string_view smb_name, std::string_view unix_name,
                           std::string_view domain) {
    auto field = [](std::string_view text) { return std::string(text.substr(0, 255)); };
    current_user_info = {field(smb_name), field(unix_name), field(domain)};
    sub_set_smb_name(current_user_info.smb_name);
}

std::string get_current_username() {
    return current_user_info.smb_name.empty() ? smb_user_name : current_user_info.smb_name;
}

bool set_remote_machine_name(std::string_view name, bool permanent) {
    if (!remote_machine.permanent)
        remote_machine = {safe_lower_name(trimmed(name)), permanent};
    return true;
}
std::string get_remote_machine_name() { return remote_machine.name; }

bool set_local_machine_name(std::string_view name, bool permanent) {
    const std::string wanted = trimmed(name);
    // What a client calls a server whose name it does not know.
    if (strequal(wanted, "*SMBSERVER") || strequal(wanted, "*SMBSERV"))
        local_machine.name = client_socket_addr(get_client_fd());
    else if (!local_machine.permanent)
        local_machine = {safe_lower_name(wanted), permanent};
    return true;
}
std::string get_local_machine_name() {
    return local_machine.name.empty() ? global_myname() : local_machine.name;
}
void free_local_machine_name() { local_machine.name.clear(); }

std::string automount_server() {
    std::string server = get_local_machine_name();
    DEBUG(4, "Home server: %s\n", server.c_str());
    return server;
}

std::string automount_path(const std::string &user) {
    std::string path = get_user_home_dir(user).value_or("");
    DEBUG(4, "Home server path: %s\n", path.c_str());
    return path;
}

void set_longvar_domainsid(std::function<std::optional<std::string>()> domain_sid) {
    domain_sid_source = std::move(domain_sid);
}
std::optional<std::string> longvar_domainsid() {
    return domain_sid_source ? domain_sid_source() : std::nullopt;
}

namespace {

struct macro {
    macro(std::string value, size_t length = 2) : value(std::move(value)), length(length) {}
    std::string value;
    size_t length; // of the macro in the text
};
using found_macro = std::optional<macro>; // none: the text stays as it is

constexpr struct {
    const char *name;
    std::optional<std::string> (*value)();
} long_variables[] = {{"DomainSID", longvar_domainsid}};

// %$(NAME)
found_macro environment_macro(std::string_view at) {
    if (at.substr(0, 3) != "%$(")
        return {};
    const size_t end = at.find(')');
    if (end == at.npos) {
        DEBUG(0, "expand_env_var: Unterminated environment variable [%s]\n",
              std::string(at).c_str());
        return {};
    }
    const std::string name(at.substr(3, end - 3));
    const char *value = getenv(name.c_str());
    if (!value) {
        DEBUG(0, "expand_env_var: Environment variable [%s] not set\n", name.c_str());
        return {};
    }
    return macro(value, end + 1);
}

// %(NAME)
found_macro long_macro(std::string_view at) {
    const size_t end = at.find(')');
    if (end == at.npos) {
        DEBUG(0, "realloc_expand_longvar: Unterminated environment variable [%s]\n",
              std::string(at).c_str());
        return {};
    }
    const std::string name(at.substr(2, end - 2).substr(0, 255));
    DEBUG(7, "get_longvar_val: expanding variable [%s]\n", name.c_str());
    for (const auto &variable : long_variables)
        if (strequal(variable.name, name))
            if (auto value = variable.value())
                return macro(*value, end + 1);
    DEBUG(0, "realloc_expand_longvar: Variable [%s] not set.  Skipping\n", name.c_str());
    return {};
}

std::string peer_address() {
    const std::string address = client_addr(get_client_fd());
    return strnequal(address, "::ffff:", 7) ? address.substr(7) : address;
}

found_macro basic_macro(std::string_view at, std::string_view smb_name, std::string_view domain) {
    switch (at[1]) {
    case 'U':
        return strlower_hmem(smb_name);
    case 'G':
        if (auto user = Get_Pwnam_alloc(std::string(smb_name)))
            return gidtoname(user->pw_gid);
        return {};
    case 'D':
        return strupper_hmem(domain);
    case 'I':
        return peer_address();
    case 'i':
        return client_socket_addr(get_client_fd());
    case 'L':
        if (strnequal(at, "%LOGONSERVER%", 13))
            return {};
        return get_local_machine_name();
    case 'N':
        return automount_server();
    case 'M':
        return client_name(get_client_fd());
    case 'R':
        return remote_proto;
    case 'T':
        return current_timestring(false);
    case 'a':
        return std::string(get_remote_arch_str());
    case 'd':
        return std::to_string(getpid());
    case 'h':
        return myhostname();
    case 'm':
        return get_remote_machine_name();
    case 'v':
        return std::string(vexil_version_string());
    case 'w':
        return lp_nsbridge_separator();
    case 'V':
        return std::to_string(get_my_vnn());
    case '$':
        return environment_macro(at);
    case '(':
        return long_macro(at);
    default:
        return {};
    }
}

// What is inserted holds no "%", so that it is never expanded again.
template <class FIND> std::string expand(std::string text, FIND find) {
    size_t at = 0;
    while ((at = text.find('%', at)) != text.npos && at + 1 < text.size()) {
        const found_macro found = find(std::string_view(text).substr(at));
        if (!found) {
            at++;
            continue;
        }
        const std::string macro_text = text.substr(at, found->length);
        const std::string value = realloc_string_sub(macro_text, macro_text, found->value);
        text.replace(at, found->length, value);
        at += value.size();
    }
    return text;
}

} // namespace

std::string alloc_sub_basic(std::string_view smb_name, std::string_view domain,
                            std::string_view text) {
    return expand(std::string(text),
                  [&](std::string_view at) { return basic_macro(at, smb_name, domain); });
}

std::string hmem_sub_basic(std::string_view smb_name, std::string_view domain,
                           std::string_view text) {
    return alloc_sub_basic(smb_name, domain, text);
}

bool str_list_sub_basic(std::vector<std::string> &list, std::string_view smb_name,
                        std::string_view domain) {
    for (std::string &text : list)
        text = alloc_sub_basic(smb_name, domain, text);
    return true;
}

void standard_sub_basic(std::string_view smb_name, std::string_view domain, std::string &text,
                        size_t length) {
    text = alloc_sub_basic(smb_name, domain, text).substr(0, length - 1);
}

std::string alloc_sub_advanced(std::string_view service, const std::string &user,
                               std::string_view connect_path, gid_t gid, std::string_view smb_name,
                               std::string_view domain, std::string_view text) {
    auto advanced = [&](std::string_view at) -> found_macro {
        switch (at[1]) {
        case 'N':
            return automount_server();
        case 'H':
            if (auto home = get_user_home_dir(user))
                return *home;
            return {};
        case 'P':
            return std::string(connect_path);
        case 'S':
            return std::string(service);
        case 'g':
            return gidtoname(gid);
        case 'u':
            return user;
        case 'p':
            return automount_path(std::string(service));
        default:
            return {};
        }
    };
    return alloc_sub_basic(smb_name, domain, expand(std::string(text), advanced));
}

std::string hmem_sub_advanced(std::string_view service, const std::string &user,
                              std::string_view connect_path, gid_t gid, std::string_view smb_name,
                              std::string_view domain, std::string_view text) {
    return alloc_sub_advanced(service, user, connect_path, gid, smb_name, domain, text);
}

void standard_sub_advanced(std::string_view service, const std::string &user,
                           std::string_view connect_path, gid_t gid, std::string_view smb_name,
                           std::string_view domain, std::string &text, size_t length) {
    text = alloc_sub_advanced(service, user, connect_path, gid, smb_name, domain, text)
               .substr(0, length - 1);
}

std::string standard_sub_conn(const connection_struct &connection, std::string_view text) {
    return hmem_sub_advanced(lp_servicename(connection.service), connection.unix_name,
                             connection.connect_path, connection.gid, smb_user_name, "", text);
}

std::string hmem_sub_specified(std::string_view text, std::string_view user,
                               std::string_view domain, uid_t, gid_t gid) {
    auto specified = [&](std::string_view at) -> found_macro {
        switch (at[1]) {
        case 'U':
        case 'u':
            return std::string(user);
        case 'G':
        case 'g':
            return gid == gid_t(-1) ? "NO_GROUP" : gidtoname(gid);
        case 'D':
            return std::string(domain);
        case 'N':
            return automount_server();
        default:
            return {};
        }
    };
    return alloc_sub_basic(user, domain, expand(std::string(text), specified));
}
