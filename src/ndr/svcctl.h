#pragma once
// The services of a machine (MS-SCMR), as the enumeration returns them in one buffer.
#include "ndr/ndr_describe.h"

struct SERVICE_STATUS {
    uint32_t type = 0, state = 0, controls_accepted = 0;
    uint32_t win32_exit_code = 0, service_exit_code = 0;
    uint32_t check_point = 0, wait_hint = 0;

    static constexpr auto ndr_name = "SERVICE_STATUS";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("type", r.type);
        v("state", r.state);
        v("controls_accepted", r.controls_accepted);
        v("win32_exit_code", r.win32_exit_code);
        v("service_exit_code", r.service_exit_code);
        v("check_point", r.check_point);
        v("wait_hint", r.wait_hint);
    }
};

struct ENUM_SERVICE_STATUSW {
    std::optional<std::string> service_name, display_name;
    SERVICE_STATUS status;

    static constexpr auto ndr_name = "ENUM_SERVICE_STATUSW";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v.relative("service_name", r.service_name, wire::string{NDR_STR_NULLTERM});
        v.relative("display_name", r.display_name, wire::string{NDR_STR_NULLTERM});
        v("status", r.status);
    }
};
NDR_PUBLIC(ENUM_SERVICE_STATUSW)

// All records first, then all their texts. The number of records travels elsewhere.
ndr_error_code ndr_push_ENUM_SERVICE_STATUSW_array(ndr_push &ndr,
                                                   std::span<const ENUM_SERVICE_STATUSW> services);
ndr_error_code ndr_pull_ENUM_SERVICE_STATUSW_array(ndr_pull &ndr,
                                                   std::span<ENUM_SERVICE_STATUSW> services);
