#pragma once
// For the store and the modules in front of it. Requests enter a connection's chain at the top;
// each module answers a request or passes it on to the next one below, the last module is the store
// (the backend).
#include "xdir/xdir.h"
#include "xdir/xdir_attributes.h"

#include <map>

struct xdir_module;
struct xdir_handle;

// ---- Requests ----

enum xdir_request_type {
    XDIR_SEARCH = 0,
    XDIR_ADD = 1,
    XDIR_MODIFY = 2,
    XDIR_DELETE = 3,
    XDIR_RENAME = 4,
    XDIR_REQ_REGISTER_CONTROL = 6,
    XDIR_SEQUENCE_NUMBER = 8,
};

enum xdir_reply_type {
    XDIR_REPLY_ENTRY = 0,
    XDIR_REPLY_REFERRAL = 1,
    XDIR_REPLY_EXTENDED = 2,
    XDIR_REPLY_DONE = 3
};
struct xdir_reply {
    int type = XDIR_REPLY_ENTRY;
    xdir_message message;
    std::string referral;
    std::vector<xdir_control> controls;
};

// Receives the replies of a request and may take what they hold. Writes call it once, without a
// reply. The file is locked meanwhile, so it must not use the database.
using xdir_callback = std::function<int(xdir_context &context, xdir_reply *reply)>;

struct xdir_request {
    int operation = XDIR_SEARCH; // decides which of the following count
    struct {
        xdir_dn base;
        int scope = XDIR_SCOPE_BASE;
        struct xdir_parse_tree tree;
        xdir_attr_list attrs;
    } search;
    xdir_message message; // add, modify
    xdir_dn dn, new_dn;   // delete; rename: from, to
    std::string oid;      // register control
    struct {
        int type = XDIR_SEQ_HIGHEST_SEQ;
        uint64_t number = 0;
        uint32_t flags = 0;
    } sequence;

    std::vector<xdir_control> controls;
    xdir_callback callback;
    int timeout = 0;
    time_t start_time = 0;
    xdir_handle *handle = nullptr; // set by the module that answers
};

// The state of a request in progress. Modules derive what they need to carry a request on; a handle
// is a child of the request it serves, and requests sent down are children of the handle or of the
// request.
enum xdir_state { XDIR_STATE_INIT, XDIR_STATE_PENDING, XDIR_STATE_DONE };
struct xdir_handle {
    explicit xdir_handle(xdir_module &module) : module(module) {}
    virtual ~xdir_handle() = default;

    xdir_module &module; // its wait operation serves the handle
    int status = XDIR_SUCCESS;
    int state = XDIR_STATE_INIT;

    int done(int code) { // the end of the request, with its status
        state = XDIR_STATE_DONE;
        return status = code;
    }
};
enum xdir_wait_type { XDIR_WAIT_ALL = 0, XDIR_WAIT_ONCE = 1 };

// Each sets `request` to a new request under `ctx`, or to null and gives a code. They set no
// time-out.
int xdir_build_search_req(struct xdir_request *&request, xdir_context &context, HMEM_CTX *ctx,
                          const xdir_dn *base, int scope, const char *filter,
                          const xdir_attr_list &attrs, const std::vector<xdir_control> &controls,
                          xdir_callback callback);
int xdir_build_add_req(struct xdir_request *&request, xdir_context &context, HMEM_CTX *ctx,
                       const xdir_message &msg, const std::vector<xdir_control> &controls,
                       xdir_callback callback);
int xdir_build_mod_req(struct xdir_request *&request, xdir_context &context, HMEM_CTX *ctx,
                       const xdir_message &msg, const std::vector<xdir_control> &controls,
                       xdir_callback callback);
int xdir_build_del_req(struct xdir_request *&request, xdir_context &context, HMEM_CTX *ctx,
                       const xdir_dn &dn, const std::vector<xdir_control> &controls,
                       xdir_callback callback);
int xdir_build_rename_req(struct xdir_request *&request, xdir_context &context, HMEM_CTX *ctx,
                          const xdir_dn &from, const xdir_dn &to,
                          const std::vector<xdir_control> &controls, xdir_callback callback);

// Hands the request to the chain. 0 does not mean that the operation succeeded: its status comes
// from xdir_wait.
int xdir_request(xdir_context &context, struct xdir_request &request);
int xdir_wait(xdir_handle *handle, int type); // no handle: 0

int xdir_set_timeout(xdir_context &context, struct xdir_request *request,
                     int seconds); // 0: the context's default
// What is left of the earlier request's time; 3 when nothing is.
int xdir_set_timeout_from_prev_req(xdir_context &context, const struct xdir_request *earlier,
                                   struct xdir_request *request);

// Collects replies into a result.
int xdir_search_default_callback(xdir_context &context, xdir_result *result, xdir_reply *reply);

// ---- Controls ----

const xdir_control *get_control_from_list(const std::vector<xdir_control> &controls,
                                          std::string_view oid);
// Takes one of the request's controls out of it; `saved` receives the whole list as it was.
int save_controls(const xdir_control &exclude, struct xdir_request &request,
                  std::vector<xdir_control> &saved);
bool check_critical_controls(const std::vector<xdir_control> &controls);

// ---- Modules ----

using xdir_request_fn = int (*)(xdir_module &module, struct xdir_request &request);
using xdir_step_fn = int (*)(xdir_module &module);

// An empty slot: the module takes no part in the operation, and the next one below that has it is
// asked.
struct xdir_module_operations {
    const char *name;
    xdir_step_fn init = nullptr;
    xdir_request_fn search = nullptr;
    xdir_request_fn add = nullptr;
    xdir_request_fn modify = nullptr;
    xdir_request_fn del = nullptr;
    xdir_request_fn rename = nullptr;
    xdir_request_fn request = nullptr; // every other kind of request
    xdir_request_fn extended = nullptr;
    xdir_step_fn start_transaction = nullptr;
    xdir_step_fn end_transaction = nullptr;
    xdir_step_fn del_transaction = nullptr;
    int (*wait)(xdir_handle &handle, int type) = nullptr;
    xdir_request_fn sequence_number = nullptr;
};

struct xdir_module {
    xdir_context &context;
    const xdir_module_operations &ops;
    void *private_data = nullptr; // belongs to the module, lives under it
    xdir_module *prev = nullptr;  // towards the top
    xdir_module *next = nullptr;  // towards the backend
};

int xdir_register_module(const xdir_module_operations &ops); // -1: the name is taken

// Stores the backend's module in `chain` and gives 0, or gives a code.
using xdir_connect_fn = int (*)(xdir_context &context, const std::string &url, unsigned flags,
                                const std::vector<std::string> &options, xdir_module *&chain);
int xdir_register_backend(const std::string &name, xdir_connect_fn connect);

// Each registers what its file provides; xdir_global_init() calls them.
int xdir_kvs_init();
int xdir_operational_init();
int xdir_rdn_name_init();
int xdir_objectclass_init();
int xdir_paged_results_init();
int xdir_sort_init();
int xdir_asq_init();

// Pass a request or step on to the modules below.
int xdir_next_request(xdir_module &module, struct xdir_request &request);
int xdir_next_init(xdir_module &module);
int xdir_next_start_trans(xdir_module &module);
int xdir_next_end_trans(xdir_module &module);
int xdir_next_del_trans(xdir_module &module);

// What xdir_connect does after the backend stands. Lists of names run from the last to the first.
int xdir_load_modules(xdir_context &context, const std::vector<std::string> &options);
std::vector<std::string> xdir_modules_list_from_string(std::string_view text);
int xdir_load_modules_list(xdir_context &context, const std::vector<std::string> &names,
                           xdir_module *backend, xdir_module *&chain);
int xdir_init_module_chain(xdir_context &context, xdir_module *top);
int xdir_try_load_dso(xdir_context &context, const std::string &name);

// ---- The context ----

struct xdir_context {
    xdir_module *modules = nullptr; // the top of the chain
    xdir_debug_sink debug;
    xdir_casefold_fn casefold;
    std::map<std::string, std::any> opaque;
    xdir_rules rules;          // registered by code; asked first
    xdir_rules database_rules; // what the records of the connected database say; replaced whole
    std::string errstring;
    int transaction_depth = 0;
    int default_timeout = 0;
    unsigned flags = 0; // given to xdir_connect
    mode_t create_perms = 0600;
};

void xdir_set_errstring(xdir_context &context, std::string_view text);
void xdir_asprintf_errstring(xdir_context &context, const char *format, ...)
    __attribute__((format(printf, 2, 3)));
void xdir_reset_err_string(xdir_context &context);
void xdir_debug(xdir_context &context, int level, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
void xdir_debug_set(xdir_context &context, int level, const char *format, ...)
    __attribute__((format(printf, 3, 4))); // error string too
