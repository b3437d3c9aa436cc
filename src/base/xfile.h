#pragma once
// A small buffered stream on a descriptor.
#include <cstdarg>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <sys/types.h>

struct XFILE {
    enum buffering { FULL, LINE, NONE };

    XFILE(int fd, int flags) : fd(fd), flags(flags) {}
    ~XFILE(); // writes what is held and closes
    XFILE(const XFILE &) = delete;

    bool writes() const;

    int fd;
    int flags;          // how the descriptor was opened
    std::string buffer; // unread input from `next` on, or unwritten output
    size_t next = 0;
    size_t size = 8192;
    buffering mode = FULL;
    bool eof = false, error = false;
};

extern XFILE &x_stdin, &x_stdout, &x_stderr; // never closed, so whoever writes to them flushes

std::unique_ptr<XFILE> x_fopen(const std::string &path, int flags, mode_t mode);
std::unique_ptr<XFILE> x_fdup(const XFILE &stream);
int x_fclose(std::unique_ptr<XFILE> stream); // -1 when not all was written or close failed

int x_setvbuf(XFILE &stream, XFILE::buffering mode, size_t size = 0);
void x_setbuf(XFILE &stream, bool buffered);
void x_setlinebuf(XFILE &stream);

size_t x_fwrite(const void *data, size_t size, size_t count, XFILE &stream);
int x_fprintf(XFILE &stream, const char *format, ...) __attribute__((format(printf, 2, 3)));
int x_vfprintf(XFILE &stream, const char *format, va_list args)
    __attribute__((format(printf, 2, 0)));
int x_fflush(XFILE &stream);

size_t x_fread(void *data, size_t size, size_t count, XFILE &stream);
int x_fgetc(XFILE &stream);
char *x_fgets(char *text, int size, XFILE &stream);
// The next line. Lines that end in a backslash are joined; carriage returns and the blanks around
// each piece are dropped. A limit cuts the line, the rest is the next one.
std::optional<std::string> fgets_slash(XFILE &stream, size_t limit = SIZE_MAX);
off_t x_tseek(XFILE &stream, off_t offset, int whence); // from the start or the end

inline bool x_feof(const XFILE &stream) { return stream.eof; }
inline bool x_ferror(const XFILE &stream) { return stream.error; }
inline int x_fileno(const XFILE &stream) { return stream.fd; }
