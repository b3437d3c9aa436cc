// Texts in all character sets: the first byte says from which one to which, the second what two of
// them are.
#include "fuzz.h"
#include "text/charcnv.h"
#include "text/push_pull.h"

// The unix and the DOS charset. Those behind the first pair combine characters, or find out late
// that one is bad.
static constexpr const char *charsets[][2] = {
    {"UTF-8", "CP850"},      {"CP949", "CP850"},        {"CP1255", "CP862"},
    {"CP1258", "CP850"},     {"TCVN", "CP850"},         {"BIG5-HKSCS", "CP850"},
    {"CP850", "BIG5-HKSCS"}, {"EUC-JISX0213", "CP850"}, {"UTF-8", "CP1255"},
};

std::vector<std::string> seeds() {
    return {std::string(1, CHARSET_UNIX * 8 + CHARSET_UTF16LE) + std::string(1, 0) +
                "stra\xc3\x9f"
                "e \xf0\x9f\x98\x80",
            std::string("\x01\0"
                        "a\0\xac\x20\x3d\xd8\0\xde\0\0",
                        12),
            std::string(1, CHARSET_DOS * 8 + CHARSET_DISPLAY) + std::string(1, 0) + "\x81\x94",
            std::string(1, CHARSET_UNIX * 8 + CHARSET_DOS) + "\1\xa2\xe8",
            std::string(1, CHARSET_UNIX * 8 + CHARSET_DOS) + "\2\x80\xe1"};
}

void try_input(std::string_view input) {
    if (input.size() < 2)
        return;
    const auto &[unix_charset, dos_charset] = charsets[uint8_t(input[1]) % std::size(charsets)];
    set_charsets(unix_charset, "UTF-8", dos_charset);
    const auto from = charset_t(uint8_t(input[0]) / 8 % (CHARSET_UTF16BE + 1)),
               to = charset_t(uint8_t(input[0]) % 8 % (CHARSET_UTF16BE + 1));
    const auto text = data_blob_string_const(input.substr(2));
    DATA_BLOB converted, back, again;
    // There and back may give another spelling of the text, which then stays.
    if (convert_string_hmem(from, to, text, converted, false) &&
        convert_string_hmem(to, from, converted, back, false)) {
        assert(convert_string_hmem(from, to, back, again, false));
        expect_same(text_of(again), text_of(converted));
    }
    convert_string_hmem(from, to, text, converted, true);
    std::vector<char> small(text.size() / 2 + 1);
    convert_string(from, to, text.data(), text.size(), small.data(), small.size(), true);

    for (int flags : {+STRFLAG_UNICODE, +STRFLAG_ASCII, STRFLAG_UNICODE | STRFLAG_TERMINATE}) {
        std::string pulled;
        pull_string_hmem_fn(text.data(), 0, pulled, text, flags);
        pull_string_fn(text.data(), 0, small.data(), text, small.size(), flags);
        push_string(small.data(), pulled, small.size(), flags | STRFLAG_UPPER);
    }
    size_t length;
    for (std::string_view rest = input; !rest.empty(); rest.remove_prefix(length))
        next_codepoint(rest, length);
    strlower_hmem(strupper_hmem(input));
}
