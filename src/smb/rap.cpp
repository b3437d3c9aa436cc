#include "smb/rap.h"

#include "text/charcnv.h"

// ---- letters

namespace {
struct rap_letter {
    char kind;
    size_t size = 0; // the number behind it

    size_t in_record() const {
        switch (kind) {
        case 'W':
        case 'N':
            return 2;
        case 'D':
        case 'z':
            return 4;
        default:
            return std::max<size_t>(size, 1);
        }
    }
};
} // namespace

static std::vector<rap_letter> read_letters(std::string_view text) {
    std::vector<rap_letter> letters;
    for (const char c : text)
        if (c >= '0' && c <= '9')
            letters.back().size = 10 * letters.back().size + size_t(c - '0');
        else
            letters.push_back({c});
    return letters;
}

// ---- requests

smb_writer rap_make_header(uint16_t opcode, std::string_view params, std::string_view records) {
    smb_writer header;
    header.u16(opcode).raw(bytes_of(params)).u8(0).raw(bytes_of(records)).u8(0);
    return header;
}

static void put_value(smb_writer &out, rap_letter letter, const rap_value &value) {
    if (letter.kind == 'z') {
        append_wire_string(out, false, value.text);
    } else if (letter.kind == 'D') {
        out.u32(value.number);
    } else if (letter.kind == 'W' || letter.kind == 'L') {
        out.u16(uint16_t(value.number));
    } else if (letter.size == 0) {
        out.u8(uint8_t(value.number));
    } else {
        const size_t length = append_wire_string(out, false, value.text, 0);
        if (length > letter.size)
            out.fail();
        else
            out.zeros(letter.size - length);
    }
}

static void put_params(smb_writer &out, std::string_view letters, const rap_values &values,
                       size_t record_size) {
    constexpr std::string_view with_a_value = "WDLzbB";
    auto value = values.begin();
    for (const rap_letter letter : read_letters(letters))
        if (letter.kind == 'T')
            out.u16(uint16_t(record_size));
        else if (with_a_value.find(letter.kind) != with_a_value.npos)
            put_value(out, letter, *value++);
}

// The record, and behind it the texts that it points to: their places count from its start.
static smb_writer make_record(std::string_view text, const rap_values &values) {
    smb_writer record, texts;
    if (values.empty())
        return record;
    const std::vector<rap_letter> letters = read_letters(text);
    size_t size = 0;
    for (const rap_letter letter : letters)
        size += letter.in_record();
    for (auto value = values.begin(); const rap_letter letter : letters) {
        if (letter.kind == 'z')
            record.u32(uint32_t(size + texts.size()));
        put_value(letter.kind == 'z' ? texts : record, letter, *value++);
    }
    if (!texts.ok())
        record.fail();
    record.raw(texts);
    return record;
}

bool cli_api(cli_state *cli, std::span<const uint8_t> params, uint32_t max_params,
             std::span<const uint8_t> data, uint32_t max_data, trans_reply &reply) {
    return cli_send_trans(cli, {.command = SMBtrans,
                                .name = "\\PIPE\\LANMAN",
                                .params = params,
                                .data = data,
                                .max_params = max_params,
                                .max_data = max_data}) &&
           cli_receive_trans(cli, reply);
}

rap_reply rap_call(cli_state *cli, uint16_t opcode, std::string_view letters,
                   std::string_view record_letters, const rap_values &values,
                   const rap_options &options) {
    const smb_writer record = make_record(record_letters, options.record);
    smb_writer params = rap_make_header(opcode, letters, record_letters);
    put_params(params, options.layout.empty() ? letters : options.layout, values, record.size());
    if (options.second)
        params.raw(bytes_of(*options.second)).u8(0);
    rap_reply reply;
    reply.opcode = opcode;
    reply.records = record_letters;
    reply.second = options.second.value_or("");
    if (!params.ok() || !record.ok()) {
        cli_set_error(cli, NT_STATUS_INVALID_PARAMETER);
        return reply;
    }
    reply.received = cli_api(cli, params, options.max_params, record, options.max_data, reply) &&
                     !NT_STATUS_IS_ERR(cli_nt_error(cli)); // whatever stands beside it
    if (!reply.received)
        return reply;
    reply.status = rap_status(reply);
    if (reply.status == RAP_NO_STATUS)
        (void)cli_bad_reply(cli);
    const le_view head{reply.params};
    reply.converter = head.u16(2);
    if (head.size() > 2 && (reply.status == RAP_SUCCESS || reply.status == RAP_MORE_DATA))
        reply.count = letters.find('e') == letters.npos ? 1 : head.u16(4);
    return reply;
}

// ---- replies

int rap_status(const trans_reply &reply) {
    return reply.params.size() < 2 ? int{RAP_NO_STATUS} : le_view{reply.params}.u16(0);
}

std::string rap_text(le_view field) {
    const std::string_view all(reinterpret_cast<const char *>(field.bytes.data()), field.size());
    std::string text;
    (void)pull_ascii_hmem(text, all.substr(0, all.find('\0')));
    return text;
}

std::optional<std::string> rap_text_at(le_view data, uint16_t pointer, uint16_t converter) {
    if (pointer < converter || size_t(pointer - converter) >= data.size())
        return {};
    const size_t at = size_t(pointer - converter);
    return at == 0 ? "" : rap_text({data.bytes.subspan(at)});
}

static rap_field read_field(const rap_reply &reply, rap_letter letter, le_view field) {
    if (letter.kind == 'z') {
        const auto text = rap_text_at({reply.data}, field.u16(0), reply.converter);
        return {field.u16(0), text.value_or(""), text.has_value()};
    }
    if (letter.kind == 'B' && letter.size > 0)
        return {0, rap_text(field)};
    return {field.size() == 1 ? field.u8(0) : field.size() == 2 ? field.u16(0) : field.u32(0)};
}

static bool read_record(const rap_reply &reply, const std::vector<rap_letter> &letters, size_t &at,
                        rap_record &record) {
    record.clear();
    for (const rap_letter letter : letters) {
        const le_view field{le_view{reply.data}.part(at, letter.in_record())};
        if (field.size() == 0)
            return false;
        record.push_back(read_field(reply, letter, field));
        at += field.size();
    }
    return true;
}

void rap_walk(const rap_reply &reply, const rap_reader &read, const rap_reader &read_second) {
    const std::vector<rap_letter> first = read_letters(reply.records),
                                  second = read_letters(reply.second);
    rap_record record;
    size_t at = 0;
    for (size_t i = 0; i < reply.count && read_record(reply, first, at, record); i++) {
        read(record);
        const size_t followers = second.empty() ? 0 : record.back().number;
        for (size_t j = 0; j < followers; j++) {
            if (!read_record(reply, second, at, record))
                return;
            read_second(record);
        }
    }
}
