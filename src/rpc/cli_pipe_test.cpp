#include "base/testing.h"
#include "rpc/loopback.h"
#include "text/testing.h"

class CliPipe : public testing::Test {
  protected:
    std::map<std::string, test_account> users{{"user", {"Password"}}};
    rpc_peer peer{&users};
    hmem_frame frame;
    rpc_pipe_client *client;
    loopback *pipe;

    CliPipe() {
        offer_reverse(peer);
        open(reversing);
    }
    ~CliPipe() { EXPECT_EQ(peer.faults, ""); }

    void open(const ndr_interface_table &table) {
        client = loopback_client(frame, peer, table);
        pipe = &loopback_of(client);
    }
    NTSTATUS bind(pipe_auth_type type = PIPE_AUTH_TYPE_NONE,
                  dcerpc_AuthLevel level = DCERPC_AUTH_LEVEL_NONE) {
        const secret password("Password");
        return rpc_pipe_bind(client,
                             type == PIPE_AUTH_TYPE_NONE
                                 ? std::make_unique<cli_pipe_auth_data>()
                                 : rpccli_ntlmssp_bind_data(type, level, "", "user", &password));
    }
    NTSTATUS call(size_t size) { return call_reverse(client, size); }
};

TEST_F(CliPipe, AnAnonymousBindIsOnePacket) {
    open(ndr_table_samr);
    ASSERT_EQ(bind(), NT_STATUS_OK);
    ASSERT_EQ(pipe->sent.size(), 1u);
    DATA_BLOB packet = pipe->sent[0];
    std::fill_n(packet.begin() + 12, 4, 0); // the number of the call
    EXPECT_EQ(packet, unhex("05000b03 10000000 48000000 00000000 b810b810 00000000 01000000"
                            "00000100 7857341234 12cdabef000123456789ac 01000000"
                            "045d888aeb1cc9119fe808002b104860 02000000"));
}

TEST_F(CliPipe, CallsPassWhateverTheTransportAndTheByteOrder) {
    for (bool transacts : {false, true})
        for (size_t piece : {SIZE_MAX, size_t{100}, size_t{7}})
            for (bool big_endian : {false, true}) {
                open(reversing);
                pipe->transacts = transacts;
                pipe->piece = piece;
                peer.big_endian = big_endian;
                peer.max_frag = 1000;
                EXPECT_EQ(bind(), NT_STATUS_OK);
                for (size_t size : {0, 1, 967, 972, 973, 3000})
                    EXPECT_EQ(call(size), NT_STATUS_OK) << size << " " << piece;
                EXPECT_TRUE(client->answered);
            }
}

struct protection {
    pipe_auth_type type;
    dcerpc_AuthLevel level;
};
static const protection protections[] = {
    {PIPE_AUTH_TYPE_NTLMSSP, DCERPC_AUTH_LEVEL_CONNECT},
    {PIPE_AUTH_TYPE_NTLMSSP, DCERPC_AUTH_LEVEL_INTEGRITY},
    {PIPE_AUTH_TYPE_NTLMSSP, DCERPC_AUTH_LEVEL_PRIVACY},
    {PIPE_AUTH_TYPE_SPNEGO_NTLMSSP, DCERPC_AUTH_LEVEL_INTEGRITY},
    {PIPE_AUTH_TYPE_SPNEGO_NTLMSSP, DCERPC_AUTH_LEVEL_PRIVACY},
};

TEST_F(CliPipe, CallsAreSignedAndSealed) {
    for (const protection &p : protections) {
        open(reversing);
        ASSERT_EQ(bind(p.type, p.level), NT_STATUS_OK) << p.type << " " << p.level;
        for (size_t size : {0, 1, 5, 10000})
            EXPECT_EQ(call(size), NT_STATUS_OK) << p.type << " " << p.level << " " << size;
        const std::string all(pipe->sent.back().begin(), pipe->sent.back().end());
        EXPECT_EQ(all.find("\x15\x1c\x23") == all.npos, p.level == DCERPC_AUTH_LEVEL_PRIVACY);
    }
}

TEST_F(CliPipe, ProtectionThatNobodyCanGiveIsNotPromised) {
    for (const int level : {3, 4})
        EXPECT_EQ(bind(PIPE_AUTH_TYPE_NTLMSSP, dcerpc_AuthLevel(level)),
                  NT_STATUS_INVALID_PARAMETER);
    EXPECT_TRUE(pipe->sent.empty());
}

TEST_F(CliPipe, RequestsAreCutToWhatTheServerTakes) {
    struct {
        uint16_t max_frag;
        size_t arguments;
        std::vector<std::array<size_t, 2>> fragments; // length, flags
    } cases[] = {
        {4280, 10000, {{4280, 1}, {4280, 0}, {1584, 2}}},
        {4282, 10000, {{4280, 1}, {4280, 0}, {1584, 2}}},
        {4280, 13, {{64, 3}}},
        {80, 40, {{80, 1}, {56, 2}}},
    };
    for (const auto &c : cases) {
        open(reversing);
        peer.max_frag = c.max_frag;
        ASSERT_EQ(bind(PIPE_AUTH_TYPE_NTLMSSP, DCERPC_AUTH_LEVEL_PRIVACY), NT_STATUS_OK);
        pipe->sent.clear();
        EXPECT_EQ(call(c.arguments - 4), NT_STATUS_OK);
        ASSERT_EQ(pipe->sent.size(), c.fragments.size());
        for (size_t i = 0; i < c.fragments.size(); i++) {
            EXPECT_EQ(pipe->sent[i].size(), c.fragments[i][0]);
            EXPECT_EQ(pipe->sent[i][3], c.fragments[i][1]);
            EXPECT_EQ(get_le32(&pipe->sent[i][12]), get_le32(&pipe->sent[0][12])); // the call
            EXPECT_EQ(get_le32(&pipe->sent[i][16]), c.arguments);
        }
    }
    // Limits that leave no room: nothing is sent, so there is no answer to miss.
    for (const auto &[xmit, recv] : {std::pair(79, 4280), {4280, 15}}) {
        client->max_xmit_frag = uint16_t(xmit);
        client->max_recv_frag = uint16_t(recv);
        pipe->sent.clear();
        EXPECT_EQ(call(1), NT_STATUS_INVALID_PARAMETER);
        EXPECT_TRUE(pipe->sent.empty());
        EXPECT_TRUE(client->answered);
    }
}

TEST_F(CliPipe, ADamagedAnswerIsNeverTheServersRefusal) {
    no_log quiet;
    for (const protection &p : protections) {
        if (p.level == DCERPC_AUTH_LEVEL_CONNECT)
            continue;
        size_t bits = 8;
        for (size_t bit = 0; bit < bits; bit++) {
            peer.tamper = nullptr;
            open(reversing);
            ASSERT_EQ(bind(p.type, p.level), NT_STATUS_OK);
            peer.tamper = [&](DATA_BLOB &packet) {
                bits = 8 * packet.size();
                packet[bit / 8] ^= uint8_t(1 << bit % 8);
            };
            const NTSTATUS status = call(3);
            EXPECT_NE(status, NT_STATUS_OK) << bit;
            EXPECT_NE(status, NT_STATUS_ACCESS_DENIED) << bit;
            EXPECT_NE(status, NT_STATUS_UNSUCCESSFUL) << bit;
        }
        EXPECT_GT(bits, 8 * 48u);
    }
}

TEST_F(CliPipe, AShortSignatureIsAWrongOne) {
    no_log quiet;
    for (const size_t size : {0, 15}) {
        open(reversing);
        ASSERT_EQ(bind(PIPE_AUTH_TYPE_NTLMSSP, DCERPC_AUTH_LEVEL_PRIVACY), NT_STATUS_OK);
        peer.tamper = [size](DATA_BLOB &packet) {
            packet.resize(packet.size() - 16 + size);
            put_le16(&packet[8], uint16_t(packet.size()));
            put_le16(&packet[10], uint16_t(size));
        };
        EXPECT_EQ(call(3), NT_STATUS_INVALID_NETWORK_RESPONSE) << size;
        peer.tamper = nullptr;
    }
}

TEST_F(CliPipe, WhatAServerMayAnswerToACall) {
    const DATA_BLOB header{5, 0, 2, 3, 16, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    struct {
        const char *what;
        std::vector<std::pair<size_t, DATA_BLOB>> changes; // places in the header
        size_t size;                                       // of the packet
        NTSTATUS status;
        bool answered = false;
    } cases[] = {
        {"an answer without results", {}, 24, NT_STATUS_BUFFER_TOO_SMALL},
        {"no room for its own header", {}, 23, NT_STATUS_BUFFER_TOO_SMALL},
        {"shorter than all headers", {{8, {15, 0}}}, 24, NT_STATUS_BUFFER_TOO_SMALL},
        {"longer than agreed", {{8, {0x88, 0x13}}}, 5000, NT_STATUS_BUFFER_TOO_SMALL},
        {"longer than it says", {{8, {24, 0}}}, 30, NT_STATUS_INVALID_PARAMETER},
        {"a signature nobody asked for", {{10, {16, 0}}}, 60, NT_STATUS_INVALID_PARAMETER},
        {"a fault", {{2, {3}}, {24, {2, 0, 1, 0x1C}}}, 32, NTSTATUS{0x1C010002}, true},
        {"a fault without a number", {{2, {3}}}, 32, NT_STATUS_UNSUCCESSFUL, true},
        {"half a fault", {{2, {3}}}, 26, NT_STATUS_BUFFER_TOO_SMALL},
        {"a refused bind", {{2, {13}}}, 24, NT_STATUS_NETWORK_ACCESS_DENIED},
        {"a bind's answer", {{2, {12}}}, 24, NT_STATUS_INVALID_INFO_CLASS},
        {"a request", {{2, {0}}}, 24, NT_STATUS_INVALID_INFO_CLASS},
        {"no known packet", {{2, {16}}}, 24, NT_STATUS_INVALID_INFO_CLASS},
    };
    no_log quiet;
    ASSERT_EQ(bind(), NT_STATUS_OK);
    pipe->transacts = true; // all of the answer comes at once
    for (const auto &c : cases) {
        peer.tamper = [&](DATA_BLOB &packet) {
            packet = header;
            packet.resize(c.size);
            put_le16(&packet[8], uint16_t(c.size));
            for (const auto &[at, bytes] : c.changes)
                std::ranges::copy(bytes, packet.begin() + long(at));
        };
        pipe->waiting.clear();
        EXPECT_EQ(call(1), c.status) << c.what;
        EXPECT_EQ(client->answered, c.answered) << c.what;
    }
}

TEST_F(CliPipe, AFaultEndsAnAnswerAnythingElseMustSaySo) {
    no_log quiet;
    ASSERT_EQ(bind(), NT_STATUS_OK);
    for (const auto &[type, given_up] : {std::pair(3, false), {16, true}}) {
        peer.tamper = [type = type](DATA_BLOB &packet) {
            packet = {5, 0, uint8_t(type), 0, 16, 0, 0, 0, 32, 0}; // neither the first nor the last
            packet.resize(32);
        };
        EXPECT_NE(call(1), NT_STATUS_OK);
        EXPECT_EQ(pipe->given_up, given_up) << type;
    }
}

TEST_F(CliPipe, TheByteOrderOfAnAnswerStays) {
    no_log quiet;
    peer.max_frag = 100;
    ASSERT_EQ(bind(), NT_STATUS_OK);
    peer.big_endian = true;
    peer.tamper = [&](DATA_BLOB &) { peer.big_endian = false; }; // from the second packet on
    EXPECT_EQ(call(200), NT_STATUS_INVALID_PARAMETER);
}

TEST_F(CliPipe, WhatAServerMayAnswerToABind) {
    const size_t result = 40, syntax = 44; // behind a secondary address of 8 bytes
    struct {
        const char *what;
        std::vector<std::pair<size_t, uint8_t>> changes;
        NTSTATUS status;
    } cases[] = {
        {"no flags", {{3, 0}}, NT_STATUS_OK},
        {"the interface is not there", {{result, 2}}, NT_STATUS_OK}, // the first call gets a fault
        {"another transfer syntax", {{syntax, 0}}, NT_STATUS_BUFFER_TOO_SMALL},
        {"another version of it", {{syntax + 16, 1}}, NT_STATUS_BUFFER_TOO_SMALL},
        {"a refusal", {{2, 13}}, NT_STATUS_NETWORK_ACCESS_DENIED},
        {"a response", {{2, 2}}, NT_STATUS_INVALID_INFO_CLASS},
    };
    no_log quiet;
    for (const auto &c : cases) {
        open(reversing);
        peer.tamper = [&](DATA_BLOB &packet) {
            for (const auto &[at, byte] : c.changes)
                packet[at] = byte;
        };
        EXPECT_EQ(bind(), c.status) << c.what;
    }
    for (pipe_auth_type type : {PIPE_AUTH_TYPE_NTLMSSP, PIPE_AUTH_TYPE_SPNEGO_NTLMSSP}) {
        open(reversing);
        peer.tamper = [&](DATA_BLOB &packet) { packet[10] = packet[11] = 0; }; // no challenge
        EXPECT_EQ(bind(type, DCERPC_AUTH_LEVEL_PRIVACY), NT_STATUS_INVALID_PARAMETER);
        EXPECT_EQ(pipe->sent.size(), 1u);
    }
}

TEST_F(CliPipe, WhatDoesNotFitTheInterfaceIsNotSent) {
    EXPECT_EQ(call(1), NT_STATUS_INVALID_PARAMETER); // before the bind
    ASSERT_EQ(bind(), NT_STATUS_OK);
    const size_t sent = pipe->sent.size();
    reverse r;
    EXPECT_EQ(cli_do_rpc_ndr(client, reversing, reversing.num_calls, &r),
              NT_STATUS_INVALID_PARAMETER);
    EXPECT_EQ(cli_do_rpc_ndr(client, reversing, 5, &r), NT_STATUS_INVALID_PARAMETER);
    EXPECT_EQ(cli_do_rpc_ndr(client, ndr_table_samr, 300, &r), NT_STATUS_INVALID_PARAMETER);
    EXPECT_EQ(pipe->sent.size(), sent);
    EXPECT_TRUE(client->answered);

    no_log quiet;
    EXPECT_EQ(dcerpc_ndr_request_send(frame, client, reversing, 5, &r), nullptr);
    r.in.data = {7, 8};
    const rpc_request *request = dcerpc_ndr_request_send(frame, client, reversing, r.opnum, &r);
    ASSERT_TRUE(request);
    EXPECT_EQ(hex(request->arguments.bytes()), "020000000708");
}
