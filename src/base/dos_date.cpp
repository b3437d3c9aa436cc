#include "base/dos_date.h"

#include "base/bytes.h"

#include <algorithm>

static uint32_t make_dos_date(time_t t, int zone_offset) {
    if (t == 0)
        return 0;
    t -= zone_offset;
    tm utc;
    if (!gmtime_r(&t, &utc))
        return 0xFFFFFFFF;
    auto date = uint16_t(utc.tm_mday | (utc.tm_mon + 1) << 5 | unsigned(utc.tm_year - 80) << 9);
    auto time = uint16_t(utc.tm_sec / 2 | utc.tm_min << 5 | utc.tm_hour << 11);
    return uint32_t{date} << 16 | time;
}

static uint32_t swap_halves(uint32_t value) { return value << 16 | value >> 16; }

void push_dos_date(uint8_t *buffer, int offset, time_t t, int zone_offset) {
    put_le32(buffer + offset, make_dos_date(t, zone_offset));
}

void push_dos_date2(uint8_t *buffer, int offset, time_t t, int zone_offset) {
    put_le32(buffer + offset, swap_halves(make_dos_date(t, zone_offset)));
}

void push_dos_date3(uint8_t *buffer, int offset, time_t t, int zone_offset) {
    if (!null_time(t))
        t = std::clamp<time_t>(t - zone_offset, INT32_MIN, INT32_MAX);
    put_le32(buffer + offset, uint32_t(t));
}

tm interpret_dos_date(uint32_t date) {
    tm fields = {};
    fields.tm_sec = int(date & 0x1F) * 2;
    fields.tm_min = date >> 5 & 0x3F;
    fields.tm_hour = date >> 11 & 0x1F;
    fields.tm_mday = date >> 16 & 0x1F;
    fields.tm_mon = int(date >> 21 & 0x0F) - 1;
    fields.tm_year = int(date >> 25) + 80;
    fields.tm_isdst = -1;
    return fields;
}

static time_t make_unix_date(uint32_t date, int zone_offset) {
    if (date == 0)
        return 0;
    tm fields = interpret_dos_date(date);
    return timegm(&fields) + zone_offset;
}

time_t pull_dos_date(const uint8_t *p, int zone_offset) {
    return make_unix_date(get_le32(p), zone_offset);
}

time_t pull_dos_date2(const uint8_t *p, int zone_offset) {
    return make_unix_date(swap_halves(get_le32(p)), zone_offset);
}

time_t pull_dos_date3(const uint8_t *p, int zone_offset) {
    time_t t = convert_uint32_to_time_t(get_le32(p));
    return null_time(t) ? t : t + zone_offset;
}
