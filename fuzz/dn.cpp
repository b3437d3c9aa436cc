// Distinguished names.
#include "fuzz.h"
#include "xdir/xdir_module.h"

std::vector<std::string> seeds() {
    return {"cn=tux,cn=users;dc=home", " cn = \"a,b\" , o=\\20x\\, y\\0A", "@INDEX:a:b",
            "<GUID=1>"};
}

void try_input(std::string_view input) {
    static xdir_context &context = *xdir_init(nullptr);
    const auto dn = xdir_dn_explode_or_special(input);
    if (!dn)
        return;
    const auto text = xdir_dn_linearize(*dn);
    assert(text);
    if (text->starts_with('@')) // reads as one of the database's own names
        return;
    const auto again = xdir_dn_explode_or_special(*text);
    assert(again);
    expect_same(*xdir_dn_linearize(*again), *text);
    // An attribute that holds names equals nothing, not even itself, when its value is none.
    assert(xdir_dn_compare(context, *dn, *again) == xdir_dn_compare(context, *dn, *dn));
    xdir_dn_canonical_ex_string(*dn);
    xdir_dn_linearize_casefold(context, *dn);
}
