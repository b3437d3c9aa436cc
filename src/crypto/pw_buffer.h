#pragma once
// Passwords on their way to a server: in buffers that hide their length, and values encrypted under
// a session key.
#include "base/data_blob.h"
#include "base/ntstatus.h"
#include "base/secret.h"
#include "base/werror.h"
#include "crypto/des.h"
#include "text/charcnv.h"

#include <optional>

// 512 bytes with the password at their end, random bytes before it, and its length.
inline constexpr size_t PW_BUFFER_SIZE = 516;

// The password as STRFLAG_UNICODE or STRFLAG_ASCII asks (base/push_pull.h). False, and nothing may
// be sent, when it has a character that the charset lacks or needs more than 512 bytes: the server
// would store another password.
[[nodiscard]] bool encode_pw_buffer(bytes_out<PW_BUFFER_SIZE> buffer, std::string_view password,
                                    int string_flags);
bool decode_pw_buffer(bytes_in<PW_BUFFER_SIZE> buffer, secret &password, charset_t charset);
// The same with bytes that need no conversion.
bool set_pw_in_buffer(bytes_out<PW_BUFFER_SIZE> buffer, std::span<const uint8_t> password);
bool extract_pw_from_buffer(bytes_in<PW_BUFFER_SIZE> buffer, secret &password);

// A password buffer under RC4, followed by the 16-byte confounder that is part of its key. The same
// call encrypts and decrypts.
void encode_or_decode_arc4_passwd_buffer(bytes_out<PW_BUFFER_SIZE + 16> buffer,
                                         std::span<const uint8_t> session_key);

// The form in which a machine joins a domain: an 8-byte confounder, then the encrypted buffer.
struct wkssvc_PasswordBuffer {
    std::array<uint8_t, 8 + PW_BUFFER_SIZE> data{};
};
std::optional<wkssvc_PasswordBuffer>
encode_wkssvc_join_password_buffer(std::string_view password, std::span<const uint8_t> session_key);
WERROR decode_wkssvc_join_password_buffer(const wkssvc_PasswordBuffer *buffer,
                                          std::span<const uint8_t> session_key, secret &password);

// DES with keys that step through the session key. A session key under 7 bytes is refused, with an
// empty result or NT_STATUS_INVALID_PARAMETER.
bool sess_crypt_blob(std::span<uint8_t> out, std::span<const uint8_t> in,
                     std::span<const uint8_t> session_key, bool forward);
DATA_BLOB sess_encrypt_string(std::string_view text, std::span<const uint8_t> session_key);
std::optional<secret> sess_decrypt_string(std::span<const uint8_t> blob,
                                          std::span<const uint8_t> session_key);
DATA_BLOB sess_encrypt_blob(std::span<const uint8_t> value, std::span<const uint8_t> session_key);
NTSTATUS sess_decrypt_blob(std::span<const uint8_t> blob, std::span<const uint8_t> session_key,
                           secret &value);
