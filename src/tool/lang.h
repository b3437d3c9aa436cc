#pragma once
// Messages in the user's language. A catalogue is a text file LANGUAGE.msg in the data directory,
// with lines msgid "..." and msgstr "..."; what was read from it is kept in a database in the lock
// directory.
#include <optional>
#include <string>

// Chooses the language, or without one that of the environment. False when its catalogue cannot be
// used. Messages then stay as they are.
bool lang_kvs_init(const std::optional<std::string> &language = std::nullopt);
std::string lang_msg(const char *message); // the message itself when there is no translation
inline void lang_msg_free(std::string &text) { text.clear(); }
std::optional<std::string> lang_kvs_current();
