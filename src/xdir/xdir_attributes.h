#pragma once
// How the values of each attribute are read, written, folded and compared.
#include "xdir/xdir_dn.h"

#include <functional>

// The handler of one attribute. None: the value cannot be converted. Two values with one canonical
// form are one key, in the names of stored records and in indexes.
using xdir_convert_fn = std::optional<xdir_val> (*)(xdir_context &context, const xdir_val &value);
using xdir_compare_fn = int (*)(xdir_context &context, const xdir_val &a, const xdir_val &b);
enum { XDIR_ATTR_HIDDEN = 1 };
struct xdir_attrib_handler {
    std::string name;
    unsigned flags = 0;
    xdir_convert_fn ldif_read = nullptr, ldif_write = nullptr, canonicalise = nullptr;
    xdir_compare_fn comparison = nullptr; // negative when a comes first
};

// The standard handlers.
inline constexpr char XDIR_SYNTAX_DN[] = "1.3.6.1.4.1.1466.115.121.1.12";
inline constexpr char XDIR_SYNTAX_DIRECTORY_STRING[] = "1.3.6.1.4.1.1466.115.121.1.15";
inline constexpr char XDIR_SYNTAX_INTEGER[] = "1.3.6.1.4.1.1466.115.121.1.27";
inline constexpr char XDIR_SYNTAX_OCTET_STRING[] = "1.3.6.1.4.1.1466.115.121.1.40";
inline constexpr char XDIR_SYNTAX_UTC_TIME[] = "1.3.6.1.4.1.1466.115.121.1.53";
inline constexpr char XDIR_SYNTAX_OBJECTCLASS[] = "XDIR_SYNTAX_OBJECTCLASS";

const struct xdir_attrib_handler *xdir_attrib_handler_syntax(xdir_context &context,
                                                             std::string_view syntax);

// The handler of an attribute: the first one of that name, else the one of "*", else one that takes
// values byte for byte. Code's own come before those that the database asks for.
const struct xdir_attrib_handler &xdir_attrib_handler(const xdir_context &context,
                                                      std::string_view name);
int xdir_set_attrib_handlers(xdir_context &context,
                             const std::vector<struct xdir_attrib_handler> &handlers);
int xdir_set_attrib_handler_syntax(xdir_context &context, std::string_view name,
                                   std::string_view syntax); // -1: no such syntax
void xdir_remove_attrib_handler(xdir_context &context, std::string_view name);
int xdir_setup_wellknown_attributes(xdir_context &context);

// Parts of the standard handlers: values as they are, and directory strings in upper case.
std::optional<xdir_val> xdir_handler_copy(xdir_context &context, const xdir_val &value);
std::optional<xdir_val> xdir_handler_fold(xdir_context &context, const xdir_val &value);
int xdir_comparison_binary(xdir_context &context, const xdir_val &a, const xdir_val &b);

// How values go into upper case. The default knows ASCII letters.
using xdir_casefold_fn = std::function<std::optional<std::string>(std::string_view text)>;
void xdir_set_utf8_fns(xdir_context &context, xdir_casefold_fn casefold);
void xdir_set_utf8_default(xdir_context &context);
std::optional<std::string> xdir_casefold(const xdir_context &context, std::string_view text);
std::optional<std::string> xdir_casefold_default(std::string_view text);

// Attribute names, in ASCII whatever the locale: keys in stored files depend on it.
std::string xdir_attr_casefold(std::string_view name);
int xdir_attr_cmp(std::string_view a, std::string_view b);
int xdir_attr_dn(std::string_view name); // 0: the name stands for the record's DN
bool xdir_valid_attr_name(std::string_view name);

// An object class and those right below it.
struct xdir_subclass {
    std::string name;
    std::vector<std::string> subclasses;
};
int xdir_subclass_add(xdir_context &context, std::string_view cls, std::string_view subclass);
void xdir_subclass_remove(xdir_context &context, std::string_view cls);
std::vector<std::string> xdir_subclass_list(const xdir_context &context, std::string_view cls);

// What code or the database has laid down.
struct xdir_rules {
    std::vector<struct xdir_attrib_handler> handlers;
    std::vector<xdir_subclass> subclasses;

    void add_subclass(std::string_view cls, std::string_view subclass);
};
