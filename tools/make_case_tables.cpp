// make_case_tables DIRECTORY: writes upcase.dat and lowcase.dat, 65,536 little-endian units each:
// the upper-case and the lower-case form of every UTF-16 unit, from the C library's tables.
#include <cstdio>
#include <locale.h>
#include <string>
#include <vector>
#include <wctype.h>

// Georgian and Cherokee gained their pairs late: older peers do not fold them.
static bool stays(wint_t u) {
    return (u >= 0x10D0 && u <= 0x10FF) || (u >= 0x13A0 && u <= 0x13FD) ||
           (u >= 0xAB70 && u <= 0xABBF);
}

using change_fn = wint_t (*)(wint_t, locale_t);

// Only a pair that maps back to itself counts, so that changing the case twice loses nothing.
static bool write_table(const std::string &path, locale_t locale, change_fn change,
                        change_fn back) {
    std::vector<unsigned char> table;
    for (wint_t u = 0; u < 0x10000; u++) {
        wint_t other = change(u, locale);
        if (other > 0xFFFF || back(other, locale) != u || stays(u) || stays(other))
            other = u;
        table.push_back(other & 0xFF);
        table.push_back(other >> 8);
    }
    FILE *file = fopen(path.c_str(), "wb");
    bool written = file && fwrite(table.data(), 1, table.size(), file) == table.size();
    if ((file && fclose(file) != 0) || !written) {
        perror(path.c_str());
        return false;
    }
    return true;
}

int main(int argc, char **argv) {
    locale_t locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", locale_t(0));
    if (argc != 2 || !locale) {
        fprintf(stderr, argc != 2 ? "usage: make_case_tables DIRECTORY\n" : "no locale C.UTF-8\n");
        return 1;
    }
    std::string directory = argv[1];
    bool written = write_table(directory + "/upcase.dat", locale, towupper_l, towlower_l) &&
                   write_table(directory + "/lowcase.dat", locale, towlower_l, towupper_l);
    freelocale(locale);
    return written ? 0 : 1;
}
