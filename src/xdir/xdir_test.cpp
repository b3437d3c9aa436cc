// The context and the chain of modules, on a store that only remembers what reaches it.
#include "base/format.h"
#include "base/testing.h"
#include "text/smbrun.h"
#include "xdir/qsort.h"
#include "xdir/xdir_module.h"

#include <fstream>

namespace {

// Each entry ends with a blank, and so do the expected strings below.
std::string calls;        // what reached the store
// `answer` reaches the caller through the request's handle, `start_answer` as the direct result of
// starting a transaction. The fixture resets both, because globals outlive a test.
int answer, start_answer; // the status it gives
std::vector<xdir_reply> replies;

int note(xdir_module &, const char *name) {
    calls += std::string(name) + " ";
    return XDIR_SUCCESS;
}
int serve(xdir_module &module, struct xdir_request &request) {
    // Adding and modifying both show up as "write".
    note(module, request.operation == XDIR_SEARCH ? "search" : "write");
    request.handle = hmem_make<xdir_handle>(&request, module);
    // Works on a copy of each reply, so a callback that takes it apart leaves `replies` whole for
    // the next search. A callback that returns nonzero ends the replies, but the handle is still
    // completed.
    for (xdir_reply reply : replies)
        if (request.operation == XDIR_SEARCH && request.callback(module.context, &reply) != 0)
            break;
    // The outcome of the request travels in the handle; the return value only says that the
    // request was accepted.
    request.handle->done(answer);
    return XDIR_SUCCESS;
}
// There is no slot for deleting, which an_operation_that_nobody_has relies on.
constexpr xdir_module_operations store_ops = {
    .name = "fake",
    .search = serve,
    .add = serve,
    .modify = serve,
    .start_transaction =
        [](xdir_module &module) {
            note(module, "start");
            return start_answer;
        },
    .end_transaction = [](xdir_module &module) { return note(module, "commit"); },
    .del_transaction = [](xdir_module &module) { return note(module, "cancel"); },
    .wait = [](xdir_handle &handle, int) { return handle.status; },
};

// Two modules that say their name when a search passes.
template <char name> int pass(xdir_module &module, struct xdir_request &request) {
    // Notes its name before passing the request on, so `calls` shows the order of the chain from
    // the top down.
    calls += std::string(1, name) + " ";
    return xdir_next_request(module, request);
}
template <char name> int init(xdir_module &module) {
    calls += std::string("init-") + name + " ";
    return xdir_next_init(module);
}
// The operations keep a pointer to the name, so it needs an array that lives as long as the
// program; text<'a'> is "a".
template <char name> constexpr char text[] = {name, 0};
template <char name>
constexpr xdir_module_operations module_ops = {
    .name = text<name>, .init = init<name>, .search = pass<name>};

// Gives each test a new context, connected to the fake store.
struct context_test : testing::Test {
    xdir_context *context = xdir_init(nullptr);
    std::string log;

    // Runs once for the whole suite, since a name can be registered only once: the second 'a' gets
    // -1.
    static void SetUpTestSuite() {
        xdir_register_backend("fake", [](xdir_context &context, const std::string &, unsigned,
                                         const std::vector<std::string> &, xdir_module *&chain) {
            chain = hmem_make<xdir_module>(&context, context, store_ops);
            return 0;
        });
        EXPECT_EQ(xdir_register_module(module_ops<'a'>), 0);
        EXPECT_EQ(xdir_register_module(module_ops<'b'>), 0);
        EXPECT_EQ(xdir_register_module(module_ops<'a'>), -1);
    }
    context_test() {
        answer = start_answer = 0;
        replies.clear();
        // Keeps only messages up to level 2, so tests can compare the whole log. The callback
        // holds `this`; the destructor frees the context while `log` still exists.
        xdir_set_debug(*context, [this](int level, const std::string &text) {
            if (level <= 2)
                log += text;
        });
        EXPECT_EQ(xdir_connect(*context, "fake://x"), 0);
        // Connecting itself searches the store for a list of modules; that call must not show up
        // in the tests.
        calls.clear();
    }
    ~context_test() override { hmem_free(context); }
    xdir_message msg{xdir_dn_explode("a=b"), {}};
};

TEST_F(context_test, a_write_is_a_transaction_unless_one_is_open) {
    EXPECT_EQ(xdir_add(*context, msg), 0);
    EXPECT_EQ(calls, "start write commit ");
    calls.clear();
    answer = 16;
    EXPECT_EQ(xdir_modify(*context, msg), 16);
    EXPECT_EQ(calls, "start write cancel ");
    EXPECT_EQ(xdir_errstring(*context), "No such attribute (16)");
    calls.clear();
    {
        // The modify joins the open transaction instead of starting its own, and the scope ends
        // without a commit. Hence one start and one cancel.
        xdir_transaction transaction(*context);
        EXPECT_EQ(xdir_modify(*context, msg), 16);
    }
    EXPECT_EQ(calls, "start write cancel ");
    calls.clear();
    EXPECT_EQ(xdir_transaction_commit(*context), 0); // without a start
    // The commit still reaches the store, but the depth must not fall below 0.
    EXPECT_EQ(context->transaction_depth, 0);
    EXPECT_EQ(calls, "commit ");
}

TEST_F(context_test, a_failed_start_leaves_no_transaction_open) {
    start_answer = 51;
    EXPECT_EQ(xdir_transaction_start(*context), 51);
    EXPECT_EQ(xdir_errstring(*context), "xdir transaction start: Busy (51)");
    start_answer = 0;
    calls.clear();
    // Had the failed start been counted, this add would think itself inside a transaction and
    // `calls` would hold no "start".
    EXPECT_EQ(xdir_add(*context, msg), 0);
    EXPECT_EQ(calls, "start write commit ");
}

TEST_F(context_test, bad_messages_start_nothing) {
    EXPECT_EQ(xdir_add(*context, {}), 34);
    msg.elements = {{0, "cn", {""}}};
    EXPECT_EQ(xdir_modify(*context, msg), 21);
    // Both messages are refused before a transaction begins; otherwise "start " would stand here.
    EXPECT_EQ(calls, "");
}

// Four replies go in, and one entry, one referral and the controls of the final reply come out.
TEST_F(context_test, search_collects_the_replies) {
    replies.resize(4);
    replies[0].message = msg;
    replies[1] = {.type = XDIR_REPLY_REFERRAL, .message = {}, .referral = "there", .controls = {}};
    replies[2].type = 17; // unknown ones do not count
    replies[3].type = XDIR_REPLY_DONE;
    replies[3].controls = {{"1.2", false, {}}};
    xdir_result result;
    EXPECT_EQ(xdir_search(*context, result, nullptr, 2, std::nullopt, "(cn=%s)", "x"), 0);
    EXPECT_EQ(result.msgs.size(), 1u);
    EXPECT_EQ(result.refs.size(), 1u);
    EXPECT_EQ(result.controls.size(), 1u);

    // The second search uses the same result. It fails in the parser, yet the messages of the
    // first search must be gone.
    EXPECT_EQ(xdir_search(*context, result, nullptr, 2, std::nullopt, "(cn"), 1);
    EXPECT_EQ(xdir_errstring(*context), "Unable to parse search expression");
    EXPECT_TRUE(result.msgs.empty());
}

TEST_F(context_test, an_operation_that_nobody_has) {
    EXPECT_EQ(xdir_delete(*context, *msg.dn), 1);
    EXPECT_EQ(xdir_errstring(*context),
              "unable to find module or backend to handle operation: del");
    struct xdir_request request;
    // The store is the only module here, so nothing is below it to take the request. The message
    // names a search because that is what a fresh request asks for.
    EXPECT_EQ(xdir_next_request(*context->modules, request), 1);
    EXPECT_EQ(xdir_errstring(*context), "Unable to find backend operation for search");
    EXPECT_EQ(xdir_wait(nullptr, 0), 0);
}

TEST_F(context_test, modules_see_requests_in_the_order_of_the_list) {
    xdir_result result;
    // The later "modules:" option wins, as init-a coming first shows. Blanks around names are
    // dropped, and names that cannot be found only cause warnings, here the last one first.
    EXPECT_EQ(xdir_connect(*context, "fake:x", 0, {"modules:b", "modules:a, b,,no/such"}), 0);
    EXPECT_EQ(log, "WARNING: Module [no/such] not found\nWARNING: Module [] not found\n");
    // Only the beginning is compared: 14 characters for two entries of 7.
    EXPECT_EQ(calls.substr(0, 14), "init-a init-b ");
    calls.clear();
    EXPECT_EQ(xdir_search(*context, result, nullptr, 2, std::nullopt, nullptr), 0);
    EXPECT_EQ(calls, "a b search ");
}

TEST_F(context_test, modules_may_stand_in_the_database) {
    replies.resize(1);
    // The fake store gives this record to whoever searches, so the search during connecting finds
    // it. "b,a" puts b on top.
    replies[0].message = {xdir_dn_explode("@MODULES"), {{0, "@LIST", {"b,a"}}}};
    EXPECT_EQ(xdir_connect(*context, "fakery:x"), 0); // a longer scheme than the registered one
    EXPECT_EQ(calls.substr(0, 21), "search init-b init-a ");
}

TEST_F(context_test, unknown_schemes) {
    EXPECT_EQ(xdir_connect(*context, "other:x"), 80);
    EXPECT_NE(log.find("Unable to find backend for 'other:x'\n"), log.npos);
    log.clear();
    EXPECT_EQ(xdir_connect(*context, "../fake:x"), 80);
    // The whole log is compared, so a message from a loading attempt would fail the test.
    EXPECT_EQ(log, "Unable to find backend for '../fake:x'\n"); // no file was tried
}

TEST_F(context_test, modules_from_files) {
    const std::string directory = test_directory();
    // Compiles a source text into a shared library in the test's directory; 0 means that the
    // compiler succeeded.
    auto build = [&](const std::string &name, const std::string &source) {
        std::string file = directory + "/" + name;
        std::ofstream(file + ".cpp") << source;
        return smbrun_no_sanitize("c++ -shared -fPIC -o " + file + ".so " + file + ".cpp");
    };
    // The source declares the operations struct itself instead of including the header, so its
    // layout must keep step with the real one. The comma registers the module first and then
    // returns %d, whatever the registration said.
    static constexpr char registering[] = R"(
        struct xdir_module_operations { const char *name; void *slots[12]; } ops = {"%s", {}};
        int xdir_register_module(const xdir_module_operations &);
        extern "C" int init_vexil_module() { return xdir_register_module(ops), %d; }
    )";
    // All three register themselves and differ only in what their init function returns.
    for (auto [name, result] : {std::pair("loaded", 0), {"odd", 1}, {"failed-late", -1}})
        ASSERT_EQ(build(name, format_string(registering, name, result)), 0);
    ASSERT_EQ(build("failing", "extern \"C\" int init_vexil_module() { return -1; }"), 0);
    ASSERT_EQ(build("empty", "int nothing;"), 0);
    setenv("LD_XDIR_MODULE_PATH", directory.c_str(), 1);
    for (std::string name : {"loaded", "odd", "failed-late"}) {
        EXPECT_EQ(xdir_connect(*context, "fake:x", 0, {"modules:" + name}), 0);
        // The module is used whatever its init function returned, because it had registered itself
        // by then.
        EXPECT_EQ(context->modules->ops.name, name);
    }
    EXPECT_EQ(log, "");
    // An init function that fails without registering anything gives -1 and no message, unlike a
    // missing symbol or a missing file below.
    EXPECT_EQ(xdir_try_load_dso(*context, "failing"), -1);
    EXPECT_EQ(log, "");
    EXPECT_EQ(xdir_try_load_dso(*context, "empty"), -1);
    EXPECT_NE(log.find("no symbol `init_vexil_module' found in " + directory), log.npos);
    EXPECT_EQ(xdir_try_load_dso(*context, "none"), -1);
    EXPECT_NE(log.find("unable to load none from " + directory + "/none.so: "), log.npos);
    // Only EXPECT checks stand after the setenv, so a failed one cannot skip this and leave the
    // path to later tests.
    unsetenv("LD_XDIR_MODULE_PATH");
}

TEST_F(context_test, time_left_is_handed_down) {
    struct xdir_request first, second;
    EXPECT_EQ(xdir_set_timeout_from_prev_req(*context, &first, &second), 3); // had none
    // A timeout of 0 asks for the default, 300.
    EXPECT_EQ(xdir_set_timeout(*context, &first, 0), 0);
    EXPECT_EQ(first.timeout, 300);
    // Makes the first request look 100 seconds old, which leaves at most 200 of its 300 for the
    // second. The clock may tick meanwhile, hence "at most".
    first.start_time -= 100;
    EXPECT_EQ(xdir_set_timeout_from_prev_req(*context, &first, &second), 0);
    EXPECT_EQ(second.start_time, first.start_time);
    EXPECT_LE(second.timeout, 200);
    EXPECT_EQ(xdir_set_timeout_from_prev_req(*context, &first, nullptr), 1);
}

TEST_F(context_test, opaque_values) {
    EXPECT_EQ(xdir_get_opaque(*context, "x"), nullptr);
    xdir_set_opaque(*context, "x", 5);
    xdir_set_opaque(*context, "x", 6);
    // The second value replaces the first. The cast must name the exact type that was stored, or
    // it throws.
    EXPECT_EQ(std::any_cast<int>(*xdir_get_opaque(*context, "x")), 6);
}

TEST(errors, texts) {
    EXPECT_STREQ(xdir_strerror(80), "Other");
    // 9 is a gap between known codes, and 81 lies just past one.
    EXPECT_STREQ(xdir_strerror(9), "Unknown error");
    EXPECT_STREQ(xdir_strerror(81), "Unknown error");
}

TEST(controls, find_and_take_out) {
    struct xdir_request request;
    request.controls = {{"1.A", false, {}}, {"2", true, {}}, {"3", false, {}}};
    // Identifiers compare with regard to case.
    EXPECT_EQ(get_control_from_list(request.controls, "1.a"), nullptr);
    EXPECT_TRUE(check_critical_controls(request.controls));
    std::vector<xdir_control> saved;
    // Afterwards `saved` holds the old list whole, while the request keeps the other two in their
    // order.
    save_controls(*get_control_from_list(request.controls, "2"), request, saved);
    EXPECT_EQ(saved.size(), 3u);
    ASSERT_EQ(request.controls.size(), 2u);
    EXPECT_EQ(request.controls[1].oid, "3");
    EXPECT_FALSE(check_critical_controls(request.controls));
}

TEST(qsort, sorts_and_survives_contradictions) {
    std::vector<int> numbers;
    // A fixed sequence, the same in each run; the unsigned product may wrap. 1000 numbers below
    // 100 must repeat, so equal elements are tested too.
    for (unsigned i = 0, n = 1; i < 1000; ++i, n = n * 1103515245 + 12345)
        numbers.push_back(int(n >> 16) % 100);
    auto sorted = numbers;
    std::sort(sorted.begin(), sorted.end());
    auto mine = numbers;
    xdir_qsort(std::span(mine), [](int a, int b) { return a - b; });
    EXPECT_EQ(mine, sorted);
    // Calls the first argument smaller whichever way round the two are given. std::sort would be
    // undefined with this; here the order is lost but no element may be, which sorting again
    // shows.
    xdir_qsort(std::span(mine), [](int, int) { return -1; });
    std::sort(mine.begin(), mine.end());
    EXPECT_EQ(mine, sorted); // nothing lost
}

} // namespace
