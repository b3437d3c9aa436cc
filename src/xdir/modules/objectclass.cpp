// Keeps the object classes of every record in order, from the most general to the most specific.
#include "xdir/modules/modules.h"

#include <algorithm>

static constexpr char attribute[] = "objectClass";

// "top" first, then layer by layer the classes below it, then the rest.
static std::vector<std::string> objectclass_sort(const xdir_context &context,
                                                 const std::vector<xdir_val> &classes) {
    std::vector<std::string> sorted, layer, unsorted;
    for (const xdir_val &cls : classes) {
        auto &list = xdir_attr_cmp(cls, "top") == 0 ? layer : unsorted;
        list.insert(list.begin(), cls);
    }
    while (!layer.empty()) {
        std::vector<std::string> below;
        for (const std::string &cls : layer) {
            xdir_attr_list subclasses = xdir_subclass_list(context, cls);
            auto moved = std::stable_partition(
                unsorted.begin(), unsorted.end(),
                [&](const std::string &other) { return !xdir_attr_in_list(subclasses, other); });
            below.insert(below.begin(), std::make_reverse_iterator(unsorted.end()),
                         std::make_reverse_iterator(moved));
            unsorted.erase(moved, unsorted.end());
        }
        sorted.insert(sorted.end(), layer.begin(), layer.end());
        layer = std::move(below);
    }
    sorted.insert(sorted.end(), unsorted.begin(), unsorted.end());
    return sorted;
}

// Sends the request down with all its classes in one sorted element.
static int pass_sorted(xdir_module &module, struct xdir_request &request, unsigned flags) {
    struct xdir_request &copy = module_copy_request(request);
    std::vector<xdir_val> classes;
    std::erase_if(copy.message.elements, [&](const xdir_message_element &element) {
        bool found = xdir_attr_cmp(element.name, attribute) == 0;
        if (found)
            classes.insert(classes.end(), element.values.begin(), element.values.end());
        return found;
    });
    copy.message.elements.push_back({flags, attribute, objectclass_sort(module.context, classes)});
    if (int code = xdir_msg_sanity_check(module.context, copy.message))
        return code;
    return module_pass_copy(module, request, copy);
}

static int objectclass_add(xdir_module &module, struct xdir_request &request) {
    xdir_debug(module.context, 3, "objectclass_add\n");
    if (xdir_dn_is_special(*request.message.dn) ||
        !xdir_msg_find_element(request.message, attribute))
        return xdir_next_request(module, request);
    return pass_sorted(module, request, 0);
}

namespace {

// The modification, a search that reads the classes back, a modification that puts them in order.
struct oc_context : stepwise_handle {
    oc_context(xdir_module &module, struct xdir_request &request)
        : stepwise_handle(module), request(request) {}
    struct xdir_request &request;
    enum { modified, read_back, rewritten } step = modified;
    std::optional<xdir_message> record;

    int next() override {
        switch (step) {
        case modified:
            step = read_back;
            return send_search();
        case read_back:
            step = rewritten;
            return send_rewrite();
        case rewritten:
            break;
        }
        return done(XDIR_SUCCESS);
    }

    int send() {
        if (int code = xdir_set_timeout_from_prev_req(module.context, &request, awaited))
            return code;
        return xdir_next_request(module, *awaited);
    }

    int send_search() {
        auto get_self_callback = [this](xdir_context &context, xdir_reply *reply) -> int {
            if (!reply)
                return module_missing_reply(context);
            if (reply->type != XDIR_REPLY_ENTRY)
                return XDIR_SUCCESS;
            if (record) {
                xdir_set_errstring(context, "Too many results");
                return XDIR_OPERATIONS_ERROR;
            }
            record = std::move(reply->message);
            return XDIR_SUCCESS;
        };
        if (int code = xdir_build_search_req(awaited, module.context, this, &*request.message.dn,
                                             XDIR_SCOPE_BASE, nullptr, {{attribute}}, {},
                                             get_self_callback))
            return code;
        return send();
    }

    int send_rewrite() {
        if (!record) // it has vanished between the steps
            return done(XDIR_NO_SUCH_OBJECT);
        const xdir_message_element *classes = xdir_msg_find_element(*record, attribute);
        if (!classes)
            return done(XDIR_SUCCESS);
        xdir_message msg{
            request.message.dn,
            {{XDIR_FLAG_REPLACE, attribute, objectclass_sort(module.context, classes->values)}}};
        if (int code = xdir_msg_sanity_check(module.context, msg))
            return code;
        xdir_build_mod_req(awaited, module.context, this, msg, {}, nullptr);
        return send();
    }
};

} // namespace

static int objectclass_modify(xdir_module &module, struct xdir_request &request) {
    xdir_debug(module.context, 3, "objectclass_modify\n");
    const xdir_message &msg = request.message;
    const xdir_message_element *element = xdir_msg_find_element(msg, attribute);
    if (xdir_dn_is_special(*msg.dn) || !element)
        return xdir_next_request(module, request);
    bool only = std::count_if(msg.elements.begin(), msg.elements.end(), [](auto &other) {
                    return xdir_attr_cmp(other.name, attribute) == 0;
                }) == 1;
    unsigned flag = element->flags & XDIR_FLAG_MASK;
    if (only && flag == XDIR_FLAG_REPLACE)
        return pass_sorted(module, request, XDIR_FLAG_REPLACE);
    if (only && flag == XDIR_FLAG_DELETE && element->values.empty())
        return xdir_next_request(module, request);

    auto *handle = hmem_make<oc_context>(&request, module, request);
    request.handle = handle;
    handle->awaited = &module_copy_request(request);
    handle->awaited->callback = nullptr;
    return handle->send();
}

int xdir_objectclass_init() {
    static constexpr xdir_module_operations ops = {.name = "objectclass",
                                                   .add = objectclass_add,
                                                   .modify = objectclass_modify,
                                                   .wait = stepwise_wait};
    return xdir_register_module(ops);
}
