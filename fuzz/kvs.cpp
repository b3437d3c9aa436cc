// Database files, as a crash or another program may have left them: recovered, checked, walked and
// changed.
#include "base/util_file.h"
#include "fuzz.h"
#include "kvs/kvs_more.h"
#include "kvs/util_kvs.h"

#include <fcntl.h>

using namespace std::literals;

// Seeds are written with the same parameters as inputs are opened with. The file exists already,
// as file_with has just written it.
static kvs_context *open_database(const std::string &path) {
    return kvs_open_log(path.c_str(), 3, KVS_DEFAULT, O_RDWR | O_CREAT, 0600);
}

std::vector<std::string> seeds() {
    const std::string path = file_with("");
    kvs_context *kvs = open_database(path);
    for (std::string_view key : {"a", "b", "c", "d", "e", "f"})
        kvs_store(kvs, key, "value"sv, KVS_REPLACE);
    // A deletion among the stores leaves the seed with freed space as well as records.
    kvs_delete(kvs, "d"sv);
    const std::string sound = *file_load(path);
    kvs_transaction_start(kvs);
    kvs_store(kvs, "a"sv, "another value"sv, KVS_REPLACE);
    // The copy is taken between the preparation and the end of the commit, so it looks like the
    // file of a process that died there. Opening it leads into recovery.
    kvs_transaction_prepare_commit(kvs);
    const std::string interrupted = *file_load(path);
    kvs_transaction_cancel(kvs);
    kvs_close(kvs);
    return {sound, interrupted};
}

void try_input(std::string_view input) {
    kvs_context *kvs = open_database(file_with(input));
    if (!kvs)
        return;
    // Only a file that passes the check has to give consistent answers. With a damaged one the
    // same calls are made, but they only have to return, hence "|| !sound" behind each result.
    const bool sound = kvs_check(kvs) == 0;
    std::vector<DATA_BLOB> keys;
    kvs_traverse_read(kvs, [&](kvs_context *, KVS_DATA key, KVS_DATA) {
        keys.emplace_back(key.bytes().begin(), key.bytes().end());
        return 0;
    });
    for (const DATA_BLOB &key : keys)
        assert(kvs_fetch(kvs, key) || !sound);
    size_t walked = 0;
    // The second way to walk must meet as many records as the first.
    for (auto key = kvs_firstkey(kvs); key; key = kvs_nextkey(kvs, *key))
        walked++;
    assert(walked == keys.size() || !sound);
    kvs_freelist_size(kvs);
    // Each record grows while the walk stands on it, yet none may be missed or met twice.
    const int visited = kvs_traverse(
        kvs, [&](kvs_context *, KVS_DATA key, KVS_DATA) { return kvs_append(kvs, key, "more"sv); });
    assert(visited == int(keys.size()) || !sound);

    static const std::string text(500, 'v');
    const std::string_view value = text;
    // With no keys there is nothing to delete, and keys[0] is not touched.
    bool changed = kvs_transaction_start(kvs) == 0 &&
                   (keys.empty() || kvs_delete(kvs, keys[0]) == 0) &&
                   kvs_store(kvs, "new"sv, value, KVS_REPLACE) == 0;
    // The commit stands first so that it is called even when an earlier step has failed.
    changed = kvs_transaction_commit(kvs) == 0 && changed;
    assert(changed || !sound);
    if (sound) {
        assert(kvs_check(kvs) == 0);
        assert(text_of(*kvs_fetch(kvs, "new"sv)) == value);
    }
    kvs_close(kvs);
}
