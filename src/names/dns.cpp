#include "names/dns.h"

#include "base/debug.h"
#include "base/time.h"
#include "config/loadparm.h"
#include "dbwrap/gencache.h"
#include "text/util_str.h"

static std::string sitename_key(const std::string &realm) {
    return hmem_asprintf_strupper_m("AD_SITENAME/DOMAIN/%s", realm.c_str());
}

bool sitename_store(const std::string &realm, const std::string &site) {
    if (realm.empty()) {
        DEBUG(0, "sitename_store: no realm\n");
        return false;
    }
    const std::string key = sitename_key(realm);
    if (site.empty()) {
        DEBUG(5, "sitename_store: deleting empty sitename!\n");
        return gencache_del(key.c_str());
    }
    DEBUG(10, "sitename_store: realm = [%s], sitename = [%s], expire = [%u]\n", realm.c_str(),
          site.c_str(), unsigned(get_time_t_max()));
    return gencache_set(key.c_str(), site.c_str(), get_time_t_max());
}

std::optional<std::string> sitename_fetch(const std::string &realm) {
    const std::string asked = realm.empty() ? lp_realm() : realm;
    std::string site;
    if (!gencache_get(sitename_key(asked).c_str(), &site)) {
        DEBUG(5, "sitename_fetch: No stored sitename for %s\n", asked.c_str());
        return {};
    }
    DEBUG(5, "sitename_fetch: Returning sitename for %s: \"%s\"\n", asked.c_str(), site.c_str());
    return site;
}

bool stored_sitename_changed(const std::string &realm, const std::optional<std::string> &site) {
    if (realm.empty()) {
        DEBUG(0, "stored_sitename_changed: no realm\n");
        return false;
    }
    const std::optional<std::string> stored = sitename_fetch(realm);
    return stored && site ? !strequal(*stored, *site) : stored.has_value() != site.has_value();
}
