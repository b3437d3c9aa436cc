#include "smb/cli_dfs.h"

#include "base/debug.h"
#include "config/loadparm.h"
#include "smb/cli_info.h"
#include "smb/connect.h"
#include "smb/encryption.h"
#include "smb/fsinfo.h"
#include "smb/session.h"
#include "smb/trans2.h"
#include "text/charcnv.h"
#include "text/clean_name.h"
#include "text/display.h"
#include "text/util_str.h"

#include <memory>
#include <tuple>

namespace {
class hop_limit { // servers may refer to each other for ever
  public:
    bool next() { return --left_ >= 0; }
    bool passed() const { return left_ < 0; }

  private:
    int left_ = 8;
};
} // namespace

static cli_state *find_or_connect(cli_state *referring, const std::string &server,
                                  const std::string &share, const user_auth_info *auth,
                                  const cli_cm_options &options, hop_limit &hops);

// ---- paths

constexpr char SEPARATORS[] = "\\/";

void dfs_path_split(const std::string &path, std::string &server, std::string &share,
                    std::string &extra_path) {
    server = share = extra_path = "";
    const size_t server_end = path.find('\\', 1);
    if (!path.starts_with('\\') || server_end == path.npos)
        return;
    const size_t share_end = std::min(strstr_m(path, "\\", server_end + 1), path.size());
    server = path.substr(1, server_end - 1);
    share = path.substr(server_end + 1, share_end - server_end - 1);
    if (share_end < path.size())
        extra_path = path.substr(share_end + 1);
}

std::string dfs_clean_path(std::string path) {
    path.erase(0, path.find_first_not_of(SEPARATORS));
    if (const size_t wildcard = path.find_first_of("*?"); wildcard != path.npos) {
        path.resize(wildcard);
        path.resize(std::min(last_separator(path), path.size()));
    }
    return without_last_separator(path);
}

static char separator_of(const cli_state *cli) {
    return cli->posix_capabilities & CIFS_UNIX_POSIX_PATHNAMES_CAP ? '/' : '\\';
}

static std::string full_path(const cli_state *cli, const std::string &path) {
    const char separator = separator_of(cli);
    return separator + cli->dest_host + separator + cli->share + separator +
           path.substr(std::min(path.find_first_not_of(SEPARATORS), path.size()));
}

// What the referral does not cover of a path on `from`, below the directory that it names.
static std::string path_below(const cli_state *from, std::string rest, const cli_state *to,
                              const std::string &directory) {
    const char separator = separator_of(to);
    std::string path = without_last_separator(directory);
    string_replace(path, '\\', separator);
    if (separator_of(from) != separator)
        string_replace(rest, separator_of(from), separator);
    if (!path.empty() && !rest.empty() && rest.find_first_of(SEPARATORS) != 0)
        path += separator;
    return path + rest;
}

// ---- referrals

bool read_referrals(std::span<const uint8_t> data, std::vector<CLIENT_DFS_REFERRAL> &referrals) {
    constexpr size_t smallest = 18;
    const le_view all{data};
    size_t at = 8, texts = 0;
    for (size_t left = all.u16(2); left > 0; left--) {
        const le_view entry{at < data.size() ? data.subspan(at) : std::span<const uint8_t>()};
        const size_t size = entry.u16(2), path_at = entry.u16(16);
        if (entry.size() < smallest || size < smallest)
            return false;
        if (entry.u16(0) == 3) {
            CLIENT_DFS_REFERRAL referral{entry.u16(8), entry.u16(10)};
            if (path_at >= entry.size() ||
                pull_ucs2_base_hmem(nullptr, referral.dfspath, entry.bytes.subspan(path_at),
                                    STRFLAG_TERMINATE | STRFLAG_NOALIGN) == 0)
                return false;
            texts += referral.dfspath.size();
            if (texts > 2 * data.size()) // all of them point to the same
                return false;
            referrals.push_back(std::move(referral));
        }
        at += size;
    }
    return true;
}

bool cli_dfs_get_referral(cli_state *cli, const std::string &path,
                          std::vector<CLIENT_DFS_REFERRAL> &referrals, size_t &consumed) {
    constexpr uint16_t TRANS2_GET_DFS_REFERRAL = 0x10, NEWEST_FORM = 3;
    referrals.clear();
    consumed = 0;
    trans2_call call{.setup = TRANS2_GET_DFS_REFERRAL,
                     .params = smb_writer().u16(NEWEST_FORM),
                     .max_data = cli->max_buffer_size};
    append_wire_string(call.params, cli_ucs2(cli), path);
    trans_reply reply;
    if (!cli_trans2(cli, call, reply))
        return false;
    // It counts the bytes of the path in UTF-16, whatever was sent.
    std::u16string wide;
    std::string spoken_of;
    if (reply.data.size() < 4 || !push_ucs2_hmem(wide, path) ||
        !pull_ucs2_hmem(spoken_of, std::u16string_view(wide).substr(
                                       0, size_t{le_view{reply.data}.u16(0)} / 2)) ||
        spoken_of.empty())
        return cli_bad_reply(cli);
    consumed = spoken_of.size();
    return read_referrals(reply.data, referrals) || cli_bad_reply(cli);
}

// ---- following them

static bool resolve(const std::string &mount_point, const user_auth_info *auth, cli_state *root,
                    const std::string &path, cli_state *&target, std::string &target_path,
                    hop_limit &hops) {
    const auto found = [&](cli_state *cli, const std::string &there) {
        target_path = cli->dfs_root ? full_path(cli, there) : there;
        target = cli;
        return true;
    };
    if (!root->dfs_root)
        return found(root, path);

    const std::string cleaned = full_path(root, dfs_clean_path(path));
    stat_ex ignored;
    uint32_t attributes;
    root->in_buf.clear(); // an older reply says nothing about this path
    if (cli_qpathinfo_basic(root, cleaned, ignored, attributes))
        return found(root, path);
    const smb_view reply = cli_reply(root);
    if (~reply.flags2 & 0xC000) // status and texts of the newest kind
        return false;
    if (reply.status == NT_STATUS_OBJECT_NAME_NOT_FOUND)
        return found(root, path);
    if (reply.status != NT_STATUS_PATH_NOT_COVERED)
        return false;

    const cli_cm_options options{.force_encryption = root->trans_enc != nullptr,
                                 .max_protocol = root->protocol};
    cli_state *ipc = find_or_connect(root, root->dest_host, "IPC$", auth, options, hops);
    std::vector<CLIENT_DFS_REFERRAL> referrals;
    size_t consumed;
    if (!ipc || !cli_dfs_get_referral(ipc, cleaned, referrals, consumed) || referrals.empty())
        return false;
    std::string server, share, extra_path;
    dfs_path_split(referrals[0].dfspath, server, share, extra_path);
    if (server.empty() || share.empty() || !hops.next())
        return false;

    std::string covered = full_path(root, path);
    consumed = std::min(consumed, covered.size());
    cli_state *next = find_or_connect(root, server, share, auth, options, hops);
    if (!next) {
        d_printf("Unable to follow dfs referral [\\%s\\%s]\n", server.c_str(), share.c_str());
        return false;
    }
    const std::string rest = path_below(root, covered.substr(consumed), next, extra_path);
    covered.resize(consumed);
    if (covered.find_first_of(SEPARATORS) != 0) {
        d_printf("cli_resolve_path: dfs_path (%s) not in correct format.\n", covered.c_str());
        return false;
    }
    const size_t host_end = covered.find_first_of(SEPARATORS, 2);
    if (host_end == covered.npos)
        return false;
    const std::string new_mount_point = mount_point + "\\" + covered.substr(host_end + 1);
    next->dfs_mountpoint = clean_name(new_mount_point);

    if (rest != "\\" && rest != "/") { // there may be a referral from there on
        if (resolve(new_mount_point, auth, next, rest, target, target_path, hops))
            return true;
        if (hops.passed())
            return false;
    }
    return found(next, rest);
}

bool cli_resolve_path(const std::string &mount_point, const user_auth_info *auth, cli_state *root,
                      const std::string &path, cli_state *&target, std::string &target_path) {
    hop_limit hops;
    return root && resolve(mount_point, auth, root, path, target, target_path, hops);
}

// ---- connections

bool cli_check_msdfs_proxy(cli_state *cli, const std::string &share, std::string &new_server,
                           std::string &new_share, bool force_encryption, const std::string &user,
                           const secret *password) {
    if (!cli || share.empty() || strequal(share, "IPC$"))
        return false;
    const auto tree = [](cli_state *of) {
        return std::tie(of->tid, of->share, of->device, of->dfs_root);
    };
    const std::tuple<uint16_t, std::string, std::string, bool> before = tree(cli);
    std::vector<CLIENT_DFS_REFERRAL> referrals;
    size_t consumed;
    bool told = false;
    if (cli_tcon_andx(cli, "IPC$", "IPC", nullptr) == NT_STATUS_OK) {
        told = (!force_encryption || cli_cm_force_encryption(cli, user, password, lp_workgroup(),
                                                             "IPC$") == NT_STATUS_OK) &&
               cli_dfs_get_referral(cli, "\\" + cli->dest_host + "\\" + share, referrals, consumed);
        told = cli_tdis(cli) && told;
    }
    tree(cli) = before;
    if (!told || referrals.empty())
        return false;
    std::string server, other, extra_path;
    dfs_path_split(referrals[0].dfspath, server, other, extra_path);
    if (server.empty() || other.empty() ||
        (strequal(server, cli->dest_host) && strequal(other, share)))
        return false;
    new_server = server;
    new_share = other;
    return true;
}

static void print_failed_step(cli_step step, const cli_state *cli, const nmb_name &called,
                              NTSTATUS status) {
    if (step == cli_step::connect)
        d_printf("Connection to %s failed (Error %s)\n", cli->dest_host.c_str(),
                 nt_errstr(status).c_str());
    else if (step == cli_step::session)
        d_printf("session request to %s failed (%s)\n", called.name.c_str(),
                 cli_errstr(cli).c_str());
    else
        d_printf("protocol negotiation failed: %s\n", nt_errstr(status).c_str());
}

// As nobody, if need be: user and password are empty then.
static bool log_on(cli_state *cli, std::string &user, secret &password) {
    if (cli_session_setup(cli, user, &password, lp_workgroup()) == NT_STATUS_OK)
        return true;
    const std::string reason = cli_errstr(cli);
    const NTSTATUS status = cli_nt_error(cli);
    if (password.empty() && !user.empty() && !cli->use_kerberos &&
        cli_session_setup(cli, "", &password, "") == NT_STATUS_OK) {
        d_printf("Anonymous login successful\n");
        user.clear();
        return true;
    }
    d_printf("session setup failed: %s\n", reason.c_str());
    if (status == NT_STATUS_MORE_PROCESSING_REQUIRED)
        d_printf("did you forget to run kinit?\n");
    return false;
}

static void show_server(const cli_state *cli) {
    if (!cli->server_domain.empty())
        DEBUG(0, "Domain=[%s] OS=[%s] Server=[%s]\n", cli->server_domain.c_str(),
              cli->server_os.c_str(), cli->server_lanman.c_str());
    else if (!cli->server_os.empty() || !cli->server_lanman.empty())
        DEBUG(0, "OS=[%s] Server=[%s]\n", cli->server_os.c_str(), cli->server_lanman.c_str());
}

static cli_state *connect_to(std::string server, std::string share, const user_auth_info &auth,
                             cli_cm_options options, hop_limit &hops) {
    std::string called;
    if (share.starts_with('\\')) {
        const size_t end = share.find('\\', 2);
        if (!share.starts_with("\\\\") || end == share.npos)
            return nullptr;
        called = share.substr(2, end - 2);
        share.erase(0, end + 1);
        if (server.empty())
            server = called;
    }
    cli_state *made;
    const NTSTATUS status = cli_start_connection(
        made, {.host = server,
               .port = options.port,
               .signing = auth.signing_state,
               .flags = (auth.use_kerberos ? CLI_CONN_USE_KERBEROS : 0u) |
                        (auth.fallback_after_kerberos ? CLI_CONN_KRB_FALLBACK : 0u) |
                        (auth.use_ccache ? CLI_CONN_USE_CCACHE : 0u),
               .called = called,
               .name_type = options.name_type,
               .max_protocol = options.max_protocol ? options.max_protocol : int{PROTOCOL_NT1},
               .timeout = 20000,
               .failed = print_failed_step});
    if (status == NT_STATUS_NO_MEMORY)
        d_printf("Connection to %s failed\n", server.c_str());
    if (status != NT_STATUS_OK)
        return nullptr;
    std::unique_ptr<cli_state, decltype(&cli_shutdown)> cli(made, cli_shutdown);

    std::string user = auth.username;
    secret password = auth.password;
    if (!log_on(made, user, password))
        return nullptr;
    if (const NTSTATUS kept = cli_init_creds(made, user, lp_workgroup(), &password);
        kept != NT_STATUS_OK) {
        DEBUG(10, "cli_init_creds() failed: %s\n", nt_errstr(kept).c_str());
        return nullptr;
    }
    if (options.show_details)
        show_server(made);
    DEBUG(4, " session setup ok\n");

    std::string new_server, new_share;
    if (made->capabilities & CAP_DFS &&
        cli_check_msdfs_proxy(made, share, new_server, new_share, options.force_encryption, user,
                              &password)) {
        cli.reset();
        options.show_details = false;
        return hops.next() ? connect_to(new_server, new_share, auth, options, hops) : nullptr;
    }
    if (cli_tcon_andx(made, share, "?????", &password) != NT_STATUS_OK) {
        d_printf("tree connect failed: %s\n", cli_errstr(made).c_str());
        return nullptr;
    }
    if (options.force_encryption &&
        cli_cm_force_encryption(made, user, &password, lp_workgroup(), share) != NT_STATUS_OK)
        return nullptr;
    DEBUG(4, " tconx ok\n");
    return cli.release();
}

cli_state *do_connect(const std::string &server, const std::string &share,
                      const user_auth_info &auth, const cli_cm_options &options) {
    hop_limit hops;
    return connect_to(server, share, auth, options, hops);
}

static cli_state *find_connection(cli_state *referring, const std::string &server,
                                  const std::string &share, bool encrypted) {
    const auto leads_there = [&](const cli_state *cli) {
        return cli->fd && (!encrypted || cli_encryption_on(cli)) &&
               strequal(cli->dest_host, server) && strequal(cli->share, share);
    };
    for (cli_state *cli = referring; cli; cli = cli->prev)
        if (leads_there(cli))
            return cli;
    for (cli_state *cli = referring; cli; cli = cli->next)
        if (leads_there(cli))
            return cli;
    return nullptr;
}

static cli_state *find_or_connect(cli_state *referring, const std::string &server,
                                  const std::string &share, const user_auth_info *auth,
                                  const cli_cm_options &options, hop_limit &hops) {
    if (cli_state *cli = find_connection(referring, server, share, options.force_encryption))
        return cli;
    if (!auth) {
        d_printf("cli_cm_open() Unable to open connection [\\%s\\%s] without auth info\n",
                 server.c_str(), share.c_str());
        return nullptr;
    }
    cli_state *cli = connect_to(server, share, *auth, options, hops);
    if (!cli || !referring)
        return cli;
    cli_state *last = referring;
    while (last->next)
        last = last->next;
    last->next = cli;
    cli->prev = last;
    unix_extensions extensions;
    if (referring->posix_capabilities != 0 &&
        cli_unix_extensions_version(cli, extensions) == NT_STATUS_OK)
        (void)cli_set_unix_extensions_capabilities(cli, extensions);
    return cli;
}

cli_state *cli_cm_open(cli_state *referring, const std::string &server, const std::string &share,
                       const user_auth_info *auth, const cli_cm_options &options) {
    hop_limit hops;
    return find_or_connect(referring, server, share, auth, options, hops);
}

void cli_cm_display(const cli_state *cli) {
    for (int i = 0; cli; cli = cli->next, i++)
        d_printf("%d:\tserver=%s, share=%s\n", i, cli->dest_host.c_str(), cli->share.c_str());
}
