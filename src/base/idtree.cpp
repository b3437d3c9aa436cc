/*
 * Hands out the lowest free id at or above a start and keeps a pointer for each id in an ordered
 * container. The limit is itself a valid id, and -1 means that none was found.
 */
#include "base/idtree.h"

#include "base/debug.h"
#include "base/random.h"

// With 3 and 4 taken, start 3 gives 5. The limit is tested before each increment, so id cannot
// overflow.
int idr_get_new_above(idr_context *idr, void *pointer, int start, int limit) {
    auto next = idr->entries.lower_bound(start);
    int id = start;
    for (; next != idr->entries.end() && next->first == id; ++next) {
        if (id == limit)
            return -1;
        id++;
    }
    if (id > limit)
        return -1;
    idr->entries.emplace_hint(next, id, pointer);
    return id;
}

int idr_get_new(idr_context *idr, void *pointer, int limit) {
    return idr_get_new_above(idr, pointer, 0, limit);
}

int idr_get_new_random(idr_context *idr, void *pointer, int limit) {
    for (int range : {limit, limit / 2, 1}) {
        int start = int(generate_random() % unsigned(range)) + 1;
        int id = idr_get_new_above(idr, pointer, start, limit);
        if (id != -1)
            return id;
    }
    return -1;
}

void *idr_find(const idr_context *idr, int id) {
    // The sign bit is masked off, so -1 looks for 0x7FFFFFFF.
    auto found = idr->entries.find(id & 0x7FFFFFFF);
    return found == idr->entries.end() ? nullptr : found->second;
}

int idr_remove(idr_context *idr, int id) {
    if (idr->entries.erase(id & 0x7FFFFFFF))
        return 0;
    DEBUG(0, "WARNING: attempt to remove unset id %d in idtree\n", id);
    return -1;
}
