#include "names/netlogon_ping.h"

#include "base/hexdump.h"
#include "ndr/ndr_error.h"

#include <algorithm>
#include <array>

NDR_BODY(NETLOGON_SAM_LOGON_REQUEST)
NDR_BODY(nbt_netlogon_packet)
NDR_BODY(NETLOGON_SAM_LOGON_RESPONSE_NT40)
NDR_BODY(NETLOGON_SAM_LOGON_RESPONSE)
NDR_BODY(NETLOGON_SAM_LOGON_RESPONSE_EX)
NDR_BODY(nbt_netlogon_response_from_pdc)

ndr_error_code
ndr_push_NETLOGON_SAM_LOGON_RESPONSE_EX_with_flags(ndr_push &ndr, int pass,
                                                   const NETLOGON_SAM_LOGON_RESPONSE_EX &r) {
    return ndr_push_NETLOGON_SAM_LOGON_RESPONSE_EX(ndr, pass, r);
}

ndr_error_code ndr_pull_NETLOGON_SAM_LOGON_RESPONSE_EX_with_flags(ndr_pull &ndr, int pass,
                                                                  NETLOGON_SAM_LOGON_RESPONSE_EX &r,
                                                                  uint32_t nt_version_flags) {
    r = {};
    r.nt_version = nt_version_flags;
    NDR_CHECK(ndr_pull_NETLOGON_SAM_LOGON_RESPONSE_EX(ndr, pass, r));
    if (r.nt_version != nt_version_flags)
        return ndr_pull_error(ndr, NDR_ERR_VALIDATE, "nt_version 0x%08x where 0x%08x is announced",
                              r.nt_version, nt_version_flags);
    return NDR_ERR_SUCCESS;
}

NTSTATUS push_netlogon_samlogon_response(DATA_BLOB &blob, const netlogon_samlogon_response &r) {
    if (r.ntver == NETLOGON_NT_VERSION_1)
        return ndr_map_error2ntstatus(ndr_push_struct_blob(blob, r.nt4));
    if (r.ntver & NETLOGON_NT_VERSION_5EX)
        return ndr_map_error2ntstatus(ndr_push_struct_blob(blob, r.nt5_ex));
    if (r.ntver & NETLOGON_NT_VERSION_5)
        return ndr_map_error2ntstatus(ndr_push_struct_blob(blob, r.nt5));
    return NT_STATUS_INVALID_PARAMETER;
}

NTSTATUS pull_netlogon_samlogon_response(std::span<const uint8_t> blob,
                                         netlogon_samlogon_response &r) {
    r = {};
    if (blob.size() < 8)
        return NT_STATUS_BUFFER_TOO_SMALL;
    const uint8_t *end = blob.data() + blob.size(); // version and two tokens
    if (get_le32(end - 4) != 0xFFFFFFFF)
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    const uint32_t version = get_le32(end - 8);
    ndr_error_code error;
    if (version == NETLOGON_NT_VERSION_1) {
        r.ntver = NETLOGON_NT_VERSION_1;
        error = ndr_pull_struct_blob_all(blob, r.nt4);
    } else if (version & NETLOGON_NT_VERSION_5EX) {
        r.ntver = NETLOGON_NT_VERSION_5EX;
        error = ndr_pull_struct_blob_all(blob, r.nt5_ex, [&](ndr_pull &ndr, int pass, auto &ex) {
            return ndr_pull_NETLOGON_SAM_LOGON_RESPONSE_EX_with_flags(ndr, pass, ex, version);
        });
    } else if (version & NETLOGON_NT_VERSION_5) {
        r.ntver = NETLOGON_NT_VERSION_5;
        error = ndr_pull_struct_blob_all(blob, r.nt5);
    } else {
        dump_data(10, blob);
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    }
    if (error != NDR_ERR_SUCCESS)
        dump_data(10, blob);
    return ndr_map_error2ntstatus(error);
}

void map_netlogon_samlogon_response(netlogon_samlogon_response &r) {
    NETLOGON_SAM_LOGON_RESPONSE_EX ex;
    if (r.ntver == NETLOGON_NT_VERSION_5) {
        static_cast<netlogon_trailer &>(ex) = r.nt5;
        ex.command = r.nt5.command;
        ex.pdc_name = r.nt5.pdc_name;
        ex.user_name = r.nt5.user_name;
        ex.domain = r.nt5.domain_name;
        ex.domain_uuid = r.nt5.domain_uuid;
        ex.forest = r.nt5.forest;
        ex.dns_domain = r.nt5.dns_domain;
        ex.pdc_dns_name = r.nt5.pdc_dns_name;
        ex.sockaddr.pdc_ip = r.nt5.pdc_ip;
        ex.server_type = r.nt5.server_type;
    } else if (r.ntver == NETLOGON_NT_VERSION_1) {
        static_cast<netlogon_trailer &>(ex) = r.nt4;
        ex.command = r.nt4.command;
        ex.pdc_name = r.nt4.server;
        ex.user_name = r.nt4.user_name;
        ex.domain = r.nt4.domain;
    } else {
        return;
    }
    r = {.ntver = NETLOGON_NT_VERSION_5EX, .nt4 = {}, .nt5 = {}, .nt5_ex = std::move(ex)};
}

NTSTATUS push_nbt_netlogon_response(DATA_BLOB &blob, const nbt_netlogon_response &r) {
    switch (r.response_type) {
    case nbt_netlogon_response::NETLOGON_GET_PDC:
        return ndr_map_error2ntstatus(ndr_push_struct_blob(blob, r.get_pdc));
    case nbt_netlogon_response::NETLOGON_SAMLOGON:
        return push_netlogon_samlogon_response(blob, r.samlogon);
    }
    return NT_STATUS_INVALID_NETWORK_RESPONSE;
}

NTSTATUS pull_nbt_netlogon_response(std::span<const uint8_t> blob, nbt_netlogon_response &r) {
    r = {};
    if (blob.size() < 4)
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    const uint16_t command = get_le16(blob.data());
    if (command == NETLOGON_RESPONSE_FROM_PDC)
        return ndr_map_error2ntstatus(ndr_pull_struct_blob_all(blob, r.get_pdc));
    static constexpr std::array<uint16_t, 6> answers = {
        LOGON_SAM_LOGON_RESPONSE,          LOGON_SAM_LOGON_PAUSE_RESPONSE,
        LOGON_SAM_LOGON_USER_UNKNOWN,      LOGON_SAM_LOGON_RESPONSE_EX,
        LOGON_SAM_LOGON_PAUSE_RESPONSE_EX, LOGON_SAM_LOGON_USER_UNKNOWN_EX};
    if (std::ranges::find(answers, command) == answers.end())
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    r.response_type = nbt_netlogon_response::NETLOGON_SAMLOGON;
    return pull_netlogon_samlogon_response(blob, r.samlogon);
}
