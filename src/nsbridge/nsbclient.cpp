#include "nsbridge/nsbclient.h"

#include <iterator>

const char *nsbcErrorString(nsbcErr error) {
    static constexpr const char *texts[] = {
        "NSBC_ERR_SUCCESS",
        "NSBC_ERR_NOT_IMPLEMENTED",
        "NSBC_ERR_UNKNOWN_FAILURE",
        "NSBC_ERR_NO_MEMORY",
        "NSBC_ERR_INVALID_SID",
        "NSBC_ERR_INVALID_PARAM",
        "NSBC_ERR_NSBRIDGE_NOT_AVAILABLE",
        "NSBC_ERR_DOMAIN_NOT_FOUND",
        "NSBC_ERR_INVALID_RESPONSE",
        "NSBC_ERR_NSS_ERROR",
        "NSBC_ERR_AUTH_ERROR",
        "NSBC_ERR_UNKNOWN_USER",
        "NSBC_ERR_UNKNOWN_GROUP",
        "NSBC_ERR_PWD_CHANGE_FAILED",
    };
    return size_t(error) < std::size(texts) ? texts[error] : "unknown nsbcErr value";
}

struct nsbcLibraryDetails nsbcLibraryDetails() { return {0, 5, "Vexil libnsbclient"}; }

void nsbcAddNamedBlob(std::vector<nsbcNamedBlob> &blobs, const std::string &name, uint32_t flags,
                      std::span<const uint8_t> data) {
    blobs.push_back({name, flags, secret(data)});
}
