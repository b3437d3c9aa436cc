#include "smb/rap_calls.h"

#include "base/debug.h"
#include "crypto/cipher.h"
#include "crypto/password_hash.h"
#include "crypto/pw_buffer.h"
#include "text/charcnv.h"
#include "text/util_str.h"

#include <cerrno>

bool cli_oem_change_password(cli_state *cli, const std::string &user, const secret &new_password,
                             const secret &old_password) {
    if (user.size() >= 255) {
        DEBUG(0, "cli_oem_change_password: user name %s is too long.\n", user.c_str());
        cli_set_error(cli, NT_STATUS_INVALID_PARAMETER);
        return false;
    }
    // The new password under the hash of the old one, then the old hash under that of the new one.
    secret data(PW_BUFFER_SIZE + 16);
    hash16 old_hash, new_hash;
    const std::span all(data.data(), data.size());
    if (!has_lm_hash(old_password.text()) || !has_lm_hash(new_password.text()) ||
        !encode_pw_buffer(all.first<PW_BUFFER_SIZE>(), new_password.text(), STRFLAG_ASCII)) {
        cli_set_error(cli, NT_STATUS_ILL_FORMED_PASSWORD);
        return false;
    }
    E_deshash(old_password.text(), old_hash.out());
    E_deshash(new_password.text(), new_hash.out());
    arcfour_crypt(all.first<PW_BUFFER_SIZE>(), old_hash.bytes().first<16>());
    E_old_pw_hash(new_hash.bytes().first<14>(), old_hash.bytes().first<16>(), all.last<16>());

    smb_writer params = rap_make_header(214, "zsT", "B516B16");
    params.raw(bytes_of(user)).zeros(1).u16(uint16_t(data.size()));
    if (!cli_send_trans(cli, {.command = SMBtrans,
                              .name = "\\PIPE\\LANMAN",
                              .params = params,
                              .data = data.bytes(),
                              .max_params = 2})) {
        DEBUG(0, "cli_oem_change_password: Failed to send password change for user %s\n",
              user.c_str());
        return false;
    }
    trans_reply reply;
    if (!cli_receive_trans(cli, reply) || NT_STATUS_IS_ERR(cli_nt_error(cli))) {
        DEBUG(0,
              "cli_oem_change_password: Failed to recieve reply to password change for user %s\n",
              user.c_str());
        return false;
    }
    const int status = rap_status(reply);
    if (status == RAP_NO_STATUS) { // the server has not said that it has the new password
        cli_set_error(cli, NT_STATUS_INVALID_NETWORK_RESPONSE);
        return false;
    }
    cli->rap_error_code = status;
    return status == RAP_SUCCESS;
}

int cli_RNetShareEnum(cli_state *cli, const rap_listing &share) {
    rap_reply reply = rap_call(cli, 0, "WrLeh", "B13BWz", {1, 0xFFE0}, {.max_data = 0xFFE0});
    if (!reply.received) {
        DEBUG(4, "NetShareEnum failed\n");
        return -1;
    }
    if (reply.status != RAP_SUCCESS && reply.status != RAP_MORE_DATA) {
        cli->rap_error_code = reply.status;
        DEBUG(4, "NetShareEnum res=%d\n", reply.status);
        return -1;
    }
    reply.records = "B14Wz"; // a name may take the pad byte, too
    bool sound = true;
    rap_walk(reply, [&](const rap_record &r) {
        const uint32_t comment = r[2].number;
        sound =
            sound && comment >= reply.converter && comment - reply.converter <= reply.data.size();
        if (sound)
            share(r[0].text, uint16_t(r[1].number), r[2].text);
    });
    return reply.count;
}

bool cli_NetServerEnum(cli_state *cli, const std::string &workgroup, uint32_t types,
                       const rap_listing &server) {
    const std::string capitals = strupper_hmem(workgroup);
    uint32_t announced = 0, returned = 0;
    std::optional<std::string> last; // of a reply: the next one goes on there
    rap_reply reply;
    int error = 0;
    for (bool first = true; first || (reply.status == RAP_MORE_DATA && returned < announced);
         first = false) {
        rap_values values{1, 0xFFFF, types, capitals};
        if (!first)
            values.push_back(*last);
        reply = rap_call(cli, first ? 104 : 215, first ? "WrLehDz" : "WrLehDzz", "B16BBDz", values,
                         {.max_params = 8});
        if (reply.status != RAP_SUCCESS && reply.status != RAP_MORE_DATA)
            break;
        if (first)
            announced = le_view{reply.params}.u16(6);
        returned += reply.count;
        const auto before = std::exchange(last, {});
        rap_walk(reply, [&](const rap_record &r) {
            if (!last && before == r[0].text) { // told once already
                returned--;
                return;
            }
            last = r[0].text;
            if (r[4].sound)
                server(r[0].text, r[3].number & ~0x40000000u, r[4].text);
        });
        if (!last && reply.status == RAP_MORE_DATA) {
            error = EINVAL;
            reply.status = RAP_SUCCESS;
        }
    }
    errno = reply.status == RAP_NO_STATUS ? cli_errno(cli) : returned == 0 ? ENOENT : error;
    return returned > 0;
}

bool cli_NetWkstaUserLogon(cli_state *cli, const std::string &user,
                           const std::string &workstation) {
    const rap_reply reply =
        rap_call(cli, 132, "OOWb54WrLh", "WB21BWDWWDDDDDDDzzzD",
                 {1, upper_name(user), strupper_hmem(workstation), 0xFFFF, 0xFFFF},
                 {.layout = "OOWB38B16WrLh"});
    if (!reply.received)
        return false;
    cli->rap_error_code = reply.status;
    if (cli->rap_error_code == RAP_SUCCESS) {
        DEBUG(4, "NetWkstaUserLogon success\n");
        if (reply.data.size() >= 26)
            cli->user_privileges = le_view{reply.data}.u16(24);
    } else {
        DEBUG(1, "NetwkstaUserLogon gave error %d\n", cli->rap_error_code);
    }
    return cli->rap_error_code == RAP_SUCCESS;
}
