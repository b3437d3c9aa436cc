// Search filters of the directory database.
#include "fuzz.h"
#include "xdir/xdir_module.h"

// Parses a filter, matches it against a small record, writes it as text and parses that again. The
// second tree must give the same text and the same match, whatever the first result was. The input
// itself is not compared, since spaces and escapes may be written in other ways.
std::vector<std::string> seeds() {
    return {"(&(objectClass=user)(!(cn=a*b*))(|(uid>=5)(uid<=7)(sn~=x)))", "cn=\\2a\\28*",
            "(cn:dn:1.2.840.113556.1.4.803:=2)", "( & (a=*) (b=c) )"};
}

void try_input(std::string_view input) {
    static xdir_context &context = *xdir_init(nullptr);
    const auto tree = xdir_parse_tree(input);
    if (!tree)
        return;
    xdir_message record;
    record.dn = xdir_dn_explode("cn=tux,dc=home");
    // These values suit the first seed: a-b fits a*b*, and 6 lies between 5 and 7.
    xdir_msg_add_string(record, "cn", "a-b");
    xdir_msg_add_string(record, "uid", "6");
    const int matches = xdir_match_msg(context, record, *tree, nullptr, XDIR_SCOPE_SUBTREE);
    if (const auto text = xdir_filter_from_tree(*tree)) {
        const auto again = xdir_parse_tree(*text);
        assert(again);
        expect_same(*xdir_filter_from_tree(*again), *text);
        assert(xdir_match_msg(context, record, *again, nullptr, XDIR_SCOPE_SUBTREE) == matches);
    }
}
