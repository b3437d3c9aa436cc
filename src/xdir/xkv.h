#pragma once
int xdir_kvs_init();
