#pragma once
// Shares on several servers that look like one (DFS): where a path really lies, and the connections
// that lead there. They hang behind the first one and go with it.
#include "config/auth_info.h"
#include "smb/client.h"

struct CLIENT_DFS_REFERRAL {
    uint32_t proximity = 0, ttl = 0;
    std::string dfspath = {}; // "\SERVER\SHARE", maybe with a path behind it
};
// Who serves this path; `consumed` are the bytes of it that the answer speaks of.
bool cli_dfs_get_referral(cli_state *cli, const std::string &path,
                          std::vector<CLIENT_DFS_REFERRAL> &referrals, size_t &consumed);

// The connection to use for a path of the root's share, and the path to use there.
bool cli_resolve_path(const std::string &mount_point, const user_auth_info *auth, cli_state *root,
                      const std::string &path, cli_state *&target, std::string &target_path);

struct cli_cm_options {
    bool show_details = false, force_encryption = false;
    int max_protocol = PROTOCOL_NONE; // none: the newest
    int port = 0, name_type = NBT_NAME_SERVER;
};
// A connection that is there already and not lost, or a new one; null, after a message, when there
// is none.
cli_state *cli_cm_open(cli_state *referring, const std::string &server, const std::string &share,
                       const user_auth_info *auth, const cli_cm_options &options = {});
void cli_cm_display(const cli_state *cli);

// A new connection. The share may name its server: "\\SERVER\SHARE".
cli_state *do_connect(const std::string &server, const std::string &share,
                      const user_auth_info &auth, const cli_cm_options &options = {});
// Does the share only stand for one elsewhere?
bool cli_check_msdfs_proxy(cli_state *cli, const std::string &share, std::string &new_server,
                           std::string &new_share, bool force_encryption, const std::string &user,
                           const secret *password);

// ---- the pieces

bool read_referrals(std::span<const uint8_t> data, std::vector<CLIENT_DFS_REFERRAL> &referrals);
void dfs_path_split(const std::string &path, std::string &server, std::string &share,
                    std::string &extra_path);
std::string dfs_clean_path(std::string path); // the part of a pattern that names one file
