#include "ndr/security.h"

NDR_BODY(security_ace)
NDR_BODY(security_acl)
NDR_BODY(security_descriptor)
NDR_BODY(sec_desc_buf)

void security_ace::ndr_pulled(ndr_pull &ndr, uint32_t start, const security_ace &r) {
    uint32_t read = ndr.offset - start;
    if (r.size < read)
        ndr_must(ndr_pull_error(ndr, NDR_ERR_BUFSIZE, "ndr_pull_security_ace: r->size %u < size %u",
                                r.size, read));
    ndr_must(ndr_pull_need(ndr, r.size - read));
    ndr_must(ndr_pull_advance(ndr, r.size - read));
}

size_t ndr_size_security_ace(const security_ace &ace, uint32_t) {
    size_t size = 8 + ndr_size_dom_sid(ace.trustee);
    if (sec_ace_object(ace.type)) {
        size += 4;
        size += ace.object.flags & SEC_ACE_OBJECT_TYPE_PRESENT ? 16 : 0;
        size += ace.object.flags & SEC_ACE_INHERITED_OBJECT_TYPE_PRESENT ? 16 : 0;
    }
    return size;
}

size_t ndr_size_security_acl(const security_acl &acl, uint32_t) {
    size_t size = 8;
    for (const security_ace &ace : acl.aces)
        size += ndr_size_security_ace(ace);
    return size;
}

size_t ndr_size_security_descriptor(const security_descriptor &sd, uint32_t) {
    return 20 + (sd.owner_sid ? ndr_size_dom_sid(*sd.owner_sid) : 0) +
           (sd.group_sid ? ndr_size_dom_sid(*sd.group_sid) : 0) +
           (sd.sacl ? ndr_size_security_acl(*sd.sacl) : 0) +
           (sd.dacl ? ndr_size_security_acl(*sd.dacl) : 0);
}
