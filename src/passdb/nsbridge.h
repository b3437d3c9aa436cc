#pragma once
// The calls of the account database to the name-service bridge and to the name-service cache.
// The account database asks neither of them: each call refuses, or does nothing, at once.
#include "base/dom_sid.h"
#include "base/nterr.h"
#include "config/username.h"

#include <cstdint>
#include <cstdlib>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// While one lives, the system's own name service does not ask the bridge back.
class no_nsbridged {
  public:
    no_nsbridged() {
        const char *value = getenv("_NO_NSBRIDGED");
        outer_ = value && std::string_view(value) == "1";
        setenv("_NO_NSBRIDGED", "1", 1);
    }
    ~no_nsbridged() {
        if (!outer_)
            setenv("_NO_NSBRIDGED", "0", 1);
    }
    no_nsbridged(const no_nsbridged &) = delete;
    no_nsbridged &operator=(const no_nsbridged &) = delete;

  private:
    bool outer_;
};

inline void smb_nscd_flush_user_cache() {}
inline void smb_nscd_flush_group_cache() {}

inline std::optional<unix_user> nsbridge_getpwnam(const std::string &) { return {}; }
inline std::optional<unix_user> nsbridge_getpwsid(const dom_sid &) { return {}; }
inline bool nsbridge_lookup_name(const std::string &, const std::string &, dom_sid &,
                                 lsa_SidType &) {
    return false;
}
inline bool nsbridge_lookup_sid(const dom_sid &, std::string &, std::string &, lsa_SidType &) {
    return false;
}
inline bool nsbridge_lookup_rids(const dom_sid &, const std::vector<uint32_t> &, std::string &,
                                 std::vector<std::string> &, std::vector<lsa_SidType> &) {
    return false;
}
inline bool nsbridge_ping() { return false; }
inline bool nsbridge_sid_to_uid(const dom_sid &, uid_t &) { return false; }
inline bool nsbridge_uid_to_sid(dom_sid &, uid_t) { return false; }
inline bool nsbridge_sid_to_gid(const dom_sid &, gid_t &) { return false; }
inline bool nsbridge_gid_to_sid(dom_sid &, gid_t) { return false; }
inline bool nsbridge_allocate_uid(uid_t &) { return false; }
inline bool nsbridge_allocate_gid(gid_t &) { return false; }
inline bool nsbridge_get_groups(const std::string &, std::vector<gid_t> &) { return false; }
inline bool nsbridge_get_sid_aliases(const dom_sid &, const std::vector<dom_sid> &,
                                     std::vector<uint32_t> &) {
    return false;
}
inline nsbcErr nsbr_is_trusted_domain(const std::string &) { return NSBC_ERR_UNKNOWN_FAILURE; }
