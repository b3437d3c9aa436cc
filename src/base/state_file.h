#pragma once
// The files in which the suite keeps its state.
#include <functional>
#include <string>
#include <sys/types.h>

// Where a store lies that root has moved: follows symbolic links that belong to root and stand in a
// directory of root's. Who copies, replaces or compares the file needs this path, too. Any other
// link is left for open_state_file to refuse, and so is one that leads nowhere: the disk may not be
// mounted, and a new store in its place would hide that.
std::string resolve_store(const std::string &path);

// Opens such a file, close-on-exec. No symbolic link is followed, the file is a regular one, and
// when root opens it, it belongs to root and others cannot write it. Other users take root's files
// and their own. A transient file (cache, queue, mutex) that fails the check is removed and
// made anew; a store is refused and logged. Flags and mode are those of open(); -1 and errno on
// failure.
enum class state_file { store, transient };
int open_state_file(const std::string &path, int flags, mode_t mode, state_file kind);

// Puts what `make` makes under the name it is given into the place of what stands at `path`, in a
// single step: whoever watches the directory could otherwise be faster with the next link every
// time. What was there goes, unless `is_sound` says that another process was faster: then it stays.
// All names are relative to the directory `above`, which may be AT_FDCWD. False and errno on
// failure; ENOENT: there is something sound, or nothing any more, so look again.
bool put_in_place(int above, const std::string &path, const std::function<bool(const char *)> &make,
                  const std::function<bool(const char *)> &is_sound);
