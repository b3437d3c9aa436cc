// The scripted server finds what is wrong with a client, so that the other tests can rely on it.
#include "smb/testing.h"
#include "text/testing.h"

#include <gtest/gtest.h>

namespace {

// A packet with its session header. A request is valid for a server without extended security.
DATA_BLOB packet(const std::string &command, const std::string &rest, const std::string &flags2,
                 const std::string &tid = "ffff", const std::string &mid = "0200",
                 const std::string &signature = "0000000000000000") {
    DATA_BLOB out = unhex("00000000 ff534d42" + command + "00000000 08" + flags2 + "0000" +
                          signature + "0000" + tid + "3412 0000" + mid + rest);
    // The length is filled in last, big-endian and without the 4 bytes of the session header
    // itself.
    put_be32(out.data(), uint32_t(out.size() - 4));
    return out;
}
const DATA_BLOB negotiation = packet(
    "72", "00 1800 02 5043204e4554574f524b2050524f4752414d20312e30 00", "0140", "0000", "0100");

// Sends the packets without waiting for answers, then lets the server run to its end and returns
// its complaints, "" for none.
std::string faults(const std::vector<DATA_BLOB> &packets) {
    fake_smb server;
    {
        const unique_fd client(server.client_fd());
        for (const DATA_BLOB &one : packets)
            write_all(client.get(), one.data(), one.size());
        // Only the sending side closes: the server sees the end of the requests but can still
        // answer.
        shutdown(client.get(), SHUT_WR);
        // Reads the answers away until the server closes, so that it is never stuck on a full
        // socket or cut off while writing.
        for (char byte; sys_read(client.get(), &byte, 1) > 0;) {
        }
    }
    return server.finish();
}

} // namespace

TEST(ScriptedServer, AClientsFaultsAreTold) {
    const std::string echo = "01 0100 0400 70696e67";
    // The base case has no fault, so what the cases below report comes from their own change.
    EXPECT_EQ(faults({negotiation, packet("2b", echo, "01c0")}), "");
    // Most cases alter the good echo in one place. The large one claims and carries 0x4200 = 16896
    // bytes, above the profile's max_buffer of 16644; the AndX offset 10 points back into the
    // 32-byte header.
    const struct {
        DATA_BLOB second;
        const char *fault;
    } cases[] = {
        {packet("2b", "01 0100 0500 70696e67", "01c0"),
         "2b: the byte count does not fit the packet"},
        {packet("2b", "ff 0100 0400 70696e67", "01c0"), "2b: the words go beyond the packet"},
        {packet("2b", echo, "01c0", "ffff", "0000"),
         "2b: a multiplex id that stands for something else"},
        {packet("04", "03 0140 ffffffff 0000", "01c0"), "04: a tree id that nobody gave"},
        {packet("2b", echo, "05c0", "ffff", "0200", "0102030405060708"),
         "2b: a signature before there is a key"},
        {packet("2b", "01 0100 0042" + std::string(2 * 0x4200, '0'), "01c0"),
         "2b: more than the server's buffer holds"},
        {packet("24", "02 2b000a00 0000 00", "01c0", "0000"), "24: a wrong AndX offset"},
        {packet("2b", echo, "01c0"), "the last packet is cut"},
    };
    for (const auto &[second, fault] : cases) {
        const bool cut = std::string_view(fault).ends_with("is cut");
        DATA_BLOB sent = second;
        // The bool counts as 1, so the last case loses its final byte while its length field still
        // promises it.
        sent.resize(sent.size() - cut);
        const std::string told = faults({negotiation, sent});
        // Looks for the fault within the text, as one wrong packet may cause further lines.
        EXPECT_NE(told.find(fault), told.npos) << fault << "\n" << told;
    }
}
