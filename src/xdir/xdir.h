#pragma once
// The directory database: records named by distinguished names, found with LDAP-style filters.
//
//     xdir_global_init();
//     xdir_context *dir = xdir_init(parent);
//     if (xdir_connect(*dir, "kvs://" + path) != XDIR_SUCCESS) ...
//     xdir_result found;
//     int code = xdir_search(*dir, found, nullptr, XDIR_SCOPE_SUBTREE, std::nullopt, "(ntName=%s)",
//                            xdir_binary_encode_string(name).c_str());
//
// Names, messages, filters and results are plain values. A context is used by one thread at a time.
#include "base/hmem.h"

#include <any>
#include <cstdint>
#include <cstdio>
#include <ctime>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct xdir_context;

#define XDIR_PRINTF(text, first) __attribute__((format(printf, text, first)))

// Every operation that returns an int code gives one of these; modules may hand through others, -1
// too.
enum xdir_code {
    XDIR_SUCCESS = 0,
    XDIR_OPERATIONS_ERROR = 1,
    XDIR_PROTOCOL_ERROR = 2,
    XDIR_TIME_LIMIT_EXCEEDED = 3,
    XDIR_UNSUPPORTED_CRITICAL_EXTENSION = 12,
    XDIR_NO_SUCH_ATTRIBUTE = 16,
    XDIR_ATTRIBUTE_OR_VALUE_EXISTS = 20,
    XDIR_INVALID_ATTRIBUTE_SYNTAX = 21,
    XDIR_NO_SUCH_OBJECT = 32,
    XDIR_INVALID_DN_SYNTAX = 34,
    XDIR_INSUFFICIENT_ACCESS_RIGHTS = 50,
    XDIR_BUSY = 51,
    XDIR_UNWILLING_TO_PERFORM = 53,
    XDIR_ENTRY_ALREADY_EXISTS = 68,
    XDIR_OTHER = 80,
};
const char *xdir_strerror(int code);

// ---- Values ----

using xdir_val = std::string;                                   // bytes; a zero byte follows them
using xdir_attr_list = std::optional<std::vector<std::string>>; // none: all attributes

struct xdir_dn_component {
    std::string name;
    xdir_val value;
};
struct xdir_dn { // the record's own name comes first; no components: the root
    std::vector<xdir_dn_component> components;
};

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

struct xdir_control {
    std::string oid;
    bool critical = false;
    std::any data; // what it holds depends on the OID
};

struct xdir_result {
    std::vector<xdir_message> msgs;
    std::vector<std::string> refs;
    std::vector<xdir_control> controls;
};

// ---- Distinguished names ----

// Reads "name=value,name=value"; none when the text is no DN. A text that begins with "@" names one
// of the database's own records and is kept whole.
std::optional<xdir_dn> xdir_dn_explode(std::string_view text);
std::optional<xdir_dn> xdir_dn_explode_or_special(std::string_view text);    // or with "<GUID="
std::optional<xdir_dn> xdir_dn_new(xdir_context &context, const char *text); // null: the root
std::optional<xdir_dn> xdir_dn_new_fmt(xdir_context &context, const char *format, ...)
    XDIR_PRINTF(2, 3);
std::optional<xdir_dn> xdir_dn_explode_casefold(xdir_context &context, std::string_view text);

// The text reads back as the same DN. None when a value is empty: no text stands for it.
std::optional<std::string> xdir_dn_linearize(const xdir_dn &dn);
std::optional<std::string> xdir_dn_escape_value(std::string_view value);

// Names in upper case, values in the canonical form of their attribute: the form under which
// records are stored.
std::optional<xdir_dn> xdir_dn_casefold(xdir_context &context, const xdir_dn &dn);
std::optional<std::string> xdir_dn_linearize_casefold(xdir_context &context, const xdir_dn &dn);

// "example.com/users" for cn=users,dc=example,dc=com; _ex has a newline in place of the last slash.
std::optional<std::string> xdir_dn_canonical_string(const xdir_dn &dn);
std::optional<std::string> xdir_dn_canonical_ex_string(const xdir_dn &dn);

// All three give 0 for "yes": compare_base when the DN is the base or lies below it, the others
// when they are equal.
int xdir_dn_compare_base(xdir_context &context, const xdir_dn &base, const xdir_dn &dn);
int xdir_dn_compare(xdir_context &context, const xdir_dn &dn0, const xdir_dn &dn1);
int xdir_dn_cmp(xdir_context &context, std::string_view text0, std::string_view text1);

// The first three give none where no component would be left; copy_partial keeps the last ones.
std::optional<xdir_dn> xdir_dn_copy(const xdir_dn &dn);
std::optional<xdir_dn> xdir_dn_copy_partial(const xdir_dn &dn, int count);
std::optional<xdir_dn> xdir_dn_get_parent(const xdir_dn &dn);
xdir_dn xdir_dn_compose(const xdir_dn &front, const xdir_dn &base);
std::optional<xdir_dn> xdir_dn_string_compose(const xdir_dn &base, const char *format, ...)
    XDIR_PRINTF(2, 3);
xdir_dn xdir_dn_copy_rebase(const xdir_dn &dn, const xdir_dn *old_base, const xdir_dn *new_base);
std::optional<xdir_dn> xdir_dn_build_child(std::string_view name, std::string_view value,
                                           const xdir_dn &base);
std::optional<xdir_dn_component> xdir_dn_build_component(std::string_view name,
                                                         std::string_view value);
int xdir_dn_set_component(xdir_dn &dn, int index, std::string_view name, std::string_view value);

// Null: the DN has no such component.
inline int xdir_dn_get_comp_num(const xdir_dn &dn) { return int(dn.components.size()); }
const std::string *xdir_dn_get_component_name(const xdir_dn &dn, unsigned index);
const xdir_val *xdir_dn_get_component_val(const xdir_dn &dn, unsigned index);
inline const std::string *xdir_dn_get_rdn_name(const xdir_dn &dn) {
    return xdir_dn_get_component_name(dn, 0);
}
inline const xdir_val *xdir_dn_get_rdn_val(const xdir_dn &dn) {
    return xdir_dn_get_component_val(dn, 0);
}
bool xdir_dn_is_special(const xdir_dn &dn);
bool xdir_dn_check_special(const xdir_dn &dn, std::string_view text); // looks at the value only
inline bool xdir_dn_validate(const xdir_dn &) { return true; }

// ---- Messages ----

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
    XDIR_PRINTF(3, 4);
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
int xdir_msg_sanity_check(xdir_context &context, const xdir_message &msg);

inline xdir_attr_list xdir_attr_list_copy(const xdir_attr_list &list) { return list; }
xdir_attr_list xdir_attr_list_copy_add(const xdir_attr_list &list, std::string_view name);
bool xdir_attr_in_list(const xdir_attr_list &list, std::string_view name);

std::optional<std::string> xdir_timestring(time_t seconds); // "19700101000000.0Z"
time_t xdir_string_to_time(std::string_view text);          // 0 when unreadable

void xdir_dump_results(xdir_context &context, const xdir_result &result, FILE *file);

// ---- Search filters ----

enum xdir_parse_op {
    XDIR_OP_AND = 1,
    XDIR_OP_OR,
    XDIR_OP_NOT,
    XDIR_OP_EQUALITY,
    XDIR_OP_SUBSTRING,
    XDIR_OP_GREATER,
    XDIR_OP_LESS,
    XDIR_OP_PRESENT,
    XDIR_OP_APPROX,
    XDIR_OP_EXTENDED,
};
struct xdir_parse_tree {
    int operation = 0;                            // an xdir_parse_op; 0: no filter
    std::vector<struct xdir_parse_tree> elements; // children of AND and OR, the child of NOT
    std::string attr;                             // may be empty in an extended match
    xdir_val value;
    // Substring: the pieces that must appear in this order.
    bool start_with_wildcard = false, end_with_wildcard = false;
    std::vector<xdir_val> chunks;
    // Extended match.
    bool dn_attributes = false;
    std::optional<std::string> rule_id;
};

// None when the text is no filter or nested more than 100 levels deep. An empty text stands for
// every record.
std::optional<struct xdir_parse_tree> xdir_parse_tree(std::string_view text);
std::optional<std::string> xdir_filter_from_tree(const struct xdir_parse_tree &tree);
void xdir_parse_tree_attr_replace(struct xdir_parse_tree &tree, std::string_view name,
                                  std::string_view new_name);

// Makes a value safe inside a filter text. Whatever comes from outside passes here.
std::string xdir_binary_encode(std::string_view octets);
inline std::string xdir_binary_encode_string(std::string_view text) {
    return xdir_binary_encode(text);
}
std::optional<xdir_val> xdir_binary_decode(std::string_view text);

// ---- LDIF ----

enum { XDIR_CHANGETYPE_NONE, XDIR_CHANGETYPE_ADD, XDIR_CHANGETYPE_DELETE, XDIR_CHANGETYPE_MODIFY };

struct xdir_ldif {
    int changetype = XDIR_CHANGETYPE_NONE;
    xdir_message msg;
};

// Each call reads the next record; none at the end of the input or for a bad record. Only for texts
// of the program's own or of its user: a line "name:< file://PATH" takes in the content of that
// file.
using xdir_ldif_source = std::function<int()>; // the next byte, -1 at the end
std::optional<xdir_ldif> xdir_ldif_read(xdir_context &context, const xdir_ldif_source &source);
std::optional<xdir_ldif> xdir_ldif_read_string(xdir_context &context, const char *&text);
std::optional<xdir_ldif> xdir_ldif_read_file(xdir_context &context, FILE *file);
inline void xdir_ldif_read_free(xdir_ldif &ldif) { ldif = {}; }

// The printer gives the number of characters written or a negative value, which ends the writing;
// so does the result.
using xdir_ldif_printer = std::function<int(std::string_view text)>;
int xdir_ldif_write(xdir_context &context, const xdir_ldif_printer &print, const xdir_ldif &ldif);
int xdir_ldif_write_file(xdir_context &context, FILE *file, const xdir_ldif &ldif);

bool xdir_should_b64_encode(std::string_view value);
std::string xdir_base64_encode(std::string_view bytes);
int xdir_base64_decode(std::string &text); // in place; the number of bytes or -1

// ---- The database ----

enum { XDIR_CONNECT_READ_ONLY = 1, XDIR_CONNECT_NO_SYNC = 2, XDIR_CONNECT_NO_MMAP = 8 };
enum { XDIR_SCOPE_BASE = 0, XDIR_SCOPE_ONELEVEL = 1, XDIR_SCOPE_SUBTREE = 2 };

int xdir_global_init(); // once, before the first connect

xdir_context *xdir_init(HMEM_CTX *parent);
void xdir_set_create_perms(xdir_context &context, mode_t perms); // of a new file; 0600 at first

// "kvs://PATH"; a URL without ":" is a path too. An option "modules:A,B" puts the modules A and B
// in front of the store.
int xdir_connect(xdir_context &context, const std::string &url, unsigned flags = 0,
                 const std::vector<std::string> &options = {});

// What went wrong last, "" for nothing. When a file cannot be opened the reason goes to the debug
// sink instead.
std::string xdir_errstring(const xdir_context &context);

// No base: the whole file. The record searched for with XDIR_SCOPE_BASE may be missing: then there
// is no message and the code is 0. No format, or an empty one: every record.
int xdir_search(xdir_context &context, xdir_result &result, const xdir_dn *base, int scope,
                const xdir_attr_list &attrs, const char *filter, ...) XDIR_PRINTF(6, 7);

// Each is a transaction of its own unless one is open.
int xdir_add(xdir_context &context, const xdir_message &msg);
int xdir_modify(xdir_context &context, const xdir_message &msg);
int xdir_delete(xdir_context &context, const xdir_dn &dn);
int xdir_rename(xdir_context &context, const xdir_dn &from, const xdir_dn &to);

int xdir_transaction_start(xdir_context &context);
int xdir_transaction_commit(xdir_context &context);
int xdir_transaction_cancel(xdir_context &context);

// Cancels at its end unless it was committed.
class xdir_transaction {
  public:
    explicit xdir_transaction(xdir_context &context)
        : context_(context), code_(xdir_transaction_start(context)) {
        open_ = code_ == XDIR_SUCCESS;
    }
    xdir_transaction(const xdir_transaction &) = delete;
    xdir_transaction &operator=(const xdir_transaction &) = delete;
    ~xdir_transaction() {
        if (open_)
            xdir_transaction_cancel(context_);
    }
    int code() const { return code_; } // of the start
    int commit() {
        open_ = false;
        return xdir_transaction_commit(context_);
    }

  private:
    xdir_context &context_;
    int code_;
    bool open_;
};

enum xdir_sequence_type {
    XDIR_SEQ_HIGHEST_SEQ = 0,
    XDIR_SEQ_HIGHEST_TIMESTAMP = 1,
    XDIR_SEQ_NEXT = 2
};
int xdir_sequence_number(xdir_context &context, int type, uint64_t &number);

// Levels: 0 fatal, 1 error, 2 warning, 3 trace. Without a sink the first three go to standard
// error.
using xdir_debug_sink = std::function<void(int level, const std::string &text)>;
int xdir_set_debug(xdir_context &context, xdir_debug_sink sink);
int xdir_set_debug_stderr(xdir_context &context);

// Values that callers hang on a context, by name.
int xdir_set_opaque(xdir_context &context, const std::string &name, std::any value);
const std::any *xdir_get_opaque(const xdir_context &context, const std::string &name);
const xdir_dn *xdir_get_default_basedn(const xdir_context &context);
