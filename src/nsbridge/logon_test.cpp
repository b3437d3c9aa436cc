#include "base/testing.h"
#include "nsbridge/nsbclient.h"
#include "nsbridge/testing.h"

using commands = std::vector<uint32_t>;

static const nsbcNamedBlob challenge{"Challenge_Blob", 0, secret("their challenge")};

TEST(CredentialCache, OneBlobGoesOutAndTokenAndKeyComeBack) {
    bridge_daemon daemon;
    daemon.answer(
        NSBR_CMD_CCACHE_NTLM_AUTH,
        {.fields = {{8, "0123456789abcdef"}, {24, bridge_number(5)}}, .extra = "token..."});
    nsbcCredentialCacheInfo info;
    ASSERT_EQ(nsbcCredentialCache({.account_name = "u",
                                   .domain_name = "DOM",
                                   .blobs = {challenge, {"initial_blob", 0, secret("first")}}},
                                  info),
              NSBC_ERR_SUCCESS);
    EXPECT_EQ(daemon.commands(), (commands{0, 48, 38, 64}));
    const bridge_request request = daemon.log().back();
    EXPECT_EQ(request.get(280), getuid());
    EXPECT_EQ(request.text(284), "DOM\\u");
    EXPECT_EQ(request.get(540), 0u);
    EXPECT_EQ(request.get(544), challenge.data.size());
    EXPECT_EQ(request.extra, challenge.data.text());
    ASSERT_EQ(info.blobs.size(), 2u);
    EXPECT_EQ(info.blobs[0].name, "auth_blob");
    EXPECT_EQ(info.blobs[0].data.text(), "token");
    EXPECT_EQ(info.blobs[1].name, "session_key");
    EXPECT_EQ(info.blobs[1].data.text(), "0123456789abcdef");
}

TEST(CredentialCache, NoDomainAndAnEmptyOneDiffer) {
    bridge_daemon daemon;
    nsbcCredentialCacheInfo info;
    for (auto [domain, user] : {std::pair(std::optional<std::string>(), "u"), {"", "\\u"}}) {
        EXPECT_EQ(nsbcCredentialCache({.account_name = "u", .domain_name = domain}, info),
                  NSBC_ERR_DOMAIN_NOT_FOUND);
        EXPECT_EQ(daemon.log().back().text(284), user);
    }
}

TEST(CredentialCache, AnAnswerWithoutItsTokenIsRefused) {
    bridge_daemon daemon;
    for (uint32_t length : {0u, 4u, UINT32_MAX}) {
        daemon.answer(NSBR_CMD_CCACHE_NTLM_AUTH,
                      {.fields = {{24, bridge_number(length)}}, .extra = "abc"});
        nsbcCredentialCacheInfo info;
        EXPECT_EQ(nsbcCredentialCache({.account_name = "u"}, info), NSBC_ERR_INVALID_RESPONSE);
        EXPECT_TRUE(info.blobs.empty());
    }
}
