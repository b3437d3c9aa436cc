#include "ndr/samr.h"

constinit const ndr_interface_table ndr_table_samr =
    ndr_interface<samr_ChangePasswordUser, samr_ChangePasswordUser2, samr_ChangePasswordUser3,
                  samr_Connect2, samr_Connect4, samr_Connect5>(
        "samr", "12345778-1234-abcd-ef00-0123456789ac", 1,
        {"ncacn_np:[\\pipe\\samr]", "ncacn_ip_tcp:", "ncalrpc:"});

void samr_ChangePasswordUser3::pull_answer(ndr_pull &n, answer &out) {
    constexpr uint32_t result_size = 4;
    if (n.remaining() < result_size)
        ndr_must(ndr_pull_error(n, NDR_ERR_BUFSIZE, "no result in %u bytes", n.remaining()));
    const size_t end = n.data.size() - result_size;
    ndr_pull before(n.data.first(end));
    before.flags = n.flags;
    before.offset = n.offset;
    const ndr_error_code fits = ndr_guarded([&] {
        ndr_pull_visitor v(before, NDR_DO_SCALARS | NDR_DO_BUFFERS);
        v("policy", out.policy);
        v("reason", out.reason);
    });
    if (fits != NDR_ERR_SUCCESS) {
        out.policy.reset();
        out.reason.reset();
    }
    n.offset = uint32_t(end);
    ndr_must(ndr_pull_NTSTATUS(n, NDR_DO_SCALARS, out.result));
}
