#include "tool/lang.h"

#include "base/debug.h"
#include "base/sysfile.h"
#include "base/util_file.h"
#include "config/util_paths.h"
#include "kvs/util_kvs.h"
#include "text/string_sub.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fcntl.h>

namespace {

constexpr const char *LOADTIME = "/LOADTIME/"; // when the catalogue was read, beside its messages

bool initialised;
kvs_context *database;
constinit std::optional<std::string> current;

std::optional<std::string> language_of_environment() {
    for (const char *name : {"LANGUAGE", "LC_ALL", "LC_LANG", "LANG"})
        if (const char *value = getenv(name))
            return value;
    return std::nullopt;
}

// The name becomes part of two paths.
bool is_language_name(const std::string &name) {
    return !name.empty() && name[0] != '.' &&
           name.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"
                                  "0123456789_.@-") == name.npos;
}

// The text of a line KEYWORD "text", its line ends made real.
std::optional<std::string> quoted_text(const std::string &line, const std::string &keyword) {
    std::string start = keyword + " \"";
    if (!line.starts_with(start))
        return std::nullopt;
    std::string text = line.substr(start.size(), line.rfind('"') - start.size());
    return hmem_all_string_sub(text, "\\n", "\n");
}

void load_catalogue(const std::string &path) {
    auto lines = file_lines_load(path);
    if (!lines || kvs_lockall(database) != 0)
        return; // the next start tries again
    kvs_wipe_all(database);
    std::optional<std::string> msgid;
    for (const std::string &line : *lines) {
        if (auto id = quoted_text(line, "msgid"))
            msgid = id;
        auto msgstr = quoted_text(line, "msgstr");
        if (!msgid || !msgstr)
            continue;
        std::string translation =
            hmem_all_string_sub(msgstr->empty() ? *msgid : *msgstr, "\\\"", "\"");
        kvs_store_bystring(database, msgid->c_str(), string_term_kvs_data(translation), 0);
        msgid.reset();
    }
    kvs_store_int32(database, LOADTIME, int32_t(std::min<time_t>(time(nullptr), INT_MAX)));
    kvs_unlockall(database);
}

} // namespace

bool lang_kvs_init(const std::optional<std::string> &language) {
    if (initialised && !language)
        return true;
    if (database)
        kvs_close(database);
    database = nullptr;
    current.reset();
    initialised = true;

    std::optional<std::string> name = language ? language : language_of_environment();
    if (!name)
        return true;
    if (!is_language_name(*name))
        return false;
    std::string catalogue = data_path(*name + ".msg");
    time_t changed = file_modtime(catalogue);
    if (!changed) {
        DEBUG(10, "lang_kvs_init: %s: %s\n", catalogue.c_str(), strerror(errno));
        return false;
    }
    std::string path = lock_path("lang_" + *name + ".kvs");
    DEBUG(10, "lang_kvs_init: loading %s\n", path.c_str());
    database = kvs_open_log(path.c_str(), 0, KVS_TRANSIENT, O_RDWR | O_CREAT, 0644);
    if (database) {
        int32_t loaded = kvs_fetch_int32(database, LOADTIME);
        if (loaded == -1 || loaded < changed)
            load_catalogue(catalogue);
    } else {
        database = kvs_open_log(path.c_str(), 0, KVS_DEFAULT, O_RDONLY, 0);
    }
    if (!database) {
        DEBUG(10, "lang_kvs_init: %s: %s\n", path.c_str(), strerror(errno));
        return false;
    }
    current = name;
    return true;
}

std::string lang_msg(const char *message) {
    lang_kvs_init();
    if (!database)
        return message;
    // Catalogues write a quote behind a backslash, and so do the keys.
    std::string key = hmem_all_string_sub(message, "\"", "\\\"");
    auto found = kvs_fetch_bystring(database, key.c_str());
    return found ? std::string(kvs_text(*found)) : message;
}

std::optional<std::string> lang_kvs_current() { return current; }
