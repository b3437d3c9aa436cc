#pragma once
// Files, directories and advisory locks. The suite's own state: base/state_file.h.
#include <cstdint>
#include <dirent.h>
#include <optional>
#include <span>
#include <string>
#include <sys/stat.h>
#include <sys/types.h>

bool directory_exist(const std::string &path); // ENOTDIR for anything else that exists
bool file_exist(const std::string &path);      // a regular file or a FIFO
bool file_exist_stat(const std::string &path, struct stat &status);
off_t get_file_size(const std::string &path); // -1 when it cannot be examined
bool socket_exist(const std::string &path);
time_t file_modtime(const std::string &path); // 0 when there is none
std::string tmpdir();

// Flushes the directory that holds a file, so that a new name in it survives a power failure. Not
// every user may open it, and not every file system can flush one: that counts as done.
bool flush_directory_of(const std::string &path);

// The directory exists, belongs to the owner and has exactly this mode; made when it is missing.
bool directory_create_or_exist(const std::string &path, uid_t owner, mode_t mode);
std::optional<std::string> readdirname(DIR *directory);

// Writes everything; what was written, or -1. Offset -1, or a descriptor that cannot seek: where it
// stands.
ssize_t write_data_at_offset(int fd, std::span<const uint8_t> data, off_t offset);

// A lock through fcntl (F_SETLK, F_SETLKW); with F_GETLK: does another process hold it?
bool fcntl_lock(int fd, int op, off_t offset, off_t count, int type);
// Fills in the lock that stands in the way; type F_UNLCK when there is none.
bool fcntl_getlock(int fd, off_t &offset, off_t &count, int &type, pid_t &pid);
