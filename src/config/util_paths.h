#pragma once
// Full names of the suite's own files. The first four make their directory when it is missing; one
// that a stranger made first, in a place open to all, becomes root's.
#include <string>
#include <string_view>

std::string lock_path(std::string_view name);
std::string pid_path(std::string_view name);
std::string state_path(std::string_view name);
std::string cache_path(std::string_view name);

std::string data_path(std::string_view name);
std::string modules_path(std::string_view name);
std::string lib_path(std::string_view name);
std::string shlib_ext(); // of shared libraries, without the dot
