// Stored records of the registry: the first byte says which kind.
#include "fuzz.h"
#include "registry/reg_records.h"

std::vector<std::string> seeds() {
    regval_ctr values;
    regval_ctr_addvalue_sz(values, "text", "some text");
    regval_ctr_addvalue(values, "number", 4, DATA_BLOB(4, 1));
    const std::vector<std::string> names = {"b", "C", "name"};
    return {'\0' + std::string(text_of(pack_subkeys(names))),
            '\1' + std::string(text_of(pack_values(values))),
            '\2' + std::string(text_of(pack_sorted_subkeys(names)))};
}

void try_input(std::string_view input) {
    if (input.empty())
        return;
    const auto record = data_blob_string_const(input.substr(1));
    regsubkey_ctr subkeys, again;
    regval_ctr values, same;
    switch (input[0] % 3) {
    case 0:
        if (unpack_subkeys(record, subkeys) == WERR_OK) {
            assert(unpack_subkeys(pack_subkeys(subkeys.subkeys), again) == WERR_OK);
            assert(again.subkeys == subkeys.subkeys);
        }
        break;
    case 1: {
        regdb_unpack_values(values, record);
        const DATA_BLOB stored = pack_values(values);
        regdb_unpack_values(same, stored);
        expect_same(text_of(pack_values(same)), text_of(stored));
        break;
    }
    default:
        search_sorted_subkeys(record, "NAME");
    }
}
