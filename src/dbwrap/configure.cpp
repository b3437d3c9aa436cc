/*
 * Looks up hash sizes by database name, with 0 where none is configured.
 */
#include "dbwrap/dbwrap.h"

#include "config/loadparm.h"

void dbwrap_configure() {
    kvs_settings settings;
    settings.hash_size = [](const char *name) { return lp_parm_int(-1, "kvs_hashsize", name, 0); };
    settings.use_mmap = lp_use_mmap;
    kvs_configure(settings);
}
