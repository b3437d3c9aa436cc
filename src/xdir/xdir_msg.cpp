// Messages: records in memory, in requests and in replies.
#include "base/format.h"
#include "xdir/ascii.h"
#include "xdir/xdir_module.h"

#include <algorithm>
#include <cstdlib>

// ---- Building ----

int xdir_msg_add_empty(xdir_message &msg, std::string_view name, unsigned flags,
                       xdir_message_element **place) {
    if (!xdir_valid_attr_name(name))
        return 1;
    msg.elements.push_back({flags, std::string(name), {}});
    if (place)
        *place = &msg.elements.back();
    return 0;
}

int xdir_msg_add_steal_value(xdir_message &msg, std::string_view name, xdir_val &&value) {
    xdir_message_element *element = xdir_msg_find_element(msg, name);
    if (!element && xdir_msg_add_empty(msg, name, 0, &element) != 0)
        return 1;
    element->values.push_back(std::move(value));
    return 0;
}

int xdir_msg_add_value(xdir_message &msg, std::string_view name, const xdir_val &value,
                       xdir_message_element **place) {
    if (xdir_msg_add_steal_value(msg, name, xdir_val(value)) != 0)
        return 1;
    if (place)
        *place = xdir_msg_find_element(msg, name);
    return 0;
}

int xdir_msg_add_string(xdir_message &msg, std::string_view name, std::string_view text) {
    return text.empty() ? 0 : xdir_msg_add_steal_value(msg, name, std::string(text));
}

int xdir_msg_add_steal_string(xdir_message &msg, std::string_view name, std::string &&text) {
    return xdir_msg_add_steal_value(msg, name, std::move(text));
}

int xdir_msg_add_fmt(xdir_message &msg, std::string_view name, const char *format, ...) {
    va_list ap;
    va_start(ap, format);
    std::string text = vformat_string(format, ap);
    va_end(ap);
    return xdir_msg_add_steal_value(msg, name, std::move(text));
}

int xdir_msg_add(xdir_message &msg, const xdir_message_element &element, unsigned flags) {
    msg.elements.push_back({flags, element.name, element.values});
    return 0;
}

int xdir_msg_copy_attr(xdir_message &msg, std::string_view name, std::string_view new_name) {
    xdir_message_element *element = xdir_msg_find_element(msg, name);
    if (!element)
        return 0;
    const xdir_message_element copy = *element;
    element->name = new_name; // first, since the names may be texts of the message
    return xdir_msg_add(msg, copy, 0);
}

// ---- Finding ----

const xdir_message_element *xdir_msg_find_element(const xdir_message &msg, std::string_view name) {
    for (const xdir_message_element &element : msg.elements)
        if (xdir_attr_cmp(element.name, name) == 0)
            return &element;
    return nullptr;
}

xdir_message_element *xdir_msg_find_element(xdir_message &msg, std::string_view name) {
    return const_cast<xdir_message_element *>(xdir_msg_find_element(std::as_const(msg), name));
}

const xdir_val *xdir_msg_find_xdir_val(const xdir_message &msg, std::string_view name) {
    const xdir_message_element *element = xdir_msg_find_element(msg, name);
    return element && !element->values.empty() ? &element->values[0] : nullptr;
}

const xdir_val *xdir_msg_find_val(const xdir_message_element &element, std::string_view value) {
    auto found = std::find(element.values.begin(), element.values.end(), value);
    return found != element.values.end() ? &*found : nullptr;
}

bool xdir_msg_check_string_attribute(const xdir_message &msg, std::string_view name,
                                     std::string_view text) {
    const xdir_message_element *element = xdir_msg_find_element(msg, name);
    return element && xdir_msg_find_val(*element, text);
}

template <class T, class Read>
static T find_attr_as(const xdir_message &msg, std::string_view name, const T &otherwise,
                      Read read) {
    const xdir_val *value = xdir_msg_find_xdir_val(msg, name);
    return value ? T(read(value->c_str())) : otherwise;
}

std::string xdir_msg_find_attr_as_string(const xdir_message &msg, std::string_view name,
                                         std::string_view otherwise) {
    return find_attr_as(msg, name, std::string(otherwise), [](const char *text) { return text; });
}
int32_t xdir_msg_find_attr_as_int(const xdir_message &msg, std::string_view name,
                                  int32_t otherwise) {
    return find_attr_as(msg, name, otherwise, [](auto text) { return strtoll(text, nullptr, 0); });
}
uint32_t xdir_msg_find_attr_as_uint(const xdir_message &msg, std::string_view name,
                                    uint32_t otherwise) {
    return find_attr_as(msg, name, otherwise, [](auto text) { return strtoull(text, nullptr, 0); });
}
int64_t xdir_msg_find_attr_as_int64(const xdir_message &msg, std::string_view name,
                                    int64_t otherwise) {
    return find_attr_as(msg, name, otherwise, [](auto text) { return strtoll(text, nullptr, 0); });
}
uint64_t xdir_msg_find_attr_as_uint64(const xdir_message &msg, std::string_view name,
                                      uint64_t otherwise) {
    return find_attr_as(msg, name, otherwise, [](auto text) { return strtoull(text, nullptr, 0); });
}
double xdir_msg_find_attr_as_double(const xdir_message &msg, std::string_view name,
                                    double otherwise) {
    return find_attr_as(msg, name, otherwise, [](auto text) { return strtod(text, nullptr); });
}
bool xdir_msg_find_attr_as_bool(const xdir_message &msg, std::string_view name, bool otherwise) {
    return find_attr_as(msg, name, otherwise, [otherwise](const char *text) {
        return xdir_attr_cmp(text, "TRUE") == 0 || (otherwise && xdir_attr_cmp(text, "FALSE") != 0);
    });
}
std::optional<xdir_dn> xdir_msg_find_attr_as_dn(xdir_context &, const xdir_message &msg,
                                                std::string_view name) {
    const xdir_val *value = xdir_msg_find_xdir_val(msg, name);
    return value ? xdir_dn_explode(*value) : std::nullopt;
}

// ---- Removing and renaming ----

void xdir_msg_remove_element(xdir_message &msg, const xdir_message_element *element) {
    msg.elements.erase(msg.elements.begin() + (element - msg.elements.data()));
}

void xdir_msg_remove_attr(xdir_message &msg, std::string_view name) {
    if (const xdir_message_element *element = xdir_msg_find_element(msg, name))
        xdir_msg_remove_element(msg, element);
}

int xdir_msg_rename_attr(xdir_message &msg, std::string_view name, std::string_view new_name) {
    if (xdir_message_element *element = xdir_msg_find_element(msg, name))
        element->name = new_name;
    return 0;
}

// ---- Copying and comparing ----

std::optional<xdir_message> xdir_msg_copy(const xdir_message &msg) {
    if (msg.dn && !xdir_dn_copy(*msg.dn))
        return std::nullopt;
    return msg;
}

int xdir_msg_element_compare(const xdir_message_element &a, const xdir_message_element &b) {
    if (a.values.size() != b.values.size())
        return int(a.values.size()) - int(b.values.size());
    for (const xdir_val &value : a.values)
        if (!xdir_msg_find_val(b, value))
            return -1;
    return 0;
}

int xdir_msg_element_compare_name(const xdir_message_element &a, const xdir_message_element &b) {
    return xdir_attr_cmp(a.name, b.name);
}

void xdir_msg_sort_elements(xdir_message &msg) {
    std::stable_sort(msg.elements.begin(), msg.elements.end(),
                     [](auto &a, auto &b) { return xdir_msg_element_compare_name(a, b) < 0; });
}

void xdir_msg_merge_elements(xdir_message &msg) {
    for (xdir_message_element &element : std::exchange(msg.elements, {})) {
        if (xdir_message_element *first = xdir_msg_find_element(msg, element.name))
            std::move(element.values.begin(), element.values.end(),
                      std::back_inserter(first->values));
        else
            msg.elements.push_back(std::move(element));
    }
}

std::optional<xdir_message> xdir_msg_canonicalize(const xdir_message &msg) {
    auto copy = xdir_msg_copy(msg);
    if (copy) {
        xdir_msg_merge_elements(*copy);
        xdir_msg_sort_elements(*copy);
    }
    return copy;
}

std::optional<xdir_message> xdir_msg_diff(xdir_context &, const xdir_message &from,
                                          const xdir_message &to) {
    auto target = xdir_msg_canonicalize(to);
    if (!target)
        return std::nullopt;
    xdir_message diff{from.dn, {}};
    for (const xdir_message_element &element : target->elements) {
        const xdir_message_element *old = xdir_msg_find_element(from, element.name);
        if (!old || xdir_msg_element_compare(*old, element) != 0)
            xdir_msg_add(diff, element, old ? XDIR_FLAG_REPLACE : XDIR_FLAG_ADD);
    }
    for (const xdir_message_element &element : from.elements)
        if (!xdir_msg_find_element(*target, element.name) &&
            xdir_msg_add_empty(diff, element.name, XDIR_FLAG_DELETE) != 0)
            return std::nullopt;
    return diff;
}

int xdir_msg_sanity_check(xdir_context &context, const xdir_message &msg) {
    if (!msg.dn) {
        xdir_set_errstring(context, "xdir message lacks a DN!");
        return XDIR_INVALID_DN_SYNTAX;
    }
    for (const xdir_message_element &element : msg.elements)
        if (xdir_msg_find_val(element, "")) {
            xdir_asprintf_errstring(context, "Element %s has empty attribute in xdir message (%s)!",
                                    element.name.c_str(),
                                    xdir_dn_linearize(*msg.dn).value_or("").c_str());
            return XDIR_INVALID_ATTRIBUTE_SYNTAX;
        }
    return XDIR_SUCCESS;
}

// ---- Attribute lists ----

xdir_attr_list xdir_attr_list_copy_add(const xdir_attr_list &list, std::string_view name) {
    xdir_attr_list copy = list ? list : xdir_attr_list{std::in_place};
    copy->emplace_back(name);
    return copy;
}

bool xdir_attr_in_list(const xdir_attr_list &list, std::string_view name) {
    return list && std::any_of(list->begin(), list->end(), [&](const std::string &entry) {
               return xdir_attr_cmp(entry, name) == 0;
           });
}

// ---- Time ----

std::optional<std::string> xdir_timestring(time_t seconds) {
    struct tm tm;
    if (!gmtime_r(&seconds, &tm))
        return std::nullopt;
    return format_string("%04u%02u%02u%02u%02u%02u.0Z", tm.tm_year + 1900u, tm.tm_mon + 1u,
                         unsigned(tm.tm_mday), unsigned(tm.tm_hour), unsigned(tm.tm_min),
                         unsigned(tm.tm_sec));
}

time_t xdir_string_to_time(std::string_view text) {
    if (text.size() < 14 || !std::all_of(text.begin(), text.begin() + 14, ascii_is_digit))
        return 0;
    auto number = [&](size_t begin, size_t length) {
        int value = 0;
        for (char c : text.substr(begin, length))
            value = value * 10 + (c - '0');
        return value;
    };
    struct tm tm = {};
    tm.tm_year = number(0, 4) - 1900;
    tm.tm_mon = number(4, 2) - 1;
    tm.tm_mday = number(6, 2);
    tm.tm_hour = number(8, 2);
    tm.tm_min = number(10, 2);
    tm.tm_sec = number(12, 2);
    return timegm(&tm);
}

// ---- Output ----

void xdir_dump_results(xdir_context &context, const xdir_result &result, FILE *file) {
    int count = 0;
    for (const xdir_message &msg : result.msgs) {
        fprintf(file, "# record %d\n", ++count);
        xdir_ldif_write_file(context, file, {XDIR_CHANGETYPE_NONE, msg});
    }
}
