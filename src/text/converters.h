#pragma once
// Converters between two character sets named by text. Everything goes through UTF-16LE: a set is
// described by a pull function (to UTF-16LE) and a push function (from it). Eleven sets are built
// in, the C library serves the others.
#include "base/ntstatus.h"

#include <cstddef>
#include <memory>
#include <string>

// A conversion in progress: what is left of the input, and the room that is left for the output.
struct conversion {
    const char *in;
    size_t in_left;
    char *out;
    size_t out_left;

    void advance(size_t read, size_t written) {
        in += read;
        in_left -= read;
        out += written;
        out_left -= written;
    }
};

// Converts until the input is used up (0), the output is full (-1, E2BIG), the input ends within a
// character (-1, EINVAL) or holds one that cannot be converted (-1, EILSEQ). The conversion has
// advanced past what was converted, always by whole characters.
using convert_fn = size_t (*)(void *state, conversion &at);

struct charset_functions {
    const char *name; // compared without regard to case
    convert_fn pull;
    convert_fn push;
};
NTSTATUS smb_register_charset(const charset_functions *functions); // it must live on

// Loads the module of a charset that neither the list nor the C library knows; its initialisation
// registers the charset. Without a loader there are no such modules.
using charset_module_loader = NTSTATUS (*)(const std::string &subsystem, const std::string &module);
void set_charset_module_loader(charset_module_loader load);

struct smb_iconv_s;
struct smb_iconv_deleter {
    void operator()(smb_iconv_s *handle) const;
};
using smb_iconv_t = std::unique_ptr<smb_iconv_s, smb_iconv_deleter>;

smb_iconv_t smb_iconv_open(const std::string &to, const std::string &from); // null: errno is EINVAL
size_t smb_iconv(smb_iconv_s &handle, conversion &at);
inline int smb_iconv_close(smb_iconv_t &handle) { return handle.reset(), 0; }
