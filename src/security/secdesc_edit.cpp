#include "security/secdesc_edit.h"

#include "base/debug.h"

#include <algorithm>

NTSTATUS sec_ace_add_sid(std::vector<security_ace> &aces, const dom_sid &sid,
                         uint32_t access_mask) {
    if (aces.empty())
        return NT_STATUS_INVALID_PARAMETER;
    init_sec_ace(aces.emplace_back(), sid, SEC_ACE_TYPE_ACCESS_ALLOWED, access_mask, 0);
    return NT_STATUS_OK;
}

static bool remove_trustee(std::vector<security_ace> &aces, const dom_sid &sid) {
    return std::erase_if(aces, [&](const security_ace &ace) { return ace.trustee == sid; }) > 0;
}

NTSTATUS sec_ace_del_sid(std::vector<security_ace> &aces, const dom_sid &sid) {
    if (aces.empty())
        return NT_STATUS_INVALID_PARAMETER;
    return remove_trustee(aces, sid) ? NT_STATUS_OK : NT_STATUS_NOT_FOUND;
}

NTSTATUS sec_ace_mod_sid(std::vector<security_ace> &aces, const dom_sid &sid,
                         uint32_t access_mask) {
    if (aces.empty())
        return NT_STATUS_INVALID_PARAMETER;
    auto found = std::ranges::find(aces, sid, &security_ace::trustee);
    if (found == aces.end())
        return NT_STATUS_NOT_FOUND;
    found->access_mask = access_mask;
    return NT_STATUS_OK;
}

// Runs an edit on the entries of the DACL and builds the descriptor anew, so that all sizes agree.
template <class Edit>
static NTSTATUS edit_dacl(security_descriptor &sd, size_t &sd_size, Edit edit) {
    sd_size = 0;
    if (!sd.dacl)
        return NT_STATUS_INVALID_PARAMETER;
    std::vector<security_ace> aces = sd.dacl->aces;
    NTSTATUS status = edit(aces);
    if (NT_STATUS_IS_OK(status))
        sd = make_sec_desc(sd.revision, sd.type, sd.owner_sid, sd.group_sid, sd.sacl,
                           make_sec_acl(sd.dacl->revision, aces), sd_size);
    return status;
}

NTSTATUS sec_desc_add_sid(security_descriptor &sd, const dom_sid &sid, uint32_t access_mask,
                          size_t &sd_size) {
    return edit_dacl(sd, sd_size,
                     [&](auto &aces) { return sec_ace_add_sid(aces, sid, access_mask); });
}

NTSTATUS sec_desc_del_sid(security_descriptor &sd, const dom_sid &sid, size_t &sd_size) {
    return edit_dacl(sd, sd_size, [&](auto &aces) { return sec_ace_del_sid(aces, sid); });
}

NTSTATUS sec_desc_mod_sid(security_descriptor &sd, const dom_sid &sid, uint32_t access_mask) {
    return sd.dacl ? sec_ace_mod_sid(sd.dacl->aces, sid, access_mask) : NT_STATUS_INVALID_PARAMETER;
}

uint32_t get_sec_info(const security_descriptor &sd) {
    uint32_t info = SECINFO_PROTECTED_DACL | SECINFO_PROTECTED_SACL | SECINFO_UNPROTECTED_DACL |
                    SECINFO_UNPROTECTED_SACL;
    if (sd.owner_sid)
        info |= SECINFO_OWNER;
    if (sd.group_sid)
        info |= SECINFO_GROUP;
    if (sd.dacl)
        info |= SECINFO_DACL;
    if (sd.sacl)
        info |= SECINFO_SACL;
    return info;
}

// ---- Comparing

bool sec_ace_equal(const security_ace &a, const security_ace &b) { return a == b; }

bool sec_acl_equal(const std::optional<security_acl> &a, const std::optional<security_acl> &b) {
    if (!a || !b)
        return !a && !b;
    if (a->revision != b->revision) {
        DEBUG(10, "sec_acl_equal(): revision differs (%d != %d)\n", a->revision, b->revision);
        return false;
    }
    if (a->aces.size() != b->aces.size()) {
        DEBUG(10, "sec_acl_equal(): num_aces differs (%d != %d)\n", int(a->aces.size()),
              int(b->aces.size()));
        return false;
    }
    return std::ranges::all_of(a->aces, [&](const security_ace &ace) {
        return std::ranges::find(b->aces, ace) != b->aces.end();
    });
}

// Comparing optional records compares absent ones too: equal only to each other.
bool security_ace_equal(const security_ace &a, const security_ace &b) { return a == b; }
bool security_acl_equal(const std::optional<security_acl> &a,
                        const std::optional<security_acl> &b) {
    return a == b;
}
bool security_descriptor_equal(const security_descriptor &a, const security_descriptor &b) {
    return a == b;
}
bool security_descriptor_mask_equal(const security_descriptor &a, const security_descriptor &b,
                                    uint16_t mask) {
    return a.revision == b.revision && (a.type & mask) == (b.type & mask) &&
           a.owner_sid == b.owner_sid && a.group_sid == b.group_sid &&
           (!(mask & SEC_DESC_DACL_PRESENT) || a.dacl == b.dacl) &&
           (!(mask & SEC_DESC_SACL_PRESENT) || a.sacl == b.sacl);
}

// ---- Descriptors from the text forms of SIDs

std::optional<security_ace> security_ace_create(const char *sid, security_ace_type type,
                                                uint32_t access_mask, uint8_t flags) {
    auto trustee = dom_sid_parse_hmem(sid);
    if (!trustee)
        return std::nullopt;
    security_ace ace;
    init_sec_ace(ace, *trustee, type, access_mask, flags);
    return ace;
}

security_descriptor security_descriptor_initialise() {
    security_descriptor sd;
    sd.type = SEC_DESC_SELF_RELATIVE;
    return sd;
}

namespace {
// The two lists of a descriptor, each with the bit that says that it is there.
struct acl_place {
    std::optional<security_acl> security_descriptor::*list;
    uint16_t present;
};
constexpr acl_place the_dacl{&security_descriptor::dacl, SEC_DESC_DACL_PRESENT};
constexpr acl_place the_sacl{&security_descriptor::sacl, SEC_DESC_SACL_PRESENT};
} // namespace

static void add(security_descriptor &sd, acl_place place, const security_ace &ace) {
    auto &acl = sd.*place.list;
    if (!acl)
        acl.emplace();
    acl->aces.push_back(ace);
    acl->num_aces = uint32_t(acl->aces.size());
    if (sec_ace_object(ace.type))
        acl->revision = SECURITY_ACL_REVISION_ADS;
    sd.type |= place.present;
}

static bool add(security_descriptor &sd, acl_place place,
                std::initializer_list<security_ace_text> aces) {
    for (const security_ace_text &text : aces) {
        auto ace = security_ace_create(text.sid, text.type, text.access_mask, text.flags);
        if (!ace)
            return false;
        add(sd, place, *ace);
    }
    return true;
}

static NTSTATUS del(security_descriptor &sd, acl_place place, const dom_sid &trustee) {
    auto &acl = sd.*place.list;
    if (!acl || !remove_trustee(acl->aces, trustee))
        return NT_STATUS_OBJECT_NAME_NOT_FOUND;
    acl->num_aces = uint32_t(acl->aces.size());
    bool object = std::ranges::any_of(acl->aces, sec_ace_object, &security_ace::type);
    acl->revision = object ? SECURITY_ACL_REVISION_ADS : SECURITY_ACL_REVISION_NT4;
    return NT_STATUS_OK;
}

static std::optional<security_descriptor> create(acl_place place, uint16_t type,
                                                 const char *owner_sid, const char *group_sid,
                                                 std::initializer_list<security_ace_text> aces) {
    security_descriptor sd = security_descriptor_initialise();
    sd.type |= type;
    if (owner_sid && !(sd.owner_sid = dom_sid_parse_hmem(owner_sid)))
        return std::nullopt;
    if (group_sid && !(sd.group_sid = dom_sid_parse_hmem(group_sid)))
        return std::nullopt;
    return add(sd, place, aces) ? std::optional(sd) : std::nullopt;
}

NTSTATUS security_descriptor_dacl_add(security_descriptor &sd, const security_ace &ace) {
    add(sd, the_dacl, ace);
    return NT_STATUS_OK;
}
NTSTATUS security_descriptor_sacl_add(security_descriptor &sd, const security_ace &ace) {
    add(sd, the_sacl, ace);
    return NT_STATUS_OK;
}
NTSTATUS security_descriptor_dacl_del(security_descriptor &sd, const dom_sid &trustee) {
    return del(sd, the_dacl, trustee);
}
NTSTATUS security_descriptor_sacl_del(security_descriptor &sd, const dom_sid &trustee) {
    return del(sd, the_sacl, trustee);
}
std::optional<security_descriptor>
security_descriptor_dacl_create(uint16_t type, const char *owner_sid, const char *group_sid,
                                std::initializer_list<security_ace_text> aces) {
    return create(the_dacl, type, owner_sid, group_sid, aces);
}
std::optional<security_descriptor>
security_descriptor_sacl_create(uint16_t type, const char *owner_sid, const char *group_sid,
                                std::initializer_list<security_ace_text> aces) {
    return create(the_sacl, type, owner_sid, group_sid, aces);
}
bool security_descriptor_append(security_descriptor &sd,
                                std::initializer_list<security_ace_text> aces) {
    return add(sd, the_dacl, aces);
}

security_acl security_acl_dup(const security_acl &acl) { return acl; }

std::optional<security_acl> security_acl_concatenate(const std::optional<security_acl> &first,
                                                     const std::optional<security_acl> &second) {
    if (!first || !second)
        return first ? first : second;
    security_acl both = *first;
    both.size += second->size;
    both.aces.insert(both.aces.end(), second->aces.begin(), second->aces.end());
    both.num_aces = uint32_t(both.aces.size());
    return both;
}

security_descriptor security_descriptor_copy(const security_descriptor &sd) { return sd; }
