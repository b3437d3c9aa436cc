// Registry hive files. An input is what follows the header, whose checksum no change would keep,
// and ends before the zeros at its end.
#include "base/util_file.h"
#include "fuzz.h"
#include "registry/regfio.h"
#include "security/secdesc_edit.h"

#include <fcntl.h>

// Puts a sound header in front of the input, opens the result as a hive and visits its keys from
// the root down. The header is the first block of a small hive written here, and the seed is the
// rest of that same hive, so the two fit together.
static constexpr size_t block = 4096;

static std::string sound_hive() {
    const std::string path = file_with("");
    const auto sd = security_descriptor_dacl_create(
        0, "S-1-5-18", nullptr, {{"S-1-1-0", SEC_ACE_TYPE_ACCESS_ALLOWED, 0xF003F, 0}});
    regsubkey_ctr subkeys, none;
    regval_ctr values;
    regsubkey_ctr_addkey(subkeys, "b");
    regsubkey_ctr_addkey(subkeys, "C");
    regval_ctr_addvalue_sz(values, "text", "some text");
    regval_ctr_addvalue(values, "number", 4, DATA_BLOB(4, 1));
    REGF_FILE file;
    regfio_open(file, path, O_RDWR | O_CREAT | O_TRUNC, 0600);
    auto root = regfio_write_key(file, "root", values, subkeys, &*sd, nullptr);
    // The root already lists b and C as its subkeys; here each is written with the root as its
    // parent.
    regfio_write_key(file, "b", values, none, &*sd, &*root);
    regfio_write_key(file, "C", {}, none, &*sd, &*root);
    regfio_close(file);
    return *file_load(path);
}

std::vector<std::string> seeds() {
    const std::string blocks = sound_hive().substr(block);
    return {blocks.substr(0, blocks.find_last_not_of('\0') + 1)};
}

// Each fetch gives the next subkey and moves the position kept in the key, so the loop ends when
// none is left. The key is taken by value for that reason.
static void walk(REGF_FILE &file, REGF_NK_REC key) {
    while (auto subkey = regfio_fetch_subkey(file, key))
        walk(file, std::move(*subkey));
}

void try_input(std::string_view input) {
    static const std::string header = sound_hive().substr(0, block);
    std::string contents = header + std::string(input);
    // Rounds up to whole blocks and so puts back the zeros that seeds cut off: 4096 + 100 bytes
    // become 8192. An empty input leaves the header alone.
    contents.resize((contents.size() + block - 1) / block * block);
    REGF_FILE file;
    if (!regfio_open(file, file_with(contents), O_RDONLY, 0))
        return;
    if (auto root = regfio_rootkey(file))
        walk(file, std::move(*root));
    regfio_close(file);
}
