// What a server answers to a client that binds and changes a password over DCE/RPC. The first byte
// of an input chooses how the client logs on, the rest waits in a socket.
#include "ndr/rpc_hdr.h"
#include "rpc/cli_samr.h"
#include "rpc_recorded.h"

static const secret old_password("Password"), new_password("SecREt01");

static NTSTATUS change(rpc_pipe_client *client, uint8_t way) {
    constexpr struct {
        pipe_auth_type type;
        dcerpc_AuthLevel level;
    } ways[] = {{PIPE_AUTH_TYPE_NONE, DCERPC_AUTH_LEVEL_NONE},
                {PIPE_AUTH_TYPE_NTLMSSP, DCERPC_AUTH_LEVEL_INTEGRITY},
                {PIPE_AUTH_TYPE_NTLMSSP, DCERPC_AUTH_LEVEL_PRIVACY},
                {PIPE_AUTH_TYPE_SPNEGO_NTLMSSP, DCERPC_AUTH_LEVEL_PRIVACY}};
    const auto [type, level] = ways[way % std::size(ways)];
    leave_nothing_to_chance();
    const NTSTATUS status = rpc_pipe_bind(
        client, type == PIPE_AUTH_TYPE_NONE
                    ? std::make_unique<cli_pipe_auth_data>()
                    : rpccli_ntlmssp_bind_data(type, level, "", "user", &old_password));
    return status == NT_STATUS_OK
               ? rpccli_samr_chgpasswd_user2(client, "user", new_password, old_password)
               : status;
}

std::vector<std::string> seeds() {
    std::vector<std::string> all;
    for (char way : {0, 1, 2, 3})
        for (bool big_endian : {false, true}) {
            std::map<std::string, test_account> users{{"user", {"Password"}}};
            rpc_peer peer(&users);
            hmem_frame frame;
            std::string &said = all.emplace_back(1, way);
            peer.tamper = [&](DATA_BLOB &packet) { said += text_of(packet); };
            peer.big_endian = big_endian;
            assert(change(loopback_client(frame, peer, ndr_table_samr), uint8_t(way)) ==
                   NT_STATUS_OK);
        }
    return all;
}

// The result in a sound answer that nobody has encrypted.
static std::string result_of(std::string_view packets) {
    std::string data;
    for (bool last = false; !last;) {
        const bool big_endian = packets.at(4) == 0;
        const size_t size =
            uint8_t(packets.at(8 + big_endian)) | uint8_t(packets.at(9 - big_endian)) << 8;
        if (packets[2] == DCERPC_PKT_RESPONSE) {
            data += packets.substr(24, size - 24);
            last = packets[3] & 2;
        }
        packets.remove_prefix(size);
    }
    return data.substr(0, 4);
}

void try_input(std::string_view input) {
    if (input.empty())
        return;
    const uint8_t way = uint8_t(input[0]);
    const recorded_client recorded(ndr_table_samr, input.substr(1));
    const NTSTATUS status = change(recorded.client, way);
    assert(status != NT_STATUS_OK || way % 4 != 0 ||
           result_of(recorded.said) == std::string(4, '\0'));
    assert(status != NT_STATUS_OK || recorded.client->answered);
}
