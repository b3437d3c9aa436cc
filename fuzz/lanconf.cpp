// The configuration file.
#include "config/loadparm_dump.h"
#include "config/loadparm_load.h"
#include "fuzz.h"

#include <algorithm>
#include <sstream>

// Loads the input as a configuration file and, if that succeeds, writes out all settings and
// services to a string that is thrown away. Nothing is compared: loading and dumping only have to
// return. The settings are global, so they are released after every input, also after a failed
// load, before the next one comes.
std::vector<std::string> seeds() {
    return {
        "# comment\n[global]\n\tworkgroup = HOME\n\tlog level = 1 passdb:3\n"
        "\tpassdb backend = kvssam\n; more\n\tinterfaces = lo \\\n 10.0.0.1\n",
        "[global]\nsecurity = ads\ndomain logons = yes\nunix charset = ASCII\ninclude = %m.conf\n"
        "[homes]\nread only = no\n[print$]\ncopy = homes\nmode = 0755\nvfs:option = 1\n"};
}

void try_input(std::string_view input) {
    std::string text(input);
    std::replace(text.begin(), text.end(), '/', '|'); // no name leads to a real file
    hmem_frame frame;
    if (lp_load(file_with(text),
                {.save_defaults = true, .add_ipc = true, .initialize_globals = true})) {
        std::ostringstream all;
        lp_dump(all, false, lp_numservices());
    }
    gfree_loadparm();
}
