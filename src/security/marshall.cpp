/*
 * Converts descriptors and descriptor buffers to and from their NDR bytes. The four public
 * functions only supply a type and a name for the log to two templates, which turn the NDR error
 * code into an NTSTATUS.
 */
#include "base/debug.h"
#include "security/secdesc.h"

template <class Record>
static NTSTATUS marshall(const char *name, const Record &record, DATA_BLOB &data) {
    ndr_error_code code = ndr_push_struct_blob(data, record);
    if (code != NDR_ERR_SUCCESS)
        DEBUG(0, "ndr_push_%s failed: %s\n", name, ndr_errstr(code).c_str());
    return ndr_map_error2ntstatus(code);
}

template <class Record>
static NTSTATUS unmarshall(const char *name, std::span<const uint8_t> data, Record &record) {
    // Empty input is refused before record is touched.
    if (data.empty())
        return NT_STATUS_INVALID_PARAMETER;
    // Clears what the caller's record held before, so that old fields cannot mix with decoded
    // ones. After a failed pull the earlier contents are therefore gone.
    record = {};
    ndr_error_code code = ndr_pull_struct_blob(data, record);
    if (code != NDR_ERR_SUCCESS)
        DEBUG(0, "ndr_pull_%s failed: %s\n", name, ndr_errstr(code).c_str());
    return ndr_map_error2ntstatus(code);
}

NTSTATUS marshall_sec_desc(const security_descriptor &sd, DATA_BLOB &data) {
    return marshall("security_descriptor", sd, data);
}
NTSTATUS marshall_sec_desc_buf(const sec_desc_buf &buf, DATA_BLOB &data) {
    return marshall("sec_desc_buf", buf, data);
}
NTSTATUS unmarshall_sec_desc(std::span<const uint8_t> data, security_descriptor &sd) {
    return unmarshall("security_descriptor", data, sd);
}
NTSTATUS unmarshall_sec_desc_buf(std::span<const uint8_t> data, sec_desc_buf &buf) {
    return unmarshall("sec_desc_buf", data, buf);
}
