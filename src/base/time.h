#pragma once
// Times and the conversions between their forms.
#include <cstdint>
#include <string>
#include <sys/time.h>

// Points in time and intervals with microseconds. Sums and differences keep the microseconds below 1,000,000.
void GetTimeOfDay(timeval *now);
timeval timeval_current();
timeval timeval_current_ofs(uint32_t seconds, uint32_t microseconds); // now plus the offset
constexpr timeval timeval_set(int64_t seconds, int64_t microseconds) { return {seconds, microseconds}; }
constexpr timeval timeval_zero() { return {0, 0}; }
constexpr bool timeval_is_zero(timeval t) { return t.tv_sec == 0 && t.tv_usec == 0; }
timeval timeval_add(timeval t, uint32_t seconds, uint32_t microseconds);
timeval timeval_sum(timeval a, timeval b);
int timeval_compare(timeval a, timeval b);      // -1, 0 or 1
timeval timeval_min(timeval a, timeval b);      // the second on a tie, like timeval_max
timeval timeval_max(timeval a, timeval b);
timeval timeval_until(timeval from, timeval to); // zero when `from` is not the earlier one
double timeval_elapsed(timeval since);           // seconds until now
double timeval_elapsed2(timeval from, timeval to);
bool timeval_expired(timeval t); // now or in the past
int64_t usec_time_diff(timeval a, timeval b); // a - b

// Texts. All are local time; a time that has no local form is shown as seconds since the Epoch.
std::string timeval_string(timeval t, bool hires); // "2026/12/31 23:59:59", .microseconds if hires
std::string current_timestring(bool hires);
