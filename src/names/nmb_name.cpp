#include "names/nmb_name.h"

#include "base/debug.h"
#include "config/util_names.h"
#include "text/charcnv.h"
#include "text/push_pull.h"
#include "text/util_str.h"

#include <algorithm>

nmb_name make_nmb_name(std::string_view name, int type) {
    nmb_name made;
    char text[63];
    made.name.assign(text, push_ascii(text, name.substr(0, 255), 15, STRFLAG_UPPER));
    made.scope.assign(text, push_ascii(text, global_scope(), sizeof text, 0));
    made.name_type = uint8_t(type);
    return made;
}

bool nmb_name_equal(const nmb_name &a, const nmb_name &b) {
    const auto equal = [](const std::string &one, const std::string &other) {
        std::string left, right;
        return one == other || (pull_ascii_hmem(left, one) && pull_ascii_hmem(right, other) &&
                                strequal(left, right));
    };
    return a.name_type == b.name_type && equal(a.name, b.name) && equal(a.scope, b.scope);
}

std::string nmb_namestr(const nmb_name &name) {
    return format_string("%s<%02x>", name.name.c_str(), name.name_type) +
           (name.scope.empty() ? "" : "." + name.scope);
}

std::array<uint8_t, 16> put_name(std::string_view name, char pad, uint8_t type) {
    std::array<uint8_t, 16> bytes;
    bytes.fill(uint8_t(pad));
    std::ranges::copy(name.substr(0, 15), bytes.begin());
    bytes.back() = type;
    return bytes;
}

std::string nmb_trimmed(std::string name) {
    name.resize(std::min(name.find('\0'), name.size()));
    name.resize(name.find_last_not_of(' ') + 1);
    return name;
}

std::string nmb_letters(std::span<const uint8_t> bytes) {
    return hex_text(bytes, "ABCDEFGHIJKLMNOP");
}

std::optional<std::string> nmb_letters_decode(std::string_view letters) {
    const auto is_letter = [](char c) { return c >= 'A' && c <= 'P'; };
    if (letters.size() % 2 || letters.size() > 32 || !std::ranges::all_of(letters, is_letter))
        return {};
    std::string bytes;
    for (size_t i = 0; i < letters.size(); i += 2)
        bytes += char((letters[i] - 'A') << 4 | (letters[i + 1] - 'A'));
    return bytes;
}

DATA_BLOB nmb_name_wire(const nmb_name &name) {
    DATA_BLOB wire;
    const auto add_label = [&](std::string_view label) {
        wire.push_back(uint8_t(label.size()));
        data_blob_append(wire, bytes_of(label));
    };
    add_label(nmb_letters(put_name(name.name, name.name == "*" ? '\0' : ' ', name.name_type)));
    const std::string_view scope = std::string_view(name.scope).substr(0, 63);
    for (size_t start = 0; start < scope.size();) {
        const size_t end = std::min(scope.find('.', start), scope.size());
        if (end > start) // an empty label would end the name
            add_label(scope.substr(start, end - start));
        start = end + 1;
    }
    wire.push_back(0);
    return wire;
}

DATA_BLOB name_mangle(const nmb_name &name) {
    return nmb_name_wire({name.name, name.scope, name.name == "*" ? uint8_t(0) : name.name_type});
}

DATA_BLOB name_mangle(std::string_view name, int type) {
    return name_mangle(make_nmb_name(name, type));
}

static bool is_pointer(uint8_t byte) { return (byte & 0xC0) == 0xC0; }

int name_len(std::span<const uint8_t> packet) {
    if (packet.size() >= 2 && is_pointer(packet[0]))
        return 2;
    size_t place = 0;
    while (place < packet.size() && packet[place] != 0)
        place += packet[place] + 1;
    return place < packet.size() ? int(place) + 1 : -1;
}

int name_extract(std::span<const uint8_t> packet, size_t offset, std::string &name) {
    name.clear();
    size_t place = offset;
    if (place < packet.size() && is_pointer(packet[place])) {
        if (packet.size() - place < 2)
            return -1;
        place = get_be16(&packet[place]) & 0x3FFF;
    }
    if (place >= packet.size() || packet[place] > packet.size() - place - 1)
        return -1;
    const auto label = packet.subspan(place + 1, packet[place]);
    const std::string letters(label.begin(), label.end());
    if (place != offset)
        DEBUG(5, "name ptr to pos %d from %d is %s\n", int(place), int(offset), letters.c_str());
    const auto bytes = nmb_letters_decode(letters);
    if (!bytes || bytes->empty())
        return 0;
    pull_ascii_hmem(name, std::string_view(*bytes).substr(0, 15));
    return bytes->size() == 16 ? uint8_t(bytes->back()) : 0;
}
