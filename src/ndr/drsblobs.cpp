#include "ndr/drsblobs.h"

NDR_BODY(AuthenticationInformation)
NDR_BODY(trustAuthInOutBlob)
NDR_BODY(trustCurrentPasswords)

constexpr int whole = NDR_DO_SCALARS | NDR_DO_BUFFERS;

ndr_error_code
ndr_push_AuthenticationInformationArray_with_count(ndr_push &ndr, uint32_t count,
                                                   const AuthenticationInformationArray &r) {
    NDR_CHECK(ndr_push_align(ndr, 4));
    return ndr_guarded([&] { wire::array{count}.push(ndr, whole, r.array); });
}

ndr_error_code
ndr_pull_AuthenticationInformationArray_with_count(ndr_pull &ndr, uint32_t count,
                                                   AuthenticationInformationArray &r) {
    NDR_CHECK(ndr_pull_align(ndr, 4));
    return ndr_guarded([&] { wire::array{count}.pull(ndr, whole, r.array); });
}

void ndr_print_AuthenticationInformationArray_with_count(ndr_print &ndr, const char *name,
                                                         uint32_t count,
                                                         const AuthenticationInformationArray &r) {
    ndr_print_struct(ndr, name, "AuthenticationInformationArray");
    ndr_depth_guard deeper(ndr);
    wire::array{count}.print(ndr, "array", r.array);
}

ndr_error_code ndr_push_trustDomainPasswords(ndr_push &ndr, int pass,
                                             const trustDomainPasswords &r) {
    return ndr_guarded([&] { ndr_put(ndr, pass, r); });
}

ndr_error_code ndr_pull_trustDomainPasswords(ndr_pull &ndr, int pass, trustDomainPasswords &r) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    NDR_CHECK(ndr_pull_align(ndr, 4));
    NDR_CHECK(ndr_pull_need(ndr, 8));
    uint32_t start = ndr.offset;
    ndr.offset = uint32_t(ndr.data.size()) - 8;
    NDR_CHECK(ndr_pull_uint32(ndr, pass, r.outgoing_size));
    NDR_CHECK(ndr_pull_uint32(ndr, pass, r.incoming_size));
    ndr.offset = start;
    return ndr_guarded([&] { ndr_get(ndr, NDR_DO_SCALARS, r); });
}

void ndr_print_trustDomainPasswords(ndr_print &ndr, const char *name,
                                    const trustDomainPasswords &r) {
    ndr_show(ndr, name, r);
}
