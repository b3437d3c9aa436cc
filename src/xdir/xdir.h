#pragma once
// The directory database: records named by distinguished names, found with LDAP-style filters.
//
//     xdir_global_init();
//     xdir_context *dir = xdir_init(parent);
//     if (xdir_connect(*dir, "kvs://" + path) != XDIR_SUCCESS) ...
//     xdir_result found;
//     int code = xdir_search(*dir, found, nullptr, XDIR_SCOPE_SUBTREE, std::nullopt, "(ntName=%s)",
//                            xdir_binary_encode_string(name).c_str());
//
// Names, messages, filters and results are plain values. A context is used by one thread at a time.
#include "base/hmem.h"
#include "xdir/xdir_ldif.h"
#include "xdir/xdir_parse.h"

#include <any>

// Every operation that returns an int code gives one of these; modules may hand through others, -1
// too.
enum xdir_code {
    XDIR_SUCCESS = 0,
    XDIR_OPERATIONS_ERROR = 1,
    XDIR_PROTOCOL_ERROR = 2,
    XDIR_TIME_LIMIT_EXCEEDED = 3,
    XDIR_UNSUPPORTED_CRITICAL_EXTENSION = 12,
    XDIR_NO_SUCH_ATTRIBUTE = 16,
    XDIR_ATTRIBUTE_OR_VALUE_EXISTS = 20,
    XDIR_INVALID_ATTRIBUTE_SYNTAX = 21,
    XDIR_NO_SUCH_OBJECT = 32,
    XDIR_INVALID_DN_SYNTAX = 34,
    XDIR_INSUFFICIENT_ACCESS_RIGHTS = 50,
    XDIR_BUSY = 51,
    XDIR_UNWILLING_TO_PERFORM = 53,
    XDIR_ENTRY_ALREADY_EXISTS = 68,
    XDIR_OTHER = 80,
};
const char *xdir_strerror(int code);

enum { XDIR_CONNECT_READ_ONLY = 1, XDIR_CONNECT_NO_SYNC = 2, XDIR_CONNECT_NO_MMAP = 8 };
enum { XDIR_SCOPE_BASE = 0, XDIR_SCOPE_ONELEVEL = 1, XDIR_SCOPE_SUBTREE = 2 };

int xdir_global_init(); // once, before the first connect

xdir_context *xdir_init(HMEM_CTX *parent);
void xdir_set_create_perms(xdir_context &context, mode_t perms); // of a new file; 0600 at first

// "kvs://PATH"; a URL without ":" is a path too. An option "modules:A,B" puts the modules A and B
// in front of the store.
int xdir_connect(xdir_context &context, const std::string &url, unsigned flags = 0,
                 const std::vector<std::string> &options = {});

// What went wrong last, "" for nothing. When a file cannot be opened the reason goes to the debug
// sink instead.
std::string xdir_errstring(const xdir_context &context);

struct xdir_control {
    std::string oid;
    bool critical = false;
    std::any data; // what it holds depends on the OID
};

struct xdir_result {
    std::vector<xdir_message> msgs;
    std::vector<std::string> refs;
    std::vector<xdir_control> controls;
};

// No base: the whole file. The record searched for with XDIR_SCOPE_BASE may be missing: then there
// is no message and the code is 0. No format, or an empty one: every record.
int xdir_search(xdir_context &context, xdir_result &result, const xdir_dn *base, int scope,
                const xdir_attr_list &attrs, const char *filter, ...)
    __attribute__((format(printf, 6, 7)));
void xdir_dump_results(xdir_context &context, const xdir_result &result, FILE *file); // as LDIF

// Each is a transaction of its own unless one is open.
int xdir_add(xdir_context &context, const xdir_message &msg);
int xdir_modify(xdir_context &context, const xdir_message &msg);
int xdir_delete(xdir_context &context, const xdir_dn &dn);
int xdir_rename(xdir_context &context, const xdir_dn &from, const xdir_dn &to);

// They nest: the outermost one decides. All connections of a process to one file share it.
int xdir_transaction_start(xdir_context &context);
int xdir_transaction_commit(xdir_context &context);
int xdir_transaction_cancel(xdir_context &context);

// Cancels at its end unless it was committed.
class xdir_transaction {
  public:
    explicit xdir_transaction(xdir_context &context)
        : context_(context), code_(xdir_transaction_start(context)) {
        open_ = code_ == XDIR_SUCCESS;
    }
    xdir_transaction(const xdir_transaction &) = delete;
    xdir_transaction &operator=(const xdir_transaction &) = delete;
    ~xdir_transaction() {
        if (open_)
            xdir_transaction_cancel(context_);
    }
    int code() const { return code_; } // of the start
    int commit() {
        open_ = false;
        return xdir_transaction_commit(context_);
    }

  private:
    xdir_context &context_;
    int code_;
    bool open_;
};

enum xdir_sequence_type {
    XDIR_SEQ_HIGHEST_SEQ = 0,
    XDIR_SEQ_HIGHEST_TIMESTAMP = 1,
    XDIR_SEQ_NEXT = 2
};
int xdir_sequence_number(xdir_context &context, int type, uint64_t &number);

// Levels: 0 fatal, 1 error, 2 warning, 3 trace. Without a sink the first three go to standard
// error.
using xdir_debug_sink = std::function<void(int level, const std::string &text)>;
int xdir_set_debug(xdir_context &context, xdir_debug_sink sink);
int xdir_set_debug_stderr(xdir_context &context);

// Values that callers hang on a context, by name.
int xdir_set_opaque(xdir_context &context, const std::string &name, std::any value);
const std::any *xdir_get_opaque(const xdir_context &context, const std::string &name);
const xdir_dn *xdir_get_default_basedn(const xdir_context &context);
