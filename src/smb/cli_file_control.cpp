#include "smb/cli_file_control.h"

#include "base/debug.h"
#include "evhub/evhub_task.h"
#include "smb/trans2.h"

enum : uint16_t { // levels of information
    SET_EA = 0x0002,
    QUERY_ALL_EAS = 0x0004,
    SET_DISPOSITION = 0x0102,
    SET_END_OF_FILE = 0x0104,
};

// ---- extended attributes

// All of it in one list: its size, then flags, both lengths, the name and its terminator, the
// value.
bool read_ea_list(std::span<const uint8_t> octets, std::vector<ea_struct> &eas) {
    constexpr size_t header = 4;
    eas.clear();
    const uint32_t total = le_view{octets}.u32(0);
    if (octets.size() < header || total > octets.size())
        return false;
    if (total == 0)
        return true;
    if (total < header)
        return false;
    const le_view data{octets.first(total)};
    std::vector<ea_struct> found;
    for (size_t at = header; at + header <= total;) {
        const size_t name = data.u8(at + 1), value = data.u16(at + 2);
        if (name == 0 || at + header + name + 1 + value > total)
            return false;
        const auto value_octets = data.part(at + header + name + 1, value);
        found.push_back({data.u8(at), {}, {value_octets.begin(), value_octets.end()}});
        pull_string_hmem_fn(nullptr, 0, found.back().name, data.part(at + header, name),
                            STRFLAG_ASCII);
        at += header + name + 1 + value;
    }
    eas = std::move(found);
    return true;
}

static bool ea_list_query(cli_state *cli, uint16_t setup, smb_writer params,
                          std::vector<ea_struct> &eas) {
    eas.clear();
    trans_reply reply;
    return cli_trans2(cli,
                      {.setup = setup,
                       .params = std::move(params),
                       .max_params = 10,
                       .max_data = cli->max_buffer_size},
                      reply) &&
           (read_ea_list(reply.data, eas) || cli_bad_reply(cli));
}

bool cli_get_ea_list_path(cli_state *cli, const std::string &path, std::vector<ea_struct> &eas) {
    return ea_list_query(cli, TRANS2_QPATHINFO, path_params(cli, QUERY_ALL_EAS, path), eas);
}

bool cli_get_ea_list_fnum(cli_state *cli, uint16_t fnum, std::vector<ea_struct> &eas) {
    return ea_list_query(cli, TRANS2_QFILEINFO, file_params(fnum, QUERY_ALL_EAS, 2), eas);
}

static bool ea_set_request(cli_state *cli, uint16_t setup, smb_writer params,
                           const std::string &name, std::span<const uint8_t> value) {
    smb_writer wire_name, list;
    const size_t length = append_wire_string(wire_name, false, name); // with its terminator
    const size_t total = 4 + (name.empty() && value.empty() ? 0 : 4 + length + value.size());
    if (length == 0 || length > 0x100 || total > 0xFFFF) {
        cli_set_error(cli, NT_STATUS_INVALID_PARAMETER);
        return false;
    }
    list.u32(uint32_t(total));
    if (total > 4)
        list.u8(0).u8(uint8_t(length - 1)).u16(uint16_t(value.size())).raw(wire_name).raw(value);
    trans_reply ignored;
    return cli_trans2(cli,
                      {.setup = setup,
                       .params = std::move(params),
                       .data = std::move(list),
                       .max_data = cli->max_buffer_size},
                      ignored);
}

bool cli_set_ea_path(cli_state *cli, const std::string &path, const std::string &name,
                     std::span<const uint8_t> value) {
    return ea_set_request(cli, TRANS2_SETPATHINFO, path_params(cli, SET_EA, path), name, value);
}

bool cli_set_ea_fnum(cli_state *cli, uint16_t fnum, const std::string &name,
                     std::span<const uint8_t> value) {
    return ea_set_request(cli, TRANS2_SETFILEINFO, file_params(fnum, SET_EA, 2), name, value);
}

// ---- control codes

NTSTATUS cli_raw_ioctl(cli_state *cli, uint16_t fnum, uint32_t code, DATA_BLOB &blob) {
    constexpr uint8_t SMBioctl = 0x27;
    smb_request request{.command = SMBioctl};
    request.words.u16(fnum).u16(uint16_t(code >> 16)).u16(uint16_t(code));
    if (!cli_send_smb(cli, std::move(request)) || !cli_receive_smb(cli))
        return NT_STATUS_UNEXPECTED_NETWORK_ERROR;
    if (cli_is_error(cli))
        return cli_nt_error(cli);
    blob.clear();
    return NT_STATUS_OK;
}

// ---- changes in a directory

// The place of the next record, 0 in the last one; action, length of the name, name.
NTSTATUS read_notify_changes(std::span<const uint8_t> params, std::vector<notify_change> &changes) {
    constexpr uint64_t header = 12;
    const le_view data{params};
    std::vector<notify_change> found;
    for (uint64_t at = 0; at + header < data.size();) {
        const uint64_t next = data.u32(at), length = data.u32(at + 8), record = header + length;
        const bool follows = next == record || next == (record + 3) / 4 * 4;
        if ((next != 0 && !follows) || at + record > data.size())
            return NT_STATUS_INVALID_NETWORK_RESPONSE;
        found.push_back({data.u32(at + 4)});
        const auto name = data.part(at + header, length);
        if (pull_ucs2_base_hmem(nullptr, found.back().name, name, STRFLAG_TERMINATE) == 0 &&
            length != 0)
            return NT_STATUS_INTERNAL_ERROR;
        if (next == 0)
            break;
        at += next;
    }
    changes = std::move(found);
    return NT_STATUS_OK;
}

static evhub_task cli_notify_op(evhub_req *req, evhub_context *ev,
                                std::vector<notify_change> &changes, cli_state *cli,
                                trans_request question) {
    evhub_child trans = cli_trans_send(req, ev, cli, std::move(question));
    co_await trans;
    trans_reply reply;
    const NTSTATUS status = cli_trans_recv(trans, reply);
    if (status != NT_STATUS_OK) {
        DEBUG(10, "cli_trans_recv returned %s\n", nt_errstr(status).c_str());
        co_return status;
    }
    co_return read_notify_changes(reply.params, changes);
}

evhub_req *cli_notify_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                           uint32_t buffer_size, uint32_t completion_filter, bool recursive) {
    constexpr uint16_t NOTIFY_CHANGE = 4;
    return evhub_run(ctx, ev, cli_notify_op, cli,
                     trans_request{.command = SMBnttrans,
                                   .function = NOTIFY_CHANGE,
                                   .setup = {uint16_t(completion_filter),
                                             uint16_t(completion_filter >> 16), fnum, recursive},
                                   .max_params = buffer_size});
}

NTSTATUS cli_notify_recv(evhub_req *req, std::vector<notify_change> &changes) {
    return evhub_req_take(req, changes);
}

// ---- end of file, deletion

evhub_req *cli_ftruncate_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli, uint16_t fnum,
                              uint64_t size) {
    trans2_call call{.setup = TRANS2_SETFILEINFO, .params = file_params(fnum, SET_END_OF_FILE, 2)};
    call.data.u64(size);
    return cli_trans2_send(ctx, ev, cli, std::move(call));
}

NTSTATUS cli_ftruncate(cli_state *cli, uint16_t fnum, uint64_t size) {
    return cli_sync_with(cli, cli_ftruncate_send, cli_ftruncate_recv, fnum, size);
}

evhub_req *cli_nt_delete_on_close_send(HMEM_CTX *ctx, evhub_context *ev, cli_state *cli,
                                       uint16_t fnum, bool wanted) {
    trans2_call call{.setup = TRANS2_SETFILEINFO, .params = file_params(fnum, SET_DISPOSITION, 2)};
    call.data.u8(wanted);
    return cli_trans2_send(ctx, ev, cli, std::move(call));
}

NTSTATUS cli_nt_delete_on_close(cli_state *cli, uint16_t fnum, bool wanted) {
    return cli_sync_with(cli, cli_nt_delete_on_close_send, cli_nt_delete_on_close_recv, fnum,
                         wanted);
}
