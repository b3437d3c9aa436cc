#include "base/time.h"

#include "base/bytes.h"
#include "base/debug.h"

#include <cstdio>
#include <cstdlib>

static timeval (*clock_source)() = nullptr;

void set_clock_source(timeval (*now)()) { clock_source = now; }

void GetTimeOfDay(timeval *now) {
    if (clock_source)
        *now = clock_source();
    else
        gettimeofday(now, nullptr);
}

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
    return timespec_compare(convert_timeval_to_timespec(a), convert_timeval_to_timespec(b));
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

// ---- time_t and timespec

time_t convert_timespec_to_time_t(timespec t) { return t.tv_sec + (t.tv_nsec > 500000000); }

int timespec_compare(timespec a, timespec b) {
    if (a.tv_sec != b.tv_sec)
        return a.tv_sec < b.tv_sec ? -1 : 1;
    return a.tv_nsec == b.tv_nsec ? 0 : a.tv_nsec < b.tv_nsec ? -1 : 1;
}

timespec timespec_min(timespec a, timespec b) { return timespec_compare(a, b) < 0 ? a : b; }

timespec timespec_current() { return convert_timeval_to_timespec(timeval_current()); }

timespec round_timespec_to_sec(timespec t) { return {convert_timespec_to_time_t(t), 0}; }

timespec round_timespec_to_usec(timespec t) {
    return convert_timeval_to_timespec(convert_timespec_to_timeval(t));
}

void round_timespec(timestamp_resolution resolution, timespec &t) {
    if (resolution == TIMESTAMP_SECONDS)
        t = round_timespec_to_sec(t);
    else if (resolution == TIMESTAMP_USEC)
        t = round_timespec_to_usec(t);
}

void dos_filetime_timespec(timespec &t) { t = {t.tv_sec & ~time_t{1}, 0}; }

// ---- NTTIME

static constexpr int64_t epoch_difference = 11644473600; // seconds from 1601 to 1970
static constexpr int64_t units = 10000000;               // in a second
static constexpr NTTIME nt_time_max = 0x7FFFFFFFFFFFFFFF;
static constexpr NTTIME nt_never = 0x8000000000000000;

NTTIME unix_to_nt_time(time_t t) { return unix_timespec_to_nt_time({t, 0}); }

NTTIME unix_timespec_to_nt_time(timespec t) {
    if (t.tv_sec == 0 && t.tv_nsec == 0)
        return 0;
    if (t.tv_sec == -1)
        return UINT64_MAX;
    if (t.tv_sec == get_time_t_max() || t.tv_sec >= INT64_MAX / units - epoch_difference)
        return nt_time_max;
    return NTTIME((t.tv_sec + epoch_difference) * units + t.tv_nsec / 100);
}

timespec nt_time_to_unix_timespec(NTTIME nt) {
    if (null_nttime(nt))
        return {0, 0};
    int64_t seconds = int64_t(nt) / units - epoch_difference;
    if (seconds <= 0)
        return {0, 0};
    if (seconds >= get_time_t_max())
        return {get_time_t_max(), 0};
    return {seconds, long(int64_t(nt) % units * 100)};
}

time_t nt_time_to_unix(NTTIME nt) {
    return convert_timespec_to_time_t(nt_time_to_unix_timespec(nt));
}

NTTIME timeval_to_nttime(timeval t) {
    return 10 * (uint64_t(t.tv_usec) + uint64_t(t.tv_sec + epoch_difference) * 1000000);
}

timeval nttime_to_timeval(NTTIME nt) {
    uint64_t microseconds = (nt + 5) / 10 - uint64_t{epoch_difference} * 1000000;
    uint64_t seconds = microseconds / 1000000;
    if (seconds > uint64_t(get_time_t_max()))
        return {0, 0};
    return {time_t(seconds), suseconds_t(microseconds % 1000000)};
}

NTTIME unix_to_nt_time_abs(time_t t) {
    if (t == 0)
        return 0;
    if (t == -1)
        return nt_never;
    if (t >= get_time_t_max())
        return nt_time_max;
    return ~NTTIME(t * units);
}

time_t nt_time_to_unix_abs(NTTIME nt) {
    if (nt == 0)
        return 0;
    if (nt == UINT64_MAX || nt == nt_never)
        return -1;
    uint64_t seconds = (~nt + units / 2) / units;
    return seconds > uint64_t(get_time_t_max()) ? 0 : time_t(seconds);
}

NTTIME nttime_from_string(const std::string &text) { return strtoull(text.c_str(), nullptr, 0); }

void push_nttime(uint8_t *base, uint16_t offset, NTTIME nt) { put_le64(base + offset, nt); }

NTTIME pull_nttime(const uint8_t *base, uint16_t offset) { return get_le64(base + offset); }

timespec interpret_long_date(const uint8_t *p) {
    NTTIME nt = pull_nttime(p, 0);
    return nt == UINT64_MAX ? timespec{-1, 0} : nt_time_to_unix_timespec(nt);
}

void put_long_date_timespec(timestamp_resolution resolution, uint8_t *p, timespec t) {
    round_timespec(resolution, t);
    push_nttime(p, 0, unix_timespec_to_nt_time(t));
}

void put_long_date(uint8_t *p, time_t t) { put_long_date_timespec(TIMESTAMP_SECONDS, p, {t, 0}); }

// ---- zones

static int extra_time_offset = 0; // minutes
static int server_zone_offset = 0;
static timeval start_time = {0, 0};

void time_configure(int extra_minutes) { extra_time_offset = extra_minutes; }

int get_time_zone(time_t t) {
    tm local;
    if (!localtime_r(&t, &local))
        return 0;
    return int(-local.tm_gmtoff) + 60 * extra_time_offset;
}

void set_server_zone_offset(time_t t) { server_zone_offset = get_time_zone(t); }

int get_server_zone_offset() { return server_zone_offset; }

void TimeInit() {
    set_server_zone_offset(timeval_current().tv_sec);
    DEBUG(4, "TimeInit: Serverzone is %d\n", server_zone_offset);
    if (timeval_is_zero(start_time))
        GetTimeOfDay(&start_time);
}

timeval get_process_uptime() { return timeval_until(start_time, timeval_current()); }

// ---- texts

// Empty when the time has no local form.
static std::string local_text(time_t t, const char *format) {
    tm local;
    char text[256];
    if (!localtime_r(&t, &local))
        return {};
    return std::string(text, strftime(text, sizeof(text), format, &local));
}

static std::string local_text_or_seconds(time_t t, const char *format) {
    std::string text = local_text(t, format);
    return text.empty() ? std::to_string(t) + " seconds since the Epoch" : text;
}

std::string timeval_string(timeval t, bool hires) {
    char fraction[16] = "";
    if (hires)
        snprintf(fraction, sizeof(fraction), ".%06ld", long(t.tv_usec));
    std::string text = local_text(t.tv_sec, "%Y/%m/%d %H:%M:%S");
    if (text.empty())
        return std::to_string(t.tv_sec) + fraction + " seconds since the Epoch";
    return text + fraction;
}

std::string current_timestring(bool hires) { return timeval_string(timeval_current(), hires); }

std::string timestring(time_t t) { return local_text_or_seconds(t, "%c %Z"); }

std::string nt_time_string(NTTIME nt) {
    return nt == 0 ? "NTTIME(0)" : timestring(nt_time_to_unix(nt));
}

std::string http_timestring(time_t t) {
    return t == get_time_t_max() ? "never" : local_text_or_seconds(t, "%a, %d %b %Y %H:%M:%S %Z");
}

std::string time_to_asc(time_t t) {
    std::string text = local_text(t, "%a %b %e %H:%M:%S %Y\n"); // the form of asctime
    return text.empty() ? "unknown time" : text;
}

std::string display_time(NTTIME nt) {
    if (nt == 0)
        return "Now";
    if (nt == nt_never)
        return "Never";
    float exact = float(uint32_t(~nt >> 32)) * 429.4967296f + float(uint32_t(~nt)) / 1e7f;
    auto seconds = uint64_t(exact);
    return std::to_string(seconds / 86400) + " days, " + std::to_string(seconds / 3600 % 24) +
           " hours, " + std::to_string(seconds / 60 % 60) + " minutes, " +
           std::to_string(seconds % 60) + " seconds";
}

time_t generalized_to_unix_time(const std::string &text) {
    tm t = {};
    if (sscanf(text.c_str(), "%4d%2d%2d%2d%2d%2d", &t.tm_year, &t.tm_mon, &t.tm_mday, &t.tm_hour,
               &t.tm_min, &t.tm_sec) < 6)
        return 0;
    t.tm_year -= 1900;
    t.tm_mon -= 1;
    return timegm(&t);
}
