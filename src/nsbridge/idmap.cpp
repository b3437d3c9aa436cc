/*
 * Translates between SIDs and uids or gids by asking the daemon, and has it allocate ids, change
 * mappings and set high water marks. The public functions pick a command and pass it to one of
 * four helpers, which build the request, send it and unpack the answer. Lookups go through
 * nsbcRequestResponse; allocations and changes go through nsbcRequestResponsePriv.
 */
#include "nsbridge/nsbclient.h"
#include "nsbridge/nsbridged.h"

// These values are written into the KIND field as they are, so they belong to the record format.
enum id_kind : uint32_t { UID = 1, GID = 2 };

// The id is written only after a successful exchange, so a failed lookup leaves the caller's value
// alone.
static nsbcErr sid_to_id(nsbr_command command, const nsbcDomainSid &sid, uint32_t &id) {
    const nsbr_request_record request(nsbcSidToString(sid));
    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(command, request, &answer))
        return error;
    id = answer.get(NSBR_ANSWER);
    return NSBC_ERR_SUCCESS;
}

static nsbcErr id_to_sid(nsbr_command command, uint32_t id, nsbcDomainSid &sid) {
    const nsbr_request_record request(id);
    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(command, request, &answer))
        return error;
    // The exchange can succeed and the call still fail here, when the answered text does not parse
    // as a SID.
    return nsbcStringToSid(answer.text(NSBR_ANSWER), sid);
}

static nsbcErr allocate(nsbr_command command, uint32_t &id) {
    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponsePriv(command, {}, &answer))
        return error;
    id = answer.get(NSBR_ANSWER);
    return NSBC_ERR_SUCCESS;
}

// For a high water mark the SID is empty and ID carries the new mark.
static nsbcErr change(nsbr_command command, const std::string &sid, id_kind kind, uint32_t id) {
    nsbr_request_record request;
    request.put_text(nsbr_mapping::SID, sid);
    request.put(nsbr_mapping::KIND, kind);
    request.put(nsbr_mapping::ID, id);
    return nsbcRequestResponsePriv(command, request);
}

nsbcErr nsbcSidToUid(const nsbcDomainSid &sid, uid_t &uid) {
    return sid_to_id(NSBR_CMD_SID_TO_UID, sid, uid);
}
nsbcErr nsbcSidToGid(const nsbcDomainSid &sid, gid_t &gid) {
    return sid_to_id(NSBR_CMD_SID_TO_GID, sid, gid);
}
nsbcErr nsbcUidToSid(uid_t uid, nsbcDomainSid &sid) {
    return id_to_sid(NSBR_CMD_UID_TO_SID, uid, sid);
}
nsbcErr nsbcGidToSid(gid_t gid, nsbcDomainSid &sid) {
    return id_to_sid(NSBR_CMD_GID_TO_SID, gid, sid);
}

nsbcErr nsbcAllocateUid(uid_t &uid) { return allocate(NSBR_CMD_ALLOCATE_UID, uid); }
nsbcErr nsbcAllocateGid(gid_t &gid) { return allocate(NSBR_CMD_ALLOCATE_GID, gid); }

nsbcErr nsbcSetUidMapping(uid_t uid, const nsbcDomainSid &sid) {
    return change(NSBR_CMD_SET_MAPPING, nsbcSidToString(sid), UID, uid);
}
nsbcErr nsbcSetGidMapping(gid_t gid, const nsbcDomainSid &sid) {
    return change(NSBR_CMD_SET_MAPPING, nsbcSidToString(sid), GID, gid);
}
nsbcErr nsbcRemoveUidMapping(uid_t uid, const nsbcDomainSid &sid) {
    return change(NSBR_CMD_REMOVE_MAPPING, nsbcSidToString(sid), UID, uid);
}
nsbcErr nsbcRemoveGidMapping(gid_t gid, const nsbcDomainSid &sid) {
    return change(NSBR_CMD_REMOVE_MAPPING, nsbcSidToString(sid), GID, gid);
}
nsbcErr nsbcSetUidHwm(uid_t value) { return change(NSBR_CMD_SET_HIGH_WATER_MARK, "", UID, value); }
nsbcErr nsbcSetGidHwm(gid_t value) { return change(NSBR_CMD_SET_HIGH_WATER_MARK, "", GID, value); }
