#pragma once
// Files, locks, processes and the host.
#include <cstdint>
#include <dirent.h>
#include <optional>
#include <span>
#include <string>
#include <sys/stat.h>
#include <sys/types.h>

// ---- state files

// Opens a file that holds the state of the suite, close-on-exec. No symbolic link is followed, the
// file is a regular one, and when root opens it, it belongs to root and others cannot write it. A
// transient file (cache, queue, mutex) that fails the check is removed and made anew; a store is
// refused and logged. Flags and mode are those of open(); -1 and errno on failure.
enum class state_file { store, transient };
int open_state_file(const std::string &path, int flags, mode_t mode, state_file kind);

// ---- tests

bool directory_exist(const std::string &path); // ENOTDIR for anything else that exists
bool file_exist(const std::string &path);      // a regular file or a FIFO
bool file_exist_stat(const std::string &path, struct stat &status);
time_t file_modtime(const std::string &path);  // 0 when there is none
std::string tmpdir();

// The directory exists, belongs to the owner and has exactly this mode; made when it is missing.
bool directory_create_or_exist(const std::string &path, uid_t owner, mode_t mode);

// Free and total space in units of 512 bytes; 0 or -1.
int sys_fsusage(const std::string &path, uint64_t &free, uint64_t &size);

// ---- locks

// An advisory lock through fcntl (F_SETLK, F_SETLKW); with F_GETLK: does another process hold it?
bool fcntl_lock(int fd, int op, off_t offset, off_t count, int type);
// Fills in the lock that stands in the way; type F_UNLCK when there is none.
bool fcntl_getlock(int fd, off_t &offset, off_t &count, int &type, pid_t &pid);

// ---- processes and the host

bool process_exists_by_pid(pid_t pid);
void msleep(unsigned milliseconds); // the whole time, whatever signals come
std::string get_myname();           // up to its first full stop; empty when it cannot be had
bool name_to_fqdn(std::string &fqdn, const std::string &name); // false when only the name is known
bool this_is_smp();
int set_maxfiles(int wanted); // how many files the process may have open now

// ---- the rest

std::optional<std::string> readdirname(DIR *directory);
// Writes everything; what was written, or -1. Offset -1, or a descriptor that cannot seek: where it
// stands.
ssize_t write_data_at_offset(int fd, std::span<const uint8_t> data, off_t offset);
