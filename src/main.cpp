#include "base/fault.h"
#include "tool/credtable.h"

#include <cstdio>
#include <exception>
#include <new>
#include <unistd.h>

static void out_of_memory() {
    // The report may need memory, too, or the very thing that was being made.
    std::set_new_handler(nullptr);
    std::set_terminate([] { _exit(1); });
    fputs("credtable: out of memory\n", stderr);
    smb_panic("out of memory");
}

int main(int argc, char **argv) {
    // It ends where it happens: the destructors on the way back here would need memory themselves.
    std::set_new_handler(out_of_memory);
    try {
        return credtable_main(argc, argv);
    } catch (const std::bad_alloc &) { // of libraries, and for sizes that nobody has
        out_of_memory();
    }
}
