#pragma once
// What the rows of the operations are made of, and the tables that smb/operations.h has as one.
#include "base/nterr.h"
#include "smb/operations.h"

#include <tuple>

using operation_table = std::map<std::string, smb_operation>;
operation_table road_operations();  // operations.cpp
operation_table file_operations();  // file_operations.cpp
operation_table admin_operations(); // admin_operations.cpp

namespace rows {

// Arguments that are not there are empty, or 0.
struct arguments {
    const words &all;
    std::string *lines = nullptr; // where functions that get an element put a line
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
template <class... F> std::string fields(const F &...all) { return line("", all...).substr(1); }
template <class... F> std::string result(bool success, const F &...fields) {
    return success ? line("ok", fields...) : "fail";
}
template <class... F> std::string result(NTSTATUS status, const F &...fields) {
    return status == NT_STATUS_OK ? line("ok", fields...) : "fail " + nt_errstr(status);
}
inline std::string result(int number) { return result(number != -1, number); }

// {"read", row(read_file)}: the function reads its arguments itself.
inline smb_operation row(std::string (*run)(cli_state *cli, const arguments &args)) {
    return [run](cli_state *cli, const words &all) { return run(cli, {all}); };
}

// ---- functions as they are
//
// {"mkdir", call(cli_mkdir)}: every argument is read as its type tells, and what the function fills
// is the answer, after a line for each call of a function that it gets. Records bring a `field` of
// their own, which may be several words, and a `take`.

inline void take(const arguments &args, size_t &next, std::string &value) {
    value = args.text(next++);
}
inline void take(const arguments &args, size_t &next, DATA_BLOB &value) {
    value = unhex(args.text(next++));
}
inline void take(const arguments &args, size_t &next, secret &value) {
    value = secret(args.text(next++));
}
template <std::integral T> void take(const arguments &args, size_t &next, T &value) {
    value = T(args.number(next++));
}
template <class... T> void take_all(const arguments &args, size_t &next, T &...members) {
    (take(args, next, members), ...);
}

struct answer {
    std::string lines = {}, fields = {};

    template <class T> void add(const T &value) { fields += " " + field(value); }
    void add(const DATA_BLOB &value) { fields += " " + field(std::span<const uint8_t>(value)); }
    template <class T> void add(const std::optional<T> &value) {
        if (value)
            add(*value);
    }
    template <class T> void add(const std::vector<T> &list) {
        for (const T &element : list)
            lines += line(">", element) + "\n";
        add(list.size());
    }
};

template <class A> struct parameter { // of a function
    static constexpr bool filled =
        std::is_reference_v<A> && !std::is_const_v<std::remove_reference_t<A>>;
    using plain = std::remove_cvref_t<A>;
    std::conditional_t<std::is_same_v<plain, std::span<const uint8_t>>, DATA_BLOB, plain> value{};

    parameter(const arguments &args, size_t &next) {
        if constexpr (!filled)
            take(args, next, value);
    }
    void show(answer &found) const {
        if constexpr (filled)
            found.add(value);
    }
};

template <class... F> struct parameter<const std::function<void(F...)> &> {
    std::function<void(F...)> value;

    parameter(const arguments &args, size_t &)
        : value([lines = args.lines](const F &...all) { *lines += line(">", all...) + "\n"; }) {}
    void show(answer &) const {}
};

template <class R, class... A> smb_operation call(R (*run)(cli_state *, A...)) {
    return [run](cli_state *cli, const words &all) {
        answer found;
        [[maybe_unused]] const arguments args{all, &found.lines};
        [[maybe_unused]] size_t next = 0;
        std::tuple<parameter<A>...> values{parameter<A>(args, next)...}; // one after the other
        const auto with = [&](auto &...one) {
            const std::string end = result(run(cli, one.value...));
            if (end == "ok")
                (one.show(found), ...);
            return found.lines + end + found.fields;
        };
        return std::apply(with, values);
    };
}

} // namespace rows
