// Searches may ask for attributes that records store under other names or not at all.
#include "xdir/modules/modules.h"

static int add_canonical_name(xdir_message &msg) {
    auto name = xdir_dn_canonical_string(*msg.dn);
    return name ? xdir_msg_add_steal_string(msg, "canonicalName", std::move(*name)) : -1;
}

static constexpr struct {
    const char *requested, *stored;
    int (*construct)(xdir_message &msg); // instead of a copy of what is stored
} operational_attributes[] = {
    {"createTimestamp", "whenCreated", nullptr},
    {"modifyTimestamp", "whenChanged", nullptr},
    {"structuralObjectClass", "objectClass", nullptr},
    {"canonicalName", "distinguishedName", add_canonical_name},
};

static bool post_process(xdir_context &context, xdir_message &msg, const xdir_attr_list &attrs) {
    for (const std::string &name : *attrs)
        for (auto [requested, stored, construct] : operational_attributes) {
            if (xdir_attr_cmp(name, requested) != 0)
                continue;
            if ((construct ? construct(msg) : xdir_msg_copy_attr(msg, stored, requested)) != 0) {
                xdir_debug_set(context, 2,
                               "operational_search_post_process failed for attribute '%s'\n",
                               name.c_str());
                return false;
            }
            if (!xdir_attr_in_list(attrs, stored) && !xdir_attr_in_list(attrs, "*"))
                xdir_msg_remove_attr(msg, stored);
        }
    return true;
}

static int operational_search(xdir_module &module, struct xdir_request &request) {
    struct xdir_request &copy = module_copy_request(request);
    xdir_parse_tree_attr_replace(copy.search.tree, "createTimestamp", "whenCreated");
    xdir_parse_tree_attr_replace(copy.search.tree, "modifyTimestamp", "whenChanged");
    if (copy.search.attrs)
        for (std::string &name : *copy.search.attrs)
            for (auto [requested, stored, construct] : operational_attributes)
                if (xdir_attr_cmp(name, requested) == 0)
                    name = stored;
    copy.callback = [&request](xdir_context &context, xdir_reply *reply) -> int {
        if (!reply)
            return module_missing_reply(context);
        if (reply->type == XDIR_REPLY_ENTRY && request.search.attrs &&
            !post_process(context, reply->message, request.search.attrs))
            return XDIR_OPERATIONS_ERROR;
        return request.callback(context, reply);
    };
    if (int code = xdir_set_timeout_from_prev_req(module.context, &request, &copy))
        return code;
    return module_pass_copy(module, request, copy);
}

static int operational_init(xdir_module &module) {
    static constexpr std::pair<const char *, const char *> syntaxes[] = {
        {"whenCreated", XDIR_SYNTAX_UTC_TIME},
        {"whenChanged", XDIR_SYNTAX_UTC_TIME},
        {"subschemaSubentry", XDIR_SYNTAX_DN},
        {"structuralObjectClass", XDIR_SYNTAX_OBJECTCLASS},
    };
    for (auto [name, syntax] : syntaxes)
        xdir_set_attrib_handler_syntax(module.context, name, syntax);
    return xdir_next_init(module);
}

int xdir_operational_init() {
    static constexpr xdir_module_operations ops = {
        .name = "operational", .init = operational_init, .search = operational_search};
    return xdir_register_module(ops);
}
