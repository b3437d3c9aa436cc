// Stored records of the directory database.
#include "fuzz.h"
#include "xdir/xkv.h"

// Unpacks a stored record, packs it, and does both once more. Input that cannot be read or packed
// is passed over, but what the code has packed itself must be readable. The two packed forms are
// compared with each other and not with the input, which may store the same record in another way.
std::vector<std::string> seeds() {
    xdir_message record;
    record.dn = xdir_dn_explode("cn=tux,dc=home");
    xdir_msg_add_string(record, "objectClass", "user");
    xdir_msg_add_value(record, "objectClass", "top");
    xdir_msg_add_string(record, "sn", "long");
    DATA_BLOB bytes;
    xkv_pack_data(record, bytes);
    return {std::string(text_of(bytes))};
}

void try_input(std::string_view input) {
    static xdir_context &context = *xdir_init(nullptr);
    xdir_message record, again;
    DATA_BLOB bytes, second;
    if (xkv_unpack_data(context, data_blob_string_const(input), record) != 0 ||
        xkv_pack_data(record, bytes) != 0)
        return;
    assert(xkv_unpack_data(context, bytes, again) == 0);
    assert(xkv_pack_data(again, second) == 0);
    expect_same(text_of(second), text_of(bytes));
}
