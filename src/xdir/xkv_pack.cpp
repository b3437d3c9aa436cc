// Records as bytes. Numbers have 32 bits, the least significant byte first:
//
//   format, number of elements, DN and zero byte, elements
//   element: name and zero byte, number of values, values
//   value: length, bytes, zero byte
#include "base/bytes.h"
#include "xdir/xkv.h"

#include <cerrno>
#include <cstring>

static constexpr uint32_t format_with_dn = 0x26011967;
static constexpr uint32_t format_without_dn = 0x26011966; // read, never written

// Names end at their zero byte in the file, so they can hold none.
static bool is_name(const std::string &text) { return text.find('\0') == text.npos; }

int xkv_pack_data(const xdir_message &msg, DATA_BLOB &data) {
    auto dn = msg.dn ? xdir_dn_linearize(*msg.dn) : std::nullopt;
    bool sound = dn && is_name(*dn);
    size_t size = 8 + dn.value_or("").size() + 1;
    std::vector<const xdir_message_element *> elements;
    for (const xdir_message_element &element : msg.elements) {
        if (element.values.empty() || xdir_attr_dn(element.name) == 0)
            continue; // the DN stands in front
        elements.push_back(&element);
        sound = sound && is_name(element.name);
        size += element.name.size() + 5;
        for (const xdir_val &value : element.values)
            size += value.size() + 5;
    }
    if (!sound) {
        errno = ENOMEM;
        return -1;
    }
    data.clear();
    data.reserve(size);
    auto put_number = [&](size_t number) {
        data.resize(data.size() + 4);
        put_le32(&data.back() - 3, uint32_t(number));
    };
    auto put_text = [&](const std::string &text) { // its zero byte follows
        data.insert(data.end(), text.c_str(), text.c_str() + text.size() + 1);
    };
    put_number(format_with_dn);
    put_number(elements.size());
    put_text(*dn);
    for (const xdir_message_element *element : elements) {
        put_text(element->name);
        put_number(element->values.size());
        for (const xdir_val &value : element->values) {
            put_number(value.size());
            put_text(value);
        }
    }
    return 0;
}

namespace {

// Every read fails once the bytes do not suffice.
struct reader {
    std::span<const uint8_t> left;

    bool number(uint32_t &value) {
        if (left.size() < 4)
            return false;
        value = get_le32(left.data());
        left = left.subspan(4);
        return true;
    }
    bool text(std::string &value) {
        auto *end = static_cast<const uint8_t *>(memchr(left.data(), 0, left.size()));
        return end && bytes(value, size_t(end - left.data()));
    }
    bool bytes(std::string &value, size_t size) { // and a zero byte, which is not looked at
        if (size >= left.size())
            return false;
        value.assign(reinterpret_cast<const char *>(left.data()), size);
        left = left.subspan(size + 1);
        return true;
    }
};

} // namespace

static bool unpack(reader &in, xdir_message &msg) {
    uint32_t format, count;
    if (!in.number(format) || !in.number(count))
        return false;
    if (format == format_with_dn) {
        std::string dn;
        if (!in.text(dn) || !(msg.dn = xdir_dn_explode(dn)))
            return false;
    } else if (format != format_without_dn) {
        return false;
    }
    if (count == 0) // whatever follows
        in.left = {};
    if (count > in.left.size() / 6)
        return false;
    for (; count > 0; --count) {
        xdir_message_element &element = msg.elements.emplace_back();
        uint32_t values, size;
        if (in.left.size() < 10 || !in.text(element.name) || !in.number(values) ||
            values > in.left.size() / 5)
            return false;
        for (element.values.resize(values); xdir_val & value : element.values)
            if (!in.number(size) || !in.bytes(value, size))
                return false;
    }
    return true;
}

int xkv_unpack_data(xdir_context &context, std::span<const uint8_t> data, xdir_message &msg) {
    msg = {};
    reader in{data};
    if (!unpack(in, msg)) {
        msg.elements.clear();
        errno = EIO;
        return -1;
    }
    if (!in.left.empty())
        xdir_debug(context, 1, "Error: %d bytes unread in xkv_unpack_data\n", int(in.left.size()));
    return 0;
}
