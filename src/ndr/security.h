#pragma once
// Security descriptors (MS-DTYP 2.4).
#include "ndr/ndr_describe.h"

enum security_ace_type : uint8_t {
    SEC_ACE_TYPE_ACCESS_ALLOWED = 0,
    SEC_ACE_TYPE_ACCESS_DENIED = 1,
    SEC_ACE_TYPE_SYSTEM_AUDIT = 2,
    SEC_ACE_TYPE_SYSTEM_ALARM = 3,
    SEC_ACE_TYPE_ALLOWED_COMPOUND = 4,
    SEC_ACE_TYPE_ACCESS_ALLOWED_OBJECT = 5, // from here on with an object part
    SEC_ACE_TYPE_ACCESS_DENIED_OBJECT = 6,
    SEC_ACE_TYPE_SYSTEM_AUDIT_OBJECT = 7,
    SEC_ACE_TYPE_SYSTEM_ALARM_OBJECT = 8,
};

enum : uint8_t { // flags of an entry
    SEC_ACE_FLAG_OBJECT_INHERIT = 0x01,
    SEC_ACE_FLAG_CONTAINER_INHERIT = 0x02,
    SEC_ACE_FLAG_NO_PROPAGATE_INHERIT = 0x04,
    SEC_ACE_FLAG_INHERIT_ONLY = 0x08,
    SEC_ACE_FLAG_VALID_INHERIT = 0x0F,
    SEC_ACE_FLAG_INHERITED_ACE = 0x10,
    SEC_ACE_FLAG_SUCCESSFUL_ACCESS = 0x40,
    SEC_ACE_FLAG_FAILED_ACCESS = 0x80,
};

enum : uint32_t { // flags of the object part: which of its GUIDs are there
    SEC_ACE_OBJECT_TYPE_PRESENT = 1,
    SEC_ACE_INHERITED_OBJECT_TYPE_PRESENT = 2,
};

enum : uint16_t { // type of a descriptor
    SEC_DESC_OWNER_DEFAULTED = 0x0001,
    SEC_DESC_GROUP_DEFAULTED = 0x0002,
    SEC_DESC_DACL_PRESENT = 0x0004,
    SEC_DESC_DACL_DEFAULTED = 0x0008,
    SEC_DESC_SACL_PRESENT = 0x0010,
    SEC_DESC_SACL_DEFAULTED = 0x0020,
    SEC_DESC_DACL_TRUSTED = 0x0040,
    SEC_DESC_SERVER_SECURITY = 0x0080,
    SEC_DESC_DACL_AUTO_INHERIT_REQ = 0x0100,
    SEC_DESC_SACL_AUTO_INHERIT_REQ = 0x0200,
    SEC_DESC_DACL_AUTO_INHERITED = 0x0400,
    SEC_DESC_SACL_AUTO_INHERITED = 0x0800,
    SEC_DESC_DACL_PROTECTED = 0x1000,
    SEC_DESC_SACL_PROTECTED = 0x2000,
    SEC_DESC_RM_CONTROL_VALID = 0x4000,
    SEC_DESC_SELF_RELATIVE = 0x8000,
};

inline constexpr uint8_t SECURITY_DESCRIPTOR_REVISION_1 = 1;
inline constexpr uint8_t SECURITY_ACL_REVISION_NT4 = 2;
inline constexpr uint8_t SECURITY_ACL_REVISION_ADS = 4; // holds an entry with an object part

constexpr bool sec_ace_object(uint8_t type) { // has an object part
    return type >= SEC_ACE_TYPE_ACCESS_ALLOWED_OBJECT && type <= SEC_ACE_TYPE_SYSTEM_ALARM_OBJECT;
}

struct security_ace_object {
    uint32_t flags = 0;
    GUID type{}, inherited_type{};

    static constexpr auto ndr_name = "security_ace_object";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("flags", r.flags);
        if (r.flags & SEC_ACE_OBJECT_TYPE_PRESENT)
            v("type", r.type);
        if (r.flags & SEC_ACE_INHERITED_OBJECT_TYPE_PRESENT)
            v("inherited_type", r.inherited_type);
    }
};

struct security_ace;
struct security_acl;
struct security_descriptor;
size_t ndr_size_security_ace(const security_ace &ace, uint32_t flags = 0);
size_t ndr_size_security_acl(const security_acl &acl, uint32_t flags = 0);
size_t ndr_size_security_descriptor(const security_descriptor &sd, uint32_t flags = 0);

struct security_ace {
    uint8_t type = SEC_ACE_TYPE_ACCESS_ALLOWED;
    uint8_t flags = 0;
    uint16_t size = 0; // of the marshalled entry
    uint32_t access_mask = 0;
    security_ace_object object; // counts for the types with an object part only
    dom_sid trustee;

    // The same rule for the same trustee; size and object part are not compared.
    bool operator==(const security_ace &other) const {
        return type == other.type && flags == other.flags && access_mask == other.access_mask &&
               trustee == other.trustee;
    }

    static constexpr auto ndr_name = "security_ace";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("type", r.type);
        v("flags", r.flags);
        v.computed("size", r.size, [&] { return ndr_size_security_ace(r); });
        v("access_mask", r.access_mask);
        if (sec_ace_object(r.type))
            v("object", r.object);
        v("trustee", r.trustee);
    }
    static void ndr_pulled(ndr_pull &ndr, uint32_t start, const security_ace &r); // spare bytes
};

struct security_acl {
    uint8_t revision = SECURITY_ACL_REVISION_NT4;
    uint16_t size = 0; // of the marshalled list
    uint32_t num_aces = 0;
    std::vector<security_ace> aces;

    bool operator==(const security_acl &other) const {
        return revision == other.revision && aces == other.aces;
    }

    static constexpr auto ndr_name = "security_acl";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("revision", r.revision);
        v.computed("size", r.size, [&] { return ndr_size_security_acl(r); });
        v.computed("num_aces", r.num_aces, [&] { return r.aces.size(); });
        v("aces", r.aces, wire::array{v.pulling ? r.num_aces : r.aces.size()});
    }
};

// SEC_DESC_DACL_PRESENT without a dacl is the NULL DACL, which allows everything. The bytes are the
// same in every byte order and syntax.
struct security_descriptor {
    uint8_t revision = SECURITY_DESCRIPTOR_REVISION_1;
    uint16_t type = 0;
    std::optional<dom_sid> owner_sid, group_sid;
    std::optional<security_acl> sacl, dacl;

    bool operator==(const security_descriptor &other) const = default;

    static constexpr auto ndr_name = "security_descriptor";
    static constexpr uint32_t ndr_align = 4, ndr_flags = NDR_LITTLE_ENDIAN;
    static void ndr(auto &v, auto &r) {
        v("revision", r.revision);
        v("type", r.type);
        v.relative("owner_sid", r.owner_sid);
        v.relative("group_sid", r.group_sid);
        v.relative("sacl", r.sacl);
        v.relative("dacl", r.dacl);
    }
};

struct sec_desc_buf {
    uint32_t sd_size = 0;
    std::optional<security_descriptor> sd;

    static constexpr auto ndr_name = "sec_desc_buf";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v.computed("sd_size", r.sd_size,
                   [&] { return r.sd ? ndr_size_security_descriptor(*r.sd) : 0; });
        v("sd", r.sd, wire::subcontext{4});
    }
};

NDR_PUBLIC(security_ace)
NDR_PUBLIC(security_acl)
NDR_PUBLIC(security_descriptor)
NDR_PUBLIC(sec_desc_buf)
