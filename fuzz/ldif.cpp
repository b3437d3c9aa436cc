// Directory records as text.
#include "fuzz.h"
#include "xdir/xdir.h"

std::vector<std::string> seeds() {
    return {"dn: cn=tux,dc=home\nobjectClass: user\n# comment\nsn: long\n er\nphoto:: AAEC\n\n"
            "dn: cn=b\nchangetype: delete\n",
            "dn:: Y249YQ==\nchangetype: modify\nadd: sn\nsn: a\nsn: b\n-\ndelete: cn\n-\n"};
}

static xdir_context &quiet_directory() {
    xdir_context *context = xdir_init(nullptr);
    xdir_set_debug(*context, [](int, const std::string &) {});
    return *context;
}

static std::string text_of(xdir_context &context, const xdir_ldif &record) {
    std::string text;
    const auto print = [&](std::string_view piece) { return text += piece, int(piece.size()); };
    return xdir_ldif_write(context, print, record) >= 0 ? text : "";
}

// The next record of the text, which loses what was read.
static std::optional<xdir_ldif> next_record(xdir_context &context, std::string_view &text) {
    return xdir_ldif_read(context, [&] {
        const int byte = text.empty() ? -1 : uint8_t(text[0]);
        text.remove_prefix(!text.empty());
        return byte;
    });
}

void try_input(std::string_view input) {
    static xdir_context &context = quiet_directory();
    while (const auto record = next_record(context, input)) {
        const std::string written = text_of(context, *record);
        // A modification may hold names and empty values that another reader takes otherwise.
        std::string_view rest = written;
        const auto again = next_record(context, rest);
        if (again && record->changetype != XDIR_CHANGETYPE_MODIFY)
            assert(text_of(context, *again).size() == written.size()); // names may differ in case
    }
}
