#include "smb/rap_calls.h"

#include "base/debug.h"
#include "crypto/cipher.h"
#include "crypto/password_hash.h"
#include "crypto/pw_buffer.h"
#include "text/charcnv.h"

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
    if (!cli_receive_trans(cli, reply)) {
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
    errno = 0;
    int status;
    uint32_t announced = 0, returned = 0;
    std::optional<DATA_BLOB> resume; // the name field of the last server
    bool first = true;
    do {
        smb_writer params =
            rap_make_header(first ? 104 : 215, first ? "WrLehDz" : "WrLehDzz", "B16BBDz");
        params.u16(1).u16(0xFFFF).u32(types);
        append_wire_string(params, false, workgroup, STRFLAG_TERMINATE | STRFLAG_UPPER);
        if (!first)
            params.raw(resume.value_or(DATA_BLOB())).zeros(1);
        if (!params.ok())
            return false;
        trans_reply reply;
        status = cli_api(cli, params, 8, {}, 0xFFFF, reply) ? rap_status(reply) : RAP_NO_STATUS;
        if (status != RAP_SUCCESS && status != RAP_MORE_DATA)
            break;

        const le_view head{reply.params}, data{reply.data};
        const uint16_t converter = head.u16(2), count = head.u16(4);
        const auto name_field = [](le_view record) {
            const auto field = record.part(0, 16);
            return DATA_BLOB(field.begin(), std::ranges::find(field, 0));
        };
        if (first)
            announced = head.u16(6);
        returned += count;
        size_t i = 0;
        if (resume && count > 0 && name_field(data) == *resume) { // told once already
            returned--;
            i++;
        }
        resume.reset();
        for (; i < count; i++) {
            const le_view record{data.part(26 * i, 26)};
            if (record.size() == 0)
                break;
            resume = name_field(record);
            if (const auto comment = rap_text_at(data, record.u16(22), converter))
                server(rap_text({record.part(0, 16)}), record.u32(18) & ~0x40000000u, *comment);
        }
        if (!resume && status == RAP_MORE_DATA) {
            errno = EINVAL;
            status = RAP_SUCCESS;
        }
        first = false;
    } while (status == RAP_MORE_DATA && returned < announced);

    if (status == RAP_NO_STATUS)
        errno = cli_errno(cli);
    else if (returned == 0)
        errno = ENOENT;
    return returned > 0;
}

bool cli_NetWkstaUserLogon(cli_state *cli, const std::string &user,
                           const std::string &workstation) {
    const rap_reply reply =
        rap_call(cli, 132, "OOWb54WrLh", "WB21BWDWWDDDDDDDzzzD",
                 {1, strupper_hmem(user), strupper_hmem(workstation), 0xFFFF, 0xFFFF},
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
