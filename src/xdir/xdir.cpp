// The context: connecting, requests, transactions, messages to the user.
#include "base/format.h"
#include "base/frame.h"
#include "base/module.h"
#include "xdir/chain.h"

#include <algorithm>

static constexpr char missing_anywhere[] = "unable to find module or backend to handle operation: ";

const char *xdir_strerror(int code) {
    static constexpr std::pair<int, const char *> texts[] = {
        {0, "Success"},
        {1, "Operations error"},
        {2, "Protocol error"},
        {3, "Time limit exceeded"},
        {4, "Size limit exceeded"},
        {5, "Compare false"},
        {6, "Compare true"},
        {7, "Auth method not supported"},
        {8, "Strong auth required"},
        {10, "Referral error"},
        {11, "Admin limit exceeded"},
        {12, "Unsupported critical extension"},
        {13, "Confidentiality required"},
        {14, "SASL bind in progress"},
        {16, "No such attribute"},
        {17, "Undefined attribute type"},
        {18, "Inappropriate matching"},
        {19, "Constraint violation"},
        {20, "Attribute or value exists"},
        {21, "Invalid attribute syntax"},
        {32, "No such object"},
        {33, "Alias problem"},
        {34, "Invalid DN syntax"},
        {36, "Alias dereferencing problem"},
        {48, "Inappropriate authentication"},
        {49, "Invalid credentials"},
        {50, "insufficient access rights"},
        {51, "Busy"},
        {52, "Unavailable"},
        {53, "Unwilling to perform"},
        {54, "Loop detect"},
        {64, "Naming violation"},
        {65, "Object class violation"},
        {66, "Not allowed on non-leaf"},
        {67, "Not allowed on RDN"},
        {68, "Entry already exists"},
        {69, "Object class mods prohibited"},
        {71, "Affects multiple DSAs"},
        {80, "Other"},
    };
    for (auto [known, text] : texts)
        if (known == code)
            return text;
    return "Unknown error";
}

// ---- Messages to the user ----

int xdir_set_debug(xdir_context &context, xdir_debug_sink sink) {
    context.debug = std::move(sink);
    return 0;
}

int xdir_set_debug_stderr(xdir_context &context) {
    return xdir_set_debug(context, [](int level, const std::string &text) {
        if (level <= 2)
            fputs(text.c_str(), stderr);
    });
}

static void send_debug(xdir_context &context, int level, const std::string &text) {
    if (!context.debug)
        xdir_set_debug_stderr(context);
    context.debug(level, text);
}

void xdir_debug(xdir_context &context, int level, const char *format, ...) {
    va_list ap;
    va_start(ap, format);
    send_debug(context, level, vformat_string(format, ap));
    va_end(ap);
}

void xdir_debug_set(xdir_context &context, int level, const char *format, ...) {
    va_list ap;
    va_start(ap, format);
    context.errstring = vformat_string(format, ap);
    va_end(ap);
    send_debug(context, level, context.errstring);
}

std::string xdir_errstring(const xdir_context &context) { return context.errstring; }
void xdir_set_errstring(xdir_context &context, std::string_view text) { context.errstring = text; }
void xdir_reset_err_string(xdir_context &context) { context.errstring.clear(); }

void xdir_asprintf_errstring(xdir_context &context, const char *format, ...) {
    va_list ap;
    va_start(ap, format);
    context.errstring = vformat_string(format, ap);
    va_end(ap);
}

// ---- Opaque values ----

int xdir_set_opaque(xdir_context &context, const std::string &name, std::any value) {
    context.opaque[name] = std::move(value);
    return XDIR_SUCCESS;
}

const std::any *xdir_get_opaque(const xdir_context &context, const std::string &name) {
    auto found = context.opaque.find(name);
    return found != context.opaque.end() ? &found->second : nullptr;
}

static constexpr char default_basedn[] = "default_baseDN";

const xdir_dn *xdir_get_default_basedn(const xdir_context &context) {
    return std::any_cast<xdir_dn>(xdir_get_opaque(context, default_basedn));
}

// ---- Connecting ----

xdir_context *xdir_init(HMEM_CTX *parent) {
    auto *context = hmem_make<xdir_context>(parent);
    xdir_set_utf8_default(*context);
    if (xdir_setup_wellknown_attributes(*context) == 0)
        return context;
    hmem_free(context);
    return nullptr;
}

void xdir_set_create_perms(xdir_context &context, mode_t perms) { context.create_perms = perms; }

static std::vector<std::pair<std::string, xdir_connect_fn>> &backends() {
    static std::vector<std::pair<std::string, xdir_connect_fn>> registry;
    return registry;
}

// The newest backend whose name the scheme begins with.
static xdir_connect_fn find_backend(std::string_view scheme) {
    for (auto entry = backends().rbegin(); entry != backends().rend(); ++entry)
        if (scheme.starts_with(entry->first))
            return entry->second;
    return nullptr;
}

int xdir_register_backend(const std::string &name, xdir_connect_fn connect) {
    if (!find_backend(name)) {
        backends().emplace_back(name, connect);
        ++module_registrations;
    }
    return 0;
}

static void find_default_basedn(xdir_context &context) {
    xdir_result result;
    xdir_dn root;
    int code = xdir_search(context, result, &root, XDIR_SCOPE_BASE, {{"defaultNamingContext"}},
                           "(objectClass=*)");
    if (code != XDIR_SUCCESS || result.msgs.size() != 1)
        return;
    if (auto dn = xdir_msg_find_attr_as_dn(context, result.msgs[0], "defaultNamingContext"))
        xdir_set_opaque(context, default_basedn, *dn);
}

int xdir_connect(xdir_context &context, const std::string &url, unsigned flags,
                 const std::vector<std::string> &options) {
    context.flags = flags;
    size_t colon = url.find(':');
    std::string scheme = colon == url.npos ? "kvs" : url.substr(0, colon);
    xdir_connect_fn connect = find_backend(scheme);
    if (!connect) {
        xdir_try_load_dso(context, scheme);
        connect = find_backend(scheme);
    }
    if (!connect) {
        xdir_debug(context, 0, "Unable to find backend for '%s'\n", url.c_str());
        return XDIR_OTHER;
    }
    if (int code = connect(context, url, flags, options, context.modules)) {
        xdir_debug(context, 1, "Failed to connect to '%s'\n", url.c_str());
        return code;
    }
    if (xdir_load_modules(context, options) != XDIR_SUCCESS) {
        xdir_debug(context, 0, "Unable to load modules for %s: %s\n", url.c_str(),
                   context.errstring.c_str());
        return XDIR_OTHER;
    }
    context.default_timeout = 300;
    if (!xdir_get_default_basedn(context))
        find_default_basedn(context);
    return XDIR_SUCCESS;
}

// ---- Requests ----

static struct xdir_request *new_request(HMEM_CTX *ctx, int operation,
                                        const std::vector<xdir_control> &controls,
                                        xdir_callback callback) {
    auto *request = hmem_make<struct xdir_request>(ctx);
    request->operation = operation;
    request->controls = controls;
    request->callback = std::move(callback);
    return request;
}

int xdir_build_search_req(struct xdir_request *&request, xdir_context &context, HMEM_CTX *ctx,
                          const xdir_dn *base, int scope, const char *filter,
                          const xdir_attr_list &attrs, const std::vector<xdir_control> &controls,
                          xdir_callback callback) {
    request = nullptr;
    auto tree = xdir_parse_tree(filter ? filter : "");
    if (!tree) {
        xdir_set_errstring(context, "Unable to parse search expression");
        return XDIR_OPERATIONS_ERROR;
    }
    request = new_request(ctx, XDIR_SEARCH, controls, std::move(callback));
    request->search = {base ? *base : xdir_dn{}, scope, std::move(*tree), attrs};
    return XDIR_SUCCESS;
}

int xdir_build_add_req(struct xdir_request *&request, xdir_context &, HMEM_CTX *ctx,
                       const xdir_message &msg, const std::vector<xdir_control> &controls,
                       xdir_callback callback) {
    request = new_request(ctx, XDIR_ADD, controls, std::move(callback));
    request->message = msg;
    return XDIR_SUCCESS;
}

int xdir_build_mod_req(struct xdir_request *&request, xdir_context &, HMEM_CTX *ctx,
                       const xdir_message &msg, const std::vector<xdir_control> &controls,
                       xdir_callback callback) {
    request = new_request(ctx, XDIR_MODIFY, controls, std::move(callback));
    request->message = msg;
    return XDIR_SUCCESS;
}

int xdir_build_del_req(struct xdir_request *&request, xdir_context &, HMEM_CTX *ctx,
                       const xdir_dn &dn, const std::vector<xdir_control> &controls,
                       xdir_callback callback) {
    request = new_request(ctx, XDIR_DELETE, controls, std::move(callback));
    request->dn = dn;
    return XDIR_SUCCESS;
}

int xdir_build_rename_req(struct xdir_request *&request, xdir_context &, HMEM_CTX *ctx,
                          const xdir_dn &from, const xdir_dn &to,
                          const std::vector<xdir_control> &controls, xdir_callback callback) {
    request = new_request(ctx, XDIR_RENAME, controls, std::move(callback));
    request->dn = from;
    request->new_dn = to;
    return XDIR_SUCCESS;
}

int xdir_request(xdir_context &context, struct xdir_request &request) {
    xdir_reset_err_string(context);
    return chain_request(context, context.modules, request, missing_anywhere);
}

int xdir_wait(xdir_handle *handle, int type) {
    return handle ? handle->module.ops.wait(*handle, type) : XDIR_SUCCESS;
}

int xdir_set_timeout(xdir_context &context, struct xdir_request *request, int seconds) {
    if (!request)
        return XDIR_OPERATIONS_ERROR;
    request->timeout = seconds ? seconds : context.default_timeout;
    request->start_time = time(nullptr);
    return XDIR_SUCCESS;
}

int xdir_set_timeout_from_prev_req(xdir_context &context, const struct xdir_request *earlier,
                                   struct xdir_request *request) {
    if (!request)
        return XDIR_OPERATIONS_ERROR;
    if (!earlier)
        return xdir_set_timeout(context, request, 0);
    time_t used = time(nullptr) - earlier->start_time;
    if (used > earlier->timeout)
        return XDIR_TIME_LIMIT_EXCEEDED;
    request->start_time = earlier->start_time;
    request->timeout = int(earlier->timeout - used);
    return XDIR_SUCCESS;
}

static int run_request(xdir_context &context, struct xdir_request &request) {
    xdir_set_timeout(context, &request, 0);
    int code = xdir_request(context, request);
    return code == XDIR_SUCCESS ? xdir_wait(request.handle, XDIR_WAIT_ALL) : code;
}

// ---- Searching ----

int xdir_search_default_callback(xdir_context &context, xdir_result *result, xdir_reply *reply) {
    if (!result) {
        xdir_set_errstring(context, "NULL Context in callback");
        return XDIR_OPERATIONS_ERROR;
    }
    if (!reply) {
        xdir_set_errstring(context, "NULL res or ares in callback");
        return XDIR_OPERATIONS_ERROR;
    }
    switch (reply->type) {
    case XDIR_REPLY_ENTRY:
        result->msgs.push_back(std::move(reply->message));
        break;
    case XDIR_REPLY_REFERRAL:
        result->refs.push_back(std::move(reply->referral));
        [[fallthrough]];
    case XDIR_REPLY_EXTENDED:
    case XDIR_REPLY_DONE:
        result->controls = std::move(reply->controls);
        break;
    }
    return XDIR_SUCCESS;
}

int xdir_search(xdir_context &context, xdir_result &result, const xdir_dn *base, int scope,
                const xdir_attr_list &attrs, const char *filter, ...) {
    std::string text;
    if (filter) {
        va_list ap;
        va_start(ap, filter);
        text = vformat_string(filter, ap);
        va_end(ap);
    }
    hmem_frame frame;
    xdir_result found;
    struct xdir_request *request;
    int code = xdir_build_search_req(
        request, context, frame, base ? base : xdir_get_default_basedn(context), scope,
        text.c_str(), attrs, {}, [&](xdir_context &context, xdir_reply *reply) {
            return xdir_search_default_callback(context, &found, reply);
        });
    result = {}; // not earlier: the base and the arguments may be parts of it
    if (code == XDIR_SUCCESS)
        code = run_request(context, *request);
    if (code == XDIR_SUCCESS)
        result = std::move(found);
    return code;
}

// ---- Transactions ----

static int transaction_step(xdir_context &context, chain_slot slot, const char *name,
                            const char *what) {
    int code = chain_step(context, context.modules, slot, name, missing_anywhere);
    if (code != XDIR_SUCCESS && context.errstring.empty())
        xdir_asprintf_errstring(context, "xdir transaction %s: %s (%d)", what, xdir_strerror(code),
                                code);
    return code;
}

static int start_transaction(xdir_context &context) {
    xdir_reset_err_string(context);
    return transaction_step(context, &xdir_module_operations::start_transaction,
                            "start_transaction", "start");
}
static int commit_transaction(xdir_context &context) {
    xdir_reset_err_string(context);
    return transaction_step(context, &xdir_module_operations::end_transaction, "end_transaction",
                            "commit");
}
static int cancel_transaction(xdir_context &context) {
    return transaction_step(context, &xdir_module_operations::del_transaction, "del_transaction",
                            "cancel");
}

int xdir_transaction_start(xdir_context &context) {
    int code = start_transaction(context);
    if (code == XDIR_SUCCESS)
        ++context.transaction_depth;
    return code;
}

int xdir_transaction_commit(xdir_context &context) {
    context.transaction_depth = std::max(context.transaction_depth - 1, 0);
    return commit_transaction(context);
}

int xdir_transaction_cancel(xdir_context &context) {
    context.transaction_depth = std::max(context.transaction_depth - 1, 0);
    return cancel_transaction(context);
}

// ---- Writing ----

// Runs a write in a transaction of its own unless the caller has one open.
static int run_write(xdir_context &context, struct xdir_request &request) {
    bool own = context.transaction_depth == 0;
    if (own)
        if (int code = start_transaction(context))
            return code;
    int code = run_request(context, request);
    if (code == XDIR_SUCCESS)
        return own ? commit_transaction(context) : code;
    if (own)
        cancel_transaction(context);
    if (context.errstring.empty())
        xdir_asprintf_errstring(context, "%s (%d)", xdir_strerror(code), code);
    return code;
}

int xdir_add(xdir_context &context, const xdir_message &msg) {
    if (int code = xdir_msg_sanity_check(context, msg))
        return code;
    hmem_frame frame;
    struct xdir_request *request;
    xdir_build_add_req(request, context, frame, msg, {}, nullptr);
    return run_write(context, *request);
}

int xdir_modify(xdir_context &context, const xdir_message &msg) {
    if (int code = xdir_msg_sanity_check(context, msg))
        return code;
    hmem_frame frame;
    struct xdir_request *request;
    xdir_build_mod_req(request, context, frame, msg, {}, nullptr);
    return run_write(context, *request);
}

int xdir_delete(xdir_context &context, const xdir_dn &dn) {
    hmem_frame frame;
    struct xdir_request *request;
    xdir_build_del_req(request, context, frame, dn, {}, nullptr);
    return run_write(context, *request);
}

int xdir_rename(xdir_context &context, const xdir_dn &from, const xdir_dn &to) {
    hmem_frame frame;
    struct xdir_request *request;
    xdir_build_rename_req(request, context, frame, from, to, {}, nullptr);
    return run_write(context, *request);
}

int xdir_sequence_number(xdir_context &context, int type, uint64_t &number) {
    hmem_frame frame;
    auto *request = new_request(frame, XDIR_SEQUENCE_NUMBER, {}, nullptr);
    request->sequence.type = type;
    xdir_set_timeout(context, request, 0);
    int code = xdir_request(context, *request);
    if (code == XDIR_SUCCESS)
        number = request->sequence.number;
    return code;
}
