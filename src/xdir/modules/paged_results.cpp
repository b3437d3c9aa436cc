// Gives the results of a search page by page. The search runs once; what it found waits in a store
// that a cookie names.
#include "xdir/modules/controls.h"
#include "xdir/modules/modules.h"

#include <algorithm>

namespace {

struct private_data;

struct results_store {
    explicit results_store(private_data &owner);
    ~results_store();

    private_data &owner;
    std::string cookie;
    xdir_result results; // what has not been delivered yet
    struct xdir_request *search = nullptr;
};

struct private_data {
    int next_free_id = 1;
    std::vector<results_store *> stores;
};

results_store::results_store(private_data &owner)
    : owner(owner), cookie(std::to_string(owner.next_free_id++)) {
    owner.stores.push_back(this);
}
results_store::~results_store() { std::erase(owner.stores, this); }

struct paged_context : xdir_handle {
    paged_context(xdir_module &module, xdir_callback callback, int size)
        : xdir_handle(module), callback(std::move(callback)), size(size) {}
    xdir_callback callback;
    int size;           // of the page
    std::string cookie; // of the store, which another request may empty before this one waits

    int deliver(int type, xdir_message msg, std::string referral) {
        xdir_reply reply{type, std::move(msg), std::move(referral), {}};
        return callback(module.context, &reply);
    }
};

} // namespace

static results_store *find_store(xdir_module &module, const std::string &cookie) {
    const auto &stores = static_cast<private_data *>(module.private_data)->stores;
    auto found = std::find_if(stores.begin(), stores.end(),
                              [&](const results_store *known) { return known->cookie == cookie; });
    return found == stores.end() ? nullptr : *found;
}

static int paged_deliver_page(paged_context &page, xdir_result &results) {
    auto &msgs = results.msgs;
    size_t count = std::min(msgs.size(), size_t(page.size));
    std::vector<xdir_message> entries(std::move_iterator(msgs.begin()),
                                      std::move_iterator(msgs.begin() + count));
    msgs.erase(msgs.begin(), msgs.begin() + count);
    for (auto entry = entries.begin(); entry != entries.end();)
        if (int code = page.deliver(XDIR_REPLY_ENTRY, std::move(*entry++), "")) {
            msgs.insert(msgs.begin(), std::move_iterator(entry), std::move_iterator(entries.end()));
            return page.done(code); // the rest of the page can still be fetched
        }
    for (std::string &referral : std::exchange(results.refs, {}))
        if (int code = page.deliver(XDIR_REPLY_REFERRAL, {}, std::move(referral)))
            return page.done(code);

    xdir_paged_control control; // a page that was not filled is the last
    if (count == size_t(page.size))
        control = {int32_t(msgs.size()), page.cookie};
    xdir_reply done{XDIR_REPLY_DONE, {}, "", results.controls};
    done.controls.push_back({XDIR_CONTROL_PAGED_RESULTS, false, control});
    return page.done(page.callback(page.module.context, &done));
}

static int paged_wait(xdir_handle &handle, int type) {
    auto &page = static_cast<paged_context &>(handle);
    if (page.state == XDIR_STATE_DONE)
        return page.status;
    results_store *store = find_store(page.module, page.cookie);
    if (!store)
        return page.done(XDIR_UNWILLING_TO_PERFORM);
    page.state = XDIR_STATE_PENDING;
    xdir_handle *search = store->search->handle;
    if (int code = xdir_wait(search, type)) {
        hmem_free(store);
        return page.done(code);
    }
    if (search && search->state != XDIR_STATE_DONE) // a page says how many entries are left
        return XDIR_SUCCESS;
    int code = paged_deliver_page(page, store->results);
    if (store->results.msgs.empty())
        hmem_free(store);
    return code;
}

// Sends the search down that fills the store.
static int start_search(xdir_module &module, struct xdir_request &request, results_store &store) {
    store.search = hmem_make<struct xdir_request>(&store, request);
    store.search->handle = nullptr;
    module_remove_control(*store.search, XDIR_CONTROL_PAGED_RESULTS);
    // The first request may be gone when the last page is fetched: only the store is held.
    store.search->callback = [&store](xdir_context &context, xdir_reply *reply) {
        return reply ? xdir_search_default_callback(context, &store.results, reply)
                     : module_missing_reply(context);
    };
    if (int code = xdir_set_timeout_from_prev_req(module.context, &request, store.search))
        return code;
    return xdir_next_request(module, *store.search);
}

static int paged_search(xdir_module &module, struct xdir_request &request,
                        const xdir_paged_control &wanted) {
    results_store *store = nullptr;
    if (!wanted.cookie.empty() && !(store = find_store(module, wanted.cookie)))
        return XDIR_UNWILLING_TO_PERFORM;
    auto *page = hmem_make<paged_context>(&request, module, request.callback, wanted.size);
    if (wanted.size <= 0) { // the caller has seen enough
        hmem_free(store);
        request.handle = page;
        return page->done(XDIR_SUCCESS);
    }
    if (!store) {
        auto *owner = static_cast<private_data *>(module.private_data);
        store = hmem_make<results_store>(owner, *owner);
        if (int code = start_search(module, request, *store)) {
            hmem_free(store);
            return code;
        }
    }
    page->cookie = store->cookie;
    request.handle = page;
    return XDIR_SUCCESS;
}

static int paged_request_init(xdir_module &module) {
    module.private_data = hmem_make<private_data>(&module);
    return module_register_control(module, XDIR_CONTROL_PAGED_RESULTS, "paged_request");
}

int xdir_paged_results_init() {
    static constexpr xdir_module_operations ops = {
        .name = "paged_results",
        .init = paged_request_init,
        .search = module_search<XDIR_CONTROL_PAGED_RESULTS, xdir_paged_control, paged_search>,
        .wait = paged_wait};
    return xdir_register_module(ops);
}
