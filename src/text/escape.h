#pragma once
// Values made fit for a place where some characters mean something.
#include "base/data_blob.h"

#include <optional>

// One complete command as a POSIX shell reads it: quotes keep their meaning, every other character
// special to the shell is escaped. Not for single values that are joined afterwards, and blanks
// stay. Nothing when a character cannot be decoded.
std::optional<std::string> escape_shell_string(std::string_view command);

// Values in LDAP filters: ( ) * and \ as a backslash and two digits; whole binary values likewise.
std::string escape_ldap_string(std::string_view text);
std::string binary_string_rfc2254(std::span<const uint8_t> bytes);
std::string escape_rdn_val_string_alloc(std::string_view text); // values in distinguished names

// URLs: unsafe characters, and % except in _unescaped; _part also escapes ; / ? : @ = &
std::string rfc1738_escape(std::string_view text);
std::string rfc1738_escape_part(std::string_view text);
std::string rfc1738_escape_unescaped(std::string_view text);
void rfc1738_unescape(std::string &text); // never gives a zero byte
