#include "base/xfile.h"

#include "base/format.h"
#include "base/system.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

// Never destroyed: other static objects may still write while they are.
XFILE &x_stdin = *new XFILE(STDIN_FILENO, O_RDONLY);
XFILE &x_stdout = *new XFILE(STDOUT_FILENO, O_WRONLY);
XFILE &x_stderr = *new XFILE(STDERR_FILENO, O_WRONLY);

bool XFILE::writes() const { return (flags & O_ACCMODE) != O_RDONLY; }

static int close_stream(XFILE &stream) {
    if (stream.fd == -1)
        return 0;
    const bool complete = !stream.writes() || x_fflush(stream) == 0;
    return close(std::exchange(stream.fd, -1)) == 0 && complete ? 0 : -1;
}

XFILE::~XFILE() { close_stream(*this); }

std::unique_ptr<XFILE> x_fopen(const std::string &path, int flags, mode_t mode) {
    int fd = open(path.c_str(), flags | O_CLOEXEC, mode);
    return fd == -1 ? nullptr : std::make_unique<XFILE>(fd, flags);
}

std::unique_ptr<XFILE> x_fdup(const XFILE &stream) {
    int fd = fcntl(stream.fd, F_DUPFD_CLOEXEC, 0);
    return fd == -1 ? nullptr : std::make_unique<XFILE>(fd, stream.flags);
}

int x_fclose(std::unique_ptr<XFILE> stream) { return close_stream(*stream); }

int x_setvbuf(XFILE &stream, XFILE::buffering mode, size_t size) {
    if (stream.writes()) {
        x_fflush(stream);
        if (!stream.buffer.empty())
            return -1;
    }
    stream.buffer.clear();
    stream.next = 0;
    stream.mode = stream.writes() ? mode : XFILE::FULL;
    stream.size = size ? size : 8192;
    return 0;
}

void x_setbuf(XFILE &stream, bool buffered) {
    x_setvbuf(stream, buffered ? XFILE::FULL : XFILE::NONE);
}

void x_setlinebuf(XFILE &stream) { x_setvbuf(stream, XFILE::LINE); }

size_t x_fwrite(const void *data, size_t size, size_t count, XFILE &stream) {
    const char *bytes = static_cast<const char *>(data);
    const size_t total = size * count;
    if (total == 0)
        return 0;
    if (stream.mode == XFILE::NONE) {
        ssize_t written = sys_write(stream.fd, bytes, total);
        return written == -1 ? 0 : written / size;
    }
    size_t taken = 0;
    while (taken < total) {
        if (stream.buffer.size() >= stream.size && x_fflush(stream) != 0)
            break;
        size_t part = std::min(total - taken, stream.size - stream.buffer.size());
        stream.buffer.append(bytes + taken, part);
        taken += part;
    }
    if (stream.mode == XFILE::LINE && memchr(bytes, '\n', taken))
        x_fflush(stream);
    return taken / size;
}

int x_vfprintf(XFILE &stream, const char *format, va_list args) {
    const std::string text = vformat_string(format, args);
    return int(x_fwrite(text.data(), 1, text.size(), stream));
}

int x_fprintf(XFILE &stream, const char *format, ...) {
    va_list args;
    va_start(args, format);
    int length = x_vfprintf(stream, format, args);
    va_end(args);
    return length;
}

int x_fflush(XFILE &stream) {
    if (stream.error)
        return -1;
    if (!stream.writes()) {
        errno = EINVAL;
        return -1;
    }
    if (stream.buffer.empty())
        return 0;
    ssize_t written = sys_write(stream.fd, stream.buffer.data(), stream.buffer.size());
    if (written > 0)
        stream.buffer.erase(0, written);
    if (stream.buffer.empty())
        return 0;
    stream.error = true;
    return -1;
}

int x_fgetc(XFILE &stream) {
    if (stream.eof || stream.error)
        return -1;
    if (stream.next == stream.buffer.size()) {
        stream.buffer.resize(stream.size);
        ssize_t got = sys_read(stream.fd, stream.buffer.data(), stream.size);
        stream.buffer.resize(std::max<ssize_t>(got, 0));
        stream.next = 0;
        if (got <= 0) {
            stream.eof = true;
            stream.error = got == -1;
            return -1;
        }
    }
    return static_cast<unsigned char>(stream.buffer[stream.next++]);
}

size_t x_fread(void *data, size_t size, size_t count, XFILE &stream) {
    char *bytes = static_cast<char *>(data);
    const size_t total = size * count;
    size_t got = 0;
    for (int c; got < total && (c = x_fgetc(stream)) != -1;)
        bytes[got++] = char(c);
    return size ? got / size : 0;
}

char *x_fgets(char *text, int size, XFILE &stream) {
    int length = 0;
    for (int c; length < size - 1 && (c = x_fgetc(stream)) != -1;) {
        text[length++] = char(c);
        if (c == '\n')
            break;
    }
    if (length == 0)
        return nullptr;
    text[length] = '\0';
    return text;
}

std::optional<std::string> fgets_slash(XFILE &stream, size_t limit) {
    std::string line;
    bool at_start = true; // of the line or of a continued one
    int c = -1;
    while (line.size() < limit && (c = x_fgetc(stream)) != -1) {
        if (c == '\r' || (c == ' ' && at_start))
            continue;
        if (c != '\n') {
            line += char(c);
            at_start = false;
            continue;
        }
        line.resize(line.find_last_not_of(' ') + 1);
        if (line.empty() || line.back() != '\\')
            return line;
        line.pop_back();
        at_start = true;
    }
    if (c == -1 && line.empty())
        return {};
    return line;
}

off_t x_tseek(XFILE &stream, off_t offset, int whence) {
    if (stream.error)
        return -1;
    if (whence != SEEK_SET && whence != SEEK_END) {
        stream.eof = stream.error = true;
        errno = EINVAL;
        return -1;
    }
    if (stream.writes()) {
        x_fflush(stream);
    } else {
        stream.buffer.clear();
        stream.next = 0;
        stream.eof = false;
    }
    return lseek(stream.fd, offset, whence);
}
