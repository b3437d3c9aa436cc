/*
 * Tests logons, logoffs, trust calls, password changes and the credential cache against a
 * bridge_daemon, which gives prepared answers by command and logs the requests. Offsets are plain
 * numbers, so a changed constant in layout.h makes a test fail. The answers refusal and
 * user_information are shared, and some tests alter a copy. In the lists of commands, 0 and 48
 * come from setting up the connection, and an empty list means that nothing was sent at all.
 */
#include "nsbridge/nsbclient.h"
#include "nsbridge/testing.h"

#include <gtest/gtest.h>

using commands = std::vector<uint32_t>;

// ---- logon and logoff

static const bridge_answer refusal = {.result = 1,
                                      .fields = {{8, bridge_number(0xC000006D)},
                                                 {12, "NT_STATUS_LOGON_FAILURE"},
                                                 {268, "Wrong password"},
                                                 {524, bridge_number(9)},
                                                 {808, bridge_number(3)},
                                                 {816, bridge_number(8)}}};

// With two groups of the domain and one SID from elsewhere.
static bridge_answer user_information() {
    // The fields at 848 and 888 are the first and the last of the six times. The logon count at
    // 896 is too large for 16 bits on purpose. RID 513 stands both at 908 and, as 0x201, in the
    // extra data, so it appears twice among the SIDs.
    return {.fields = {{528, "0123456789abcdef"},
                       {544, "01234567"},
                       {848, std::string(8, '\x01')},
                       {888, std::string(8, '\x02')},
                       {896, bridge_number(0x10005)},
                       {904, bridge_number(1000)},
                       {908, bridge_number(513)},
                       {912, bridge_number(1)},
                       {924, bridge_number(1)},
                       {928, "S-1-5-21-1-2-3"},
                       {1184, "jo"},
                       {1440, "Jo Doe"},
                       {2976, "DOM"}},
            .extra = "0x00000201:0x00000007\nS-1-5-32-544:0x0000000F\n"};
}

// Puts the SIDs and their attributes, in decimal, into one string, so that a single comparison
// covers their number, order and content.
static std::string sids_of(const nsbcAuthUserInfo &info) {
    std::string text;
    for (const nsbcSidWithAttr &sid : info.sids)
        text += nsbcSidToString(sid.sid) + ":" + std::to_string(sid.attributes) + " ";
    return text;
}

// The level keeps its default, so these parameters lead to NSBR_CMD_AUTH_PLAIN.
static nsbcAuthParams jo() {
    nsbcAuthParams params;
    params.account_name = "jo";
    params.password = secret("pass");
    return params;
}

TEST(Logon, ARefusalTellsItsReason) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_AUTH_PLAIN, refusal);
    daemon.answer(NSBR_CMD_LOGOFF, refusal);
    nsbcAuthErrorInfo error;
    // The answer has a failed result and an NT status. The status goes first, so the error is not
    // the NSBC_ERR_DOMAIN_NOT_FOUND that nsbcLogoffUser returns below for the same answer.
    EXPECT_EQ(nsbcAuthenticateUserEx(jo(), nullptr, &error), NSBC_ERR_AUTH_ERROR);
    EXPECT_EQ(error.nt_status, NT_STATUS_LOGON_FAILURE);
    EXPECT_EQ(error.nt_string + ": " + error.display_string,
              "NT_STATUS_LOGON_FAILURE: Wrong password");
    EXPECT_EQ(error.pam_error, 9);
    // No error structure is passed here, and the refusal must still be reported.
    EXPECT_EQ(nsbcAuthenticateUser("jo", secret("pass")), NSBC_ERR_AUTH_ERROR);
    EXPECT_EQ(nsbcLogoffUserEx({.user_name = "jo"}), NSBC_ERR_AUTH_ERROR);
    EXPECT_EQ(nsbcLogoffUser("jo", 0), NSBC_ERR_DOMAIN_NOT_FOUND); // which does not look at it

    daemon.answer(NSBR_CMD_AUTH_PLAIN, {});
    EXPECT_EQ(nsbcAuthenticateUserEx(jo(), nullptr, &error), NSBC_ERR_SUCCESS);
    // The structure still held the refusal from above, so this shows that a new call resets it.
    EXPECT_EQ(error.nt_status, NT_STATUS_OK);
}

TEST(Logon, APasswordGoesOutWithTheDomainBeforeTheUser) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_AUTH_PLAIN, {});
    nsbcAuthParams params = jo();
    // Joined with the 0x0E of every logon this gives the 0x10E expected below.
    params.flags = 0x100;
    EXPECT_EQ(nsbcAuthenticateUserEx(params), NSBC_ERR_SUCCESS);
    EXPECT_EQ(daemon.commands(), (commands{0, 48, 13})); // nobody asked for the separator
    EXPECT_EQ(daemon.log().back().text(280), "jo");
    EXPECT_EQ(daemon.log().back().text(536), "pass");
    EXPECT_EQ(daemon.log().back().get(20), 0x10Eu);
    params.domain_name = "DOM";
    // The domain makes put_user ask for the separator first. The daemon answers that with a
    // backslash without being prepared for it.
    EXPECT_EQ(nsbcAuthenticateUserEx(params), NSBC_ERR_SUCCESS);
    EXPECT_EQ(daemon.log().back().text(280), "DOM\\jo");
}

TEST(Logon, ADomainIsNeverTakenForItsUser) {
    bridge_daemon daemon;
    // The missing separator is read as a zero, which would end the text right behind DOM. Both
    // calls have to stop after NSBR_CMD_INFO, so the log shows 38 twice but neither 13 nor 64.
    daemon.answer(NSBR_CMD_INFO, {}); // without a separator
    daemon.answer(NSBR_CMD_AUTH_PLAIN, {});
    nsbcAuthParams params = jo();
    params.domain_name = "DOM";
    EXPECT_EQ(nsbcAuthenticateUserEx(params), NSBC_ERR_INVALID_RESPONSE);
    nsbcCredentialCacheInfo info;
    EXPECT_EQ(nsbcCredentialCache({.account_name = "jo", .domain_name = "DOM"}, info),
              NSBC_ERR_INVALID_RESPONSE);
    EXPECT_EQ(daemon.commands(), (commands{0, 48, 38, 38}));
}

TEST(Logon, ResponsesThatAreTooLongGoBehindTheRecord) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_AUTH_RESPONSE, {});
    // 24 bytes fit easily, 256 fill the NT field exactly, and 300 have to go into the extra data.
    for (size_t size : {24, 256, 300}) {
        const std::string response(size, 'n');
        nsbcAuthParams params = jo();
        params.level = 3;
        params.domain_name = "DOM";
        params.challenge = {'c', 'h', 'a', 'l', 'l', 'e', 'n', 'g'};
        params.lm_response = params.nt_response = secret(response);
        EXPECT_EQ(nsbcAuthenticateUserEx(params), NSBC_ERR_SUCCESS);
        const bridge_request request = daemon.log().back();
        const bool is_long = size > 256;
        EXPECT_TRUE(request.privileged);
        EXPECT_EQ(request.record.substr(280, 8), "challeng");
        EXPECT_EQ(request.text(292) + request.text(548), "joDOM");
        // At 300 bytes the two responses differ: the LM length is that of the cut response, 256,
        // while the NT length stays 300.
        EXPECT_EQ(request.get(1060), std::min<size_t>(size, 256));
        EXPECT_EQ(request.get(1320), size);
        // Four times the letter n. For a long response the field must stay empty and not hold its
        // beginning.
        EXPECT_EQ(request.get(1064), is_long ? 0 : 0x6E6E6E6Eu);
        EXPECT_EQ(request.extra, is_long ? response : "");
        // 0x0E with LONG_NT_RESPONSE, 0x10000, added gives 0x1000E.
        EXPECT_EQ(request.get(20), is_long ? 0x1000Eu : 0x0Eu);
    }
}

TEST(Logon, ParametersThatMakeNoSenseAreNotSent) {
    bridge_daemon daemon;
    nsbcAuthParams params = jo();
    // Level 2 has a case and an error of its own, while 0 and 4 end in the default case.
    for (const auto &[level, error] : {std::pair(0, NSBC_ERR_INVALID_PARAM),
                                       {2, NSBC_ERR_NOT_IMPLEMENTED},
                                       {4, NSBC_ERR_INVALID_PARAM}}) {
        params.level = level;
        EXPECT_EQ(nsbcAuthenticateUserEx(params), error) << level;
    }
    EXPECT_EQ(nsbcAuthenticateUser("", secret("pass")), NSBC_ERR_INVALID_PARAM);
    // A field of 256 bytes takes 255 characters and the ending zero, so this is one too many. The
    // 1024 characters below miss their field in the same way.
    EXPECT_EQ(nsbcAuthenticateUser("jo", secret(std::string(256, 'x'))), NSBC_ERR_INVALID_PARAM);
    EXPECT_EQ(nsbcLogonUser({.user_name = "jo",
                             .password = {},
                             .blobs = {{"membership_of", 0, secret(std::string(1024, 'S'))}}}),
              NSBC_ERR_INVALID_PARAM);
    EXPECT_EQ(nsbcPingDc("DOM"), NSBC_ERR_NOT_IMPLEMENTED);
    // The parameters are checked before the first exchange, so not even 0 and 48 were sent.
    EXPECT_EQ(daemon.commands(), commands{});
}

TEST(Logon, TheUserComesWithAllSids) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_AUTH_PLAIN, user_information());
    nsbcAuthUserInfo info;
    ASSERT_EQ(nsbcAuthenticateUserEx(jo(), &info), NSBC_ERR_SUCCESS);
    EXPECT_EQ(sids_of(info), "S-1-5-21-1-2-3-1000:0 S-1-5-21-1-2-3-513:0 S-1-5-21-1-2-3-513:7 "
                             "S-1-5-32-544:15 ");
    EXPECT_EQ(info.account_name + info.full_name + info.domain_name, "joJo DoeDOM");
    EXPECT_EQ(info.user_session_key.text(), "0123456789abcdef");
    EXPECT_EQ(info.lm_session_key.text(), "01234567");
    EXPECT_EQ(info.logon_time, 0x0101010101010101u);
    // The sixth time lies at 848 + 5 * 8 = 888. Checking the first and the last shows that the
    // steps between them are right.
    EXPECT_EQ(info.password_must_change, 0x0202020202020202u);
    // Only the lower 16 bits of 0x10005 remain.
    EXPECT_EQ(info.logon_count, 5);

    // The domain SID in full already has 15 sub-authorities, so no RID can be added to it.
    const std::string good = user_information().extra,
                      full = "S-1-5-1-2-3-4-5-6-7-8-9-10-11-12-13-14-15";
    // The rows are, in order: no extra data, a last line without its newline, attributes without
    // 0x, a SID without attributes, a SID without sub-authorities, a domain that is no SID and a
    // domain SID that is full.
    for (const auto &[domain, extra, error] :
         std::initializer_list<std::tuple<std::string, std::string, nsbcErr>>{
             {"S-1-5-21", "", NSBC_ERR_INVALID_RESPONSE},
             {"S-1-5-21", good.substr(0, good.size() - 1), NSBC_ERR_INVALID_RESPONSE},
             {"S-1-5-21", "0x201:7\nS-1-5-32-544:0xF\n", NSBC_ERR_INVALID_RESPONSE},
             {"S-1-5-21", "0x201:0x7\nS-1-5-32-544\n", NSBC_ERR_INVALID_RESPONSE},
             {"S-1-5-21", "0x201:0x7\nS-1-5:0xF\n", NSBC_ERR_INVALID_SID},
             {"nonsense", good, NSBC_ERR_INVALID_PARAM},
             {full, good, NSBC_ERR_INVALID_SID}}) {
        bridge_answer damaged = user_information();
        damaged.fields[928] = domain + '\0';
        damaged.extra = extra;
        daemon.answer(NSBR_CMD_AUTH_PLAIN, damaged);
        EXPECT_EQ(nsbcAuthenticateUserEx(jo(), &info), error) << domain << extra;
    }
    // Still the four SIDs of the first call, although some rows fail after several SIDs were read:
    // the result is moved over only at the end.
    EXPECT_EQ(info.sids.size(), 4u); // untouched
}

TEST(Logon, BlobsSteerALogonAndComeBack) {
    bridge_daemon daemon;
    bridge_answer answer = user_information();
    answer.fields[552] = "FILE:/tmp/cc";
    answer.fields[820] = bridge_number(24);
    daemon.answer(NSBR_CMD_AUTH_PLAIN, answer);
    nsbcLogonUserInfo info;
    nsbcUserPasswordPolicyInfo policy;
    // The blobs cover the special cases: a name in other case, text behind a zero, a number of 2
    // bytes, one with more than 4, a name that comes twice, an unknown name and a blob without
    // data.
    ASSERT_EQ(nsbcLogonUser({.user_name = "DOM\\jo",
                             .password = secret("pass"),
                             .blobs = {{"KRB5_cc_type", 0, secret(std::string("FILE\0more", 9))},
                                       {"user_uid", 0, secret("\x01\x02")},
                                       {"flags", 0, secret(bridge_number(0x100) + "more")},
                                       {"membership_of", 0, secret("S-1-5-21-1234")},
                                       {"membership_of", 0, secret("S-1-5-21-7")},
                                       {"unknown", 0, secret("x")},
                                       {"flags", 0, {}}}},
                            &info, nullptr, &policy),
              NSBC_ERR_SUCCESS);
    const bridge_request request = daemon.log().back();
    EXPECT_EQ(request.text(280), "DOM\\jo");
    // The second membership_of has replaced the first.
    EXPECT_EQ(request.text(792), "S-1-5-21-7");
    EXPECT_EQ(request.text(1816), "FILE");
    // The two bytes 01 02 are the lower half of a little-endian number, and the upper half is
    // filled with zeros.
    EXPECT_EQ(request.get(2072), 0x201u);
    // Of the first flags blob only the 4 bytes of 0x100 count, not the text behind them. The empty
    // one at the end changes nothing.
    EXPECT_EQ(request.get(20), 0x10Eu);
    EXPECT_EQ(info.info.account_name, "jo");
    // The answer has no text at UNIX_NAME, so there is no unix_username blob.
    ASSERT_EQ(info.blobs.size(), 1u);
    EXPECT_EQ(info.blobs[0].name, "krb5ccname");
    EXPECT_EQ(info.blobs[0].data.text(), std::string("FILE:/tmp/cc\0", 13));
    EXPECT_EQ(policy.password_history, 24u);
}

TEST(Logon, ALogoffNamesItsCredentialCache) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_LOGOFF, {});
    EXPECT_EQ(nsbcLogoffUser("jo", 7, "cc"), NSBC_ERR_SUCCESS);
    EXPECT_EQ(nsbcLogoffUserEx({.user_name = "jo",
                                .blobs = {{"ccfilename", 0, secret("cc")},
                                          {"user_uid", 0, secret(bridge_number(7))}}}),
              NSBC_ERR_SUCCESS);
    // Both forms of the logoff must produce the same request. They are entries 2 and 3, behind the
    // two of the set-up.
    for (size_t i : {2, 3}) {
        const bridge_request request = daemon.log().at(i);
        EXPECT_EQ(request.text(280) + request.text(536), "jocc");
        EXPECT_EQ(request.get(792), 7u);
    }
}

TEST(Logon, TrustAccountsAreTheDaemonsOwnMatter) {
    bridge_daemon daemon;
    nsbcAuthErrorInfo error;
    // The same refusal for all three commands shows that each of them looks at the NT status.
    for (uint32_t command : {NSBR_CMD_CHECK_TRUST, NSBR_CMD_CHANGE_TRUST, NSBR_CMD_PING_DC})
        daemon.answer(command, refusal);
    EXPECT_EQ(nsbcCheckTrustCredentials("DOM", &error), NSBC_ERR_AUTH_ERROR);
    EXPECT_TRUE(daemon.log().back().privileged);
    EXPECT_EQ(daemon.log().back().text(24), "DOM");
    EXPECT_EQ(error.nt_status, NT_STATUS_LOGON_FAILURE);
    EXPECT_EQ(nsbcChangeTrustCredentials(), NSBC_ERR_AUTH_ERROR);
    // The ping works only without a domain; with one it is turned down before anything is sent.
    EXPECT_EQ(nsbcPingDc(), NSBC_ERR_AUTH_ERROR);
}

// ---- password changes

TEST(PasswordChange, OnlyAWholePasswordIsSent) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_CHANGE_PASSWORD, {});
    // With the ending zero this fills the field of 256 bytes exactly.
    const std::string longest(255, 'x');
    EXPECT_EQ(nsbcChangeUserPassword("jo", secret("old"), secret(longest + 'x')),
              NSBC_ERR_INVALID_PARAM);
    // The zero in the middle would end the text, and the new password would be just a.
    EXPECT_EQ(nsbcChangeUserPassword("jo", secret("old"), secret(std::string("a\0b", 3))),
              NSBC_ERR_INVALID_PARAM);
    EXPECT_EQ(daemon.commands(), commands{});
    EXPECT_EQ(nsbcChangeUserPassword("jo", secret("old"), secret(longest)), NSBC_ERR_SUCCESS);
    const bridge_request request = daemon.log().back();
    EXPECT_EQ(request.text(280) + request.text(536), "joold");
    EXPECT_EQ(request.text(792), longest);
}

TEST(PasswordChange, EncryptedBuffersGoWithTheirLengths) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_CHANGE_PASSWORD_RESPONSE, {});
    nsbcPasswordChangeParams params;
    params.account_name = "jo";
    params.level = 2;
    params.new_nt_buffer = secret(std::string(516, 'N'));
    params.old_nt_hash = secret(std::string(16, 'n'));
    // One byte less than the field holds, to show that the length of the data is sent and not that
    // of the field. The LM hash is left empty for the same reason.
    params.new_lm_buffer = secret(std::string(515, 'L'));
    EXPECT_EQ(nsbcChangeUserPasswordEx(params), NSBC_ERR_INVALID_PARAM); // no domain
    params.domain_name = "DOM";
    EXPECT_EQ(nsbcChangeUserPasswordEx(params), NSBC_ERR_SUCCESS);
    const bridge_request request = daemon.log().back();
    EXPECT_EQ(request.text(280) + request.text(536), "joDOM");
    // 516 is 0x0204, so the two bytes behind the buffer are 04 and 02, the lower one first.
    EXPECT_EQ(request.record.substr(792, 518), std::string(516, 'N') + "\x04\x02");
    EXPECT_EQ(request.record.substr(1310, 18), std::string(16, 'n') + '\x10' + '\0');
    // The lengths stand behind the full fields, whatever the data fills: 1328 + 516 = 1844 for the
    // LM buffer and 1846 + 16 = 1862 for the LM hash.
    EXPECT_EQ(request.get<uint16_t>(1844), 515);
    EXPECT_EQ(request.get<uint16_t>(1862), 0);
    // One byte more than the field has, which would run into the length behind it.
    params.old_lm_hash = secret(std::string(17, 'l'));
    EXPECT_EQ(nsbcChangeUserPasswordEx(params), NSBC_ERR_INVALID_PARAM);
}

TEST(PasswordChange, ItIsDoneOnlyWhenTheDaemonSaysSoTwice) {
    bridge_daemon daemon;
    nsbcPasswordChangeParams params;
    params.account_name = "jo";
    // The outcome is the same for both results, because an NT status other than 0 is enough to
    // make the change fail.
    for (uint32_t result : {1, 2}) {
        bridge_answer answer = refusal;
        answer.result = result;
        daemon.answer(NSBR_CMD_CHANGE_PASSWORD, answer);
        nsbcAuthErrorInfo error;
        uint32_t reason;
        nsbcUserPasswordPolicyInfo policy;
        EXPECT_EQ(nsbcChangeUserPasswordEx(params, &error, &reason, &policy),
                  NSBC_ERR_PWD_CHANGE_FAILED);
        EXPECT_EQ(error.nt_status, NT_STATUS_LOGON_FAILURE);
        EXPECT_EQ(reason, 3u);
        EXPECT_EQ(policy.min_length, 8u);
    }
    // Now the daemon cannot be reached. The socket has to be closed as well, because an open
    // connection would be used again and the new directory would not matter.
    nsbridged.directory = "/nonexistent";
    nsbridge_close_sock();
    uint32_t reason;
    EXPECT_EQ(nsbcChangeUserPasswordEx(params, nullptr, &reason), NSBC_ERR_PWD_CHANGE_FAILED);
    // The reason is read from an answer that never came, which gives 0 and not the UINT32_MAX set
    // at the start.
    EXPECT_EQ(reason, 0u);
}

// ---- passwords that the daemon remembers

static const nsbcNamedBlob challenge{"Challenge_Blob", 0, secret("their challenge")};

TEST(CredentialCache, OneBlobGoesOutAndTokenAndKeyComeBack) {
    bridge_daemon daemon;
    daemon.answer(
        NSBR_CMD_CCACHE_NTLM_AUTH,
        {.fields = {{8, "0123456789abcdef"}, {24, bridge_number(5)}}, .extra = "token..."});
    nsbcCredentialCacheInfo info;
    // The first blob is skipped for having no data, so the challenge is the first that counts. The
    // one behind it is not looked at any more.
    ASSERT_EQ(nsbcCredentialCache({.account_name = "u",
                                   .domain_name = "DOM",
                                   .blobs = {{"initial_blob", 0, {}}, // has nothing to send
                                             challenge,
                                             {"initial_blob", 0, secret("second")}}},
                                  info),
              NSBC_ERR_SUCCESS);
    // NSBR_CMD_INFO, 38, comes before the request itself because of the domain.
    EXPECT_EQ(daemon.commands(), (commands{0, 48, 38, 64}));
    const bridge_request request = daemon.log().back();
    EXPECT_EQ(request.get(280), getuid());
    EXPECT_EQ(request.text(284), "DOM\\u");
    // Nothing of the other kind was sent, so its length has to stay 0.
    EXPECT_EQ(request.get(540), 0u);
    EXPECT_EQ(request.get(544), challenge.data.size());
    EXPECT_EQ(request.extra, challenge.data.text());
    ASSERT_EQ(info.blobs.size(), 2u);
    EXPECT_EQ(info.blobs[0].name, "auth_blob");
    // The length of 5 in the answer leaves out the dots behind the token.
    EXPECT_EQ(info.blobs[0].data.text(), "token");
    EXPECT_EQ(info.blobs[1].name, "session_key");
    EXPECT_EQ(info.blobs[1].data.text(), "0123456789abcdef");
}

TEST(CredentialCache, NoDomainAndAnEmptyOneDiffer) {
    bridge_daemon daemon;
    nsbcCredentialCacheInfo info;
    // Without a domain the account goes out alone. An empty domain still brings the separator, so
    // a backslash stands before the u.
    for (const auto &[domain, user] : {std::pair(std::optional<std::string>(), "u"), {"", "\\u"}}) {
        // No answer is prepared for this command, so the call fails, but its request is in the log
        // all the same.
        EXPECT_EQ(nsbcCredentialCache({.account_name = "u", .domain_name = domain}, info),
                  NSBC_ERR_DOMAIN_NOT_FOUND);
        EXPECT_EQ(daemon.log().back().text(284), user);
    }
}

TEST(CredentialCache, AnAnswerWithoutItsTokenIsRefused) {
    bridge_daemon daemon;
    // Three bytes of extra data arrive. A length of 0 means there is no token, 4 is one byte more
    // than came, and UINT32_MAX is the largest the field can hold.
    for (uint32_t length : {0u, 4u, UINT32_MAX}) {
        daemon.answer(NSBR_CMD_CCACHE_NTLM_AUTH,
                      {.fields = {{24, bridge_number(length)}}, .extra = "abc"});
        nsbcCredentialCacheInfo info;
        EXPECT_EQ(nsbcCredentialCache({.account_name = "u"}, info), NSBC_ERR_INVALID_RESPONSE);
        EXPECT_TRUE(info.blobs.empty());
    }
}

TEST(CredentialCache, PasswordsAreSavedWhole) {
    bridge_daemon daemon;
    daemon.answer(NSBR_CMD_CCACHE_SAVE, {});
    // There is no room for the ending zero, and a shortened password must not be remembered.
    EXPECT_EQ(nsbcCredentialSave("jo", secret(std::string(256, 'x'))), NSBC_ERR_INVALID_PARAM);
    EXPECT_EQ(nsbcCredentialSave("jo", secret("pass")), NSBC_ERR_SUCCESS);
    const bridge_request request = daemon.log().back();
    EXPECT_EQ(request.get(280), getuid());
    EXPECT_EQ(request.text(284) + request.text(540), "jopass");
}
