#include "smb/rap_calls.h"

#include "base/debug.h"
#include "crypto/cipher.h"
#include "crypto/password_hash.h"
#include "crypto/pw_buffer.h"
#include "text/charcnv.h"

#include <cerrno>

static const char PIPE_LANMAN[] = "\\PIPE\\LANMAN";
enum : int { RAP_SUCCESS = 0, RAP_MORE_DATA = 234, RAP_NO_STATUS = -1 };

// The number of the call and two texts of letters, which describe its parameters and its records.
static smb_writer rap_request(uint16_t opcode, std::string_view params, std::string_view records) {
    smb_writer request;
    request.u16(opcode).raw(bytes_of(params)).zeros(1).raw(bytes_of(records)).zeros(1);
    return request;
}

static int status_of(const trans_reply &reply) {
    return reply.params.size() < 2 ? int{RAP_NO_STATUS} : le_view{reply.params}.u16(0);
}

// A text of a reply, up to its terminator or to the end of its field.
static bool text_in(le_view field, std::string &text) {
    const std::string_view all(reinterpret_cast<const char *>(field.bytes.data()), field.size());
    return pull_ascii_hmem(text, all.substr(0, all.find('\0')));
}

// The text that a record points to. The server's pointers begin at its `converter`.
static bool text_behind(le_view data, uint16_t pointer, uint16_t converter, std::string &text) {
    text.clear();
    const int at = pointer - converter;
    return at == 0 ||
           (at > 0 && size_t(at) <= data.size() && text_in({data.bytes.subspan(size_t(at))}, text));
}

bool cli_api(cli_state *cli, std::span<const uint8_t> params, uint32_t max_params,
             std::span<const uint8_t> data, uint32_t max_data, trans_reply &reply) {
    (void)cli_send_trans(cli, {.command = SMBtrans,
                               .name = PIPE_LANMAN,
                               .params = params,
                               .data = data,
                               .max_params = max_params,
                               .max_data = max_data});
    return cli_receive_trans(cli, reply);
}

bool cli_oem_change_password(cli_state *cli, const std::string &user, const secret &new_password,
                             const secret &old_password) {
    if (user.size() >= 255) {
        DEBUG(0, "cli_oem_change_password: user name %s is too long.\n", user.c_str());
        cli_set_error(cli, NT_STATUS_INVALID_PARAMETER);
        return false;
    }
    // The new password under the hash of the old one, then the old hash under that of the new one.
    secret data(PW_BUFFER_SIZE + 16), old_hash(size_t{16}), new_hash(size_t{16});
    const std::span all(data.data(), data.size());
    if (!has_lm_hash(old_password.text()) || !has_lm_hash(new_password.text()) ||
        !encode_pw_buffer(all.first<PW_BUFFER_SIZE>(), new_password.text(), STRFLAG_ASCII)) {
        cli_set_error(cli, NT_STATUS_ILL_FORMED_PASSWORD);
        return false;
    }
    E_deshash(old_password.text(), bytes_out<16>(old_hash.data(), 16));
    E_deshash(new_password.text(), bytes_out<16>(new_hash.data(), 16));
    arcfour_crypt(all.first<PW_BUFFER_SIZE>(), old_hash.bytes().first<16>());
    E_old_pw_hash(new_hash.bytes().first<14>(), old_hash.bytes().first<16>(), all.last<16>());

    smb_writer params = rap_request(214, "zsT", "B516B16");
    params.raw(bytes_of(user)).zeros(1).u16(uint16_t(data.size()));
    if (!cli_send_trans(cli, {.command = SMBtrans,
                              .name = PIPE_LANMAN,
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
    if (!reply.params.empty())
        cli->rap_error_code = status_of(reply);
    return cli->rap_error_code == RAP_SUCCESS;
}

int cli_RNetShareEnum(cli_state *cli, const rap_listing &share) {
    smb_writer params = rap_request(0, "WrLeh", "B13BWz");
    params.u16(1).u16(0xFFE0);
    trans_reply reply;
    if (!cli_api(cli, params, 1024, {}, 0xFFE0, reply)) {
        DEBUG(4, "NetShareEnum failed\n");
        return -1;
    }
    const int status = status_of(reply);
    if (status != RAP_SUCCESS && status != RAP_MORE_DATA) {
        DEBUG(4, "NetShareEnum res=%d\n", status);
        return -1;
    }
    const le_view head{reply.params}, data{reply.data};
    const uint16_t converter = head.u16(2), count = head.u16(4);
    for (size_t i = 0; i < count; i++) {
        const le_view record{data.part(20 * i, 20)};
        const int comment_at = record.u16(16) - converter;
        if (record.size() == 0 || comment_at < 0 || size_t(comment_at) > data.size())
            break;
        std::string name, comment;
        if (text_in({record.part(0, 14)}, name) &&
            text_behind(data, record.u16(16), converter, comment))
            share(name, record.u16(14), comment);
    }
    return count;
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
            rap_request(first ? 104 : 215, first ? "WrLehDz" : "WrLehDzz", "B16BBDz");
        params.u16(1).u16(0xFFFF).u32(types);
        append_wire_string(params, false, workgroup, STRFLAG_TERMINATE | STRFLAG_UPPER);
        if (!first)
            params.raw(resume.value_or(DATA_BLOB())).zeros(1);
        if (!params.ok())
            return false;
        trans_reply reply;
        status = cli_api(cli, params, 8, {}, 0xFFFF, reply) ? status_of(reply) : RAP_NO_STATUS;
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
            const int comment_at = record.u16(22) - converter;
            std::string name, comment;
            if (comment_at >= 0 && size_t(comment_at) < data.size() &&
                text_in({record.part(0, 16)}, name) &&
                text_behind(data, record.u16(22), converter, comment))
                server(name, record.u32(18) & ~0x40000000u, comment);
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
    smb_writer params = rap_request(132, "OOWb54WrLh", "WB21BWDWWDDDDDDDzzzD");
    params.u16(1);
    const auto field = [&](const std::string &text, size_t size) { // fixed, filled with zeros
        smb_writer wire;
        const size_t length = append_wire_string(wire, false, text, STRFLAG_UPPER);
        if (!wire.ok() || length > size)
            params.fail(); // it would name somebody else
        else
            params.raw(wire).zeros(size - length);
    };
    field(user, 38);
    field(workstation, 16);
    params.u16(0xFFFF).u16(0xFFFF);
    trans_reply reply;
    if (!params.ok()) {
        cli_set_error(cli, NT_STATUS_INVALID_PARAMETER);
        return false;
    }
    if (!cli_api(cli, params, 1024, {}, 0xFFFF, reply))
        return false;
    cli->rap_error_code = status_of(reply);
    if (cli->rap_error_code == RAP_SUCCESS) {
        DEBUG(4, "NetWkstaUserLogon success\n");
        if (reply.data.size() >= 26)
            cli->user_privileges = le_view{reply.data}.u16(24);
    } else {
        DEBUG(1, "NetwkstaUserLogon gave error %d\n", cli->rap_error_code);
    }
    return cli->rap_error_code == RAP_SUCCESS;
}
