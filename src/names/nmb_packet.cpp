#include "names/nmb_packet.h"

#include "base/debug.h"
#include "evhub/socket_names.h"

#include <algorithm>
#include <cstring>

constexpr size_t max_data = 576; // of a record or a datagram

// ---- reading

namespace {

struct reader {
    std::span<const uint8_t> packet;
    size_t place = 0;

    size_t left() const { return packet.size() - place; }
    const uint8_t *take(size_t size) { // null: there is less
        if (left() < size)
            return nullptr;
        place += size;
        return packet.data() + place - size;
    }
};

bool is_pointer(uint8_t byte) { return (byte & 0xC0) == 0xC0; }

} // namespace

// Follows the pointers at a place, of which there may be ten in a row; two bytes are there.
static bool follow_pointers(std::span<const uint8_t> packet, size_t &place) {
    for (int pointers = 0; is_pointer(packet[place]); pointers++) {
        place = get_be16(&packet[place]) & 0x3FFF;
        if (pointers == 10 || place + 2 > packet.size())
            return false;
    }
    return true;
}

// The label at a place and, behind it, at least one more byte.
static std::optional<std::string_view> read_label(std::span<const uint8_t> packet, size_t &place) {
    const size_t length = packet[place];
    if (length == 0 || length >= 64 || place + length + 2 > packet.size())
        return {};
    const std::string_view label(reinterpret_cast<const char *>(&packet[place + 1]), length);
    place += length + 1;
    return label;
}

static bool set_name(nmb_name &name, std::string_view letters) {
    auto bytes = nmb_letters_decode(letters);
    if (!bytes)
        return false;
    if (bytes->size() == 16) {
        name.name_type = uint8_t(bytes->back());
        bytes->pop_back();
        bytes->resize(std::max<size_t>(bytes->find_last_not_of(' ') + 1, 1));
    }
    name.name = bytes->substr(0, bytes->find('\0'));
    return true;
}

static bool read_name(reader &in, nmb_name &name) {
    name = {};
    if (in.left() < 2)
        return false;
    const auto packet = in.packet;
    size_t place = in.place, end = 0; // end: behind the first pointer, which ends the name here
    const auto follow = [&] {
        if (is_pointer(packet[place]) && end == 0)
            end = place + 2;
        return follow_pointers(packet, place);
    };
    if (!follow())
        return false;
    auto label = read_label(packet, place);
    if (!label || !set_name(name, *label))
        return false;
    std::string scope;
    for (int labels = 0; packet[place] != 0; labels++) {
        if (labels == 10 || (is_pointer(packet[place]) && place + 2 > packet.size()) || !follow())
            return false;
        label = read_label(packet, place);
        if (!label)
            return false;
        scope += (scope.empty() ? "" : ".") + std::string(*label);
        if (scope.size() > 63)
            return false;
    }
    name.scope = scope;
    in.place = end ? end : place + 1;
    return true;
}

static bool read_records(reader &in, unsigned count, std::vector<nmb_record> &records) {
    while (count-- > 0) {
        nmb_record record;
        const uint8_t *head = read_name(in, record.rr_name) ? in.take(10) : nullptr;
        if (!head)
            return false;
        record.rr_type = get_be16(head);
        record.rr_class = get_be16(head + 2);
        record.ttl = get_be32(head + 4);
        const size_t length = get_be16(head + 8);
        const uint8_t *data = length <= max_data ? in.take(length) : nullptr;
        if (!data)
            return false;
        record.rdata.assign(data, data + length);
        records.push_back(std::move(record));
    }
    return true;
}

static bool parse_nmb(reader in, nmb_packet &nmb) {
    const uint8_t *head = in.take(12);
    if (!head)
        return false;
    nmb.name_trn_id = get_be16(head);
    DEBUG(10, "parse_nmb: packet id = %d\n", nmb.name_trn_id);
    nmb.response = head[2] & 0x80;
    nmb.opcode = head[2] >> 3 & 0xF;
    nmb.auth = head[2] & 4;
    nmb.trunc = head[2] & 2;
    nmb.rec_des = head[2] & 1;
    nmb.rec_avail = head[3] & 0x80;
    nmb.bcast = head[3] & 0x10;
    nmb.rcode = head[3] & 0xF;
    nmb.qdcount = get_be16(head + 4);
    if (nmb.qdcount) {
        const uint8_t *question = read_name(in, nmb.q_name) ? in.take(4) : nullptr;
        if (!question)
            return false;
        nmb.q_type = get_be16(question);
        nmb.q_class = get_be16(question + 2);
    }
    return read_records(in, get_be16(head + 6), nmb.answers) &&
           read_records(in, get_be16(head + 8), nmb.nsrecs) &&
           read_records(in, get_be16(head + 10), nmb.additional);
}

static bool has_names(const dgram_packet &dgram) {
    return dgram.msg_type >= 0x10 && dgram.msg_type <= 0x12;
}

static bool parse_dgram(reader in, dgram_packet &dgram) {
    const uint8_t *head = in.take(14);
    if (!head)
        return false;
    dgram.msg_type = head[0];
    dgram.node_type = head[1] >> 2 & 3;
    dgram.first = head[1] & 2;
    dgram.more = head[1] & 1;
    dgram.dgm_id = get_be16(head + 2);
    memcpy(&dgram.source_ip, head + 4, 4);
    dgram.source_port = get_be16(head + 8);
    dgram.dgm_length = get_be16(head + 10);
    dgram.packet_offset = get_be16(head + 12);
    if (has_names(dgram))
        for (nmb_name *name : {&dgram.source_name, &dgram.dest_name})
            if (!read_name(in, *name))
                *name = {}; // it takes no room, then
    if (in.left() == 0 || in.left() > max_data)
        return false;
    const auto data = in.packet.subspan(in.place);
    dgram.data.assign(data.begin(), data.end());
    if (data.size() > max_data - 2) {
        log_assertion(DEBUG_ALL, "dgram->datasize <= sizeof(dgram->data)-2");
        std::fill(dgram.data.begin() + max_data - 2, dgram.data.end(), 0);
    }
    return true;
}

std::optional<packet_record> parse_packet(std::span<const uint8_t> buffer, int packet_type,
                                          in_addr ip, uint16_t port) {
    packet_record packet;
    packet.ip = ip;
    packet.port = port;
    packet.timestamp = time(nullptr);
    if (packet_type == NMB_PACKET && parse_nmb({buffer}, packet.body.emplace<nmb_packet>()))
        return packet;
    if (packet_type == DGRAM_PACKET && parse_dgram({buffer}, packet.body.emplace<dgram_packet>()))
        return packet;
    return {};
}

// ---- writing

static void add_be16(DATA_BLOB &out, uint16_t value) {
    out.resize(out.size() + 2);
    put_be16(&out[out.size() - 2], value);
}

static void add_be32(DATA_BLOB &out, uint32_t value) {
    add_be16(out, uint16_t(value >> 16));
    add_be16(out, uint16_t(value));
}

static void add_record(DATA_BLOB &out, const nmb_record &record, const DATA_BLOB &name) {
    data_blob_append(out, name);
    add_be16(out, record.rr_type);
    add_be16(out, record.rr_class);
    add_be32(out, record.ttl);
    add_be16(out, uint16_t(record.rdata.size()));
    data_blob_append(out, record.rdata);
}

static DATA_BLOB build_nmb(const nmb_packet &nmb) {
    DATA_BLOB out;
    add_be16(out, nmb.name_trn_id);
    out.push_back(uint8_t(nmb.response << 7 | (nmb.opcode & 0xF) << 3 |
                          (nmb.response && nmb.auth) << 2 | nmb.trunc << 1 | nmb.rec_des));
    out.push_back(
        uint8_t((nmb.response && nmb.rec_avail) << 7 | nmb.bcast << 4 | (nmb.rcode & 0xF)));
    add_be16(out, nmb.qdcount);
    for (const auto *records : {&nmb.answers, &nmb.nsrecs, &nmb.additional})
        add_be16(out, uint16_t(records->size()));
    if (nmb.qdcount) {
        data_blob_append(out, nmb_name_wire(nmb.q_name));
        add_be16(out, nmb.q_type);
        add_be16(out, nmb.q_class);
    }
    for (const auto *records : {&nmb.answers, &nmb.nsrecs})
        for (const nmb_record &record : *records)
            add_record(out, record, nmb_name_wire(record.rr_name));
    // Registrations and their like add a record for the name in the question.
    const bool about_question = !nmb.response && nmb.qdcount && nmb.additional.size() == 1 &&
                                std::ranges::count(std::array{5, 6, 8, 9, 15}, nmb.opcode);
    for (const nmb_record &record : nmb.additional)
        add_record(out, record,
                   about_question ? DATA_BLOB{0xC0, 12} : nmb_name_wire(record.rr_name));
    return out;
}

static DATA_BLOB build_dgram(const dgram_packet &dgram) {
    DATA_BLOB out{dgram.msg_type,
                  uint8_t((dgram.node_type & 3) << 2 | dgram.first << 1 | uint8_t(dgram.more))};
    add_be16(out, dgram.dgm_id);
    add_be32(out, ntohl(dgram.source_ip.s_addr));
    add_be16(out, dgram.source_port);
    add_be16(out, 0); // the length, below
    add_be16(out, dgram.packet_offset);
    if (has_names(dgram))
        for (const nmb_name *name : {&dgram.source_name, &dgram.dest_name})
            data_blob_append(out, nmb_name_wire(*name));
    data_blob_append(out, dgram.data);
    put_be16(&out[10], uint16_t(out.size() - 14));
    return out;
}

DATA_BLOB build_packet(const packet_record &packet, size_t limit) {
    if (packet.packet_type() == DGRAM_PACKET)
        return build_dgram(packet.dgram());
    DATA_BLOB out = build_nmb(packet.nmb());
    return limit && out.size() > limit ? DATA_BLOB() : out;
}

// ---- the rest

bool match_mailslot_name(const dgram_packet &packet, std::string_view mailslot) {
    const DATA_BLOB &data = packet.data; // an SMB transaction request
    if (data.size() <= 32)
        return false;
    const size_t start = 35 + 2 * data[32], end = start + mailslot.size();
    return end < data.size() && data[end] == 0 &&
           std::ranges::equal(bytes_of(mailslot), std::span(data).subspan(start, mailslot.size()));
}

static const char *opcode_name(int opcode) {
    static constexpr struct {
        int opcode;
        const char *name;
    } names[] = {{0, "Query"},
                 {5, "Registration"},
                 {6, "Release"},
                 {7, "WACK"},
                 {8, "Refresh"},
                 {9, "Refresh(altcode)"},
                 {15, "Multi-homed Registration"}};
    const auto found = std::ranges::find(names, opcode, [](const auto &one) { return one.opcode; });
    return found == std::end(names) ? "<unknown opcode>" : found->name;
}

static void debug_nmb_records(const std::vector<nmb_record> &records, const char *title) {
    for (const nmb_record &record : records) {
        DEBUG_MORE(4, "    %s: nmb_name=%s rr_type=%d rr_class=%d ttl=%d\n", title,
                   nmb_namestr(record.rr_name).c_str(), record.rr_type, record.rr_class,
                   int(record.ttl));
        for (size_t row = 0; row < record.rdata.size(); row += 16) {
            const auto bytes = std::span(record.rdata)
                                   .subspan(row, std::min(record.rdata.size() - row, size_t{16}));
            std::string text(bytes.begin(), bytes.end());
            for (char &c : text)
                if (uint8_t(c) < 32 || uint8_t(c) > 127)
                    c = '.';
            DEBUG_MORE(4, "    %s %3x char %s   hex %s\n", title, unsigned(row), text.c_str(),
                       hex_text(bytes).c_str());
        }
    }
}

void debug_nmb_packet(const packet_record &packet) {
    if (!debug_enabled(DEBUG_ALL, 4))
        return;
    const nmb_packet &nmb = packet.nmb();
    const auto yes = [](bool flag) { return flag ? "Yes" : "No"; };
    DEBUG(4, "nmb packet from %s(%d) header: id=%d opcode=%s(%d) response=%s\n",
          print_in_addr(packet.ip).c_str(), packet.port, nmb.name_trn_id, opcode_name(nmb.opcode),
          nmb.opcode, yes(nmb.response));
    DEBUG_MORE(4, "    header: flags: bcast=%s rec_avail=%s rec_des=%s trunc=%s auth=%s\n",
               yes(nmb.bcast), yes(nmb.rec_avail), yes(nmb.rec_des), yes(nmb.trunc), yes(nmb.auth));
    DEBUG_MORE(4, "    header: rcode=%d qdcount=%d ancount=%d nscount=%d arcount=%d\n", nmb.rcode,
               nmb.qdcount, int(nmb.answers.size()), int(nmb.nsrecs.size()),
               int(nmb.additional.size()));
    if (nmb.qdcount)
        DEBUG_MORE(4, "    question: q_name=%s q_type=%d q_class=%d\n",
                   nmb_namestr(nmb.q_name).c_str(), nmb.q_type, nmb.q_class);
    debug_nmb_records(nmb.answers, "answers");
    debug_nmb_records(nmb.nsrecs, "nsrecs");
    debug_nmb_records(nmb.additional, "additional");
}

std::array<uint8_t, 816> packet_image(const packet_record &packet) {
    std::array<uint8_t, 816> image{};
    const auto number = [&](size_t offset, uint32_t value) { put_le32(&image[offset], value); };
    const auto name = [&](size_t offset, const nmb_name &value) { // 84 bytes
        std::ranges::copy(std::string_view(value.name).substr(0, 15), &image[offset]);
        std::ranges::copy(std::string_view(value.scope).substr(0, 63), &image[offset + 16]);
        number(offset + 80, value.name_type);
    };
    memcpy(&image[12], &packet.ip, 4);
    number(16, packet.port);
    number(20, uint32_t(packet.recv_fd));
    number(24, uint32_t(packet.send_fd));
    number(28, uint32_t(packet.timestamp));
    number(32, uint32_t(packet.packet_type()));
    if (packet.packet_type() == NMB_PACKET) {
        const nmb_packet &nmb = packet.nmb();
        number(36, nmb.name_trn_id);
        number(40, nmb.opcode);
        const bool flags[] = {nmb.response, nmb.bcast, nmb.rec_avail,
                              nmb.rec_des,  nmb.trunc, nmb.auth};
        std::ranges::copy(flags, &image[44]);
        number(52, nmb.rcode);
        number(56, nmb.qdcount); // and no records, whose places would be pointers
        name(72, nmb.q_name);
        number(156, nmb.q_type);
        number(160, nmb.q_class);
        return image;
    }
    const dgram_packet &dgram = packet.dgram();
    number(36, dgram.msg_type);
    number(40, dgram.node_type);
    image[44] = dgram.first;
    image[45] = dgram.more;
    number(48, dgram.dgm_id);
    memcpy(&image[52], &dgram.source_ip, 4);
    number(56, dgram.source_port);
    number(60, dgram.dgm_length);
    number(64, dgram.packet_offset);
    name(68, dgram.source_name);
    name(152, dgram.dest_name);
    number(236, uint32_t(std::min(dgram.data.size(), max_data)));
    std::ranges::copy(std::span(dgram.data).first(std::min(dgram.data.size(), max_data)),
                      &image[240]);
    return image;
}
