/*
 * Translates audit category numbers to and from their texts by searching one constant table, and
 * puts audit policy bits into words. The three lookups by number share a single search and differ
 * only in the column they return.
 */
#include "security/audit.h"

#include "base/debug.h"
#include "text/util_str.h"

static constexpr struct audit_category {
    uint32_t category;
    const char *name, *param, *description;
} categories[] = {
    {1, "LSA_AUDIT_CATEGORY_LOGON", "LOGON", "Logon events"},
    {3, "LSA_AUDIT_CATEGORY_USE_OF_USER_RIGHTS", "PRIVILEGE", "Privilege Use"},
    {0, "LSA_AUDIT_CATEGORY_SYSTEM", "SYSTEM", "System Events"},
    {5, "LSA_AUDIT_CATEGORY_SECURITY_POLICY_CHANGES", "POLICY", "Policy Change"},
    {4, "LSA_AUDIT_CATEGORY_PROCCESS_TRACKING", "PROCESS", "Process Tracking"},
    {2, "LSA_AUDIT_CATEGORY_FILE_AND_OBJECT_ACCESS", "OBJECT", "Object Access"},
    {6, "LSA_AUDIT_CATEGORY_ACCOUNT_MANAGEMENT", "SAM", "Account Management"},
    {7, "LSA_AUDIT_CATEGORY_DIRECTORY_SERVICE_ACCESS", "DIRECTORY", "Directory service access"},
    {8, "LSA_AUDIT_CATEGORY_ACCOUNT_LOGON", "ACCOUNT", "Account logon events"},
};

// The pointer to member picks the column. Rows are found by their number, not their position, so
// they may stand in any order.
static const char *text_of(uint32_t category, const char *audit_category::*text) {
    for (auto &row : categories)
        if (row.category == category)
            return row.*text;
    return nullptr;
}
const char *audit_category_str(uint32_t category) {
    return text_of(category, &audit_category::name);
}
const char *audit_param_str(uint32_t category) { return text_of(category, &audit_category::param); }
const char *audit_description_str(uint32_t category) {
    return text_of(category, &audit_category::description);
}

std::optional<std::string> audit_policy_str(uint32_t policy) {
    static constexpr const char *names[] = {"None", "Success", "Failure", "Success, Failure"};
    // The two known bits index names directly. Unknown bits are ignored beside a known one (5
    // gives "Success"), but alone they give no text (4).
    uint32_t known = policy & (AUDIT_POLICY_SUCCESS | AUDIT_POLICY_FAILURE);
    return policy && !known ? std::nullopt : std::optional<std::string>(names[known]);
}

bool get_audit_category_from_param(std::string_view param, uint32_t &category) {
    for (auto &row : categories)
        if (strequal(row.param, param)) {
            category = row.category;
            return true;
        }
    // No row has this number, so passing it on to the lookups above yields null.
    category = 0xFFFFFFFF;
    // A string_view need not end in a zero byte, so the length is passed along.
    DEBUG(0, "unknown parameter: %.*s\n", int(param.size()), param.data());
    return false;
}
