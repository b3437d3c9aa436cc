#pragma once
// Whole files, and files line by line.
#include <cstdarg>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Loading. A maximum above 0 takes only so many bytes. None when it cannot be read, errno tells
// why.
std::optional<std::string> file_load(const std::string &path, size_t maximum = 0);
std::optional<std::string> fd_load(int fd, size_t maximum = 0);

// Lines without their ends; a carriage return ends a line too, and what follows it up to the line
// feed is lost. Empty lines at the end do not count.
std::vector<std::string> file_lines_parse(std::string_view text);
std::optional<std::vector<std::string>> file_lines_load(const std::string &path,
                                                        size_t maximum = 0);
std::optional<std::vector<std::string>> fd_lines_load(int fd, size_t maximum = 0);
void file_lines_slashcont(std::vector<std::string> &lines); // joins lines that end in a backslash

// The next line of a descriptor that can seek, without its line feed; reads `hint` bytes at a time.
std::optional<std::string> afdgets(int fd, size_t hint = 0);

// Maps a file of exactly `size` bytes for reading; null when it has another size.
void *map_file(const std::string &path, size_t size);
bool unmap_file(void *start, size_t size);

bool file_save(const std::string &path, std::string_view contents);
int fdprintf(int fd, const char *format, ...) __attribute__((format(printf, 2, 3)));
int vfdprintf(int fd, const char *format, va_list args) __attribute__((format(printf, 2, 0)));
bool large_file_support(const std::string &path); // creates and removes the file
