#pragma once
// For the tests of this room: empty directories for all stores, and Unix users of their own.
#include "base/frame.h"
#include "base/sys_accounts.h"
#include "config/testing.h"
#include "config/username.h"
#include "config/util_names.h"
#include "passdb/pdb.h"

#include <cstdlib>
#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

// The system's users and groups, as long as it lives.
class unix_accounts {
  public:
    unix_accounts() {
        users().clear();
        groups().clear();
        flush_pwnam_cache();
        sys_accounts.getpwnam = [](const char *name) -> passwd * {
            for (auto &user : users())
                if (!strcmp(user.pw_name, name))
                    return &user;
            return nullptr;
        };
        sys_accounts.getpwuid = [](uid_t uid) -> passwd * {
            for (auto &user : users())
                if (user.pw_uid == uid)
                    return &user;
            return nullptr;
        };
        sys_accounts.getgrnam = [](const char *name) -> group * {
            for (auto &group : groups())
                if (!strcmp(group.gr_name, name))
                    return &group;
            return nullptr;
        };
        sys_accounts.getgrgid = [](gid_t gid) -> group * {
            for (auto &group : groups())
                if (group.gr_gid == gid)
                    return &group;
            return nullptr;
        };
        sys_accounts.setpwent = [] { next() = 0; };
        sys_accounts.getpwent = []() -> passwd * {
            return next() < users().size() ? &users()[next()++] : nullptr;
        };
        sys_accounts.endpwent = [] {};
        sys_accounts.getgrouplist = [](const char *user, gid_t gid, gid_t *list, int *count) {
            std::vector<gid_t> found;
            for (auto &group : groups())
                for (char **member = group.gr_mem; *member; member++)
                    if (!strcmp(*member, user))
                        found.push_back(group.gr_gid);
            found.push_back(gid); // not first, as the C library is free to do
            const bool fits = *count >= int(found.size());
            *count = int(found.size());
            if (fits)
                std::copy(found.begin(), found.end(), list);
            return fits ? *count : -1;
        };
    }
    ~unix_accounts() {
        sys_accounts = {};
        flush_pwnam_cache();
    }

    void add_user(const char *name, uid_t uid, gid_t gid, const char *gecos = "") {
        passwd user{};
        user.pw_name = keep(name);
        user.pw_uid = uid;
        user.pw_gid = gid;
        user.pw_gecos = keep(gecos);
        users().push_back(user);
    }
    void add_group(const char *name, gid_t gid, std::vector<const char *> members = {}) {
        auto &list = lists.emplace_back();
        for (const char *member : members)
            list.push_back(keep(member));
        list.push_back(nullptr);
        group group{};
        group.gr_name = keep(name);
        group.gr_gid = gid;
        group.gr_mem = list.data();
        groups().push_back(group);
    }

  private:
    char *keep(const char *text) { return texts.emplace_back(text).data(); }
    std::deque<std::string> texts;
    std::deque<std::vector<char *>> lists;

    static std::deque<passwd> &users() {
        static std::deque<passwd> all;
        return all;
    }
    static std::deque<group> &groups() {
        static std::deque<group> all;
        return all;
    }
    static size_t &next() {
        static size_t place;
        return place;
    }
};

// Stores stay open for the life of the process, so all tests of one process share a directory. Only
// the account file is a new one for each.
class PassdbTest : public ::testing::Test {
  protected:
    static const std::string &directory() {
        static const std::string made = suite_directory();
        return made;
    }

    PassdbTest() {
        directory();
        set_global_myname("BOX");
        accounts.add_user("nobody", 65534, 65534);
        accounts.add_user("root", 0, 0);
        accounts.add_user("tux", 1000, 1000, "Tux,1,2,3");
    }

    // A program for the script parameters, whose commands hold no redirections.
    static std::string script(const std::string &name, const std::string &body) {
        const std::string path = directory() + "/" + name;
        std::ofstream(path) << "#!/bin/sh\n" << body << "\n";
        std::filesystem::permissions(path, std::filesystem::perms(0755));
        return path;
    }

    // A backend on an account file of its own.
    std::string new_account_file() {
        static int number;
        const std::string path = directory() + "/accounts-" + std::to_string(number++) + ".kvs";
        lp_do_parameter(-1, "passdb backend", "kvssam:" + path);
        initialize_password_db(true, nullptr);
        return path;
    }

    unix_accounts accounts;
    hmem_frame frame;
};
