#include "nsbridge/nsbridged.h"
#include "nsbridge/texts.h"

constexpr uint32_t BATCH = 500; // entries asked for at a time

using entry = std::span<const uint8_t>; // in the record of an answer or in its extra data

static std::string text_at(entry entry, size_t offset) {
    return std::string(nsbr_text(entry.subspan(offset, NSBR_TEXT_SIZE)));
}
static uint32_t number_at(entry entry, size_t offset) {
    uint32_t number;
    memcpy(&number, entry.subspan(offset, sizeof number).data(), sizeof number);
    return number;
}

static unix_user nsbc_copy_passwd_entry(entry entry) {
    using namespace nsbr_user;
    return {.pw_name = text_at(entry, NAME),
            .pw_passwd = text_at(entry, PASSWORD),
            .pw_uid = number_at(entry, UID),
            .pw_gid = number_at(entry, GID),
            .pw_gecos = text_at(entry, FULL_NAME),
            .pw_dir = text_at(entry, HOME),
            .pw_shell = text_at(entry, SHELL)};
}

static unix_group nsbc_copy_group_entry(entry entry, std::string_view members) {
    using namespace nsbr_group;
    return {.gr_name = text_at(entry, NAME),
            .gr_passwd = text_at(entry, PASSWORD),
            .gr_gid = number_at(entry, GID),
            .gr_mem = comma_list(members, number_at(entry, MEMBERS))};
}

// ---- one entry

static nsbcErr get_user(nsbr_command command, const nsbr_request_record &request, unix_user &user) {
    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(command, request, &answer))
        return error;
    user = nsbc_copy_passwd_entry(answer.bytes(NSBR_ANSWER, nsbr_user::SIZE));
    return NSBC_ERR_SUCCESS;
}

static nsbcErr get_group(nsbr_command command, const nsbr_request_record &request,
                         unix_group &group) {
    nsbr_response_record answer;
    if (nsbcErr error = nsbcRequestResponse(command, request, &answer))
        return error;
    group = nsbc_copy_group_entry(answer.bytes(NSBR_ANSWER, nsbr_group::SIZE),
                                  nsbr_text(answer.extra.bytes()));
    return NSBC_ERR_SUCCESS;
}

nsbcErr nsbcGetpwnam(const std::string &name, unix_user &user) {
    return get_user(NSBR_CMD_USER_BY_NAME, nsbr_request_record(name), user);
}
nsbcErr nsbcGetpwuid(uid_t uid, unix_user &user) {
    return get_user(NSBR_CMD_USER_BY_UID, nsbr_request_record(uid), user);
}
nsbcErr nsbcGetpwsid(const nsbcDomainSid &sid, unix_user &user) {
    return get_user(NSBR_CMD_USER_BY_SID, nsbr_request_record(nsbcSidToString(sid)), user);
}
nsbcErr nsbcGetgrnam(const std::string &name, unix_group &group) {
    return get_group(NSBR_CMD_GROUP_BY_NAME, nsbr_request_record(name), group);
}
nsbcErr nsbcGetgrgid(gid_t gid, unix_group &group) {
    return get_group(NSBR_CMD_GROUP_BY_GID, nsbr_request_record(gid), group);
}

nsbcErr nsbcGetGroups(const std::string &user, std::vector<gid_t> &gids) {
    nsbr_response_record answer;
    if (nsbcErr error =
            nsbcRequestResponse(NSBR_CMD_GROUPS_OF_USER, nsbr_request_record(user), &answer))
        return error;
    const uint32_t count = answer.get(NSBR_ANSWER);
    if (uint64_t{count} * sizeof(gid_t) > answer.extra.size())
        return NSBC_ERR_INVALID_RESPONSE;
    gids.clear();
    for (size_t i = 0; i < count; i++)
        gids.push_back(number_at(answer.extra.bytes(), i * sizeof(gid_t)));
    return NSBC_ERR_SUCCESS;
}

// ---- all entries, in batches

struct batch {
    secret entries; // and behind those of groups their members
    uint32_t count = 0, next = 0;
};
static batch users, groups;

static nsbcErr next_entry(batch &batch, nsbr_command command, size_t size, entry &result) {
    if (batch.next == batch.count) {
        batch = {};
        nsbr_response_record answer;
        if (nsbcErr error = nsbcRequestResponse(command, nsbr_request_record(BATCH), &answer))
            return error;
        const uint32_t count = answer.get(NSBR_ANSWER);
        if (count == 0)
            return NSBC_ERR_DOMAIN_NOT_FOUND;
        if (uint64_t{count} * size > answer.extra.size())
            return NSBC_ERR_INVALID_RESPONSE;
        batch = {std::move(answer.extra), count};
    }
    result = batch.entries.bytes().subspan(batch.next++ * size, size);
    return NSBC_ERR_SUCCESS;
}

static nsbcErr begin_anew(batch &batch, nsbr_command command) {
    batch = {};
    return nsbcRequestResponse(command);
}

nsbcErr nsbcSetpwent() { return begin_anew(users, NSBR_CMD_USER_ENUM_START); }
nsbcErr nsbcEndpwent() { return begin_anew(users, NSBR_CMD_USER_ENUM_END); }
nsbcErr nsbcSetgrent() { return begin_anew(groups, NSBR_CMD_GROUP_ENUM_START); }
nsbcErr nsbcEndgrent() { return begin_anew(groups, NSBR_CMD_GROUP_ENUM_END); }

nsbcErr nsbcGetpwent(unix_user &user) {
    entry found;
    if (nsbcErr error = next_entry(users, NSBR_CMD_USER_ENUM_NEXT, nsbr_user::SIZE, found))
        return error;
    user = nsbc_copy_passwd_entry(found);
    return NSBC_ERR_SUCCESS;
}

nsbcErr nsbcGetgrent(unix_group &group) {
    entry found;
    if (nsbcErr error = next_entry(groups, NSBR_CMD_GROUP_ENUM_NEXT, nsbr_group::SIZE, found))
        return error;
    const uint64_t members =
        uint64_t{groups.count} * nsbr_group::SIZE + number_at(found, nsbr_group::MEMBER_LIST);
    if (members > groups.entries.size())
        return NSBC_ERR_INVALID_RESPONSE;
    group = nsbc_copy_group_entry(found, nsbr_text(groups.entries.bytes().subspan(members)));
    return NSBC_ERR_SUCCESS;
}

nsbcErr nsbcGetgrlist(unix_group &group) {
    entry found;
    if (nsbcErr error = next_entry(groups, NSBR_CMD_GROUP_LIST_NEXT, nsbr_group::SIZE, found))
        return error;
    group = nsbc_copy_group_entry(found, {});
    return NSBC_ERR_SUCCESS;
}
