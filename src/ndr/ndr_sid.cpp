#include "ndr/ndr_sid.h"

#include "ndr/ndr_basic.h"

static constexpr uint32_t FIELD_SIZE = 28, FIELD_SUBS = 5;

static ndr_error_code too_many(const auto &ndr) {
    return ndr_error(ndr, NDR_ERR_RANGE, "value out of range");
}

ndr_error_code ndr_push_dom_sid(ndr_push &ndr, int pass, const dom_sid &sid) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    if (uint8_t(sid.num_auths) > sid.sub_auths.size())
        return too_many(ndr);
    NDR_CHECK(ndr_push_align(ndr, 4));
    NDR_CHECK(ndr_push_uint8(ndr, pass, sid.sid_rev_num));
    NDR_CHECK(ndr_push_int8(ndr, pass, sid.num_auths));
    NDR_CHECK(ndr_push_array_uint8(ndr, pass, sid.id_auth));
    for (uint32_t sub : sid.subs())
        NDR_CHECK(ndr_push_uint32(ndr, pass, sub));
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_pull_dom_sid(ndr_pull &ndr, int pass, dom_sid &sid) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    dom_sid found;
    NDR_CHECK(ndr_pull_align(ndr, 4));
    NDR_CHECK(ndr_pull_uint8(ndr, pass, found.sid_rev_num));
    NDR_CHECK(ndr_pull_int8(ndr, pass, found.num_auths));
    if (uint8_t(found.num_auths) > found.sub_auths.size())
        return too_many(ndr);
    NDR_CHECK(ndr_pull_array_uint8(ndr, pass, found.id_auth));
    for (int i = 0; i < found.num_auths; i++)
        NDR_CHECK(ndr_pull_uint32(ndr, pass, found.sub_auths[i]));
    sid = found;
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_push_dom_sid2(ndr_push &ndr, int pass, const dom_sid &sid) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    NDR_CHECK(ndr_push_uint3264(ndr, pass, uint8_t(sid.num_auths)));
    return ndr_push_dom_sid(ndr, pass, sid);
}

ndr_error_code ndr_pull_dom_sid2(ndr_pull &ndr, int pass, dom_sid &sid) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    uint32_t count;
    dom_sid found;
    NDR_CHECK(ndr_pull_uint3264(ndr, pass, count));
    NDR_CHECK(ndr_pull_dom_sid(ndr, pass, found));
    if (count != uint32_t(found.num_auths))
        return ndr_pull_error(ndr, NDR_ERR_ARRAY_SIZE, "Bad array size %u should exceed %u", count,
                              unsigned(found.num_auths));
    sid = found;
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_push_dom_sid28(ndr_push &ndr, int pass, const dom_sid &sid) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    if (uint8_t(sid.num_auths) > FIELD_SUBS)
        return ndr_push_error(ndr, NDR_ERR_RANGE, "dom_sid28 allows only upto 5 sub auth [%u]",
                              uint8_t(sid.num_auths));
    uint32_t start = ndr.offset;
    NDR_CHECK(ndr_push_dom_sid(ndr, pass, sid));
    uint32_t written = ndr.offset - start; // more than the field when the SID had to be aligned
    return written < FIELD_SIZE ? ndr_push_zero(ndr, FIELD_SIZE - written) : NDR_ERR_SUCCESS;
}

ndr_error_code ndr_pull_dom_sid28(ndr_pull &ndr, int pass, dom_sid &sid) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    uint32_t start = ndr.offset;
    NDR_CHECK(ndr_pull_advance(ndr, FIELD_SIZE));
    ndr_pull field(ndr.data.subspan(start, FIELD_SIZE));
    field.flags = ndr.flags;
    sid = {};
    (void)ndr_pull_dom_sid(field, pass, sid); // stores on success only
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_push_dom_sid0(ndr_push &ndr, int pass, const dom_sid &sid) {
    return ndr_size_dom_sid0(sid) ? ndr_push_dom_sid(ndr, pass, sid) : NDR_ERR_SUCCESS;
}

ndr_error_code ndr_pull_dom_sid0(ndr_pull &ndr, int pass, dom_sid &sid) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    if (ndr.remaining() > 0)
        return ndr_pull_dom_sid(ndr, pass, sid);
    sid = {};
    return NDR_ERR_SUCCESS;
}

size_t ndr_size_dom_sid(const dom_sid &sid, uint32_t) { return 8 + 4 * sid.subs().size(); }
size_t ndr_size_dom_sid0(const dom_sid &sid, uint32_t) {
    bool zero = !sid.sid_rev_num && !sid.num_auths && sid.id_auth == dom_sid{}.id_auth;
    return zero ? 0 : ndr_size_dom_sid(sid);
}
size_t ndr_size_dom_sid28(const dom_sid &sid, uint32_t flags) {
    return ndr_size_dom_sid0(sid, flags);
}
