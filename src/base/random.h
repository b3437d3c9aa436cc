#pragma once
// Random bytes, all of them from the system's generator.
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

void generate_random_buffer(std::span<uint8_t> out);
void generate_secret_buffer(std::span<uint8_t> out);
uint32_t generate_random();

std::string generate_random_str_list(size_t length, std::string_view alphabet);
// Letters, digits and "+_-#.,"; of good quality when longer than 6.
std::string generate_random_str(size_t length);
// Three of the classes digit, upper case, lower case and other ASCII, or mostly bytes above 0x7F.
bool check_password_quality(std::string_view text);
// Not random: the first num texts of the length over 42 characters, all different. Empty when there
// are not so many.
std::vector<std::string> generate_unique_strs(size_t length, uint32_t num);

// Accepted and without effect: the system's generator needs no seed.
inline void set_need_random_reseed() {}
inline void set_rand_reseed_callback(const std::function<uint32_t()> &) {}

// For tests that need known bytes; null goes back to the system.
void set_random_source(void (*fill)(std::span<uint8_t> out));
