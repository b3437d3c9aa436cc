#include "smb/cli_secdesc.h"

#include "base/debug.h"
#include "security/secdesc_edit.h"
#include "smb/trans.h"

enum : uint16_t { NT_TRANSACT_SET_SECURITY_DESC = 3, NT_TRANSACT_QUERY_SECURITY_DESC = 6 };

static smb_writer parameters(uint16_t fnum, uint32_t parts) {
    return smb_writer().u16(fnum).u16(0).u32(parts);
}

std::optional<security_descriptor> cli_query_secdesc(cli_state *cli, uint16_t fnum) {
    const smb_writer params = parameters(fnum, SECINFO_OWNER | SECINFO_GROUP | SECINFO_DACL);
    trans_reply reply;
    NTSTATUS status = cli_trans(cli,
                                {.command = SMBnttrans,
                                 .function = NT_TRANSACT_QUERY_SECURITY_DESC,
                                 .params = params,
                                 .max_params = 4,
                                 .max_data = 0x10000},
                                reply);
    if (status != NT_STATUS_OK) {
        DEBUG(1, "NT_TRANSACT_QUERY_SECURITY_DESC failed: %s\n", nt_errstr(status).c_str());
        return {};
    }
    security_descriptor sd;
    status = unmarshall_sec_desc(reply.data, sd);
    if (status != NT_STATUS_OK) {
        DEBUG(10, "unmarshall_sec_desc failed: %s\n", nt_errstr(status).c_str());
        cli_set_error(cli, status);
        return {};
    }
    return sd;
}

bool cli_set_secdesc(cli_state *cli, uint16_t fnum, const security_descriptor &sd) {
    DATA_BLOB data;
    const NTSTATUS status = marshall_sec_desc(sd, data);
    if (status != NT_STATUS_OK) {
        DEBUG(10, "marshall_sec_desc failed: %s\n", nt_errstr(status).c_str());
        cli_set_error(cli, status);
        return false;
    }
    // A list that is announced but missing would allow everything.
    const bool dacl = sd.dacl && sd.type & SEC_DESC_DACL_PRESENT;
    const smb_writer params =
        parameters(fnum, (dacl ? SECINFO_DACL : 0u) | (sd.owner_sid ? SECINFO_OWNER : 0u) |
                             (sd.group_sid ? SECINFO_GROUP : 0u));
    if (!cli_send_trans(cli, {.command = SMBnttrans,
                              .function = NT_TRANSACT_SET_SECURITY_DESC,
                              .params = params,
                              .data = data})) {
        DEBUG(1, "Failed to send NT_TRANSACT_SET_SECURITY_DESC\n");
        return false;
    }
    trans_reply ignored;
    if (!cli_receive_trans(cli, ignored) || cli_is_error(cli)) {
        DEBUG(1, "NT_TRANSACT_SET_SECURITY_DESC failed\n");
        return false;
    }
    return true;
}
