// What the indexes of the directory database are worth, as two ratios.
#include "xdir/xdir.h"

#include "bench/measure.h"

#include <cstdlib>
#include <filesystem>

// Fills databases with groups in a temporary directory and times two things: a search with and
// without an index, and the rebuilding of an index whose one value all records share. Each
// database is filled in one transaction, then indexed, then measured. This path is a template that
// mkdtemp completes in place, so main has to do that before a database is opened.
static std::string directory = "/tmp/bench-xdir-XXXXXX";

// Ends the process on failure, so callers go on without looking at codes. The directory is removed
// here because exit skips the end of main.
static void check(int code, const char *what) {
    if (code == XDIR_SUCCESS)
        return;
    fprintf(stderr, "%s: %s\n", what, xdir_strerror(code));
    std::filesystem::remove_all(directory);
    exit(1);
}

// A new file with that many groups. All have the same comment.
static xdir_context &open_with_groups(const std::string &name, int groups) {
    xdir_context &dir = *xdir_init(nullptr);
    check(xdir_connect(dir, "kvs://" + directory + "/" + name), "connect");
    xdir_transaction transaction(dir);
    for (int i = 0; i < groups; ++i) {
        xdir_message msg{xdir_dn_new_fmt(dir, "rid=%d,domain=S-1-5-21-1-2-3", i), {}};
        xdir_msg_add_string(msg, "objectClass", "groupMap");
        xdir_msg_add_fmt(msg, "ntName", "Group %d", i);
        xdir_msg_add_string(msg, "comment", "A group like all the others");
        check(xdir_add(dir, msg), "add");
    }
    check(transaction.commit(), "commit");
    return dir;
}

// Names the indexed attribute, which builds all indexes anew.
static void index_attribute(xdir_context &dir, const char *attribute) {
    xdir_message msg{xdir_dn_explode("@INDEXLIST"), {{XDIR_FLAG_REPLACE, "@IDXATTR", {attribute}}}};
    int code = xdir_modify(dir, msg);
    // A new file has no index list to modify, so the same message is added as a record. Later
    // calls replace the list, which leaves just the attribute named last.
    check(code == XDIR_NO_SUCH_OBJECT ? xdir_add(dir, msg) : code, "index");
}

static double search_time(xdir_context &dir, int times, const char *filter) {
    return seconds([&] {
               for (int i = 0; i < times; ++i) {
                   xdir_result result;
                   // The filter goes in as an argument of "%s", so a percent sign in it would not
                   // be taken as a format.
                   check(xdir_search(dir, result, nullptr, XDIR_SCOPE_SUBTREE, std::nullopt, "%s",
                                     filter),
                         "search");
               }
           }) /
           times;
}

int main() {
    xdir_global_init();
    if (!mkdtemp(directory.data()))
        return 1;
    xdir_context &groups = open_with_groups("groups", 10000);
    index_attribute(groups, "ntName");
    double by_name = search_time(groups, 1000, "(ntName=Group 5000)");
    // The comment is not indexed in this database and no group has this one, so every record must
    // be looked at. Ten rounds are enough, since search_time gives the time of one search.
    double by_comment = search_time(groups, 10, "(comment=none)");
    printf("search through the index / walk, 10,000 groups: 1/%.0f (at most 1/100)\n",
           by_comment / by_name);

    double times[2];
    for (int i : {0, 1}) {
        xdir_context &dir = open_with_groups(i ? "20000" : "10000", i ? 20000 : 10000);
        index_attribute(dir, "comment"); // the file grows
        // The first indexing stays outside the timing, and the ten timed ones write the same list
        // again. Twice the records should cost about twice the time; a quadratic cost would show
        // as about 4.
        times[i] = seconds([&] {
            for (int again = 0; again < 10; ++again)
                index_attribute(dir, "comment");
        });
        hmem_free(&dir);
    }
    printf("re-indexing a value that 20,000 records share / 10,000: %.1f (at most 3)\n",
           times[1] / times[0]);
    hmem_free(&groups);
    std::filesystem::remove_all(directory);
}
