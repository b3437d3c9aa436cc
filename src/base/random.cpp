/*
 * Draws bytes from getrandom, or from a test's source when one is set, and makes numbers and texts
 * from them. The other random functions get their bytes through generate_random_buffer.
 * generate_unique_strs stands apart: it counts and draws nothing.
 */
#include "base/random.h"

#include "base/bytes.h"
#include "base/debug.h"
#include "base/fault.h"

#include <cctype>
#include <cerrno>
#include <sys/random.h>

static void (*random_source)(std::span<uint8_t>) = nullptr;

void set_random_source(void (*fill)(std::span<uint8_t>)) { random_source = fill; }

void generate_random_buffer(std::span<uint8_t> out) {
    if (random_source)
        return random_source(out);
    while (!out.empty()) {
        // A call may deliver fewer bytes than asked for, so the span shrinks until it is empty. An
        // interrupted call is tried again.
        ssize_t got = getrandom(out.data(), out.size(), 0);
        if (got >= 0)
            out = out.subspan(got);
        else if (errno != EINTR)
            smb_panic("no random numbers");
    }
}

void generate_secret_buffer(std::span<uint8_t> out) { generate_random_buffer(out); }

uint32_t generate_random() {
    uint8_t b[4];
    generate_random_buffer(b);
    return get_le32(b);
}

std::string generate_random_str_list(size_t length, std::string_view alphabet) {
    std::vector<uint8_t> bytes(length);
    generate_random_buffer(bytes);
    std::string text;
    // The alphabet must hold at least one character, because its size is the divisor.
    for (uint8_t byte : bytes)
        text += alphabet[uint32_t(int8_t(byte)) % alphabet.size()];
    return text;
}

std::string generate_random_str(size_t length) {
    for (;;) {
        std::string text = generate_random_str_list(
            length, "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+_-#.,");
        // Without the exception for short texts, lengths 0 to 2 would loop for ever, as they
        // cannot hold three classes.
        if (length <= 6 || check_password_quality(text))
            return text;
    }
}

bool check_password_quality(std::string_view text) {
    size_t digit = 0, upper = 0, lower = 0, special = 0, high = 0;
    for (unsigned char c : text)
        (isdigit(c)   ? digit
         : isupper(c) ? upper
         : islower(c) ? lower
         : c < 0x80   ? special
                      : high)++;
    return (digit > 0) + (upper > 0) + (lower > 0) + (special > 0) >= 3 || high > text.size() / 2;
}

std::vector<std::string> generate_unique_strs(size_t length, uint32_t num) {
    constexpr std::string_view digits = "abcdefghijklmnopqrstuvwxyz0123456789+_-#.,";
    std::vector<std::string> texts;
    if (length == 0)
        return texts;
    for (uint32_t i = 0; i < num; i++) {
        std::string text;
        // The number i is written in base 42, lowest digit first, and padded with "a": 42 gives
        // "ab" at length 2. At length 1 a rest of 1 remains, so it does not fit.
        uint32_t rest = i;
        for (; text.size() < length; rest /= digits.size())
            text += digits[rest % digits.size()];
        if (rest != 0) {
            DEBUG(0, "%s:%d: Too many combinations %u for length %u\n", __FILE__, __LINE__, num,
                  unsigned(length));
            return {};
        }
        texts.push_back(std::move(text));
    }
    return texts;
}
