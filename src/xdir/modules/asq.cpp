// Searches among the records that an attribute of the base record names, in place of those below
// it.
#include "xdir/modules/controls.h"
#include "xdir/modules/modules.h"

namespace {

// The base search, then one for each record named.
struct asq_context : stepwise_handle {
    asq_context(xdir_module &module, struct xdir_request &request, std::string source)
        : stepwise_handle(module), request(request), source(std::move(source)) {}
    struct xdir_request &request;
    std::string source; // the attribute
    std::optional<xdir_message> base;
    std::vector<xdir_dn> named;
    size_t current = 0;

    int search(const xdir_dn &dn, xdir_attr_list attrs, xdir_callback callback) {
        hmem_free(awaited);
        awaited = hmem_make<struct xdir_request>(this);
        awaited->search = {dn, XDIR_SCOPE_BASE, request.search.tree, std::move(attrs)};
        awaited->callback = std::move(callback);
        if (int code = xdir_set_timeout_from_prev_req(module.context, &request, awaited))
            return code;
        return xdir_request(module.context, *awaited);
    }

    int search_base() {
        return search(request.search.base, {{source}},
                      [this](xdir_context &context, xdir_reply *reply) -> int {
                          if (!reply)
                              return module_missing_reply(context);
                          if (reply->type == XDIR_REPLY_ENTRY)
                              base = std::move(reply->message);
                          return XDIR_SUCCESS;
                      });
    }

    int next() override {
        if (!ignores_failures) { // the base search has ended
            if (!base)
                return done(XDIR_NO_SUCH_OBJECT);
            if (const xdir_message_element *names = xdir_msg_find_element(*base, source))
                for (const xdir_val &name : names->values) {
                    auto dn = xdir_dn_explode(name);
                    if (!dn)
                        return terminate(XDIR_INVALID_ATTRIBUTE_SYNTAX);
                    named.push_back(std::move(*dn));
                }
            ignores_failures = true;
        }
        if (current == named.size())
            return terminate(XDIR_SUCCESS);
        return search(named[current++], request.search.attrs,
                      [this](xdir_context &context, xdir_reply *reply) -> int {
                          if (!reply)
                              return module_missing_reply(context);
                          if (reply->type == XDIR_REPLY_ENTRY)
                              return request.callback(context, reply);
                          return XDIR_SUCCESS;
                      });
    }

    int terminate(int result) {
        done(XDIR_SUCCESS);
        xdir_reply reply;
        reply.type = XDIR_REPLY_DONE;
        reply.controls = {{XDIR_CONTROL_ASQ, false, xdir_asq_control{false, "", result}}};
        request.callback(module.context, &reply);
        return XDIR_SUCCESS;
    }
};

} // namespace

static int asq_search(xdir_module &module, struct xdir_request &request,
                      const xdir_asq_control &wanted) {
    auto *handle = hmem_make<asq_context>(&request, module, request, wanted.source_attribute);
    request.handle = handle;
    return request.search.scope == XDIR_SCOPE_BASE ? handle->search_base()
                                                   : handle->terminate(XDIR_UNWILLING_TO_PERFORM);
}

static int asq_init(xdir_module &module) {
    return module_register_control(module, XDIR_CONTROL_ASQ, "asq");
}

int xdir_asq_init() {
    static constexpr xdir_module_operations ops = {
        .name = "asq",
        .init = asq_init,
        .search = module_search<XDIR_CONTROL_ASQ, xdir_asq_control, asq_search>,
        .wait = stepwise_wait};
    return xdir_register_module(ops);
}
