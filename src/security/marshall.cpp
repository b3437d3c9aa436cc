#include "base/bytes.h"
#include "base/debug.h"
#include "security/secdesc.h"
#include "security/util_sid.h"
#include <algorithm>

// All numbers have their lowest byte first; all sizes are multiples of 4.

namespace {

void put16(DATA_BLOB &out, size_t value) {
    out.resize(out.size() + 2);
    put_le16(&out.end()[-2], uint16_t(value));
}
void put32(DATA_BLOB &out, size_t value) {
    out.resize(out.size() + 4);
    put_le32(&out.end()[-4], uint32_t(value));
}

void put(DATA_BLOB &out, const dom_sid &sid) {
    size_t start = out.size();
    out.resize(start + ndr_size_dom_sid(sid));
    sid_linearize(std::span(out).subspan(start), sid);
}

void put(DATA_BLOB &out, const security_ace &ace) {
    out.insert(out.end(), {ace.type, ace.flags});
    put16(out, ndr_size_security_ace(ace));
    put32(out, ace.access_mask);
    if (sec_ace_object(ace.type)) {
        put32(out, ace.object.flags);
        auto put_guid = [&](uint32_t present, const GUID &guid) {
            flat_guid flat = smb_uuid_pack(guid);
            if (ace.object.flags & present)
                out.insert(out.end(), flat.begin(), flat.end());
        };
        put_guid(SEC_ACE_OBJECT_TYPE_PRESENT, ace.object.type);
        put_guid(SEC_ACE_INHERITED_OBJECT_TYPE_PRESENT, ace.object.inherited_type);
    }
    put(out, ace.trustee);
}

void put(DATA_BLOB &out, const security_acl &acl) {
    out.insert(out.end(), {acl.revision, 0});
    put16(out, ndr_size_security_acl(acl));
    put32(out, acl.aces.size());
    for (const security_ace &ace : acl.aces)
        put(out, ace);
}

// Takes bytes from the front; throws when there are too few.
struct reader {
    struct too_short {};
    std::span<const uint8_t> data;

    std::span<const uint8_t> take(size_t size) {
        if (size > data.size())
            throw too_short();
        auto taken = data.first(size);
        data = data.subspan(size);
        return taken;
    }
    uint8_t u8() { return take(1)[0]; }
    uint16_t u16() { return get_le16(take(2).data()); }
    uint32_t u32() { return get_le32(take(4).data()); }
};

void get(reader &in, dom_sid &sid) {
    if (!sid_parse(in.data, sid))
        throw reader::too_short();
    in.take(ndr_size_dom_sid(sid));
}

void get(reader &in, security_ace &ace) {
    size_t start = in.data.size();
    ace.type = in.u8();
    ace.flags = in.u8();
    ace.size = in.u16();
    ace.access_mask = in.u32();
    if (sec_ace_object(ace.type)) {
        ace.object.flags = in.u32();
        if (ace.object.flags & SEC_ACE_OBJECT_TYPE_PRESENT)
            ace.object.type = smb_uuid_unpack(in.take(16).first<16>());
        if (ace.object.flags & SEC_ACE_INHERITED_OBJECT_TYPE_PRESENT)
            ace.object.inherited_type = smb_uuid_unpack(in.take(16).first<16>());
    }
    get(in, ace.trustee);
    size_t used = start - in.data.size();
    if (ace.size < used)
        throw reader::too_short();
    in.take(ace.size - used); // bytes that a later version may add
}

void get(reader &in, security_acl &acl) {
    acl.revision = in.u8();
    in.u8();
    acl.size = in.u16();
    acl.num_aces = in.u32();
    for (uint32_t i = 0; i < acl.num_aces; i++) // ends with the data at the latest
        get(in, acl.aces.emplace_back());
}

void get(reader in, security_descriptor &sd) {
    auto whole = in.data;
    sd = {};
    sd.revision = in.u8();
    in.u8();
    sd.type = in.u16();
    auto get_part = [&](auto &part) {
        uint32_t offset = in.u32();
        if (!offset)
            return;
        reader target{whole};
        target.take(offset);
        get(target, part.emplace());
    };
    get_part(sd.owner_sid);
    get_part(sd.group_sid);
    get_part(sd.sacl);
    get_part(sd.dacl);
}

template <class Record>
NTSTATUS unmarshall(const char *name, std::span<const uint8_t> data, Record &record) {
    if (data.empty())
        return NT_STATUS_INVALID_PARAMETER;
    try {
        get(reader{data}, record);
        return NT_STATUS_OK;
    } catch (reader::too_short) {
        DEBUG(0, "ndr_pull_%s failed: NDR_ERR_BUFSIZE\n", name);
        return NT_STATUS_BUFFER_TOO_SMALL;
    }
}

void get(reader in, sec_desc_buf &buf) {
    buf = {};
    buf.sd_size = in.u32();
    if (in.u32()) // is there a descriptor?
        get(reader{in.take(in.u32())}, buf.sd.emplace());
}

} // namespace

NTSTATUS marshall_sec_desc(const security_descriptor &sd, DATA_BLOB &data) {
    data = {sd.revision, 0};
    put16(data, sd.type);
    data.resize(20); // four offsets, 0 for a part that is missing
    size_t place = 4;
    auto put_part = [&](const auto &part) {
        if (part) {
            put_le32(&data[place], uint32_t(data.size()));
            put(data, *part);
        }
        place += 4;
    };
    put_part(sd.owner_sid);
    put_part(sd.group_sid);
    put_part(sd.sacl);
    put_part(sd.dacl);
    return NT_STATUS_OK;
}

NTSTATUS marshall_sec_desc_buf(const sec_desc_buf &buf, DATA_BLOB &data) {
    data.clear();
    DATA_BLOB sd;
    NTSTATUS status = buf.sd ? marshall_sec_desc(*buf.sd, sd) : NT_STATUS_OK;
    put32(data, sd.size());
    put32(data, buf.sd ? 0x00020000 : 0);
    if (buf.sd) {
        put32(data, sd.size());
        data.insert(data.end(), sd.begin(), sd.end());
    }
    return status;
}

NTSTATUS unmarshall_sec_desc(std::span<const uint8_t> data, security_descriptor &sd) {
    return unmarshall("security_descriptor", data, sd);
}

NTSTATUS unmarshall_sec_desc_buf(std::span<const uint8_t> data, sec_desc_buf &buf) {
    return unmarshall("sec_desc_buf", data, buf);
}
