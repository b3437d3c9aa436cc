// The configuration in a text file, for reading only. The file is parsed again when its time of
// modification has changed. Parameters stay as they are written; included files are not followed.
#include "base/params.h"
#include "base/sysfile.h"
#include "registry/lanconf_init.h"
#include "text/util_str.h"

namespace {

struct txt_cache {
    std::vector<lanconf_name> share_names;
    std::vector<lanconf_service> shares; // the same sections

    lanconf_service &section(const lanconf_name &name) {
        uint32_t position = uint32_t(shares.size());
        if (!lanconf_find_in_array(name, share_names, &position)) {
            share_names.push_back(name);
            shares.push_back({name, {}, {}});
        }
        return shares[position];
    }
};

class lanconf_ops_txt : public lanconf_ops {
  public:
    WERROR init(const std::optional<std::string> &file) override {
        path = file.value_or("");
        return file ? WERR_OK : WERR_BADFILE;
    }
    WERROR open_conf() override { return load_if_changed(); }
    int close_conf() override {
        cache.reset();
        return 0;
    }
    void get_csn(uint64_t &number, const lanconf_name &, const char *) override {
        number = uint64_t(file_modtime(path));
    }

    WERROR get_share_names(std::vector<lanconf_name> &names) override;
    bool share_exists(const lanconf_name &service) override {
        const lanconf_service *share;
        return W_ERROR_IS_OK(find_share(service, share));
    }
    WERROR get_share(const lanconf_name &service, std::optional<lanconf_service> &record) override;
    WERROR get_parameter(const lanconf_name &service, const std::string &param,
                         std::string &value) override;
    WERROR get_includes(const lanconf_name &service, std::vector<std::string> &includes) override;

  private:
    WERROR load_if_changed();
    // The section as it is in the file now.
    WERROR find_share(const lanconf_name &name, const lanconf_service *&share);

    std::string path;
    std::optional<txt_cache> cache;
    uint64_t csn = 0; // of the cache
};

WERROR lanconf_ops_txt::load_if_changed() {
    if (!file_exist(path))
        return WERR_BADFILE;
    const uint64_t now = uint64_t(file_modtime(path));
    if (cache && csn == now)
        return WERR_OK;

    txt_cache read;
    lanconf_name current; // lines before any header belong to the section without a name
    const bool parsed = pm_process(
        path,
        [&](std::string_view section) {
            current = section;
            read.section(current);
            return true;
        },
        [&](std::string_view name, std::string_view value) {
            lanconf_service &share = read.section(current);
            share.param_names.emplace_back(name);
            share.param_values.emplace_back(value);
            return true;
        });
    if (!parsed)
        return WERR_CAN_NOT_COMPLETE;
    cache = std::move(read);
    csn = now;
    return WERR_OK;
}

WERROR lanconf_ops_txt::find_share(const lanconf_name &name, const lanconf_service *&share) {
    if (WERROR status = load_if_changed(); !W_ERROR_IS_OK(status))
        return status;
    uint32_t position;
    if (!lanconf_find_in_array(name, cache->share_names, &position))
        return WERR_NO_SUCH_SERVICE;
    share = &cache->shares[position];
    return WERR_OK;
}

WERROR lanconf_ops_txt::get_share_names(std::vector<lanconf_name> &names) {
    if (WERROR status = load_if_changed(); !W_ERROR_IS_OK(status))
        return status;
    names.clear();
    for (const lanconf_name &first : {lanconf_name(), lanconf_name("global")})
        if (lanconf_find_in_array(first, cache->share_names))
            names.push_back(first);
    for (const lanconf_name &name : cache->share_names)
        if (name && !strequal(*name, "global"))
            names.push_back(name);
    return WERR_OK;
}

// A section without lines gives no record.
WERROR lanconf_ops_txt::get_share(const lanconf_name &service,
                                  std::optional<lanconf_service> &record) {
    const lanconf_service *share;
    if (WERROR status = find_share(service, share); !W_ERROR_IS_OK(status))
        return status;
    record.reset();
    if (!share->param_names.empty())
        record = {service, share->param_names, share->param_values};
    return WERR_OK;
}

WERROR lanconf_ops_txt::get_parameter(const lanconf_name &service, const std::string &param,
                                      std::string &value) {
    const lanconf_service *share;
    if (WERROR status = find_share(service, share); !W_ERROR_IS_OK(status))
        return status;
    for (size_t i = share->param_names.size(); i-- > 0;) // the last line counts
        if (strequal(share->param_names[i], param)) {
            value = share->param_values[i];
            return WERR_OK;
        }
    return WERR_INVALID_PARAM;
}

WERROR lanconf_ops_txt::get_includes(const lanconf_name &service,
                                     std::vector<std::string> &includes) {
    const lanconf_service *share;
    if (WERROR status = find_share(service, share); !W_ERROR_IS_OK(status))
        return status;
    includes.clear();
    for (size_t i = 0; i < share->param_names.size(); i++)
        if (strequal(share->param_names[i], "include"))
            includes.push_back(share->param_values[i]);
    return WERR_OK;
}

} // namespace

WERROR lanconf_init_txt(HMEM_CTX *mem, lanconf_ctx *&conf, const std::optional<std::string> &path) {
    const WERROR status =
        lanconf_init_internal(mem, conf, path, std::make_unique<lanconf_ops_txt>());
    return W_ERROR_IS_OK(status) ? conf->ops->open_conf() : status;
}
