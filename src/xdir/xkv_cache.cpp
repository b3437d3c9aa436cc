// What a connection knows of the special records.
#include "xdir/xkv.h"

#include <algorithm>

// ---- The words of @ATTRIBUTES ----

enum { CASE_INSENSITIVE = 1, INTEGER = 2, HIDDEN = 4, OBJECTCLASS = 8 };

// -1: no such word.
static int flag_of(std::string_view word) {
    // NONE is a valid word that sets no flag, which is why an unknown word must give -1 and not 0.
    // OBJECTCLASS has no word; xkv_attribute_flags() sets it by the attribute's name.
    static constexpr std::pair<std::string_view, int> words[] = {
        {"CASE_INSENSITIVE", CASE_INSENSITIVE},
        {"INTEGER", INTEGER},
        {"HIDDEN", HIDDEN},
        {"NONE", 0}};
    for (auto [known, flag] : words)
        if (known == word)
            return flag;
    return -1;
}

int xkv_check_at_attributes_values(std::string_view value) { return flag_of(value) == -1 ? -1 : 0; }

unsigned xkv_attribute_flags(xdir_module &module, std::string_view name) {
    unsigned flags = xdir_attr_cmp(name, "objectClass") == 0 ? OBJECTCLASS | CASE_INSENSITIVE : 0;
    const auto &cache = xkv(module).cache;
    if (!cache)
        return flags;
    const xdir_message_element *element = xdir_msg_find_element(cache->attributes, name);
    // "*" serves attributes without an element of their own and is not mixed with one: if "*" says
    // HIDDEN and the attribute says INTEGER, the result is INTEGER alone.
    if (!element)
        element = xdir_msg_find_element(cache->attributes, "*");
    if (element)
        for (const xdir_val &value : element->values)
            flags |= std::max(flag_of(value), 0);
    return flags;
}

// ---- Loading ----

static bool add_handler(xdir_context &context, const xdir_message_element &element,
                        xdir_rules &rules) {
    int flags = 0;
    for (const xdir_val &value : element.values) {
        int flag = flag_of(value);
        if (flag == -1) {
            xdir_debug(context, 1, "Invalid @ATTRIBUTES element for '%s'\n", element.name.c_str());
            return false;
        }
        flags |= flag;
    }
    static constexpr const char *syntaxes[] = {XDIR_SYNTAX_OCTET_STRING,
                                               XDIR_SYNTAX_DIRECTORY_STRING, XDIR_SYNTAX_INTEGER};
    // HIDDEN does not affect the syntax, and what remains is the position in the table. HIDDEN
    // with INTEGER is 6 and leaves 2, the integer syntax; CASE_INSENSITIVE with INTEGER is 3 and
    // is refused.
    size_t kind = flags & ~HIDDEN;
    if (kind >= std::size(syntaxes)) {
        xdir_debug(context, 1, "Invalid flag combination 0x%x for '%s' in @ATTRIBUTES\n", flags,
                   element.name.c_str());
        return false;
    }
    rules.handlers.push_back(*xdir_attrib_handler_syntax(context, syntaxes[kind]));
    rules.handlers.back().name = element.name;
    return true;
}

// Collects everything in local variables and installs it at the end, so cache and rules change
// together or not at all. A missing record counts as an empty one; only a failed read stops the
// load.
static bool read_rules(xdir_module &module) {
    xdir_message indexlist, subclasses;
    xkv_cache cache;
    xdir_rules rules;
    for (auto [name, msg] : {std::pair("@INDEXLIST", &indexlist),
                             {"@ATTRIBUTES", &cache.attributes},
                             {"@SUBCLASSES", &subclasses}})
        if (xkv_search_dn1(module, *xdir_dn_explode(name), *msg) == -1)
            return false;
    for (const xdir_message_element &element : indexlist.elements)
        if (xdir_attr_cmp(element.name, "@IDXATTR") == 0)
            cache.indexed.insert(cache.indexed.end(), element.values.begin(), element.values.end());
    for (const xdir_message_element &element : cache.attributes.elements)
        if (!add_handler(module.context, element, rules))
            return false;
    // The element's name is the upper class, its values are the classes directly below it.
    for (const xdir_message_element &element : subclasses.elements)
        for (const xdir_val &subclass : element.values)
            rules.add_subclass(element.name, subclass);
    xkv(module).cache = std::move(cache);
    module.context.database_rules = std::move(rules);
    return true;
}

// Makes the record that counts the changes. Another process may be doing the same.
static int create_baseinfo(xdir_module &module, xdir_message &msg) {
    if (xkv_start_trans(module) != XDIR_SUCCESS)
        return -1;
    xdir_dn dn = *xdir_dn_explode("@BASEINFO");
    // Searched again inside the transaction: if another process made the record since the caller
    // looked, its number is used and nothing is written.
    int found = xkv_search_dn1(module, dn, msg);
    if (found == 0) {
        msg = {dn, {{0, "sequenceNumber", {"1"}}}};
        found = xkv_store(module, msg, KVS_INSERT) == XDIR_SUCCESS ? 1 : -1;
    }
    if (found == -1) {
        xkv_del_trans(module);
        return -1;
    }
    return xkv_end_trans(module) == XDIR_SUCCESS ? 1 : -1;
}

// Two counts save work. If the engine's count is the same, nothing was written. If it moved but
// the sequence number in @BASEINFO is still the connection's own, the rules are kept: after its
// own change from 7 to 8 both say 8, whereas a 9 in the file means someone else's change, and the
// rules are read again.
static bool load(xdir_module &module, bool reading) {
    xkv_private &connection = xkv(module);
    // Taken before anything is read: what changes meanwhile is seen the next time.
    int kvs_seqnum = kvs_get_seqnum(connection.wrap->kvs);
    unsigned cancelled = connection.wrap->cancelled;
    // After a cancelled transaction equal numbers prove nothing, since other changes may have
    // reached the same number again.
    bool usable = connection.cache && connection.cancelled == cancelled;
    if (usable && connection.kvs_seqnum == kvs_seqnum)
        return true;

    xdir_message baseinfo;
    int found = xkv_search_dn1(module, *xdir_dn_explode("@BASEINFO"), baseinfo);
    // A reader creates nothing and goes on with the number 0.
    if (found == 0 && !reading && !connection.wrap->read_only)
        found = create_baseinfo(module, baseinfo);
    if (found == -1)
        return false;
    uint64_t number = xdir_msg_find_attr_as_uint64(baseinfo, "sequenceNumber", 0);
    // The connection's own changes moved both counts.
    if (!(usable && connection.sequence_number == number) && !read_rules(module))
        return false;
    connection.sequence_number = number;
    connection.kvs_seqnum = kvs_seqnum;
    connection.cancelled = cancelled;
    return true;
}

// After a failure no old rules remain in use: is_indexed() says no for every attribute, and the
// next call starts afresh.
int xkv_cache_load(xdir_module &module, bool reading) {
    if (load(module, reading))
        return 0;
    xkv(module).cache.reset();
    module.context.database_rules = {};
    return -1;
}

int xkv_cache_reload(xdir_module &module) {
    // The change that calls for the reload has not raised the sequence number yet, so load() would
    // otherwise take the old rules for current.
    xkv(module).cache.reset();
    return xkv_cache_load(module);
}
