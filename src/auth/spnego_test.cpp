#include "auth/spnego.h"
#include "ndr/asn1.h"
#include "text/testing.h"

#include <gtest/gtest.h>

namespace {

const spnego_mechs both{MECH_KERBEROS, MECH_NTLMSSP};
const std::string ntlmssp = "a10c060a2b06010401823702020a"; // as supportedMech

// The members of a response inside their two tags.
DATA_BLOB response(const std::string &members) {
    const DATA_BLOB octets = unhex(members);
    asn1_data a;
    {
        asn1_pushed c(a, ber_context(1)), s(a, BER_SEQUENCE);
        asn1_write(a, octets);
    }
    return std::move(a.own);
}

DATA_BLOB initial(size_t mechs, const std::string &members) {
    asn1_data a;
    {
        asn1_pushed token(a, ber_application(0));
        asn1_write_OID(a, MECH_SPNEGO);
        asn1_pushed c(a, ber_context(0)), s(a, BER_SEQUENCE);
        {
            asn1_pushed m(a, ber_context(0)), list(a, BER_SEQUENCE);
            while (mechs-- > 0)
                asn1_write_OID(a, MECH_NTLMSSP);
        }
        asn1_write(a, unhex(members));
    }
    return std::move(a.own);
}

const std::string hint = "a307 3005a0031b0178"; // the principal "x"

} // namespace

TEST(Spnego, TheClientsTokens) {
    const DATA_BLOB message(40, 7);
    EXPECT_EQ(hex(gen_negTokenInit(MECH_NTLMSSP, message)),
              "604806062b0601050502a03e303ca00e300c060a2b06010401823702020aa22a0428" +
                  hex(message));
    const DATA_BLOB longer(300, 7);
    EXPECT_EQ(hex(spnego_gen_auth(longer)), "a182013830820134a28201300482012c" + hex(longer));
}

TEST(Spnego, TheServersOfferIsRead) {
    const struct {
        size_t mechs;
        std::string members;
        bool sound;
        std::optional<std::string> principal;
    } cases[] = {{2, "", true, {}},
                 {19, hint, true, "x"},
                 {20, hint, false, {}},
                 {1, "a1040302 0780" + hint, true, "x"}, // flags
                 {1, "a2030401aa" + hint, true, "x"},    // a token of its own
                 {1, "a1040302 0780 a2030401aa" + hint, true, "x"},
                 {1, hint + "a2030401aa", false, {}},
                 {1, "a3030401aa", false, {}}}; // a MIC is no principal
    for (const auto &[count, members, sound, expected] : cases) {
        spnego_mechs mechs{"old"};
        std::optional<std::string> principal = "old";
        EXPECT_EQ(spnego_parse_negTokenInit(initial(count, members), mechs, principal), sound);
        EXPECT_EQ(mechs, spnego_mechs(sound ? count : 0, MECH_NTLMSSP)) << members;
        EXPECT_EQ(principal, expected) << members;
    }
}

TEST(Spnego, AServersOfferBeginsWithItsName) {
    const auto guid = unhex<16>("000102030405060708090a0b0c0d0e0f");
    const DATA_BLOB blob = spnego_gen_negTokenInit(guid, both, "host$");
    ASSERT_TRUE(std::equal(guid.begin(), guid.end(), blob.begin()));
    spnego_mechs mechs;
    std::optional<std::string> principal;
    EXPECT_TRUE(spnego_parse_negTokenInit(std::span(blob).subspan(16), mechs, principal));
    EXPECT_EQ(mechs, both);
    EXPECT_EQ(principal, "host$");
}

TEST(Spnego, TheServersChallenge) {
    const struct {
        std::string members;
        bool sound;
        std::string token, second;
    } cases[] = {{"a0030a0101" + ntlmssp + "a2030401aa", true, "aa", ""},
                 {"a0030a0101" + ntlmssp + "a2030401aaa3030401bb", true, "aa", "bb"},
                 {"a0030a0100" + ntlmssp + "a2030401aa", false, "", ""}, // nothing to go on with
                 {"a0030a0101a104060206 01a2030401aa", false, "", ""},
                 {"a0030a0101" + ntlmssp, false, "", ""}};
    for (const auto &[members, sound, first, mic] : cases) {
        DATA_BLOB token = response(members), second{1};
        EXPECT_EQ(spnego_parse_challenge(token, token, second), sound) << members;
        EXPECT_EQ(hex(token), first);
        EXPECT_EQ(hex(second), mic);
    }
}

TEST(Spnego, TheLastAnswerFitsTheStatusBesideIt) {
    const NTSTATUS more = NT_STATUS_MORE_PROCESSING_REQUIRED, wrong = NT_STATUS_WRONG_PASSWORD;
    const struct {
        std::string members;
        NTSTATUS status;
        bool sound;
        std::string token;
    } cases[] = {{"a0030a0100", NT_STATUS_OK, true, ""},
                 {"a0030a0101", more, false, ""},
                 {"a0030a0101" + ntlmssp + "a2030401aa", more, true, "aa"},
                 {"a0030a0102", NT_STATUS_OK, false, ""},
                 {"a0030a0102", wrong, true, ""},
                 {"a0030a0100", wrong, false, ""},
                 {"a0030a0100" + ntlmssp + "a2030401aaa3030401bb", NT_STATUS_OK, true, "aa"},
                 {"a0030a0100a3030401bb", NT_STATUS_OK, true, ""}, // every member may be missing
                 {"a0030a0100a2030401aa", NT_STATUS_OK, true, "aa"},
                 {"a0030a0100a3030401bba2030401aa", NT_STATUS_OK, false, ""},
                 {"a0030a0100a40101", NT_STATUS_OK, false, ""},
                 {"a0030a0100a1040602 2b06", NT_STATUS_OK, false, ""}}; // another mechanism
    for (const auto &[members, status, sound, expected] : cases) {
        DATA_BLOB token{1};
        EXPECT_EQ(spnego_parse_auth_response(response(members), status, MECH_NTLMSSP, token), sound)
            << members;
        EXPECT_EQ(hex(token), expected) << members;
    }
    for (NTSTATUS status : {NT_STATUS_OK, wrong}) {
        DATA_BLOB token;
        EXPECT_TRUE(spnego_parse_auth_response(spnego_gen_auth_response({}, status), status,
                                               MECH_NTLMSSP, token));
    }
}

TEST(Spnego, WholeTokensAsRecords) {
    const DATA_BLOB mic = unhex("aabb");
    spnego_token token;
    EXPECT_EQ(spnego_read_data(initial(2, "a3040402aabb"), token), 48);
    EXPECT_EQ(token.negTokenInit.mechListMIC, mic);
    EXPECT_EQ(token.negTokenInit.mechTypes.size(), 2u);
    EXPECT_GT(spnego_read_data(initial(1, hint), token), 0);
    EXPECT_EQ(token.negTokenInit.targetPrincipal, "x");
    EXPECT_TRUE(token.negTokenInit.mechListMIC.empty());
    EXPECT_EQ(spnego_read_data(initial(1, "a40101"), token), -1);
    EXPECT_EQ(spnego_read_data({}, token), -1);

    EXPECT_GT(spnego_read_data(response("a2030401aa"), token), 0);
    EXPECT_EQ(token.type, spnego_token::NEG_TOKEN_TARG);
    EXPECT_EQ(token.negTokenTarg.negResult, SPNEGO_ACCEPT_COMPLETED);
    DATA_BLOB written;
    token.negTokenTarg.negResult = SPNEGO_NONE_RESULT;
    EXPECT_EQ(spnego_write_data(written, token), 9);
    EXPECT_EQ(written, response("a2030401aa"));

    token = {};
    token.negTokenInit.mechTypes = both;
    token.negTokenInit.mechListMIC = mic;
    ASSERT_GT(spnego_write_data(written, token), 0);
    ASSERT_GT(spnego_read_data(written, token), 0);
    EXPECT_EQ(token.negTokenInit.targetPrincipal, "\xaa\xbb"); // in the form of a principal
    EXPECT_TRUE(token.negTokenInit.mechListMIC.empty());
}

TEST(Spnego, ATokenOfTheOtherTypeIsNoAnswer) {
    DATA_BLOB token;
    EXPECT_TRUE(spnego_parse_auth(response("a2030401aa"), token));
    EXPECT_EQ(hex(token), "aa");
    EXPECT_FALSE(spnego_parse_auth(initial(1, "a2030401aa"), token));
    EXPECT_TRUE(token.empty());
    spnego_mechs mechs;
    EXPECT_TRUE(parse_negTokenTarg(initial(1, "a2030401aa"), mechs, token));
    EXPECT_EQ(hex(token), "aa");
    EXPECT_FALSE(parse_negTokenTarg(initial(1, ""), mechs, token));
    EXPECT_TRUE(token.empty() && mechs.empty());
}

TEST(Spnego, ThereIsNoKerberosTicket) {
    DATA_BLOB token, key;
    EXPECT_EQ(spnego_gen_negTokenTarg("host$", 0, token, key, 0, nullptr), 1);
    EXPECT_TRUE(token.empty());

    const DATA_BLOB ticket = unhex("aabbcc");
    std::array<uint8_t, 2> id;
    const DATA_BLOB wrapped = spnego_gen_krb5_wrap(ticket, unhex<2>("0100"));
    EXPECT_EQ(hex(wrapped), "601006092a864886f7120102020100aabbcc");
    EXPECT_TRUE(spnego_parse_krb5_wrap(wrapped, token, id));
    EXPECT_EQ(hex(token) + hex(id), "aabbcc0100");
    EXPECT_FALSE(spnego_parse_krb5_wrap(spnego_gen_krb5_wrap({}, id), token, id));
}
