#include "base/time.h"

#include <cstdio>
#include <ctime>

void GetTimeOfDay(timeval *now) { gettimeofday(now, nullptr); }

timeval timeval_current() {
    timeval now;
    GetTimeOfDay(&now);
    return now;
}

timeval timeval_current_ofs(uint32_t seconds, uint32_t microseconds) {
    return timeval_add(timeval_current(), seconds, microseconds);
}

timeval timeval_add(timeval t, uint32_t seconds, uint32_t microseconds) {
    const int64_t sum = t.tv_usec + int64_t{microseconds};
    return {t.tv_sec + int64_t{seconds} + sum / 1000000, sum % 1000000};
}

timeval timeval_sum(timeval a, timeval b) {
    const int64_t sum = a.tv_usec + b.tv_usec;
    return {a.tv_sec + b.tv_sec + sum / 1000000, sum % 1000000};
}

int timeval_compare(timeval a, timeval b) {
    if (a.tv_sec != b.tv_sec)
        return a.tv_sec < b.tv_sec ? -1 : 1;
    return a.tv_usec == b.tv_usec ? 0 : a.tv_usec < b.tv_usec ? -1 : 1;
}

timeval timeval_min(timeval a, timeval b) { return timeval_compare(a, b) < 0 ? a : b; }
timeval timeval_max(timeval a, timeval b) { return timeval_compare(a, b) > 0 ? a : b; }

timeval timeval_until(timeval from, timeval to) {
    if (timeval_compare(from, to) >= 0)
        return timeval_zero();
    timeval left{to.tv_sec - from.tv_sec, to.tv_usec - from.tv_usec};
    if (left.tv_usec < 0) {
        left.tv_sec--;
        left.tv_usec += 1000000;
    }
    return left;
}

double timeval_elapsed2(timeval from, timeval to) {
    return double(to.tv_sec - from.tv_sec) + double(to.tv_usec - from.tv_usec) * 1e-6;
}
double timeval_elapsed(timeval since) { return timeval_elapsed2(since, timeval_current()); }
bool timeval_expired(timeval t) { return timeval_compare(timeval_current(), t) >= 0; }

int64_t usec_time_diff(timeval a, timeval b) {
    return (a.tv_sec - b.tv_sec) * int64_t{1000000} + (a.tv_usec - b.tv_usec);
}

std::string timeval_string(timeval t, bool hires) {
    char text[256], fraction[16] = "";
    if (hires)
        snprintf(fraction, sizeof(fraction), ".%06ld", long(t.tv_usec));
    tm local;
    if (!localtime_r(&t.tv_sec, &local))
        return std::to_string(t.tv_sec) + fraction + " seconds since the Epoch";
    strftime(text, sizeof(text), "%Y/%m/%d %H:%M:%S", &local);
    return std::string(text) + fraction;
}

std::string current_timestring(bool hires) { return timeval_string(timeval_current(), hires); }
