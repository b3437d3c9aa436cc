#include "ndr/ndr_token.h"

#include "ndr/ndr.h"

const uint32_t *ndr_token_list::find(const void *key) const {
    auto found = tokens_.find(key);
    return found == tokens_.end() ? nullptr : &found->second.back().value;
}

void ndr_token_list::erase(const void *key) {
    auto found = tokens_.find(key);
    if (found == tokens_.end())
        return;
    found->second.pop_back();
    if (found->second.empty())
        tokens_.erase(found);
}

const void *ndr_token_list::find_key(const void *wanted, const comparison &compare) const {
    const void *latest = nullptr;
    uint64_t age = 0;
    for (const auto &[key, values] : tokens_)
        if (values.back().age > age && compare(key, wanted) == 0) {
            latest = key;
            age = values.back().age;
        }
    return latest;
}

ndr_error_code ndr_token_store(ndr_token_list &list, const void *key, uint32_t value) {
    list.store(key, value);
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_token_retrieve_cmp_fn(ndr_token_list &list, const void *key, uint32_t &value,
                                         const ndr_token_list::comparison &compare, bool erase) {
    if (compare)
        key = list.find_key(key, compare);
    const uint32_t *found = list.find(key);
    if (!found)
        return NDR_ERR_TOKEN;
    value = *found;
    if (erase)
        list.erase(key);
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_token_retrieve(ndr_token_list &list, const void *key, uint32_t &value) {
    return ndr_token_retrieve_cmp_fn(list, key, value, nullptr, true);
}

uint32_t ndr_token_peek(const ndr_token_list &list, const void *key) {
    const uint32_t *found = list.find(key);
    return found ? *found : 0;
}
