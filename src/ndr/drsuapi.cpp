#include "ndr/drsuapi.h"

#include "ndr/ber_oid.h"
#include "text/encode.h"

template <class Item> void ndr_show_list(ndr_print &n, const char *name, const Item &first) {
    for (const Item *item = &first; item; item = item->next_object.get()) {
        ndr_print_struct(n, item == &first ? name : "next_object", Item::ndr_name);
        ndr_depth_guard deeper(n);
        ndr_print_ptr(n, "next_object", bool(item->next_object));
        ndr_print_visitor v(n);
        Item::content(v, *item);
    }
}
template void ndr_show_list(ndr_print &, const char *, const drsuapi_DsReplicaObjectListItem &);
template void ndr_show_list(ndr_print &, const char *, const drsuapi_DsReplicaObjectListItemEx &);

NDR_DRSUAPI_RECORDS(NDR_BODY)
NDR_BODY_FUNCTIONS(drsuapi_DsReplicaObjectListItem)
NDR_BODY_FUNCTIONS(drsuapi_DsReplicaObjectListItemEx)
NDR_BODY_UNION(drsuapi_DsGetNCChangesCompressedCtr)

// ---- object identifiers

static bool is_hex(const std::string &oid) { return strnequal(oid, "ff", 2); }

static bool oid_bytes(const std::string &oid, DATA_BLOB &bytes) {
    if (!is_hex(oid))
        return ber_write_OID_String(bytes, oid);
    bytes = strhex_to_data_blob(oid);
    return !bytes.empty();
}

uint32_t ndr_size_drsuapi_DsReplicaOID_oid(const std::optional<std::string> &oid, uint32_t) {
    DATA_BLOB bytes;
    return oid && oid_bytes(*oid, bytes) ? uint32_t(bytes.size()) : 0;
}

void drsuapi_oid_form::push(ndr_push &n, int pass, const std::string &x) const {
    DATA_BLOB bytes;
    if (!oid_bytes(x, bytes))
        ndr_must(ndr_push_error(n, NDR_ERR_SUBCONTEXT, "%s Conversion Error: %s\n",
                                is_hex(x) ? "HEX String" : "OID", ndr_location().c_str()));
    wire::conformant{bytes.size()}.push(n, pass, bytes);
}

void drsuapi_oid_form::pull(ndr_pull &n, int, std::string &x) const {
    ndr_must(ndr_pull_array_size(n, &x));
    uint32_t count = ndr_get_array_size(n, &x);
    ndr_must(ndr_pull_need(n, count));
    auto bytes = n.data.subspan(n.offset, count);
    n.offset += count;
    if (count > 0 && bytes[0] == 0xFF)
        x = data_blob_hex_string(bytes);
    else if (!ber_read_OID_String(bytes, x))
        ndr_must(ndr_pull_error(n, NDR_ERR_SUBCONTEXT, "OID Conversion Error: %s\n",
                                ndr_location().c_str()));
    ndr_must(ndr_check_array_size(n, &x, size));
}

void drsuapi_oid_form::print(ndr_print &n, const char *name, const std::string &x) const {
    ndr_print_string(n, name, x);
}

uint32_t ndr_size_drsuapi_DsReplicaObjectIdentifier3Binary_without_Binary(
    const drsuapi_DsReplicaObjectIdentifier3Binary &r, uint32_t flags) {
    return ndr_size_struct<drsuapi_DsReplicaObjectIdentifier3>(r, flags);
}
