// Finding the records that answer a search.
#include "xdir/xkv.h"

#include <algorithm>

// ---- The attributes that were asked for ----

static constexpr char dn_name[] = "distinguishedName";

// Needs msg.dn to be set, since it is dereferenced unchecked. An element of that name that is
// already there stays as it is and counts as success, so calling this twice adds nothing.
static bool add_dn_element(xdir_message &msg) {
    if (xdir_msg_find_element(msg, dn_name))
        return true;
    auto dn = xdir_dn_linearize(*msg.dn);
    return dn && xdir_msg_add_steal_string(msg, dn_name, std::move(*dn)) == 0;
}

static bool wants_all(const xdir_attr_list &attrs) {
    return !attrs || std::find(attrs->begin(), attrs->end(), "*") != attrs->end();
}

// Trims the message in place. The DN element is added before the erase, which then treats it like
// the others: a list that asked for it by name keeps it.
static int xkv_filter_attrs(xdir_message &msg, const xdir_attr_list &attrs) {
    bool all = wants_all(attrs);
    if ((all || xdir_attr_in_list(attrs, dn_name)) && !add_dn_element(msg))
        return -1;
    if (!all)
        std::erase_if(msg.elements, [&](const xdir_message_element &element) {
            return !xdir_attr_in_list(attrs, element.name);
        });
    return 0;
}

// Builds a separate message and leaves msg alone. Elements come in the order of the list, and a
// name met again is skipped, so a list may repeat itself or mix names with "*".
int xkv_add_attr_results(xdir_module &module, const xdir_message &msg, const xdir_attr_list &attrs,
                         std::vector<xdir_message> &results) {
    xdir_message copy{msg.dn, {}};
    auto add = [&](const xdir_message_element &element) {
        if (!xdir_msg_find_element(copy, element.name))
            copy.elements.push_back(element);
    };
    for (const std::string &name : attrs.value_or(std::vector<std::string>{"*"})) {
        if (name == "*") {
            // Only "*" passes over hidden attributes. One that is asked for by its name is handed
            // out below.
            for (const xdir_message_element &element : msg.elements)
                if (!(xdir_attrib_handler(module.context, element.name).flags & XDIR_ATTR_HIDDEN))
                    add(element);
        } else if (const xdir_message_element *element = xdir_msg_find_element(msg, name)) {
            add(*element);
        }
        if ((name == "*" || xdir_attr_cmp(name, dn_name) == 0) && !add_dn_element(copy))
            return -1;
    }
    results.push_back(std::move(copy));
    return 0;
}

// ---- Searching ----

int xkv_deliver(xkv_context &search, xdir_message &&msg) {
    const struct xdir_request &request = search.request;
    xdir_context &context = search.module.context;
    // A record that does not match is no error: success lets a walk go on to the next one.
    if (xdir_match_msg(context, msg, request.search.tree, &request.search.base,
                       request.search.scope) == 0)
        return XDIR_SUCCESS;
    if (xkv_filter_attrs(msg, request.search.attrs) != 0)
        return XDIR_OPERATIONS_ERROR;
    search.state = XDIR_STATE_PENDING;
    xdir_reply reply;
    reply.message = std::move(msg);
    // What the callback returns becomes the result of the delivery, so anything but 0 ends a walk
    // early.
    return request.callback(context, &reply);
}

bool xkv_read_walked(xdir_context &context, std::string_view key, KVS_DATA value,
                     xdir_message &msg) {
    if (xkv_unpack_data(context, value.bytes(), msg) != 0)
        return false;
    // The key is "DN=", the name and a zero byte: of the 7 bytes of "DN=A=b" with its zero,
    // substr(3, 3) leaves "A=b". Callers must pass at least 4 bytes.
    if (!msg.dn) // an old record: its folded name is all there is
        msg.dn = xdir_dn_explode(key.substr(3, key.size() - 4));
    return msg.dn.has_value();
}

// Keys of other kinds are passed over. A record that cannot be read stops the whole search with an
// error, so that no incomplete answer looks complete.
static int deliver_walked(xkv_context &search, std::string_view key, KVS_DATA value) {
    if (key.size() < 4 || !key.starts_with("DN="))
        return XDIR_SUCCESS;
    xdir_message msg;
    if (!xkv_read_walked(search.module.context, key, value, msg))
        return XDIR_OPERATIONS_ERROR;
    return xkv_deliver(search, std::move(msg));
}

static int search_all(xkv_context &search) {
    int code = XDIR_SUCCESS;
    // The walk returns a count, not the reason it stopped, so the lambda keeps the last code
    // outside.
    int visited =
        kvs_traverse_read(xkv_kvs(search.module), [&](kvs_context *, KVS_DATA key, KVS_DATA value) {
            return code = deliver_walked(search, key.text(), value);
        });
    return visited == -1 ? XDIR_OPERATIONS_ERROR : code;
}

static int search_locked(xdir_module &module, struct xdir_request &request) {
    if (xkv_cache_load(module, true) != 0 || request.search.tree.operation == 0)
        return XDIR_OPERATIONS_ERROR;
    xkv_context &search = init_xkv_handle(module, request);
    // No value means that the indexes cannot answer, and then every record is walked. An error
    // code is a value too and starts no walk.
    auto indexed = xkv_search_indexed(search);
    int code = indexed ? *indexed : search_all(search);
    if (indexed && code != XDIR_SUCCESS)
        xdir_set_errstring(module.context, "Indexed and full searches both failed!\n");
    search.done(code);
    xdir_reply done;
    done.type = XDIR_REPLY_DONE;
    int answer = request.callback(module.context, &done);
    // The answer to the closing reply counts only after a search that went well. Otherwise it
    // would cover up the code that ended the search.
    if (code == XDIR_SUCCESS)
        search.status = answer;
    // Success here says that the request was carried out. How the search itself ended is told by
    // its status.
    return XDIR_SUCCESS;
}

int xkv_search(xdir_module &module, struct xdir_request &request) {
    // Without a base only a subtree search has a meaning, namely the whole store.
    if (request.search.base.components.empty() && request.search.scope != XDIR_SCOPE_SUBTREE)
        return XDIR_OPERATIONS_ERROR;
    if (xkv(module).wrap->read_only) // locks nothing
        return search_locked(module, request);
    // One read lock spans loading the rules and reading the records, so both belong to the same
    // state of the file. It is released on failure too.
    if (kvs_lockall_read(xkv_kvs(module)) != 0)
        return XDIR_OPERATIONS_ERROR;
    int code = search_locked(module, request);
    kvs_unlockall_read(xkv_kvs(module));
    return code;
}
