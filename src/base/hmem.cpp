/*
 * Puts a header in front of each malloc'ed block and links the headers into one tree under a
 * static root; callers hold only the address behind the header. The public functions turn that
 * address back into a header with header_of(), which ends the process when the mark there is
 * wrong. Further parents are kept as paired entries in the extras of both blocks. Freeing and the
 * last step of unlinking meet in release(), which calls itself for the children. The root and the
 * hooks are plain globals without a lock.
 */
#include "base/hmem.h"

#include "base/format.h"
#include "base/hmem_more.h"

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

namespace {

constexpr uint32_t live_magic = 0x68b10c5e;
constexpr uint32_t freed_magic = 0xdeadb10c;
constexpr size_t size_limit = 0x10000000;

struct header;

// What few blocks have.
struct extras {
    // Pairs with held of the other block: a holder that refers twice stands here twice, and
    // drop_reference() takes one entry from each side.
    std::vector<header *> holders; // further parents
    std::vector<header *> held;    // blocks that this one is a further parent of
    std::string name;              // backs header::name when it was formatted
};

// Stands before every block.
struct alignas(16) header {
    uint32_t magic = live_magic;
    // Set by release() before the destructor runs, so that a nested hmem_free() of the same block
    // gets -1 and not a second run.
    bool being_freed = false;
    size_t size = 0;
    const char *name = "";
    header *parent = nullptr; // null only for the root and while the block is dying
    header *child = nullptr;  // the newest
    header *newer = nullptr;
    header *older = nullptr;
    extras *more = nullptr;
    // Stored without its real type; call_destructor knows the type and casts it back before the
    // call.
    hmem_detail::any_fn destructor = nullptr;
    int (*call_destructor)(hmem_detail::any_fn, void *) = nullptr;
    void (*dispose)(void *) = nullptr;

    void *body() { return this + 1; }
};

// Constant-initialised, so constructors of static objects in other files can already make blocks.
constinit header root; // the parent of all top-level blocks

void log_to_stderr(const char *message) { fputs(message, stderr); }

void (*log_fn)(const char *) = log_to_stderr;
void (*abort_fn)(const char *) = nullptr;

[[noreturn]] void fail(const std::string &reason) {
    log_fn((reason + "\n").c_str());
    if (abort_fn)
        abort_fn(reason.c_str());
    abort();
}

// The header of a caller's block; null stands for the root.
header *header_of(const void *block) {
    if (!block)
        return &root;
    // The alignment is tested first, so that a misaligned address is never read as a header.
    header *h = static_cast<header *>(const_cast<void *>(block)) - 1;
    if (reinterpret_cast<uintptr_t>(block) % alignof(header) != 0 || h->magic != live_magic)
        fail("hmem: bad or freed pointer");
    return h;
}

// Made on first need. The extras lie apart from the block, so a name pointing into them stays
// valid when realloc() moves the header.
extras &extras_of(header *h) {
    if (!h->more)
        h->more = new extras;
    return *h->more;
}

void attach(header *h, header *parent) {
    h->parent = parent;
    h->newer = nullptr;
    h->older = parent->child;
    if (h->older)
        h->older->newer = h;
    parent->child = h;
}

// Without a newer sibling h is the head of the list, and the parent's child pointer has to skip
// it; h must therefore still have a parent. The null parent left behind marks a block that is in
// no list.
void detach(header *h) {
    (h->newer ? h->newer->older : h->parent->child) = h->older;
    if (h->older)
        h->older->newer = h->newer;
    h->parent = h->newer = h->older = nullptr;
}

void move_under(header *h, header *parent, std::source_location where) {
    // Meeting h on the way up means that the move would cut a loop off from the tree. Both tests
    // come before the first link changes.
    for (const header *up = parent; up; up = up->parent) {
        if (up == h)
            fail(std::string("hmem: ") + where.file_name() + ":" + std::to_string(where.line()) +
                 " moves \"" + h->name + "\" below itself");
    }
    if (!h->parent)
        fail(std::string("hmem: \"") + h->name + "\" is moved while it dies");
    detach(h);
    attach(h, parent);
}

bool erase_one(std::vector<header *> &list, const header *entry) {
    auto found = std::find(list.begin(), list.end(), entry);
    if (found == list.end())
        return false;
    list.erase(found);
    return true;
}

// Gives false when holder does not refer to h. holder->more is read only after the first erase has
// succeeded, and then it exists, because reference() made it.
bool drop_reference(header *holder, header *h) {
    return h->more && erase_one(h->more->holders, holder) && erase_one(holder->more->held, h);
}

int release(header *h) {
    if (h->being_freed)
        return -1;
    // The oldest reference becomes the real parent, and no destructor runs: a block under A with
    // references from B and C moves under B and keeps the reference from C.
    if (h->more && !h->more->holders.empty()) {
        header *heir = h->more->holders.front();
        drop_reference(heir, h);
        move_under(h, heir, std::source_location::current());
        return 0;
    }
    h->being_freed = true;
    if (h->destructor && h->call_destructor(h->destructor, h->body()) == -1) {
        h->being_freed = false;
        return -1;
    }
    // Not earlier, since the destructor may have moved the block or freed its parent. From here on
    // the parent is null, so reference() refuses this block and the lists emptied below stay
    // empty.
    detach(h);
    while (h->more && !h->more->held.empty())
        drop_reference(h, h->more->held.back());
    while (h->more && !h->more->holders.empty()) // made by the destructor, too late
        drop_reference(h->more->holders.back(), h);
    // Reads the head anew each round, as a child's destructor may free, move or make siblings. A
    // child is freed, handed to a holder or, after -1, put under the root, so it never stays here.
    while (header *child = h->child) {
        if (release(child) == -1)
            move_under(child, &root, std::source_location::current());
    }
    if (h->dispose)
        h->dispose(h->body());
    delete h->more;
    // Volatile, or the compiler drops a store to memory that is about to go.
    *const_cast<volatile uint32_t *>(&h->magic) = freed_magic;
    free(h);
    return 0;
}

// As operator new does it, for a handler that does not return.
[[noreturn]] void out_of_memory() {
    // The handler gets one call; if it returns, bad_alloc follows without a new attempt.
    if (const std::new_handler handler = std::get_new_handler())
        handler();
    throw std::bad_alloc();
}

// The limit itself is already too much: 4 * 0x4000000 gives 0x10000000 and is refused, one element
// fewer passes.
size_t checked_product(size_t element_size, size_t count) {
    size_t size;
    if (__builtin_mul_overflow(element_size, count, &size) || size >= size_limit)
        out_of_memory();
    return size;
}

void set_formatted_name(void *block, std::string name) {
    header *h = header_of(block);
    extras &more = extras_of(h);
    more.name = std::move(name);
    h->name = more.name.c_str();
}

} // namespace

void hmem_set_log_fn(void (*fn)(const char *)) { log_fn = fn ? fn : log_to_stderr; }

void hmem_set_abort_fn(void (*fn)(const char *)) { abort_fn = fn; }

void *hmem_named_const(HMEM_CTX *ctx, size_t size, const char *name) {
    header *parent = header_of(ctx);
    // The limit also keeps the sum from overflowing. Size 0 still gives a block of its own,
    // because of the header.
    void *memory = size < size_limit ? malloc(sizeof(header) + size) : nullptr;
    if (!memory)
        out_of_memory();
    header *h = new (memory) header;
    h->size = size;
    h->name = name;
    attach(h, parent);
    return h->body();
}

HMEM_CTX *hmem_new(HMEM_CTX *ctx, std::source_location where) {
    HMEM_CTX *block = hmem_named_const(ctx, 0, "");
    set_formatted_name(block, std::string(where.file_name()) + ":" + std::to_string(where.line()));
    return block;
}

HMEM_CTX *hmem_init(const char *format, ...) {
    HMEM_CTX *block = hmem_named_const(nullptr, 0, "");
    va_list args;
    va_start(args, format);
    set_formatted_name(block, vformat_string(format, args));
    va_end(args);
    return block;
}

HMEM_CTX *hmem_pool(HMEM_CTX *ctx, size_t) { return hmem_named_const(ctx, 0, "hmem_pool"); }

HMEM_CTX *hmem_autofree_context() {
    static HMEM_CTX *context = nullptr;
    if (!context) {
        context = hmem_named_const(nullptr, 0, "autofree_context");
        // The pointer is cleared before the tree is freed, so a destructor that asks for the
        // context meanwhile does not get the dying one.
        atexit([] { hmem_free(std::exchange(context, nullptr)); });
    }
    return context;
}

void *_hmem_array(HMEM_CTX *ctx, size_t element_size, size_t count, const char *name) {
    return hmem_named_const(ctx, checked_product(element_size, count), name);
}

// ctx and name count only for a null block. The header moves with the bytes, so after a move its
// neighbours in the tree and in the reference lists must learn the new place.
void *_hmem_realloc_array(HMEM_CTX *ctx, void *block, size_t element_size, size_t count,
                          const char *name) {
    if (!block)
        return _hmem_array(ctx, element_size, count, name);
    size_t size = checked_product(element_size, count);
    header *old = header_of(block);
    // Everybody who knows the old place is told through these, not through the old header.
    header *newer = old->newer;
    header *parent = old->parent;
    // Kept as a number, because the old pointer may not be used once realloc() has released it.
    auto old_place = reinterpret_cast<uintptr_t>(old);

    auto *h = static_cast<header *>(realloc(static_cast<void *>(old), sizeof(header) + size));
    if (!h)
        out_of_memory();
    h->size = size;
    if (reinterpret_cast<uintptr_t>(h) == old_place)
        return h->body();
    if (parent)
        (newer ? newer->older : parent->child) = h;
    if (h->older)
        h->older->newer = h;
    for (header *child = h->child; child; child = child->older)
        child->parent = h;
    if (h->more) {
        auto moved = [&](std::vector<header *> &list) {
            for (header *&entry : list) {
                if (reinterpret_cast<uintptr_t>(entry) == old_place)
                    entry = h;
            }
        };
        for (header *holder : h->more->holders)
            moved(holder->more->held);
        for (header *held : h->more->held)
            moved(held->more->holders);
    }
    return h->body();
}

int hmem_free(void *block) { return block ? release(header_of(block)) : 0; }

void hmem_detail::set_destructor(void *block, any_fn fn, int (*call)(any_fn, void *)) {
    header *h = header_of(block);
    h->destructor = fn;
    h->call_destructor = call;
}

void hmem_detail::set_dispose(void *block, void (*dispose)(void *)) {
    header_of(block)->dispose = dispose;
}

void *_hmem_steal_loc(HMEM_CTX *ctx, void *block, std::source_location where) {
    if (block)
        move_under(header_of(block), header_of(ctx), where);
    return block;
}

void *hmem_detail::reference(HMEM_CTX *ctx, void *block) {
    if (!block)
        return nullptr;
    header *holder = header_of(ctx);
    header *h = header_of(block);
    // Apart from the root, a null parent means a block that release() has detached; its reference
    // lists must not fill again.
    if (holder == &root || !h->parent || !holder->parent)
        fail(std::string("hmem: \"") + h->name + "\" cannot be referred to here");
    extras &mine = extras_of(holder);
    mine.held.reserve(mine.held.size() + 1); // so that the second step cannot fail
    extras_of(h).holders.push_back(holder);
    mine.held.push_back(h);
    return block;
}

int hmem_unlink(HMEM_CTX *ctx, void *block) {
    if (!block)
        return -1;
    header *holder = header_of(ctx);
    header *h = header_of(block);
    // References go first, so a ctx that is both parent and holder needs two calls. If it is only
    // the parent, release() hands the block to the next holder or frees it.
    if (drop_reference(holder, h))
        return 0;
    return h->parent == holder ? release(h) : -1;
}

void hmem_set_name_const(void *block, const char *name) { header_of(block)->name = name; }

void hmem_set_name(void *block, const char *format, ...) {
    va_list args;
    va_start(args, format);
    set_formatted_name(block, vformat_string(format, args));
    va_end(args);
}

const char *hmem_get_name(const void *block) { return header_of(block)->name; }

void *hmem_get_type(void *block, const char *name) {
    return block && strcmp(hmem_get_name(block), name) == 0 ? block : nullptr;
}

void *hmem_get_type_abort(void *block, const char *name) {
    if (!hmem_get_type(block, name))
        fail(std::string("hmem: type mismatch: name[") + (block ? hmem_get_name(block) : "NULL") +
             "] expected[" + name + "]");
    return block;
}

size_t hmem_get_size(const void *block) { return block ? header_of(block)->size : 0; }

// The root takes up no level: from a null top at depth 0, top-level blocks are reported at 0 and
// their children at 1, and max_depth 0 leaves the children out. The callback must not free visited
// blocks, as the loops read their links afterwards.
void hmem_report_depth_cb(const void *top, int depth, int max_depth,
                          const hmem_report_fn &callback) {
    header *h = header_of(top);
    if (h != &root)
        callback(top, depth++, max_depth, false);
    if (max_depth >= 0 && depth > max_depth)
        return;
    for (header *child = h->child; child; child = child->older)
        hmem_report_depth_cb(child->body(), depth, max_depth, callback);
    if (h->more) {
        for (header *held : h->more->held)
            callback(held->body(), depth, max_depth, true);
    }
}

size_t hmem_total_size(const void *top) {
    size_t total = 0;
    hmem_report_depth_cb(top, 0, -1, [&](const void *block, int, int, bool is_ref) {
        total += is_ref ? 0 : hmem_get_size(block);
    });
    return total;
}

size_t hmem_total_blocks(const void *top) {
    size_t total = 0;
    hmem_report_depth_cb(top, 0, -1,
                         [&](const void *, int, int, bool is_ref) { total += !is_ref; });
    return total;
}

size_t hmem_reference_count(const void *block) {
    const header *h = header_of(block);
    return h->more ? h->more->holders.size() : 0;
}
