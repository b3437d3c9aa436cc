/*
 * Checks the id mapping calls against a bridge_daemon, which gives prepared answers by command and
 * logs the requests. Offsets are written as plain numbers, so a changed constant in layout.h makes
 * a test fail: 280 is the SID or id, 536 the kind and 540 the id of a change.
 */
#include "nsbridge/nsbclient.h"
#include "nsbridge/testing.h"

#include <gtest/gtest.h>

static const nsbcDomainSid sid = {1, 2, {0, 0, 0, 0, 0, 5}, {21, 7}};

TEST(Idmap, SidsAndIdsAreMappedBothWays) {
    bridge_daemon daemon;
    uid_t uid = 1;
    // No answer is prepared yet, so the lookup fails and uid has to keep its 1.
    EXPECT_EQ(nsbcSidToUid(sid, uid), NSBC_ERR_DOMAIN_NOT_FOUND);
    EXPECT_EQ(uid, 1u);
    daemon.answer(NSBR_CMD_SID_TO_UID, {.fields = {{8, bridge_number(70000)}}});
    EXPECT_EQ(nsbcSidToUid(sid, uid), NSBC_ERR_SUCCESS);
    EXPECT_EQ(uid, 70000u);
    EXPECT_EQ(daemon.log().back().text(280), "S-1-5-21-7");

    daemon.answer(NSBR_CMD_GID_TO_SID, {.fields = {{8, "S-1-5-21-7"}}});
    nsbcDomainSid found;
    EXPECT_EQ(nsbcGidToSid(70000, found), NSBC_ERR_SUCCESS);
    EXPECT_EQ(found, sid);
    EXPECT_EQ(daemon.log().back().get(280), 70000u);
}

TEST(Idmap, ChangesGoOverThePrivilegedSocket) {
    bridge_daemon daemon;
    // The commands to be tested have consecutive numbers, 29 to 33.
    for (uint32_t command = NSBR_CMD_ALLOCATE_UID; command <= NSBR_CMD_SET_HIGH_WATER_MARK;
         command++)
        daemon.answer(command, {.fields = {{8, bridge_number(70000)}}});
    uid_t id = 0;
    // Initialisers in braces run from left to right, so the calls reach the daemon in the order of
    // the rows and the log can be compared row by row.
    const struct {
        nsbcErr result;
        uint32_t command;
        std::string sid;
        uint32_t kind, id;
    } cases[] = {
        {nsbcAllocateUid(id), NSBR_CMD_ALLOCATE_UID, "", 0, 0},
        {nsbcAllocateGid(id), NSBR_CMD_ALLOCATE_GID, "", 0, 0},
        {nsbcSetUidMapping(5, sid), NSBR_CMD_SET_MAPPING, "S-1-5-21-7", 1, 5},
        {nsbcSetGidMapping(6, sid), NSBR_CMD_SET_MAPPING, "S-1-5-21-7", 2, 6},
        {nsbcRemoveUidMapping(7, sid), NSBR_CMD_REMOVE_MAPPING, "S-1-5-21-7", 1, 7},
        {nsbcRemoveGidMapping(8, sid), NSBR_CMD_REMOVE_MAPPING, "S-1-5-21-7", 2, 8},
        {nsbcSetUidHwm(9), NSBR_CMD_SET_HIGH_WATER_MARK, "", 1, 9},
        {nsbcSetGidHwm(10), NSBR_CMD_SET_HIGH_WATER_MARK, "", 2, 10},
    };
    EXPECT_EQ(id, 70000u);
    size_t at = 2; // behind the set-up
    for (const auto &c : cases) {
        const bridge_request request = daemon.log().at(at++);
        EXPECT_EQ(c.result, NSBC_ERR_SUCCESS);
        EXPECT_TRUE(request.privileged);
        EXPECT_EQ(request.command, c.command);
        EXPECT_EQ(request.text(280), c.sid);
        EXPECT_EQ(request.get(536), c.kind);
        EXPECT_EQ(request.get(540), c.id);
    }
}
