// How long it takes to look for a key, by the number of its neighbours.
#include "bench/measure.h"
#include "config/loadparm.h"
#include "registry/reg_init.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>

// Looks for every one of the subkeys, and for as many that are not there.
static double seconds_for_each(const std::string &key, int subkeys) {
    constexpr int lookups = 200000;
    int found = 0;
    const double time = seconds([&] {
        for (int i = 0; i < lookups; i++)
            found += regdb_key_exists(key + "\\k" + std::to_string(i % (2 * subkeys)));
    });
    if (found != lookups / 2)
        abort();
    return time / lookups;
}

int main() {
    char name[] = "/tmp/bench-registry-XXXXXX";
    const std::string dir = mkdtemp(name);
    lp_do_parameter(-1, "lock directory", dir);
    lp_do_parameter(-1, "state directory", dir);
    if (!W_ERROR_IS_OK(registry_init_common()))
        return 1;

    double times[2];
    const int sizes[] = {20, 20000};
    for (int i = 0; i < 2; i++) {
        const std::string key = "HKU\\" + std::to_string(sizes[i]);
        regsubkey_ctr subkeys;
        for (int k = 0; k < sizes[i]; k++)
            regsubkey_ctr_addkey(subkeys, "k" + std::to_string(k));
        if (!W_ERROR_IS_OK(init_registry_key(key)) || !regdb_store_keys(key, subkeys))
            return 1;
        times[i] = seconds_for_each(key, sizes[i]);
    }
    regdb_close();
    std::filesystem::remove_all(dir);
    printf("below 20 keys %.2f us, below 20000 %.2f us, ratio %.1f (at most 3)\n", times[0] * 1e6,
           times[1] * 1e6, times[1] / times[0]);
}
