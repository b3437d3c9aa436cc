#include "ndr/ndr_error.h"

static constexpr struct {
    const char *name, *description;
    NTSTATUS status;
} errors[] = {
    // by code
    {"NDR_ERR_SUCCESS", "Success", NT_STATUS_OK},
    {"NDR_ERR_ARRAY_SIZE", "Bad Array Size", NT_STATUS_ARRAY_BOUNDS_EXCEEDED},
    {"NDR_ERR_BAD_SWITCH", "Bad Switch", NT_STATUS_INVALID_PARAMETER},
    {"NDR_ERR_OFFSET", "Offset Error", NT_STATUS_INVALID_PARAMETER},
    {"NDR_ERR_RELATIVE", "Relative Pointer Error", NT_STATUS_INVALID_PARAMETER},
    {"NDR_ERR_CHARCNV", "Character Conversion Error", NT_STATUS_INVALID_PARAMETER},
    {"NDR_ERR_LENGTH", "Length Error", NT_STATUS_INVALID_PARAMETER},
    {"NDR_ERR_SUBCONTEXT", "Subcontext Error", NT_STATUS_INVALID_PARAMETER},
    {"NDR_ERR_COMPRESSION", "Compression Error", NT_STATUS_INVALID_PARAMETER},
    {"NDR_ERR_STRING", "String Error", NT_STATUS_INVALID_PARAMETER},
    {"NDR_ERR_VALIDATE", "Validate Error", NT_STATUS_INVALID_PARAMETER},
    {"NDR_ERR_BUFSIZE", "Buffer Size Error", NT_STATUS_BUFFER_TOO_SMALL},
    {"NDR_ERR_ALLOC", "Allocation Error", NT_STATUS_NO_MEMORY},
    {"NDR_ERR_RANGE", "Range Error", NT_STATUS_INVALID_PARAMETER},
    {"NDR_ERR_TOKEN", "Token Error", NT_STATUS_INTERNAL_ERROR},
    {"NDR_ERR_IPV4ADDRESS", "IPv4 Address Error", NT_STATUS_INVALID_PARAMETER},
    {"NDR_ERR_INVALID_POINTER", "Invalid Pointer", NT_STATUS_INVALID_PARAMETER_MIX},
    {"NDR_ERR_UNREAD_BYTES", "Unread Bytes", NT_STATUS_PORT_MESSAGE_TOO_LONG},
    {"NDR_ERR_NDR64", "NDR64 assertion error", NT_STATUS_INVALID_PARAMETER},
};

static bool known(ndr_error_code code) { return code >= 0 && size_t(code) < std::size(errors); }

std::string ndr_errstr(ndr_error_code code) {
    return known(code) ? errors[code].name : "Unknown NDR error: " + std::to_string(int(code));
}
const char *ndr_map_error2string(ndr_error_code code) {
    return known(code) ? errors[code].description : "Unknown error";
}
NTSTATUS ndr_map_error2ntstatus(ndr_error_code code) {
    return known(code) ? errors[code].status : NT_STATUS_INVALID_PARAMETER;
}
