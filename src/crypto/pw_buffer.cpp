#include "crypto/pw_buffer.h"

#include "base/bytes.h"
#include "base/debug.h"
#include "base/random.h"
#include "crypto/cipher.h"
#include "crypto/hash.h"
#include "crypto/hash16.h"
#include "text/push_pull.h"

#include <algorithm>

// ---- Password buffers

static constexpr size_t AREA = 512; // the length follows it

bool set_pw_in_buffer(bytes_out<PW_BUFFER_SIZE> buffer, std::span<const uint8_t> password) {
    if (password.size() > AREA)
        return false;
    size_t start = AREA - password.size();
    generate_random_buffer(buffer.first(start));
    std::ranges::copy(password, buffer.begin() + start);
    put_le32(&buffer[AREA], uint32_t(password.size()));
    return true;
}

bool extract_pw_from_buffer(bytes_in<PW_BUFFER_SIZE> buffer, secret &password) {
    uint32_t size = get_le32(&buffer[AREA]);
    if (size > AREA)
        return false;
    password = secret(buffer.subspan(AREA - size, size));
    return true;
}

bool encode_pw_buffer(bytes_out<PW_BUFFER_SIZE> buffer, std::string_view password,
                      int string_flags) {
    charset_t charset = string_flags & STRFLAG_ASCII ? CHARSET_DOS : CHARSET_UTF16LE;
    std::optional<secret> text = convert_secret(CHARSET_UNIX, charset, bytes_of(password), false);
    return text && set_pw_in_buffer(buffer, text->bytes());
}

bool decode_pw_buffer(bytes_in<PW_BUFFER_SIZE> buffer, secret &password, charset_t charset) {
    password = secret();
    secret text;
    if (!extract_pw_from_buffer(buffer, text)) {
        DEBUG(0, "decode_pw_buffer: incorrect password length (%d).\n",
              int(get_le32(&buffer[AREA])));
        DEBUG(0, "decode_pw_buffer: check that 'encrypt passwords = yes'\n");
        return false;
    }
    std::optional<secret> converted = convert_secret(charset, CHARSET_UNIX, text.bytes(), false);
    if (!converted) {
        DEBUG(0, "decode_pw_buffer: failed to convert incoming password\n");
        return false;
    }
    password = std::move(*converted);
    return true;
}

static hash16 md5_of(std::span<const uint8_t> first, std::span<const uint8_t> second) {
    hash16 digest;
    md5(digest.out(), {first, second});
    return digest;
}

void encode_or_decode_arc4_passwd_buffer(bytes_out<PW_BUFFER_SIZE + 16> buffer,
                                         std::span<const uint8_t> session_key) {
    arcfour_crypt(buffer.first<PW_BUFFER_SIZE>(), md5_of(buffer.last<16>(), session_key).out());
}

std::optional<wkssvc_PasswordBuffer>
encode_wkssvc_join_password_buffer(std::string_view password,
                                   std::span<const uint8_t> session_key) {
    wkssvc_PasswordBuffer out;
    auto confounder = std::span(out.data).first<8>();
    auto buffer = std::span(out.data).last<PW_BUFFER_SIZE>();
    if (!encode_pw_buffer(buffer, password, STRFLAG_UNICODE))
        return std::nullopt;
    generate_random_buffer(confounder);
    arcfour_crypt(buffer, md5_of(session_key, confounder).out());
    return out;
}

WERROR decode_wkssvc_join_password_buffer(const wkssvc_PasswordBuffer *buffer,
                                          std::span<const uint8_t> session_key, secret &password) {
    password = secret();
    if (!buffer)
        return WERR_BAD_PASSWORD;
    if (session_key.size() != 16) {
        DEBUG(10, "invalid session key\n");
        return WERR_BAD_PASSWORD;
    }
    auto confounder = std::span(buffer->data).first<8>();
    secret plain(std::span(buffer->data).last<PW_BUFFER_SIZE>());
    bytes_out<PW_BUFFER_SIZE> area(plain.data(), PW_BUFFER_SIZE);
    arcfour_crypt(area, md5_of(session_key, confounder).out());
    return decode_pw_buffer(area, password, CHARSET_UTF16LE) ? WERR_OK : WERR_BAD_PASSWORD;
}

// ---- Values under a session key: length, revision, value, zeros up to whole blocks

bool sess_crypt_blob(std::span<uint8_t> out, std::span<const uint8_t> in,
                     std::span<const uint8_t> session_key, bool forward) {
    if (session_key.size() < 7)
        return false;
    size_t k = 0; // 0, 7, 2, 9 and again for a key of 16 bytes
    for (size_t i = 0; i < in.size(); i += 8, k += 7) {
        size_t size = std::min<size_t>(in.size() - i, 8);
        std::array<uint8_t, 8> block{}, crypted;
        std::copy_n(&in[i], size, block.begin());
        if (k + 7 > session_key.size())
            k = session_key.size() - k;
        des_crypt56(crypted, block, session_key.subspan(k).first<7>(), forward);
        std::copy_n(crypted.begin(), size, &out[i]);
    }
    return true;
}

DATA_BLOB sess_encrypt_blob(std::span<const uint8_t> value, std::span<const uint8_t> session_key) {
    secret plain((8 + value.size() + 7) / 8 * 8);
    put_le32(plain.data(), uint32_t(value.size()));
    put_le32(plain.data() + 4, 1);
    std::ranges::copy(value, plain.data() + 8);
    DATA_BLOB out(plain.size());
    return sess_crypt_blob(out, plain.bytes(), session_key, true) ? out : DATA_BLOB();
}

DATA_BLOB sess_encrypt_string(std::string_view text, std::span<const uint8_t> session_key) {
    return sess_encrypt_blob(bytes_of(text), session_key);
}

std::optional<secret> sess_decrypt_string(std::span<const uint8_t> blob,
                                          std::span<const uint8_t> session_key) {
    secret plain(blob.size());
    if (blob.size() < 8 || !sess_crypt_blob({plain.data(), plain.size()}, blob, session_key, false))
        return std::nullopt;
    uint32_t size = get_le32(plain.data()), revision = get_le32(plain.data() + 4);
    if (revision != 1) {
        DEBUG(0, "Unexpected revision number %d in session crypted string\n", int(revision));
        return std::nullopt;
    }
    if (size > blob.size() - 8) {
        DEBUG(0, "Invalid crypt length %d\n", int(size));
        return std::nullopt;
    }
    std::string_view text = plain.text().substr(8, size);
    return secret(text.substr(0, text.find('\0')));
}

NTSTATUS sess_decrypt_blob(std::span<const uint8_t> blob, std::span<const uint8_t> session_key,
                           secret &value) {
    if (blob.size() < 8) {
        DEBUG(0, "Unexpected length %d in session crypted secret (BLOB)\n", int(blob.size()));
        return NT_STATUS_INVALID_PARAMETER;
    }
    secret plain(blob.size());
    if (!sess_crypt_blob({plain.data(), plain.size()}, blob, session_key, false))
        return NT_STATUS_INVALID_PARAMETER;
    uint32_t size = get_le32(plain.data()), revision = get_le32(plain.data() + 4);
    if (revision != 1) {
        DEBUG(2, "Unexpected revision number %d in session crypted secret (BLOB)\n", int(revision));
        return NT_STATUS_UNKNOWN_REVISION;
    }
    if (size > blob.size() - 8) {
        DEBUG(0, "Invalid crypt length %d in session crypted secret (BLOB)\n", int(size));
        return NT_STATUS_WRONG_PASSWORD;
    }
    value = secret(plain.bytes().subspan(8, size));
    return NT_STATUS_OK;
}
