#pragma once
// Small numbers for pointers: hands out the smallest free one and finds the pointer again.
#include "base/hmem.h"

#include <map>

struct idr_context {
    std::map<int, void *> entries;
};

inline idr_context *idr_init(HMEM_CTX *ctx) { return hmem_make<idr_context>(ctx); }

// The new id, from `start` (0 without) to `limit`, or -1 when none of them is free.
int idr_get_new(idr_context *idr, void *pointer, int limit);
int idr_get_new_above(idr_context *idr, void *pointer, int start, int limit);
int idr_get_new_random(idr_context *idr, void *pointer, int limit); // limit is at least 2

void *idr_find(const idr_context *idr, int id); // null when there is none
int idr_remove(idr_context *idr, int id);       // 0, or -1 when there is none
