#pragma once
// One interface to a stored configuration, whatever holds it: a text file, which can only be read,
// or a registry key. It consists of sections with parameters and includes. The section "global" is
// special; the section without a name holds what stands before any header.
#include "base/hmem.h"
#include "base/werror.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

using lanconf_name = std::optional<std::string>; // none: the unnamed section

struct lanconf_service {
    lanconf_name name;
    std::vector<std::string> param_names, param_values; // parallel, in the store's order
};

// What a backend does. One that can only be read leaves the changes as they are here.
class lanconf_ops {
  public:
    virtual ~lanconf_ops() = default;
    virtual WERROR init(const std::optional<std::string> &path) = 0;
    virtual int shutdown() { return close_conf(); } // runs once
    virtual bool requires_messaging() { return false; }
    virtual bool is_writeable() { return false; }
    virtual WERROR open_conf() = 0;
    virtual int close_conf() = 0;
    // A number that differs after every change; its meaning is the backend's.
    virtual void get_csn(uint64_t &csn, const lanconf_name &service, const char *param) = 0;

    virtual WERROR get_share_names(std::vector<lanconf_name> &names) = 0;
    virtual bool share_exists(const lanconf_name &service) = 0;
    // WERR_NO_SUCH_SERVICE means that there is none, not that it cannot be read.
    virtual WERROR get_share(const lanconf_name &service,
                             std::optional<lanconf_service> &record) = 0;
    virtual WERROR get_parameter(const lanconf_name &service, const std::string &param,
                                 std::string &value) = 0;
    virtual WERROR get_includes(const lanconf_name &service,
                                std::vector<std::string> &includes) = 0;

    virtual WERROR drop() { return WERR_NOT_SUPPORTED; }
    virtual WERROR create_share(const lanconf_name &) { return WERR_NOT_SUPPORTED; }
    virtual WERROR delete_share(const lanconf_name &) { return WERR_NOT_SUPPORTED; }
    virtual WERROR set_parameter(const lanconf_name &, const std::string &, const std::string &) {
        return WERR_NOT_SUPPORTED;
    }
    virtual WERROR delete_parameter(const lanconf_name &, const std::string &) {
        return WERR_NOT_SUPPORTED;
    }
    virtual WERROR set_includes(const lanconf_name &, const std::vector<std::string> &) {
        return WERR_NOT_SUPPORTED;
    }
    virtual WERROR delete_includes(const lanconf_name &) { return WERR_NOT_SUPPORTED; }
    virtual WERROR transaction_start() { return WERR_OK; }
    virtual WERROR transaction_commit() { return WERR_OK; }
    virtual WERROR transaction_cancel() { return WERR_OK; }
};

// An open store; freeing it, or the context that owns it, shuts the backend down.
struct lanconf_ctx {
    std::unique_ptr<lanconf_ops> ops;

    explicit lanconf_ctx(std::unique_ptr<lanconf_ops> backend) : ops(std::move(backend)) {}
    ~lanconf_ctx() { ops->shutdown(); }
};

// lanconf_init, which chooses the backend by a source text, stands with the backends.
WERROR lanconf_init_internal(HMEM_CTX *mem, lanconf_ctx *&conf,
                             const std::optional<std::string> &path,
                             std::unique_ptr<lanconf_ops> ops);
void lanconf_shutdown(lanconf_ctx *conf);

bool lanconf_backend_requires_messaging(lanconf_ctx &conf);
bool lanconf_is_writeable(lanconf_ctx &conf);
// Has the number changed? It holds the current one afterwards. A null number gives false.
bool lanconf_changed(lanconf_ctx &conf, uint64_t *csn, const lanconf_name &service,
                     const char *param);
WERROR lanconf_drop(lanconf_ctx &conf);

// The whole configuration. A section that holds nothing may come as an empty place.
WERROR lanconf_get_config(lanconf_ctx &conf, std::vector<std::optional<lanconf_service>> &services);
WERROR lanconf_get_share_names(lanconf_ctx &conf, std::vector<lanconf_name> &names);
bool lanconf_share_exists(lanconf_ctx &conf, const lanconf_name &service);
WERROR lanconf_create_share(lanconf_ctx &conf, const lanconf_name &service);
WERROR lanconf_get_share(lanconf_ctx &conf, const lanconf_name &service,
                         std::optional<lanconf_service> &record);
WERROR lanconf_delete_share(lanconf_ctx &conf, const lanconf_name &service);

WERROR lanconf_set_parameter(lanconf_ctx &conf, const lanconf_name &service,
                             const std::string &param, const std::string &value);
WERROR lanconf_get_parameter(lanconf_ctx &conf, const lanconf_name &service,
                             const std::string &param, std::string &value);
WERROR lanconf_delete_parameter(lanconf_ctx &conf, const lanconf_name &service,
                                const std::string &param);
WERROR lanconf_get_includes(lanconf_ctx &conf, const lanconf_name &service,
                            std::vector<std::string> &includes);
WERROR lanconf_set_includes(lanconf_ctx &conf, const lanconf_name &service,
                            const std::vector<std::string> &includes);
WERROR lanconf_delete_includes(lanconf_ctx &conf, const lanconf_name &service);

// The same on the section "global", which is created when it is missing, also by a read.
WERROR lanconf_set_global_parameter(lanconf_ctx &conf, const std::string &param,
                                    const std::string &value);
WERROR lanconf_get_global_parameter(lanconf_ctx &conf, const std::string &param,
                                    std::string &value);
WERROR lanconf_delete_global_parameter(lanconf_ctx &conf, const std::string &param);
WERROR lanconf_get_global_includes(lanconf_ctx &conf, std::vector<std::string> &includes);
WERROR lanconf_set_global_includes(lanconf_ctx &conf, const std::vector<std::string> &includes);
WERROR lanconf_delete_global_includes(lanconf_ctx &conf);

WERROR lanconf_transaction_start(lanconf_ctx &conf);
WERROR lanconf_transaction_commit(lanconf_ctx &conf);
WERROR lanconf_transaction_cancel(lanconf_ctx &conf);

// Lists of names for the backends. Searches ignore case; the reverse one never finds "none".
WERROR lanconf_add_string_to_array(std::vector<lanconf_name> &array, const lanconf_name &text);
bool lanconf_find_in_array(const lanconf_name &text, const std::vector<lanconf_name> &array,
                           uint32_t *position = nullptr);
bool lanconf_reverse_find_in_array(const lanconf_name &text, const std::vector<lanconf_name> &array,
                                   uint32_t *position = nullptr);
