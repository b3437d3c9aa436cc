#include "ndr/ndr_wire.h"

namespace wire {

constexpr int scalars = NDR_DO_SCALARS;

void push_level(ndr_push &n, level_width width, uint32_t level) {
    if (width == level32)
        ndr_must(ndr_push_uint32(n, scalars, level));
    else if (width == level16)
        ndr_must(ndr_push_uint16(n, scalars, uint16_t(level)));
    else
        ndr_must(ndr_push_uint1632(n, scalars, uint16_t(level)));
}

void pull_level(ndr_pull &n, level_width width, uint32_t expected) {
    uint32_t level;
    uint16_t narrow;
    if (width == level32)
        ndr_must(ndr_pull_uint32(n, scalars, level));
    else {
        ndr_must(width == level16 ? ndr_pull_uint16(n, scalars, narrow)
                                  : ndr_pull_uint1632(n, scalars, narrow));
        level = narrow;
    }
    if (level != expected)
        ndr_must(ndr_pull_error(n, NDR_ERR_BAD_SWITCH, "Bad switch value %u for r at %s", level,
                                ndr_location().c_str()));
}

void count_target(ndr_pull &n, uint32_t start) {
    constexpr uint64_t MOST = 16; // some writers share targets, one SID for owner and group
    n.relative_read += n.offset - start;
    if (n.relative_read > MOST * n.data.size())
        ndr_must(ndr_pull_error(n, NDR_ERR_RANGE, "targets of relative pointers overlap"));
}

// ---- texts. Maximum, offset and count stand before the units.

static void push_counted(ndr_push &n, const std::string &x, uint32_t most, uint32_t count,
                         charset_t charset) {
    ndr_must(ndr_push_uint3264(n, scalars, most));
    ndr_must(ndr_push_uint3264(n, scalars, 0));
    ndr_must(ndr_push_uint3264(n, scalars, count));
    ndr_must(ndr_push_charset(n, scalars, x, count, ndr_unit_size(charset), charset));
}

void text::push(ndr_push &n, int pass, const std::string &x) const {
    if (!(pass & NDR_DO_SCALARS))
        return;
    uint32_t count = ndr_charset_length(x, charset);
    push_counted(n, x, count, count, charset);
}

void text::pull(ndr_pull &n, int pass, std::string &x) const {
    if (!(pass & NDR_DO_SCALARS))
        return;
    ndr_must(ndr_pull_array_size(n, &x));
    ndr_must(ndr_pull_array_length(n, &x));
    uint32_t size = ndr_get_array_size(n, &x), length = ndr_get_array_length(n, &x);
    if (length > size)
        ndr_must(ndr_pull_error(n, NDR_ERR_ARRAY_SIZE,
                                "Bad array size %u should exceed array length %u", size, length));
    ndr_must(ndr_check_string_terminator(n, length, ndr_unit_size(charset)));
    ndr_must(ndr_pull_charset(n, scalars, x, length, ndr_unit_size(charset), charset));
}

void units::push(ndr_push &n, int pass, const std::string &x) const {
    uint32_t count = uint32_t(ndr_text_units(x, charset));
    if (pass & NDR_DO_SCALARS)
        push_counted(n, x, count + spare, count, charset);
}

void units::pull(ndr_pull &n, int pass, std::string &x) const {
    if (!(pass & NDR_DO_SCALARS))
        return;
    ndr_must(ndr_pull_array_size(n, &x));
    ndr_must(ndr_pull_array_length(n, &x));
    ndr_must(ndr_check_array_size(n, &x, size));
    ndr_must(ndr_check_array_length(n, &x, length));
    if (length > size)
        ndr_must(ndr_pull_error(n, NDR_ERR_ARRAY_SIZE,
                                "Bad array size %u should exceed array length %u", size, length));
    ndr_must(ndr_pull_charset(n, scalars, x, length, ndr_unit_size(charset), charset));
}

void string::push(ndr_push &n, int pass, const std::string &x) const {
    ndr_flags_guard guard(n.flags, flags);
    ndr_must(ndr_push_string(n, pass, x));
}
void string::pull(ndr_pull &n, int pass, std::string &x) const {
    ndr_flags_guard guard(n.flags, flags);
    ndr_must(ndr_pull_string(n, pass, x));
}

void string_list::push(ndr_push &n, int pass, const ndr_strings &x) const {
    ndr_flags_guard guard(n.flags, flags);
    ndr_must(ndr_push_string_array(n, pass, x));
}
void string_list::pull(ndr_pull &n, int pass, ndr_strings &x) const {
    ndr_flags_guard guard(n.flags, flags);
    ndr_must(ndr_pull_string_array(n, pass, x));
}
void string_list::print(ndr_print &n, const char *name, const ndr_strings &x) const {
    ndr_print_string_array(n, name, x);
}

void field::push(ndr_push &n, int pass, const std::string &x) const {
    ndr_must(ndr_push_charset(n, pass, x, length, ndr_unit_size(charset), charset));
}
void field::pull(ndr_pull &n, int pass, std::string &x) const {
    ndr_must(ndr_pull_charset(n, pass, x, length, ndr_unit_size(charset), charset));
}

#define X(form)                                                                                    \
    void form::print(ndr_print &n, const char *name, const std::string &x) const {                 \
        ndr_print_string(n, name, x);                                                              \
    }
X(text)
X(units)
X(string)
X(field)
#undef X

// ---- bytes

void rest::push(ndr_push &n, int pass, const DATA_BLOB &x) const {
    ndr_flags_guard guard(n.flags, NDR_REMAINING);
    ndr_must(ndr_push_DATA_BLOB(n, pass, x));
}
void rest::pull(ndr_pull &n, int pass, DATA_BLOB &x) const {
    ndr_flags_guard guard(n.flags, NDR_REMAINING);
    ndr_must(ndr_pull_DATA_BLOB(n, pass, x));
}
void rest::print(ndr_print &n, const char *name, const DATA_BLOB &x) const {
    ndr_print_DATA_BLOB(n, name, x);
}

void secret::push(ndr_push &n, int pass, const ::secret &x) const {
    if (!(pass & NDR_DO_SCALARS))
        return;
    if (x.empty())
        return ndr_must(ndr_push_zero(n, size));
    if (x.size() != size)
        ndr_must(
            ndr_push_error(n, NDR_ERR_LENGTH, "secret of %zu bytes instead of %u", x.size(), size));
    ndr_must(ndr_push_bytes(n, x.bytes().data(), size));
}
void secret::pull(ndr_pull &n, int pass, ::secret &x) const {
    if (!(pass & NDR_DO_SCALARS))
        return;
    ndr_must(ndr_pull_need(n, size));
    x = ::secret(size_t{size});
    ndr_must(ndr_pull_bytes(n, x.data(), size));
}
void secret::print(ndr_print &n, const char *name, const ::secret &x) const {
    ndr_print_secret(n, name, x);
}

void sized_secret::push(ndr_push &n, int pass, const ::secret &x) const {
    if (pass & NDR_DO_SCALARS)
        ndr_must(ndr_push_uint3264(n, pass, size));
    secret{size}.push(n, pass, x);
}
void sized_secret::pull(ndr_pull &n, int pass, ::secret &x) const {
    if (pass & NDR_DO_SCALARS) {
        ndr_must(ndr_pull_array_size(n, &x));
        ndr_must(ndr_check_array_size(n, &x, size));
    }
    secret{size}.pull(n, pass, x);
}
void sized_secret::print(ndr_print &n, const char *name, const ::secret &x) const {
    ndr_print_secret(n, name, x);
}

} // namespace wire
