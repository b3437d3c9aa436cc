#include <new>

#include "base/fault.h"
#include "tool/credtable.h"

int main(int argc, char **argv) {
    try {
        return credtable_main(argc, argv);
    } catch (const std::bad_alloc &) {
        smb_panic("out of memory");
    }
}
