/*
 * Computes the access list that a new object takes over from its container, sorts entries into
 * canonical order and merges a changed descriptor over a stored one. For a child, each parent
 * entry first passes is_inheritable, then gets its new flags from inherited_flags, and creator
 * placeholders are replaced by the real owner or group. Sorting compares by inherited flag first
 * and uses the finer comparison only to break ties.
 */
#include "security/inherit.h"

#include "base/debug.h"
#include "security/util_sid.h"

#include <algorithm>

// A container also takes entries meant only for objects, since it has to hand them on to the
// objects made inside it. The no-propagate flag rules that out, leaving such an entry without use
// there.
static bool is_inheritable(const security_ace &ace, bool container) {
    if (!container)
        return ace.flags & SEC_ACE_FLAG_OBJECT_INHERIT;
    return (ace.flags & SEC_ACE_FLAG_CONTAINER_INHERIT) ||
           ((ace.flags & SEC_ACE_FLAG_OBJECT_INHERIT) &&
            !(ace.flags & SEC_ACE_FLAG_NO_PROPAGATE_INHERIT));
}

// Expects an entry that is_inheritable has accepted. Inheritance ends at an object or at
// no-propagate, hence 0. An inherit-only container entry takes effect now and loses that flag
// (0x0A becomes 0x02), while an object-only entry gains it (0x01 becomes 0x09).
static uint8_t inherited_flags(uint8_t flags, bool container) {
    if (!container || (flags & SEC_ACE_FLAG_NO_PROPAGATE_INHERIT))
        return 0;
    if (flags & SEC_ACE_FLAG_CONTAINER_INHERIT)
        return flags & ~SEC_ACE_FLAG_INHERIT_ONLY;
    return flags | SEC_ACE_FLAG_INHERIT_ONLY; // for the objects inside the new container
}

security_descriptor se_create_child_secdesc(size_t &sd_size, const security_descriptor &parent,
                                            const std::optional<dom_sid> &owner_sid,
                                            const std::optional<dom_sid> &group_sid,
                                            bool container) {
    std::vector<security_ace> aces;
    std::span<const security_ace> parent_aces;
    if (parent.dacl)
        parent_aces = parent.dacl->aces;
    for (const security_ace &ace : parent_aces) {
        if (!is_inheritable(ace, container))
            continue;

        auto inherit = [&](const dom_sid &trustee, uint8_t flags, const char *gap = " ") {
            init_sec_ace(aces.emplace_back(), trustee, security_ace_type(ace.type), ace.access_mask,
                         flags);
            DEBUG(5,
                  "se_create_child_secdesc(): %s:%d/0x%02x/0x%08x %sinherited as "
                  "%s:%d/0x%02x/0x%08x\n",
                  sid_string_dbg(ace.trustee).c_str(), ace.type, ace.flags, ace.access_mask, gap,
                  sid_string_dbg(trustee).c_str(), ace.type, flags, ace.access_mask);
        };

        uint8_t flags = inherited_flags(ace.flags, container);
        std::optional<dom_sid> creator; // whom CREATOR OWNER or CREATOR GROUP stands for
        if (ace.trustee == global_sid_Creator_Owner)
            creator = owner_sid;
        else if (ace.trustee == global_sid_Creator_Group)
            creator = group_sid;

        // Nothing is passed further down, so one entry for the real SID suffices. Without an owner
        // or group SID creator stays empty, and the placeholder is inherited unchanged below.
        if (creator && (!container || (ace.flags & SEC_ACE_FLAG_NO_PROPAGATE_INHERIT))) {
            inherit(*creator, flags);
            continue;
        }
        // The entry is split: the real SID gets the rights on this container, and the placeholder
        // stays for later children, who may have another owner. Flags 3 thus give one entry with 0
        // and one with 11.
        if (creator && (flags & SEC_ACE_FLAG_CONTAINER_INHERIT)) {
            inherit(*creator, 0, "");
            flags |= SEC_ACE_FLAG_INHERIT_ONLY; // for what is made below
        }
        inherit(ace.trustee, flags);
    }

    // Left empty when nothing was inherited. With the present flag set below, that is a NULL DACL,
    // not a list with zero entries.
    std::optional<security_acl> dacl;
    if (!aces.empty())
        dacl = make_sec_acl(SECURITY_ACL_REVISION_NT4, aces);
    return make_sec_desc(SECURITY_DESCRIPTOR_REVISION_1,
                         SEC_DESC_SELF_RELATIVE | SEC_DESC_DACL_PRESENT, owner_sid, group_sid,
                         std::nullopt, dacl, sd_size);
}

sec_desc_buf se_create_child_secdesc_buf(const security_descriptor &parent, bool container) {
    size_t size;
    security_descriptor sd =
        se_create_child_secdesc(size, parent, parent.owner_sid, parent.group_sid, container);
    return make_sec_desc_buf(size, sd);
}

bool sd_has_inheritable_components(const security_descriptor &parent, bool container) {
    // Uses the same test as se_create_child_secdesc, so the answer is true exactly when the child
    // gets a list.
    return parent.dacl && std::ranges::any_of(parent.dacl->aces, [&](const security_ace &ace) {
               return is_inheritable(ace, container);
           });
}

// -1, 0 or 1 for a property whose holders come first.
static int first_with(bool a, bool b) { return int(b) - int(a); }

int nt_ace_inherit_comp(const security_ace &a, const security_ace &b) {
    return first_with(!(a.flags & SEC_ACE_FLAG_INHERITED_ACE),
                      !(b.flags & SEC_ACE_FLAG_INHERITED_ACE));
}

// Denials come first, then entries that apply to the object itself, then those with an inheritance
// flag. The inherited flag is not looked at, so callers must compare by nt_ace_inherit_comp
// beforehand.
int nt_ace_canon_comp(const security_ace &a, const security_ace &b) {
    constexpr uint8_t inherits = SEC_ACE_FLAG_OBJECT_INHERIT | SEC_ACE_FLAG_CONTAINER_INHERIT;
    if (int order =
            first_with(a.type == SEC_ACE_TYPE_ACCESS_DENIED, b.type == SEC_ACE_TYPE_ACCESS_DENIED))
        return order;
    if (int order = first_with(!(a.flags & SEC_ACE_FLAG_INHERIT_ONLY),
                               !(b.flags & SEC_ACE_FLAG_INHERIT_ONLY)))
        return order;
    return first_with(a.flags & inherits, b.flags & inherits);
}

void dacl_sort_into_canonical_order(std::span<security_ace> aces) {
    // The sort is stable because entries that compare equal must keep their given order.
    std::ranges::stable_sort(aces, [](const security_ace &a, const security_ace &b) {
        int order = nt_ace_inherit_comp(a, b);
        return order ? order < 0 : nt_ace_canon_comp(a, b) < 0;
    });
}

sec_desc_buf sec_desc_merge(const sec_desc_buf &new_sdb, const sec_desc_buf &old_sdb) {
    const security_descriptor changed = new_sdb.sd.value_or(security_descriptor());
    const security_descriptor stored = old_sdb.sd.value_or(security_descriptor());
    size_t size;
    // The DACL is chosen by the flag and not by whether a list exists, so a new NULL DACL replaces
    // the stored list. The SACL flag is cleared to match the absent SACL.
    security_descriptor merged =
        make_sec_desc(changed.revision, changed.type & ~SEC_DESC_SACL_PRESENT,
                      changed.owner_sid ? changed.owner_sid : stored.owner_sid,
                      changed.group_sid ? changed.group_sid : stored.group_sid, std::nullopt,
                      changed.type & SEC_DESC_DACL_PRESENT ? changed.dacl : stored.dacl, size);
    return make_sec_desc_buf(size, merged);
}

security_descriptor samr_make_sam_obj_sd(size_t &sd_size) {
    security_ace aces[3];
    init_sec_ace(aces[0], global_sid_World, SEC_ACE_TYPE_ACCESS_ALLOWED, 0x00020031, 0);
    init_sec_ace(aces[1], global_sid_Builtin_Administrators, SEC_ACE_TYPE_ACCESS_ALLOWED,
                 0x000F003F, 0);
    init_sec_ace(aces[2], global_sid_Builtin_Account_Operators, SEC_ACE_TYPE_ACCESS_ALLOWED,
                 0x000F003F, 0);
    return make_standard_sec_desc(std::nullopt, std::nullopt,
                                  make_sec_acl(SECURITY_ACL_REVISION_NT4, aces), sd_size);
}
