#pragma once
// A sort for comparisons that may contradict themselves, as those of attribute handlers do: it then
// gives some order, where std::sort could leave the array.
#include <span>
#include <utility>
#include <vector>

// compare(a, b) is negative when a comes first.
template <class T, class Compare> void xdir_qsort(std::span<T> items, const Compare &compare) {
    if (items.size() < 2)
        return;
    std::span<T> left = items.first(items.size() / 2), right = items.subspan(left.size());
    xdir_qsort(left, compare);
    xdir_qsort(right, compare);
    std::vector<T> merged;
    merged.reserve(items.size());
    while (!left.empty() || !right.empty()) {
        bool from_right =
            left.empty() || (!right.empty() && compare(right.front(), left.front()) < 0);
        std::span<T> &source = from_right ? right : left;
        merged.push_back(std::move(source.front()));
        source = source.subspan(1);
    }
    std::move(merged.begin(), merged.end(), items.begin());
}
