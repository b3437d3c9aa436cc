#pragma once
// What the controls carry that the modules serve: the data of an xdir_control, in requests and in
// the replies that end a search.
#include "xdir/xdir.h"

// Results page by page. The reply says how many entries are left; its cookie asks for the next
// page.
inline constexpr char XDIR_CONTROL_PAGED_RESULTS[] = "1.2.840.113556.1.4.319";
struct xdir_paged_control {
    int32_t size = 0;
    std::string cookie; // empty in the first request and in the last reply
};

// Sorted results. The request carries a vector of keys, of which one is served.
inline constexpr char XDIR_CONTROL_SERVER_SORT[] = "1.2.840.113556.1.4.473";
struct xdir_server_sort_control {
    std::string attribute;
    std::string ordering_rule;
    bool reverse = false;
};
inline constexpr char XDIR_CONTROL_SORT_RESPONSE[] = "1.2.840.113556.1.4.474";
struct xdir_sort_resp_control {
    int32_t result = 0; // 53: an entry lacks the attribute, nothing was sorted
    std::string attribute;
};

// A search among the records that an attribute of the base record names.
inline constexpr char XDIR_CONTROL_ASQ[] = "1.2.840.113556.1.4.1504";
struct xdir_asq_control {
    bool request = false;
    std::string source_attribute;
    int32_t result = 0;
};
