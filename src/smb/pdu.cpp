#include "smb/pdu.h"

#include "text/charcnv.h"

#include <cstring>

// Places in a packet, its session header included.
constexpr size_t COMMAND = 8, STATUS = 9, FLAGS = 13, FLAGS2 = 14, TID = 28, UID = 32, MID = 34,
                 WORD_COUNT = 36;
constexpr uint16_t FLAGS2_32_BIT_ERROR_CODES = 0x4000;

// ---- reading

uint64_t le_view::number(size_t at, size_t width) const {
    uint64_t value = 0;
    const auto found = part(at, width);
    for (size_t i = found.size(); i-- > 0;)
        value = value << 8 | found[i];
    return value;
}

static bool parse_command(std::span<const uint8_t> packet, size_t at, smb_view &view) {
    const le_view all{packet};
    const size_t words_at = at + 1, words = all.u8(at), count_at = words_at + 2 * words;
    if (count_at + 2 > packet.size()) { // as some servers end a refusal
        view.word_count = 0;
        view.words = view.bytes = {};
        return at < packet.size() && NT_STATUS_IS_ERR(view.status) &&
               view.status != NT_STATUS_MORE_PROCESSING_REQUIRED; // that one refuses nothing
    }
    const size_t bytes_at = count_at + 2;
    view.word_count = words;
    view.words = {all.part(words_at, 2 * words)};
    view.bytes = {
        packet.subspan(bytes_at, std::min<size_t>(all.u16(count_at), packet.size() - bytes_at))};
    return true;
}

bool smb_parse(std::span<const uint8_t> packet, smb_view &view) {
    const le_view all{packet};
    if (packet.size() <= WORD_COUNT || all.u8(0) != 0 || memcmp(&packet[4], "\xFFSMB", 4) != 0)
        return false;
    view = {.command = all.u8(COMMAND),
            .flags = all.u8(FLAGS),
            .flags2 = all.u16(FLAGS2),
            .tid = all.u16(TID),
            .uid = all.u16(UID),
            .mid = all.u16(MID),
            .packet = {packet.subspan(4)}};
    if (view.flags2 & FLAGS2_32_BIT_ERROR_CODES)
        view.status = NTSTATUS{all.u32(STATUS)};
    else if (const uint8_t error_class = all.u8(STATUS))
        view.status = NT_STATUS_DOS(error_class, all.u16(STATUS + 2));
    return parse_command(packet, WORD_COUNT, view);
}

bool is_andx_req(uint8_t command) {
    constexpr uint8_t commands[] = {SMBlockingX,   SMBopenX,    SMBreadX, SMBwriteX,
                                    SMBsesssetupX, SMBulogoffX, SMBtconX, SMBntcreateX};
    return std::ranges::count(commands, command) != 0;
}

NTSTATUS smb_parse_member(std::span<const uint8_t> packet, size_t member, size_t members,
                          smb_view &view) {
    if (!smb_parse(packet, view))
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    for (size_t i = 0;; i++) {
        const bool followed = i + 1 < members && is_andx_req(view.command) &&
                              view.word_count >= 2 && view.words.u8(0) != 0xFF;
        if (i == member) {
            if (followed)
                view.status = NT_STATUS_OK;
            return NT_STATUS_OK;
        }
        if (!followed)
            return NT_STATUS_REQUEST_ABORTED;
        view.command = view.words.u8(0);
        if (!parse_command(packet, size_t{view.words.u16(2)} + 4, view))
            return NT_STATUS_INVALID_NETWORK_RESPONSE;
    }
}

std::string smb_pull_str(const smb_view &view, std::span<const uint8_t> &rest, int flags) {
    const uint8_t *base = view.packet.bytes.data();
    const bool unicode = !(flags & STRFLAG_ASCII) &&
                         ((flags & STRFLAG_UNICODE) || (view.flags2 & FLAGS2_UNICODE_STRINGS));
    if (unicode)
        rest = rest.subspan(std::min(ucs2_align(base, rest.data(), flags), rest.size()));
    char text[256];
    rest = rest.subspan(pull_string_fn(base, view.flags2, text, rest, sizeof text, flags));
    return text;
}

// ---- writing

smb_writer &smb_writer::operator=(smb_writer other) noexcept {
    std::swap(bytes_, other.bytes_);
    ok_ = other.ok_;
    return *this;
}

smb_writer &smb_writer::number(uint64_t value, size_t width) {
    uint8_t bytes[8];
    put_le64(bytes, value);
    return raw({bytes, width});
}

smb_writer &smb_writer::zeros(size_t count) {
    resize_wiped(bytes_, size() + count);
    return *this;
}

smb_writer &smb_writer::raw(std::span<const uint8_t> bytes) {
    const size_t at = size();
    resize_wiped(bytes_, at + bytes.size());
    std::ranges::copy(bytes, bytes_.begin() + ptrdiff_t(at));
    return *this;
}

void smb_writer::set_u16(size_t at, uint16_t value) { put_le16(&bytes_.at(at + 1) - 1, value); }

size_t append_wire_string(smb_writer &block, bool unicode, std::string_view text, int flags) {
    secret source(flags & STRFLAG_UPPER ? std::string_view(strupper_hmem(text)) : text);
    if (flags & STRFLAG_TERMINATE)
        source.resize(source.size() + 1);
    const bool wide = unicode && !(flags & STRFLAG_ASCII);
    const auto converted =
        convert_secret(CHARSET_UNIX, wide ? CHARSET_UTF16LE : CHARSET_DOS, source.bytes(), false);
    if (!converted) {
        block.fail();
        return 0;
    }
    block.raw(converted->bytes());
    return converted->size();
}

size_t smb_bytes_push_str(smb_writer &bytes, bool unicode, std::string_view text, int flags) {
    if (unicode && !(flags & (STRFLAG_ASCII | STRFLAG_NOALIGN)) && bytes.size() % 2 == 0)
        bytes.u8(0);
    return append_wire_string(bytes, unicode, text, flags);
}
