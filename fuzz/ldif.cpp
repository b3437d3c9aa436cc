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

void try_input(std::string_view input) {
    static xdir_context &context = quiet_directory();
    const std::string text(input);
    const char *position = text.c_str();
    while (const auto record = xdir_ldif_read_string(context, position)) {
        const std::string written = text_of(context, *record);
        const char *start = written.c_str();
        // A modification may hold names and empty values that no second reader takes.
        if (const auto again = xdir_ldif_read_string(context, start))
            assert(text_of(context, *again).size() == written.size()); // names may differ in case
    }
}
