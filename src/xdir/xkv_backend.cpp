// The records in the file, the writes, and connecting.
#include "kvs/util_kvs.h"
#include "xdir/xkv.h"

#include <algorithm>
#include <fcntl.h>

// ---- Records in the file ----

static int xkv_last_error(xdir_module &module) {
    // The engine's error number is the position in this table, so the rows must keep the order of
    // the KVS_ERR codes. Position 8, KVS_ERR_NOEXIST, gives XDIR_NO_SUCH_OBJECT, on which
    // xkv_search_dn1() relies to tell a missing record from a failed read.
    static constexpr int codes[] = {
        XDIR_SUCCESS,                    // KVS_SUCCESS
        XDIR_OPERATIONS_ERROR,           // KVS_ERR_CORRUPT
        XDIR_PROTOCOL_ERROR,             // KVS_ERR_IO
        XDIR_BUSY,                       // KVS_ERR_LOCK
        XDIR_OPERATIONS_ERROR,           // KVS_ERR_OOM
        XDIR_ENTRY_ALREADY_EXISTS,       // KVS_ERR_EXISTS
        XDIR_BUSY,                       // KVS_ERR_NOLOCK
        XDIR_TIME_LIMIT_EXCEEDED,        // KVS_ERR_LOCK_TIMEOUT
        XDIR_NO_SUCH_OBJECT,             // KVS_ERR_NOEXIST
        XDIR_OPERATIONS_ERROR,           // KVS_ERR_EINVAL
        XDIR_INSUFFICIENT_ACCESS_RIGHTS, // KVS_ERR_RDONLY
    };
    size_t error = kvs_error(xkv_kvs(module));
    // The table has 11 rows, 0 to 10; a number beyond them becomes XDIR_OTHER.
    return error < std::size(codes) ? codes[error] : XDIR_OTHER;
}

// The name is casefolded, so that spellings that differ in a way the rules ignore meet at one key.
// The text has no zero byte of its own: string_term_kvs_data() adds it where the file is accessed.
// There is no key when the name cannot be folded, and callers must check for that.
std::optional<std::string> xkv_key(xdir_context &context, const xdir_dn &dn) {
    auto folded = xdir_dn_linearize_casefold(context, dn);
    return folded ? std::optional("DN=" + *folded) : std::nullopt;
}

// Fetches by key, unpacks, then compares the names. On a failure msg may already be partly or
// wholly filled, so it counts only after XDIR_SUCCESS.
static int read_record(xdir_module &module, const xdir_dn &dn, xdir_message &msg) {
    auto key = xkv_key(module.context, dn);
    if (!key)
        return XDIR_OTHER;
    auto data = kvs_fetch(xkv_kvs(module), string_term_kvs_data(*key));
    if (!data)
        return xkv_last_error(module);
    if (xkv_unpack_data(module.context, *data, msg) != 0)
        return XDIR_OTHER;
    // Callers dereference msg.dn after a success, so a record unpacked without a name takes the
    // one asked for.
    if (!msg.dn)
        msg.dn = dn;
    // Another name may have the same key.
    return xdir_dn_compare(module.context, *msg.dn, dn) == 0 ? XDIR_SUCCESS : XDIR_NO_SUCH_OBJECT;
}

// Gives 1 when found, 0 when there is no such record and -1 on a failure, so a plain test for true
// would take a failure for a find. After 0 or -1 msg is empty, and callers build on that:
// read_rules() takes a missing record for one without elements.
int xkv_search_dn1(xdir_module &module, const xdir_dn &dn, xdir_message &msg) {
    msg = {};
    int code = read_record(module, dn, msg);
    if (code == XDIR_SUCCESS)
        return 1;
    // read_record() may have unpacked a record with another name before it gave up.
    msg = {};
    return code == XDIR_NO_SUCH_OBJECT ? 0 : -1;
}

// Writes the record, then adds its name to the index records of its values. Those are stored
// through this function as well; the recursion ends there, because xkv_index_dns() finds no
// entries for special names. The result is an XDIR code, or -1 when the index could not be
// updated, so callers should test for nonzero.
int xkv_store(xdir_module &module, const xdir_message &msg, int mode) {
    auto text = xkv_key(module.context, *msg.dn);
    DATA_BLOB data;
    if (!text || xkv_pack_data(msg, data) != 0)
        return XDIR_OTHER;
    kvs_context *kvs = xkv_kvs(module);
    KVS_DATA key = string_term_kvs_data(*text);
    std::optional<DATA_BLOB> old;
    // A modify needs the old bytes to put them back if the index fails. Fetching them also makes a
    // missing record fail before the write.
    if (mode == KVS_MODIFY && !(old = kvs_fetch(kvs, key)))
        return xkv_last_error(module);
    if (kvs_store(kvs, key, data, mode) != 0)
        return xkv_last_error(module);
    // If this fails, the record itself is undone: a modify gets its old bytes back, the other
    // modes drop the key.
    int code = xkv_index_add(module, msg);
    if (code != 0 && old)
        kvs_store(kvs, key, *old, KVS_REPLACE);
    else if (code != 0)
        kvs_delete(kvs, key);
    return code;
}

// Takes away the record but not its name from the index lists. For an ordinary record the caller
// must have read it before and call xkv_index_del() afterwards, as xkv_delete_internal() does. An
// index record has no entries of its own and needs no more than this.
int xkv_delete_noindex(xdir_module &module, const xdir_dn &dn) {
    auto key = xkv_key(module.context, dn);
    if (!key)
        return XDIR_OTHER;
    return kvs_delete(xkv_kvs(module), string_term_kvs_data(*key)) == 0 ? XDIR_SUCCESS
                                                                        : xkv_last_error(module);
}

// A change that failed with a part of it in the file must not be committed by a caller who goes on:
// a transaction that is cancelled inside his lets his fail.
static int half_done(xdir_module &module, int code) {
    // Nothing is written between the two calls; the inner cancel is the whole effect. It also
    // raises the count of cancelled transactions, so the next xkv_cache_load() reads the rules
    // again. The code is handed through for use in a return statement.
    if (xkv_start_trans(module) == XDIR_SUCCESS)
        xkv_del_trans(module);
    return code;
}

// ---- Modify ----

// Removes every element of that name.
static bool remove_attribute(xdir_message &record, std::string_view name) {
    // Tells whether there was such an element: delete_values() reports an attribute that is
    // missing, while a replace does not care.
    return std::erase_if(record.elements, [&](const xdir_message_element &element) {
               return xdir_attr_cmp(element.name, name) == 0;
           }) > 0;
}

static int add_values(xdir_context &context, xdir_message &record,
                      const xdir_message_element &change) {
    xdir_message_element *element = xdir_msg_find_element(record, change.name);
    if (!element) {
        record.elements.push_back(change);
        return XDIR_SUCCESS;
    }
    // The values are compared before the first is appended, so a refused change leaves the element
    // as it was. With a and b stored, adding c and a fails at a, and c is not in the record
    // either.
    for (const xdir_val &value : change.values)
        if (xdir_msg_find_val(*element, value)) {
            xdir_set_errstring(context, "Type or value exists");
            return XDIR_ATTRIBUTE_OR_VALUE_EXISTS;
        }
    element->values.insert(element->values.end(), change.values.begin(), change.values.end());
    return XDIR_SUCCESS;
}

// Without values the whole attribute goes, otherwise one stored value for each value of the
// change. A failure can leave the record with some values already gone; that does no harm, as
// xkv_modify_internal() works on a copy and drops it.
static int delete_values(xdir_context &context, xdir_message &record,
                         const xdir_message_element &change) {
    auto no_such = [&](const char *format) {
        xdir_asprintf_errstring(context, format, change.name.c_str(),
                                xdir_dn_linearize(*record.dn).value_or("").c_str());
        return XDIR_NO_SUCH_ATTRIBUTE;
    };
    if (change.values.empty())
        return remove_attribute(record, change.name)
                   ? XDIR_SUCCESS
                   : no_such("No such attribute: %s for delete on %s");
    xdir_compare_fn compare = xdir_attrib_handler(context, change.name).comparison;
    // Stands in for the values of a missing element, so that the search below finds nothing and
    // reports it.
    std::vector<xdir_val> none;
    for (const xdir_val &value : change.values) {
        // Looked up again in each round, because taking the last value removes the element and an
        // older pointer would dangle. With a alone stored, deleting a and b removes the element at
        // a, then finds none for b and fails.
        xdir_message_element *element = xdir_msg_find_element(record, change.name);
        std::vector<xdir_val> &values = element ? element->values : none;
        // Both ways, because an object class equals the classes below it, but not those above.
        auto equals = [&](const xdir_val &stored) {
            return compare(context, value, stored) == 0 && compare(context, stored, value) == 0;
        };
        auto found = std::find_if(values.begin(), values.end(), equals);
        if (found == values.end())
            return no_such("No matching attribute value when deleting attribute: %s on %s");
        values.erase(found);
        // A record keeps no element that a delete has emptied; a later search for the attribute
        // must not find it.
        if (values.empty())
            remove_attribute(record, change.name);
    }
    return XDIR_SUCCESS;
}

static int change_element(xdir_context &context, xdir_message &record,
                          const xdir_message_element &change) {
    switch (change.flags & XDIR_FLAG_MASK) {
    case XDIR_FLAG_ADD:
        return add_values(context, record, change);
    case XDIR_FLAG_REPLACE:
        // Whether there was an old element does not matter: replacing a missing attribute adds it,
        // and replacing it with no values just removes it. xkv_increase_sequence_number() uses
        // this to write whenChanged, which a new @BASEINFO does not have yet.
        remove_attribute(record, change.name);
        if (!change.values.empty())
            record.elements.push_back(change);
        return XDIR_SUCCESS;
    case XDIR_FLAG_DELETE:
        return delete_values(context, record, change);
    }
    xdir_asprintf_errstring(context, "Invalid xdir_modify flags on %s: 0x%x", change.name.c_str(),
                            change.flags);
    return XDIR_PROTOCOL_ERROR;
}

// Reads the record, changes a copy, stores it and then clears old index entries. The index names
// depend on the cached rules, so these must be loaded before. It does not raise the sequence
// number; the caller follows up with xkv_modified().
static int xkv_modify_internal(xdir_module &module, const xdir_message &msg) {
    xdir_message old;
    if (int code = read_record(module, *msg.dn, old))
        return code;

    // The file is not touched before every element went through.
    xdir_message record = old;
    // add_values() and delete_values() work on the one element that xdir_msg_find_element() gives,
    // so elements of the same name have to be merged first.
    xdir_msg_merge_elements(record);
    for (const xdir_message_element &change : msg.elements)
        if (int code = change_element(module.context, record, change))
            return code;
    // Both sets are worked out before the store, so that a value without a canonical form stops
    // the change while the file is still as it was.
    auto old_entries = xkv_index_dns(module, old), entries = xkv_index_dns(module, record);
    if (!old_entries)
        return XDIR_OTHER;
    if (!entries) // as when such a record is added
        return -1;
    if (int code = xkv_store(module, record, KVS_MODIFY))
        return code;
    // xkv_store() has already added the new entries; what remains are old ones the record no
    // longer has. When the indexed values a and b become b and c, the store adds c and finds b
    // listed, and this loop removes a. Entries are compared in canonical form, so a mere
    // respelling that the rules ignore removes nothing.
    for (const std::string &entry : *old_entries)
        if (!entries->contains(entry) && xkv_index_del_value(module, *old.dn, entry) != 0)
            return half_done(module, XDIR_OTHER);
    return XDIR_SUCCESS;
}

// ---- After a change ----

static bool is_special(const xdir_dn &dn, std::string_view name) {
    return xdir_dn_is_special(dn) && xdir_dn_check_special(dn, name);
}

// Counts from the number in memory, so xkv_cache_load() must have brought it up to date before.
// The memory follows only after the write worked: with 7 in both places, both become 8, and load()
// then sees that no one else changed anything. @BASEINFO must exist, since this is a modify.
static int xkv_increase_sequence_number(xdir_module &module) {
    xkv_private &connection = xkv(module);
    xdir_message msg{
        xdir_dn_explode("@BASEINFO"),
        {{XDIR_FLAG_REPLACE, "sequenceNumber", {std::to_string(connection.sequence_number + 1)}},
         {XDIR_FLAG_REPLACE, "whenChanged", {xdir_timestring(time(nullptr)).value()}}}};
    int code = xkv_modify_internal(module, msg);
    if (code == XDIR_SUCCESS)
        ++connection.sequence_number;
    return code;
}

// Must follow a successful write of a record by a caller, and brings the index, the cache and the
// count in line with it. A write to @BASEINFO itself is not counted, as that would change the
// number just written.
static int xkv_modified(xdir_module &module, const xdir_dn &dn) {
    int code = XDIR_SUCCESS;
    // These two decide which values are indexed and how names and values are folded, so keys and
    // index records have to be made anew. A change of @SUBCLASSES leaves the file alone, because
    // listed_class() follows the classes at search time.
    if (is_special(dn, "@INDEXLIST") || is_special(dn, "@ATTRIBUTES"))
        code = xkv_reindex(module);
    else if (is_special(dn, "@SUBCLASSES"))
        code = xkv_cache_reload(module);
    if (code == XDIR_SUCCESS && !is_special(dn, "@BASEINFO"))
        code = xkv_increase_sequence_number(module);
    return code;
}

// ---- Add and delete ----

static int xkv_check_special_dn(xdir_module &module, const xdir_message &msg) {
    // An unknown word must not get into the file: add_handler() refuses it, and the rules could
    // not be loaded any more. A modify has the values of its deletes checked, too.
    if (!is_special(*msg.dn, "@ATTRIBUTES"))
        return XDIR_SUCCESS;
    for (const xdir_message_element &element : msg.elements)
        for (const xdir_val &value : element.values)
            if (xkv_check_at_attributes_values(value) != 0) {
                xdir_set_errstring(module.context,
                                   "Invalid attribute value in an @ATTRIBUTES entry");
                return XDIR_INVALID_ATTRIBUTE_SYNTAX;
            }
    return XDIR_SUCCESS;
}

// Every write needs valid rules, except the one that can mend them.
static bool load_rules(xdir_module &module, const xdir_dn &dn) {
    // The load is tried for @ATTRIBUTES, too, because it also refreshes the sequence number. If it
    // fails, the cache is empty until xkv_modified() reloads it from the mended record.
    return xkv_cache_load(module) == 0 || is_special(dn, "@ATTRIBUTES");
}

static int xkv_add_internal(xdir_module &module, const xdir_message &msg) {
    if (int code = xkv_check_special_dn(module, msg))
        return code;
    if (!load_rules(module, *msg.dn))
        return XDIR_OPERATIONS_ERROR;
    xdir_message record = msg;
    xdir_msg_merge_elements(record);
    // KVS_INSERT leaves the check for an existing key to the engine, so no separate read is needed
    // before the write.
    int code = xkv_store(module, record, KVS_INSERT);
    if (code == XDIR_ENTRY_ALREADY_EXISTS)
        xdir_asprintf_errstring(module.context, "Entry %s already exists",
                                xdir_dn_linearize(*msg.dn).value_or("").c_str());
    if (code != XDIR_SUCCESS)
        return code;
    // The record is in the file by now, so a failure from here on has to spoil the transaction
    // around it.
    return xkv_modified(module, *msg.dn) == 0 ? XDIR_SUCCESS
                                              : half_done(module, XDIR_OPERATIONS_ERROR);
}

// The record is read before it is deleted, because its values tell which index records list its
// name.
static int xkv_delete_internal(xdir_module &module, const xdir_dn &dn) {
    xdir_message msg;
    if (int code = read_record(module, dn, msg))
        return code;
    if (int code = xkv_delete_noindex(module, dn))
        return code;
    if (xkv_index_del(module, msg) != 0 || xkv_modified(module, dn) != 0)
        return half_done(module, XDIR_OPERATIONS_ERROR);
    return XDIR_SUCCESS;
}

// ---- The operations ----

xkv_context &init_xkv_handle(xdir_module &module, struct xdir_request &request) {
    // The handle is allocated under the request, so it must not be used after the request is
    // freed.
    auto *handle = hmem_make<xkv_context>(&request, module, request);
    request.handle = handle;
    return *handle;
}

// A control that is not critical is ignored with a debug message; a critical one refuses the
// request.
static int check_controls(xdir_module &module, const struct xdir_request &request) {
    if (request.controls.empty())
        return XDIR_SUCCESS;
    xdir_debug(module.context, 2, "Controls should not reach the xdir_kvs backend!\n");
    return check_critical_controls(request.controls) ? XDIR_UNSUPPORTED_CRITICAL_EXTENSION
                                                     : XDIR_SUCCESS;
}

// What the four writes share. `core` sets the handle's status; what it gives is the result of the
// operation itself.
template <class Core>
static int write_frame(xdir_module &module, struct xdir_request &request, const Core &core) {
    // A refused request gets no handle. Otherwise there are two results: adding an existing entry
    // returns XDIR_SUCCESS, while handle.status holds XDIR_ENTRY_ALREADY_EXISTS for the wait
    // operation to hand on.
    if (int code = check_controls(module, request))
        return code;
    xkv_context &handle = init_xkv_handle(module, request);
    int result = core(handle.status);
    // The callback hears only of a write that worked in both respects, and gets a null reply
    // because there is no record to deliver. Its own result becomes that of the request.
    if (result == XDIR_SUCCESS && handle.status == XDIR_SUCCESS && request.callback)
        result = request.callback(module.context, nullptr);
    // Set after a failure, too: the work is finished within this call and nothing is left to wait
    // for.
    handle.state = XDIR_STATE_DONE;
    return result;
}

static int xkv_add(xdir_module &module, struct xdir_request &request) {
    return write_frame(module, request, [&](int &status) {
        // Here rules that do not load end up in the status as well; the other three writes return
        // that error directly.
        status = xkv_add_internal(module, request.message);
        return XDIR_SUCCESS;
    });
}

static int xkv_modify(xdir_module &module, struct xdir_request &request) {
    const xdir_message &msg = request.message;
    return write_frame(module, request, [&](int &status) {
        status = xkv_check_special_dn(module, msg);
        if (status != XDIR_SUCCESS)
            return XDIR_SUCCESS;
        if (!load_rules(module, *msg.dn))
            return XDIR_OPERATIONS_ERROR;
        status = xkv_modify_internal(module, msg);
        // xkv_modify_internal() has dealt with its own half-done changes, so this covers just the
        // work that follows it.
        if (status == XDIR_SUCCESS && xkv_modified(module, *msg.dn) != 0)
            status = half_done(module, XDIR_OPERATIONS_ERROR);
        return XDIR_SUCCESS;
    });
}

static int xkv_delete(xdir_module &module, struct xdir_request &request) {
    return write_frame(module, request, [&](int &status) {
        if (!load_rules(module, request.dn))
            return XDIR_OPERATIONS_ERROR;
        status = xkv_delete_internal(module, request.dn);
        return XDIR_SUCCESS;
    });
}

// There is no renaming in place: the record is read, added under the new name and then deleted
// under the old one. The add comes first, so that a name already taken fails while the old record
// is untouched. Add and delete both count, so a rename raises the sequence number by two.
static int xkv_rename(xdir_module &module, struct xdir_request &request) {
    return write_frame(module, request, [&](int &status) {
        if (!load_rules(module, request.dn))
            return XDIR_OPERATIONS_ERROR;
        xdir_message msg;
        status = read_record(module, request.dn, msg);
        if (status != XDIR_SUCCESS)
            return XDIR_SUCCESS;
        msg.dn = request.new_dn;
        if (xkv_add_internal(module, msg) != XDIR_SUCCESS)
            return XDIR_OPERATIONS_ERROR;
        if (xkv_delete_internal(module, request.dn) != XDIR_SUCCESS) {
            // Takes the added record back, which would otherwise stand beside the old one. Its
            // result is not needed, as the request fails either way.
            xkv_delete_internal(module, request.new_dn);
            return XDIR_OPERATIONS_ERROR;
        }
        return XDIR_SUCCESS;
    });
}

// No extra requests are supported, so the answer is an error in any case; the controls merely
// decide which one.
static int xkv_request(xdir_module &module, struct xdir_request &request) {
    int code = check_controls(module, request);
    return code != XDIR_SUCCESS ? code : XDIR_OPERATIONS_ERROR;
}

// Reads the number from the file and not from the connection, so changes by others show. A file
// without @BASEINFO succeeds with 0. With 7 stored, XDIR_SEQ_HIGHEST_SEQ gives 7 and XDIR_SEQ_NEXT
// gives 8.
static int xkv_sequence_number(xdir_module &module, struct xdir_request &request) {
    auto &sequence = request.sequence;
    sequence.number = sequence.flags = 0;
    xdir_message msg;
    if (int found = xkv_search_dn1(module, *xdir_dn_explode("@BASEINFO"), msg); found != 1)
        return found == 0 ? XDIR_SUCCESS : XDIR_OPERATIONS_ERROR;
    uint64_t number = xdir_msg_find_attr_as_uint64(msg, "sequenceNumber", 0);
    switch (sequence.type) {
    case XDIR_SEQ_HIGHEST_SEQ:
        sequence.number = number;
        break;
    case XDIR_SEQ_NEXT:
        sequence.number = number + 1;
        break;
    case XDIR_SEQ_HIGHEST_TIMESTAMP:
        sequence.number = xdir_string_to_time(xdir_msg_find_attr_as_string(msg, "whenChanged", ""));
        break;
    }
    return XDIR_SUCCESS;
}

// ---- Transactions ----

int xkv_start_trans(xdir_module &module) {
    // Transactions nest: create_baseinfo() and half_done() may open one inside that of a caller.
    return kvs_transaction_start(xkv_kvs(module)) == 0 ? XDIR_SUCCESS : xkv_last_error(module);
}

// A failed commit ends the engine's transaction, too.
int xkv_end_trans(xdir_module &module) {
    if (kvs_transaction_commit(xkv_kvs(module)) == 0)
        return XDIR_SUCCESS;
    // What was read or counted inside the transaction may not be in the file. load() compares this
    // count with the one it noted and then trusts neither the cache nor its number.
    ++xkv(module).wrap->cancelled;
    return xkv_last_error(module);
}

int xkv_del_trans(xdir_module &module) {
    // Raised whatever the cancel itself gives, for the cached rules may come from the changes
    // being dropped.
    ++xkv(module).wrap->cancelled;
    return kvs_transaction_cancel(xkv_kvs(module)) == 0 ? XDIR_SUCCESS : xkv_last_error(module);
}

// ---- Connecting ----

static constexpr xdir_module_operations xkv_ops = {
    .name = "kvs",
    .search = xkv_search,
    .add = xkv_add,
    .modify = xkv_modify,
    .del = xkv_delete,
    .rename = xkv_rename,
    .request = xkv_request,
    .start_transaction = xkv_start_trans,
    .end_transaction = xkv_end_trans,
    .del_transaction = xkv_del_trans,
    .wait = [](xdir_handle &handle, int) { return handle.status; },
    .sequence_number = xkv_sequence_number,
};

// Gives 0 and sets chain, or gives -1 and leaves chain alone.
static int xkv_connect(xdir_context &context, const std::string &url, unsigned flags,
                       const std::vector<std::string> &, xdir_module *&chain) {
    static constexpr std::string_view scheme = "kvs://";
    std::string path = url;
    if (url.starts_with(scheme)) {
        path = url.substr(scheme.size());
    } else if (url.find(':') != url.npos) {
        xdir_debug(context, 1, "Invalid kvs URL '%s'", url.c_str());
        return -1;
    }
    // KVS_SEQNUM is not optional: load() compares the engine's count to see whether the file has
    // changed.
    int kvs_flags = KVS_SEQNUM | (flags & XDIR_CONNECT_NO_SYNC ? KVS_NOSYNC : 0) |
                    (flags & XDIR_CONNECT_NO_MMAP ? KVS_NOMMAP : 0);
    // A connection for reading must not create the file.
    int open_flags = flags & XDIR_CONNECT_READ_ONLY ? O_RDONLY : O_RDWR | O_CREAT;

    auto *module = hmem_make<xdir_module>(&context, context, xkv_ops);
    // Allocated under the module, so that freeing the module on a failure takes the connection
    // along.
    auto *connection = hmem_make<xkv_private>(module, context);
    module->private_data = connection;
    // Opening the file is not enough: the rules must load as well, so a file with an invalid
    // @ATTRIBUTES record gives no connection.
    if (!xkv_wrap_open(*connection, path, 10000, kvs_flags, open_flags, context.create_perms))
        xdir_debug(context, 1, "Unable to open kvs '%s'\n", path.c_str());
    else if (xkv_cache_load(*module) == 0) {
        chain = module;
        return XDIR_SUCCESS;
    }
    hmem_free(module);
    return -1;
}

int xdir_kvs_init() { return xdir_register_backend("kvs", xkv_connect); }
