// The store on the real engine: records, rules, indexes, several connections.
#include "base/format.h"
#include "kvs/util_kvs.h"
#include "xdir/testing.h"
#include "xdir/xkv.h"

#include <fstream>
#include <gtest/gtest.h>

using namespace std::string_literals;

namespace {

struct xkv_test : store_test {
    // Makes ntName compare without case and indexes three attributes. These are two separate
    // changes, so the sequence number rises by two.
    static void add_group_rules(connection &dir) {
        EXPECT_EQ(dir.apply("dn: @ATTRIBUTES\nntName: CASE_INSENSITIVE\n"), 0);
        EXPECT_EQ(dir.apply("dn: @INDEXLIST\n@IDXATTR: gidNumber\n@IDXATTR: ntName\n"
                            "@IDXATTR: member\n"),
                  0);
    }
};

TEST_F(xkv_test, packed_records) {
    connection dir;
    // 24 bytes: format at 0, one element at 4, the DN at 8, the name "c" at 12, one value at 14,
    // its length at 18, and "d" with its zero byte at 22.
    const DATA_BLOB bytes = {0x67, 0x19, 0x01, 0x26, 1, 0, 0, 0, 'a', '=', 'b', 0,
                             'c',  0,    1,    0,    0, 0, 1, 0, 0,   0,   'd', 0};
    // Only "c" reaches the bytes. An element without values is left out, and so is the DN element,
    // because the DN is already stored in front.
    xdir_message msg{xdir_dn_explode("a=b"),
                     {{0, "c", {"d"}}, {0, "empty", {}}, {0, "distinguishedName", {"x"}}}};
    DATA_BLOB packed;
    ASSERT_EQ(xkv_pack_data(msg, packed), 0);
    EXPECT_EQ(packed, bytes);

    xdir_message back;
    ASSERT_EQ(xkv_unpack_data(*dir.context, bytes, back), 0);
    EXPECT_EQ(xdir_dn_linearize(*back.dn), "a=b");
    ASSERT_EQ(back.elements.size(), 1u);
    EXPECT_EQ(back.elements[0].name, "c");
    EXPECT_EQ(back.elements[0].values, std::vector<std::string>{"d"});
    // A record cut off at any point must fail, even when only the last zero byte is missing: with
    // size 23 the value "d" has one byte left where it needs two.
    for (size_t size = 0; size < bytes.size(); ++size)
        EXPECT_EQ(xkv_unpack_data(*dir.context, std::span(bytes).first(size), back), -1) << size;
    for (size_t word : {0, 4, 14, 18}) { // format and counts gone wild
        DATA_BLOB damaged = bytes;
        std::fill_n(damaged.begin() + word, 4, 0xff);
        EXPECT_EQ(xkv_unpack_data(*dir.context, damaged, back), -1) << word;
    }
    // Surplus bytes are no failure. The record is still read, and only the log mentions them.
    packed.push_back(0);
    EXPECT_EQ(xkv_unpack_data(*dir.context, packed, back), 0);
    EXPECT_EQ(dir.log, "Error: 1 bytes unread in xkv_unpack_data\n");

    // Unlike names, values may hold zero bytes, since their length is written in front and reading
    // does not look for an end.
    msg.elements = {{0, "c", {"a\0b"s, "\0"s}}};
    ASSERT_EQ(xkv_pack_data(msg, packed), 0);
    ASSERT_EQ(xkv_unpack_data(*dir.context, packed, back), 0);
    EXPECT_EQ(back.elements[0].values, msg.elements[0].values);
}

TEST_F(xkv_test, groups) {
    connection dir(path);
    EXPECT_EQ(dir.read("@BASEINFO", "sequenceNumber"), "1");
    add_group_rules(dir);
    std::string group = "dn: rid=513,domain=S\nobjectClass: groupMap\ngidNumber: 1000\n"
                        "ntName: Domain Users\n";
    EXPECT_EQ(dir.apply(group), 0);
    // The same record again is refused with 68 and leaves the sequence number alone.
    EXPECT_EQ(dir.apply(group), 68);
    EXPECT_EQ(xdir_errstring(*dir.context), "Entry rid=513,domain=S already exists");
    EXPECT_EQ(dir.apply("dn: rid=514,domain=S\nntName:: YsO8cm8=\n"), 0); // büro
    // 1 for the new file, two for the rules and one for each of the two records that were added
    // make 5. The refused duplicate does not count.
    EXPECT_EQ(dir.read("@BASEINFO", "sequenceNumber"), "5");

    EXPECT_EQ(dir.search("(&(ntName=domain users)(objectClass=groupMap))"), "rid=513,domain=S");
    // Index records hold the folded value in their key. A value with bytes outside ASCII is
    // written in base64 behind a second colon, as in the next line.
    EXPECT_EQ(dir.read("@INDEX:NTNAME:DOMAIN USERS", "@IDX"), "rid=513,domain=S");
    EXPECT_EQ(dir.read("@INDEX:NTNAME::QsO8Uk8=", "@IDX"), "rid=514,domain=S");
    // A base that does not exist gives an empty answer, not an error.
    EXPECT_EQ(dir.search("", "rid=5,domain=S", XDIR_SCOPE_BASE), "");
    EXPECT_EQ(dir.search("", "domain=S", XDIR_SCOPE_ONELEVEL),
              "rid=513,domain=S; rid=514,domain=S");

    std::string dn = "rid=513,domain=S";
    EXPECT_EQ(dir.modify(dn, "add: member\nmember: S-1\n"), 0);
    // Adding a value that is already there fails with 20, and deleting one that is not there fails
    // with 16. Neither may disturb the index.
    EXPECT_EQ(dir.modify(dn, "add: member\nmember: S-1\n"), 20);
    EXPECT_EQ(dir.modify(dn, "add: member\nmember: S-2\n"), 0);
    EXPECT_EQ(dir.search("(member=S-1)"), dn);
    EXPECT_EQ(dir.modify(dn, "delete: member\nmember: S-1\n"), 0);
    EXPECT_EQ(dir.modify(dn, "delete: member\nmember: S-1\n"), 16);
    EXPECT_EQ(dir.search("(member=S-1)"), "");
    // When the last name leaves an index record, the record itself goes. An empty one must not
    // stay behind.
    EXPECT_EQ(dir.read("@INDEX:MEMBER:S-1", "@IDX"), "no record");
    EXPECT_EQ(dir.read("rid=513,domain=S", "member"), "S-2");
    // A delete without values removes the whole attribute, so the second attempt finds nothing and
    // fails like that for a missing value.
    EXPECT_EQ(dir.modify(dn, "delete: member\n-\n"), 0);
    EXPECT_EQ(dir.modify(dn, "delete: member\n-\n"), 16);
    EXPECT_EQ(dir.modify(dn, "member: x\n"), 2); // neither add nor replace nor delete
    EXPECT_EQ(dir.modify("rid=5,domain=S", "add: a\na: b\n"), 32);

    EXPECT_EQ(dir.apply("dn: " + dn + "\nchangetype: delete\n"), 0);
    EXPECT_EQ(dir.apply("dn: " + dn + "\nchangetype: delete\n"), 32);
    EXPECT_EQ(dir.read("@INDEX:NTNAME:DOMAIN USERS", "@IDX"), "no record");
    EXPECT_EQ(dir.log, "");
}

TEST_F(xkv_test, a_refused_modification_changes_nothing) {
    connection dir(path);
    add_group_rules(dir);
    EXPECT_EQ(dir.apply("dn: a=b\nmember: old\n"), 0);
    EXPECT_EQ(xdir_transaction_start(*dir.context), 0);
    // The first two steps would succeed alone; the third fails. Their effect must not reach the
    // record or the index, and the surrounding transaction must stay fit to be committed, which is
    // why the commit below returns 0.
    EXPECT_EQ(dir.modify("a=b", "delete: member\nmember: old\n-\nadd: member\nmember: new\n-\n"
                                "delete: missing\n-\n"),
              16);
    EXPECT_EQ(xdir_transaction_commit(*dir.context), 0);
    EXPECT_EQ(dir.search("(member=old)"), "a=b");
    EXPECT_EQ(dir.search("(member=new)"), "");
}

TEST_F(xkv_test, an_attribute_may_come_in_pieces) {
    connection dir(path);
    // "member" and "Member" are one attribute, though another element stands between them.
    // Indexing has to see both pieces, and deleting a value from the first must keep the second.
    EXPECT_EQ(dir.apply("dn: a=b\nmember: 1\nother: x\nMember: 2\n"), 0);
    EXPECT_EQ(dir.search("(member=2)"), "a=b");
    EXPECT_EQ(dir.modify("a=b", "delete: member\nmember: 1\n"), 0);
    EXPECT_EQ(dir.read("a=b", "member"), "2");
}

TEST_F(xkv_test, names_with_a_zero_byte_are_refused) { // they would read back as others
    connection dir(path);
    EXPECT_EQ(xdir_add(*dir.context, {xdir_dn_explode("a=b"), {{0, "c\0d"s, {"e"}}}}), 80);
    EXPECT_EQ(xdir_add(*dir.context, {xdir_dn_explode("@a\0b"s), {{0, "c", {"e"}}}}), 80);
    // Nothing may remain of either attempt, neither a record nor part of one.
    EXPECT_EQ(dir.search("(c=e)"), "");
}

TEST_F(xkv_test, a_damaged_record_is_not_a_missing_one) {
    connection dir(path);
    // Stored past the packing code. The 7 bytes hold the first number but end inside the second,
    // so unpacking fails.
    ASSERT_EQ(kvs_store(xkv_kvs(*dir.context->modules), string_term_kvs_data("DN=A=b"s),
                        std::string_view("damaged"), KVS_INSERT),
              0);
    // A missing record would give 32 here, and an empty answer in the search below. Damage has to
    // stay distinguishable from absence, or a caller might take the name for free.
    EXPECT_EQ(dir.apply("dn: a=b\nchangetype: delete\n"), 80);
    EXPECT_EQ(xdir_rename(*dir.context, *xdir_dn_explode("a=b"), *xdir_dn_explode("a=c")), 80);
    EXPECT_EQ(dir.search("", "a=b", XDIR_SCOPE_BASE), "error 1");
}

TEST_F(xkv_test, values_that_fold_alike_share_an_entry) {
    connection dir(path);
    add_group_rules(dir);
    // Both values fold to "X" and so lead to the same index record, which names a=b.
    EXPECT_EQ(dir.apply("dn: a=b\nntName: x\nntName: X\n"), 0);
    EXPECT_EQ(dir.modify("a=b", "delete: ntName\nntName: x\n"), 0);
    EXPECT_EQ(dir.read("a=b", "ntName"), "X");
    // Deleting "x" must not take a=b out of the index, because "X" still needs it.
    EXPECT_EQ(dir.search("(ntName=x)"), "a=b");
    EXPECT_EQ(dir.modify("a=b", "replace: ntName\nntName: y\n"), 0);
    // The replacement removes the last value that folds to "X", and now the entry has to go.
    EXPECT_EQ(dir.search("(ntName=x)"), "");
    EXPECT_EQ(dir.search("(ntName=Y)"), "a=b");
    EXPECT_EQ(dir.log, "");
}

TEST_F(xkv_test, values_that_cannot_be_indexed_are_refused) {
    connection dir(path);
    EXPECT_EQ(dir.apply("dn: @ATTRIBUTES\nsize: INTEGER\nsize: HIDDEN\n"), 0);
    EXPECT_EQ(dir.apply("dn: @INDEXLIST\n@IDXATTR: size\n"), 0);
    EXPECT_EQ(dir.apply("dn: a=1\nsize: 5\n"), 0);
    EXPECT_EQ(xdir_transaction_start(*dir.context), 0); // nothing to roll back for
    // "large" is no integer, so no index key can be made of it. The refusal comes before anything
    // is written: the transaction can still be committed, a=2 does not exist and a=1 keeps its 5.
    EXPECT_EQ(dir.apply("dn: a=2\nsize: large\n"), -1);
    EXPECT_EQ(dir.modify("a=1", "add: size\nsize: large\n"), -1);
    EXPECT_EQ(xdir_transaction_commit(*dir.context), 0);
    EXPECT_EQ(dir.search("", "a=2", XDIR_SCOPE_BASE), "");
    EXPECT_EQ(dir.read("a=1", "size"), "5");

    xdir_module &module = *dir.context->modules;
    // The rule was written for "size"; its name is looked up without regard to case. An attribute
    // without rules has no flags.
    EXPECT_EQ(xkv_attribute_flags(module, "SIZE"), 6u);
    EXPECT_EQ(xkv_attribute_flags(module, "objectClass"), 9u);
    EXPECT_EQ(xkv_attribute_flags(module, "other"), 0u);
}

TEST_F(xkv_test, result_copies_hold_what_was_asked_for) {
    connection dir(path);
    xdir_message msg{xdir_dn_explode("a=b"), {{0, "cn", {"x"}}, {0, "sn", {"y"}}}};
    // Joins the names of the elements in the order in which the copy holds them, so the
    // expectations below check the order as well.
    auto names = [&](const xdir_attr_list &attrs) {
        std::vector<xdir_message> results;
        EXPECT_EQ(xkv_add_attr_results(*dir.context->modules, msg, attrs, results), 0);
        std::string names;
        for (const xdir_message_element &element : results.at(0).elements)
            names += element.name + " ";
        return names;
    };
    EXPECT_EQ(names(std::nullopt), "cn sn distinguishedName ");
    // "SN" comes first because it is asked for first. "*" then adds only cn and the DN, the later
    // "sn" is a repetition, and "none" is not in the record.
    EXPECT_EQ(names({{"SN", "*", "sn", "none"}}), "sn cn distinguishedName ");
    EXPECT_EQ(names({{"distinguishedName"}}), "distinguishedName ");
    // An empty list asks for nothing, whereas no list at all asks for everything.
    EXPECT_EQ(names(std::vector<std::string>()), "");
}

// Every search must find the same records with the indexes as without.
TEST_F(xkv_test, indexes_answer_like_a_walk) {
    connection dir(path);
    EXPECT_EQ(xdir_transaction_start(*dir.context), 0);
    EXPECT_EQ(dir.apply("dn: @ATTRIBUTES\ncolour: CASE_INSENSITIVE\nsize: INTEGER\n"), 0);
    // The classes form a ring: each of the three is below the others. Looking up subclasses has to
    // come to an end all the same.
    EXPECT_EQ(dir.apply("dn: @SUBCLASSES\nthing: box\nbox: crate\ncrate: thing\n"), 0);
    const char *colours[] = {"red", "Red", "blue"}, *classes[] = {"thing", "box", "crate", "other"};
    // The remainders mix the attributes differently for each record. For i = 5 it is id=05,p=x
    // with colour blue, size 01 and class box. Odd records write the size with a leading zero,
    // which the integer rule must ignore.
    for (int i = 0; i < 24; ++i)
        EXPECT_EQ(dir.apply(format_string(
                      "dn: id=%02d,%s=x\ncolour: %s\nsize: %s%d\nobjectClass: %s\n", i,
                      i % 5 ? "o" : "p", colours[i % 3], i % 2 ? "0" : "", i % 4, classes[i % 4])),
                  0);
    EXPECT_EQ(xdir_transaction_commit(*dir.context), 0);
    const char *filters[] = {
        "(colour=RED)",
        "(colour=green)",
        "(size=01)",
        "(&(colour=red)(size=1))",
        "(&(colour=red)(colour=blue))",
        "(&(colour=red)(id=*))",
        "(|(colour=red)(size=1))",
        "(|(colour=green)(size=1))",
        "(|(colour=green)(size=9))",
        "(|(colour=green)(none=*))",
        "(&(size>=1)(!(colour=red))(size=1))",
        "(objectClass=box)",
        "(objectClass=thing)",
        "(&(objectClass=crate)(dn=ID=02,o=x))",
        "(|(dn=id=02,o=x)(distinguishedName=ID=02,O=x)(size=2))",
        "(dn=nonsense)",
        "(&(dn=nonsense)(none=x))",
        "(|(dn=nonsense)(size=3))",
    };
    auto found = [&](const char *filter, const char *base) {
        std::vector<std::string> names;
        std::string text = dir.search(filter, base) + "; ";
        // The separator added above ends the last name as well, so the loop needs no special case
        // for it. An empty answer becomes one empty name.
        for (size_t end; (end = text.find("; ")) != text.npos; text.erase(0, end + 2))
            names.push_back(text.substr(0, end));
        std::sort(names.begin(), names.end()); // a walk has an order of its own
        return names;
    };
    // These answers come from before there is an index list, so they are the measure for the
    // indexed ones below.
    std::vector<std::vector<std::string>> walked;
    for (auto filter : filters)
        for (auto base : {"", "o=x"})
            walked.push_back(found(filter, base));
    EXPECT_EQ(
        dir.apply("dn: @INDEXLIST\n@IDXATTR: Colour\n@IDXATTR: size\n@IDXATTR: objectClass\n"), 0);
    // Filters and bases are gone through in the same order as above, so the iterator stays in step
    // with them. Changing one pair of loops means changing the other.
    auto expected = walked.begin();
    for (auto filter : filters)
        for (auto base : {"", "o=x"})
            EXPECT_EQ(found(filter, base), *expected++) << filter << " below " << base;
    // Through the ring, box covers thing, box and crate. Only the records of class "other" are
    // missing, those with i % 4 == 3, which leaves 18 of 24.
    EXPECT_EQ(
        dir.search("(objectClass=box)"),
        "id=00,p=x; id=01,o=x; id=02,o=x; id=04,o=x; id=05,p=x; id=06,o=x; id=08,o=x; id=09,o=x; "
        "id=10,p=x; id=12,o=x; id=13,o=x; id=14,o=x; id=16,o=x; id=17,o=x; id=18,o=x; "
        "id=20,p=x; id=21,o=x; id=22,o=x");
    EXPECT_EQ(dir.apply("dn: @INDEXLIST\nchangetype: delete\n"), 0);
    EXPECT_EQ(dir.search("(@IDX=*)"), "error 1"); // no such name in a filter
    // With the list, the index records go too. Left behind, they would grow stale with the next
    // change.
    EXPECT_EQ(dir.read("@INDEX:COLOUR:RED", "@IDX"), "no record");
}

TEST_F(xkv_test, new_rules_move_records) {
    connection dir(path);
    EXPECT_EQ(dir.apply("dn: @INDEXLIST\n@IDXATTR: colour\n"), 0);
    EXPECT_EQ(dir.apply("dn: uid=a\ncolour: red\n"), 0);
    // Without a rule for uid, case matters, so this is a second record beside uid=a.
    EXPECT_EQ(dir.apply("dn: uid=A\ncolour: red\n"), 0);
    EXPECT_EQ(dir.apply("dn: uid=a\nchangetype: delete\n"), 0);
    EXPECT_EQ(dir.search("(colour=red)"), "uid=A"); // its entry did not go with the other's
    EXPECT_EQ(dir.apply("dn: uid=a\ncolour: red\n"), 0);

    // The two would become one.
    std::string rules = "dn: @ATTRIBUTES\nuid: CASE_INSENSITIVE\n";
    // Under this rule both records would have the key of uid=A. The change is refused as a whole:
    // the searches below still find two records, and case still matters.
    EXPECT_EQ(dir.apply(rules), 1);
    EXPECT_NE(xdir_errstring(*dir.context).find("already exists"), std::string::npos);
    EXPECT_EQ(dir.search("(colour=red)"), "uid=A; uid=a");
    EXPECT_EQ(dir.search("", "uid=A", XDIR_SCOPE_BASE), "uid=A");

    EXPECT_EQ(dir.apply("dn: uid=A\nchangetype: delete\n"), 0);
    EXPECT_EQ(dir.apply(rules), 0);
    // With uid=A gone, the rule is accepted and the record moves to its folded key. It is found
    // under either spelling but keeps the name it was added with.
    EXPECT_EQ(dir.search("", "uid=A", XDIR_SCOPE_BASE), "uid=a");
    EXPECT_EQ(dir.search("(colour=red)"), "uid=a");
    EXPECT_EQ(dir.apply("dn: uid=A\ncolour: blue\n"), 68);
    // Taking the rule away moves the record back to a key that keeps its case, so only the exact
    // spelling finds it.
    EXPECT_EQ(dir.apply("dn: @ATTRIBUTES\nchangetype: delete\n"), 0);
    EXPECT_EQ(dir.search("", "uid=A", XDIR_SCOPE_BASE), "");
    EXPECT_EQ(dir.search("", "uid=a", XDIR_SCOPE_BASE), "uid=a");
}

TEST_F(xkv_test, half_a_change_cannot_be_committed) { // by a caller who goes on all the same
    connection dir(path);
    EXPECT_EQ(dir.apply("dn: uid=a\ncolour: red\n"), 0);
    EXPECT_EQ(dir.apply("dn: uid=A\ncolour: blue\n"), 0);
    EXPECT_EQ(xdir_transaction_start(*dir.context), 0);
    // The failure happens inside the caller's transaction, when records may already have been
    // moved. The commit must therefore fail, and both records must read as before.
    EXPECT_EQ(dir.apply("dn: @ATTRIBUTES\nuid: CASE_INSENSITIVE\n"), 1);
    EXPECT_NE(xdir_transaction_commit(*dir.context), 0);
    EXPECT_EQ(dir.read("uid=a", "colour"), "red");
    EXPECT_EQ(dir.read("uid=A", "colour"), "blue");

    EXPECT_EQ(dir.apply("dn: @INDEXLIST\n@IDXATTR: colour\n"), 0);
    // With its index record unreadable, uid=a can no longer be taken out of the index. Deleting it
    // and changing its colour both depend on that.
    ASSERT_EQ(kvs_store(xkv_kvs(*dir.context->modules),
                        string_term_kvs_data("DN=@INDEX:COLOUR:red"s), std::string_view("damaged"),
                        KVS_MODIFY),
              0);
    for (const char *change : {"delete\n", "modify\nreplace: colour\ncolour: blue\n"}) {
        EXPECT_EQ(xdir_transaction_start(*dir.context), 0);
        EXPECT_NE(dir.apply("dn: uid=a\nchangetype: "s + change), 0);
        // The change may have failed after writing something, so the transaction must not be
        // committed. Each round starts from the unharmed record, as the last line of the loop
        // checks.
        EXPECT_NE(xdir_transaction_commit(*dir.context), 0);
        EXPECT_EQ(dir.read("uid=a", "colour"), "red") << change;
    }
}

TEST_F(xkv_test, different_names_may_share_a_key) {
    connection dir(path);
    EXPECT_EQ(dir.apply("dn: cn=A  B\nx: y\n"), 0); // folds to "A BB"
    // The key is taken, so the add fails even though no record has this name. Deleting and
    // modifying compare the names themselves and find nothing.
    EXPECT_EQ(dir.apply("dn: cn=A BB\nx: y\n"), 68);
    EXPECT_EQ(dir.apply("dn: cn=A BB\nchangetype: delete\n"), 32);
    EXPECT_EQ(dir.modify("cn=A BB", "add: x\nx: z\n"), 32);
    EXPECT_EQ(dir.search("", "cn=A BB", XDIR_SCOPE_BASE), "");
    EXPECT_EQ(dir.search("", "CN=a  b", XDIR_SCOPE_BASE), "cn=A  B");
    for (int with_indexes : {0, 1}) {
        EXPECT_EQ(dir.search("(dn=CN=a  b)"), "cn=A  B") << with_indexes;
        EXPECT_EQ(dir.search("(dn=cn=A BB)"), "") << with_indexes;
        EXPECT_EQ(dir.search("(|(dn=cn=A BB)(x=y))"), "cn=A  B") << with_indexes;
        // The first round runs without an index list and the second with it. At the end of the
        // second round the list exists already; nothing depends on the result of that add.
        dir.apply("dn: @INDEXLIST\n@IDXATTR: x\n");
    }
}

TEST_F(xkv_test, bad_rules_stop_everything_but_their_correction) {
    connection dir(path);
    // A rule with an unknown word is refused when it is applied. The contradictory pair below is
    // therefore stored directly in the engine.
    EXPECT_EQ(dir.apply("dn: @ATTRIBUTES\nuid: SHOUTING\n"), 21);
    xdir_module &module = *dir.context->modules;
    DATA_BLOB rules;
    ASSERT_EQ(
        xkv_pack_data(
            {xdir_dn_explode("@ATTRIBUTES"), {{0, "uid", {"CASE_INSENSITIVE", "INTEGER"}}}}, rules),
        0);
    ASSERT_EQ(kvs_store(xkv_kvs(module), string_term_kvs_data("DN=@ATTRIBUTES"s), rules, 0), 0);
    xkv(module).cache.reset(); // as after a change by another process
    // Twice, because a failed load must not leave half-read rules behind that the next request
    // would take for loaded ones.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(dir.search("(x=y)"), "error 1");
        EXPECT_EQ(dir.apply("dn: uid=a\nx: y\n"), 1);
    }
    // The rules can be mended through the normal interface, even though they cannot be loaded at
    // this moment. The remaining CASE_INSENSITIVE then takes effect, as the last search shows.
    EXPECT_EQ(dir.modify("@ATTRIBUTES", "delete: uid\nuid: INTEGER\n"), 0);
    EXPECT_EQ(dir.apply("dn: uid=a\nx: y\n"), 0);
    EXPECT_EQ(dir.search("", "UID=A", XDIR_SCOPE_BASE), "uid=a");
}

TEST_F(xkv_test, connections_see_each_others_rules) {
    connection first(path), second(path);
    EXPECT_EQ(first.apply("dn: uid=a\nx: y\n"), 0);
    // This search loads the rules into the second connection while uid still depends on case.
    EXPECT_EQ(second.search("", "uid=A", XDIR_SCOPE_BASE), "");
    // A cancelled change of the first must not hide the second's.
    EXPECT_EQ(xdir_transaction_start(*first.context), 0);
    EXPECT_EQ(first.apply("dn: uid=b\nx: y\n"), 0);
    // The number stood at 2 after uid=a. uid=b takes it to 3, the cancellation back to 2, and the
    // second's rules to 3 again. A connection that compared just the last number it saw would keep
    // its outdated rules.
    EXPECT_EQ(xdir_transaction_cancel(*first.context), 0);
    EXPECT_EQ(second.apply("dn: @ATTRIBUTES\nuid: CASE_INSENSITIVE\n"), 0);
    EXPECT_EQ(first.search("", "uid=A", XDIR_SCOPE_BASE), "uid=a");
    EXPECT_EQ(first.search("", "cn=x", XDIR_SCOPE_BASE), "");
    // cn has no rule of its own in this store. Loading the new rules must leave its usual folding
    // in place.
    EXPECT_EQ(xdir_attrib_handler(*first.context, "CN").canonicalise(*first.context, "a"), "A");
}

TEST_F(xkv_test, a_failed_commit_leaves_the_file_free) {
    connection dir(path), other(path);
    EXPECT_EQ(xdir_transaction_start(*dir.context), 0);
    EXPECT_EQ(xdir_transaction_start(*dir.context), 0);
    EXPECT_EQ(dir.apply("dn: a=1\nx: y\n"), 0);
    EXPECT_EQ(xdir_transaction_cancel(*dir.context), 0); // dooms the outer one
    // The inner cancellation cannot be undone, so the outer commit fails. It has to release the
    // file nevertheless, or the other connection could not write below.
    EXPECT_NE(xdir_transaction_commit(*dir.context), 0);
    EXPECT_EQ(dir.search("(x=y)"), "");
    EXPECT_EQ(other.apply("dn: @ATTRIBUTES\na: CASE_INSENSITIVE\n"), 0);
    EXPECT_EQ(dir.apply("dn: a=x\nx: y\n"), 0);
    // After the failed commit this connection must also notice the rule that the other one has
    // made since.
    EXPECT_EQ(dir.search("", "a=X", XDIR_SCOPE_BASE), "a=x");
}

TEST_F(xkv_test, one_handle_serves_all_connections) {
    // The iterator has a descriptor open itself while it counts. It does so every time, so
    // comparisons between two counts are not affected.
    auto descriptors = [] {
        auto entries = std::filesystem::directory_iterator("/proc/self/fd");
        return std::distance(begin(entries), end(entries));
    };
    auto before = descriptors();
    auto first = std::make_unique<connection>(path);
    auto second = std::make_unique<connection>(path);
    // Two connections to one file cost a single descriptor, because they share the handle of the
    // engine.
    EXPECT_EQ(descriptors(), before + 1);
    first.reset();
    EXPECT_EQ(second->apply("dn: a=b\nx: y\n"), 0);
    xkv_wrap &wrap = *xkv(*second->context->modules).wrap;
    // The closed connection must have left the shared list, and the one that remains must be the
    // second. A stale entry would point to freed memory.
    ASSERT_EQ(wrap.connections.size(), 1u);
    EXPECT_EQ(&wrap.connections[0]->context, second->context);
    // The last connection closes the file. The reference to the shared part is not to be used
    // after this.
    second.reset();
    EXPECT_EQ(descriptors(), before);
}

TEST_F(xkv_test, without_a_transaction_there_is_no_commit) {
    connection dir(path);
    EXPECT_EQ(dir.apply("dn: a=b\nc: d\n"), 0);
    // A commit or cancellation without a start fails with 1 and must not upset the changes that
    // follow.
    EXPECT_EQ(xdir_transaction_commit(*dir.context), 1);
    EXPECT_EQ(dir.apply("dn: a=c\nc: d\n"), 0);
    EXPECT_EQ(xdir_transaction_cancel(*dir.context), 1);
}

TEST_F(xkv_test, a_transaction_ends_with_its_connection) {
    connection stays(path);
    {
        connection leaves(path);
        EXPECT_EQ(xdir_transaction_start(*leaves.context), 0);
        // Two levels are open when the connection goes away. Both have to be undone, because the
        // handle lives on in the other connection.
        EXPECT_EQ(xdir_transaction_start(*leaves.context), 0);
        EXPECT_EQ(leaves.apply("dn: a=b\nc: d\n"), 0);
    }
    EXPECT_EQ(stays.search("(c=*)"), "");
    EXPECT_EQ(stays.apply("dn: a=c\nc: d\n"), 0);
    // Asks the engine itself: cancelling fails only if no level was left open. An open one would
    // have swallowed the record just added.
    EXPECT_NE(kvs_transaction_cancel(xkv_kvs(*stays.context->modules)), 0); // none is open
    EXPECT_EQ(stays.search("(c=*)"), "a=c");
}

TEST_F(xkv_test, read_only) {
    {
        // The temporary connection ends with this statement, so the file is closed before it is
        // opened again read-only.
        connection(path).apply("dn: a=b\nx: y\n");
    }
    connection dir(path, XDIR_CONNECT_READ_ONLY);
    EXPECT_EQ(dir.search("(x=y)"), "a=b");
    EXPECT_NE(dir.apply("dn: a=c\nx: y\n"), 0);
    EXPECT_EQ(dir.search("(x=y)"), "a=b");
}

TEST_F(xkv_test, rename) {
    connection dir(path);
    add_group_rules(dir);
    EXPECT_EQ(dir.apply("dn: a=1\nmember: m\n"), 0);
    EXPECT_EQ(dir.apply("dn: a=2\nmember: n\n"), 0);
    auto rename = [&](const char *from, const char *to) {
        return xdir_rename(*dir.context, *xdir_dn_explode(from), *xdir_dn_explode(to));
    };
    // A name that is in use is refused, and a=1 remains what it was, as the next rename shows.
    EXPECT_EQ(rename("a=1", "a=2"), 1);
    EXPECT_EQ(xdir_errstring(*dir.context), "Entry a=2 already exists");
    EXPECT_EQ(rename("a=1", "a=3"), 0);
    EXPECT_EQ(rename("a=1", "a=4"), 32);
    // The index record has to follow the rename. Had it kept a=1, this search would miss the
    // record.
    EXPECT_EQ(dir.search("(member=m)"), "a=3");
    EXPECT_EQ(dir.search("", "a=1", XDIR_SCOPE_BASE), "");
}

TEST_F(xkv_test, records_without_their_name) {
    connection dir(path);
    // The older format without a DN: one element "c" with one value "d" of length 1. The zero byte
    // that ends the literal serves as the one behind the value, so sizeof has to count it.
    const char data[] = "\x66\x19\x01\x26\1\0\0\0c\0\1\0\0\0\1\0\0\0d";
    ASSERT_EQ(kvs_store(xkv_kvs(*dir.context->modules), string_term_kvs_data("DN=A=b"s),
                        {data, sizeof data}, KVS_INSERT),
              0);
    // A walk only has the key to go by and gives the folded name. With a base search, the name
    // that was asked for is used instead.
    EXPECT_EQ(dir.search("(c=d)"), "A=b");
    EXPECT_EQ(dir.search("(c=d)", "a=b", XDIR_SCOPE_BASE), "a=b");
    EXPECT_EQ(dir.apply("dn: @INDEXLIST\n@IDXATTR: c\n"), 0);
    // The index is built by reading the records in a walk, so it also works with the name from the
    // key.
    EXPECT_EQ(dir.search("(c=d)"), "A=b");
}

TEST_F(xkv_test, a_search_may_begin_at_the_last_result) {
    connection dir(path);
    EXPECT_EQ(dir.apply("dn: uid=a,ou=b\nmember: uid=somebody,ou=elsewhere\n"), 0);
    xdir_result result;
    EXPECT_EQ(xdir_search(*dir.context, result, nullptr, XDIR_SCOPE_SUBTREE, {}, "(member=*)"), 0);
    ASSERT_EQ(result.msgs.size(), 1u);
    const xdir_message &last = result.msgs[0];
    // The base and the filter argument both point into the result that this search fills. They
    // must be used up or copied before the old messages go. Afterwards "last" must not be touched.
    EXPECT_EQ(xdir_search(*dir.context, result, &*last.dn, XDIR_SCOPE_BASE, {}, "(member=%s)",
                          xdir_msg_find_xdir_val(last, "member")->c_str()),
              0);
    EXPECT_EQ(result.msgs.size(), 1u);
}

TEST_F(xkv_test, callbacks_can_end_a_search) {
    connection dir(path);
    for (const char *record : {"dn: a=1\nx: y\n", "dn: a=2\nx: y\n", "dn: a=3\nx: y\n"})
        EXPECT_EQ(dir.apply(record), 0);
    std::string replies;
    struct xdir_request *request;
    HMEM_CTX *ctx = hmem_new(nullptr);
    ASSERT_EQ(xdir_build_search_req(request, *dir.context, ctx, nullptr, XDIR_SCOPE_SUBTREE,
                                    "(x=y)", {}, {},
                                    [&](xdir_context &, xdir_reply *reply) {
                                        replies += std::to_string(reply->type);
                                        // The first entry is answered with 53, the closing reply
                                        // with 0.
                                        return reply->type == XDIR_REPLY_ENTRY ? 53 : 0;
                                    }),
              0);
    EXPECT_EQ(xdir_request(*dir.context, *request), 0);
    // Three records match, but the walk stops after one. The closing reply still comes, giving
    // "03", and its 0 does not replace the 53.
    EXPECT_EQ(xdir_wait(request->handle, XDIR_WAIT_ALL), 53);
    EXPECT_EQ(replies, "03");
    hmem_free(ctx);
    EXPECT_EQ(dir.search("(x=y)", "", XDIR_SCOPE_ONELEVEL), "error 1"); // needs a base
}

TEST_F(xkv_test, sequence_numbers) {
    connection dir(path);
    EXPECT_EQ(dir.apply("dn: a=1\nx: y\n"), 0);
    uint64_t number = 0;
    EXPECT_EQ(xdir_sequence_number(*dir.context, XDIR_SEQ_HIGHEST_SEQ, number), 0);
    // 1 for the new file and one more for the record. The next number is only a forecast; asking
    // for it uses nothing up.
    EXPECT_EQ(number, 2u);
    EXPECT_EQ(xdir_sequence_number(*dir.context, XDIR_SEQ_NEXT, number), 0);
    EXPECT_EQ(number, 3u);
    EXPECT_EQ(xdir_sequence_number(*dir.context, XDIR_SEQ_HIGHEST_TIMESTAMP, number), 0);
    EXPECT_NEAR(double(number), double(time(nullptr)), 10);
}

TEST_F(xkv_test, what_is_no_database_stays_as_it_is) {
    std::string text = directory + "/text", link = directory + "/link";
    std::ofstream(text) << "hello\n";
    // The link leads to a file that does not exist. Following it while opening would create one,
    // which the check after the loop would notice.
    std::filesystem::create_symlink("x.xdir", link);
    for (const std::string &file : {directory, text, link}) {
        connection dir;
        EXPECT_NE(xdir_connect(*dir.context, "kvs://" + file), 0) << file;
        EXPECT_EQ(xdir_errstring(*dir.context), "");
        EXPECT_NE(dir.log.find("Unable to open kvs '" + file + "'\n"), std::string::npos);
    }
    // Still the 6 bytes of "hello" and its newline: a failed open must not overwrite a foreign
    // file.
    EXPECT_EQ(std::filesystem::file_size(text), 6u);
    EXPECT_FALSE(std::filesystem::exists(path));
    connection dir;
    // Without the two slashes the address is refused before its path matters.
    EXPECT_NE(xdir_connect(*dir.context, "kvs:" + path), 0);
    EXPECT_NE(dir.log.find("Invalid kvs URL 'kvs:" + path + "'"), std::string::npos);
}

} // namespace
