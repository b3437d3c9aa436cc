#pragma once
// Time by the wall clock.
#include <algorithm>
#include <chrono>
#include <vector>

template <class Work> double seconds(const Work &work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

inline double median(std::vector<double> times) {
    std::nth_element(times.begin(), times.begin() + long(times.size() / 2), times.end());
    return times[times.size() / 2];
}

// The best of several runs: what else the machine does only adds to a time.
template <class Work> double best_seconds(const Work &work, int runs = 7) {
    double best = seconds(work);
    while (--runs > 0)
        best = std::min(best, seconds(work));
    return best;
}
