#include "base/fault.h"
#include "tool/credtable.h"

#include <cstdio>
#include <new>

int main(int argc, char **argv) {
    try {
        return credtable_main(argc, argv);
    } catch (const std::bad_alloc &) {
        fputs("credtable: out of memory\n", stderr);
        smb_panic("out of memory");
    }
}
