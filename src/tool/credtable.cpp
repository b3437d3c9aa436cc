#include "tool/credtable.h"

#include <cstdio>
#include <unistd.h>

#include "tool/options.h"

int credtable_main(int argc, char **argv) {
    const auto parsed = parse_options(argc, argv, getuid());
    if (const auto *end = std::get_if<early_end>(&parsed))
        fputs(end->text.c_str(), end->to_stderr ? stderr : stdout);
    return 1;
}
