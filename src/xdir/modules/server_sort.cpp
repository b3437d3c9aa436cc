// Sorts the results of a search by the first value of one attribute.
#include "xdir/modules/controls.h"
#include "xdir/modules/modules.h"
#include "xdir/qsort.h"

#include <algorithm>

namespace {

struct sort_context : xdir_handle {
    sort_context(xdir_module &module, xdir_callback callback)
        : xdir_handle(module), callback(std::move(callback)) {}
    xdir_callback callback;
    xdir_server_sort_control key;
    struct xdir_request *search = nullptr;
    xdir_result results;
};

} // namespace

static xdir_control build_response(int result) {
    return {XDIR_CONTROL_SORT_RESPONSE, false,
            xdir_sort_resp_control{result, "sort control is not complete yet"}};
}

// 0, or 53 when an entry lacks the attribute; nothing is sorted then.
static int sort_messages(sort_context &sort) {
    auto first_value = [&](const xdir_message &msg) {
        return xdir_msg_find_xdir_val(msg, sort.key.attribute);
    };
    auto &msgs = sort.results.msgs;
    if (!std::all_of(msgs.begin(), msgs.end(), first_value))
        return XDIR_UNWILLING_TO_PERFORM;
    xdir_context &context = sort.module.context;
    xdir_compare_fn compare = xdir_attrib_handler(context, sort.key.attribute).comparison;
    xdir_qsort(std::span(msgs), [&](const xdir_message &a, const xdir_message &b) {
        return sort.key.reverse ? compare(context, *first_value(b), *first_value(a))
                                : compare(context, *first_value(a), *first_value(b));
    });
    return XDIR_SUCCESS;
}

static int server_sort_wait(xdir_handle &handle, int type) {
    auto &sort = static_cast<sort_context &>(handle);
    if (sort.state == XDIR_STATE_DONE)
        return sort.status;
    xdir_handle *lower = sort.search->handle;
    if (int code = xdir_wait(lower, type))
        return sort.done(code);
    if (lower && lower->state != XDIR_STATE_DONE) {
        sort.state = lower->state;
        return sort.status = lower->status;
    }
    int result = sort_messages(sort);
    xdir_context &context = sort.module.context;
    for (xdir_message &msg : sort.results.msgs) {
        xdir_reply reply{XDIR_REPLY_ENTRY, std::move(msg), "", {}};
        if (int code = sort.callback(context, &reply))
            return sort.done(code);
    }
    for (std::string &referral : sort.results.refs) {
        xdir_reply reply{XDIR_REPLY_REFERRAL, {}, std::move(referral), {}};
        if (int code = sort.callback(context, &reply))
            return sort.done(code);
    }
    xdir_reply done{XDIR_REPLY_DONE, {}, "", std::move(sort.results.controls)};
    done.controls.push_back(build_response(result));
    return sort.done(sort.callback(context, &done));
}

using sort_keys = std::vector<xdir_server_sort_control>;

static int server_sort_search(xdir_module &module, struct xdir_request &request,
                              const sort_keys &keys) {
    if (keys.empty())
        return XDIR_PROTOCOL_ERROR;
    if (keys.size() > 1 &&
        !get_control_from_list(request.controls, XDIR_CONTROL_SERVER_SORT)->critical)
        return xdir_next_request(module, request); // unsorted

    auto *sort = hmem_make<sort_context>(&request, module, request.callback);
    request.handle = sort;
    if (keys.size() > 1) {
        xdir_reply done{XDIR_REPLY_DONE, {}, "", {build_response(XDIR_UNWILLING_TO_PERFORM)}};
        sort->done(XDIR_UNSUPPORTED_CRITICAL_EXTENSION);
        return request.callback(module.context, &done);
    }
    sort->key = keys.front();
    sort->search = &module_copy_request(request);
    module_remove_control(*sort->search, XDIR_CONTROL_SERVER_SORT);
    sort->search->callback = [sort](xdir_context &context, xdir_reply *reply) {
        return reply ? xdir_search_default_callback(context, &sort->results, reply)
                     : module_missing_reply(context);
    };
    if (int code = xdir_set_timeout_from_prev_req(module.context, &request, sort->search))
        return code;
    return xdir_next_request(module, *sort->search);
}

static int server_sort_init(xdir_module &module) {
    return module_register_control(module, XDIR_CONTROL_SERVER_SORT, "server_sort");
}

int xdir_sort_init() {
    static constexpr xdir_module_operations ops = {
        .name = "server_sort",
        .init = server_sort_init,
        .search = module_search<XDIR_CONTROL_SERVER_SORT, sort_keys, server_sort_search>,
        .wait = server_sort_wait};
    return xdir_register_module(ops);
}
