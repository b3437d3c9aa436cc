// Protocol towers and binding texts: what was read and can be written reads back the same.
#include "fuzz.h"
#include "ndr/samr.h"
#include "rpc/binding.h"

static std::string written(const epm_tower &tower) { // empty: refused
    DATA_BLOB bytes;
    return ndr_push_struct_blob(bytes, tower) == NDR_ERR_SUCCESS ? std::string(text_of(bytes)) : "";
}

std::vector<std::string> seeds() {
    std::vector<std::string> all{"srv", "ncacn_np:srv[\\pipe\\samr,sign,seal]",
                                 "12345778-1234-abcd-ef00-0123456789ac@ncacn_ip_tcp:10.0.0.1[135]",
                                 "srv[ep,Sign,foo,print,validate]"};
    for (uint32_t transport = 1; transport <= 13; transport++) {
        epm_tower tower;
        const dcerpc_binding binding{
            .transport = transport, .object = ndr_table_samr.syntax_id, .endpoint = "135"};
        if (dcerpc_binding_build_tower(binding, tower) == NT_STATUS_OK) // some have no endpoint
            all.push_back(written(tower));
    }
    return all;
}

static void try_tower(std::string_view input) {
    epm_tower tower, again;
    if (ndr_pull_struct_blob(data_blob_string_const(input), tower) != NDR_ERR_SUCCESS)
        return;
    for (const epm_floor &floor : tower.floors)
        (void)epm_floor_string(floor);
    dcerpc_binding binding;
    if (dcerpc_binding_from_tower(tower, binding) == NT_STATUS_OK)
        assert(dcerpc_binding_build_tower(binding, again) == NT_STATUS_OK);
    const std::string first = written(tower);
    if (first.empty())
        return;
    assert(ndr_pull_struct_blob_all(data_blob_string_const(first), again) == NDR_ERR_SUCCESS);
    expect_same(written(again), first);
}

static void try_text(std::string_view input) {
    dcerpc_binding binding, again;
    if (dcerpc_parse_binding(input, binding) != NT_STATUS_OK)
        return;
    const auto text = dcerpc_binding_string(binding);
    assert(text);
    // An "@" further on would stand where that of an identifier does, when that is zero or options
    // have moved.
    if (GUID_all_zero(binding.object.uuid) && text->find('@') != text->npos)
        return;
    assert(dcerpc_parse_binding(*text, again) == NT_STATUS_OK);
    expect_same(*dcerpc_binding_string(again), *text);
    assert(again.flags == binding.flags && again.options == binding.options &&
           again.endpoint == binding.endpoint && again.host == binding.host);
}

void try_input(std::string_view input) {
    try_tower(input);
    try_text(input);
}
