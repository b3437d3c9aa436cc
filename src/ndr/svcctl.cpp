#include "ndr/svcctl.h"

NDR_BODY(ENUM_SERVICE_STATUSW)

ndr_error_code ndr_push_ENUM_SERVICE_STATUSW_array(ndr_push &ndr,
                                                   std::span<const ENUM_SERVICE_STATUSW> services) {
    for (int part : {NDR_DO_SCALARS, NDR_DO_BUFFERS})
        for (const ENUM_SERVICE_STATUSW &service : services)
            NDR_CHECK(ndr_push_ENUM_SERVICE_STATUSW(ndr, part, service));
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_pull_ENUM_SERVICE_STATUSW_array(ndr_pull &ndr,
                                                   std::span<ENUM_SERVICE_STATUSW> services) {
    for (int part : {NDR_DO_SCALARS, NDR_DO_BUFFERS})
        for (ENUM_SERVICE_STATUSW &service : services)
            NDR_CHECK(ndr_pull_ENUM_SERVICE_STATUSW(ndr, part, service));
    return NDR_ERR_SUCCESS;
}
