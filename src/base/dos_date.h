#pragma once
// Dates of 4 bytes in SMB packets. Form 1 holds the time and then the date, form 2 the date first,
// form 3 a time_t of the other side.
#include "base/time.h"

void push_dos_date(uint8_t *buffer, int offset, time_t t, int zone_offset);
void push_dos_date2(uint8_t *buffer, int offset, time_t t, int zone_offset);
void push_dos_date3(uint8_t *buffer, int offset, time_t t, int zone_offset);
time_t pull_dos_date(const uint8_t *p, int zone_offset);
time_t pull_dos_date2(const uint8_t *p, int zone_offset);
time_t pull_dos_date3(const uint8_t *p, int zone_offset);
tm interpret_dos_date(uint32_t date);
inline time_t make_unix_date2(const uint8_t *p, int zone) { return pull_dos_date2(p, zone); }
inline time_t make_unix_date3(const uint8_t *p, int zone) { return pull_dos_date3(p, zone); }

// With the zone of this server, and with that of a connection's server.
#define DOS_DATE_FORM(n)                                                                           \
    inline void srv_put_dos_date##n(uint8_t *buffer, int offset, time_t t) {                       \
        push_dos_date##n(buffer, offset, t, get_server_zone_offset());                             \
    }                                                                                              \
    inline time_t srv_make_unix_date##n(const uint8_t *p) {                                        \
        return pull_dos_date##n(p, get_server_zone_offset());                                      \
    }                                                                                              \
    template <class Connection>                                                                    \
    void cli_put_dos_date##n(const Connection &cli, uint8_t *buffer, int offset, time_t t) {       \
        push_dos_date##n(buffer, offset, t, cli.server_zone);                                      \
    }                                                                                              \
    template <class Connection>                                                                    \
    time_t cli_make_unix_date##n(const Connection &cli, const uint8_t *p) {                        \
        return pull_dos_date##n(p, cli.server_zone);                                               \
    }
DOS_DATE_FORM()
DOS_DATE_FORM(2)
DOS_DATE_FORM(3)
#undef DOS_DATE_FORM
