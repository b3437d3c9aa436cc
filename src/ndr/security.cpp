#include "ndr/security.h"

size_t ndr_size_dom_sid(const dom_sid &sid, int) { return 8 + 4 * sid.subs().size(); }

size_t ndr_size_security_ace(const security_ace &ace, int) {
    size_t size = 8 + ndr_size_dom_sid(ace.trustee);
    if (ace.type >= SEC_ACE_TYPE_ACCESS_ALLOWED_OBJECT &&
        ace.type <= SEC_ACE_TYPE_SYSTEM_ALARM_OBJECT) {
        size += 4;
        size += ace.object.flags & SEC_ACE_OBJECT_TYPE_PRESENT ? 16 : 0;
        size += ace.object.flags & SEC_ACE_INHERITED_OBJECT_TYPE_PRESENT ? 16 : 0;
    }
    return size;
}

size_t ndr_size_security_acl(const security_acl &acl, int) {
    size_t size = 8;
    for (const security_ace &ace : acl.aces)
        size += ndr_size_security_ace(ace);
    return size;
}

size_t ndr_size_security_descriptor(const security_descriptor &sd, int) {
    return 20 + (sd.owner_sid ? ndr_size_dom_sid(*sd.owner_sid) : 0) +
           (sd.group_sid ? ndr_size_dom_sid(*sd.group_sid) : 0) +
           (sd.sacl ? ndr_size_security_acl(*sd.sacl) : 0) +
           (sd.dacl ? ndr_size_security_acl(*sd.dacl) : 0);
}
