#pragma once
// Records as text (LDIF).
#include "xdir/xdir_msg.h"

#include <cstdio>
#include <functional>

enum { XDIR_CHANGETYPE_NONE, XDIR_CHANGETYPE_ADD, XDIR_CHANGETYPE_DELETE, XDIR_CHANGETYPE_MODIFY };

struct xdir_ldif {
    int changetype = XDIR_CHANGETYPE_NONE;
    xdir_message msg;
};

// Each call reads the next record; none at the end of the input or for a bad record. Only for texts
// of the program's own or of its user: a line "name:< file://PATH" takes in the content of that
// file.
using xdir_ldif_source = std::function<int()>; // the next byte, -1 at the end
std::optional<xdir_ldif> xdir_ldif_read(xdir_context &context, const xdir_ldif_source &source);
std::optional<xdir_ldif> xdir_ldif_read_string(xdir_context &context, const char *&text);
std::optional<xdir_ldif> xdir_ldif_read_file(xdir_context &context, FILE *file);
inline void xdir_ldif_read_free(xdir_ldif &ldif) { ldif = {}; }

// The printer gives the number of characters written or a negative value, which ends the writing;
// so does the result.
using xdir_ldif_printer = std::function<int(std::string_view text)>;
int xdir_ldif_write(xdir_context &context, const xdir_ldif_printer &print, const xdir_ldif &ldif);
int xdir_ldif_write_file(xdir_context &context, FILE *file, const xdir_ldif &ldif);

bool xdir_should_b64_encode(std::string_view value);
std::string xdir_base64_encode(std::string_view bytes);
int xdir_base64_decode(std::string &text); // in place; the number of bytes or -1
