#pragma once
// Replies of directory replication (MS-DRSR 4.1.10), plain and compressed.
//
// Counts and lengths are computed when a reply is written. Records that other code does not name
// have the names of the standard; so have their members, in lower case.
#include "ndr/ndr_compression.h"
#include "ndr/ndr_describe.h"
#include "text/util_str.h"

// ---- names of objects and attributes

// An attribute type or class: dotted text. Identifiers whose bytes begin with FF are these bytes in
// hexadecimal.
uint32_t ndr_size_drsuapi_DsReplicaOID_oid(const std::optional<std::string> &oid, uint32_t flags);
struct drsuapi_oid_form {
    uint32_t size; // counts on pull
    NDR_FORM_OF(std::string)
};
struct drsuapi_DsReplicaOID {
    uint32_t __ndr_size = 0;
    std::optional<std::string> oid;

    static constexpr auto ndr_name = "drsuapi_DsReplicaOID";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v.computed("__ndr_size", r.__ndr_size,
                   [&] { return ndr_size_drsuapi_DsReplicaOID_oid(r.oid, v.flags()); });
        v.range(r.__ndr_size, 0, 10000);
        v("oid", r.oid, drsuapi_oid_form{r.__ndr_size});
    }
};

struct PrefixTableEntry {
    uint32_t ndx = 0;
    drsuapi_DsReplicaOID prefix;

    static constexpr auto ndr_name = "PrefixTableEntry";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("ndx", r.ndx);
        v("prefix", r.prefix);
    }
};
struct SCHEMA_PREFIX_TABLE {
    uint32_t prefixcount = 0;
    std::vector<PrefixTableEntry> pprefixentry;

    static constexpr auto ndr_name = "SCHEMA_PREFIX_TABLE";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v.computed("prefixcount", r.prefixcount, [&] { return r.pprefixentry.size(); });
        v.range(r.prefixcount, 0, 1048576);
        v("pprefixentry", r.pprefixentry, wire::list{r.prefixcount});
    }
};

struct DSNAME { // an object in a reply
    uint32_t structlen = 0, sidlen = 0;
    GUID guid;
    dom_sid sid;
    uint32_t namelen = 0;
    std::string stringname;

    static constexpr auto ndr_name = "DSNAME";
    static constexpr uint32_t ndr_align = 4;
    static uint32_t ndr_conformance(const DSNAME &r) {
        return uint32_t(strlen_m_term(r.stringname));
    }
    static void ndr(auto &v, auto &r) {
        v.computed("structlen", r.structlen, [&] { return 56 + 2 * strlen_m_term(r.stringname); });
        v.computed("sidlen", r.sidlen, [&] { return ndr_size_dom_sid28(r.sid); });
        v("guid", r.guid);
        v("sid", r.sid, wire::dom_sid28);
        v.computed("namelen", r.namelen, [&] { return strlen_m(r.stringname); });
        v.range(r.namelen, 0, 10485761);
        uint32_t units = v.pulling ? r.namelen + 1 : ndr_conformance(r);
        v("stringname", r.stringname, wire::field{units, CHARSET_UTF16LE});
    }
};

struct drsuapi_DsReplicaObjectIdentifier3 { // an object as the value of an attribute
    uint32_t __ndr_size = 0, __ndr_size_sid = 0;
    GUID guid;
    dom_sid sid;
    std::string dn;

    static constexpr auto ndr_name = "drsuapi_DsReplicaObjectIdentifier3";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v.computed("__ndr_size", r.__ndr_size, [&] {
            return ndr_size_struct<drsuapi_DsReplicaObjectIdentifier3>(r, v.flags());
        });
        v.computed("__ndr_size_sid", r.__ndr_size_sid, [&] { return ndr_size_dom_sid28(r.sid); });
        v("guid", r.guid);
        v("sid", r.sid, wire::dom_sid28);
        v("dn", r.dn, wire::string{NDR_STR_SIZE4 | NDR_STR_CHARLEN});
    }
};
// The same and a binary value. __ndr_size leaves the value out, __ndr_size_binary has 4 for itself.
struct drsuapi_DsReplicaObjectIdentifier3Binary : drsuapi_DsReplicaObjectIdentifier3 {
    uint32_t __ndr_size_binary = 0;
    DATA_BLOB binary;

    static constexpr auto ndr_name = "drsuapi_DsReplicaObjectIdentifier3Binary";
    static void ndr(auto &v, auto &r) {
        drsuapi_DsReplicaObjectIdentifier3::ndr(v, r);
        v.computed("__ndr_size_binary", r.__ndr_size_binary, [&] { return r.binary.size() + 4; });
        v.range(r.__ndr_size_binary, 4, UINT32_MAX);
        v("binary", r.binary, wire::array{v.pulling ? r.__ndr_size_binary - 4 : r.binary.size()});
    }
};
uint32_t ndr_size_drsuapi_DsReplicaObjectIdentifier3Binary_without_Binary(
    const drsuapi_DsReplicaObjectIdentifier3Binary &r, uint32_t flags);

// ---- objects with their attributes

struct ATTRVAL { // may hold a password hash as well as a telephone number
    uint32_t vallen = 0;
    std::optional<secret> pval;

    static constexpr auto ndr_name = "ATTRVAL";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        auto size = [&] { return r.pval ? uint32_t(r.pval->size()) : 0; };
        v.computed("vallen", r.vallen, size);
        v.range(r.vallen, 0, 26214400);
        v("pval", r.pval, wire::sized_secret{v.pulling ? r.vallen : size()});
    }
};
struct ATTRVALBLOCK {
    uint32_t valcount = 0;
    std::vector<ATTRVAL> paval;

    static constexpr auto ndr_name = "ATTRVALBLOCK";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v.computed("valcount", r.valcount, [&] { return r.paval.size(); });
        v.range(r.valcount, 0, 10485760);
        v("paval", r.paval, wire::list{r.valcount});
    }
};
struct ATTR {
    uint32_t attrtyp = 0;
    ATTRVALBLOCK attrval;

    static constexpr auto ndr_name = "ATTR";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("attrtyp", r.attrtyp);
        v("attrval", r.attrval);
    }
};
struct ATTRBLOCK {
    uint32_t attrcount = 0;
    std::vector<ATTR> pattr;

    static constexpr auto ndr_name = "ATTRBLOCK";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v.computed("attrcount", r.attrcount, [&] { return r.pattr.size(); });
        v.range(r.attrcount, 0, 1048576);
        v("pattr", r.pattr, wire::list{r.attrcount});
    }
};
struct drsuapi_DsReplicaObject {
    std::optional<DSNAME> pname;
    uint32_t ulflags = 0;
    ATTRBLOCK attrblock;

    static constexpr auto ndr_name = "drsuapi_DsReplicaObject";
    static constexpr uint32_t ndr_align = 5;
    static void ndr(auto &v, auto &r) {
        v("pname", r.pname);
        v("ulflags", r.ulflags);
        v("attrblock", r.attrblock);
    }
};

struct PROPERTY_META_DATA_EXT {
    uint32_t dwversion = 0;
    NTTIME timechanged = 0;
    GUID uuiddsaoriginating;
    uint64_t usnoriginating = 0;

    static constexpr auto ndr_name = "PROPERTY_META_DATA_EXT";
    static constexpr uint32_t ndr_align = 8;
    static void ndr(auto &v, auto &r) {
        v("dwversion", r.dwversion);
        v("timechanged", r.timechanged, wire::NTTIME_1sec);
        v("uuiddsaoriginating", r.uuiddsaoriginating);
        v("usnoriginating", r.usnoriginating, wire::hyper);
    }
};
struct drsuapi_DsReplicaMetaDataCtr {
    uint32_t cnumprops = 0;
    std::vector<PROPERTY_META_DATA_EXT> rgmetadata;

    static constexpr auto ndr_name = "drsuapi_DsReplicaMetaDataCtr";
    static constexpr uint32_t ndr_align = 8;
    static uint32_t ndr_conformance(const drsuapi_DsReplicaMetaDataCtr &r) {
        return uint32_t(r.rgmetadata.size());
    }
    static void ndr(auto &v, auto &r) {
        v.computed("cnumprops", r.cnumprops, [&] { return r.rgmetadata.size(); });
        v.range(r.cnumprops, 0, 1048576);
        v("rgmetadata", r.rgmetadata, wire::array{v.pulling ? r.cnumprops : r.rgmetadata.size()});
    }
};

// Lists: every item holds the next. They print flat.
struct drsuapi_DsReplicaObjectListItem {
    std::unique_ptr<drsuapi_DsReplicaObjectListItem> next_object;
    drsuapi_DsReplicaObject object;

    static constexpr auto ndr_name = "drsuapi_DsReplicaObjectListItem";
    static constexpr uint32_t ndr_align = 5;
    static void content(auto &v, auto &r) { v("object", r.object); }
    static void ndr(auto &v, auto &r) {
        v("next_object", r.next_object);
        content(v, r);
    }
};
struct drsuapi_DsReplicaObjectListItemEx {
    std::unique_ptr<drsuapi_DsReplicaObjectListItemEx> next_object;
    drsuapi_DsReplicaObject object;
    uint32_t is_nc_prefix = 0;
    std::optional<GUID> parent_object_guid;
    std::optional<drsuapi_DsReplicaMetaDataCtr> meta_data_ctr;

    static constexpr auto ndr_name = "drsuapi_DsReplicaObjectListItemEx";
    static constexpr uint32_t ndr_align = 5;
    static void content(auto &v, auto &r) {
        v("object", r.object);
        v("is_nc_prefix", r.is_nc_prefix);
        v("parent_object_guid", r.parent_object_guid);
        v("meta_data_ctr", r.meta_data_ctr);
    }
    static void ndr(auto &v, auto &r) {
        v("next_object", r.next_object);
        content(v, r);
    }
};
template <class Item> void ndr_show_list(ndr_print &n, const char *name, const Item &first);
template <>
inline void ndr_show(ndr_print &n, const char *name, const drsuapi_DsReplicaObjectListItem &r) {
    ndr_show_list(n, name, r);
}
template <>
inline void ndr_show(ndr_print &n, const char *name, const drsuapi_DsReplicaObjectListItemEx &r) {
    ndr_show_list(n, name, r);
}

// ---- how far a server is

struct USN_VECTOR {
    uint64_t usnhighobjupdate = 0, usnreserved = 0, usnhighpropupdate = 0;

    static constexpr auto ndr_name = "USN_VECTOR";
    static constexpr uint32_t ndr_align = 8;
    static void ndr(auto &v, auto &r) {
        v("usnhighobjupdate", r.usnhighobjupdate, wire::hyper);
        v("usnreserved", r.usnreserved, wire::hyper);
        v("usnhighpropupdate", r.usnhighpropupdate, wire::hyper);
    }
};
struct UPTODATE_CURSOR_V1 {
    GUID uuiddsa;
    uint64_t usnhighpropupdate = 0;

    static constexpr auto ndr_name = "UPTODATE_CURSOR_V1";
    static constexpr uint32_t ndr_align = 8;
    static void ndr(auto &v, auto &r) {
        v("uuiddsa", r.uuiddsa);
        v("usnhighpropupdate", r.usnhighpropupdate, wire::hyper);
    }
};
struct UPTODATE_CURSOR_V2 : UPTODATE_CURSOR_V1 {
    NTTIME timelastsyncsuccess = 0;

    static constexpr auto ndr_name = "UPTODATE_CURSOR_V2";
    static void ndr(auto &v, auto &r) {
        UPTODATE_CURSOR_V1::ndr(v, r);
        v("timelastsyncsuccess", r.timelastsyncsuccess, wire::NTTIME_1sec);
    }
};
template <class Cursor> struct UPTODATE_VECTOR {
    uint32_t dwversion = std::is_same_v<Cursor, UPTODATE_CURSOR_V1> ? 1 : 2, dwreserved1 = 0;
    uint32_t cnumcursors = 0, dwreserved2 = 0;
    std::vector<Cursor> rgcursors;

    static constexpr auto ndr_name = std::is_same_v<Cursor, UPTODATE_CURSOR_V1>
                                         ? "UPTODATE_VECTOR_V1_EXT"
                                         : "UPTODATE_VECTOR_V2_EXT";
    static constexpr uint32_t ndr_align = 8;
    static uint32_t ndr_conformance(const UPTODATE_VECTOR &r) {
        return uint32_t(r.rgcursors.size());
    }
    static void ndr(auto &v, auto &r) {
        v("dwversion", r.dwversion);
        v("dwreserved1", r.dwreserved1);
        v.computed("cnumcursors", r.cnumcursors, [&] { return r.rgcursors.size(); });
        v.range(r.cnumcursors, 0, 1048576);
        v("dwreserved2", r.dwreserved2);
        v("rgcursors", r.rgcursors, wire::array{v.pulling ? r.cnumcursors : r.rgcursors.size()});
    }
};
using UPTODATE_VECTOR_V1_EXT = UPTODATE_VECTOR<UPTODATE_CURSOR_V1>;
using UPTODATE_VECTOR_V2_EXT = UPTODATE_VECTOR<UPTODATE_CURSOR_V2>;

// ---- replies

template <class Vector> struct drsuapi_changes { // what both versions begin with
    GUID uuiddsaobjsrc, uuidinvocidsrc;
    std::optional<DSNAME> pnc;
    USN_VECTOR usnvecfrom, usnvecto;
    std::optional<Vector> puptodatevecsrc;
    SCHEMA_PREFIX_TABLE prefixtablesrc;
    uint32_t ulextendedret = 0, cnumobjects = 0, cnumbytes = 0;
    std::unique_ptr<drsuapi_DsReplicaObjectListItemEx> pobjects;
    uint32_t fmoredata = 0;

    static constexpr uint32_t ndr_align = 8;
    static void ndr(auto &v, auto &r) {
        v("uuiddsaobjsrc", r.uuiddsaobjsrc);
        v("uuidinvocidsrc", r.uuidinvocidsrc);
        v("pnc", r.pnc);
        v("usnvecfrom", r.usnvecfrom);
        v("usnvecto", r.usnvecto);
        v("puptodatevecsrc", r.puptodatevecsrc);
        v("prefixtablesrc", r.prefixtablesrc);
        v("ulextendedret", r.ulextendedret);
        v("cnumobjects", r.cnumobjects);
        v("cnumbytes", r.cnumbytes);
        v("pobjects", r.pobjects);
        v("fmoredata", r.fmoredata);
    }
};

struct drsuapi_DsGetNCChangesCtr1 : drsuapi_changes<UPTODATE_VECTOR_V1_EXT> {
    static constexpr auto ndr_name = "drsuapi_DsGetNCChangesCtr1";
};

struct REPLVALINF_V1 { // one value of an attribute that links objects
    std::optional<DSNAME> pobject;
    uint32_t attrtyp = 0;
    ATTRVAL aval;
    uint32_t fispresent = 0;
    NTTIME timecreated = 0;
    PROPERTY_META_DATA_EXT metadata;

    static constexpr auto ndr_name = "REPLVALINF_V1";
    static constexpr uint32_t ndr_align = 8;
    static void ndr(auto &v, auto &r) {
        v("pobject", r.pobject);
        v("attrtyp", r.attrtyp);
        v("aval", r.aval);
        v("fispresent", r.fispresent);
        v("timecreated", r.timecreated, wire::NTTIME_1sec);
        v("metadata", r.metadata);
    }
};

struct drsuapi_DsGetNCChangesCtr6 : drsuapi_changes<UPTODATE_VECTOR_V2_EXT> {
    uint32_t cnumncsizeobjects = 0, cnumncsizevalues = 0;
    uint32_t cnumvalues = 0;
    std::vector<REPLVALINF_V1> rgvalues;
    uint32_t dwdrserror = 0;

    static constexpr auto ndr_name = "drsuapi_DsGetNCChangesCtr6";
    static void ndr(auto &v, auto &r) {
        drsuapi_changes::ndr(v, r);
        v("cnumncsizeobjects", r.cnumncsizeobjects);
        v("cnumncsizevalues", r.cnumncsizevalues);
        v.computed("cnumvalues", r.cnumvalues, [&] { return r.rgvalues.size(); });
        v.range(r.cnumvalues, 0, 1048576);
        v("rgvalues", r.rgvalues, wire::list{r.cnumvalues});
        v("dwdrserror", r.dwdrserror);
    }
};

struct drsuapi_DsGetNCChangesCtr1TS {
    drsuapi_DsGetNCChangesCtr1 ctr1;

    static constexpr auto ndr_name = "drsuapi_DsGetNCChangesCtr1TS";
    static constexpr uint32_t ndr_align = 1;
    static void ndr(auto &v, auto &r) {
        v("ctr1", r.ctr1, wire::subcontext{NDR_TYPE_SERIALISATION});
    }
};
struct drsuapi_DsGetNCChangesCtr6TS {
    drsuapi_DsGetNCChangesCtr6 ctr6;

    static constexpr auto ndr_name = "drsuapi_DsGetNCChangesCtr6TS";
    static constexpr uint32_t ndr_align = 1;
    static void ndr(auto &v, auto &r) {
        v("ctr6", r.ctr6, wire::subcontext{NDR_TYPE_SERIALISATION});
    }
};

// ---- compressed replies. Both lengths stand before the record, so a push compresses it twice.

template <class TS, int ALGORITHM> struct drsuapi_compressed {
    uint32_t decompressed_length = 0, compressed_length = 0;
    std::optional<TS> ts;

    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        uint32_t compressed = 0;
        v.computed("decompressed_length", r.decompressed_length, [&] {
            ndr_push scratch;
            scratch.flags = v.flags() & ~NDR_USE_NDR64;
            uint32_t plain = 0; // stays 0 for a record that cannot be written: the real push fails
            auto measure = [&] { plain = wire::compressed{ALGORITHM, 0, 0}.fill(scratch, *r.ts); };
            if (r.ts && ndr_guarded(measure) == NDR_ERR_SUCCESS)
                compressed = scratch.offset;
            return plain;
        });
        v.computed("compressed_length", r.compressed_length, [&] { return compressed; });
        v("ts", r.ts, wire::compressed{ALGORITHM, r.decompressed_length, r.compressed_length});
    }
};

struct drsuapi_DsGetNCChangesMSZIPCtr1
    : drsuapi_compressed<drsuapi_DsGetNCChangesCtr1TS, DRSUAPI_COMPRESSION_TYPE_MSZIP> {
    static constexpr auto ndr_name = "drsuapi_DsGetNCChangesMSZIPCtr1";
};
struct drsuapi_DsGetNCChangesMSZIPCtr6
    : drsuapi_compressed<drsuapi_DsGetNCChangesCtr6TS, DRSUAPI_COMPRESSION_TYPE_MSZIP> {
    static constexpr auto ndr_name = "drsuapi_DsGetNCChangesMSZIPCtr6";
};
struct drsuapi_DsGetNCChangesXPRESSCtr1
    : drsuapi_compressed<drsuapi_DsGetNCChangesCtr1TS, DRSUAPI_COMPRESSION_TYPE_XPRESS> {
    static constexpr auto ndr_name = "drsuapi_DsGetNCChangesXPRESSCtr1";
};
struct drsuapi_DsGetNCChangesXPRESSCtr6
    : drsuapi_compressed<drsuapi_DsGetNCChangesCtr6TS, DRSUAPI_COMPRESSION_TYPE_XPRESS> {
    static constexpr auto ndr_name = "drsuapi_DsGetNCChangesXPRESSCtr6";
};

struct drsuapi_DsGetNCChangesCompressedCtr { // level: algorithm << 16 | version of the reply
    drsuapi_DsGetNCChangesMSZIPCtr1 mszip1;
    drsuapi_DsGetNCChangesMSZIPCtr6 mszip6;
    drsuapi_DsGetNCChangesXPRESSCtr1 xpress1;
    drsuapi_DsGetNCChangesXPRESSCtr6 xpress6;

    static constexpr auto ndr_name = "drsuapi_DsGetNCChangesCompressedCtr";
    static constexpr uint32_t ndr_align = 5;
    static constexpr std::nullptr_t ndr_level = nullptr;
    static void ndr(auto &v, auto &r, uint32_t level) {
        switch (level) {
        case 0x00020001:
            return v("mszip1", r.mszip1);
        case 0x00020006:
            return v("mszip6", r.mszip6);
        case 0x00030001:
            return v("xpress1", r.xpress1);
        case 0x00030006:
            return v("xpress6", r.xpress6);
        default:
            return v.bad_level(level);
        }
    }
};

#define NDR_DRSUAPI_RECORDS(X)                                                                     \
    X(drsuapi_DsReplicaOID)                                                                        \
    X(drsuapi_DsReplicaObjectIdentifier3)                                                          \
    X(drsuapi_DsReplicaObjectIdentifier3Binary)                                                    \
    X(drsuapi_DsReplicaObject)                                                                     \
    X(drsuapi_DsReplicaMetaDataCtr)                                                                \
    X(drsuapi_DsGetNCChangesCtr1)                                                                  \
    X(drsuapi_DsGetNCChangesCtr6)                                                                  \
    X(drsuapi_DsGetNCChangesCtr1TS)                                                                \
    X(drsuapi_DsGetNCChangesCtr6TS)                                                                \
    X(drsuapi_DsGetNCChangesMSZIPCtr1)                                                             \
    X(drsuapi_DsGetNCChangesMSZIPCtr6)                                                             \
    X(drsuapi_DsGetNCChangesXPRESSCtr1)                                                            \
    X(drsuapi_DsGetNCChangesXPRESSCtr6)
NDR_DRSUAPI_RECORDS(NDR_PUBLIC)
NDR_PUBLIC_FUNCTIONS(drsuapi_DsReplicaObjectListItem)
NDR_PUBLIC_FUNCTIONS(drsuapi_DsReplicaObjectListItemEx)
NDR_PUBLIC_UNION(drsuapi_DsGetNCChangesCompressedCtr)
