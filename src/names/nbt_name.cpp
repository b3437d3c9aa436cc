#include "names/nbt_name.h"

#include "base/format.h"
#include "evhub/util_addr.h"
#include "names/nmb_name.h"
#include "ndr/ndr_error.h"
#include "text/charcnv.h"

#include <algorithm>
#include <cctype>
#include <cstring>

NDR_BODY(nbt_res_rec)

// ---- names in the DNS manner

ndr_error_code ndr_push_nbt_string(ndr_push &ndr, int pass, const std::string &text) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    for (std::string rest = text; !rest.empty();) {
        if (const auto known = ndr.written_names.find(rest); known != ndr.written_names.end()) {
            const uint32_t offset = known->second;
            if (offset > 0x3FFF)
                return ndr_push_error(ndr, NDR_ERR_STRING,
                                      "offset for nbt string label pointer %u[%08X] > 0x00003FFF",
                                      offset, offset);
            const uint8_t pointer[] = {uint8_t(0xC0 | offset >> 8), uint8_t(offset)};
            return ndr_push_bytes(ndr, pointer, sizeof pointer);
        }
        const size_t length = std::min(rest.find('.'), rest.size());
        if (length >= 0x3F)
            return ndr_push_error(ndr, NDR_ERR_STRING, "component length %u[%08X] > 0x00003F",
                                  unsigned(length), unsigned(length));
        if (length == 0) // it would end the name
            return ndr_push_error(ndr, NDR_ERR_STRING, "empty component in '%s'", text.c_str());
        ndr.written_names.emplace(rest, ndr.offset);
        NDR_CHECK(ndr_push_uint8(ndr, pass, uint8_t(length)));
        NDR_CHECK(ndr_push_bytes(ndr, rest.data(), length));
        rest.erase(0, length + 1);
    }
    return ndr_push_uint8(ndr, pass, 0);
}

// Reads the label at an offset, which moves behind it, through up to four pointers. An empty one
// ends the name. `reached` is the largest offset that was seen.
static bool pull_label(std::span<const uint8_t> data, size_t &offset, size_t &reached,
                       std::string_view &label) {
    for (int pointers = 0; pointers < 5 && offset < data.size(); pointers++) {
        const uint8_t length = data[offset];
        if ((length & 0xC0) != 0xC0) {
            if (length & 0xC0 || data.size() - offset - 1 < length)
                return false;
            label = {reinterpret_cast<const char *>(&data[offset]) + 1, length};
            offset += length + 1u;
            reached = std::max(reached, offset);
            return true;
        }
        if (data.size() - offset < 2)
            return false;
        reached = std::max(reached, offset + 2);
        offset = get_be16(&data[offset]) & 0x3FFF;
        reached = std::max(reached, offset);
    }
    return false;
}

ndr_error_code ndr_pull_nbt_string(ndr_pull &ndr, int pass, std::string &text) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    text.clear();
    size_t offset = ndr.offset, reached = offset;
    for (int labels = 0;; labels++) {
        std::string_view label;
        if (!pull_label(ndr.data, offset, reached, label))
            return ndr_pull_error(ndr, NDR_ERR_STRING, "BAD NBT NAME component");
        if (label.empty())
            break;
        if (labels == 9)
            return ndr_pull_error(ndr, NDR_ERR_STRING, "BAD NBT NAME too many components");
        text += (labels ? "." : "") + std::string(label);
    }
    return ndr_pull_advance(ndr, reached - ndr.offset);
}

void ndr_print_nbt_string(ndr_print &ndr, const char *name, const std::string &text) {
    ndr_print_string(ndr, name, text);
}

// ---- NetBIOS names

ndr_error_code ndr_push_nbt_name(ndr_push &ndr, int pass, const nbt_name &value) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    if (value.name.size() > 15)
        return ndr_push_error(ndr, NDR_ERR_STRING, "nbt_name longer as 15 chars: %s",
                              value.name.c_str());
    std::string text =
        nmb_letters(put_name(value.name, value.name == "*" ? '\0' : ' ', value.type));
    if (value.scope && !value.scope->empty())
        text += "." + *value.scope;
    return ndr_push_nbt_string(ndr, pass, text);
}

ndr_error_code ndr_pull_nbt_name(ndr_pull &ndr, int pass, nbt_name &value) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    value = {};
    std::string text;
    NDR_CHECK(ndr_pull_nbt_string(ndr, pass, text));
    if (const size_t dot = text.find('.'); dot != text.npos) {
        value.scope = text.substr(dot + 1);
        text.resize(dot);
    }
    if (text.size() > 32)
        return ndr_pull_error(ndr, NDR_ERR_STRING, "NBT NAME cname > 32");
    auto bytes = nmb_letters_decode(text);
    if (!bytes)
        return ndr_pull_error(ndr, NDR_ERR_STRING, "NBT NAME failed to decompress");
    if (bytes->size() == 16) {
        value.type = uint8_t(bytes->back());
        bytes->pop_back();
    }
    value.name = nmb_trimmed(*bytes);
    return NDR_ERR_SUCCESS;
}

void ndr_print_nbt_name(ndr_print &ndr, const char *name, const nbt_name &value) {
    ndr_print_string(ndr, name, nbt_name_string(value));
}

// ---- as WINS servers replicate them: length, 15 bytes, type, scope, a zero

static void exchange_type(std::span<uint8_t> bytes) { std::swap(bytes[0], bytes[15]); }

ndr_error_code ndr_push_wrepl_nbt_name(ndr_push &ndr, int pass, const nbt_name &value) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    const std::string scope = value.scope.value_or("");
    if (value.name.size() > 15)
        return ndr_push_error(ndr, NDR_ERR_STRING, "wrepl_nbt_name longer as 15 chars: %s",
                              value.name.c_str());
    if (scope.size() > 238)
        return ndr_push_error(ndr, NDR_ERR_STRING, "wrepl_nbt_name scope longer as 238 chars: %s",
                              scope.c_str());
    const auto name = put_name(value.name, ' ', value.type);
    DATA_BLOB bytes(name.begin(), name.end());
    if (value.type == NBT_NAME_PDC)
        exchange_type(bytes);
    data_blob_append(bytes, bytes_of(scope));
    bytes.push_back(0);
    return ndr_push_DATA_BLOB(ndr, pass, bytes);
}

ndr_error_code ndr_pull_wrepl_nbt_name(ndr_pull &ndr, int pass, nbt_name &value) {
    if (!(pass & NDR_DO_SCALARS))
        return NDR_ERR_SUCCESS;
    value = {};
    DATA_BLOB bytes;
    NDR_CHECK(ndr_pull_DATA_BLOB(ndr, pass, bytes));
    if (bytes.empty() || bytes.size() > 255)
        return ndr_pull_error(ndr, NDR_ERR_RANGE, "value out of range");
    if (bytes[0] == NBT_NAME_PDC && bytes.size() >= 16)
        exchange_type(bytes);
    const std::string text(bytes.begin(), bytes.end());
    if (text.size() < 17) {
        value.name = text.substr(0, text.find('\0'));
        return NDR_ERR_SUCCESS;
    }
    value.type = bytes[15];
    value.name = nmb_trimmed(text.substr(0, 15));
    if (text.size() > 17)
        value.scope = text.c_str() + 16;
    return NDR_ERR_SUCCESS;
}

void ndr_print_wrepl_nbt_name(ndr_print &ndr, const char *name, const nbt_name &value) {
    ndr_print_nbt_name(ndr, name, value);
}

// ---- helpers

NTSTATUS nbt_name_to_blob(DATA_BLOB &blob, const nbt_name &name) {
    return ndr_map_error2ntstatus(ndr_push_struct_blob(blob, name, ndr_push_nbt_name));
}

NTSTATUS nbt_name_from_blob(std::span<const uint8_t> blob, nbt_name &name) {
    return ndr_map_error2ntstatus(ndr_pull_struct_blob(blob, name, ndr_pull_nbt_name));
}

static std::string escaped(std::string_view text) {
    std::string out;
    for (unsigned char c : text)
        if (c < 0x80 && (isalnum(c) || (c && strchr("_-.$@ ", c))))
            out += char(c);
        else
            out += format_string("%%%02x", c);
    return out;
}

std::string nbt_name_string(const nbt_name &name) {
    return escaped(name.name) + format_string("<%02x>", name.type) +
           (name.scope ? "-" + escaped(*name.scope) : "");
}

void nbt_choose_called_name(nbt_name &called, const std::optional<std::string> &host,
                            uint8_t type) {
    called = {"*SMBSERVER", {}, type};
    if (!host || is_ipaddress(*host))
        return;
    const std::string name = host->size() <= 15 ? *host : host->substr(0, host->find('.'));
    if (name.size() <= 15)
        called.name = strupper_hmem(name);
}
