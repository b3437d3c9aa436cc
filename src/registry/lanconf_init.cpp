/*
 * Chooses the backend by the word before the first colon and hands the text after it on as the
 * path.
 */
#include "registry/lanconf_init.h"

#include "text/util_str.h"

WERROR lanconf_init(HMEM_CTX *mem, lanconf_ctx *&conf, const std::string &source) {
    if (source.empty())
        return WERR_INVALID_PARAM;
    const size_t colon = source.find(':');
    const std::string backend = source.substr(0, colon);
    std::optional<std::string> path;
    if (colon != source.npos && colon + 1 < source.size())
        path = source.substr(colon + 1);

    if (strequal(backend, "registry") || strequal(backend, "reg"))
        return lanconf_init_reg(mem, conf, path);
    if (strequal(backend, "file") || strequal(backend, "txt"))
        return lanconf_init_txt(mem, conf, path);
    // Without a known backend word the whole text is a file name, colons included.
    return lanconf_init_txt(mem, conf, source);
}
