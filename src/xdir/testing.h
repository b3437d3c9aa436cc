#pragma once
// For tests on files of their own.
#include "base/testing.h"
#include "xdir/xdir_module.h"

// A connection, with records as LDIF text and results as names joined by "; ".
struct connection {
    xdir_context *context = xdir_init(nullptr);
    std::string log;

    connection() {
        xdir_set_debug(*context, [this](int level, const std::string &text) {
            if (level <= 2)
                log += text;
        });
    }
    connection(const std::string &path, unsigned flags = 0,
               const std::vector<std::string> &options = {})
        : connection() {
        EXPECT_EQ(xdir_connect(*context, "kvs://" + path, flags, options), 0) << log;
    }
    ~connection() { hmem_free(context); }

    int apply(const std::string &text) {
        const char *pos = text.c_str();
        auto ldif = xdir_ldif_read_string(*context, pos);
        if (!ldif)
            return -100;
        return ldif->changetype == XDIR_CHANGETYPE_MODIFY   ? xdir_modify(*context, ldif->msg)
               : ldif->changetype == XDIR_CHANGETYPE_DELETE ? xdir_delete(*context, *ldif->msg.dn)
                                                            : xdir_add(*context, ldif->msg);
    }
    int modify(const std::string &dn, const std::string &lines) {
        return apply("dn: " + dn + "\nchangetype: modify\n" + lines);
    }
    std::string search(const std::string &filter, const char *base = nullptr,
                       int scope = XDIR_SCOPE_SUBTREE) {
        auto dn = xdir_dn_new(*context, base);
        xdir_result result;
        if (int code = xdir_search(*context, result, base ? &*dn : nullptr, scope, {{"none"}}, "%s",
                                   filter.c_str()))
            return "error " + std::to_string(code);
        std::string names;
        for (const xdir_message &msg : result.msgs)
            names += (names.empty() ? "" : "; ") + xdir_dn_linearize(*msg.dn).value();
        return names;
    }
    // The values of one attribute of one record.
    std::string read(const char *dn_text, const char *attr) {
        auto dn = xdir_dn_explode(dn_text);
        xdir_result result;
        if (xdir_search(*context, result, &*dn, XDIR_SCOPE_BASE, {{attr}}, nullptr) != 0)
            return "error";
        if (result.msgs.empty())
            return "no record";
        const xdir_message_element *element = xdir_msg_find_element(result.msgs[0], attr);
        std::string values;
        for (size_t i = 0; element && i < element->values.size(); ++i)
            values += (i ? "; " : "") + element->values[i];
        return values;
    }
};

struct store_test : testing::Test {
    const std::string directory = test_directory(), path = directory + "/x.xdir";

    store_test() { xdir_global_init(); }
};
