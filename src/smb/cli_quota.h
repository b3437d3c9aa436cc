#pragma once
// How much of the disk users may fill. The quotas of users lie in a file of the share:
//
//     uint16_t fnum;
//     status = cli_get_quota_handle(cli, fnum);
//     cli_list_user_quota(cli, fnum, quotas);
//     cli_close(cli, fnum);
#include "base/dom_sid.h"
#include "smb/client.h"

enum SMB_QUOTA_TYPE : uint32_t {
    QUOTA_TYPE_FS = 1,   // what holds for everybody without a record
    QUOTA_TYPE_USER = 2, // one user
};
enum : uint32_t { // quota_flags, of QUOTA_TYPE_FS only
    QUOTAS_ENABLED = 0x01,
    QUOTAS_DENY_DISK = 0x02,
    QUOTAS_LOG_THRESHOLD = 0x10,
    QUOTAS_LOG_LIMIT = 0x20,
};
constexpr uint64_t NO_QUOTA_LIMIT = ~uint64_t{0};

struct SMB_NTQUOTA_STRUCT {
    SMB_QUOTA_TYPE qtype = QUOTA_TYPE_USER;
    uint64_t used_space = 0, soft_limit = 0, hard_limit = 0; // bytes
    uint32_t quota_flags = 0;
    dom_sid sid = {};
};
using SMB_NTQUOTA_LIST = std::vector<SMB_NTQUOTA_STRUCT>; // the newest first

NTSTATUS cli_get_quota_handle(cli_state *cli, uint16_t &fnum);
// True without a record: the answer had another length.
bool cli_get_fs_quota_info(cli_state *cli, uint16_t fnum, std::optional<SMB_NTQUOTA_STRUCT> &quota);
bool cli_set_fs_quota_info(cli_state *cli, uint16_t fnum, const SMB_NTQUOTA_STRUCT &quota);
bool cli_get_user_quota(cli_state *cli, uint16_t fnum, SMB_NTQUOTA_STRUCT &quota); // of quota.sid
bool cli_set_user_quota(cli_state *cli, uint16_t fnum, const SMB_NTQUOTA_STRUCT &quota);
bool cli_list_user_quota(cli_state *cli, uint16_t fnum, SMB_NTQUOTA_LIST &quotas);
inline void free_ntquota_list(SMB_NTQUOTA_LIST &quotas) { quotas = {}; }

// One record as it travels, and the place of the next, 0 behind the last one.
bool parse_quota_record(std::span<const uint8_t> data, uint32_t &next, SMB_NTQUOTA_STRUCT &quota);

// For people, on standard output. Without a function a SID is its own name.
using quota_sid_fn = std::function<std::string(const dom_sid &sid, bool numeric)>;
void dump_ntquota(const SMB_NTQUOTA_STRUCT &quota, bool verbose, bool numeric,
                  const quota_sid_fn &name = nullptr);
void dump_ntquota_list(const SMB_NTQUOTA_LIST &quotas, bool verbose, bool numeric,
                       const quota_sid_fn &name = nullptr);
std::string quota_str_static(uint64_t value, bool special, bool numeric);
