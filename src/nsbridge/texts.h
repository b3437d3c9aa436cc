#pragma once
// Reading the texts of an answer from their front.
#include "nsbridge/nsbclient.h"

#include <charconv>
#include <string_view>
#include <utility>

inline bool take(std::string_view &rest, std::string_view expected) {
    if (!rest.starts_with(expected))
        return false;
    rest.remove_prefix(expected.size());
    return true;
}

// The text up to the next such character, which must be there and goes as well.
inline bool take_until(std::string_view &rest, char end, std::string_view &part) {
    const size_t at = rest.find(end);
    if (at == rest.npos)
        return false;
    part = rest.substr(0, at);
    rest.remove_prefix(at + 1);
    return true;
}

// Digits alone, and only a number that fits; otherwise nothing changes.
template <class T> bool take_number(std::string_view &rest, T &value, int base = 10) {
    const auto [end, error] = std::from_chars(rest.data(), rest.data() + rest.size(), value, base);
    if (error != std::errc())
        return false;
    rest.remove_prefix(size_t(end - rest.data()));
    return true;
}

// Without a comma at the end, or with one.
inline std::vector<std::string> comma_list(std::string_view rest, size_t most = SIZE_MAX) {
    std::vector<std::string> names;
    while (!rest.empty() && names.size() < most) {
        std::string_view name;
        if (!take_until(rest, ',', name))
            name = std::exchange(rest, {});
        names.emplace_back(name);
    }
    return names;
}
