// How long it takes to load a configuration, against reading the same file without looking at it.
#include "config/loadparm.h"

#include "base/params.h"
#include "bench/measure.h"
#include "config/loadparm_services.h"

#include <cstdio>
#include <fstream>
#include <unistd.h>

// Writes a temporary configuration of 200 sections and times two ways of reading it: pm_process
// with callbacks that accept everything, and a full lp_load. The ratio of the best times is
// printed beside its limit.
int main() {
    static constexpr const char *lines[] = {"comment = Some text", "read only = no",
                                            "create mask = 0640", "valid users = joe, bob @staff",
                                            "max connections = 10"};
    char name[] = "/tmp/bench-loadparm-XXXXXX";
    // mkstemp creates the file and opens it; only the name is needed, as the stream opens it
    // again.
    close(mkstemp(name));
    std::ofstream file(name);
    for (int section = 0; section < 200; section++) {
        file << "[share" << section << "]\npath = /srv/" << section << '\n';
        for (int line = 1; line < 50; line++)
            file << lines[line % std::size(lines)] << '\n';
    }
    // Writes out what the stream still buffers, or the readers would miss the end.
    file.close();

    const double parse = best_seconds([&] {
        pm_process(
            name, [](std::string_view) { return true; },
            [](std::string_view, std::string_view) { return true; });
    });
    const double load = best_seconds([&] {
        // Drops the services of the run before, so that each load starts without them; this counts
        // in its time.
        lp_kill_all_services();
        lp_load(name, {.initialize_globals = true});
    });
    unlink(name);
    printf("parse %.2f ms, load %.2f ms, ratio %.1f (at most 8)\n", parse * 1e3, load * 1e3,
           load / parse);
}
