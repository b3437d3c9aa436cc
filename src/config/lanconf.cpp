#include "config/lanconf.h"

#include "text/util_str.h"

#include <algorithm>

static const lanconf_name GLOBAL_NAME = "global";

WERROR lanconf_init_internal(HMEM_CTX *mem, lanconf_ctx *&conf,
                             const std::optional<std::string> &path,
                             std::unique_ptr<lanconf_ops> ops) {
    const WERROR status = ops->init(path);
    if (W_ERROR_IS_OK(status))
        conf = hmem_make<lanconf_ctx>(mem, std::move(ops));
    return status;
}

void lanconf_shutdown(lanconf_ctx *conf) { hmem_free(conf); }

bool lanconf_backend_requires_messaging(lanconf_ctx &conf) {
    return conf.ops->requires_messaging();
}
bool lanconf_is_writeable(lanconf_ctx &conf) { return conf.ops->is_writeable(); }

bool lanconf_changed(lanconf_ctx &conf, uint64_t *csn, const lanconf_name &service,
                     const char *param) {
    if (!csn)
        return false;
    const uint64_t before = *csn;
    conf.ops->get_csn(*csn, service, param);
    return *csn != before;
}

WERROR lanconf_drop(lanconf_ctx &conf) { return conf.ops->drop(); }

WERROR lanconf_get_config(lanconf_ctx &conf,
                          std::vector<std::optional<lanconf_service>> &services) {
    std::vector<lanconf_name> names;
    if (WERROR status = conf.ops->get_share_names(names); !W_ERROR_IS_OK(status))
        return status;
    std::vector<std::optional<lanconf_service>> found(names.size());
    for (size_t i = 0; i < names.size(); i++)
        if (WERROR status = conf.ops->get_share(names[i], found[i]); !W_ERROR_IS_OK(status))
            return status;
    services = std::move(found);
    return WERR_OK;
}

WERROR lanconf_get_share_names(lanconf_ctx &conf, std::vector<lanconf_name> &names) {
    return conf.ops->get_share_names(names);
}
bool lanconf_share_exists(lanconf_ctx &conf, const lanconf_name &service) {
    return conf.ops->share_exists(service);
}
WERROR lanconf_create_share(lanconf_ctx &conf, const lanconf_name &service) {
    if (service && conf.ops->share_exists(service))
        return WERR_FILE_EXISTS;
    return conf.ops->create_share(service);
}
WERROR lanconf_get_share(lanconf_ctx &conf, const lanconf_name &service,
                         std::optional<lanconf_service> &record) {
    return conf.ops->get_share(service, record);
}
WERROR lanconf_delete_share(lanconf_ctx &conf, const lanconf_name &service) {
    return conf.ops->share_exists(service) ? conf.ops->delete_share(service) : WERR_NO_SUCH_SERVICE;
}

WERROR lanconf_set_parameter(lanconf_ctx &conf, const lanconf_name &service,
                             const std::string &param, const std::string &value) {
    return conf.ops->set_parameter(service, param, value);
}
WERROR lanconf_get_parameter(lanconf_ctx &conf, const lanconf_name &service,
                             const std::string &param, std::string &value) {
    return conf.ops->get_parameter(service, param, value);
}
WERROR lanconf_delete_parameter(lanconf_ctx &conf, const lanconf_name &service,
                                const std::string &param) {
    return conf.ops->delete_parameter(service, param);
}
WERROR lanconf_get_includes(lanconf_ctx &conf, const lanconf_name &service,
                            std::vector<std::string> &includes) {
    return conf.ops->get_includes(service, includes);
}
WERROR lanconf_set_includes(lanconf_ctx &conf, const lanconf_name &service,
                            const std::vector<std::string> &includes) {
    return conf.ops->set_includes(service, includes);
}
WERROR lanconf_delete_includes(lanconf_ctx &conf, const lanconf_name &service) {
    return conf.ops->delete_includes(service);
}

static WERROR lanconf_ensure_global_section(lanconf_ctx &conf) {
    return conf.ops->share_exists(GLOBAL_NAME) ? WERR_OK : lanconf_create_share(conf, GLOBAL_NAME);
}

// Runs an operation on the global section once that exists.
template <class OPERATION> static WERROR on_global(lanconf_ctx &conf, OPERATION operation) {
    const WERROR status = lanconf_ensure_global_section(conf);
    return W_ERROR_IS_OK(status) ? operation() : status;
}

WERROR lanconf_set_global_parameter(lanconf_ctx &conf, const std::string &param,
                                    const std::string &value) {
    return on_global(conf, [&] { return lanconf_set_parameter(conf, GLOBAL_NAME, param, value); });
}
WERROR lanconf_get_global_parameter(lanconf_ctx &conf, const std::string &param,
                                    std::string &value) {
    return on_global(conf, [&] { return lanconf_get_parameter(conf, GLOBAL_NAME, param, value); });
}
WERROR lanconf_delete_global_parameter(lanconf_ctx &conf, const std::string &param) {
    return on_global(conf, [&] { return lanconf_delete_parameter(conf, GLOBAL_NAME, param); });
}
WERROR lanconf_get_global_includes(lanconf_ctx &conf, std::vector<std::string> &includes) {
    return on_global(conf, [&] { return lanconf_get_includes(conf, GLOBAL_NAME, includes); });
}
WERROR lanconf_set_global_includes(lanconf_ctx &conf, const std::vector<std::string> &includes) {
    return on_global(conf, [&] { return lanconf_set_includes(conf, GLOBAL_NAME, includes); });
}
WERROR lanconf_delete_global_includes(lanconf_ctx &conf) {
    return on_global(conf, [&] { return lanconf_delete_includes(conf, GLOBAL_NAME); });
}

WERROR lanconf_transaction_start(lanconf_ctx &conf) { return conf.ops->transaction_start(); }
WERROR lanconf_transaction_commit(lanconf_ctx &conf) { return conf.ops->transaction_commit(); }
WERROR lanconf_transaction_cancel(lanconf_ctx &conf) { return conf.ops->transaction_cancel(); }

WERROR lanconf_add_string_to_array(std::vector<lanconf_name> &array, const lanconf_name &text) {
    array.push_back(text);
    return WERR_OK;
}

static auto matches(const lanconf_name &text) {
    return [&](const lanconf_name &one) {
        return text && one ? strequal(*text, *one) : !text && !one;
    };
}

bool lanconf_find_in_array(const lanconf_name &text, const std::vector<lanconf_name> &array,
                           uint32_t *position) {
    auto found = std::find_if(array.begin(), array.end(), matches(text));
    if (found == array.end())
        return false;
    if (position)
        *position = uint32_t(found - array.begin());
    return true;
}

bool lanconf_reverse_find_in_array(const lanconf_name &text, const std::vector<lanconf_name> &array,
                                   uint32_t *position) {
    auto found = std::find_if(array.rbegin(), array.rend(), matches(text));
    if (!text || found == array.rend())
        return false;
    if (position)
        *position = uint32_t(array.rend() - found) - 1;
    return true;
}
