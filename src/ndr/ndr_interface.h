#pragma once
// Interfaces of DCE/RPC: what a client needs to know of one, made from the descriptions of its
// calls.
#include "ndr/ndr_describe.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <span>

// Which halves of a call are meant; the last shows computed members as a push would write them.
enum : int { NDR_IN = 1, NDR_OUT = 2, NDR_SET_VALUES = 4 };

struct ndr_interface_call { // the functions take a record of the call; none when not declared
    uint32_t opnum = 0;
    const char *name = nullptr;
    size_t struct_size = 0;
    ndr_error_code (*push)(ndr_push &ndr, int halves, const void *call) = nullptr;
    ndr_error_code (*pull)(ndr_pull &ndr, int halves, void *call) = nullptr;
    void (*print)(ndr_print &ndr, const char *name, int halves, const void *call) = nullptr;
};

// By operation number. Only the declared ones take room, and the compiler lays them out: every
// start of a program would pay for work here.
struct ndr_interface_calls {
    std::span<const ndr_interface_call> declared;

    const ndr_interface_call &operator[](size_t opnum) const {
        static constexpr ndr_interface_call none;
        for (const ndr_interface_call &call : declared)
            if (call.opnum == opnum)
                return call;
        return none;
    }
};

class ndr_interface_names { // at most four
  public:
    constexpr ndr_interface_names(std::initializer_list<const char *> names) {
        std::copy(names.begin(), names.end(), names_.begin());
    }
    const char *const *begin() const { return names_.data(); }
    const char *const *end() const { return std::find(names_.begin(), names_.end(), nullptr); }

  private:
    std::array<const char *, 4> names_{};
};

struct ndr_interface_table {
    const char *name;
    ndr_syntax_id syntax_id;
    const char *helpstring; // may be null
    uint32_t num_calls;
    ndr_interface_calls calls;
    ndr_interface_names endpoints, authservices;
};

// Every parameter is complete before the next begins.
template <class T> ndr_error_code ndr_push_call(ndr_push &n, int halves, const T &call) {
    return ndr_guarded([&] {
        ndr_push_visitor v(n, NDR_DO_SCALARS | NDR_DO_BUFFERS);
        if (halves & NDR_IN)
            T::ndr_in(v, call);
        if (halves & NDR_OUT)
            T::ndr_out(v, call);
    });
}
template <class T> ndr_error_code ndr_pull_call(ndr_pull &n, int halves, T &call) {
    return ndr_guarded([&] {
        ndr_pull_visitor v(n, NDR_DO_SCALARS | NDR_DO_BUFFERS);
        if (halves & NDR_IN)
            T::ndr_in(v, call);
        if (halves & NDR_OUT)
            T::ndr_out(v, call);
    });
}
template <class T> void ndr_print_call(ndr_print &n, const char *name, int halves, const T &call) {
    ndr_print_struct(n, name, T::ndr_name);
    ndr_flags_guard flags(n.flags, halves & NDR_SET_VALUES ? +NDR_PRINT_SET_VALUES : 0);
    ndr_depth_guard deeper(n);
    ndr_print_visitor v(n);
    if (halves & NDR_IN) {
        ndr_print_struct(n, "in", T::ndr_name);
        ndr_depth_guard members(n);
        T::ndr_in(v, call);
    }
    if (halves & NDR_OUT) {
        ndr_print_struct(n, "out", T::ndr_name);
        ndr_depth_guard members(n);
        T::ndr_out(v, call);
    }
}

struct ndr_uuid_text { // a malformed one does not compile
    GUID uuid;

    consteval ndr_uuid_text(const char (&text)[37]) {
        auto digits = [&](int from, int count) {
            uint32_t value = 0;
            for (int i = from; i < from + count; i++) {
                char c = text[i];
                if (!((c >= '0' && c <= '9') || (c >= 'a' && c <= 'f')))
                    throw "not a lower-case hexadecimal digit";
                value = value << 4 | uint32_t(c <= '9' ? c - '0' : c - 'a' + 10);
            }
            return value;
        };
        for (int dash : {8, 13, 18, 23})
            if (text[dash] != '-')
                throw "not the form 12345678-9abc-def0-0123-456789abcdef";
        uuid.time_low = digits(0, 8);
        uuid.time_mid = uint16_t(digits(9, 4));
        uuid.time_hi_and_version = uint16_t(digits(14, 4));
        uuid.clock_seq = {uint8_t(digits(19, 2)), uint8_t(digits(21, 2))};
        for (int i = 0; i < 6; i++)
            uuid.node[i] = uint8_t(digits(24 + 2 * i, 2));
    }
};

// How all calls travel.
inline constexpr ndr_syntax_id ndr_transfer_syntax{
    ndr_uuid_text("8a885d04-1ceb-11c9-9fe8-08002b104860").uuid, 2};

template <class T>
inline constexpr ndr_interface_call ndr_declared_call{
    T::opnum,
    T::ndr_name,
    sizeof(T),
    [](ndr_push &n, int halves, const void *call) {
        return ndr_push_call(n, halves, *static_cast<const T *>(call));
    },
    [](ndr_pull &n, int halves, void *call) {
        return ndr_pull_call(n, halves, *static_cast<T *>(call));
    },
    [](ndr_print &n, const char *label, int halves, const void *call) {
        ndr_print_call(n, label, halves, *static_cast<const T *>(call));
    }};

template <class... Calls>
inline constexpr std::array<ndr_interface_call, sizeof...(Calls)> ndr_declared_calls{
    ndr_declared_call<Calls>...};

template <class... Calls>
constexpr ndr_interface_table ndr_interface(const char *name, ndr_uuid_text uuid, uint32_t version,
                                            ndr_interface_names endpoints,
                                            const char *helpstring = nullptr) {
    return {name,
            {uuid.uuid, version},
            helpstring,
            uint32_t(std::max({0, Calls::opnum + 1 ...})),
            {ndr_declared_calls<Calls...>},
            endpoints,
            {"host"}};
}
