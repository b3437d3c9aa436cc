#pragma once
// The result of directory-service and session set-up calls: a code together with the library it
// comes from.
#include "base/ntstatus.h"

#include <string>

enum ads_error_type {
    ENUM_ADS_ERROR_KRB5,
    ENUM_ADS_ERROR_GSS,
    ENUM_ADS_ERROR_LDAP,
    ENUM_ADS_ERROR_SYSTEM,
    ENUM_ADS_ERROR_NT
};

struct ADS_STATUS {
    ads_error_type error_type = ENUM_ADS_ERROR_NT;
    int32_t rc = 0;
    int32_t minor_status = 0;
};

ADS_STATUS ads_build_error(ads_error_type type, int32_t rc, int32_t minor_status);
ADS_STATUS ads_build_nt_error(ads_error_type type, NTSTATUS status);
NTSTATUS ads_ntstatus(ADS_STATUS status);
std::string ads_errstr(ADS_STATUS status);
