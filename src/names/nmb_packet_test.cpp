#include "base/testing.h"
#include "names/nmb_packet.h"

namespace {

DATA_BLOB joined(std::initializer_list<DATA_BLOB> parts) {
    DATA_BLOB all;
    for (const DATA_BLOB &part : parts)
        data_blob_append(all, part);
    return all;
}

std::optional<packet_record> parse(const DATA_BLOB &bytes, int type = NMB_PACKET) {
    return parse_packet(bytes, type, {}, 137);
}

const DATA_BLOB type_and_class{0, 0x20, 0, 1};
DATA_BLOB header(uint8_t questions, uint8_t answers) {
    return {0, 7, 0, 0, 0, questions, 0, answers, 0, 0, 0, 0};
}
const DATA_BLOB fred = nmb_name_wire({"FRED", "", 0x20});

TEST(NmbPacket, KeepsWhatItHolds) {
    packet_record packet;
    nmb_packet &nmb = packet.body.emplace<nmb_packet>();
    nmb.name_trn_id = 0x1234;
    nmb.opcode = 5;
    nmb.response = nmb.auth = nmb.rec_avail = true;
    nmb.rcode = 3;
    nmb.qdcount = 1;
    nmb.q_name = {"FRED", "CORP.LAN", 0x20};
    nmb.q_type = 0x21;
    nmb.q_class = 1;
    nmb.answers = {{{"*", "", 0x1b}, 0x20, 1, 0x12345678, {1, 2, 3}}};
    nmb.additional = {{{"X Y", "", 0}, 0x20, 1, 9, DATA_BLOB(576, 5)}};
    const DATA_BLOB bytes = build_packet(packet);
    const auto read = parse(bytes);
    ASSERT_TRUE(read);
    EXPECT_TRUE(nmb_name_equal(read->nmb().q_name, nmb.q_name));
    EXPECT_TRUE(nmb_name_equal(read->nmb().answers[0].rr_name, nmb.answers[0].rr_name));
    EXPECT_EQ(read->nmb().answers[0].ttl, 0x12345678u);
    EXPECT_TRUE(read->nmb().response && read->nmb().auth && read->nmb().rec_avail);
    EXPECT_FALSE(read->nmb().bcast || read->nmb().trunc || read->nmb().rec_des);
    EXPECT_EQ(build_packet(*read), bytes);

    EXPECT_EQ(build_packet(packet, bytes.size()), bytes);
    EXPECT_TRUE(build_packet(packet, bytes.size() - 1).empty());
    for (size_t size = 0; size < bytes.size(); size++)
        EXPECT_FALSE(parse({bytes.begin(), bytes.begin() + long(size)})) << size;
    nmb.additional[0].rdata.push_back(5);
    EXPECT_FALSE(parse(build_packet(packet)));
}

TEST(NmbPacket, ARegistrationRefersToItsQuestion) {
    packet_record packet;
    nmb_packet &nmb = packet.body.emplace<nmb_packet>();
    nmb.opcode = 5;
    nmb.qdcount = 1;
    nmb.q_name = {"FRED", "", 0x20};
    nmb.additional = {{{"FRED", "", 0x20}, 0x20, 1, 0, DATA_BLOB(6)}};
    const DATA_BLOB request = build_packet(packet);
    EXPECT_TRUE(nmb_name_equal(parse(request)->nmb().additional[0].rr_name, nmb.q_name));
    nmb.response = true;
    EXPECT_EQ(build_packet(packet).size(), request.size() + 32);
}

TEST(NmbPacket, NamesMayReferToOthersButNotForEver) {
    // A question whose name is reached through so many pointers, each to the one before it.
    const auto chained = [](int pointers) {
        DATA_BLOB packet = joined({header(1, 0), {0xC0, 0}, type_and_class});
        const size_t first = packet.size();
        data_blob_append(packet, fred);
        size_t target = first;
        for (int i = 1; i < pointers; i++) {
            const size_t here = packet.size();
            data_blob_append(packet, DATA_BLOB{0xC0, uint8_t(target)});
            target = here;
        }
        packet[13] = uint8_t(target);
        return parse(packet);
    };
    ASSERT_TRUE(chained(1));
    EXPECT_EQ(chained(1)->nmb().q_name.name, "FRED");
    EXPECT_EQ(chained(1)->nmb().q_type, 0x20); // the name took two bytes
    EXPECT_TRUE(chained(10));
    EXPECT_FALSE(chained(11));
    EXPECT_FALSE(parse(joined({header(1, 0), {0xC0, 12}, type_and_class}))); // to itself
}

TEST(NmbPacket, ScopesAndNamesAreLimited) {
    const auto question = [](const DATA_BLOB &name) {
        return parse(joined({header(1, 0), name, type_and_class}));
    };
    const DATA_BLOB start(fred.begin(), fred.end() - 1); // without the zero
    const auto label = [](size_t size) {
        DATA_BLOB bytes(size + 1, 'a');
        bytes[0] = uint8_t(size);
        return bytes;
    };
    EXPECT_EQ(question(joined({start, label(31), label(31), {0}}))->nmb().q_name.scope.size(), 63u);
    EXPECT_FALSE(question(joined({start, label(31), label(32), {0}})));
    DATA_BLOB labels = start;
    for (int i = 0; i < 10; i++)
        data_blob_append(labels, label(1));
    EXPECT_EQ(question(joined({labels, {0}}))->nmb().q_name.scope, "a.a.a.a.a.a.a.a.a.a");
    EXPECT_FALSE(question(joined({labels, label(1), {0}})));

    const struct {
        DATA_BLOB wire;
        const char *name; // null: none
        int type;
    } cases[] = {
        {fred, "FRED", 0x20},
        {{4, 'E', 'G', 'C', 'A', 0}, "F ", 0}, // only whole names lose their padding
        {{2, 'E', 'Q', 0}, nullptr, 0},
        {{1, 'E', 0}, nullptr, 0},
        {joined({{34}, DATA_BLOB(34, 'A'), {0}}), nullptr, 0},
    };
    for (const auto &[wire, name, type] : cases) {
        const auto packet = question(wire);
        ASSERT_EQ(packet.has_value(), name != nullptr) << hex_text(wire);
        if (name) {
            EXPECT_EQ(packet->nmb().q_name.name, name);
            EXPECT_EQ(packet->nmb().q_name.name_type, type);
        }
    }
}

TEST(NmbPacket, TwelveBytesDoNotAskForMemory) {
    EXPECT_FALSE(parse({0, 0, 0, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}));
}

packet_record datagram(size_t data_size) {
    packet_record packet;
    dgram_packet &dgram = packet.body.emplace<dgram_packet>();
    dgram.msg_type = 0x11;
    dgram.node_type = 2;
    dgram.first = true;
    dgram.dgm_id = 0x0102;
    dgram.source_ip = {htonl(0x7F000001)};
    dgram.source_port = 138;
    dgram.source_name = {"BOX", "", 0};
    dgram.dest_name = {"SALES", "CORP", 0x1c};
    dgram.data = DATA_BLOB(data_size, 0xAA);
    return packet;
}

TEST(NmbPacket, ADatagramKeepsItsNamesAndData) {
    const DATA_BLOB bytes = build_packet(datagram(100));
    EXPECT_EQ(get_be16(&bytes[10]), bytes.size() - 14);
    const auto read = parse(bytes, DGRAM_PACKET);
    ASSERT_TRUE(read);
    EXPECT_EQ(nmb_namestr(read->dgram().dest_name), "SALES<1c>.CORP");
    EXPECT_EQ(read->dgram().data, DATA_BLOB(100, 0xAA));
    EXPECT_EQ(build_packet(*read), bytes);

    EXPECT_FALSE(parse(build_packet(datagram(0)), DGRAM_PACKET));
    EXPECT_FALSE(parse(build_packet(datagram(577)), DGRAM_PACKET));
    const no_log quiet;
    const auto largest = parse(build_packet(datagram(576)), DGRAM_PACKET);
    ASSERT_TRUE(largest);
    EXPECT_EQ(largest->dgram().data[573], 0xAA);
    EXPECT_EQ(largest->dgram().data[574] | largest->dgram().data[575], 0);
}

TEST(NmbPacket, AMailslotIsFoundOnlyInsideTheData) {
    dgram_packet dgram;
    const std::string_view name = "\\MAILSLOT\\X";
    dgram.data = DATA_BLOB(35 + 2 * 17);
    dgram.data[32] = 17;
    data_blob_append(dgram.data, bytes_of(name));
    EXPECT_FALSE(match_mailslot_name(dgram, name)); // its zero is missing
    dgram.data.push_back(0);
    EXPECT_TRUE(match_mailslot_name(dgram, name));
    EXPECT_FALSE(match_mailslot_name(dgram, "\\MAILSLOT\\"));
    dgram.data[32] = 255;
    EXPECT_FALSE(match_mailslot_name(dgram, name));
    dgram.data.resize(32);
    EXPECT_FALSE(match_mailslot_name(dgram, name));
}

TEST(NmbPacket, TheNameDaemonGetsAFixedImage) {
    packet_record packet = datagram(3);
    packet.ip = {htonl(0xC0000201)};
    packet.port = 138;
    packet.timestamp = 0x01020304;
    const auto image = packet_image(packet);
    const auto text = [&](size_t offset) { return reinterpret_cast<const char *>(&image[offset]); };
    EXPECT_EQ(get_be32(&image[12]), 0xC0000201u);
    EXPECT_EQ(get_le32(&image[16]), 138u);
    EXPECT_EQ(get_le32(&image[28]), 0x01020304u);
    EXPECT_EQ(get_le32(&image[32]), 1u);
    EXPECT_EQ(get_le32(&image[48]), 0x0102u);
    EXPECT_STREQ(text(68), "BOX");
    EXPECT_STREQ(text(152), "SALES");
    EXPECT_STREQ(text(152 + 16), "CORP");
    EXPECT_EQ(get_le32(&image[152 + 80]), 0x1cu);
    EXPECT_EQ(get_le32(&image[236]), 3u);
    EXPECT_EQ(get_be32(&image[240]), 0xAAAAAA00u);
}

} // namespace
