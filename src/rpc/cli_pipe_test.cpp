#include "base/testing.h"
#include "rpc/loopback.h"
#include "text/testing.h"

// An operation for these tests: gives back what it gets.
struct reverse {
    static constexpr auto ndr_name = "reverse";
    static constexpr uint16_t opnum = 300;
    struct {
        DATA_BLOB data; // travels behind its length
    } in, out;

    static void ndr_in(auto &v, auto &r) { v("data", r.in.data); }
    static void ndr_out(auto &v, auto &r) { v("data", r.out.data); }
};
static const ndr_interface_table reversing =
    ndr_interface<reverse>("reversing", "11223344-1234-abcd-ef00-0123456789ac", 1, {});

class CliPipe : public testing::Test {
  protected:
    std::map<std::string, test_account> users{{"user", {"Password"}}};
    rpc_peer peer{&users};
    hmem_frame frame;
    rpc_pipe_client *client;
    loopback *pipe;

    CliPipe() {
        peer.on<reverse>(reversing, [](reverse &call) {
            call.out.data.assign(call.in.data.rbegin(), call.in.data.rend());
        });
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
    NTSTATUS call(size_t size) {
        reverse r;
        r.in.data.resize(size);
        for (size_t i = 0; i < size; i++)
            r.in.data[i] = uint8_t(i * 7);
        const NTSTATUS status = rpc_call(client, reversing, r);
        std::ranges::reverse(r.in.data);
        EXPECT_TRUE(status != NT_STATUS_OK || r.in.data == r.out.data);
        return status;
    }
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
                if (transacts && piece < 16)
                    continue;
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
        const std::string zeros(32, 0), all(pipe->sent.back().begin(), pipe->sent.back().end());
        EXPECT_EQ(all.find("\x15\x1c\x23") == all.npos, p.level == DCERPC_AUTH_LEVEL_PRIVACY);
    }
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
    client->max_xmit_frag = 79;
    pipe->sent.clear();
    EXPECT_EQ(call(1), NT_STATUS_INVALID_PARAMETER);
    EXPECT_TRUE(pipe->sent.empty());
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
