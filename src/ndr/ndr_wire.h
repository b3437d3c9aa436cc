#pragma once
// Forms: how a single member of a record travels. Descriptions (ndr/ndr_describe.h) name them.
//
// A form has push(ndr, pass, x), pull(ndr, pass, x) and print(ndr, name, x). It throws ndr_failure
// where the functions of ndr/ndr.h give a code.
#include "ndr/ndr_error.h"
#include "ndr/ndr_guid.h"
#include "ndr/ndr_print.h"
#include "ndr/ndr_sid.h"
#include "ndr/ndr_subcontext.h"

#include <memory>
#include <optional>

// Inside descriptions errors travel as this exception. It never leaves a function that gives a
// code.
struct ndr_failure {
    ndr_error_code code;
};
inline void ndr_must(ndr_error_code code) {
    if (code != NDR_ERR_SUCCESS) [[unlikely]]
        throw ndr_failure{code};
}
template <class F> ndr_error_code ndr_guarded(F body) {
    try {
        body();
        return NDR_ERR_SUCCESS;
    } catch (const ndr_failure &failure) {
        return failure.code;
    }
}

template <class T>
concept ndr_union = requires { T::ndr_level; };
template <class T>
concept ndr_record = !ndr_union<T> && requires { T::ndr_name; };

template <class T> struct ndr_opt : std::false_type {};
template <class T> struct ndr_opt<std::optional<T>> : std::true_type {};
template <class T> struct ndr_opt<std::unique_ptr<T>> : std::true_type {};
template <class T> void ndr_make(std::optional<T> &x) { x.emplace(); }
template <class T> void ndr_make(std::unique_ptr<T> &x) { x = std::make_unique<T>(); }

// A described record, as the whole of it or one of its parts.
template <class T> void ndr_put(ndr_push &n, int pass, const T &r);
template <class T> void ndr_get(ndr_pull &n, int pass, T &r);
template <class T> void ndr_show(ndr_print &n, const char *name, const T &r);

// ---- the form that a type has by itself

template <class T> struct ndr_default {
    static_assert(sizeof(T) == 0, "this type travels in more than one form: name one as the third "
                                  "argument, such as wire::udlong, wire::NTTIME or wire::array");
};

#define NDR_CODEC(codec, passes)                                                                   \
    static void push(ndr_push &n, int pass, const auto &x) {                                       \
        if (pass & (passes))                                                                       \
            ndr_must(ndr_push_##codec(n, pass, x));                                                \
    }                                                                                              \
    static void pull(ndr_pull &n, int pass, auto &x) {                                             \
        if (pass & (passes))                                                                       \
            ndr_must(ndr_pull_##codec(n, pass, x));                                                \
    }                                                                                              \
    static void print(ndr_print &n, const char *name, const auto &x) {                             \
        ndr_print_##codec(n, name, x);                                                             \
    }

// Three functions written by hand become the form of a type, or wire::NAME, the form of an in-line
// value.
#define NDR_TYPE(type)                                                                             \
    template <> struct ndr_default<type> {                                                         \
        NDR_CODEC(type, NDR_DO_SCALARS | NDR_DO_BUFFERS)                                           \
    };
#define NDR_FORM(codec)                                                                            \
    namespace wire {                                                                               \
    inline constexpr struct codec##_form {                                                         \
        NDR_CODEC(codec, NDR_DO_SCALARS)                                                           \
    } codec;                                                                                       \
    }

NDR_FORM(udlong)
NDR_FORM(dlong)
NDR_FORM(udlongr)
NDR_FORM(hyper)
NDR_FORM(NTTIME)
NDR_FORM(NTTIME_hyper)
NDR_FORM(NTTIME_1sec)
NDR_FORM(time_t)
NDR_FORM(pointer)
NDR_FORM(uint1632)
NDR_FORM(uint3264)
NDR_FORM(ipv4address)
NDR_FORM(NTSTATUS)
NDR_FORM(WERROR)
NDR_FORM(dom_sid2)
NDR_FORM(dom_sid28)
NDR_FORM(dom_sid0)

NDR_TYPE(DATA_BLOB)
NDR_TYPE(GUID)
NDR_TYPE(dom_sid)
NDR_TYPE(file_id)
NDR_TYPE(server_id)
NDR_TYPE(policy_handle)
template <> struct ndr_default<NTSTATUS> : wire::NTSTATUS_form {};
template <> struct ndr_default<WERROR> : wire::WERROR_form {};

template <ndr_record T> struct ndr_default<T> {
    static void push(ndr_push &n, int pass, const T &r) { ndr_put(n, pass, r); }
    static void pull(ndr_pull &n, int pass, T &r) { ndr_get(n, pass, r); }
    static void print(ndr_print &n, const char *name, const T &r) { ndr_show(n, name, r); }
};

template <class T>
concept ndr_number =
    sizeof(T) <= 4 && !std::is_same_v<T, bool> && (std::is_integral_v<T> || std::is_enum_v<T>);

template <ndr_number T> struct ndr_default<T> {
    static void push(ndr_push &n, int pass, T x) {
        if (!(pass & NDR_DO_SCALARS))
            return;
        if constexpr (sizeof(T) == 1)
            ndr_must(ndr_push_uint8(n, pass, uint8_t(x)));
        else if constexpr (sizeof(T) == 2)
            ndr_must(ndr_push_uint16(n, pass, uint16_t(x)));
        else
            ndr_must(ndr_push_uint32(n, pass, uint32_t(x)));
    }
    static void pull(ndr_pull &n, int pass, T &x) {
        auto take = [&]<class N>(ndr_error_code (*pull_number)(ndr_pull &, int, N &)) {
            N number;
            ndr_must(pull_number(n, pass, number));
            x = T(number);
        };
        if (!(pass & NDR_DO_SCALARS))
            return;
        if constexpr (sizeof(T) == 1)
            take(ndr_pull_uint8);
        else if constexpr (sizeof(T) == 2)
            take(ndr_pull_uint16);
        else
            take(ndr_pull_uint32);
    }
    static void print(ndr_print &n, const char *name, T x) {
        if constexpr (std::is_signed_v<T>)
            ndr_print_int32(n, name, x);
        else if constexpr (sizeof(T) == 1)
            ndr_print_uint8(n, name, uint8_t(x));
        else if constexpr (sizeof(T) == 2)
            ndr_print_uint16(n, name, uint16_t(x));
        else
            ndr_print_uint32(n, name, uint32_t(x));
    }
};

template <size_t N> struct ndr_default<std::array<uint8_t, N>> {
    NDR_CODEC(array_uint8, NDR_DO_SCALARS)
};

// ---- forms

struct ndr_value_name {
    uint32_t value;
    const char *name;
};

namespace wire {

struct by_type {
    template <class T> static void push(ndr_push &n, int pass, const T &x) {
        ndr_default<T>().push(n, pass, x);
    }
    template <class T> static void pull(ndr_pull &n, int pass, T &x) {
        ndr_default<T>().pull(n, pass, x);
    }
    template <class T> static void print(ndr_print &n, const char *name, const T &x) {
        ndr_default<T>().print(n, name, x);
    }
};

// Pointers. The target, a whole record, stands in the deferred part.
template <class F> void print_pointer(ndr_print &n, const char *name, const auto &x, F target) {
    ndr_print_ptr(n, name, bool(x));
    ndr_depth_guard deeper(n);
    if (x)
        target.print(n, name, *x);
}

template <class F = by_type> struct unique {
    F target{};

    void push(ndr_push &n, int pass, const auto &x) const {
        if (pass & NDR_DO_SCALARS)
            ndr_must(ndr_push_unique_ptr(n, x ? &*x : nullptr));
        if (pass & NDR_DO_BUFFERS && x)
            target.push(n, NDR_DO_SCALARS | NDR_DO_BUFFERS, *x);
    }
    void pull(ndr_pull &n, int pass, auto &x) const {
        if (pass & NDR_DO_SCALARS) {
            uint32_t identifier;
            ndr_must(ndr_pull_generic_ptr(n, identifier));
            if (identifier)
                ndr_make(x);
            else
                x.reset();
        }
        if (pass & NDR_DO_BUFFERS && x)
            target.pull(n, NDR_DO_SCALARS | NDR_DO_BUFFERS, *x);
    }
    void print(ndr_print &n, const char *name, const auto &x) const {
        print_pointer(n, name, x, target);
    }
};

template <class F = by_type> struct full : unique<F> { // a target may come again
    void push(ndr_push &n, int pass, const auto &x) const {
        if (pass & NDR_DO_SCALARS)
            ndr_must(ndr_push_full_ptr(n, x ? &*x : nullptr));
        if (pass & NDR_DO_BUFFERS)
            unique<F>::push(n, NDR_DO_BUFFERS, x);
    }
};

// Targets may overlap: a few bytes could ask for the whole input again and again. Fails when the
// targets together are many times as long as the input.
void count_target(ndr_pull &n, uint32_t start);

template <class F = by_type> struct relative {
    F target{};

    void push(ndr_push &n, int pass, const auto &x) const {
        if (pass & NDR_DO_SCALARS)
            ndr_must(ndr_push_relative_ptr1(n, x ? &*x : nullptr));
        if (pass & NDR_DO_BUFFERS && x) {
            ndr_must(ndr_push_relative_ptr2_start(n, &*x));
            target.push(n, NDR_DO_SCALARS | NDR_DO_BUFFERS, *x);
            ndr_must(ndr_push_relative_ptr2_end(n, &*x));
        }
    }
    void pull(ndr_pull &n, int pass, auto &x) const {
        if (pass & NDR_DO_SCALARS) {
            uint32_t place;
            ndr_must(ndr_pull_uint32(n, pass, place));
            if (place) {
                ndr_make(x);
                ndr_must(ndr_pull_relative_ptr1(n, &*x, place));
            } else {
                x.reset();
            }
        }
        if (pass & NDR_DO_BUFFERS && x) {
            uint32_t before = n.offset;
            ndr_must(ndr_pull_relative_ptr2(n, &*x));
            uint32_t start = n.offset;
            target.pull(n, NDR_DO_SCALARS | NDR_DO_BUFFERS, *x);
            count_target(n, start);
            n.offset = before;
        }
    }
    void print(ndr_print &n, const char *name, const auto &x) const {
        print_pointer(n, name, x, target);
    }
};

// The alignment of an element: what it needs of the input at least.
template <class F, class T> constexpr uint32_t element_align() {
    if constexpr (ndr_opt<T>::value) // a pointer
        return 4;
    else if constexpr (!std::is_same_v<F, by_type>)
        return 1;
    else if constexpr (ndr_record<T>)
        return ndr_alignment(0, T::ndr_align);
    else if constexpr (ndr_number<T>)
        return sizeof(T);
    else
        return std::is_same_v<T, DATA_BLOB> ? 4 : 1;
}

// That many elements: first the in-line parts of all, then the deferred parts of all.
template <class F = by_type> struct array {
    uint64_t count;
    F element{};
    bool numbered = false; // print the elements under their numbers instead of the array's name

    template <class T> static constexpr bool is_bytes() {
        return std::is_same_v<typename T::value_type, uint8_t> && std::is_same_v<F, by_type>;
    }

    template <class T> void push(ndr_push &n, int pass, const T &x) const {
        if (x.size() != count)
            ndr_must(ndr_push_error(n, NDR_ERR_ARRAY_SIZE, "Bad array size - got %zu expected %u\n",
                                    x.size(), unsigned(count)));
        if constexpr (is_bytes<T>())
            ndr_must(ndr_push_array_uint8(n, pass, x));
        else
            for (int part : {NDR_DO_SCALARS, NDR_DO_BUFFERS})
                if (pass & part)
                    for (const auto &one : x)
                        element.push(n, part, one);
    }
    template <class T> void pull(ndr_pull &n, int pass, T &x) const {
        if (pass & NDR_DO_SCALARS) {
            ndr_must(ndr_pull_need_elements(n, count, element_align<F, typename T::value_type>()));
            if constexpr (requires { x.resize(count); }) {
                x.clear();
                x.resize(count);
            }
        }
        if constexpr (is_bytes<T>())
            ndr_must(ndr_pull_array_uint8(n, pass, x));
        else
            for (int part : {NDR_DO_SCALARS, NDR_DO_BUFFERS})
                if (pass & part)
                    for (auto &one : x)
                        element.pull(n, part, one);
    }
    template <class T> void print(ndr_print &n, const char *name, const T &x) const {
        if constexpr (is_bytes<T>())
            return ndr_print_array_uint8(n, name, x);
        ndr_print_array(n, name, x.size());
        ndr_depth_guard deeper(n);
        size_t i = 0;
        for (const auto &one : x) {
            std::string number = numbered ? "[" + std::to_string(i++) + "]" : "";
            element.print(n, numbered ? number.c_str() : name, one);
        }
    }
};

// The same behind its count.
template <class F = by_type> struct conformant {
    uint64_t count;
    F element{};

    void push(ndr_push &n, int pass, const auto &x) const {
        if (pass & NDR_DO_SCALARS)
            ndr_must(ndr_push_uint3264(n, pass, uint32_t(count)));
        array<F>{count, element}.push(n, pass, x);
    }
    void pull(ndr_pull &n, int pass, auto &x) const {
        if (pass & NDR_DO_SCALARS) {
            ndr_must(ndr_pull_array_size(n, &x));
            ndr_must(ndr_check_array_size(n, &x, uint32_t(count)));
        }
        array<F>{count, element}.pull(n, pass, x);
    }
    void print(ndr_print &n, const char *name, const auto &x) const {
        array<F>{count, element}.print(n, name, x);
    }
};

// So many elements or bytes, as their form says, behind maximum, offset and count.
template <class F> struct varying {
    uint64_t count;
    F content;

    void push(ndr_push &n, int pass, const auto &x) const {
        if (pass & NDR_DO_SCALARS)
            for (uint64_t number : {count, uint64_t{0}, count})
                ndr_must(ndr_push_uint3264(n, pass, uint32_t(number)));
        content.push(n, pass, x);
    }
    void pull(ndr_pull &n, int pass, auto &x) const {
        if (pass & NDR_DO_SCALARS) {
            ndr_must(ndr_pull_array_size(n, &x));
            ndr_must(ndr_pull_array_length(n, &x));
            ndr_must(ndr_check_array_length(n, &x, uint32_t(count)));
            if (count > ndr_get_array_size(n, &x))
                ndr_must(ndr_pull_error(n, NDR_ERR_ARRAY_SIZE, "%u elements in an array for %u",
                                        uint32_t(count), ndr_get_array_size(n, &x)));
        }
        content.pull(n, pass, x);
    }
    void print(ndr_print &n, const char *name, const auto &x) const { content.print(n, name, x); }
};

// A unique pointer to a conformant array, null when there are no elements. A push takes their
// number from the container, so describe the count as computed.
template <class F = by_type> struct list {
    uint64_t count;
    F element{};

    void push(ndr_push &n, int pass, const auto &x) const {
        if (pass & NDR_DO_SCALARS)
            ndr_must(ndr_push_unique_ptr(n, x.empty() ? nullptr : &x));
        if (pass & NDR_DO_BUFFERS && !x.empty())
            conformant<F>{x.size(), element}.push(n, NDR_DO_SCALARS | NDR_DO_BUFFERS, x);
    }
    void pull(ndr_pull &n, int pass, auto &x) const {
        uint32_t identifier;
        if (pass & NDR_DO_SCALARS) {
            ndr_must(ndr_pull_generic_ptr(n, identifier));
            ndr_must(ndr_token_store(n.array_length_tokens, &x, identifier));
            x.clear();
        }
        if (pass & NDR_DO_BUFFERS) {
            ndr_must(ndr_token_retrieve(n.array_length_tokens, &x, identifier));
            if (identifier)
                conformant<F>{count, element}.pull(n, NDR_DO_SCALARS | NDR_DO_BUFFERS, x);
        }
    }
    void print(ndr_print &n, const char *name, const auto &x) const {
        print_pointer(n, name, x.empty() ? nullptr : &x, array<F>{x.size(), element});
    }
};

// How the level of a union travels; nullptr: it does not.
enum level_width { level16, level32, level1632 };
void push_level(ndr_push &n, level_width width, uint32_t level);
void pull_level(ndr_pull &n, level_width width, uint32_t expected);
inline void push_level(ndr_push &, std::nullptr_t, uint32_t) {}
inline void pull_level(ndr_pull &, std::nullptr_t, uint32_t) {}

struct choice {
    uint32_t level;

    template <class T> void push(ndr_push &n, int pass, const T &r) const;
    template <class T> void pull(ndr_pull &n, int pass, T &r) const;
    template <class T> void print(ndr_print &n, const char *name, const T &r) const;
};

// A record in a buffer of its own, with a header and perhaps a given size.
template <class F = by_type> struct subcontext {
    uint32_t header;
    int64_t size = NDR_NO_SIZE;
    F content{};

    void push(ndr_push &n, int pass, const auto &x) const {
        if (!(pass & NDR_DO_SCALARS))
            return;
        ndr_push sub;
        ndr_must(ndr_push_subcontext_start(n, sub, header, size));
        content.push(sub, NDR_DO_SCALARS | NDR_DO_BUFFERS, x);
        ndr_must(ndr_push_subcontext_end(n, sub, header, size));
    }
    void pull(ndr_pull &n, int pass, auto &x) const {
        if (!(pass & NDR_DO_SCALARS))
            return;
        ndr_pull sub;
        ndr_must(ndr_pull_subcontext_start(n, sub, header, size));
        content.pull(sub, NDR_DO_SCALARS | NDR_DO_BUFFERS, x);
        ndr_must(ndr_pull_subcontext_end(n, sub, header, size));
    }
    void print(ndr_print &n, const char *name, const auto &x) const { content.print(n, name, x); }
};

// Numbers that print with the names of their values or bits.
template <class F = by_type> struct enumeration {
    std::span<const ndr_value_name> names;
    F number{};

    void push(ndr_push &n, int pass, const auto &x) const { number.push(n, pass, x); }
    void pull(ndr_pull &n, int pass, auto &x) const { number.pull(n, pass, x); }
    void print(ndr_print &n, const char *name, const auto &x) const {
        const char *value_name = nullptr;
        for (const ndr_value_name &known : names)
            if (known.value == uint32_t(x))
                value_name = known.name;
        ndr_print_enum(n, name, "ENUM", value_name, uint32_t(x));
    }
};
struct bitmap : by_type {
    std::span<const ndr_value_name> names;

    explicit bitmap(std::span<const ndr_value_name> flags) : names(flags) {}
    void print(ndr_print &n, const char *name, const auto &x) const {
        by_type::print(n, name, x);
        ndr_depth_guard deeper(n);
        for (const ndr_value_name &flag : names)
            ndr_print_bitmap_flag(n, sizeof(x), flag.name, flag.value, uint32_t(x));
    }
};

// Forms without template parameters have their bodies in ndr_wire.cpp.
#define NDR_FORM_OF(type)                                                                          \
    void push(ndr_push &n, int pass, const type &x) const;                                         \
    void pull(ndr_pull &n, int pass, type &x) const;                                               \
    void print(ndr_print &n, const char *name, const type &x) const;

struct text { // maximum, offset, count, and the text with its terminator
    charset_t charset = CHARSET_UTF16LE;
    NDR_FORM_OF(std::string)
};
struct units { // the text of a counted string, without terminator; a push ignores the counts
    uint32_t size, length;
    uint32_t spare = 0; // room for more units than the text has
    charset_t charset = CHARSET_UTF16LE;
    NDR_FORM_OF(std::string)
};
struct string { // as the NDR_STR_ flags say
    uint32_t flags;
    NDR_FORM_OF(std::string)
};
struct string_list {
    uint32_t flags = NDR_STR_NULLTERM;
    NDR_FORM_OF(ndr_strings)
};
struct field { // of fixed length, padded with zeros
    uint32_t length;
    charset_t charset;
    NDR_FORM_OF(std::string)
};
struct rest { // all that is left
    NDR_FORM_OF(DATA_BLOB)
};
struct secret { // size bytes; an empty secret travels as zeros
    uint32_t size;
    NDR_FORM_OF(::secret)
};
struct sized_secret { // the same behind its size
    uint32_t size;
    NDR_FORM_OF(::secret)
};

} // namespace wire

template <> struct ndr_default<std::string> : wire::text {};
template <class T> // in an array, say
    requires ndr_opt<T>::value
struct ndr_default<T> : wire::unique<> {};
