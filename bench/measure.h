#pragma once
// Time by the wall clock.
#include <algorithm>
#include <chrono>

template <class Work> double seconds(const Work &work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// The best of several runs: what else the machine does only adds to a time.
template <class Work> double best_seconds(const Work &work, int runs = 7) {
    double best = seconds(work);
    while (--runs > 0)
        best = std::min(best, seconds(work));
    return best;
}
