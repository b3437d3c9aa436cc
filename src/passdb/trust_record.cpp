#include "passdb/trust_record.h"

#include <algorithm>

NDR_BODY(TRUSTED_DOM_PASS)

static secret convert(charset_t from, charset_t to, std::span<const uint8_t> text) {
    auto converted = convert_secret(from, to, text, false);
    if (!converted)
        ndr_must(NDR_ERR_CHARCNV);
    return std::move(*converted);
}

void trust_password_form::push(ndr_push &n, int pass, const secret &x) const {
    if (!(pass & NDR_DO_SCALARS))
        return;
    secret text = convert(CHARSET_UNIX, CHARSET_DOS, x.bytes());
    ndr_must(ndr_push_array_uint8(n, pass, text.bytes()));
    ndr_must(ndr_push_uint8(n, pass, 0));
}

void trust_password_form::pull(ndr_pull &n, int pass, secret &x) const {
    if (!(pass & NDR_DO_SCALARS))
        return;
    auto rest = n.data.subspan(n.offset);
    size_t length = size_t(std::ranges::find(rest, 0) - rest.begin());
    ndr_must(ndr_pull_advance(n, length + 1));
    x = convert(CHARSET_DOS, CHARSET_UNIX, rest.first(length));
}

void trust_password_form::print(ndr_print &n, const char *name, const secret &x) const {
    ndr_print_secret(n, name, x);
}

std::optional<secret> push_TRUSTED_DOM_PASS(const TRUSTED_DOM_PASS &record) {
    ndr_push ndr;
    if (ndr_push_TRUSTED_DOM_PASS(ndr, NDR_DO_SCALARS, record) != NDR_ERR_SUCCESS)
        return std::nullopt;
    return secret(ndr_push_blob(ndr));
}

std::optional<TRUSTED_DOM_PASS> pull_TRUSTED_DOM_PASS(std::span<const uint8_t> bytes) {
    TRUSTED_DOM_PASS record;
    if (ndr_pull_struct_blob(bytes, record, ndr_pull_TRUSTED_DOM_PASS) != NDR_ERR_SUCCESS)
        return std::nullopt;
    return record;
}
