#include "ndr/xattr.h"

#include "base/format.h"

NDR_XATTR_RECORDS(NDR_BODY)
NDR_BODY_UNION(xattr_DosInfo)
NDR_BODY_UNION(xattr_NTACL_Info)

constinit const ndr_interface_table ndr_table_xattr = ndr_interface<xattr_parse_DOSATTRIB>(
    "xattr", "12345778-1234-abcd-0001-000000020000", 0, {"ncacn_np:[\\pipe\\xattr]"});

void ndr_print_xattr_parse_DOSATTRIB(ndr_print &ndr, const char *name, int halves,
                                     const xattr_parse_DOSATTRIB &call) {
    ndr_print_call(ndr, name, halves, call);
}

void ndr_print_xattr_DosInfoValidFlags(ndr_print &ndr, const char *name, uint32_t flags) {
    wire::bitmap{xattr_valid_names}.print(ndr, name, flags);
}

std::string xattr_DOSATTRIB::attribute_text() const {
    auto text = [](uint32_t attrib) { return format_string("0x%x", attrib); };
    switch (version) {
    case 0xFFFF:
        return text(info.compatinfoFFFF.attrib);
    case 1:
        return text(info.info1.attrib);
    case 2:
        return text(info.oldinfo2.info.attrib);
    case 3:
        return info.info3.valid_flags & XATTR_DOSINFO_ATTRIB ? text(info.info3.info.attrib) : "";
    default:
        return "";
    }
}

void xattr_DOSATTRIB::take_text() {
    version = 0xFFFF;
    info.compatinfoFFFF.attrib = uint32_t(strtoul(attrib_hex.c_str(), nullptr, 16)); // 0 for others
}
