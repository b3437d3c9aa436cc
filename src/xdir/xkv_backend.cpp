#include "xdir/xkv.h"
int xdir_kvs_init() { return -1; }
