#include "xdir/modules/controls.h"
#include "xdir/testing.h"

#include <algorithm>

namespace {

using texts = std::vector<std::string>;

struct modules_test : store_test {
    // What a search with controls delivers: the first value of `shown` of each entry.
    struct answer {
        int code = 0;
        std::string entries;
        std::vector<xdir_control> controls;
        int replies_after_done = 0;

        template <class T> T control(const char *oid) const {
            const xdir_control *found = get_control_from_list(controls, oid);
            return found ? std::any_cast<T>(found->data) : T{};
        }
    };
    static answer search(connection &dir, const xdir_control &control, const char *shown = "cn",
                         const char *filter = "(cn=*)", const char *base = nullptr,
                         int scope = XDIR_SCOPE_SUBTREE, int answer_to_entries = 0) {
        answer answer;
        bool done = false;
        HMEM_CTX *ctx = hmem_new(nullptr);
        auto dn = xdir_dn_new(*dir.context, base);
        struct xdir_request *request;
        EXPECT_EQ(xdir_build_search_req(
                      request, *dir.context, ctx, &*dn, scope, filter, std::nullopt, {control},
                      [&](xdir_context &, xdir_reply *reply) {
                          answer.replies_after_done += done;
                          if (reply->type == XDIR_REPLY_ENTRY)
                              answer.entries +=
                                  xdir_msg_find_attr_as_string(reply->message, shown, "-") + " ";
                          done |= reply->type == XDIR_REPLY_DONE;
                          if (reply->type == XDIR_REPLY_DONE)
                              answer.controls = reply->controls;
                          return reply->type == XDIR_REPLY_ENTRY ? answer_to_entries : 0;
                      }),
                  0);
        xdir_set_timeout(*dir.context, request, 0);
        answer.code = xdir_request(*dir.context, *request);
        if (answer.code == 0)
            answer.code = xdir_wait(request->handle, XDIR_WAIT_ALL);
        EXPECT_EQ(answer.replies_after_done, 0);
        hmem_free(ctx);
        return answer;
    }
    static void add(connection &dir, const texts &names) {
        for (const std::string &name : names)
            EXPECT_EQ(dir.apply("dn: cn=" + name + ",dc=x\ncn: " + name + "\n"), 0);
    }
};

TEST_F(modules_test, operational_attributes) {
    connection dir(path, 0, {"modules:operational"});
    EXPECT_EQ(dir.apply("dn: cn=a,dc=x\nwhenCreated: 20240229123456.0Z\nobjectClass: top\n"), 0);
    auto names = [&](const xdir_attr_list &attrs) {
        xdir_result result;
        EXPECT_EQ(xdir_search(*dir.context, result, nullptr, XDIR_SCOPE_SUBTREE, attrs,
                              "(createTimestamp>=20240101000000.0Z)"),
                  0);
        texts names;
        if (result.msgs.size() == 1)
            for (const xdir_message_element &element : result.msgs[0].elements)
                names.push_back(element.name);
        std::sort(names.begin(), names.end());
        return names;
    };
    EXPECT_EQ(names({{"createTimestamp"}}), (texts{"createTimestamp"}));
    EXPECT_EQ(names({{"createTimestamp", "whenCreated"}}),
              (texts{"createTimestamp", "whenCreated"}));
    EXPECT_EQ(names({{"canonicalName"}}), (texts{"canonicalName"}));
    EXPECT_EQ(names({{"modifyTimestamp"}}), texts{});
    EXPECT_EQ(names({{"*"}}), (texts{"distinguishedName", "objectClass", "whenCreated"}));
    EXPECT_EQ(dir.read("cn=a,dc=x", "canonicalName"), "x/a");
}

TEST_F(modules_test, rdn_name) {
    connection dir(path, 0, {"modules:rdn_name"});
    EXPECT_EQ(dir.apply("dn: cn=Foo,dc=x\ncn: foo\nname: other\n"), 0);
    EXPECT_EQ(dir.read("cn=foo,dc=x", "cn"), "Foo");
    EXPECT_EQ(dir.read("cn=foo,dc=x", "name"), "Foo");
    EXPECT_EQ(dir.apply("dn: cn=C\ncn: b\nname: x\ncn: c\nname: y\n"), 0); // in pieces
    EXPECT_EQ(dir.read("cn=c", "cn"), "b; C");
    EXPECT_EQ(dir.read("cn=c", "name"), "C");
    EXPECT_EQ(dir.apply("dn: cn=b,dc=x\ncn: c\n"), 1);
    EXPECT_EQ(dir.log, "RDN mismatch on cn=b,dc=x: cn (b)");
    auto rename = [&](const char *from, const char *to) {
        return xdir_rename(*dir.context, *xdir_dn_explode(from), *xdir_dn_explode(to));
    };
    EXPECT_EQ(rename("cn=foo,dc=x", "cn=bar,dc=x"), 0);
    EXPECT_EQ(dir.read("cn=bar,dc=x", "cn"), "bar");
    EXPECT_EQ(dir.read("cn=bar,dc=x", "name"), "bar");
    EXPECT_EQ(rename("cn=foo,dc=x", "cn=baz,dc=x"), 32);
}

TEST_F(modules_test, half_a_rename_cannot_be_committed) { // by a caller who goes on all the same
    connection dir(path, 0, {"modules:rdn_name"});
    EXPECT_EQ(dir.apply("dn: @ATTRIBUTES\nname: INTEGER\n"), 0);
    EXPECT_EQ(dir.apply("dn: @INDEXLIST\n@IDXATTR: name\n"), 0);
    EXPECT_EQ(dir.apply("dn: cn=1\nx: y\n"), 0);
    auto rename = [&](const char *from, const char *to) {
        return xdir_rename(*dir.context, *xdir_dn_explode(from), *xdir_dn_explode(to));
    };
    EXPECT_EQ(xdir_transaction_start(*dir.context), 0);
    EXPECT_EQ(rename("cn=2", "cn=3"), 32); // has changed nothing
    EXPECT_EQ(xdir_transaction_commit(*dir.context), 0);
    EXPECT_EQ(xdir_transaction_start(*dir.context), 0);
    EXPECT_EQ(rename("cn=1", "cn=no number"), -1);
    EXPECT_NE(xdir_transaction_commit(*dir.context), 0);
    EXPECT_EQ(dir.search("(x=y)"), "cn=1");
}

TEST_F(modules_test, object_classes_in_order) {
    connection dir(path, 0, {"modules:objectclass"});
    EXPECT_EQ(dir.apply("dn: @SUBCLASSES\ntop: person\nperson: organizationalPerson\n"
                        "organizationalPerson: user\n"),
              0);
    EXPECT_EQ(dir.apply("dn: cn=a\nobjectClass: user\nobjectClass: top\n"
                        "objectClass: organizationalPerson\nobjectClass: person\n"),
              0);
    EXPECT_EQ(dir.read("cn=a", "objectClass"), "top; person; organizationalPerson; user");
    EXPECT_EQ(dir.apply("dn: cn=b\nobjectClass: top\nobjectClass: x\ncn: b\nobjectClass: y\n"), 0);
    EXPECT_EQ(dir.read("cn=b", "objectClass"), "top; y; x");

    EXPECT_EQ(dir.modify("cn=b", "add: objectClass\nobjectClass: person\n"), 0);
    EXPECT_EQ(dir.read("cn=b", "objectClass"), "top; person; x; y");
    EXPECT_EQ(dir.modify("cn=b", "replace: objectClass\nobjectClass: user\nobjectClass: top\n"), 0);
    EXPECT_EQ(dir.read("cn=b", "objectClass"), "top; user");
    EXPECT_EQ(dir.modify("cn=b", "delete: objectClass\nobjectClass: top\n"), 0);
    EXPECT_EQ(dir.read("cn=b", "objectClass"), "user");
    EXPECT_EQ(dir.modify("cn=b", "delete: objectClass\nobjectClass: user\n"), 0);
    EXPECT_EQ(dir.read("cn=b", "objectClass"), "");
    EXPECT_EQ(dir.modify("cn=c", "add: objectClass\nobjectClass: top\n"), 32);
}

TEST_F(modules_test, paged_results) {
    connection dir(path, 0, {"modules:paged_results"});
    EXPECT_EQ(dir.log, "paged_request: Unable to register control with rootdse!\n");
    add(dir, {"a", "b", "c", "d", "e"});
    auto page = [&](int size, const std::string &cookie = "") {
        return search(dir, {XDIR_CONTROL_PAGED_RESULTS, true, xdir_paged_control{size, cookie}});
    };
    auto left = [](const answer &answer) {
        auto control = answer.control<xdir_paged_control>(XDIR_CONTROL_PAGED_RESULTS);
        return std::to_string(control.size) + "/" + control.cookie;
    };
    answer first = page(2), other = page(4);
    EXPECT_EQ(left(first), "3/1");
    EXPECT_EQ(left(other), "1/2");
    answer second = page(2, "1"), third = page(2, "1");
    EXPECT_EQ(left(second), "1/1");
    EXPECT_EQ(left(third), "0/");
    std::string all = first.entries + second.entries + third.entries;
    EXPECT_EQ(all.size(), 10u);
    for (char name : {'a', 'b', 'c', 'd', 'e'})
        EXPECT_NE(all.find(name), all.npos);
    EXPECT_EQ(page(2, "1").code, 53);
    EXPECT_EQ(left(page(1, "2")), "0/2"); // filled exactly: the cookie comes, but serves no more
    EXPECT_EQ(page(1, "2").code, 53);
    answer ended = search(dir, {XDIR_CONTROL_PAGED_RESULTS, true, xdir_paged_control{3, ""}}, "cn",
                          "(cn=*)", nullptr, XDIR_SCOPE_SUBTREE, 4);
    EXPECT_EQ(ended.code, 4);
    EXPECT_EQ(ended.entries.size(), 2u);
    EXPECT_EQ(page(9, "3").entries.size(), 8u); // what it had not seen waits for it
    answer none = page(0);
    EXPECT_EQ(none.code, 0);
    EXPECT_EQ(none.entries, "");
    EXPECT_EQ(search(dir, {XDIR_CONTROL_PAGED_RESULTS, false, 5}).code, 2);
    EXPECT_EQ(search(dir, {"1.2", false, {}}).entries.size(), 10u);
}

// The search for the members goes in steps; a page that is full before the last one must not end
// it.
TEST_F(modules_test, a_page_is_cut_from_all_results) {
    connection dir(path, 0, {"modules:paged_results,asq"});
    add(dir, {"a", "b", "c"});
    EXPECT_EQ(dir.apply("dn: cn=g\ncn: g\nmember: cn=a,dc=x\nmember: cn=b,dc=x\n"
                        "member: cn=c,dc=x\n"),
              0);
    const xdir_dn group = *xdir_dn_explode("cn=g");
    std::string entries;
    auto page = [&](const std::string &cookie) {
        HMEM_CTX *ctx = hmem_new(nullptr);
        struct xdir_request *request;
        xdir_paged_control left;
        EXPECT_EQ(xdir_build_search_req(
                      request, *dir.context, ctx, &group, XDIR_SCOPE_BASE, "(cn=*)", std::nullopt,
                      {{XDIR_CONTROL_PAGED_RESULTS, true, xdir_paged_control{2, cookie}},
                       {XDIR_CONTROL_ASQ, true, xdir_asq_control{true, "member", 0}}},
                      [&](xdir_context &, xdir_reply *reply) {
                          if (reply->type == XDIR_REPLY_ENTRY)
                              entries += xdir_msg_find_attr_as_string(reply->message, "cn", "-");
                          else
                              left = std::any_cast<xdir_paged_control>(reply->controls.back().data);
                          return 0;
                      }),
                  0);
        xdir_set_timeout(*dir.context, request, 0);
        EXPECT_EQ(xdir_request(*dir.context, *request), 0);
        while (request->handle && request->handle->state != XDIR_STATE_DONE)
            EXPECT_EQ(xdir_wait(request->handle, XDIR_WAIT_ONCE), 0);
        hmem_free(ctx);
        return left;
    };
    xdir_paged_control first = page("");
    EXPECT_EQ(first.size, 1);
    EXPECT_EQ(page(first.cookie).size, 0);
    EXPECT_EQ(entries, "abc");
}

TEST_F(modules_test, server_sort) {
    connection dir(path, 0, {"modules:server_sort"});
    add(dir, {"b", "a", "C"});
    using keys = std::vector<xdir_server_sort_control>;
    auto by = [&](keys by, bool critical, const char *filter) {
        return search(dir, {XDIR_CONTROL_SERVER_SORT, critical, std::move(by)}, "cn", filter);
    };
    auto result = [](const answer &answer) {
        return answer.control<xdir_sort_resp_control>(XDIR_CONTROL_SORT_RESPONSE).result;
    };
    answer up = by({{"cn", "", false}}, true, "(cn=*)");
    EXPECT_EQ(up.entries, "a b C ");
    EXPECT_EQ(result(up), 0);
    EXPECT_EQ(by({{"cn", "", true}}, true, "(cn=*)").entries, "C b a ");
    answer lacking = by({{"cn", "", false}}, true, "(|(cn=*)(sequenceNumber=*))");
    EXPECT_EQ(lacking.entries.size(), 8u);
    EXPECT_EQ(result(lacking), 53);
    answer two = by({{"cn", "", false}, {"sn", "", false}}, true, "(cn=*)");
    EXPECT_EQ(two.code, 12);
    EXPECT_EQ(two.entries, "");
    EXPECT_EQ(result(two), 53);
    EXPECT_EQ(by({{"cn", "", false}, {"sn", "", false}}, false, "(cn=*)").entries.size(), 6u);
}

TEST_F(modules_test, attribute_scoped_queries) {
    connection dir(path, 0, {"modules:asq"});
    add(dir, {"a", "b", "c"});
    EXPECT_EQ(dir.apply("dn: cn=g,dc=x\ncn: g\nmember: cn=c,dc=x\nmember: cn=gone,dc=x\n"
                        "member: cn=a,dc=x\nbad: nonsense\n"),
              0);
    auto ask = [&](const char *source, const char *filter = "(cn=*)", int scope = XDIR_SCOPE_BASE,
                   const char *base = "cn=g,dc=x") {
        return search(dir, {XDIR_CONTROL_ASQ, true, xdir_asq_control{true, source, 0}}, "cn",
                      filter, base, scope);
    };
    struct {
        answer got;
        const char *entries;
        int code, result;
    } cases[] = {
        {ask("member"), "c a ", 0, 0},
        {ask("none"), "", 0, 0},
        {ask("bad"), "", 0, 21},
        {ask("member", "(cn=*)", XDIR_SCOPE_SUBTREE), "", 0, 53},
        {ask("member", "(cn=a)"), "", 32, 0}, // the base record must match, too
        {ask("member", "(cn=*)", XDIR_SCOPE_BASE, "cn=h"), "", 32, 0},
    };
    for (auto &[got, entries, code, result] : cases) {
        EXPECT_EQ(got.entries, entries);
        EXPECT_EQ(got.code, code);
        EXPECT_EQ(got.control<xdir_asq_control>(XDIR_CONTROL_ASQ).result, result);
    }
}

} // namespace
