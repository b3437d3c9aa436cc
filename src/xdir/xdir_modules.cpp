// The chain of modules in front of a store: how it is chosen, built and walked.
#include "base/module.h"
#include "config/dynconfig.h"
#include "xdir/ascii.h"
#include "xdir/chain.h"

#include <algorithm>
#include <cstdlib>
#include <dlfcn.h>

// ---- Walking ----

template <class Slot> static xdir_module *first_with(xdir_module *module, Slot slot) {
    while (module && !(module->ops.*slot))
        module = module->next;
    return module;
}

static int not_found(xdir_context &context, const char *missing, const char *name) {
    xdir_set_errstring(context, std::string(missing) + name);
    return XDIR_OPERATIONS_ERROR;
}

int chain_request(xdir_context &context, xdir_module *from, struct xdir_request &request,
                  const char *missing) {
    static constexpr struct {
        int operation;
        xdir_request_fn xdir_module_operations::*slot;
        const char *name;
    } slots[] = {
        {XDIR_SEARCH, &xdir_module_operations::search, "search"},
        {XDIR_ADD, &xdir_module_operations::add, "add"},
        {XDIR_MODIFY, &xdir_module_operations::modify, "modify"},
        {XDIR_DELETE, &xdir_module_operations::del, "del"},
        {XDIR_RENAME, &xdir_module_operations::rename, "rename"},
        {XDIR_SEQUENCE_NUMBER, &xdir_module_operations::sequence_number, "sequence_number"},
        {-1, &xdir_module_operations::request, "request"}, // everything else
    };
    const auto *slot = slots;
    while (slot->operation != -1 && slot->operation != request.operation)
        ++slot;
    xdir_module *module = first_with(from, slot->slot);
    return module ? (module->ops.*slot->slot)(*module, request)
                  : not_found(context, missing, slot->name);
}

int chain_step(xdir_context &context, xdir_module *from, chain_slot slot, const char *name,
               const char *missing) {
    xdir_module *module = first_with(from, slot);
    return module ? (module->ops.*slot)(*module) : not_found(context, missing, name);
}

static constexpr char missing_below[] = "Unable to find backend operation for ";

int xdir_next_request(xdir_module &module, struct xdir_request &request) {
    return chain_request(module.context, module.next, request, missing_below);
}
int xdir_next_init(xdir_module &module) {
    xdir_module *next = first_with(module.next, &xdir_module_operations::init);
    return next ? next->ops.init(*next) : XDIR_SUCCESS;
}
int xdir_next_start_trans(xdir_module &module) {
    return chain_step(module.context, module.next, &xdir_module_operations::start_transaction,
                      "start_transaction", missing_below);
}
int xdir_next_end_trans(xdir_module &module) {
    return chain_step(module.context, module.next, &xdir_module_operations::end_transaction,
                      "end_transaction", missing_below);
}
int xdir_next_del_trans(xdir_module &module) {
    return chain_step(module.context, module.next, &xdir_module_operations::del_transaction,
                      "del_transaction", missing_below);
}

// ---- Which modules there are ----

static std::vector<const xdir_module_operations *> &registry() {
    static std::vector<const xdir_module_operations *> modules;
    return modules;
}

static const xdir_module_operations *find_module(std::string_view name) {
    for (const xdir_module_operations *ops : registry())
        if (ops->name == name)
            return ops;
    return nullptr;
}

int xdir_register_module(const xdir_module_operations &ops) {
    if (find_module(ops.name))
        return -1;
    registry().push_back(&ops);
    ++module_registrations;
    return 0;
}

int xdir_global_init() {
    static constexpr int (*inits[])() = {
        xdir_kvs_init,           xdir_operational_init, xdir_rdn_name_init, xdir_objectclass_init,
        xdir_paged_results_init, xdir_sort_init,        xdir_asq_init};
    static bool done = false;
    if (std::exchange(done, true))
        return 0;
    int result = 0;
    for (auto init : inits)
        if (init() == -1)
            result = -1;
    return result;
}

int xdir_try_load_dso(xdir_context &context, const std::string &name) {
    // Names come from database files and URLs: they must not lead out of the directory.
    bool plain = std::all_of(name.begin(), name.end(), [](char c) {
        return ascii_is_alpha(c) || ascii_is_digit(c) || c == '_' || c == '-';
    });
    if (name.empty() || !plain)
        return -1;
    const char *directory = secure_getenv("LD_XDIR_MODULE_PATH");
    std::string path = (directory ? directory : get_dyn_LIBDIR() + "/xdir") + "/" + name + ".so";
    xdir_debug(context, 3, "trying to load %s from %s\n", name.c_str(), path.c_str());
    void *library = open_library(path, RTLD_NOW);
    if (!library) {
        xdir_debug(context, 2, "unable to load %s from %s: %s\n", name.c_str(), path.c_str(),
                   dlerror());
        return -1;
    }
    auto init = reinterpret_cast<int (*)()>(dlsym(library, "init_vexil_module"));
    if (!init)
        xdir_debug(context, 1, "no symbol `init_vexil_module' found in %s: %s\n", path.c_str(),
                   dlerror());
    const unsigned before = module_registrations;
    int result = init ? init() : -1;
    if (result == -1 && module_registrations == before)
        dlclose(library);
    return result;
}

// ---- Building a chain ----

std::vector<std::string> xdir_modules_list_from_string(std::string_view text) {
    std::vector<std::string> names(1);
    for (char c : text) {
        if (c == ',')
            names.emplace_back();
        else if (c != ' ' && c != '\t' && c != '\n')
            names.back() += c;
    }
    std::reverse(names.begin(), names.end());
    return names;
}

int xdir_load_modules_list(xdir_context &context, const std::vector<std::string> &names,
                           xdir_module *backend, xdir_module *&chain) {
    xdir_module *top = backend;
    for (const std::string &name : names) {
        const xdir_module_operations *ops = find_module(name);
        if (!ops) {
            xdir_try_load_dso(context, name);
            ops = find_module(name);
        }
        if (!ops) {
            xdir_debug(context, 2, "WARNING: Module [%s] not found\n", name.c_str());
            continue;
        }
        auto *module = hmem_make<xdir_module>(&context, context, *ops);
        hmem_set_name(module, "xdir_module: %s", ops->name);
        module->next = top;
        if (top)
            top->prev = module;
        top = module;
    }
    chain = top;
    return XDIR_SUCCESS;
}

int xdir_init_module_chain(xdir_context &context, xdir_module *top) {
    xdir_module *module = first_with(top, &xdir_module_operations::init);
    if (!module || module->ops.init(*module) == XDIR_SUCCESS)
        return XDIR_SUCCESS;
    xdir_debug(context, 0, "module initialization failed\n");
    return XDIR_OPERATIONS_ERROR;
}

// The list in the database's own record, empty when there is none.
static int read_modules_record(xdir_context &context, std::vector<std::string> &names) {
    xdir_result result;
    auto dn = xdir_dn_explode("@MODULES");
    int code = xdir_search(context, result, &*dn, XDIR_SCOPE_BASE, {{"@LIST"}}, nullptr);
    if (code != XDIR_SUCCESS) {
        xdir_debug(context, 0, "xdir error (%s) occurred searching for modules, bailing out\n",
                   context.errstring.c_str());
        return -1;
    }
    if (result.msgs.size() > 1) {
        xdir_debug(context, 0, "Too many records found (%d), bailing out\n",
                   int(result.msgs.size()));
        return -1;
    }
    if (result.msgs.empty() || result.msgs[0].elements.empty() ||
        result.msgs[0].elements[0].values.empty())
        xdir_debug(context, 3, "no modules required by the db\n");
    else
        names = xdir_modules_list_from_string(result.msgs[0].elements[0].values[0]);
    return XDIR_SUCCESS;
}

int xdir_load_modules(xdir_context &context, const std::vector<std::string> &options) {
    static constexpr std::string_view prefix = "modules:";
    std::vector<std::string> names;
    for (const std::string &option : options)
        if (option.starts_with(prefix))
            names = xdir_modules_list_from_string(std::string_view(option).substr(prefix.size()));
    if (names.empty() && context.modules->ops.name != std::string_view("ldap"))
        if (int code = read_modules_record(context, names))
            return code;
    if (names.empty())
        xdir_debug(context, 3, "No modules specified for this database\n");
    else if (int code = xdir_load_modules_list(context, names, context.modules, context.modules))
        return code;
    return xdir_init_module_chain(context, context.modules);
}
