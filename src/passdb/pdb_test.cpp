// What the account database does around its backend.
#include "dbwrap/gencache.h"
#include "passdb/idmap_cache.h"
#include "passdb/local_domain.h"
#include "passdb/machine_sid.h"
#include "passdb/pdb.h"
#include "passdb/testing.h"
#include "security/util_sid.h"

namespace {

// Knows nobody and counts the questions. Its RIDs are all those of the group "None".
struct nobody final : pdb_methods {
    static inline int lookups, new_rids;
    NTSTATUS getsampwsid(samu *, const dom_sid &) override {
        lookups++;
        return NT_STATUS_NO_SUCH_USER;
    }
    uint32_t capabilities() override { return PDB_CAP_STORE_RIDS; }
    bool new_rid(uint32_t &rid) override {
        new_rids++;
        rid = RID_USERS;
        return true;
    }
};

NTSTATUS init(pdb_methods *&methods, const char *) {
    methods = hmem_make<nobody>(hmem_autofree_context());
    nobody::lookups = nobody::new_rids = 0;
    return NT_STATUS_OK;
}

NTSTATUS other_init(pdb_methods *&, const char *) { return NT_STATUS_UNSUCCESSFUL; }

class Pdb : public PassdbTest {
  protected:
    Pdb() {
        (void)smb_register_passdb(PASSDB_INTERFACE_VERSION, "nobody", init);
        lp_do_parameter(-1, "passdb backend", "nobody:somewhere");
        initialize_password_db(true, nullptr);
    }
    ~Pdb() override { lp_do_parameter(-1, "algorithmic rid base", "1000"); }
};

} // namespace

TEST_F(Pdb, OneBackendForEachName) {
    EXPECT_EQ(smb_register_passdb(18, "late", init), NT_STATUS_OBJECT_TYPE_MISMATCH);
    EXPECT_EQ(smb_register_passdb(PASSDB_INTERFACE_VERSION, nullptr, init),
              NT_STATUS_INVALID_PARAMETER);
    EXPECT_EQ(smb_register_passdb(PASSDB_INTERFACE_VERSION, "nobody", other_init),
              NT_STATUS_OBJECT_NAME_COLLISION);
    EXPECT_EQ(pdb_find_backend_entry("nobody"), init);
    EXPECT_EQ(pdb_find_backend_entry("Nobody"), nullptr);
    pdb_methods *methods;
    EXPECT_EQ(make_pdb_method_name(methods, "nosuch"), NT_STATUS_INVALID_PARAMETER);
}

TEST_F(Pdb, AccountsBySid) {
    samu *sam = samu_new(frame);
    EXPECT_FALSE(pdb_getsampwsid(sam, *dom_sid_parse_hmem("S-1-5-21-1-2-3-501")));
    EXPECT_TRUE(pdb_getsampwsid(sam, local_sid(RID_GUEST)));
    EXPECT_EQ(sam->username, "nobody");
    EXPECT_EQ(nobody::lookups, 0);
    EXPECT_FALSE(pdb_getsampwsid(sam, local_sid(1000)));
    EXPECT_EQ(nobody::lookups, 1);
}

TEST_F(Pdb, NeverDeletesOrRenamesRoot) {
    samu *root = samu_new(frame), *stranger = samu_new(frame);
    ASSERT_TRUE(pdb_set_user_sid(root, *dom_sid_add_rid(global_sid_Unix_Users, 0), SAMU_VALUE_SET));
    EXPECT_EQ(pdb_delete_user(root), NT_STATUS_ACCESS_DENIED);
    EXPECT_EQ(pdb_rename_sam_account(root, "other"), NT_STATUS_ACCESS_DENIED);
    ASSERT_TRUE(pdb_set_user_sid(stranger, local_sid(1000), SAMU_VALUE_SET));
    EXPECT_EQ(pdb_delete_user(stranger), NT_STATUS_NO_SUCH_USER);
}

TEST_F(Pdb, GivesUpWhenAllRidsAreInUse) {
    uint32_t rid;
    EXPECT_FALSE(pdb_new_rid(rid));
    EXPECT_EQ(nobody::new_rids, 250);
    lp_do_parameter(-1, "algorithmic rid base", "2000");
    EXPECT_FALSE(pdb_new_rid(rid));
    EXPECT_EQ(nobody::new_rids, 250);
}

TEST_F(Pdb, RememberedIds) {
    const dom_sid sid = *dom_sid_parse_hmem("S-1-5-21-1-2-3-4"), null_sid{};
    dom_sid found;
    uid_t id;
    bool expired;
    idmap_cache_set_sid2uid(sid, 1000);
    ASSERT_TRUE(idmap_cache_find_sid2uid(sid, id, expired));
    EXPECT_EQ(id, 1000u);
    EXPECT_FALSE(expired);
    ASSERT_TRUE(idmap_cache_find_uid2sid(1000, found, expired));
    EXPECT_EQ(found, sid);
    EXPECT_FALSE(idmap_cache_find_sid2gid(sid, id, expired));

    idmap_cache_set_sid2uid(sid, uid_t(-1)); // no uid
    ASSERT_TRUE(idmap_cache_find_sid2uid(sid, id, expired));
    EXPECT_EQ(id, uid_t(-1));
    idmap_cache_set_sid2uid(null_sid, 1000); // no SID
    ASSERT_TRUE(idmap_cache_find_uid2sid(1000, found, expired));
    EXPECT_TRUE(is_null_sid(found));

    // What is no number must not become root.
    for (const char *value : {"", "1000x", "4294967296"}) {
        gencache_set(("IDMAP/SID2UID/" + dom_sid_string(sid)).c_str(), value, time(nullptr) + 60);
        EXPECT_FALSE(idmap_cache_find_sid2uid(sid, id, expired)) << value;
    }
}
