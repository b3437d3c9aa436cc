#include "ndr/ndr_guid.h"

#include "base/format.h"
#include "base/random.h"
#include "ndr/ndr_basic.h"
#include "ndr/ndr_error.h"
#include "ndr/ndr_print.h"
#include "text/encode.h"

#include <cstring>

#define GUID_FIELDS(guid)                                                                          \
    (guid).time_low, (guid).time_mid, (guid).time_hi_and_version, (guid).clock_seq[0],             \
        (guid).clock_seq[1], (guid).node[0], (guid).node[1], (guid).node[2], (guid).node[3],       \
        (guid).node[4], (guid).node[5]

std::string GUID_string(const GUID &guid) {
    return format_string("%08x-%04x-%04x-%02x%02x-%02x%02x%02x%02x%02x%02x", GUID_FIELDS(guid));
}
std::string GUID_string2(const GUID &guid) { return "{" + GUID_string(guid) + "}"; }
std::string NS_GUID_string(const GUID &guid) {
    return format_string("%08x-%04x%04x-%02x%02x%02x%02x-%02x%02x%02x%02x", GUID_FIELDS(guid));
}
std::string GUID_hexstring(const GUID &guid) { return data_blob_hex_string(smb_uuid_pack(guid)); }

static NTSTATUS scan(const char *format, std::string_view text, GUID &guid) {
    unsigned f[11];
    std::string copy(text);
    if (sscanf(copy.c_str(), format, &f[0], &f[1], &f[2], &f[3], &f[4], &f[5], &f[6], &f[7], &f[8],
               &f[9], &f[10]) != 11)
        return NT_STATUS_INVALID_PARAMETER;
    guid = {f[0], uint16_t(f[1]), uint16_t(f[2]), {uint8_t(f[3]), uint8_t(f[4])}, {}};
    for (size_t i = 0; i < guid.node.size(); i++)
        guid.node[i] = uint8_t(f[5 + i]);
    return NT_STATUS_OK;
}

NTSTATUS GUID_from_data_blob(std::span<const uint8_t> blob, GUID &guid) {
    std::string_view text(reinterpret_cast<const char *>(blob.data()), blob.size());
    switch (blob.size()) {
    case 36:
        return scan("%8x-%4x-%4x-%2x%2x-%2x%2x%2x%2x%2x%2x", text, guid);
    case 38:
        return scan("{%8x-%4x-%4x-%2x%2x-%2x%2x%2x%2x%2x%2x}", text, guid);
    case 32: {
        DATA_BLOB bytes = strhex_to_data_blob(text);
        return bytes.size() == 16 ? GUID_from_ndr_blob(bytes, guid) : NT_STATUS_INVALID_PARAMETER;
    }
    case 16:
        return GUID_from_ndr_blob(blob, guid);
    default:
        return NT_STATUS_INVALID_PARAMETER;
    }
}

NTSTATUS GUID_from_string(std::string_view text, GUID &guid) {
    return GUID_from_data_blob(data_blob_string_const(text), guid);
}

NTSTATUS GUID_from_ndr_blob(std::span<const uint8_t> blob, GUID &guid) {
    return ndr_map_error2ntstatus(ndr_pull_struct_blob_all(blob, guid, ndr_pull_GUID));
}

NTSTATUS NS_GUID_from_string(std::string_view text, GUID &guid) {
    return scan("%8x-%4x%4x-%2x%2x%2x%2x-%2x%2x%2x%2x", text, guid);
}

GUID GUID_random() {
    flat_guid flat;
    generate_random_buffer(flat);
    GUID guid = smb_uuid_unpack(flat);
    guid.time_hi_and_version = (guid.time_hi_and_version & 0x0FFF) | 0x4000;
    guid.clock_seq[0] = (guid.clock_seq[0] & 0x3F) | 0x80;
    return guid;
}

int GUID_compare(const GUID &a, const GUID &b) {
    if (a.time_low != b.time_low)
        return int(a.time_low - b.time_low);
    for (int difference : {a.time_mid - b.time_mid, a.time_hi_and_version - b.time_hi_and_version,
                           a.clock_seq[0] - b.clock_seq[0], a.clock_seq[1] - b.clock_seq[1]})
        if (difference)
            return difference;
    return memcmp(a.node.data(), b.node.data(), a.node.size());
}

ndr_error_code ndr_push_GUID(ndr_push &ndr, int pass, const GUID &guid) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    NDR_CHECK(ndr_push_align(ndr, 4));
    NDR_CHECK(ndr_push_uint32(ndr, pass, guid.time_low));
    NDR_CHECK(ndr_push_uint16(ndr, pass, guid.time_mid));
    NDR_CHECK(ndr_push_uint16(ndr, pass, guid.time_hi_and_version));
    NDR_CHECK(ndr_push_array_uint8(ndr, pass, guid.clock_seq));
    return ndr_push_array_uint8(ndr, pass, guid.node);
}

ndr_error_code ndr_pull_GUID(ndr_pull &ndr, int pass, GUID &guid) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    NDR_CHECK(ndr_pull_align(ndr, 4));
    NDR_CHECK(ndr_pull_uint32(ndr, pass, guid.time_low));
    NDR_CHECK(ndr_pull_uint16(ndr, pass, guid.time_mid));
    NDR_CHECK(ndr_pull_uint16(ndr, pass, guid.time_hi_and_version));
    NDR_CHECK(ndr_pull_array_uint8(ndr, pass, guid.clock_seq));
    return ndr_pull_array_uint8(ndr, pass, guid.node);
}

ndr_error_code ndr_push_policy_handle(ndr_push &ndr, int pass, const policy_handle &handle) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    NDR_CHECK(ndr_push_uint32(ndr, pass, handle.handle_type));
    return ndr_push_GUID(ndr, pass, handle.uuid);
}
ndr_error_code ndr_pull_policy_handle(ndr_pull &ndr, int pass, policy_handle &handle) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    NDR_CHECK(ndr_pull_uint32(ndr, pass, handle.handle_type));
    return ndr_pull_GUID(ndr, pass, handle.uuid);
}
void ndr_print_policy_handle(ndr_print &ndr, const char *name, const policy_handle &handle) {
    ndr_print_struct(ndr, name, "policy_handle");
    ndr_depth_guard deeper(ndr);
    ndr_print_uint32(ndr, "handle_type", handle.handle_type);
    ndr_print_GUID(ndr, "uuid", handle.uuid);
}

ndr_error_code ndr_push_file_id(ndr_push &ndr, int pass, const file_id &id) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    NDR_CHECK(ndr_push_udlong(ndr, pass, id.devid));
    NDR_CHECK(ndr_push_udlong(ndr, pass, id.inode));
    return ndr_push_udlong(ndr, pass, id.extid);
}
ndr_error_code ndr_pull_file_id(ndr_pull &ndr, int pass, file_id &id) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    NDR_CHECK(ndr_pull_udlong(ndr, pass, id.devid));
    NDR_CHECK(ndr_pull_udlong(ndr, pass, id.inode));
    return ndr_pull_udlong(ndr, pass, id.extid);
}
void ndr_print_file_id(ndr_print &ndr, const char *name, const file_id &id) {
    ndr_print_struct(ndr, name, "file_id");
    ndr_depth_guard deeper(ndr);
    ndr_print_udlong(ndr, "devid", id.devid);
    ndr_print_udlong(ndr, "inode", id.inode);
    ndr_print_udlong(ndr, "extid", id.extid);
}

ndr_error_code ndr_push_server_id(ndr_push &ndr, int pass, const server_id &id) {
    return pass & NDR_DO_SCALARS ? ndr_push_int32(ndr, pass, id.id) : NDR_ERR_SUCCESS;
}
ndr_error_code ndr_pull_server_id(ndr_pull &ndr, int pass, server_id &id) {
    return pass & NDR_DO_SCALARS ? ndr_pull_int32(ndr, pass, id.id) : NDR_ERR_SUCCESS;
}
void ndr_print_server_id(ndr_print &ndr, const char *name, const server_id &id) {
    ndr_print_struct(ndr, name, "server_id");
    ndr_depth_guard deeper(ndr);
    ndr_print_uint32(ndr, "id", uint32_t(id.id));
}
