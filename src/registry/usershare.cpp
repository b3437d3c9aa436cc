#include "registry/usershare.h"

#include "base/debug.h"
#include "base/system.h"
#include "base/util_file.h"
#include "config/loadparm.h"
#include "config/loadparm_services.h"
#include "registry/sharesec.h"
#include "text/util_str.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <dirent.h>
#include <memory>
#include <set>

namespace {

constexpr off_t MAX_USERSHARE_FILE_SIZE = 10240;

// ---- One file

struct usershare {
    std::string path, comment;
    security_descriptor sd;
    bool guest_ok = false;
};

bool check_usershare_stat(const std::string &file, const struct stat &status) {
    if (!S_ISREG(status.st_mode)) {
        DEBUG(0, "check_usershare_stat: file %s owned by uid %u is not a regular file\n",
              file.c_str(), status.st_uid);
        return false;
    }
    if (status.st_mode & S_IWOTH) {
        DEBUG(0,
              "check_usershare_stat: file %s owned by uid %u allows public write. Refusing to "
              "allow as a usershare file.\n",
              file.c_str(), status.st_uid);
        return false;
    }
    if (status.st_size > MAX_USERSHARE_FILE_SIZE) {
        DEBUG(0,
              "check_usershare_stat: file %s owned by uid %u is too large (%u) to be a user share "
              "file.\n",
              file.c_str(), status.st_uid, unsigned(status.st_size));
        return false;
    }
    return true;
}

// The lines of the file that was looked at, if no other one has taken its place.
std::optional<std::vector<std::string>> read_usershare_file(const std::string &file,
                                                            const struct stat &seen) {
    const unique_fd fd(open(file.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    struct stat opened;
    if (!fd || fstat(fd.get(), &opened) != 0) {
        DEBUG(0, "process_usershare_file: unable to open %s. %s\n", file.c_str(), strerror(errno));
        return std::nullopt;
    }
    if (opened.st_dev != seen.st_dev || opened.st_ino != seen.st_ino) {
        DEBUG(0,
              "process_usershare_file: fstat of %s is a different file from lstat. Symlink "
              "spoofing going on ?\n",
              file.c_str());
        return std::nullopt;
    }
    return fd_lines_load(fd.get(), MAX_USERSHARE_FILE_SIZE);
}

std::string resolved(const std::string &path) {
    const std::unique_ptr<char, decltype(&free)> real(realpath(path.c_str(), nullptr), free);
    return real ? real.get() : path;
}

// Does a path without links and dots begin with an entry of the list?
bool has_listed_prefix(const std::string &path, const str_list &list) {
    return std::any_of(list.begin(), list.end(), [&](const std::string &entry) {
        std::string prefix = resolved(entry);
        if (entry.ends_with('/') && !prefix.ends_with('/'))
            prefix += '/';
        return path.starts_with(prefix);
    });
}

// Why the path may not be shared, or null.
const char *refuse_path(const std::string &path, uid_t file_owner) {
    if (!path.starts_with('/'))
        return "is not an absolute path";
    if (lp_string(path) != path) // whoever connects would choose the directory
        return "holds a macro";
    const std::string real = resolved(path);
    if (has_listed_prefix(real + "/", lp_usershare_prefix_deny_list()))
        return "is below an entry of 'usershare prefix deny list'";
    const str_list allowed = lp_usershare_prefix_allow_list();
    if (!allowed.empty() && !has_listed_prefix(real, allowed))
        return "is not below an entry of 'usershare prefix allow list'";
    struct stat status;
    if (stat(real.c_str(), &status) != 0 || !S_ISDIR(status.st_mode))
        return "is not a directory";
    if (lp_usershare_owner_only() && file_owner != 0 && status.st_uid != file_owner)
        return "does not belong to the owner of the file";
    return nullptr;
}

// What follows the name, without the blanks around it.
bool take_field(const std::string &line, std::string_view name, std::string &value) {
    if (!line.starts_with(name))
        return false;
    value = line.substr(name.size());
    trim_char(value, ' ', ' ');
    return true;
}

// The path is looked at also when the share is known with it: the file may be another user's now,
// and a link may stand where the directory was.
std::optional<usershare> parse_usershare_file(const std::string &file,
                                              const std::vector<std::string> &lines,
                                              uid_t file_owner) {
    auto fail = [&](const std::string &why) {
        DEBUG(2, "parse_usershare_file: file %s: %s\n", file.c_str(), why.c_str());
        return std::nullopt;
    };
    const bool version_2 = !lines.empty() && lines[0] == "#VERSION 2";
    if (!version_2 && (lines.empty() || lines[0] != "#VERSION 1"))
        return fail("unknown version");
    if (lines.size() < (version_2 ? 5 : 4))
        return fail("too few lines");

    usershare share;
    std::string acl;
    if (!take_field(lines[1], "path=", share.path) ||
        !take_field(lines[2], "comment=", share.comment) ||
        !take_field(lines[3], "usershare_acl=", acl) ||
        (version_2 && !lines[4].starts_with("guest_ok=")))
        return fail("not the expected lines");
    trim_char(share.comment, '"', '"');
    share.guest_ok = version_2 && lines[4].starts_with("guest_ok=y");
    auto sd = parse_usershare_acl(acl);
    if (!sd)
        return fail("bad access list " + acl);
    share.sd = std::move(*sd);
    if (const char *why = refuse_path(share.path, file_owner))
        return fail("path " + share.path + " " + why);
    return share;
}

// Compares times of change (ctime): with the time of modification, which users can set, the file of
// one could pass for that of another, whose share would go on.
bool same_time(const timespec &a, const timespec &b) {
    return a.tv_sec == b.tv_sec && a.tv_nsec == b.tv_nsec;
}

// Names that mean more than one share.
bool reserved_name(const std::string &name) {
    static constexpr const char *reserved[] = {"global", "globals", "homes", "printers"};
    return std::any_of(std::begin(reserved), std::end(reserved),
                       [&](const char *one) { return strwicmp(name, one) == 0; });
}

// ---- The directory

// lstat of the file of a share; false when there is none.
bool find_usershare_file(const std::string &name, struct stat &status) {
    return lstat((lp_usershare_path() + "/" + name).c_str(), &status) == 0 &&
           S_ISREG(status.st_mode);
}

// The access list goes only with the file: without it, the share would be open to everyone in other
// processes. Gives whether the file has gone.
bool delete_list_without_file(const std::string &name) {
    struct stat status;
    const auto gone = [&] { return !find_usershare_file(name, status); };
    if (!gone())
        return false;
    delete_share_security(name, gone); // under the lock: a new share may have come, and its list
    return true;
}

// Shares that this process has removed while their files, and so their lists, were there.
std::set<std::string> removed_before_file;

// Its file has gone, makes no share any more, or was one too many for this process.
void remove_usershare(int service) {
    const std::string name = lp().services[service].name;
    lp_remove_service(service);
    if (delete_list_without_file(name))
        removed_before_file.erase(name);
    else
        removed_before_file.insert(name);
}

// A service was found under its name: is its file still there, and the same?
int usershare_exists(int service) {
    const service_record &record = lp().services[service];
    const std::string name = record.name;
    struct stat status;
    if (!find_usershare_file(name, status)) {
        remove_usershare(service);
        return -1;
    }
    if (same_time(status.st_ctim, record.usershare_last_mod))
        return service;
    remove_usershare(service);
    return load_usershare_service(name);
}

// The directory must be one where nobody can replace the files of others. Gives the model of the
// shares, -1 for the defaults.
bool check_usershare_directory(const std::string &path, int &template_service) {
    lp_set_usershare_check(usershare_exists);
    if (path.empty() || lp_usershare_max_shares() <= 0)
        return false;
    struct stat status;
    if (stat(path.c_str(), &status) != 0 || !S_ISDIR(status.st_mode)) {
        DEBUG(0, "load_usershare_shares: %s is not a directory\n", path.c_str());
        return false;
    }
    if (status.st_uid != 0 || !(status.st_mode & S_ISVTX) || (status.st_mode & S_IWOTH)) {
        DEBUG(0,
              "load_usershare_shares: directory %s is not owned by root or does not have the "
              "sticky bit 't' set or is writable by anyone.\n",
              path.c_str());
        return false;
    }
    template_service = -1;
    const std::string model = lp().globals.get<std::string>("usershare template share");
    if (!model.empty() && (template_service = lp_servicenumber(model)) < 0) {
        DEBUG(0, "load_usershare_shares: usershare template share %s does not exist.\n",
              model.c_str());
        return false;
    }
    return true;
}

void scan_usershare_directory(DIR *directory, const std::string &path, int template_service) {
    const unsigned max = lp_usershare_max_shares(), spare = max / 5;
    unsigned seen = 0, loaded = 0, bad = 0, temporary = 0;
    while (const dirent *entry = readdir(directory)) {
        const std::string name = entry->d_name;
        if (name == "." || name == "..")
            continue;
        seen++;
        if (name.starts_with(':') && ++temporary > spare) {
            DEBUG(0, "load_usershare_shares: too many temp entries (%u) in directory %s\n",
                  temporary, path.c_str());
            return;
        }
        (process_usershare_file(path, name, template_service) >= 0 ? loaded : bad)++;
        if (loaded >= max) {
            DEBUG(0, "load_usershare_shares: max user shares reached on file %s in directory %s\n",
                  name.c_str(), path.c_str());
            return;
        }
        if (bad > spare) {
            DEBUG(0, "load_usershare_shares: too many bad entries (%u) in directory %s\n", bad,
                  path.c_str());
            return;
        }
        if (seen > max + spare) {
            DEBUG(0, "load_usershare_shares: too many total entries (%u) in directory %s\n", seen,
                  path.c_str());
            return;
        }
    }
}

} // namespace

int process_usershare_file(const std::string &directory, const std::string &name,
                           int template_service) {
    const std::string file = directory + "/" + name;
    if (name.size() > 255 || !validate_domtool_name(name, R"(%<>*?|/\+=;:",)", 255) ||
        reserved_name(name)) {
        DEBUG(2, "process_usershare_file: share name %s is not allowed\n", name.c_str());
        return -1;
    }
    struct stat seen;
    if (lstat(file.c_str(), &seen) != 0) {
        DEBUG(0, "process_usershare_file: stat of %s failed. %s\n", file.c_str(), strerror(errno));
        return -1;
    }
    if (!check_usershare_stat(file, seen))
        return -1;

    if (const int known = find_a_service(name); known >= 0) {
        service_record &service = lp().services[known];
        if (service.usershare == usershare_state::none) {
            DEBUG(0, "process_usershare_file: share %s belongs to the configuration\n",
                  name.c_str());
            return -1;
        }
        if (service.name != name) { // which another user may have shared
            DEBUG(0, "process_usershare_file: share %s is taken by %s\n", name.c_str(),
                  service.name.c_str());
            return -1;
        }
        if (same_time(service.usershare_last_mod, seen.st_ctim)) {
            service.usershare = usershare_state::valid;
            if (!lp_usershare_allow_guests())
                service.values.get<bool>("guest ok") = lp_guest_ok(template_service);
            return known;
        }
    }

    const auto lines = read_usershare_file(file, seen);
    if (!lines)
        return -1;
    const auto share = parse_usershare_file(file, *lines, seen.st_uid);
    if (!share)
        return -1;

    const int service = lp_add_service(name, template_service);
    if (!set_share_security(name, share->sd)) {
        lp_remove_service(service);
        return -1;
    }
    service_record &record = lp().services[service];
    record.usershare = usershare_state::valid;
    record.usershare_last_mod = seen.st_ctim;
    record.values.get<bool>("-valid") = true;
    record.values.get<bool>("read only") = false;
    record.values.get<bool>("guest ok") =
        lp_usershare_allow_guests() ? share->guest_ok : lp_guest_ok(template_service);
    record.values.get<std::string>("path") = share->path;
    record.values.get<std::string>("comment") = share->comment;
    return service;
}

int load_usershare_service(const std::string &name) {
    const std::string path = lp_usershare_path();
    int template_service;
    return check_usershare_directory(path, template_service)
               ? process_usershare_file(path, name, template_service)
               : -1;
}

int load_usershare_shares() {
    const std::string path = lp_usershare_path();
    int template_service;
    if (!check_usershare_directory(path, template_service))
        return lp_numservices();
    auto close = [](DIR *open) { closedir(open); };
    const std::unique_ptr<DIR, decltype(close)> directory(opendir(path.c_str()));
    if (!directory) {
        DEBUG(0, "load_usershare_shares: cannot open directory %s. %s\n", path.c_str(),
              strerror(errno));
        return lp_numservices();
    }
    for (service_record &service : lp().services)
        if (service.valid() && service.usershare == usershare_state::valid)
            service.usershare = usershare_state::pending_delete;
    scan_usershare_directory(directory.get(), path, template_service);

    std::erase_if(removed_before_file, [](const std::string &name) {
        const bool taken = find_a_service(name) >= 0; // and the list with it
        return taken || delete_list_without_file(name);
    });
    for (int i = 0; i < lp_numservices(); i++) {
        const service_record &service = lp().services[i];
        if (!service.valid() || service.usershare != usershare_state::pending_delete)
            continue;
        DEBUG(10, "load_usershare_shares: Removing deleted usershare %s\n", service.name.c_str());
        remove_usershare(i);
    }
    return lp_numservices();
}
