#include "smb/cli_quota.h"

#include "base/debug.h"
#include "ndr/ndr_sid.h"
#include "security/util_sid.h"
#include "smb/file.h"
#include "smb/fsinfo.h"
#include "smb/trans2.h"
#include "text/display.h"

NTSTATUS cli_get_quota_handle(cli_state *cli, uint16_t &fnum) {
    constexpr uint32_t READ_AND_WRITE = 3, OPEN_EXISTING = 1;
    return cli_ntcreate(cli,
                        {.name = "\\$Extend\\$Quota:$Q:$INDEX_ALLOCATION",
                         .create_flags = 0x16,
                         .desired_access = 0x2019F,
                         .share_access = READ_AND_WRITE,
                         .create_disposition = OPEN_EXISTING,
                         .security_flags = 3},
                        fnum);
}

// ---- the file system

constexpr uint16_t FS_QUOTA_INFORMATION = 0x3EE;

bool cli_get_fs_quota_info(cli_state *cli, uint16_t, std::optional<SMB_NTQUOTA_STRUCT> &quota) {
    DATA_BLOB octets;
    quota.reset();
    if (!cli_get_fs_info(cli, FS_QUOTA_INFORMATION, octets))
        return false;
    const le_view data{octets};
    if (data.size() >= 48)
        quota = {.qtype = QUOTA_TYPE_FS,
                 .soft_limit = data.u64(24),
                 .hard_limit = data.u64(32),
                 .quota_flags = data.u16(40)};
    return true;
}

bool cli_set_fs_quota_info(cli_state *cli, uint16_t fnum, const SMB_NTQUOTA_STRUCT &quota) {
    trans2_call call{.setup = TRANS2_SETFSINFO,
                     .params = file_params(fnum, FS_QUOTA_INFORMATION),
                     .max_params = 0};
    call.data.zeros(24).u64(quota.soft_limit).u64(quota.hard_limit);
    call.data.u16(uint16_t(quota.quota_flags)).zeros(6);
    trans_reply ignored;
    return cli_trans2(cli, call, ignored);
}

// ---- users

constexpr size_t RECORD = 40; // and then the SID

bool parse_quota_record(std::span<const uint8_t> octets, uint32_t &next,
                        SMB_NTQUOTA_STRUCT &quota) {
    const le_view data{octets};
    const uint32_t follows = data.u32(0), sid_size = data.u32(4);
    const auto wire_sid = data.part(RECORD, sid_size);
    dom_sid sid;
    if (data.size() < RECORD || wire_sid.size() != sid_size || !sid_parse(wire_sid, sid) ||
        (follows != 0 && follows < RECORD + sid_size))
        return false;
    next = follows;
    quota = {.qtype = QUOTA_TYPE_USER,
             .used_space = data.u64(16),
             .soft_limit = data.u64(24),
             .hard_limit = data.u64(32),
             .sid = sid};
    return true;
}

static DATA_BLOB wire_form(const dom_sid &sid) {
    DATA_BLOB octets(ndr_size_dom_sid(sid));
    sid_linearize(octets, sid);
    return octets;
}

enum : uint16_t { NT_TRANSACT_GET_USER_QUOTA = 7, NT_TRANSACT_SET_USER_QUOTA = 8 };
enum : uint16_t { QUOTA_CONTINUE = 0x0000, QUOTA_FROM_START = 0x0100, QUOTA_FOR_SID = 0x0101 };

// The server's errors are no failure here: cli_is_error tells them.
static bool ask_quotas(cli_state *cli, const smb_writer &params, std::span<const uint8_t> data,
                       uint32_t max_data, trans_reply &reply) {
    if (!cli_send_trans(cli, {.command = SMBnttrans,
                              .function = NT_TRANSACT_GET_USER_QUOTA,
                              .setup = {NT_TRANSACT_GET_USER_QUOTA},
                              .params = params,
                              .data = data,
                              .max_params = 4,
                              .max_data = max_data})) {
        DEBUG(1, "Failed to send NT_TRANSACT_GET_USER_QUOTA\n");
        return false;
    }
    if (!cli_receive_trans(cli, reply)) {
        DEBUG(1, "Failed to recv NT_TRANSACT_GET_USER_QUOTA\n");
        return false;
    }
    return true;
}

bool cli_get_user_quota(cli_state *cli, uint16_t fnum, SMB_NTQUOTA_STRUCT &quota) {
    const DATA_BLOB sid = wire_form(quota.sid);
    const uint32_t list_size = uint32_t(8 + sid.size());
    smb_writer params, data;
    params.u16(fnum).u16(QUOTA_FOR_SID).u32(list_size).u32(0).u32(list_size);
    data.u32(0).u32(uint32_t(sid.size())).raw(sid);
    trans_reply reply;
    if (!ask_quotas(cli, params, data, 112, reply) || cli_is_error(cli))
        return false;
    if (reply.params.size() < 4 || reply.data.size() < 8) {
        DEBUG(0, "Got INVALID NT_TRANSACT_GET_USER_QUOTA reply.\n");
        return cli_bad_reply(cli);
    }
    uint32_t next;
    return parse_quota_record(reply.data, next, quota) || cli_bad_reply(cli);
}

bool cli_set_user_quota(cli_state *cli, uint16_t fnum, const SMB_NTQUOTA_STRUCT &quota) {
    const DATA_BLOB sid = wire_form(quota.sid);
    smb_writer params, data;
    params.u16(fnum);
    data.u32(0).u32(uint32_t(sid.size())).u64(0);
    data.u64(quota.used_space).u64(quota.soft_limit).u64(quota.hard_limit).raw(sid);
    data.zeros(112 - data.size()); // the longest SID has 68 bytes
    if (!cli_send_trans(cli, {.command = SMBnttrans,
                              .function = NT_TRANSACT_SET_USER_QUOTA,
                              .setup = {NT_TRANSACT_SET_USER_QUOTA},
                              .params = params,
                              .data = data})) {
        DEBUG(1, "Failed to send NT_TRANSACT_SET_USER_QUOTA\n");
        return false;
    }
    trans_reply ignored;
    if (!cli_receive_trans(cli, ignored)) {
        DEBUG(1, "NT_TRANSACT_SET_USER_QUOTA failed\n");
        return false;
    }
    return !cli_is_error(cli);
}

// False: the listing ends here, since no record came or a damaged one.
static bool append_quotas(std::span<const uint8_t> data, SMB_NTQUOTA_LIST &quotas) {
    constexpr size_t header = 8;
    if (data.size() < header)
        return false;
    uint32_t next = 0;
    do {
        SMB_NTQUOTA_STRUCT quota;
        data = data.subspan(next);
        if (!parse_quota_record(data, next, quota)) {
            DEBUG(1, "Failed to parse the quota record\n");
            return false;
        }
        quotas.push_back(quota);
    } while (next != 0 && next + header <= data.size());
    return true;
}

bool cli_list_user_quota(cli_state *cli, uint16_t fnum, SMB_NTQUOTA_LIST &quotas) {
    constexpr size_t most = 16 << 20; // bytes of replies
    quotas.clear();
    SMB_NTQUOTA_LIST found;
    size_t received = 0;
    for (uint16_t operation = QUOTA_FROM_START;; operation = QUOTA_CONTINUE) {
        const smb_writer params = smb_writer().u16(fnum).u16(operation).zeros(12);
        trans_reply reply;
        if (!ask_quotas(cli, params, {}, 2048, reply)) {
            if (operation == QUOTA_FROM_START || !cli->fd)
                return false;
            break;
        }
        received += reply.data.size();
        if (cli_is_error(cli) || received > most)
            return false;
        if (!append_quotas(reply.data, found))
            break;
    }
    quotas.assign(found.rbegin(), found.rend());
    return true;
}

// ---- for people

std::string quota_str_static(uint64_t value, bool special, bool numeric) {
    return special && !numeric && value == NO_QUOTA_LIMIT ? "NO LIMIT" : std::to_string(value);
}

void dump_ntquota(const SMB_NTQUOTA_STRUCT &quota, bool verbose, bool numeric,
                  const quota_sid_fn &name) {
    const std::string used = quota_str_static(quota.used_space, false, numeric),
                      soft = quota_str_static(quota.soft_limit, true, numeric),
                      hard = quota_str_static(quota.hard_limit, true, numeric);
    const auto flag = [&](uint32_t any) { return quota.quota_flags & any ? "On" : "Off"; };
    if (quota.qtype == QUOTA_TYPE_FS) {
        d_printf("File System QUOTAS:\n");
        d_printf("Limits:\n");
        d_printf(" Default Soft Limit: %15s\n", soft.c_str());
        d_printf(" Default Hard Limit: %15s\n", hard.c_str());
        d_printf("Quota Flags:\n");
        d_printf(" Quotas Enabled: %s\n", flag(QUOTAS_ENABLED | QUOTAS_DENY_DISK));
        d_printf(" Deny Disk:      %s\n", flag(QUOTAS_DENY_DISK));
        d_printf(" Log Soft Limit: %s\n", flag(QUOTAS_LOG_THRESHOLD));
        d_printf(" Log Hard Limit: %s\n", flag(QUOTAS_LOG_LIMIT));
    } else if (quota.qtype == QUOTA_TYPE_USER) {
        const std::string user = name ? name(quota.sid, numeric) : sid_string_hmem(quota.sid);
        if (verbose) {
            d_printf("Quotas for User: %s\n", user.c_str());
            d_printf("Used Space: %15s\n", used.c_str());
            d_printf("Soft Limit: %15s\n", soft.c_str());
            d_printf("Hard Limit: %15s\n", hard.c_str());
        } else {
            d_printf("%-30s: ", user.c_str());
            d_printf("%15s/", used.c_str());
            d_printf("%15s/", soft.c_str());
            d_printf("%15s\n", hard.c_str());
        }
    } else {
        d_printf("dump_ntquota() invalid qtype(%d)\n", int(quota.qtype));
    }
}

void dump_ntquota_list(const SMB_NTQUOTA_LIST &quotas, bool verbose, bool numeric,
                       const quota_sid_fn &name) {
    for (const SMB_NTQUOTA_STRUCT &quota : quotas)
        dump_ntquota(quota, verbose, numeric, name);
}
