#include "crypto/password_hash.h"

#include "base/bytes.h"
#include "base/secret.h"
#include "crypto/hash.h"
#include "text/charcnv.h"
#include "text/letter_case.h"

#include <optional>

static std::optional<secret> utf16_of(std::string_view password, bool allow_bad) {
    return convert_secret(CHARSET_UNIX, CHARSET_UTF16LE, bytes_of(password), allow_bad);
}

static std::optional<secret> upper_dos_of(std::string_view password, bool allow_bad) {
    auto text = utf16_of(password, allow_bad);
    if (!text)
        return {};
    for (size_t i = 0; i + 1 < text->size(); i += 2) {
        uint8_t *unit = text->data() + i;
        char16_t upper = toupper_w(char16_t(unit[0] | unit[1] << 8));
        unit[0] = uint8_t(upper), unit[1] = uint8_t(upper >> 8);
    }
    return convert_secret(CHARSET_UTF16LE, CHARSET_DOS, text->bytes(), allow_bad);
}

bool has_lm_hash(std::string_view password) { return upper_dos_of(password, false).has_value(); }

bool E_deshash(std::string_view password, bytes_out<16> p16) {
    std::optional<secret> dos = upper_dos_of(password, false);
    const bool whole = dos && dos->size() <= 14;
    if (!dos)
        dos = upper_dos_of(password, true);
    secret p14 = dos.value_or(secret());
    p14.resize(14);
    E_P16(p14.bytes().first<14>(), p16);
    return whole;
}

bool E_md4hash(std::string_view password, bytes_out<16> p16) {
    std::optional<secret> text = utf16_of(password, false);
    const bool whole = text.has_value();
    if (!whole)
        text = utf16_of(password, true);
    mdfour(p16, text ? text->bytes() : bytes_of(password)); // never a fixed hash
    return whole;
}
hash16 nt_hash_of(std::string_view password) {
    hash16 hash;
    E_md4hash(password, hash.out());
    return hash;
}

void nt_lm_owf_gen(std::string_view password, bytes_out<16> nt_p16, bytes_out<16> lm_p16) {
    E_md4hash(password, nt_p16);
    E_deshash(password, lm_p16);
}

void E_md5hash(bytes_in<16> salt, bytes_in<16> nt_hash, bytes_out<16> out) {
    md5(out, {salt, nt_hash});
}
