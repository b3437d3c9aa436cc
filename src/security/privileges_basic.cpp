#include "security/privileges_basic.h"

#include "base/debug.h"
#include "ndr/lsa.h"
#include "security/nt_token.h"
#include "text/util_str.h"

static constexpr struct {
    SE_PRIV mask;
    const char *name, *description;
    LUID luid;
} privs[] = {
    {{{0x10}}, "SeMachineAccountPrivilege", "Add machines to domain", {0, 6}},
    {{{0x800}}, "SeTakeOwnershipPrivilege", "Take ownership of files or other objects", {0, 9}},
    {{{0x200}}, "SeBackupPrivilege", "Back up files and directories", {0, 17}},
    {{{0x400}}, "SeRestorePrivilege", "Restore files and directories", {0, 18}},
    {{{0x100}}, "SeRemoteShutdownPrivilege", "Force shutdown from a remote system", {0, 24}},
    {{{0x20}}, "SePrintOperatorPrivilege", "Manage printers", {0, 0x1001}},
    {{{0x40}}, "SeAddUsersPrivilege", "Add users and groups to the domain", {0, 0x1002}},
    {{{0x80}}, "SeDiskOperatorPrivilege", "Manage disk shares", {0, 0x1003}},
};

static SE_PRIV intersection(const SE_PRIV &a, const SE_PRIV &b) {
    SE_PRIV both;
    for (size_t i = 0; i < both.mask.size(); i++)
        both.mask[i] = a.mask[i] & b.mask[i];
    return both;
}

bool se_priv_copy(SE_PRIV &dest, const SE_PRIV &src) {
    dest = src;
    return true;
}
bool se_priv_equal(const SE_PRIV &a, const SE_PRIV &b) { return a == b; }
void se_priv_add(SE_PRIV &mask, const SE_PRIV &add) {
    for (size_t i = 0; i < mask.mask.size(); i++)
        mask.mask[i] |= add.mask[i];
}
void se_priv_remove(SE_PRIV &mask, const SE_PRIV &remove) {
    for (size_t i = 0; i < mask.mask.size(); i++)
        mask.mask[i] &= ~remove.mask[i];
}
void se_priv_complement(SE_PRIV &dest, const SE_PRIV &mask) {
    SE_PRIV rest = se_priv_all;
    se_priv_remove(rest, mask);
    dest = rest;
}
bool se_priv_is_empty(const SE_PRIV &mask) { return mask == se_priv_none; }

int count_all_privileges() { return std::size(privs); }

bool se_priv_put_all_privileges(SE_PRIV &mask) {
    mask = se_priv_none;
    for (auto &priv : privs)
        se_priv_add(mask, priv.mask);
    return true;
}

bool se_priv_from_name(std::string_view name, SE_PRIV &mask) {
    for (auto &priv : privs)
        if (strequal(priv.name, name)) {
            mask = priv.mask;
            return true;
        }
    return false;
}

const char *get_privilege_dispname(const char *name) {
    for (auto &priv : privs)
        if (name && strequal(priv.name, name))
            return priv.description;
    return nullptr;
}

LUID_ATTR get_privilege_luid(const SE_PRIV &mask) {
    for (auto &priv : privs)
        if (priv.mask == mask)
            return {priv.luid, 0};
    return {};
}

const char *luid_to_privilege_name(const LUID &luid) {
    for (auto &priv : privs)
        if (priv.luid == luid)
            return priv.name;
    return nullptr;
}

bool privilege_set_to_se_priv(SE_PRIV &mask, const lsa_PrivilegeSet &set) {
    mask = se_priv_none;
    for (const lsa_LUIDAttribute &entry : set.set) {
        if (entry.luid.high != 0)
            return false;
        for (auto &priv : privs)
            if (priv.luid.low == entry.luid.low)
                se_priv_add(mask, priv.mask);
    }
    return true;
}

bool se_priv_to_privilege_set(PRIVILEGE_SET &set, const SE_PRIV &mask) {
    for (auto &priv : privs)
        if (is_privilege_assigned(mask, priv.mask))
            set.set.push_back({priv.luid, 0});
    return true;
}

bool is_privilege_assigned(const SE_PRIV &privileges, const SE_PRIV &check) {
    if (se_priv_is_empty(check)) {
        DEBUG(1, "is_privilege_assigned: no privileges in check_mask!\n");
        return true;
    }
    return intersection(privileges, check) == check;
}

bool user_has_privileges(const NT_USER_TOKEN &token, const SE_PRIV &check) {
    return is_privilege_assigned(token.privileges, check);
}

bool user_has_any_privilege(const NT_USER_TOKEN &token, const SE_PRIV &check) {
    if (se_priv_is_empty(check)) {
        DEBUG(1, "is_any_privilege_assigned: no privileges in check_mask!\n");
        return true;
    }
    return !se_priv_is_empty(intersection(token.privileges, check));
}

void dump_se_priv(int dbg_cls, int dbg_lvl, const SE_PRIV &mask) {
    if (debug_enabled(dbg_cls, dbg_lvl))
        dbgtext("SE_PRIV  0x%x 0x%x 0x%x 0x%x\n", mask.mask[0], mask.mask[1], mask.mask[2],
                mask.mask[3]);
}
