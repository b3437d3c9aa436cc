#pragma once
// Messages: records, and changes of records.
#include "xdir/xdir_dn.h"

#include <cstdint>
#include <ctime>

// What an element of a modification does, in the low two bits of its flags.
enum { XDIR_FLAG_ADD = 1, XDIR_FLAG_REPLACE = 2, XDIR_FLAG_DELETE = 3, XDIR_FLAG_MASK = 3 };

struct xdir_message_element {
    unsigned flags = 0;
    std::string name;
    std::vector<xdir_val> values;
};
struct xdir_message {
    std::optional<xdir_dn> dn;
    std::vector<xdir_message_element> elements;
};

using xdir_attr_list = std::optional<std::vector<std::string>>; // none: all attributes

// The adding calls give 0, or 1 when the name is no attribute name; the message then stays as it
// was. A place receives the element; it is good until the next element is added.
inline xdir_message xdir_msg_new() { return {}; }
int xdir_msg_add_empty(xdir_message &msg, std::string_view name, unsigned flags,
                       xdir_message_element **place = nullptr);
int xdir_msg_add_value(xdir_message &msg, std::string_view name, const xdir_val &value,
                       xdir_message_element **place = nullptr);
int xdir_msg_add_steal_value(xdir_message &msg, std::string_view name, xdir_val &&value);
// An empty text adds nothing here, but an empty value in the next two.
int xdir_msg_add_string(xdir_message &msg, std::string_view name, std::string_view text);
int xdir_msg_add_steal_string(xdir_message &msg, std::string_view name, std::string &&text);
int xdir_msg_add_fmt(xdir_message &msg, std::string_view name, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
int xdir_msg_add(xdir_message &msg, const xdir_message_element &element, unsigned flags);
int xdir_msg_copy_attr(xdir_message &msg, std::string_view name, std::string_view new_name);

// Names are found without regard to case, values byte for byte.
xdir_message_element *xdir_msg_find_element(xdir_message &msg, std::string_view name);
const xdir_message_element *xdir_msg_find_element(const xdir_message &msg, std::string_view name);
const xdir_val *xdir_msg_find_xdir_val(const xdir_message &msg, std::string_view name);
const xdir_val *xdir_msg_find_val(const xdir_message_element &element, std::string_view value);
bool xdir_msg_check_string_attribute(const xdir_message &msg, std::string_view name,
                                     std::string_view text);

// The first value of an attribute, or the default when there is none. Numbers are read like C
// constants: 010 is 8.
std::string xdir_msg_find_attr_as_string(const xdir_message &msg, std::string_view name,
                                         std::string_view otherwise);
int32_t xdir_msg_find_attr_as_int(const xdir_message &msg, std::string_view name,
                                  int32_t otherwise);
uint32_t xdir_msg_find_attr_as_uint(const xdir_message &msg, std::string_view name,
                                    uint32_t otherwise);
int64_t xdir_msg_find_attr_as_int64(const xdir_message &msg, std::string_view name,
                                    int64_t otherwise);
uint64_t xdir_msg_find_attr_as_uint64(const xdir_message &msg, std::string_view name,
                                      uint64_t otherwise);
double xdir_msg_find_attr_as_double(const xdir_message &msg, std::string_view name,
                                    double otherwise);
bool xdir_msg_find_attr_as_bool(const xdir_message &msg, std::string_view name, bool otherwise);
std::optional<xdir_dn> xdir_msg_find_attr_as_dn(xdir_context &context, const xdir_message &msg,
                                                std::string_view name);

void xdir_msg_remove_element(xdir_message &msg, const xdir_message_element *element);
void xdir_msg_remove_attr(xdir_message &msg, std::string_view name);
int xdir_msg_rename_attr(xdir_message &msg, std::string_view name, std::string_view new_name);

inline xdir_val xdir_val_dup(const xdir_val &value) { return value; }
inline bool xdir_val_equal_exact(const xdir_val &a, const xdir_val &b) { return a == b; }
inline xdir_message xdir_msg_copy_shallow(const xdir_message &msg) { return msg; }
std::optional<xdir_message> xdir_msg_copy(const xdir_message &msg); // none for the root's
// 0 when both have as many values and each of a's is among b's.
int xdir_msg_element_compare(const xdir_message_element &a, const xdir_message_element &b);
int xdir_msg_element_compare_name(const xdir_message_element &a, const xdir_message_element &b);
void xdir_msg_sort_elements(xdir_message &msg);
// Makes one element of those that have the same name.
void xdir_msg_merge_elements(xdir_message &msg);
// Merged and sorted.
std::optional<xdir_message> xdir_msg_canonicalize(const xdir_message &msg);
// The modification that turns `from` into `to`.
std::optional<xdir_message> xdir_msg_diff(xdir_context &context, const xdir_message &from,
                                          const xdir_message &to);
// A message must have a DN and no empty value. Every write checks that first.
int xdir_msg_sanity_check(xdir_context &context, const xdir_message &msg);

inline xdir_attr_list xdir_attr_list_copy(const xdir_attr_list &list) { return list; }
xdir_attr_list xdir_attr_list_copy_add(const xdir_attr_list &list, std::string_view name);
bool xdir_attr_in_list(const xdir_attr_list &list, std::string_view name);

std::optional<std::string> xdir_timestring(time_t seconds); // "19700101000000.0Z"
time_t xdir_string_to_time(std::string_view text);          // 0 when unreadable
