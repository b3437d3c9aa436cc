#pragma once
// Users and groups by name, and small helpers.
#include "base/system.h"

#include <string>
#include <sys/types.h>
#include <vector>

// The name, or the number when there is none.
std::string uidtoname(uid_t uid);
std::string gidtoname(gid_t gid);
// A name of the user or group database or, if there is none, a number; -1 for anything else. Group
// names made of digits are numbers first.
uid_t nametouid(const std::string &name);
gid_t nametogid(const std::string &name);

inline bool process_exists(pid_t pid) { return process_exists_by_pid(pid); }
inline void smb_msleep(unsigned milliseconds) { msleep(milliseconds); }

// Appends to a list that is going to be long.
template <class T> void add_to_large_array(std::vector<T> &array, const T &element) {
    if (array.empty())
        array.reserve(128);
    array.push_back(element);
}

bool yesno(const std::string &question); // on standard output; true when the answer begins with "y"
