#pragma once
// Times and the conversions between their forms. DOS dates: base/dos_date.h.
#include <cstdint>
#include <ctime>
#include <string>
#include <sys/time.h>

// Points in time and intervals with microseconds. Sums and differences keep the microseconds below
// 1,000,000.
void GetTimeOfDay(timeval *now);
void set_clock_source(timeval (*now)()); // for tests; null goes back to the system
timeval timeval_current();
timeval timeval_current_ofs(uint32_t seconds, uint32_t microseconds); // now plus the offset
constexpr timeval timeval_set(int64_t seconds, int64_t microseconds) {
    return {seconds, microseconds};
}
constexpr timeval timeval_zero() { return {0, 0}; }
constexpr bool timeval_is_zero(timeval t) { return t.tv_sec == 0 && t.tv_usec == 0; }
timeval timeval_add(timeval t, uint32_t seconds, uint32_t microseconds);
timeval timeval_sum(timeval a, timeval b);
int timeval_compare(timeval a, timeval b); // -1, 0 or 1
timeval timeval_min(timeval a, timeval b); // the second on a tie, like timeval_max
timeval timeval_max(timeval a, timeval b);
timeval timeval_until(timeval from, timeval to); // zero when `from` is not the earlier one
double timeval_elapsed(timeval since);           // seconds until now
double timeval_elapsed2(timeval from, timeval to);
bool timeval_expired(timeval t);              // now or in the past
int64_t usec_time_diff(timeval a, timeval b); // a - b

// ---- time_t and timespec
//
// 0x7FFFFFFF, a second of 2038, stands for "never", and all later NT times are read as it. 0 and -1
// are no time.

constexpr time_t get_time_t_max() { return 0x7FFFFFFF; }
constexpr bool null_time(time_t t) { return t == 0 || t == -1 || t == 0xFFFFFFFF; }
constexpr bool null_mtime(time_t t) { return null_time(t); }
constexpr bool null_timespec(timespec t) { return null_time(t.tv_sec); }

time_t convert_timespec_to_time_t(timespec t); // rounded, exactly half a second down
constexpr timespec convert_time_t_to_timespec(time_t t) { return {t, 0}; }
constexpr timespec convert_timeval_to_timespec(timeval t) {
    return {t.tv_sec, long(t.tv_usec * 1000)};
}
constexpr timeval convert_timespec_to_timeval(timespec t) { return {t.tv_sec, t.tv_nsec / 1000}; }
constexpr uint32_t convert_time_t_to_uint32(time_t t) { return uint32_t(t); }
constexpr time_t convert_uint32_to_time_t(uint32_t t) { return int32_t(t); }

int timespec_compare(timespec a, timespec b); // -1, 0 or 1
timespec timespec_min(timespec a, timespec b);
timespec timespec_current();

// How finely a file system keeps times: whole seconds, microseconds, or as they are.
enum timestamp_resolution { TIMESTAMP_SECONDS, TIMESTAMP_USEC, TIMESTAMP_NTTIME };
void round_timespec(timestamp_resolution resolution, timespec &t);
timespec round_timespec_to_sec(timespec t);
timespec round_timespec_to_usec(timespec t);
void dos_filetime_timespec(timespec &t); // steps of two seconds

// ---- NTTIME: units of 100 nanoseconds since 1601; 0 and all ones are no time

using NTTIME = uint64_t;

NTTIME unix_to_nt_time(time_t t);
NTTIME unix_timespec_to_nt_time(timespec t);
NTTIME timeval_to_nttime(timeval t);
time_t nt_time_to_unix(NTTIME nt);
timespec nt_time_to_unix_timespec(NTTIME nt);
timeval nttime_to_timeval(NTTIME nt);

// Intervals, which are stored as the complement; -1 is "for ever".
NTTIME unix_to_nt_time_abs(time_t t);
time_t nt_time_to_unix_abs(NTTIME nt);
inline time_t uint64s_nt_time_to_unix_abs(uint64_t nt) { return nt_time_to_unix_abs(nt); }

constexpr bool null_nttime(NTTIME nt) { return nt == 0 || nt == UINT64_MAX; }
constexpr bool nt_time_is_zero(NTTIME nt) { return nt == 0; }
constexpr bool nt_time_equal(NTTIME a, NTTIME b) { return a == b; }
constexpr bool nt_time_equals(NTTIME a, NTTIME b) { return a == b; }
constexpr bool nt_time_is_set(NTTIME nt) { // 0 counts as set
    return nt != 0x7FFFFFFFFFFFFFFF && nt != 0x8000000000000000;
}
NTTIME nttime_from_string(const std::string &text);

// In packets: 8 bytes, little-endian.
void push_nttime(uint8_t *base, uint16_t offset, NTTIME nt);
NTTIME pull_nttime(const uint8_t *base, uint16_t offset);
timespec interpret_long_date(const uint8_t *p); // {-1, 0} for all ones
void put_long_date(uint8_t *p, time_t t);
void put_long_date_timespec(timestamp_resolution resolution, uint8_t *p, timespec t);

// ---- zones

void time_configure(int extra_minutes); // the setting "time offset"
int get_time_zone(time_t t);            // UTC minus local time in seconds
void set_server_zone_offset(time_t t);
int get_server_zone_offset();
void TimeInit(); // sets the zone for now and begins to count the uptime
timeval get_process_uptime();

// ---- texts, in local time

std::string timeval_string(timeval t, bool hires); // "2026/12/31 23:59:59", .microseconds if hires
std::string current_timestring(bool hires);
std::string timestring(time_t t);
std::string nt_time_string(NTTIME nt);
std::string http_timestring(time_t t); // "never" for the largest time
std::string time_to_asc(time_t t);     // with a line end
std::string display_time(NTTIME nt);   // an interval: "1 days, 2 hours, 3 minutes, 4 seconds"
time_t generalized_to_unix_time(const std::string &text); // "20261231235959", 0 when it is none
