#include "auth/msrpc.h"
#include "auth/ntlmssp_ndr.h"
#include "base/testing.h"
#include "crypto/responses.h"
#include "text/testing.h"

// ---- the coder

TEST(Msrpc, ItemsLieBehindTheFixedPart) {
    DATA_BLOB record;
    ASSERT_TRUE(msrpc_gen().C("NTLMSSP").d(1).d(0).A("WG").A("HOST").finish(record));
    EXPECT_EQ(hex(record), hex(unhex("4e544c4d53535000 01000000 00000000 0200020020000000"
                                     "0400040022000000 5747 484f5354")));
    ASSERT_TRUE(msrpc_gen().B({}).a(0, "").a(2, "a").finish(record));
    EXPECT_EQ(hex(record), hex(unhex("0000000008000000 00000000 020002006100")));
}

TEST(Msrpc, AnItemThatIsTooLongIsNotSent) {
    DATA_BLOB record;
    EXPECT_TRUE(msrpc_gen().B(DATA_BLOB(65535)).finish(record));
    EXPECT_EQ(record.size(), 8 + 65535u);
    EXPECT_FALSE(msrpc_gen().B(DATA_BLOB(65536)).finish(record));
    EXPECT_TRUE(record.empty());
    EXPECT_FALSE(msrpc_gen().U(std::string(32768, 'a')).finish(record));
}

TEST(Msrpc, AnItemIsReadWhereItLies) {
    struct {
        const char *record;
        std::optional<std::string> utf16, dos;
    } const cases[] = {
        {"00000000ffffffff", "", ""},
        {"0400040008000000 61006200", "ab", "a"},
        {"0400040009000000 ff61006200", "ab", "a"},
        {"0300030008000000 616263", {}, "abc"},
        {"0200020004000000", "\4", "\4"}, // over its own head
        {"0400060008000000 610062006300", {}, {}},
        {"0000040008000000 61006200", {}, {}},
        {"040004000a000000 61006200", {}, {}},
        {"04000400fcffffff 61006200", {}, {}},
        {"0200020008000000 00d8", {}, ""}, // half a character
        {"02000200080000", {}, {}},
    };
    for (const auto &[record, utf16, dos] : cases) {
        const DATA_BLOB bytes = unhex(record);
        std::string text;
        EXPECT_EQ(msrpc_parse(bytes).U(text) ? std::optional(text) : std::nullopt, utf16) << record;
        EXPECT_EQ(msrpc_parse(bytes).A(text) ? std::optional(text) : std::nullopt, dos) << record;
    }
    std::string text;
    EXPECT_TRUE(msrpc_parse(unhex("0200020008000000 00d8"), true).U(text));
    EXPECT_EQ(text, "_");
}

TEST(Msrpc, AConstantMustBeThereWithItsZero) {
    uint32_t number;
    EXPECT_TRUE(msrpc_parse(unhex("4e544c4d53535000 01000000")).C("NTLMSSP").d(number));
    for (const char *record :
         {"4e544c4d53535000 010000", "4e544c4d53535001 01000000", "4e544c", ""})
        EXPECT_FALSE(msrpc_parse(unhex(record)).C("NTLMSSP").d(number)) << record;
}

// ---- the records

TEST(NtlmsspRecords, HaveTheBytesOfTheCoder) {
    DATA_BLOB coded, marshalled;
    NEGOTIATE_MESSAGE negotiate;
    negotiate.NegotiateFlags = 0x60088205;
    negotiate.DomainName.value = "WORKGROUP";
    negotiate.Workstation.value = "BOX";
    ASSERT_TRUE(msrpc_gen().C("NTLMSSP").d(1).d(0x60088205).A("WORKGROUP").A("BOX").finish(coded));
    ASSERT_EQ(ntlmssp_push_NEGOTIATE_MESSAGE(marshalled, negotiate), NT_STATUS_OK);
    EXPECT_EQ(hex(marshalled), hex(coded));

    const DATA_BLOB names = NTLMv2_generate_names_blob("Server", "Domain"),
                    random = unhex("0102030405060708");
    for (uint32_t flags : {NTLMSSP_NEGOTIATE_UNICODE, NTLMSSP_NEGOTIATE_OEM}) {
        const charset_t charset = flags & NTLMSSP_NEGOTIATE_UNICODE ? CHARSET_UTF16LE : CHARSET_DOS;
        CHALLENGE_MESSAGE challenge;
        ASSERT_TRUE(msrpc_gen()
                        .C("NTLMSSP")
                        .d(2)
                        .T(charset, "Server")
                        .d(flags)
                        .b(random)
                        .d(0)
                        .d(0)
                        .B(names)
                        .finish(coded));
        ASSERT_EQ(ntlmssp_pull_CHALLENGE_MESSAGE(coded, challenge), NT_STATUS_OK);
        EXPECT_EQ(challenge.TargetName.value, "Server");
        ASSERT_EQ(challenge.TargetInfo.value.value().pair.size(), 3u);
        EXPECT_EQ(challenge.TargetInfo.value->pair[0].Value.text, "Domain");
        ASSERT_EQ(ntlmssp_push_CHALLENGE_MESSAGE(marshalled, challenge), NT_STATUS_OK);
        EXPECT_EQ(hex(marshalled), hex(coded));

        AUTHENTICATE_MESSAGE answer;
        ASSERT_TRUE(msrpc_gen()
                        .C("NTLMSSP")
                        .d(3)
                        .B({})
                        .B(random)
                        .T(charset, "Domain")
                        .T(charset, "User")
                        .T(charset, "BOX")
                        .B(random)
                        .d(flags)
                        .finish(coded));
        ASSERT_EQ(ntlmssp_pull_AUTHENTICATE_MESSAGE(coded, answer), NT_STATUS_OK);
        EXPECT_EQ(answer.UserName.value, "User");
        ASSERT_EQ(ntlmssp_push_AUTHENTICATE_MESSAGE(marshalled, answer), NT_STATUS_OK);
        EXPECT_EQ(hex(marshalled), hex(coded));
        const std::string shown = ndr_print_struct_string("answer", answer);
        EXPECT_NE(shown.find("User"), shown.npos);
        EXPECT_EQ(shown.find("01020304"), shown.npos) << shown;
    }
    AUTHENTICATE_MESSAGE other;
    coded[0] = 'n';
    EXPECT_EQ(ntlmssp_pull_AUTHENTICATE_MESSAGE(coded, other), NT_STATUS_INVALID_PARAMETER);
}

TEST(NtlmsspRecords, AVersionIsReadWhereThereIsOne) {
    DATA_BLOB coded;
    NEGOTIATE_MESSAGE message;
    const auto read = [&](const DATA_BLOB &behind, uint32_t flags) {
        EXPECT_TRUE(msrpc_gen().C("NTLMSSP").d(1).d(flags).B({}).B({}).b(behind).finish(coded));
        message = {};
        EXPECT_EQ(ntlmssp_pull_NEGOTIATE_MESSAGE(coded, message), NT_STATUS_OK);
        return message.Version ? message.Version->ProductBuild : -1;
    };
    const DATA_BLOB version = unhex("0601b11d0000000f");
    EXPECT_EQ(read(version, NTLMSSP_NEGOTIATE_VERSION), 7601);
    EXPECT_EQ(read(version, 0), -1);
    EXPECT_EQ(read({}, NTLMSSP_NEGOTIATE_VERSION), -1);
}

TEST(NtlmsspRecords, OfAResponseOnlyTheProofIsHidden) {
    secret key{std::string_view("sixteen bytes!!!")};
    DATA_BLOB response;
    ASSERT_TRUE(SMBNTLMv2encrypt_hash(
        "User", "Domain", key.bytes().first<16>(), unhex("0123456789abcdef"),
        NTLMv2_generate_names_blob("Server", "Domain"), nullptr, &response, nullptr, nullptr));
    NTLMv2_RESPONSE record;
    ASSERT_EQ(ndr_pull_struct_blob(response, record), NDR_ERR_SUCCESS);
    EXPECT_EQ(hex(record.Response.bytes()), hex(std::span(response).first(16)));
    ASSERT_EQ(record.Challenge.AvPairs.pair.size(), 3u);
    const std::string shown = ndr_print_struct_string("response", record);
    EXPECT_NE(shown.find("Server"), shown.npos) << shown;
    EXPECT_NE(shown.find("MsvAvNbDomainName"), shown.npos) << shown;
}

TEST(NtlmsspRecords, APairBeyondItsListIsAnError) {
    no_log quiet;
    AV_PAIR_LIST list;
    for (const auto &[bytes, pairs] : {std::pair("00000000 ffff", 1),
                                       {"0100020061000000 0000", 2},
                                       {"01000200 6100", 1},
                                       {"", 0}}) {
        EXPECT_EQ(ndr_pull_struct_blob(unhex(bytes), list), NDR_ERR_SUCCESS) << bytes;
        EXPECT_EQ(list.pair.size(), size_t(pairs)) << bytes;
    }
    for (const char *bytes : {"00", "01000300 6100", "06000200 0000"})
        EXPECT_NE(ndr_pull_struct_blob(unhex(bytes), list), NDR_ERR_SUCCESS) << bytes;
}
