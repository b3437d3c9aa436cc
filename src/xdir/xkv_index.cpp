// For each value of each indexed attribute, a record lists the names of the records that hold it.
#include "xdir/xkv.h"

#include <algorithm>
#include <map>

static constexpr char list_name[] = "@IDX"; // the element that holds the names

// Without a loaded cache nothing counts as indexed.
static bool is_indexed(xdir_module &module, std::string_view name) {
    const auto &cache = xkv(module).cache;
    return cache && xdir_attr_in_list(cache->indexed, name);
}

// The name of the index record of a value; none when the value has no canonical form.
static std::optional<std::string> xkv_dn_key(xdir_context &context, std::string_view attr,
                                             const xdir_val &value) {
    auto canonical = xdir_attrib_handler(context, attr).canonicalise(context, value);
    if (!canonical)
        return std::nullopt;
    // Attribute and value are both in folded form, so spellings that count as equal share one
    // index record. A plain value follows one colon, an encoded one follows two:
    // "@INDEX:attr:value" or "@INDEX:attr::base64".
    std::string dn = "@INDEX:" + xdir_attr_casefold(attr) + ":";
    return dn +
           (xdir_should_b64_encode(*canonical) ? ":" + xdir_base64_encode(*canonical) : *canonical);
}

// Gives the index records that should list this record, as a set: two values with the same
// canonical form make one entry. No set at all means that a value has no canonical form, which
// callers that change the file treat as a failure. The result depends on the rules in the cache.
std::optional<std::set<std::string>> xkv_index_dns(xdir_module &module, const xdir_message &msg) {
    std::set<std::string> entries;
    // Index records are special themselves. Without this, storing one would index it in turn, and
    // xkv_store() and add_entry() would call each other without end.
    if (xdir_dn_is_special(*msg.dn))
        return entries;
    for (const xdir_message_element &element : msg.elements) {
        if (!is_indexed(module, element.name))
            continue;
        for (const xdir_val &value : element.values) {
            auto entry = xkv_dn_key(module.context, element.name, value);
            if (!entry)
                return std::nullopt;
            entries.insert(std::move(*entry));
        }
    }
    return entries;
}

// ---- Keeping the entries ----

static int add_entry(xdir_module &module, const std::string &index_dn, const std::string &dn) {
    const xdir_dn name = *xdir_dn_explode(index_dn);
    xdir_message index;
    if (xkv_search_dn1(module, name, index) == -1)
        return -1;
    index.dn = name; // also when there is none yet
    // A modify adds the entries of the whole record again, and those that did not change end here
    // without a write.
    if (xdir_msg_check_string_attribute(index, list_name, dn))
        return 0;
    xdir_msg_add_string(index, list_name, dn);
    return xkv_store(module, index, KVS_REPLACE) == XDIR_SUCCESS ? 0 : -1;
}

// Stops at the first failure with -1; xkv_store() then takes the record back.
int xkv_index_add(xdir_module &module, const xdir_message &msg) {
    auto entries = xkv_index_dns(module, msg);
    auto dn = xdir_dn_linearize(*msg.dn);
    if (!entries || !dn)
        return -1;
    for (const std::string &entry : *entries)
        if (add_entry(module, entry, *dn) != 0)
            return -1;
    return 0;
}

// The message must be the record as it was in the file, under the rules it was indexed with;
// otherwise other index records would be searched.
int xkv_index_del(xdir_module &module, const xdir_message &msg) {
    auto entries = xkv_index_dns(module, msg);
    if (!entries)
        return -1;
    for (const std::string &entry : *entries)
        if (xkv_index_del_value(module, *msg.dn, entry) != 0)
            return -1;
    return 0;
}

// Takes one name out of one index record. A missing index record is no failure, as there is
// nothing to remove. Failures may be -1 or an XDIR code, so callers compare with 0.
int xkv_index_del_value(xdir_module &module, const xdir_dn &dn, const std::string &index_dn) {
    xdir_message index;
    int found = xkv_search_dn1(module, *xdir_dn_explode(index_dn), index);
    if (found != 1)
        return found;
    std::string text = xdir_dn_linearize(dn).value_or("");
    xdir_message_element *list = xdir_msg_find_element(index, list_name);
    // The names are moved out of the index record, so it must get them back before it is stored
    // below.
    std::vector<xdir_val> names = list ? std::move(list->values) : std::vector<xdir_val>();
    auto name = std::find(names.begin(), names.end(), text);
    if (name == names.end()) { // perhaps the same record in another spelling
        auto key = xkv_key(module.context, dn);
        name = std::find_if(names.begin(), names.end(), [&](const xdir_val &listed) {
            auto other = xdir_dn_explode(listed);
            return other && xkv_key(module.context, *other) == key;
        });
    }
    if (name == names.end()) {
        // Reported but not a failure: the name is not in the list, which is what the caller wants.
        xdir_debug(module.context, 1, "ERROR: dn %s not found in %s\n", text.c_str(),
                   index_dn.c_str());
        return 0;
    }
    names.erase(name);
    // An empty list is not kept. listed() treats a missing index record as one without names.
    if (names.empty())
        return xkv_delete_noindex(module, *index.dn);
    list->values = std::move(names);
    return xkv_store(module, index, KVS_REPLACE);
}

// ---- After a change of the rules ----

namespace {

// What the file must look like under the new rules. Keys include their zero byte.
struct new_layout {
    std::set<std::string> keys;             // of all records and index records
    std::map<std::string, DATA_BLOB> moved; // records whose key changes, by the new one
    std::vector<std::string> old_keys;      // to be deleted unless they are among the keys
    std::map<std::string, std::vector<xdir_val>> entries; // index records with their names
};

} // namespace

// The traversal hands out keys with their zero byte, so a key formed here needs it to compare
// equal.
static std::string as_key(const std::string &text) { return text + '\0'; }

// Sorts one record into the layout and writes nothing, because the traversal is still running. Old
// index records are marked for deletion, other special records and foreign keys stay as they are,
// and ordinary records get their key and entries under the new rules.
static bool plan_record(xdir_module &module, std::string_view key, KVS_DATA value,
                        new_layout &layout) {
    if (key.starts_with("DN=@INDEX:"))
        layout.old_keys.emplace_back(key);
    if (!key.starts_with("DN=") || key.starts_with("DN=@"))
        return true;
    xdir_message msg;
    if (!xkv_read_walked(module.context, key, value, msg))
        return false;
    auto dn = xdir_dn_linearize(*msg.dn);
    if (!dn)
        return false;
    auto formed = xkv_key(module.context, *msg.dn);
    if (!formed)
        xdir_debug(module.context, 1, "Invalid DN in re_index: %s\n", dn->c_str());
    // A record whose name gives no key stays where it is and gets no index entries.
    std::string new_key = formed ? as_key(*formed) : std::string(key);
    // Two names that differ only in case have separate keys while their attribute respects case.
    // Once @ATTRIBUTES makes it CASE_INSENSITIVE they may fold to one key, and the change is
    // refused before one record overwrites the other.
    if (!layout.keys.insert(new_key).second) { // two records would become one
        xdir_asprintf_errstring(module.context, "Entry %s already exists", dn->c_str());
        return false;
    }
    if (!formed)
        return true;
    if (new_key != key) {
        layout.old_keys.emplace_back(key);
        // The bytes are copied, since they are written only after the traversal.
        layout.moved[new_key].assign(value.dptr, value.dptr + value.dsize);
    }
    auto entries = xkv_index_dns(module, msg);
    if (!entries)
        return false;
    for (const std::string &entry : *entries)
        layout.entries[entry].push_back(*dn);
    return true;
}

// Reloads the rules, plans the new file in a traversal that only reads, then writes and finally
// deletes. The reload must come first, because keys and entries are formed under the cached rules.
// A failure in the later steps leaves part of the work in the file, and the callers of
// xkv_modified() answer it with half_done().
int xkv_reindex(xdir_module &module) {
    if (xkv_cache_reload(module) != 0)
        return -1;
    new_layout layout;
    bool planned = true;
    kvs_context *kvs = xkv_kvs(module);
    int visited = kvs_traverse_read(kvs, [&](kvs_context *, KVS_DATA key, KVS_DATA value) {
        // The outcome is kept apart from the traversal's result, so that a stop by the callback is
        // noticed whatever that result is.
        planned = plan_record(module, key.text(), value, layout);
        return planned ? 0 : -1;
    });
    if (visited == -1 || !planned)
        return -1;

    // The new key may still belong to a record that is itself about to move, hence KVS_REPLACE.
    // Nothing is lost: the bytes of both are in memory, and the plan has made sure that no two
    // records want the same key.
    for (const auto &[key, data] : layout.moved)
        if (kvs_store(kvs, std::string_view(key), data, KVS_REPLACE) != 0)
            return -1;
    for (auto &[entry, names] : layout.entries) {
        // Marks the index record as wanted, so that the deletion below spares it. The complete
        // list is stored over an old one.
        layout.keys.insert(as_key("DN=" + entry));
        xdir_message index{xdir_dn_explode(entry), {{0, list_name, std::move(names)}}};
        if (xkv_store(module, index, KVS_REPLACE) != XDIR_SUCCESS)
            return -1;
    }
    // Comes last, when it is known which keys are in use again. An attribute that stays indexed
    // has its old index keys in both lists, and they are kept; those of an attribute dropped from
    // @INDEXLIST are deleted.
    for (const std::string &key : layout.old_keys)
        if (!layout.keys.contains(key) && kvs_delete(kvs, std::string_view(key)) != 0)
            return -1;
    return 0;
}

// ---- Searching ----

// The records that may match: their keys and names. An empty list says that none can, no list that
// the indexes cannot tell.
using dn_list = std::map<std::string, std::string>;

// One name without a key spoils the whole list: leaving it out could hide a match, whereas no list
// makes the index give way. Two spellings of a name share a key, and the first is kept.
static std::optional<dn_list> make_list(xdir_context &context, const std::vector<xdir_val> &names) {
    dn_list list;
    for (const xdir_val &name : names) {
        auto dn = xdir_dn_explode(name);
        auto key = dn ? xkv_key(context, *dn) : std::nullopt;
        if (!key)
            return std::nullopt;
        list.emplace(std::move(*key), name);
    }
    return list;
}

// merge() leaves behind what the list already has under the same key, so a record found twice
// stays a single candidate.
static void xkv_list_union(dn_list &list, dn_list &other) { list.merge(other); }

// The records that the index lists under a value.
static std::optional<dn_list> listed(xdir_module &module, const std::string &attr,
                                     const xdir_val &value) {
    // A value without a canonical form or a failed read gives no list. A missing index record
    // gives an empty one, because then no record holds the value.
    auto entry = xkv_dn_key(module.context, attr, value);
    xdir_message index;
    if (!entry || xkv_search_dn1(module, *xdir_dn_explode(*entry), index) == -1)
        return std::nullopt;
    const xdir_message_element *list = xdir_msg_find_element(index, list_name);
    return list ? make_list(module.context, list->values) : dn_list{};
}

// Records of a class are those of the classes below it, too.
static std::optional<dn_list> listed_class(xdir_module &module, const std::string &attr,
                                           const xdir_val &cls) {
    dn_list all;
    std::vector<std::string> classes = {cls};
    // The vector grows while it is walked, so the loop goes by position. If B is below A and C
    // below B, a search for A reads the lists of A, B and C. Classes already noted are not added
    // again, which also ends the loop if the classes form a circle.
    for (size_t i = 0; i < classes.size(); ++i) {
        auto list = listed(module, attr, classes[i]);
        if (!list)
            return std::nullopt;
        xkv_list_union(all, *list);
        for (std::string &subclass : xdir_subclass_list(module.context, classes[i]))
            if (!xdir_attr_in_list(classes, subclass))
                classes.push_back(std::move(subclass));
    }
    return all;
}

// A name that no record has is no candidate: it could hide another record with the same key.
static dn_list named(xdir_module &module, const xdir_val &name) {
    auto dn = xdir_dn_explode(name);
    xdir_message msg;
    // A failed read does not drop the name: deliver_named() will read it again and can report the
    // failure.
    if (!dn || xkv_search_dn1(module, *dn, msg) == 0)
        return {};
    return make_list(module.context, {name}).value_or(dn_list{});
}

// Narrows the search by the parse tree; operations other than the three handled here give no list.
static std::optional<dn_list> candidates(xdir_module &module, const struct xdir_parse_tree &tree) {
    std::optional<dn_list> found;
    switch (tree.operation) {
    case XDIR_OP_EQUALITY:
        if (xdir_attr_dn(tree.attr) == 0)
            return named(module, tree.value);
        if (!is_indexed(module, tree.attr))
            return std::nullopt;
        return xdir_attr_cmp(tree.attr, "objectClass") == 0
                   ? listed_class(module, tree.attr, tree.value)
                   : listed(module, tree.attr, tree.value);
    case XDIR_OP_AND: // a member that cannot tell does not narrow the others
        // With A and B from the first member, no list from the second and B and C from the third,
        // B is left. Records are compared by key, so the spelling in the lists does not matter.
        for (const struct xdir_parse_tree &member : tree.elements) {
            auto list = candidates(module, member);
            if (found && list)
                std::erase_if(*found, [&](auto &record) { return !list->contains(record.first); });
            else if (list)
                found = std::move(list);
            // Nothing can come back into an empty list, so the remaining members need no reading.
            if (found && found->empty())
                break;
        }
        return found;
    case XDIR_OP_OR: // a member that cannot tell may match any record
        // Starts as an empty list, not as none, so that the lists of the members can be merged
        // into it.
        found.emplace();
        for (const struct xdir_parse_tree &member : tree.elements) {
            auto list = candidates(module, member);
            if (!list)
                return std::nullopt;
            xkv_list_union(*found, *list);
        }
        return found;
    }
    return std::nullopt;
}

// A name without a record is passed over with success, so a search for a missing base delivers
// nothing and is no error here.
static int deliver_named(xkv_context &search, const xdir_dn &dn) {
    xdir_message msg;
    int found = xkv_search_dn1(search.module, dn, msg);
    if (found == -1)
        return XDIR_OPERATIONS_ERROR;
    return found == 1 ? xkv_deliver(search, std::move(msg)) : XDIR_SUCCESS;
}

// No value means that the indexes cannot answer and nothing has been delivered, so the caller may
// still search another way. Any value is the final result. The cache must be loaded, as it is
// dereferenced without a check; a base search needs no index and goes straight to the record.
std::optional<int> xkv_search_indexed(xkv_context &search) {
    const auto &wanted = search.request.search;
    if (wanted.scope == XDIR_SCOPE_BASE)
        return deliver_named(search, wanted.base);
    if (xkv(search.module).cache->indexed.empty())
        return std::nullopt;
    auto list = candidates(search.module, wanted.tree);
    if (!list)
        return std::nullopt;
    std::set<std::string> names; // their order is that of the results
    for (auto &[key, name] : *list)
        names.insert(std::move(name));
    // The first code other than success, from reading or from delivering, ends the search and
    // becomes its result.
    for (const std::string &name : names)
        if (int code = deliver_named(search, *xdir_dn_explode(name)))
            return code;
    return XDIR_SUCCESS;
}
