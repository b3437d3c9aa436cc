#include "smb/client.h"

#include "base/debug.h"
#include "base/util_sec.h"
#include "config/auth_info.h"
#include "config/loadparm.h"
#include "evhub/util_sock.h"
#include "smb/async_smb.h"
#include "smb/exchange.h"
#include "smb/session.h"

#include <cerrno>
#include <cstdlib>

// ---- packets as they come

int smb_incoming::read(int fd) {
    constexpr size_t header = 4, step = 0x10000;
    for (;;) {
        size_t whole = header;
        if (have_ >= header)
            whole += get_be32(bytes_.data()) & 0xFFFFFF;
        if (have_ == whole)
            return 0;
        // Memory grows with what has come, not with what was announced.
        bytes_.resize(std::min(whole, std::max(2 * have_, step)));
        const ssize_t got = recv(fd, &bytes_[have_], bytes_.size() - have_, MSG_DONTWAIT);
        if (got > 0)
            have_ += size_t(got);
        else if (got == 0)
            return EPIPE;
        else if (errno != EINTR)
            return errno;
    }
}

DATA_BLOB smb_incoming::take() {
    have_ = 0;
    return std::exchange(bytes_, {});
}

// ---- the record

cli_state *cli_initialise_ex(int signing_state) {
    if (is_setuid_root()) {
        DEBUG(0, "zeriro based programs must *NOT* be setuid root.\n");
        return nullptr;
    }
    const int configured = lp_client_signing();
    const bool allowed = (signing_state == SIGNING_UNSET ? configured : signing_state) != 0;
    const bool mandatory =
        allowed && (configured == SIGNING_REQUIRED || signing_state == SIGNING_REQUIRED);

    auto *cli = hmem_make<cli_state>(nullptr);
    cli->pid = uint16_t(sys_getpid());
    cli->use_spnego = lp_client_use_spnego();
    cli->force_dos_errors = getenv("CLI_FORCE_DOSERR");
    cli->signing = smb_signing_init(allowed, mandatory);
    cli->oplock_handler = cli_oplock_ack;
    cli->outgoing = _evhub_queue_create(cli, "cli_outgoing");
    cli->ending = _evhub_create_immediate(cli);
    return cli;
}

cli_state *cli_initialise() { return cli_initialise_ex(SIGNING_UNSET); }

void cli_nt_pipes_close(cli_state *cli) {
    while (!cli->pipe_list.empty()) {
        rpc_pipe_client *pipe = cli->pipe_list.front();
        cli->pipe_list.erase(cli->pipe_list.begin());
        hmem_free(pipe);
    }
}

void cli_shutdown(cli_state *cli) {
    if (!cli)
        return;
    if (cli->prev) {
        cli->prev->next = cli->next;
        if (cli->next)
            cli->next->prev = cli->prev;
    } else {
        while (cli->next)
            cli_shutdown(cli->next);
    }
    cli_nt_pipes_close(cli);
    if (cli->tid != 0xFFFF && cli->rw_error != CLI_RW_NO_TDIS)
        (void)cli_tdis(cli);
    cli_end_requests(cli, NT_STATUS_CONNECTION_INVALID);
    data_blob_clear(cli->out_buf);
    hmem_free(cli);
}

int cli_set_timeout(cli_state *cli, int milliseconds) {
    return std::exchange(cli->timeout, milliseconds);
}
uint16_t cli_setpid(cli_state *cli, uint16_t pid) { return std::exchange(cli->pid, pid); }
bool cli_set_case_sensitive(cli_state *cli, bool case_sensitive) {
    return std::exchange(cli->case_sensitive, case_sensitive);
}
void cli_set_port(cli_state *cli, int port) { cli->port = port; }
void cli_sockopt(cli_state *cli, const std::string &options) {
    set_socket_options(cli->fd.get(), options);
}

NTSTATUS cli_set_username(cli_state *cli, const std::string &user) {
    cli->user_name = user;
    return NT_STATUS_OK;
}
NTSTATUS cli_set_domain(cli_state *cli, const std::string &domain) {
    cli->domain = domain;
    return NT_STATUS_OK;
}
NTSTATUS cli_set_password(cli_state *cli, const secret *password) {
    cli->password = password ? std::optional(*password) : std::nullopt;
    return NT_STATUS_OK;
}

NTSTATUS cli_init_creds(cli_state *cli, const std::string &user, const std::string &domain,
                        const secret *password) {
    NTSTATUS status = cli_set_username(cli, user);
    if (status == NT_STATUS_OK)
        status = cli_set_domain(cli, domain);
    if (status != NT_STATUS_OK)
        return status;
    DEBUG(10, "cli_init_creds: user %s domain %s\n", cli->user_name.c_str(), cli->domain.c_str());
    return cli_set_password(cli, password);
}

bool cli_state_is_connected(const cli_state *cli) { return cli && cli->initialised && cli->fd; }
bool cli_ucs2(const cli_state *cli) { return cli->capabilities & CAP_UNICODE; }

// ---- multiplex ids and the numbers behind them

uint16_t cli_next_mid(cli_state *cli) {
    for (;;) {
        const uint16_t mid = cli->mid++;
        const auto has_it = [mid](const cli_exchange *exchange) { return exchange->mid == mid; };
        if (mid != 0 && mid != 0xFFFF && !cli->seqnum_list.contains(mid) &&
            std::ranges::none_of(cli->exchanges, has_it))
            return mid;
    }
}

bool cli_state_seqnum_persistent(cli_state *cli, uint16_t mid) {
    const auto entry = cli->seqnum_list.find(mid);
    return entry != cli->seqnum_list.end() && (entry->second.persistent = true);
}

bool cli_state_seqnum_remove(cli_state *cli, uint16_t mid) {
    return cli->seqnum_list.erase(mid) != 0;
}
