// Files: names and attributes, locks, listings, descriptors, quotas.
#include "security/util_sid.h"
#include "smb/cli_file_control.h"
#include "smb/cli_info.h"
#include "smb/cli_list.h"
#include "smb/cli_lock.h"
#include "smb/cli_path.h"
#include "smb/cli_posix.h"
#include "smb/cli_quota.h"
#include "smb/cli_secdesc.h"
#include "smb/operation_rows.h"

using namespace rows;

// ---- records, in the order in which the functions tell them

static std::string field(const stream_struct &stream) {
    return fields(stream.size, stream.alloc_size, stream.name);
}
static std::string field(const ea_struct &ea) {
    return fields(ea.flags, ea.name, std::span<const uint8_t>(ea.value));
}
static std::string field(const notify_change &change) { return fields(change.action, change.name); }
static std::string field(const cli_file_info &entry) {
    return fields(entry.size, entry.mode, entry.mtime.tv_sec, entry.atime.tv_sec,
                  entry.ctime.tv_sec, entry.name, entry.short_name);
}
static std::string field(const disk_attributes &disk) {
    return fields(disk.block_size, disk.total, disk.free);
}
static std::string field(const stat_ex &status) { // those that a server tells
    return fields(status.size, status.blocks, status.ctime.tv_sec, status.atime.tv_sec,
                  status.mtime.tv_sec, status.uid, status.gid, status.mode, status.ino,
                  status.nlink);
}

static std::string field(const SMB_NTQUOTA_STRUCT &quota) {
    return fields(uint32_t(quota.qtype), quota.used_space, quota.soft_limit, quota.hard_limit,
                  quota.quota_flags,
                  quota.qtype == QUOTA_TYPE_USER ? sid_string_hmem(quota.sid) : "");
}
static void take(const arguments &args, size_t &next, dom_sid &sid) {
    string_to_sid(sid, args.text(next++));
}
static void take(const arguments &args, size_t &next, SMB_NTQUOTA_STRUCT &quota) {
    quota.qtype = SMB_QUOTA_TYPE(args.number(next++));
    take_all(args, next, quota.used_space, quota.soft_limit, quota.hard_limit, quota.quota_flags,
             quota.sid);
}

// ---- what differs from the functions

static NTSTATUS notify(cli_state *cli, uint16_t fnum, uint32_t buffer_size,
                       uint32_t completion_filter, bool recursive,
                       std::vector<notify_change> &changes) {
    return cli_sync_with(cli, cli_notify_send, cli_into(cli_notify_recv, changes), fnum,
                         buffer_size, completion_filter, recursive);
}

static bool query_secdesc(cli_state *cli, uint16_t fnum, DATA_BLOB &data) {
    const auto sd = cli_query_secdesc(cli, fnum);
    return sd && marshall_sec_desc(*sd, data) == NT_STATUS_OK;
}
static bool set_secdesc(cli_state *cli, uint16_t fnum, std::span<const uint8_t> data) {
    security_descriptor sd;
    return unmarshall_sec_desc(data, sd) == NT_STATUS_OK && cli_set_secdesc(cli, fnum, sd);
}

static bool get_user_quota(cli_state *cli, uint16_t fnum, const dom_sid &sid,
                           SMB_NTQUOTA_STRUCT &quota) {
    quota.sid = sid;
    return cli_get_user_quota(cli, fnum, quota);
}
static bool dump(cli_state *, const SMB_NTQUOTA_STRUCT &quota, bool verbose, bool numeric) {
    dump_ntquota(quota, verbose, numeric);
    return true;
}

// Those that fill a part of their record.

static smb_operation getatr() {
    return row([](cli_state *cli, const arguments &a) {
        dos_attributes found;
        const NTSTATUS status = cli_getatr(cli, a.text(0), found);
        return result(status, found.attributes, found.size, found.written);
    });
}
static smb_operation getattrE() {
    return row([](cli_state *cli, const arguments &a) {
        dos_attributes found;
        const NTSTATUS status = cli_getattrE(cli, uint16_t(a.number(0)), found);
        return result(status, found.attributes, found.size, found.created, found.accessed,
                      found.written);
    });
}
static smb_operation qpathinfo() {
    return row([](cli_state *cli, const arguments &a) {
        path_info info;
        const bool done = cli_qpathinfo(cli, a.text(0), info);
        return result(done, info.created.tv_sec, info.accessed.tv_sec, info.written.tv_sec,
                      info.size, info.attributes);
    });
}
static smb_operation qpathinfo2() {
    return row([](cli_state *cli, const arguments &a) {
        path_info info;
        const bool done = cli_qpathinfo2(cli, a.text(0), info);
        return result(done, info.created.tv_sec, info.accessed.tv_sec, info.written.tv_sec,
                      info.changed.tv_sec, info.size, info.attributes, info.inode);
    });
}
static smb_operation qfileinfo() {
    return row([](cli_state *cli, const arguments &a) {
        path_info info;
        const bool done = cli_qfileinfo(cli, uint16_t(a.number(0)), info);
        return result(done, info.attributes, info.size, info.created.tv_sec, info.accessed.tv_sec,
                      info.written.tv_sec, info.changed.tv_sec, info.inode);
    });
}
static smb_operation qpathinfo_basic() {
    return row([](cli_state *cli, const arguments &a) {
        stat_ex status;
        uint32_t attributes = 0;
        const bool done = cli_qpathinfo_basic(cli, a.text(0), status, attributes);
        return result(done, status.atime.tv_sec, status.mtime.tv_sec, status.ctime.tv_sec,
                      attributes);
    });
}

operation_table file_operations() {
    return {
        {"mkdir", call(cli_mkdir)},
        {"rmdir", call(cli_rmdir)},
        {"unlink", call(cli_unlink)},
        {"rename", call(cli_rename)},
        {"ntrename", call(cli_ntrename)},
        {"nt_hardlink", call(cli_nt_hardlink)},
        {"chkpath", call(cli_chkpath)},
        {"ctemp", call(cli_ctemp)},
        {"getatr", getatr()},
        {"setatr", call(cli_setatr)},
        {"getattrE", getattrE()},
        {"setattrE", call(cli_setattrE)},
        {"dskattr", call(cli_dskattr)},

        {"unlock", call(cli_unlock)},
        {"unlock64", call(cli_unlock64)},
        {"lock", call(cli_lock)},
        {"lock64", call(cli_lock64)},
        {"locktype", call(cli_locktype)},
        {"posix_lock", call(cli_posix_lock)},
        {"posix_unlock", call(cli_posix_unlock)},

        {"get_ea_list_path", call(cli_get_ea_list_path)},
        {"get_ea_list_fnum", call(cli_get_ea_list_fnum)},
        {"set_ea_path", call(cli_set_ea_path)},
        {"set_ea_fnum", call(cli_set_ea_fnum)},
        {"raw_ioctl", call(cli_raw_ioctl)},
        {"notify", call(notify)},
        {"ftruncate", call(cli_ftruncate)},
        {"nt_delete_on_close", call(cli_nt_delete_on_close)},

        {"posix_open", call(cli_posix_open)},
        {"posix_mkdir", call(cli_posix_mkdir)},
        {"posix_unlink", call(cli_posix_unlink)},
        {"posix_rmdir", call(cli_posix_rmdir)},
        {"posix_chmod", call(cli_posix_chmod)},
        {"posix_chown", call(cli_posix_chown)},
        {"posix_symlink", call(cli_posix_symlink)},
        {"posix_hardlink", call(cli_posix_hardlink)},
        {"posix_readlink", call(cli_posix_readlink)},
        {"posix_stat", call(cli_posix_stat)},
        {"posix_getfacl", call(cli_posix_getfacl)},

        {"qpathinfo", qpathinfo()},
        {"qpathinfo2", qpathinfo2()},
        {"qpathinfo_basic", qpathinfo_basic()},
        {"qpathinfo_alt_name", call(cli_qpathinfo_alt_name)},
        {"qpathinfo_streams", call(cli_qpathinfo_streams)},
        {"qfileinfo", qfileinfo()},
        {"qfileinfo_test", call(cli_qfileinfo_test)},
        {"qfilename", call(cli_qfilename)},
        {"setpathinfo", call(cli_setpathinfo)},

        {"list", call(cli_list)},
        {"list_new", call(cli_list_new)},
        {"list_old", call(cli_list_old)},

        {"query_secdesc", call(query_secdesc)},
        {"set_secdesc", call(set_secdesc)},

        {"get_quota_handle", call(cli_get_quota_handle)},
        {"get_fs_quota_info", call(cli_get_fs_quota_info)},
        {"set_fs_quota_info", call(cli_set_fs_quota_info)},
        {"get_user_quota", call(get_user_quota)},
        {"set_user_quota", call(cli_set_user_quota)},
        {"list_user_quota", call(cli_list_user_quota)},
        {"dump_ntquota", call(dump)},
    };
}
