#include "auth/schannel_store.h"
#include "base/frame.h"
#include "config/testing.h"
#include "crypto/password_hash.h"
#include "text/testing.h"

namespace {

struct SchannelStore : testing::Test {
    const std::string path = suite_directory() + "/schannel_store.kvs";
    hmem_frame frame;
    netlogon_creds_CredentialState client, server;

    SchannelStore() {
        const netr_Credential here{unhex<8>("0102030405060708")},
            there{unhex<8>("1112131415161718")};
        std::array<uint8_t, 16> password;
        netr_Credential initial, answer;
        E_md4hash("Password", password);
        client = netlogon_creds_client_init("PC1$", "PC1", here, there, password, initial,
                                            NETLOGON_NEG_STRONG_KEYS);
        server = *netlogon_creds_server_init("PC1$", "PC1", 2, here, there, password, initial,
                                             answer, NETLOGON_NEG_STRONG_KEYS);
    }

    // The value under a key of the file, after it was changed if need be.
    std::string value(const char *key, std::optional<DATA_BLOB> change = {}) {
        hmem_frame own;
        kvs_wrap *file = kvs_wrap_open(own, path.c_str(), 0, 0, O_RDWR | O_CREAT, 0600);
        if (change)
            kvs_store_bystring(file->kvs, key, *change, KVS_REPLACE);
        const auto found = kvs_fetch_bystring(file->kvs, key);
        return found ? hex(*found) : "none";
    }
};

} // namespace

TEST_F(SchannelStore, ChainsAreFoundWhateverTheCaseOfTheName) {
    ASSERT_EQ(schannel_store_session_key(server), NT_STATUS_OK);
    EXPECT_EQ(value("SCHANNEL_STORE_VERSION"), "01000000");
    const std::string bytes = value("SECRETS/SCHANNEL/PC1");
    EXPECT_EQ(bytes.size(), 2 * 92u);
    EXPECT_EQ(bytes.substr(2 * 48, 2 * 20), "02000000"
                                            "04000000"
                                            "00000000"
                                            "04000000"
                                            "50433100");

    netlogon_creds_CredentialState found;
    ASSERT_EQ(schannel_fetch_session_key("pc1", found), NT_STATUS_OK);
    EXPECT_EQ(found.session_key, server.session_key);
    EXPECT_EQ(found.seed, server.seed);
    EXPECT_EQ(found.account_name, "PC1$");
    no_log quiet;
    EXPECT_EQ(schannel_fetch_session_key("pc2", found), NT_STATUS_OBJECT_NAME_NOT_FOUND);
}

TEST_F(SchannelStore, OnlyARightAuthenticatorMovesTheStoredChain) {
    no_log quiet;
    kvs_wrap *store = open_schannel_session_store(frame);
    ASSERT_TRUE(store);
    ASSERT_EQ(schannel_store_session_key_kvs(store, server), NT_STATUS_OK);
    netr_Authenticator call, wrong, answer;
    netlogon_creds_client_authenticator(client, call);
    wrong = call;
    wrong.cred.data[7] ^= 1;

    const std::string before = value("SECRETS/SCHANNEL/PC1");
    const auto step = [&](const char *computer, bool in_use, const netr_Authenticator &received) {
        return schannel_creds_server_step_check_kvs(store, computer, true, in_use, received, answer,
                                                    nullptr);
    };
    EXPECT_EQ(step("PC1", true, wrong), NT_STATUS_ACCESS_DENIED);
    EXPECT_EQ(step("PC1", false, call), NT_STATUS_ACCESS_DENIED);
    EXPECT_EQ(step("PC2", false, call), NT_STATUS_ACCESS_DENIED);
    EXPECT_EQ(step("PC2", true, call), NT_STATUS_OBJECT_NAME_NOT_FOUND);
    EXPECT_EQ(value("SECRETS/SCHANNEL/PC1"), before);

    ASSERT_EQ(step("PC1", true, call), NT_STATUS_OK);
    EXPECT_TRUE(netlogon_creds_client_check(client, &answer.cred));
    EXPECT_NE(value("SECRETS/SCHANNEL/PC1"), before);
    EXPECT_EQ(step("PC1", true, call), NT_STATUS_ACCESS_DENIED); // once only
}

TEST_F(SchannelStore, ItsVersionDecidesWhetherItIsUsed) {
    no_log quiet;
    constexpr const char *version = "SCHANNEL_STORE_VERSION";
    for (const auto &[stored, usable, kept] : {std::tuple("01000000", true, true),
                                               {"02000000", true, false},
                                               {"03000000", false, true},
                                               {"0100", false, true}}) {
        value("old", unhex("00"));
        value(version, unhex(stored));
        kvs_wrap *store = open_schannel_session_store(frame);
        EXPECT_EQ(store != nullptr, usable) << stored;
        hmem_free(store);
        EXPECT_EQ(value("old"), kept ? "00" : "none") << stored;
        EXPECT_EQ(value(version), usable ? "01000000" : stored);
    }
}
