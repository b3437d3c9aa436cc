#include "text/escape.h"

#include "text/charcnv.h"
#include "text/encode.h"

#include <algorithm>
#include <utility>

namespace {

constexpr size_t npos = std::string_view::npos;

bool among(char c, std::string_view set) { return set.find(c) != npos; }

std::string escape_url(std::string_view text, std::string_view more) {
    std::string url;
    for (char c : text) {
        auto byte = uint8_t(c);
        if (byte <= 0x20 || byte >= 0x7F || among(c, "<>\"#{}|\\^~[]`'") || among(c, more))
            url += hex_text({&byte, 1}, "0123456789ABCDEF", "%");
        else
            url += c;
    }
    return url;
}

} // namespace

std::optional<std::string> escape_shell_string(std::string_view command) {
    static constexpr std::string_view plain = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ"
                                              "abcdefghijklmnopqrstuvwxyz_/ \t.,";
    static constexpr std::string_view special_in_quotes = "$`\n\"\\";
    const auto is_special = [](char byte) { return uint8_t(byte) < 0x80 && !among(byte, plain); };
    std::string escaped;
    char quote = 0; // the open one
    bool after_backslash = false;
    for (size_t i = 0, size; i < command.size(); i += size) {
        if (next_codepoint(command.substr(i), size) == INVALID_CODEPOINT)
            return std::nullopt;
        char c = command[i];
        const std::string_view character = command.substr(i, size);
        if (size > 1 && quote != '\'' && std::ranges::any_of(character, is_special)) {
            // In some charsets "|" and the like end longer characters, and most shells read bytes.
            if (std::exchange(after_backslash, false))
                escaped.pop_back();
            const std::string outer(quote ? 1 : 0, quote);
            escaped += outer + '\'' + std::string(character) + '\'' + outer;
            continue;
        }
        if (size > 1 || after_backslash) {
            after_backslash = false;
        } else if (quote == '\'') {
            if (c == quote)
                quote = 0;
        } else if (quote == '"') {
            if (c == '\\' && i + 1 < command.size() && uint8_t(command[i + 1]) >= 0x80)
                escaped += c; // means the same, and spares the quote that may be put behind it
            else if (c == '\\')
                after_backslash =
                    i + 1 < command.size() && among(command[i + 1], special_in_quotes);
            else if (c == quote)
                quote = 0;
            else if (among(c, special_in_quotes))
                escaped += '\\';
        } else if (c == '\\') {
            after_backslash = true;
        } else if (c == '\'' || c == '"') {
            quote = c;
        } else if (!among(c, plain)) {
            escaped += '\\';
        }
        escaped += character;
    }
    return escaped;
}

std::string escape_ldap_string(std::string_view text) {
    std::string escaped;
    for (char c : text) {
        auto byte = uint8_t(c);
        if (among(c, "()*\\"))
            escaped += hex_text({&byte, 1}, "0123456789abcdef", "\\");
        else
            escaped += c;
    }
    return escaped;
}

std::string binary_string_rfc2254(std::span<const uint8_t> bytes) {
    return hex_text(bytes, "0123456789ABCDEF", "\\");
}

std::string escape_rdn_val_string_alloc(std::string_view text) {
    std::string escaped;
    for (char c : text) {
        if (among(c, ",=+<>#;\\\""))
            escaped += '\\';
        escaped += c;
    }
    return escaped;
}

std::string rfc1738_escape(std::string_view text) { return escape_url(text, "%"); }
std::string rfc1738_escape_part(std::string_view text) { return escape_url(text, "%;/?:@=&"); }
std::string rfc1738_escape_unescaped(std::string_view text) { return escape_url(text, ""); }

void rfc1738_unescape(std::string &text) {
    std::string plain;
    for (size_t i = 0; i < text.size(); i++) {
        uint8_t byte;
        plain += text[i];
        if (text[i] != '%')
            continue;
        if (text[i + 1] == '%') {
            i++;
        } else if (strhex_to_str({&byte, 1}, text.substr(i + 1, 2)) == 1) {
            if (byte)
                plain.back() = char(byte);
            i += 2;
        }
    }
    text = plain;
}
