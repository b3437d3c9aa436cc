/*
 * Exercises access checks, rights mapping, the building, comparing and editing of descriptors, and
 * inheritance, on small descriptors made in memory. The two table-driven tests build a fresh
 * descriptor for each row, so rows cannot influence one another. In the editing test and the one
 * on missing lists, the steps share one descriptor, so their order matters there.
 */
#include "security/inherit.h"
#include "security/secdesc_edit.h"
#include "security/util_seaccess.h"

#include <gtest/gtest.h>

static dom_sid S(const char *text) { return dom_sid_parse_hmem(text).value(); }
static const char *const USER = "S-1-5-21-1-2-3-1000", *const EVERYONE = "S-1-1-0",
                         *const OTHER = "S-1-5-21-1-2-3-1001";
constexpr auto ALLOW = SEC_ACE_TYPE_ACCESS_ALLOWED, DENY = SEC_ACE_TYPE_ACCESS_DENIED;
constexpr auto ALLOW_OBJECT = SEC_ACE_TYPE_ACCESS_ALLOWED_OBJECT,
               DENY_OBJECT = SEC_ACE_TYPE_ACCESS_DENIED_OBJECT;
constexpr uint8_t OI = SEC_ACE_FLAG_OBJECT_INHERIT, CI = SEC_ACE_FLAG_CONTAINER_INHERIT,
                  NP = SEC_ACE_FLAG_NO_PROPAGATE_INHERIT, IO = SEC_ACE_FLAG_INHERIT_ONLY,
                  INHERITED = SEC_ACE_FLAG_INHERITED_ACE;

// Entries are judged in list order: with the user allowed R | W and everyone denied R, a request
// for R fails if the denial stands first and succeeds if it stands second. Object entries differ
// by kind: the allowing one gives nothing here, while the denying one still denies.
TEST(AccessCheck, Lists) {
    // MAX asks for whatever the list yields, and there a denial counts even after the entry that
    // allows: 3 allowed and then 2 denied leaves 1.
    constexpr uint32_t R = 1, W = 2, MAX = RIGHT_MAXIMUM_ALLOWED;
    // On success granted holds the rights obtained; on refusal it holds those that were lacking,
    // so asking for R | W (3) with only R (1) allowed leaves W (2). Rows that stop before owner
    // get OTHER, a SID the token does not carry, so nothing is gained through ownership.
    struct {
        const char *what;
        std::vector<security_ace_text> dacl;
        uint32_t wanted;
        bool allowed;
        uint32_t granted;
        const char *owner = OTHER;
        bool restore = false;
    } cases[] = {
        {"denial first", {{EVERYONE, DENY, R, 0}, {USER, ALLOW, R | W, 0}}, R, false, R},
        {"denial too late", {{USER, ALLOW, R | W, 0}, {EVERYONE, DENY, R, 0}}, R, true, R},
        {"denial of other rights", {{EVERYONE, DENY, W, 0}, {USER, ALLOW, R, 0}}, R, true, R},
        {"what is missing", {{USER, ALLOW, R, 0}}, R | W, false, W},
        {"somebody else's", {{OTHER, ALLOW, R, 0}}, R, false, R},
        {"inherit only", {{USER, ALLOW, R, IO}}, R, false, R},
        {"allowed object", {{USER, ALLOW_OBJECT, R, 0}}, R, false, R},
        {"denied object", {{USER, DENY_OBJECT, R, 0}, {USER, ALLOW, R, 0}}, R, false, R},
        {"owner", {{OTHER, ALLOW, R, 0}}, RIGHT_WRITE_DAC, true, RIGHT_WRITE_DAC, USER},
        {"not the owner", {{OTHER, ALLOW, R, 0}}, RIGHT_WRITE_DAC, false, RIGHT_WRITE_DAC},
        {"no owner", {{OTHER, ALLOW, R, 0}}, RIGHT_WRITE_DAC, false, RIGHT_WRITE_DAC, nullptr},
        {"restore", {{USER, DENY, RIGHT_DELETE, 0}}, RIGHT_DELETE, true, RIGHT_DELETE, OTHER, true},
        {"maximum", {{USER, ALLOW, R | W, 0}, {EVERYONE, DENY, W, 0}}, MAX, true, R},
        {"maximum and more", {{USER, ALLOW, R, 0}}, MAX | W, false, W},
        {"maximum with delete", {{USER, ALLOW, R, 0}}, MAX | RIGHT_DELETE, true, R | RIGHT_DELETE},
    };
    for (auto &c : cases) {
        security_descriptor sd = security_descriptor_initialise();
        if (c.owner)
            sd.owner_sid = S(c.owner);
        for (auto &ace : c.dacl)
            ASSERT_TRUE(security_descriptor_append(sd, {ace}));
        NT_USER_TOKEN token{{S(USER), S(EVERYONE)}, c.restore ? se_restore : se_priv_none};
        uint32_t granted = 0;
        NTSTATUS status = se_access_check(sd, token, c.wanted, granted);
        EXPECT_EQ(status, c.allowed ? NT_STATUS_OK : NT_STATUS_ACCESS_DENIED) << c.what;
        EXPECT_EQ(granted, c.granted) << c.what;
    }
}

TEST(AccessCheck, NullDaclAndNoDacl) {
    // Without SEC_DESC_DACL_PRESENT the owner still obtains delete and write-DAC, but not bit 1,
    // which comes back as the refused part.
    security_descriptor sd = security_descriptor_initialise();
    sd.owner_sid = S(USER);
    NT_USER_TOKEN token{{S(USER)}, {}};
    uint32_t granted;
    EXPECT_EQ(se_access_check(sd, token, RIGHT_DELETE | RIGHT_WRITE_DAC, granted), NT_STATUS_OK);
    EXPECT_EQ(se_access_check(sd, token, RIGHT_DELETE | 1, granted), NT_STATUS_ACCESS_DENIED);
    EXPECT_EQ(granted, 1u);
    // The flag is set while dacl stays empty, which makes a NULL DACL: everything asked for is
    // granted, even to a token without SIDs.
    sd.type |= SEC_DESC_DACL_PRESENT;
    EXPECT_EQ(se_access_check(sd, {}, 0x1F01FF, granted), NT_STATUS_OK);
    EXPECT_EQ(granted, 0x1F01FFu);
}

TEST(AccessRights, Mapping) {
    uint32_t mask = RIGHT_GENERIC_ALL;
    se_map_generic(mask, file_generic_mapping);
    EXPECT_EQ(mask, 0x1F01FFu);
    // Only the generic bit is replaced: generic read becomes 0x120089, and the 0x40 already in the
    // mask survives, giving 0x1200C9.
    mask = RIGHT_GENERIC_READ | 0x40;
    se_map_generic(mask, file_generic_mapping);
    EXPECT_EQ(mask, 0x1200C9u);
    mask = RIGHT_READ_CONTROL | RIGHT_DELETE;
    // The mapping lists read, write, execute and all in that order. Read-control becomes the read
    // value 1 and delete the all value 8, together 9.
    se_map_standard(mask, {1, 2, 4, 8});
    EXPECT_EQ(mask, 9u);
}

TEST(SecDesc, SizesAndCopies) {
    security_ace aces[2];
    init_sec_ace(aces[0], S(EVERYONE), ALLOW, 1, 0);
    init_sec_ace(aces[1], S(EVERYONE), DENY, 1, 0);
    size_t size;
    security_descriptor sd =
        make_sec_desc(1, SEC_DESC_SELF_RELATIVE, S(USER), std::nullopt,
                      make_sec_acl(2, std::span(aces, 1)), make_sec_acl(2, aces), size);
    // Header 20, owner SID 8 + 5 * 4 = 28, DACL with two entries 8 + 2 * 20 = 48, SACL with one
    // entry 8 + 20 = 28.
    EXPECT_EQ(size, 20u + 28 + 48 + 28);
    EXPECT_EQ(size, ndr_size_security_descriptor(sd));
    EXPECT_EQ(sd.type, SEC_DESC_SELF_RELATIVE | SEC_DESC_DACL_PRESENT | SEC_DESC_SACL_PRESENT);
    EXPECT_TRUE(security_descriptor_equal(dup_sec_desc(sd), sd));
}

// The two comparisons differ in strictness: sec_acl_equal accepts the same entries in another
// order, security_acl_equal does not.
TEST(SecDesc, ListsInAnotherOrder) {
    auto a = security_descriptor_dacl_create(0, nullptr, nullptr,
                                             {{USER, ALLOW, 1, 0}, {EVERYONE, DENY, 2, 0}});
    auto b = security_descriptor_dacl_create(0, nullptr, nullptr,
                                             {{EVERYONE, DENY, 2, 0}, {USER, ALLOW, 1, 0}});
    EXPECT_TRUE(sec_acl_equal(a->dacl, b->dacl));
    EXPECT_FALSE(security_acl_equal(a->dacl, b->dacl));
    EXPECT_FALSE(security_acl_equal(a->dacl, std::nullopt));
    EXPECT_TRUE(security_descriptor_mask_equal(*a, *b, SEC_DESC_SACL_PRESENT));
    EXPECT_FALSE(security_descriptor_dacl_create(0, "nonsense", nullptr, {}).has_value());
}

TEST(SecDesc, EditingByTrustee) {
    auto sd = security_descriptor_dacl_create(
        0, nullptr, nullptr, {{USER, ALLOW, 1, 0}, {USER, DENY, 2, 0}, {EVERYONE, ALLOW, 4, 0}});
    EXPECT_EQ(security_descriptor_dacl_del(*sd, S(OTHER)), NT_STATUS_OBJECT_NAME_NOT_FOUND);
    EXPECT_EQ(security_descriptor_dacl_del(*sd, S(USER)), NT_STATUS_OK);
    ASSERT_EQ(sd->dacl->num_aces, 1u);
    EXPECT_EQ(sd->dacl->aces[0].access_mask, 4u);

    size_t size;
    EXPECT_EQ(sec_desc_add_sid(*sd, S(OTHER), 8, size), NT_STATUS_OK);
    EXPECT_EQ(size, ndr_size_security_descriptor(*sd));
    // The new mask replaces the old one: 8 becomes 16, not 24.
    EXPECT_EQ(sec_desc_mod_sid(*sd, S(OTHER), 16), NT_STATUS_OK);
    EXPECT_EQ(sd->dacl->aces.at(1).access_mask, 16u);
    // The user's entries went in the earlier deletion, and their absence is reported here with
    // another status than security_descriptor_dacl_del uses.
    EXPECT_EQ(sec_desc_del_sid(*sd, S(USER), size), NT_STATUS_NOT_FOUND);
    std::vector<security_ace> none;
    EXPECT_EQ(sec_ace_add_sid(none, S(USER), 1), NT_STATUS_INVALID_PARAMETER);
}

// "SID/type/flags" for each entry.
static std::string shown(std::span<const security_ace> aces) {
    std::string text;
    for (const security_ace &ace : aces)
        text += dom_sid_string(ace.trustee) + "/" + std::to_string(ace.type) + "/" +
                std::to_string(ace.flags) + " ";
    return text;
}

TEST(Inherit, EntriesOfTheParent) {
    const char *const CREATOR = "S-1-3-0";
    // Flags in the expected text are sums of OI 1, CI 2, NP 4 and IO 8, so 11 is OI | CI | IO. A
    // null child means that nothing is inherited and the child has no list.
    struct {
        security_ace_text parent;
        bool container;
        const char *child;
    } cases[] = {
        {{CREATOR, ALLOW, 1, uint8_t(OI | CI)}, true, "S-1-5-21-1-2-3-1000/0/0 S-1-3-0/0/11 "},
        {{CREATOR, ALLOW, 1, uint8_t(OI | CI)}, false, "S-1-5-21-1-2-3-1000/0/0 "},
        {{CREATOR, ALLOW, 1, OI}, true, "S-1-3-0/0/9 "},
        {{CREATOR, ALLOW, 1, uint8_t(CI | NP)}, true, "S-1-5-21-1-2-3-1000/0/0 "},
        {{EVERYONE, ALLOW, 1, OI}, true, "S-1-1-0/0/9 "},
        {{EVERYONE, ALLOW, 1, uint8_t(OI | NP)}, true, nullptr},
        {{EVERYONE, ALLOW, 1, uint8_t(OI | NP)}, false, "S-1-1-0/0/0 "},
        {{EVERYONE, ALLOW, 1, uint8_t(CI | NP)}, true, "S-1-1-0/0/0 "},
        {{EVERYONE, ALLOW, 1, uint8_t(CI | IO)}, true, "S-1-1-0/0/2 "},
        {{EVERYONE, ALLOW, 1, CI}, false, nullptr},
    };
    for (auto &c : cases) {
        auto parent = security_descriptor_dacl_create(0, nullptr, nullptr, {c.parent});
        EXPECT_EQ(sd_has_inheritable_components(*parent, c.container), c.child != nullptr);
        size_t size;
        security_descriptor child =
            se_create_child_secdesc(size, *parent, S(USER), std::nullopt, c.container);
        EXPECT_TRUE(child.type & SEC_DESC_DACL_PRESENT);
        ASSERT_EQ(child.dacl.has_value(), c.child != nullptr) << int(c.parent.flags);
        if (child.dacl) {
            EXPECT_EQ(shown(child.dacl->aces), c.child) << int(c.parent.flags);
        }
    }
}

TEST(Inherit, CanonicalOrder) {
    auto sd = security_descriptor_dacl_create(0, nullptr, nullptr,
                                              {{"S-1-1", ALLOW, 1, INHERITED},
                                               {"S-1-2", DENY, 1, 0},
                                               {"S-1-3", ALLOW, 1, IO},
                                               {"S-1-4", ALLOW, 1, 0}});
    // The explicit denial comes first, then the explicit entry that applies to the object itself,
    // then the inherit-only one. The inherited entry ends up last although it began first.
    dacl_sort_into_canonical_order(sd->dacl->aces);
    EXPECT_EQ(shown(sd->dacl->aces), "S-1-2/1/0 S-1-4/0/0 S-1-3/0/8 S-1-1/0/16 ");
}

TEST(Inherit, MergeKeepsWhatTheNewOneLacks) {
    auto old_sd = security_descriptor_dacl_create(0, USER, OTHER, {{EVERYONE, ALLOW, 1, 0}});
    ASSERT_EQ(security_descriptor_sacl_add(*old_sd, old_sd->dacl->aces[0]), NT_STATUS_OK);
    security_descriptor new_sd = security_descriptor_initialise();
    // Only a group is set and there is no DACL flag, so owner and DACL must come from the old
    // descriptor, whereas its SACL is dropped.
    new_sd.group_sid = S(EVERYONE);
    sec_desc_buf merged = sec_desc_merge({0, new_sd}, {0, old_sd});
    EXPECT_EQ(merged.sd->owner_sid, S(USER));
    EXPECT_EQ(merged.sd->group_sid, S(EVERYONE));
    EXPECT_EQ(merged.sd->dacl, old_sd->dacl);
    EXPECT_FALSE(merged.sd->sacl.has_value());
}
