#include "security/util_seaccess.h"

#include "base/debug.h"

void se_map_generic(uint32_t &access_mask, const generic_mapping &mapping) {
    uint32_t old_mask = access_mask;
    auto map = [&](uint32_t generic, uint32_t specific) {
        if (access_mask & generic)
            access_mask = (access_mask & ~generic) | specific;
    };
    map(RIGHT_GENERIC_READ, mapping.read);
    map(RIGHT_GENERIC_WRITE, mapping.write);
    map(RIGHT_GENERIC_EXECUTE, mapping.execute);
    map(RIGHT_GENERIC_ALL, mapping.all);
    if (access_mask != old_mask)
        DEBUG(10, "se_map_generic(): mapped mask 0x%08x to 0x%08x\n", old_mask, access_mask);
}

void se_map_standard(uint32_t &access_mask, const standard_mapping &mapping) {
    constexpr uint32_t others =
        RIGHT_DELETE | RIGHT_WRITE_DAC | RIGHT_WRITE_OWNER | RIGHT_SYNCHRONIZE;
    uint32_t old_mask = access_mask;
    if (access_mask & RIGHT_READ_CONTROL)
        access_mask = (access_mask & ~RIGHT_READ_CONTROL) | mapping.read;
    if (access_mask & others)
        access_mask = (access_mask & ~others) | mapping.all;
    if (access_mask != old_mask)
        DEBUG(10, "se_map_standard(): mapped mask 0x%08x to 0x%08x\n", old_mask, access_mask);
}

void security_acl_map_generic(security_acl &acl, const generic_mapping &mapping) {
    for (security_ace &ace : acl.aces)
        se_map_generic(ace.access_mask, mapping);
}

// An entry that speaks about this object and this token.
static bool applies(const security_ace &ace, const NT_USER_TOKEN &token) {
    return !(ace.flags & SEC_ACE_FLAG_INHERIT_ONLY) && is_sid_in_token(token, ace.trustee);
}
// Of the entries with an object part only the denials count.
static bool denies(const security_ace &ace) {
    return ace.type == SEC_ACE_TYPE_ACCESS_DENIED || ace.type == SEC_ACE_TYPE_ACCESS_DENIED_OBJECT;
}

static constexpr uint32_t OWNER_RIGHTS = RIGHT_DELETE | RIGHT_READ_CONTROL | RIGHT_WRITE_DAC;

static uint32_t maximum_allowed(const security_descriptor &sd, const NT_USER_TOKEN &token,
                                bool is_owner) {
    uint32_t granted = 0, denied = 0;
    if (is_owner)
        granted = OWNER_RIGHTS;
    else if (user_has_privileges(token, se_restore))
        granted = RIGHT_DELETE;
    if (!sd.dacl)
        return granted;
    for (const security_ace &ace : sd.dacl->aces) {
        if (!applies(ace, token))
            continue;
        if (ace.type == SEC_ACE_TYPE_ACCESS_ALLOWED)
            granted |= ace.access_mask;
        else if (denies(ace))
            denied |= ace.access_mask;
    }
    return granted & ~denied;
}

NTSTATUS se_access_check(const security_descriptor &sd, const NT_USER_TOKEN &token,
                         uint32_t access_desired, uint32_t &access_granted) {
    bool is_owner = sd.owner_sid && is_sid_in_token(token, *sd.owner_sid);
    uint32_t remaining = access_granted = access_desired;

    if (access_desired & RIGHT_MAXIMUM_ALLOWED) {
        access_granted |= maximum_allowed(sd, token, is_owner);
        access_granted &= ~RIGHT_MAXIMUM_ALLOWED;
        remaining = access_granted & ~RIGHT_DELETE;
        DEBUG(10, "se_access_check: MAX desired = 0x%x, granted = 0x%x, remaining = 0x%x\n",
              access_desired, access_granted, remaining);
    }

    if ((sd.type & SEC_DESC_DACL_PRESENT) && !sd.dacl) // the NULL DACL
        return NT_STATUS_OK;

    if (is_owner)
        remaining &= ~OWNER_RIGHTS;
    if ((remaining & RIGHT_DELETE) && user_has_privileges(token, se_restore))
        remaining &= ~RIGHT_DELETE;

    if (sd.dacl)
        for (const security_ace &ace : sd.dacl->aces) {
            if (remaining == 0)
                break;
            if (!applies(ace, token))
                continue;
            if (ace.type == SEC_ACE_TYPE_ACCESS_ALLOWED)
                remaining &= ~ace.access_mask;
            else if (denies(ace) && (ace.access_mask & remaining))
                return NT_STATUS_ACCESS_DENIED;
        }

    if (remaining == 0)
        return NT_STATUS_OK;
    access_granted = remaining; // what nobody granted
    return NT_STATUS_ACCESS_DENIED;
}
