#include "rpc/cli_samr.h"

#include "base/debug.h"
#include "config/loadparm.h"
#include "crypto/password_hash.h"
#include "rpc/init_samr.h"

#define LOG(level, ...) DEBUG_CLASS(DEBUG_RPC_CLI, level, __VA_ARGS__)

struct password_hashes {
    hash16 nt, lm;
    bool has_nt; // else it is that of another password
    bool has_lm; // else anybody can guess it

    explicit password_hashes(const secret &password)
        : has_nt(E_md4hash(password.text(), nt.out())),
          has_lm(E_deshash(password.text(), lm.out())) {}
};

static samr_Password hash_under(const secret &key, const secret &hash) {
    hash16 out;
    E_old_pw_hash(key.bytes().first<14>(), hash.bytes().first<16>(), out.out());
    return {out};
}

// What all changes by name have in common.
static NTSTATUS new_password_for(const rpc_pipe_client *client, const std::string &user,
                                 const secret &new_password, const secret &old_password,
                                 samr_new_password &in) {
    const password_hashes before(old_password), after(new_password);
    in.server.emplace().string = client->srv_name_slash;
    in.account.string = user;
    in.lm_change = 1;
    in.lm_password.emplace(); // zeros
    in.lm_verifier.emplace();
    if (lp_client_lanman_auth() && after.has_lm && before.has_lm) {
        const NTSTATUS status = init_samr_CryptPassword(new_password, before.nt, *in.lm_password);
        if (status != NT_STATUS_OK)
            return status;
        in.lm_verifier = hash_under(after.nt, before.lm);
    }
    in.nt_verifier = hash_under(after.nt, before.nt);
    return init_samr_CryptPassword(new_password, before.nt, in.nt_password.emplace());
}

NTSTATUS rpccli_samr_chgpasswd_user2(rpc_pipe_client *client, const std::string &user,
                                     const secret &new_password, const secret &old_password) {
    LOG(10, "rpccli_samr_chgpasswd_user2\n");
    samr_ChangePasswordUser2 call;
    const NTSTATUS status = new_password_for(client, user, new_password, old_password, call.in);
    return status == NT_STATUS_OK ? rpc_call(client, ndr_table_samr, call) : status;
}

NTSTATUS rpccli_samr_chgpasswd_user3(rpc_pipe_client *client, const std::string &user,
                                     const secret &new_password, const secret &old_password,
                                     std::optional<samr_DomInfo1> &policy,
                                     std::optional<uint32_t> &reason) {
    LOG(10, "rpccli_samr_chgpasswd_user3\n");
    samr_ChangePasswordUser3 call;
    NTSTATUS status = new_password_for(client, user, new_password, old_password, call.in);
    if (status == NT_STATUS_OK)
        status = rpc_call(client, ndr_table_samr, call);
    policy = call.out.policy;
    reason = call.out.reason;
    return status;
}

NTSTATUS rpccli_samr_chgpasswd_user(rpc_pipe_client *client, const policy_handle &user,
                                    const secret &new_password, const secret &old_password) {
    LOG(10, "rpccli_samr_chgpasswd_user\n");
    const password_hashes before(old_password), after(new_password);
    if (!after.has_nt)
        return NT_STATUS_ILL_FORMED_PASSWORD;
    samr_ChangePasswordUser call;
    call.in = {.user_handle = user,
               .lm_present = 1,
               .old_lm_crypted = hash_under(after.lm, before.lm),
               .new_lm_crypted = hash_under(before.lm, after.lm),
               .nt_present = 1,
               .old_nt_crypted = hash_under(after.nt, before.nt),
               .new_nt_crypted = hash_under(before.nt, after.nt),
               .cross1_present = 1,
               .nt_cross = hash_under(before.lm, after.nt),
               .cross2_present = 1,
               .lm_cross = hash_under(before.nt, after.lm)};
    return rpc_call(client, ndr_table_samr, call);
}

NTSTATUS rpccli_samr_chng_pswd_auth_crap(rpc_pipe_client *client, const std::string &user,
                                         const secret &new_nt_password, const secret &old_nt_hash,
                                         const secret &new_lm_password, const secret &old_lm_hash) {
    LOG(10, "rpccli_samr_chng_pswd_auth_crap\n");
    if (new_nt_password.size() != 516 || new_lm_password.size() != 516 ||
        old_nt_hash.size() != 16 || old_lm_hash.size() != 16)
        return NT_STATUS_INVALID_PARAMETER;
    samr_ChangePasswordUser2 call;
    call.in.server.emplace().string = client->srv_name_slash;
    call.in.account.string = user;
    call.in.nt_password = {new_nt_password};
    call.in.nt_verifier = {old_nt_hash};
    call.in.lm_change = 1;
    call.in.lm_password = {new_lm_password};
    call.in.lm_verifier = {old_lm_hash};
    return rpc_call(client, ndr_table_samr, call);
}

NTSTATUS rpccli_try_samr_connects(rpc_pipe_client *client, uint32_t access_mask,
                                  policy_handle &handle) {
    constexpr uint32_t client_version = 2;
    const std::string &server = client->srv_name_slash;
    NTSTATUS status;
    auto succeeds = [&](auto &call) {
        status = rpc_call(client, ndr_table_samr, call);
        if (status == NT_STATUS_OK)
            handle = call.out.connect_handle;
        return status == NT_STATUS_OK;
    };
    samr_Connect5 newest;
    newest.in = {server, access_mask, 1, {{client_version, 0}}};
    samr_Connect4 newer;
    newer.in = {server, client_version, access_mask};
    samr_Connect2 oldest;
    oldest.in = {server, access_mask};
    succeeds(newest) || succeeds(newer) || succeeds(oldest);
    return status;
}

void get_query_dispinfo_params(int n, uint32_t &max_entries, uint32_t &max_size) {
    static constexpr struct {
        uint32_t entries, size;
    } steps[] = {{512, 16383}, {1024, 32766}, {2048, 65532}, {4096, 131064}, {4096, 131071}};
    const auto &step = steps[n >= 0 && size_t(n) < std::size(steps) ? n : std::size(steps) - 1];
    max_entries = step.entries;
    max_size = step.size;
}
