// The hierarchical allocator: things that live are blocks, every block hangs under a parent, and
// freeing a block frees everything below it.
//
// A context is any block; a null context makes a top-level block. One thread only. When memory
// runs out, and for sizes of 0x10000000 bytes or more, the new-handler is called or, without one,
// std::bad_alloc thrown, and never null returned. A null block is harmless and gives null back.
//
// A pointer to a base class names the same block only when the base stands at offset 0, as it does
// with single inheritance from a class that is itself polymorphic.
//
// Arrays and C strings as blocks are in hmem_more.h: here they are a std::vector and a std::string.
#pragma once

#include <array>
#include <cstddef>
#include <functional>
#include <new>
#include <source_location>
#include <string_view>
#include <type_traits>
#include <utility>

using HMEM_CTX = void;

// ---- making blocks

// A T constructed in a block of its own, named after the type. ~T() runs when the block is freed,
// after its children are gone. A constructor that throws leaves nothing behind.
template <class T, class... Args> T *hmem_make(HMEM_CTX *ctx, Args &&...args);

void *hmem_named_const(HMEM_CTX *ctx, size_t size, const char *name); // uninitialised

// Empty contexts.
HMEM_CTX *hmem_new(HMEM_CTX *ctx, std::source_location where = std::source_location::current());
HMEM_CTX *hmem_init(const char *format, ...) __attribute__((format(printf, 1, 2)));
HMEM_CTX *hmem_pool(HMEM_CTX *ctx, size_t size); // an ordinary context; the size is ignored
HMEM_CTX *hmem_autofree_context();               // lives until the process exits normally

// ---- releasing

// Frees a block and everything below it: 0, or -1 when its destructor refused.
//  - The destructor runs first, while all children live. If it gives -1, nothing is freed.
//  - Children go next, newest first. One that refuses survives as a top-level block and must not
//    keep a pointer to its dead parent; one that another block refers to moves there.
//  - A block with further parents only changes hands: it moves under the next of them.
//  - A block that is being freed already gives -1, so a destructor may free its own block.
int hmem_free(void *block);

// fn runs before the block is freed and may refuse with -1; null removes it. It may free, move and
// make other blocks. What needs living children belongs here, the rest into ~T().
template <class T> void hmem_set_destructor(T *block, int (*fn)(std::type_identity_t<T> *));

// ---- moving and sharing

// Moves a block, with everything below it, to a new parent; its address stays.
template <class T>
T *hmem_steal(HMEM_CTX *ctx, T *block,
              std::source_location where = std::source_location::current());
void *_hmem_steal_loc(HMEM_CTX *ctx, void *block, std::source_location where);

// Steals a block and clears the caller's pointer to it.
template <class T> T *hmem_move(HMEM_CTX *ctx, T *&block);

// Makes ctx a further parent. The block lives until every parent has let go; a top-level block
// also until somebody frees it. References must not form cycles.
template <class T> T *hmem_reference(HMEM_CTX *ctx, T *block);

// Lets one parent go, the last one frees; -1 when ctx is no parent or the destructor refused.
int hmem_unlink(HMEM_CTX *ctx, void *block);

// ---- names, types, sizes

void hmem_set_name_const(void *block, const char *name); // the text must outlive the block
void hmem_set_name(void *block, const char *format, ...) __attribute__((format(printf, 2, 3)));
const char *hmem_get_name(const void *block);

// The block, or null when it is not named after T.
template <class T> T *hmem_get_type(void *block);
void *hmem_get_type(void *block, const char *name);
// The block; a wrong type ends the process through the abort hook.
template <class T> T *hmem_get_type_abort(void *block);
void *hmem_get_type_abort(void *block, const char *name);

size_t hmem_get_size(const void *block); // the bytes asked for

// Visits a tree, top down; null stands for all top-level blocks. Blocks that the visited ones only
// refer to are reported, with is_ref set, but not entered. max_depth -1 means no limit.
using hmem_report_fn =
    std::function<void(const void *block, int depth, int max_depth, bool is_ref)>;
void hmem_report_depth_cb(const void *root, int depth, int max_depth,
                          const hmem_report_fn &callback);
size_t hmem_total_size(const void *root);
size_t hmem_total_blocks(const void *root); // root included; tests find leaks with a null root
size_t hmem_reference_count(const void *block);

// ---- hooks

// Misuse (a bad or freed pointer, a wrong type, a loop of parents) is reported to the first and
// ends in the second. Without hooks: standard error and abort().
void hmem_set_log_fn(void (*fn)(const char *message));
void hmem_set_abort_fn(void (*fn)(const char *reason));

// ---- the templates

namespace hmem_detail {

template <class T> consteval auto type_text() {
    constexpr std::string_view all = __PRETTY_FUNCTION__; // "... [with T = NAME]"
    constexpr size_t begin = all.find("T = ") + 4;
    std::array<char, all.size() - begin> text{};
    all.copy(text.data(), text.size() - 1, begin);
    return text;
}

template <class T> inline constexpr auto type_name = type_text<T>();

using any_fn = void (*)();
void set_destructor(void *block, any_fn fn, int (*call)(any_fn fn, void *block));
void set_dispose(void *block, void (*dispose)(void *block));
void *reference(HMEM_CTX *ctx, void *block);

} // namespace hmem_detail

template <class T, class... Args> T *hmem_make(HMEM_CTX *ctx, Args &&...args) {
    static_assert(alignof(T) <= 16);
    void *block = hmem_named_const(ctx, sizeof(T), hmem_detail::type_name<T>.data());
    T *object;
    try {
        object = new (block) T(std::forward<Args>(args)...);
    } catch (...) {
        hmem_free(block);
        throw;
    }
    if constexpr (!std::is_trivially_destructible_v<T>)
        hmem_detail::set_dispose(block, [](void *dying) { static_cast<T *>(dying)->~T(); });
    return object;
}

template <class T> void hmem_set_destructor(T *block, int (*fn)(std::type_identity_t<T> *)) {
    using hmem_detail::any_fn;
    if (!fn)
        return hmem_detail::set_destructor(block, nullptr, nullptr);
    hmem_detail::set_destructor(block, reinterpret_cast<any_fn>(fn), [](any_fn f, void *dying) {
        return reinterpret_cast<int (*)(T *)>(f)(static_cast<T *>(dying));
    });
}

template <class T> T *hmem_steal(HMEM_CTX *ctx, T *block, std::source_location where) {
    return static_cast<T *>(_hmem_steal_loc(ctx, block, where));
}

template <class T> T *hmem_move(HMEM_CTX *ctx, T *&block) {
    return hmem_steal(ctx, std::exchange(block, nullptr));
}

template <class T> T *hmem_reference(HMEM_CTX *ctx, T *block) {
    return static_cast<T *>(hmem_detail::reference(ctx, block));
}

template <class T> T *hmem_get_type(void *block) {
    return static_cast<T *>(hmem_get_type(block, hmem_detail::type_name<T>.data()));
}

template <class T> T *hmem_get_type_abort(void *block) {
    return static_cast<T *>(hmem_get_type_abort(block, hmem_detail::type_name<T>.data()));
}
