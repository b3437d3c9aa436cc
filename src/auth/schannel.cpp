#include "auth/schannel.h"

NDR_BODY(NL_AUTH_MESSAGE)

NTSTATUS netsec_outgoing_packet(schannel_state &, bool, std::span<uint8_t>, DATA_BLOB &) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
NTSTATUS netsec_incoming_packet(schannel_state &, bool, std::span<uint8_t>,
                                std::span<const uint8_t>) {
    return NT_STATUS_NOT_IMPLEMENTED;
}
void dump_NL_AUTH_SIGNATURE(std::span<const uint8_t>) {}
