#pragma once
// Values that are found in one place of a record and needed in another, kept under the address of
// the member they belong to.
#include <cstdint>
#include <functional>
#include <unordered_map>
#include <vector>

class ndr_token_list {
  public:
    void store(const void *key, uint32_t value) { tokens_[key].push_back({value, ++stored_}); }
    // The latest value of the key, or null.
    const uint32_t *find(const void *key) const;
    void erase(const void *key); // the latest value

    // The key of the latest value among those that match.
    using comparison = std::function<int(const void *key, const void *wanted)>;
    const void *find_key(const void *wanted, const comparison &compare) const;

  private:
    struct entry {
        uint32_t value;
        uint64_t age; // the latest has the highest
    };
    std::unordered_map<const void *, std::vector<entry>> tokens_;
    uint64_t stored_ = 0;
};
