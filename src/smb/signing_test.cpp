/*
 * Checks the signing state machine against fixed signatures of one small echo packet. The helpers
 * give a negotiated state and the signed part of the header; the tests then walk through
 * activation, numbering and the handling of wrong signatures. No connection is needed, since the
 * functions work on a state and a span.
 */
#include "smb/signing.h"
#include "text/testing.h"

#include <gtest/gtest.h>

namespace {

// 45 bytes in all: the session header tells 0x29 = 41, then come 32 of SMB header, one word, the
// byte count 4 and "ping".
const char plain[] = "00000029 ff534d42 2b 00000000 08 01c8 0000 0000000000000000"
                     "0000 0108 3412 6400 0500 01 0100 0400 70696e67";

secret key() { return secret(unhex("009e604a6e419cd6a010ed980eea3d8a")); }

smb_signing_state negotiated(bool mandatory) {
    smb_signing_state state = smb_signing_init(true, mandatory);
    EXPECT_TRUE(smb_signing_set_negotiated(state));
    return state;
}

std::string signed_header(const smb_signing_state &state, uint32_t seqnum) {
    DATA_BLOB packet = unhex(plain);
    smb_signing_sign_pdu(state, packet, seqnum);
    // From flags2 at 14 to the end of the signature at 25, so the signed flag shows as 01c8
    // turning into 05c8.
    return hex(std::span(packet).subspan(14, 12));
}

TEST(Signing, TheSignatureHoldsKeyAndResponseNumberAndPacket) {
    smb_signing_state state = negotiated(false), longer = negotiated(false);
    ASSERT_TRUE(smb_signing_activate(state, key()));
    ASSERT_TRUE(smb_signing_activate(longer, key(),
                                     unhex("202122232425262728292a2b2c2d2e2f3031323334353637")));
    EXPECT_EQ(signed_header(state, 2), "05c80000f0cd745ee0f8a7cd");
    EXPECT_EQ(signed_header(longer, 2), "05c80000ef74077659f67c45");

    DATA_BLOB packet = unhex(plain);
    // The cut at 40 falls inside the byte count; the digest sees one run of bytes, so the
    // signature must stay the same.
    const DATA_BLOB rest(packet.begin() + 40, packet.end()); // data that lies elsewhere
    packet.resize(40);
    smb_signing_sign_pdu(state, packet, 2, rest);
    EXPECT_EQ(hex(std::span(packet).subspan(18, 8)), "f0cd745ee0f8a7cd");
}

TEST(Signing, OnlyTheFirstLogonOfAServerThatSignsGivesTheKey) {
    smb_signing_state state = smb_signing_init(false, false);
    EXPECT_FALSE(smb_signing_set_negotiated(state));
    EXPECT_FALSE(smb_signing_activate(state, key()));
    EXPECT_TRUE(smb_signing_is_allowed(smb_signing_init(false, true)));

    state = negotiated(false);
    EXPECT_EQ(signed_header(state, 0), "01c800000000000000000000");
    EXPECT_TRUE(smb_signing_set_bsrspyl(state));
    EXPECT_EQ(signed_header(state, 0), "05c800004253525350594c20");
    // No key yet, so the number does not move.
    EXPECT_EQ(smb_signing_next_seqnum(state, false), 0u);
    EXPECT_FALSE(smb_signing_activate(state, secret()));
    ASSERT_TRUE(smb_signing_activate(state, key()));
    EXPECT_FALSE(smb_signing_activate(state, secret("another")));
    // The same signature as in the test above: the second key was refused and "BSRSPYL " is no
    // longer sent.
    EXPECT_EQ(signed_header(state, 2), "05c80000f0cd745ee0f8a7cd");
    EXPECT_EQ(smb_signing_next_seqnum(state, false), 2u);
    EXPECT_EQ(smb_signing_next_seqnum(state, true), 4u);
    // The one-way request took 4 and left 5; this goes back to 4.
    smb_signing_cancel_reply(state, true);
    EXPECT_EQ(smb_signing_next_seqnum(state, false), 4u);
}

TEST(Signing, AWrongSignatureIsForgivenOnceAtMost) {
    for (const bool mandatory : {false, true}) {
        smb_signing_state state = negotiated(mandatory);
        ASSERT_TRUE(smb_signing_activate(state, key()));
        DATA_BLOB good = unhex(plain);
        smb_signing_sign_pdu(state, good, 3);
        EXPECT_FALSE(smb_signing_check_pdu(state, std::span(good).first(25), 3));

        // A copy, because a wrong signature may clear the state and the original is still needed
        // below.
        smb_signing_state fresh = state;
        EXPECT_EQ(smb_signing_check_pdu(fresh, good, 5), !mandatory);
        EXPECT_EQ(fresh.mac_key.empty(), !mandatory); // turned off

        EXPECT_TRUE(smb_signing_check_pdu(state, good, 3));
        EXPECT_TRUE(smb_signing_is_active(state));
        EXPECT_FALSE(smb_signing_check_pdu(state, good, 5));
        // One changed bit in the body, under the right number, must also be noticed.
        good.back() ^= 1;
        EXPECT_FALSE(smb_signing_check_pdu(state, good, 3));
    }
}

} // namespace
