#include "rpc/init_samr.h"

#include "base/random.h"
#include "crypto/cipher.h"
#include "crypto/pw_buffer.h"
#include "text/push_pull.h"

// The password in its buffer, under a key of any length.
static NTSTATUS crypt_password(const secret &password, const secret &key, secret &buffer) {
    buffer = secret(PW_BUFFER_SIZE);
    const std::span<uint8_t, PW_BUFFER_SIZE> bytes(buffer.data(), PW_BUFFER_SIZE);
    if (!encode_pw_buffer(bytes, password.text(), STRFLAG_UNICODE))
        return NT_STATUS_ILL_FORMED_PASSWORD;
    return arcfour_crypt_blob(bytes, key.bytes()) ? NT_STATUS_OK : NT_STATUS_NO_USER_SESSION_KEY;
}

NTSTATUS init_samr_CryptPassword(const secret &password, const secret &session_key,
                                 samr_CryptPassword &out) {
    return crypt_password(password, session_key, out.data);
}

NTSTATUS init_samr_CryptPasswordEx(const secret &password, const secret &session_key,
                                   samr_CryptPasswordEx &out) {
    constexpr size_t size = PW_BUFFER_SIZE + 16;
    if (session_key.empty())
        return NT_STATUS_NO_USER_SESSION_KEY;
    out.data = secret(size);
    const std::span<uint8_t, size> bytes(out.data.data(), size);
    if (!encode_pw_buffer(bytes.first<PW_BUFFER_SIZE>(), password.text(), STRFLAG_UNICODE))
        return NT_STATUS_ILL_FORMED_PASSWORD;
    generate_random_buffer(bytes.last<16>());
    encode_or_decode_arc4_passwd_buffer(bytes, session_key.bytes());
    return NT_STATUS_OK;
}

NTSTATUS init_netr_CryptPassword(const secret &password, const secret &session_key,
                                 netr_CryptPassword &out) {
    constexpr size_t length_at = PW_BUFFER_SIZE - 4;
    secret buffer;
    const NTSTATUS status = crypt_password(password, session_key, buffer);
    if (status != NT_STATUS_OK)
        return status;
    out.length = get_le32(buffer.data() + length_at);
    buffer.resize(length_at);
    out.data = std::move(buffer);
    return NT_STATUS_OK;
}
