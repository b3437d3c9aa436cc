/*
 * Hashes a key by its size and bytes modulo 2^32; empty gives 12345.
 */
#include "kvs/format.h"

#include "kvs/kvs_more.h"

uint32_t kvs_default_hash(KVS_DATA key) {
    uint32_t value = 0x238f13af * uint32_t(key.dsize);
    for (size_t i = 0; i < key.dsize; i++)
        value += uint32_t{key.dptr[i]} << (i * 5 % 24);
    return 1103515243u * value + 12345;
}
