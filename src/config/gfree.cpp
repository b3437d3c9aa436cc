#include "config/gfree.h"

#include "base/debug.h"
#include "config/loadparm_load.h"
#include "config/util_names.h"
#include "evhub/interface.h"
#include "text/charcnv.h"
#include "text/letter_case.h"

void gfree_all() {
    gfree_names();
    gfree_loadparm();
    gfree_case_tables();
    gfree_charcnv();
    gfree_interfaces();
    gfree_debugsyms();
}
