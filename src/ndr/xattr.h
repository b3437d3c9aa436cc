#pragma once
// What extended attributes of a file hold: its DOS attributes, streams and attributes, its
// descriptor.
#include "ndr/ndr_interface.h"
#include "ndr/security.h"

// ---- DOS attributes, in four versions

struct xattr_DosInfoFFFFCompat {
    uint32_t attrib = 0;

    static constexpr auto ndr_name = "xattr_DosInfoFFFFCompat";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) { v("attrib", r.attrib); }
};

struct xattr_DosInfo1 {
    uint32_t attrib = 0, ea_size = 0;
    uint64_t size = 0, alloc_size = 0;
    NTTIME create_time = 0, change_time = 0;

    static constexpr auto ndr_name = "xattr_DosInfo1";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("attrib", r.attrib);
        v("ea_size", r.ea_size);
        v("size", r.size, wire::udlong);
        v("alloc_size", r.alloc_size, wire::udlong);
        v("create_time", r.create_time, wire::NTTIME);
        v("change_time", r.change_time, wire::NTTIME);
    }
};

struct xattr_DosInfo2Old {
    uint32_t flags = 0;
    xattr_DosInfo1 info; // its members travel as if they stood here
    NTTIME write_time = 0;
    std::string name;

    static constexpr auto ndr_name = "xattr_DosInfo2Old";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("flags", r.flags);
        xattr_DosInfo1::ndr(v, r.info);
        v("write_time", r.write_time, wire::NTTIME);
        v("name", r.name, wire::string{NDR_STR_UTF8 | NDR_STR_NULLTERM});
    }
};

enum xattr_DosInfoValidFlags : uint32_t { // which members of xattr_DosInfo3 hold values
    XATTR_DOSINFO_ATTRIB = 0x01,
    XATTR_DOSINFO_EA_SIZE = 0x02,
    XATTR_DOSINFO_SIZE = 0x04,
    XATTR_DOSINFO_ALLOC_SIZE = 0x08,
    XATTR_DOSINFO_CREATE_TIME = 0x10,
    XATTR_DOSINFO_CHANGE_TIME = 0x20,
};
void ndr_print_xattr_DosInfoValidFlags(ndr_print &ndr, const char *name, uint32_t flags);
inline constexpr ndr_value_name xattr_valid_names[] = {
    {XATTR_DOSINFO_ATTRIB, "XATTR_DOSINFO_ATTRIB"},
    {XATTR_DOSINFO_EA_SIZE, "XATTR_DOSINFO_EA_SIZE"},
    {XATTR_DOSINFO_SIZE, "XATTR_DOSINFO_SIZE"},
    {XATTR_DOSINFO_ALLOC_SIZE, "XATTR_DOSINFO_ALLOC_SIZE"},
    {XATTR_DOSINFO_CREATE_TIME, "XATTR_DOSINFO_CREATE_TIME"},
    {XATTR_DOSINFO_CHANGE_TIME, "XATTR_DOSINFO_CHANGE_TIME"}};

struct xattr_DosInfo3 {
    uint32_t valid_flags = 0;
    xattr_DosInfo1 info; // its members travel as if they stood here

    static constexpr auto ndr_name = "xattr_DosInfo3";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("valid_flags", r.valid_flags, wire::bitmap{xattr_valid_names});
        xattr_DosInfo1::ndr(v, r.info);
    }
};

struct xattr_DosInfo {
    xattr_DosInfoFFFFCompat compatinfoFFFF;
    xattr_DosInfo1 info1;
    xattr_DosInfo2Old oldinfo2;
    xattr_DosInfo3 info3;

    static constexpr auto ndr_name = "xattr_DosInfo";
    static constexpr uint32_t ndr_align = 4;
    static constexpr auto ndr_level = wire::level16;
    static void ndr(auto &v, auto &r, uint32_t level) {
        switch (level) {
        case 0xFFFF:
            return v("compatinfoFFFF", r.compatinfoFFFF);
        case 1:
            return v("info1", r.info1);
        case 2:
            return v("oldinfo2", r.oldinfo2);
        case 3:
            return v("info3", r.info3);
        default:
            return v.bad_level(level);
        }
    }
};

struct xattr_DosAttrib {
    uint16_t version = 0;
    xattr_DosInfo info;

    static constexpr auto ndr_name = "xattr_DosAttrib";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("version", r.version);
        v("info", r.info, wire::choice{r.version});
    }
};

// The same behind the attributes as hexadecimal text. In version 0xFFFF the text is all.
struct xattr_DOSATTRIB {
    std::string attrib_hex;
    uint16_t version = 0;
    xattr_DosInfo info;

    std::string attribute_text() const;
    void take_text(); // the number in attrib_hex becomes the record

    static constexpr auto ndr_name = "xattr_DOSATTRIB";
    static constexpr uint32_t ndr_align = 4;
    static constexpr bool ndr_no_trailer = true; // the end of the text is the end of the record
    static void ndr(auto &v, auto &r) {
        if (!v.scalars())
            return;
        v.computed(
            "attrib_hex", r.attrib_hex, [&] { return r.attribute_text(); },
            wire::string{NDR_STR_ASCII | NDR_STR_NULLTERM});
        if constexpr (decltype(v.pulling)::value)
            if (v.remaining() == 0)
                return r.take_text();
        if (v.pushing && r.version == 0xFFFF)
            return;
        v("version", r.version);
        if constexpr (decltype(v.pulling)::value)
            if (r.version == 0xFFFF)
                ndr_must(ndr_pull_error(v.n, NDR_ERR_BAD_SWITCH,
                                        "ndr_pull_xattr_DOSATTRIB: invalid level 0x%02X",
                                        r.version));
        v("info", r.info, wire::choice{r.version});
    }
};

struct xattr_parse_DOSATTRIB { // a call that nobody answers, for tools that know interfaces
    static constexpr auto ndr_name = "xattr_parse_DOSATTRIB";
    static constexpr uint16_t opnum = 0;
    struct {
        xattr_DOSATTRIB x;
    } in;

    static void ndr_in(auto &v, auto &r) { v("x", r.in.x); }
    static void ndr_out(auto &, auto &) {}
};
void ndr_print_xattr_parse_DOSATTRIB(ndr_print &ndr, const char *name, int halves,
                                     const xattr_parse_DOSATTRIB &call);
extern const ndr_interface_table ndr_table_xattr;

// ---- descriptors, alone or with a hash of them

struct security_descriptor_hash_v2 {
    std::optional<security_descriptor> sd;
    std::array<uint8_t, 16> hash{};

    static constexpr auto ndr_name = "security_descriptor_hash_v2";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("sd", r.sd);
        v("hash", r.hash);
    }
};

struct security_descriptor_hash_v3 {
    std::optional<security_descriptor> sd;
    uint16_t hash_type = 0;
    std::array<uint8_t, 64> hash{};

    static constexpr auto ndr_name = "security_descriptor_hash_v3";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("sd", r.sd);
        v("hash_type", r.hash_type);
        v("hash", r.hash);
    }
};

struct xattr_NTACL_Info {
    std::optional<security_descriptor> sd;
    std::optional<security_descriptor_hash_v2> sd_hs2;
    std::optional<security_descriptor_hash_v3> sd_hs3;

    static constexpr auto ndr_name = "xattr_NTACL_Info";
    static constexpr uint32_t ndr_align = 5;
    static constexpr auto ndr_level = wire::level16;
    static void ndr(auto &v, auto &r, uint32_t level) {
        switch (level) {
        case 1:
            return v("sd", r.sd);
        case 2:
            return v("sd_hs2", r.sd_hs2);
        case 3:
            return v("sd_hs3", r.sd_hs3);
        default:
            return v.bad_level(level);
        }
    }
};

// The places in the descriptor count from the start of the record.
struct xattr_NTACL {
    uint16_t version = 0;
    xattr_NTACL_Info info;

    static constexpr auto ndr_name = "xattr_NTACL";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("version", r.version);
        v("info", r.info, wire::choice{r.version});
    }
};

// ---- streams and attributes

struct xattr_DosStream {
    uint32_t flags = 0;
    uint64_t size = 0, alloc_size = 0;
    std::string name;

    static constexpr auto ndr_name = "xattr_DosStream";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("flags", r.flags);
        v("size", r.size, wire::udlong);
        v("alloc_size", r.alloc_size, wire::udlong);
        v("name", r.name, wire::string{NDR_STR_UTF8 | NDR_STR_NULLTERM});
    }
};

struct xattr_DosStreams {
    uint32_t num_streams = 0;
    std::optional<std::vector<xattr_DosStream>> streams;

    static constexpr auto ndr_name = "xattr_DosStreams";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("num_streams", r.num_streams);
        v("streams", r.streams, wire::conformant{r.num_streams});
    }
};

struct xattr_EA {
    std::string name;
    DATA_BLOB value;

    static constexpr auto ndr_name = "xattr_EA";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("name", r.name, wire::string{NDR_STR_UTF8 | NDR_STR_NULLTERM});
        v("value", r.value);
    }
};

struct xattr_DosEAs {
    uint16_t num_eas = 0;
    std::optional<std::vector<xattr_EA>> eas;

    static constexpr auto ndr_name = "xattr_DosEAs";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("num_eas", r.num_eas);
        v("eas", r.eas, wire::conformant{r.num_eas});
    }
};

struct kvs_xattrs { // the attributes of a file as a value of a database
    uint32_t num_eas = 0;
    std::vector<xattr_EA> eas;

    static constexpr auto ndr_name = "kvs_xattrs";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("num_eas", r.num_eas);
        v("eas", r.eas, wire::array{r.num_eas});
    }
};

#define NDR_XATTR_RECORDS(X)                                                                       \
    X(xattr_DosInfoFFFFCompat)                                                                     \
    X(xattr_DosInfo1)                                                                              \
    X(xattr_DosInfo2Old)                                                                           \
    X(xattr_DosInfo3)                                                                              \
    X(xattr_DosAttrib)                                                                             \
    X(xattr_DOSATTRIB)                                                                             \
    X(security_descriptor_hash_v2)                                                                 \
    X(security_descriptor_hash_v3)                                                                 \
    X(xattr_NTACL)                                                                                 \
    X(xattr_DosStream)                                                                             \
    X(xattr_DosStreams)                                                                            \
    X(xattr_EA)                                                                                    \
    X(xattr_DosEAs)                                                                                \
    X(kvs_xattrs)
NDR_XATTR_RECORDS(NDR_PUBLIC)
NDR_PUBLIC_UNION(xattr_DosInfo)
NDR_PUBLIC_UNION(xattr_NTACL_Info)
