#include "base/frame.h"
#include "base/test_server.h"
#include "config/pidfile.h"
#include "config/testing.h"
#include "config/util_names.h"
#include "evhub/util_addr.h"
#include "names/unexpected.h"
#include "smb/getdc.h"
#include "smb/operations.h"

#include <netdb.h>

namespace {

sockaddr_storage address_of(const std::string &text) {
    sockaddr_storage address;
    EXPECT_TRUE(interpret_string_addr(address, text, AI_NUMERICHOST));
    return address;
}

// What a controller writes to the mailslot of whoever asked it.
packet_record answer(const std::string &from, const std::string &domain) {
    netlogon_samlogon_response response;
    response.ntver = NETLOGON_NT_VERSION_1;
    response.nt4.command = LOGON_SAM_LOGON_RESPONSE;
    response.nt4.server = "\\\\\\DC1";
    response.nt4.domain = domain;
    response.nt4.nt_version = NETLOGON_NT_VERSION_1;
    DATA_BLOB message;
    EXPECT_EQ(push_netlogon_samlogon_response(message, response), NT_STATUS_OK);

    const DATA_BLOB name = unhex(hex(bytes_of("\\MAILSLOT\\NET\\GETDCA01A8C0")) + "00");
    DATA_BLOB data =
        unhex("ff534d4225" + std::string(54, '0') + "11" + std::string(68, '0') + "0000");
    put_le16(&data[33 + 22], uint16_t(message.size()));
    put_le16(&data[33 + 24], uint16_t(data.size() + name.size()));
    data_blob_append(data, name);
    data_blob_append(data, message);

    packet_record packet;
    packet.ip = reinterpret_cast<const sockaddr_in &>(
                    static_cast<const sockaddr_storage &>(address_of(from)))
                    .sin_addr;
    packet.timestamp = time(nullptr);
    packet.body = dgram_packet{.msg_type = 0x10,
                               .source_name = make_nmb_name("DC1", 0),
                               .dest_name = make_nmb_name("BOX", 0),
                               .data = data};
    return packet;
}

// The name daemon: tells what it was given to send, and then keeps these answers.
void play_daemon(int fd, std::string &note, const std::vector<packet_record> &answers) {
    const hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    messaging_context *msg_ctx = messaging_init(frame, procid_self(), ev);
    pidfile_create("nbnamed");
    EXPECT_EQ(messaging_register(msg_ctx, nullptr, MSG_SEND_PACKET,
                                 [&](messaging_context *, uint32_t, const server_id &,
                                     std::span<const uint8_t> image) { note = hex(image); }),
              NT_STATUS_OK);
    (void)!write(fd, "+", 1);
    while (note.empty())
        _evhub_loop_once(ev);
    for (const packet_record &packet : answers)
        unexpected_packet(packet);
    (void)!write(fd, "+", 1);
    char byte;
    (void)!read(fd, &byte, 1); // the store is empty without it
}

} // namespace

TEST(DomainControllerByMailslot, ItIsAskedThroughTheNameDaemon) {
    in_child([] {
        alarm(60);
        const no_log quiet;
        EXPECT_TRUE(lp_do_parameter(-1, "pid directory", suite_directory()));
        set_global_myname("BOX");
        cli_state *cli = cli_initialise();
        const std::string question = "send_getdc_request 192.168.1.10 DOM S-1-5-21-1-2-3 1",
                          look = "receive_getdc_response 192.168.1.10 dom";
        EXPECT_EQ(smb_operate(cli, question), "fail"); // no daemon
        EXPECT_EQ(smb_operate(cli, look), "fail");

        test_server daemon([](int fd, std::string &note) {
            play_daemon(fd, note, {answer("192.168.1.11", "DOM"), answer("192.168.1.10", "DOM")});
        });
        char byte;
        ASSERT_EQ(read(daemon.client.get(), &byte, 1), 1);
        EXPECT_EQ(smb_operate(cli, "send_getdc_request ::1 DOM - 1"), "fail");
        EXPECT_EQ(smb_operate(cli, question), "ok");
        ASSERT_EQ(read(daemon.client.get(), &byte, 1), 1);
        EXPECT_EQ(smb_operate(cli, look), "ok 1 \\DC1");
        EXPECT_EQ(smb_operate(cli, "receive_getdc_response 192.168.1.10 OTHER"), "fail");
        EXPECT_EQ(smb_operate(cli, "receive_getdc_response 192.168.1.12 DOM"), "fail");

        const DATA_BLOB image = unhex(daemon.finish());
        ASSERT_EQ(image.size(), 816u);
        EXPECT_EQ(hex(std::span(image).subspan(12, 16)), // the address; no port, no sockets
                  "c0a8010a" + std::string(24, '0'));
        const std::string_view text(reinterpret_cast<const char *>(image.data()), image.size());
        EXPECT_NE(text.find("\\MAILSLOT\\NET\\GETDCA01A8C0"), text.npos);
        cli_shutdown(cli);
    });
}

TEST(DomainControllerByMailslot, TheDatagramHoldsAMailslotWrite) {
    const DATA_BLOB message(481, 'x');
    const auto packet = getdc_packet({htonl(0xC0A8010A)}, "dom", message);
    ASSERT_TRUE(packet);
    const dgram_packet &datagram = packet->dgram();
    EXPECT_EQ(nmb_namestr(datagram.dest_name), "DOM<1c>");
    EXPECT_EQ(datagram.data.size(), 572u);
    EXPECT_EQ(hex(std::span(datagram.data).first(91)),
              "ff534d4225" + std::string(54, '0') +
                  "11"
                  "0000e101"
                  "000000000000000000000000000000000000"
                  "e1015b000300010000000200"
                  "f701" +
                  hex(bytes_of("\\MAILSLOT\\NET\\NTLOGON")) + "00");
    EXPECT_TRUE(std::ranges::equal(read_mailslot_write(datagram.data).value(), message));
    EXPECT_FALSE(getdc_packet({}, "dom", DATA_BLOB(482)));
}

TEST(DomainControllerByMailslot, OtherDatagramsAreRefused) {
    const no_log quiet;
    const DATA_BLOB whole = getdc_packet({}, "dom", DATA_BLOB(10))->dgram().data;
    for (size_t size = 0; size < whole.size(); size++)
        EXPECT_FALSE(read_mailslot_write(std::span(whole).first(size))) << size;
    for (const size_t place : {0, 4, 32, 57}) { // mark, command, word count, place of the data
        DATA_BLOB other = whole;
        other[place] = 0xFE;
        EXPECT_FALSE(read_mailslot_write(other)) << place;
    }
}
