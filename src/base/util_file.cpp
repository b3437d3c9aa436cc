#include "base/util_file.h"

#include "base/debug.h"
#include "base/system.h"

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

// ---- loading

// What has no size, such as a pipe, has an end.
static std::optional<std::string> load_stream(int fd, size_t maximum) {
    std::string contents;
    char part[4096];
    ssize_t got = 1;
    while (got > 0 && contents.size() < maximum) {
        got = sys_read(fd, part, std::min(sizeof(part), maximum - contents.size()));
        contents.append(part, std::max<ssize_t>(got, 0));
    }
    if (got == -1)
        return {};
    return contents;
}

std::optional<std::string> fd_load(int fd, size_t maximum) {
    struct stat status;
    if (fstat(fd, &status) != 0)
        return {};
    if (!S_ISREG(status.st_mode))
        return load_stream(fd, maximum ? maximum : SIZE_MAX);
    size_t size = status.st_size;
    if (maximum != 0)
        size = std::min(size, maximum);
    std::string contents(size, '\0');
    for (size_t have = 0; have < size;) {
        ssize_t got = sys_read(fd, contents.data() + have, size - have);
        if (got == 0)
            errno = EIO; // the file became shorter
        if (got <= 0)
            return {};
        have += got;
    }
    return contents;
}

std::optional<std::string> file_load(const std::string &path, size_t maximum) {
    unique_fd fd(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!fd)
        return {};
    return fd_load(fd.get(), maximum);
}

std::vector<std::string> file_lines_parse(std::string_view text) {
    std::vector<std::string> lines;
    for (size_t begin = 0; begin <= text.size();) {
        size_t end = std::min(text.find('\n', begin), text.size());
        std::string_view line = text.substr(begin, end - begin);
        lines.emplace_back(line.substr(0, line.find_first_of(std::string_view("\r\0", 2))));
        begin = end + 1;
    }
    while (!lines.empty() && lines.back().empty())
        lines.pop_back();
    return lines;
}

static std::optional<std::vector<std::string>> lines_of(const std::optional<std::string> &text) {
    return text ? std::optional(file_lines_parse(*text)) : std::nullopt;
}
std::optional<std::vector<std::string>> fd_lines_load(int fd, size_t maximum) {
    return lines_of(fd_load(fd, maximum));
}
std::optional<std::vector<std::string>> file_lines_load(const std::string &path, size_t maximum) {
    return lines_of(file_load(path, maximum));
}

void file_lines_slashcont(std::vector<std::string> &lines) {
    for (size_t i = 0; i + 1 < lines.size();) {
        if (!lines[i].empty() && lines[i].back() == '\\') {
            lines[i].back() = ' ';
            lines[i] += ' ' + lines[i + 1]; // the second blank stands for the line end
            lines.erase(lines.begin() + i + 1);
        } else {
            i++;
        }
    }
}

std::optional<std::string> afdgets(int fd, size_t hint) {
    if (hint == 0)
        hint = 256;
    std::string line;
    for (;;) {
        const size_t before = line.size();
        line.resize(before + hint);
        ssize_t got = sys_read(fd, line.data() + before, hint);
        line.resize(before + std::max<ssize_t>(got, 0));
        size_t end = line.find('\n', before);
        if (end != std::string::npos) {
            // What was read too much is for the next call.
            lseek(fd, -off_t(line.size() - end - 1), SEEK_CUR);
            line.resize(end);
            return line;
        }
        if (line.empty())
            return {};
        if (got < ssize_t(hint))
            return line;
    }
}

// ---- mapping

void *map_file(const std::string &path, size_t size) {
    unique_fd fd(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status;
    if (!fd || fstat(fd.get(), &status) != 0) {
        DEBUG(2, "Failed to load %s - %s\n", path.c_str(), strerror(errno));
        return nullptr;
    }
    if (size_t(status.st_size) != size) { // reading behind the end of a mapped file is fatal
        DEBUG(1, "incorrect size for %s - got %d expected %d\n", path.c_str(), int(status.st_size),
              int(size));
        return nullptr;
    }
    void *start = mmap(nullptr, size, PROT_READ, MAP_SHARED, fd.get(), 0);
    if (start == MAP_FAILED) {
        DEBUG(1, "Failed to mmap %s - %s\n", path.c_str(), strerror(errno));
        return nullptr;
    }
    return start;
}

bool unmap_file(void *start, size_t size) {
    if (munmap(start, size) == 0)
        return true;
    DEBUG(1, "map_file: Failed to unmap address %p of size %u - %s\n", start, unsigned(size),
          strerror(errno));
    return false;
}

// ---- writing

bool file_save(const std::string &path, std::string_view contents) {
    unique_fd fd(open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644));
    return fd && write_all(fd.get(), contents.data(), contents.size()) && close(fd.release()) == 0;
}

int vfdprintf(int fd, const char *format, va_list args) {
    char *text;
    int length = vasprintf(&text, format, args);
    if (length < 0)
        return length;
    if (length > 0)
        length = int(sys_write(fd, text, length));
    free(text);
    return length;
}

int fdprintf(int fd, const char *format, ...) {
    va_list args;
    va_start(args, format);
    int result = vfdprintf(fd, format, args);
    va_end(args);
    return result;
}

bool large_file_support(const std::string &path) {
    unique_fd fd(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    unlink(path.c_str());
    char byte;
    return fd && sys_pread(fd.get(), &byte, 1, off_t{1} << 32) != -1;
}
