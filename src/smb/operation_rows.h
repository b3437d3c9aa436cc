#pragma once
// What the rows of the operations are made of, and the tables that smb/operations.h has as one.
#include "base/nterr.h"
#include "smb/operations.h"

using operation_table = std::map<std::string, smb_operation>;
operation_table road_operations(); // operations.cpp
operation_table file_operations(); // file_operations.cpp

namespace rows {

// Arguments that are not there are empty, or 0.
struct arguments {
    const words &all;
    std::string text(size_t i) const { return i < all.size() && all[i] != "-" ? all[i] : ""; }
    uint64_t number(size_t i) const { return strtoull(text(i).c_str(), nullptr, 0); }
    operator const words &() const { return all; }
};

inline std::string field(std::string_view text) { return text.empty() ? "-" : encode_word(text); }
inline std::string field(std::span<const uint8_t> bytes) {
    return bytes.empty() ? "-" : hex(bytes);
}
template <std::integral T> std::string field(T number) { return std::to_string(number); }

template <class... F> std::string line(std::string begin, const F &...fields) {
    ((begin += " " + field(fields)), ...);
    return begin;
}
template <class... F> std::string result(bool success, const F &...fields) {
    return success ? line("ok", fields...) : "fail";
}
template <class... F> std::string result(NTSTATUS status, const F &...fields) {
    return status == NT_STATUS_OK ? line("ok", fields...) : "fail " + nt_errstr(status);
}

// Queries whose record may be missing.
template <class R, class F>
std::string record(bool success, const std::optional<R> &found, F show) {
    return success && found ? show(*found) : result(success);
}

// A line for each element.
template <class LIST, class F> std::string listed(const LIST &elements, const F &show) {
    std::string lines;
    for (const auto &element : elements)
        lines += show(element) + "\n";
    return lines;
}

// {"echo", row([](cli_state *cli, const arguments &a) { return result(...); })},
inline smb_operation row(std::string (*run)(cli_state *cli, const arguments &args)) {
    return [run](cli_state *cli, const words &all) { return run(cli, {all}); };
}

} // namespace rows
