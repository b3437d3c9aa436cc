#pragma once
// One description per record, which writes, reads, prints and measures it.
//
//     struct lsa_LUIDAttribute {
//         lsa_LUID luid;
//         uint32_t attribute = 0;
//
//         static constexpr auto ndr_name = "lsa_LUIDAttribute";
//         static constexpr uint32_t ndr_align = 4;            // 5: size of a pointer
//         static void ndr(auto &v, auto &r) {
//             v("luid", r.luid);
//             v("attribute", r.attribute);
//         }
//     };
//
// ndr() names the members in wire order. It runs once for the in-line part and once for the
// deferred part, the targets of pointers, so it must not do more than this table allows:
//
//     v(name, x), v(name, x, form)      a member; behind std::optional (std::unique_ptr for records
//                                       that hold themselves) a unique pointer to it
//     v.relative(name, optional, form)  a relative pointer
//     v.full(name, optional, form)      a full pointer
//     v.computed(name, x, f, form)      a push sends f(), a pull stores what came
//     v.with_flags(flags, body)         body under further flags
//     v.bad_level(level), v.range(x, low, high)
//     v.pushing, v.pulling, v.printing, v.scalars(), v.remaining(), v.flags()
//
// The form (namespace wire) tells how a member travels; most types have one of their own. A record
// may also have
//
//     ndr_flags                         flags around all of it
//     ndr_conformance(r)                the count of an array at its end, sent ahead of the record
//     ndr_pulled(ndr, start, r)         runs after the in-line part was read
//     ndr_no_trailer                    no padding behind it in the 64-bit syntax
//
// Unions have one member per arm, ndr(v, r, level) and ndr_level: how the level travels, or
// nullptr. Calls have opnum, ndr_in(v, r) and ndr_out(v, r). Records must stay where they are while
// they are coded: the engine remembers members by their addresses.
#include "ndr/ndr_wire.h"

#include <utility>

// ---- visitors

template <class Self> struct ndr_visitor {
    std::bool_constant<false> pushing, pulling, printing; // of their types, for if constexpr

    Self &self() { return static_cast<Self &>(*this); }
    template <class T, class F = wire::by_type>
    void operator()(const char *name, T &x, F form = {}) {
        if constexpr (ndr_opt<std::remove_const_t<T>>::value)
            self().member(name, x, wire::unique<F>{form});
        else
            self().member(name, x, form);
    }
    template <class T, class F = wire::by_type> void relative(const char *name, T &x, F form = {}) {
        self().member(name, x, wire::relative<F>{form});
    }
    template <class T, class F = wire::by_type> void full(const char *name, T &x, F form = {}) {
        self().member(name, x, wire::full<F>{{form}});
    }
    template <class F> void with_flags(uint32_t flags, F body) {
        ndr_flags_guard guard(self().n.flags, flags);
        body();
    }
    uint32_t &flags() { return self().n.flags; }
};

struct ndr_push_visitor : ndr_visitor<ndr_push_visitor> {
    ndr_push &n;
    int pass;
    std::bool_constant<true> pushing;

    ndr_push_visitor(ndr_push &ndr, int selector) : n(ndr), pass(selector) {}
    template <class T, class F> void member(const char *, const T &x, F form) {
        form.push(n, pass, x);
    }
    template <class T, class V, class F = wire::by_type>
    void computed(const char *name, const T &, V value, F form = {}) {
        if (!scalars())
            return;
        auto now = value();
        if constexpr (std::is_integral_v<T>)
            if (!std::in_range<T>(now))
                ndr_must(ndr_push_error(n, NDR_ERR_LENGTH, "%s of %llu does not fit", name,
                                        (unsigned long long)now));
        form.push(n, pass, T(now));
    }
    void bad_level(uint32_t level,
                   const std::source_location &at = std::source_location::current());
    void range(uint32_t, uint32_t, uint32_t) {}
    bool scalars() const { return pass & NDR_DO_SCALARS; }
    uint32_t remaining() const { return 0; }
};

struct ndr_pull_visitor : ndr_visitor<ndr_pull_visitor> {
    ndr_pull &n;
    int pass;
    std::bool_constant<true> pulling;

    ndr_pull_visitor(ndr_pull &ndr, int selector) : n(ndr), pass(selector) {}
    template <class T, class F> void member(const char *, T &x, F form) { form.pull(n, pass, x); }
    template <class T, class V, class F = wire::by_type>
    void computed(const char *, T &x, V, F form = {}) {
        form.pull(n, pass, x);
    }
    void bad_level(uint32_t level,
                   const std::source_location &at = std::source_location::current());
    void range(uint32_t x, uint32_t low, uint32_t high);
    bool scalars() const { return pass & NDR_DO_SCALARS; }
    uint32_t remaining() const { return n.remaining(); }
};

struct ndr_print_visitor : ndr_visitor<ndr_print_visitor> {
    ndr_print &n;
    std::bool_constant<true> printing;

    explicit ndr_print_visitor(ndr_print &ndr) : n(ndr) {}
    template <class T, class F> void member(const char *name, const T &x, F form) {
        form.print(n, name, x);
    }
    template <class T, class V, class F = wire::by_type>
    void computed(const char *name, const T &x, V value, F form = {}) {
        if (n.flags & NDR_PRINT_SET_VALUES)
            form.print(n, name, T(value()));
        else
            form.print(n, name, x);
    }
    void bad_level(uint32_t level) { ndr_print_bad_level(n, "", uint16_t(level)); }
    void range(uint32_t, uint32_t, uint32_t) {}
    bool scalars() const { return true; }
    uint32_t remaining() const { return 0; }
};

// ---- records

template <class T> constexpr uint32_t ndr_record_flags() {
    if constexpr (requires { T::ndr_flags; })
        return T::ndr_flags;
    else
        return 0;
}

template <class T> void ndr_put(ndr_push &n, int pass, const T &r) {
    ndr_flags_guard flags(n.flags, ndr_record_flags<T>());
    if (pass & NDR_DO_SCALARS) {
        if constexpr (requires { T::ndr_conformance(r); })
            ndr_must(ndr_push_uint3264(n, pass, T::ndr_conformance(r)));
        ndr_must(ndr_push_align(n, T::ndr_align));
        ndr_push_visitor v(n, NDR_DO_SCALARS);
        T::ndr(v, r);
        if constexpr (!requires { T::ndr_no_trailer; })
            ndr_must(ndr_push_trailer_align(n, T::ndr_align));
    }
    if (pass & NDR_DO_BUFFERS) {
        ndr_push_visitor v(n, NDR_DO_BUFFERS);
        T::ndr(v, r);
    }
}

// Records inside one another take stack, and the input decides how many there are.
class ndr_nesting {
  public:
    explicit ndr_nesting(ndr_pull &ndr) : n_(ndr) {
        constexpr uint32_t DEEPEST = 2000;
        if (n_.depth >= DEEPEST)
            ndr_must(ndr_pull_error(n_, NDR_ERR_RANGE, "records nested too deeply"));
        n_.depth++;
    }
    ~ndr_nesting() { n_.depth--; }

  private:
    ndr_pull &n_;
};

template <class T> void ndr_get(ndr_pull &n, int pass, T &r) {
    ndr_nesting nesting(n);
    ndr_flags_guard flags(n.flags, ndr_record_flags<T>());
    if (pass & NDR_DO_SCALARS) {
        [[maybe_unused]] uint32_t start = n.offset;
        if constexpr (requires { T::ndr_conformance(r); })
            ndr_must(ndr_pull_array_size(n, &r));
        ndr_must(ndr_pull_align(n, T::ndr_align));
        ndr_pull_visitor v(n, NDR_DO_SCALARS);
        T::ndr(v, r);
        if constexpr (requires { T::ndr_conformance(r); })
            ndr_must(ndr_check_array_size(n, &r, T::ndr_conformance(r)));
        if constexpr (!requires { T::ndr_no_trailer; })
            ndr_must(ndr_pull_trailer_align(n, T::ndr_align));
        if constexpr (requires { T::ndr_pulled(n, start, r); })
            T::ndr_pulled(n, start, r);
    }
    if (pass & NDR_DO_BUFFERS) {
        ndr_pull_visitor v(n, NDR_DO_BUFFERS);
        T::ndr(v, r);
    }
}

template <class T> void ndr_show(ndr_print &n, const char *name, const T &r) {
    ndr_print_struct(n, name, T::ndr_name);
    ndr_flags_guard flags(n.flags, ndr_record_flags<T>());
    ndr_depth_guard deeper(n);
    ndr_print_visitor v(n);
    T::ndr(v, r);
}

template <class T> void wire::choice::push(ndr_push &n, int pass, const T &r) const {
    ndr_flags_guard flags(n.flags, ndr_record_flags<T>());
    if (pass & NDR_DO_SCALARS) {
        push_level(n, T::ndr_level, level);
        ndr_must(ndr_push_union_align(n, T::ndr_align));
        ndr_push_visitor v(n, NDR_DO_SCALARS);
        T::ndr(v, r, level);
    }
    if (pass & NDR_DO_BUFFERS) {
        ndr_push_visitor v(n, NDR_DO_BUFFERS);
        T::ndr(v, r, level);
    }
}

template <class T> void wire::choice::pull(ndr_pull &n, int pass, T &r) const {
    ndr_flags_guard flags(n.flags, ndr_record_flags<T>());
    if (pass & NDR_DO_SCALARS) {
        pull_level(n, T::ndr_level, level);
        ndr_must(ndr_pull_union_align(n, T::ndr_align));
        ndr_pull_visitor v(n, NDR_DO_SCALARS);
        T::ndr(v, r, level);
    }
    if (pass & NDR_DO_BUFFERS) {
        ndr_pull_visitor v(n, NDR_DO_BUFFERS);
        T::ndr(v, r, level);
    }
}

template <class T> void wire::choice::print(ndr_print &n, const char *name, const T &r) const {
    ndr_print_union(n, name, int(level), T::ndr_name);
    ndr_flags_guard flags(n.flags, ndr_record_flags<T>());
    ndr_print_visitor v(n);
    T::ndr(v, r, level);
}

// ---- whole records by their description; the functions of ndr/ndr.h and ndr/ndr_print.h without
// their last or first argument. A union takes its level where it has registered it.

inline constexpr auto ndr_put_described = []<class T>(ndr_push &n, int pass, const T &r) {
    return ndr_guarded([&] {
        if constexpr (ndr_union<T>)
            wire::choice{ndr_push_get_switch_value(n, &r)}.push(n, pass, r);
        else
            wire::by_type::push(n, pass, r);
    });
};
inline constexpr auto ndr_get_described = []<class T>(ndr_pull &n, int pass, T &r) {
    return ndr_guarded([&] {
        if constexpr (ndr_union<T>)
            wire::choice{ndr_pull_get_switch_value(n, &r)}.pull(n, pass, r);
        else
            wire::by_type::pull(n, pass, r);
    });
};
inline constexpr auto ndr_show_described = []<class T>(ndr_print &n, const char *name, const T &r) {
    if constexpr (ndr_union<T>)
        wire::choice{ndr_print_get_switch_value(n, &r)}.print(n, name, r);
    else
        wire::by_type::print(n, name, r);
};

template <class T> ndr_error_code ndr_push_struct_blob(DATA_BLOB &blob, const T &r) {
    return ndr_push_struct_blob(blob, r, ndr_put_described);
}
template <class T> ndr_error_code ndr_push_union_blob(DATA_BLOB &blob, const T &r, uint32_t level) {
    return ndr_push_union_blob(blob, r, level, ndr_put_described);
}
template <class T> ndr_error_code ndr_pull_struct_blob(std::span<const uint8_t> blob, T &r) {
    return ndr_pull_struct_blob(blob, r, ndr_get_described);
}
template <class T> ndr_error_code ndr_pull_struct_blob_all(std::span<const uint8_t> blob, T &r) {
    return ndr_pull_struct_blob_all(blob, r, ndr_get_described);
}
template <class T>
ndr_error_code ndr_pull_union_blob(std::span<const uint8_t> blob, T &r, uint32_t level) {
    return ndr_pull_union_blob(blob, r, level, ndr_get_described);
}
template <class T>
ndr_error_code ndr_pull_union_blob_all(std::span<const uint8_t> blob, T &r, uint32_t level) {
    return ndr_pull_union_blob_all(blob, r, level, ndr_get_described);
}
template <class T> uint32_t ndr_size_struct(const T &r, uint32_t flags) {
    return ndr_size_struct(r, flags, ndr_put_described);
}
template <class T> std::string ndr_print_struct_string(const char *name, const T &r) {
    return ndr_print_struct_string(ndr_show_described, name, r);
}
template <class T> void ndr_print_debug(const char *name, const T &r) {
    ndr_print_debug(ndr_show_described, name, r);
}

// ---- functions by name: NDR_PUBLIC beside a record in its header, NDR_BODY in one .cpp file.
// Descriptions that are expanded there only keep all other files quick to compile.

#define NDR_PUBLIC_FUNCTIONS(T)                                                                    \
    ndr_error_code ndr_push_##T(ndr_push &ndr, int pass, const T &r);                              \
    ndr_error_code ndr_pull_##T(ndr_pull &ndr, int pass, T &r);                                    \
    void ndr_print_##T(ndr_print &ndr, const char *name, const T &r);
#define NDR_BODY_FUNCTIONS(T)                                                                      \
    ndr_error_code ndr_push_##T(ndr_push &ndr, int pass, const T &r) {                             \
        return ndr_put_described(ndr, pass, r);                                                    \
    }                                                                                              \
    ndr_error_code ndr_pull_##T(ndr_pull &ndr, int pass, T &r) {                                   \
        return ndr_get_described(ndr, pass, r);                                                    \
    }                                                                                              \
    void ndr_print_##T(ndr_print &ndr, const char *name, const T &r) {                             \
        ndr_show_described(ndr, name, r);                                                          \
    }

#define NDR_PUBLIC(T)                                                                              \
    NDR_PUBLIC_FUNCTIONS(T)                                                                        \
    extern template void ndr_put<T>(ndr_push &, int, const T &);                                   \
    extern template void ndr_get<T>(ndr_pull &, int, T &);                                         \
    extern template void ndr_show<T>(ndr_print &, const char *, const T &);
#define NDR_BODY(T)                                                                                \
    template void ndr_put<T>(ndr_push &, int, const T &);                                          \
    template void ndr_get<T>(ndr_pull &, int, T &);                                                \
    template void ndr_show<T>(ndr_print &, const char *, const T &);                               \
    NDR_BODY_FUNCTIONS(T)

#define NDR_PUBLIC_UNION(T)                                                                        \
    NDR_PUBLIC_FUNCTIONS(T)                                                                        \
    extern template void wire::choice::push<T>(ndr_push &, int, const T &) const;                  \
    extern template void wire::choice::pull<T>(ndr_pull &, int, T &) const;                        \
    extern template void wire::choice::print<T>(ndr_print &, const char *, const T &) const;
#define NDR_BODY_UNION(T)                                                                          \
    template void wire::choice::push<T>(ndr_push &, int, const T &) const;                         \
    template void wire::choice::pull<T>(ndr_pull &, int, T &) const;                               \
    template void wire::choice::print<T>(ndr_print &, const char *, const T &) const;              \
    NDR_BODY_FUNCTIONS(T)
