#include "base/ads_status.h"

#include "base/debug.h"
#include "base/nterr.h"

#include <cstring>

ADS_STATUS ads_build_error(ads_error_type type, int32_t rc, int32_t minor_status) {
    if (type != ENUM_ADS_ERROR_NT)
        return {type, rc, minor_status};
    DEBUG(0, "don't use ads_build_error with ENUM_ADS_ERROR_NT!\n");
    return {ENUM_ADS_ERROR_SYSTEM, -1, 0};
}

ADS_STATUS ads_build_nt_error(ads_error_type type, NTSTATUS status) {
    if (type == ENUM_ADS_ERROR_NT)
        return {type, int32_t(status), 0};
    DEBUG(0, "don't use ads_build_nt_error without ENUM_ADS_ERROR_NT!\n");
    return {ENUM_ADS_ERROR_SYSTEM, -1, 0};
}

NTSTATUS ads_ntstatus(ADS_STATUS status) {
    switch (status.error_type) {
    case ENUM_ADS_ERROR_SYSTEM:
        return map_nt_error_from_unix(status.rc);
    case ENUM_ADS_ERROR_NT:
        return NTSTATUS{uint32_t(status.rc)};
    default:
        return status.rc == 0 ? NT_STATUS_OK : NT_STATUS_UNSUCCESSFUL;
    }
}

std::string ads_errstr(ADS_STATUS status) {
    switch (status.error_type) {
    case ENUM_ADS_ERROR_SYSTEM:
        return strerror(status.rc);
    case ENUM_ADS_ERROR_NT:
        return get_friendly_nt_error_msg(ads_ntstatus(status));
    default:
        return "Unknown ADS error type!? (not compiled in?)";
    }
}
