// Two ratios against the C library: blocks of memory contexts, and texts on their way to the wire.
#include "base/charcnv.h"
#include "base/hmem.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <iconv.h>
#include <vector>

// The best of several runs, in milliseconds.
template <class WORK> static double measure(WORK work) {
    // In milliseconds, far more than a run takes, so the first run replaces it.
    double best = 1e9;
    for (int run = 0; run < 7; run++) {
        auto start = std::chrono::steady_clock::now();
        work();
        std::chrono::duration<double, std::milli> took = std::chrono::steady_clock::now() - start;
        best = std::min(best, took.count());
    }
    return best;
}

static void report(const char *what, double ours, double theirs, double limit) {
    printf("%s: %.2f ms, C library %.2f ms, ratio %.2f (at most %.1f)\n", what, ours, theirs,
           ours / theirs, limit);
}

int main() {
    constexpr int CONTEXTS = 1000, BLOCKS = 1000, SIZE = 64;
    // Made before the timing starts, so that the array of a million pointers does not count as
    // heap work.
    std::vector<void *> blocks(CONTEXTS * BLOCKS);
    double contexts = measure([&] {
        std::vector<HMEM_CTX *> all(CONTEXTS);
        for (HMEM_CTX *&context : all) {
            context = hmem_new(nullptr);
            for (int i = 0; i < BLOCKS; i++)
                hmem_named_const(context, SIZE, "block");
        }
        for (HMEM_CTX *context : all)
            hmem_free(context);
    });
    double heap = measure([&] {
        // All million blocks exist before the first is freed, as with the contexts; freeing each
        // at once would let malloc hand out the same block again and again.
        for (void *&block : blocks)
            block = malloc(SIZE);
        for (void *block : blocks)
            free(block);
    });
    report("a million blocks", contexts, heap, 4);

    std::string text(1 << 20, 'a');
    // Each ASCII letter becomes two bytes of UTF-16: 1,048,576 bytes give 2,097,152. The buffer
    // fits exactly, and a result of that size is the proof that everything was converted.
    std::vector<char> wide(2 * text.size());
    double conversion = measure([&] {
        if (convert_string(CHARSET_UNIX, CHARSET_UTF16LE, text.data(), text.size(), wide.data(),
                           wide.size(), true) != wide.size())
            abort();
    });
    // Opened once outside the timed work, so that only the conversion counts.
    iconv_t descriptor = iconv_open("UTF-16LE", "UTF-8");
    double library = measure([&] {
        // iconv moves the pointers and lowers the counts, so each run has to set them anew.
        char *in = text.data(), *out = wide.data();
        size_t in_left = text.size(), out_left = wide.size();
        if (iconv(descriptor, &in, &in_left, &out, &out_left) != 0)
            abort();
    });
    iconv_close(descriptor);
    report("a mebibyte of text", conversion, library, 0.5);
}
