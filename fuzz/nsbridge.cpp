// Answers of the name-service bridge. The first byte of an input picks a call, the next two say how
// many bytes belong into the record; the rest is extra data.
#include "fuzz.h"
#include "nsbridge/nsbclient.h"
#include "nsbridge/testing.h"

#include <optional>

static void check(const nsbcDomainSid &sid) {
    nsbcDomainSid again;
    assert(nsbcStringToSid(nsbcSidToString(sid) + "-", again) == NSBC_ERR_SUCCESS ||
           sid.num_auths == 15);
    assert(sid.num_auths == 15 || again == sid);
}

static void check(const unix_group &group) {
    for (const std::string &member : group.gr_mem)
        assert(member.find(',') == member.npos);
}

struct call {
    std::vector<uint32_t> commands; // those that the input answers
    void (*run)();
};

static const nsbcDomainSid domain_sid = {1, 2, {0, 0, 0, 0, 0, 5}, {21, 7}};

static const call calls[] = {
    {{NSBR_CMD_AUTH_PLAIN},
     [] {
         nsbcAuthParams params;
         params.account_name = "jo";
         nsbcAuthUserInfo info;
         nsbcAuthErrorInfo error;
         if (nsbcAuthenticateUserEx(params, &info, &error) == NSBC_ERR_SUCCESS)
             for (const nsbcSidWithAttr &sid : info.sids)
                 check(sid.sid);
     }},
    {{NSBR_CMD_AUTH_PLAIN},
     [] {
         nsbcLogonUserInfo info;
         nsbcUserPasswordPolicyInfo policy;
         if (nsbcLogonUser({"jo", secret("pass")}, &info, nullptr, &policy) == NSBC_ERR_SUCCESS)
             assert(info.info.sids.size() >= 2 && info.blobs.size() <= 2);
     }},
    {{NSBR_CMD_CCACHE_NTLM_AUTH},
     [] {
         nsbcCredentialCacheInfo info;
         if (nsbcCredentialCache({.account_name = "jo"}, info) == NSBC_ERR_SUCCESS)
             assert(!info.blobs.at(0).data.empty() && info.blobs.at(1).data.size() == 16);
         else
             assert(info.blobs.empty());
     }},
    {{NSBR_CMD_LOOKUP_RIDS},
     [] {
         std::string domain;
         std::vector<std::string> names;
         std::vector<nsbcSidType> types;
         if (nsbcLookupRids(domain_sid, {500, 501}, domain, names, types) == NSBC_ERR_SUCCESS)
             assert(names.size() == 2 && types.size() == 2);
     }},
    {{NSBR_CMD_USER_SIDS},
     [] {
         std::vector<nsbcDomainSid> sids;
         if (nsbcLookupUserSids(domain_sid, false, sids) == NSBC_ERR_SUCCESS)
             for (const nsbcDomainSid &sid : sids)
                 check(sid);
     }},
    {{NSBR_CMD_SID_ALIASES},
     [] {
         std::vector<uint32_t> rids;
         (void)nsbcGetSidAliases(domain_sid, {domain_sid}, rids);
     }},
    {{NSBR_CMD_LIST_USERS},
     [] {
         std::vector<std::string> names;
         (void)nsbcListUsers("", names);
     }},
    {{NSBR_CMD_LOOKUP_SID, NSBR_CMD_SID_TO_UID, NSBR_CMD_USER_BY_UID},
     [] {
         std::string domain, name;
         nsbcSidType type;
         (void)nsbcGetDisplayName(domain_sid, domain, name, type);
     }},
    {{NSBR_CMD_GROUP_BY_NAME},
     [] {
         unix_group group;
         if (nsbcGetgrnam("staff", group) == NSBC_ERR_SUCCESS)
             check(group);
     }},
    {{NSBR_CMD_GROUPS_OF_USER},
     [] {
         std::vector<gid_t> gids;
         (void)nsbcGetGroups("jo", gids);
     }},
    {{NSBR_CMD_USER_ENUM_START, NSBR_CMD_USER_ENUM_NEXT},
     [] {
         (void)nsbcSetpwent();
         unix_user user;
         for (int i = 0; i < 5 && nsbcGetpwent(user) == NSBC_ERR_SUCCESS; i++)
             ;
     }},
    {{NSBR_CMD_GROUP_ENUM_START, NSBR_CMD_GROUP_ENUM_NEXT, NSBR_CMD_GROUP_LIST_NEXT},
     [] {
         (void)nsbcSetgrent();
         unix_group group;
         for (int i = 0; i < 5; i++)
             if ((i % 2 ? nsbcGetgrlist : nsbcGetgrent)(group) == NSBC_ERR_SUCCESS)
                 check(group);
     }},
    {{NSBR_CMD_NETBIOS_NAME, NSBR_CMD_DOMAIN_NAME, NSBR_CMD_DOMAIN_INFO},
     [] {
         struct nsbcInterfaceDetails details;
         (void)nsbcInterfaceDetails(details);
     }},
    {{NSBR_CMD_LIST_TRUSTS},
     [] {
         std::vector<struct nsbcDomainInfo> domains;
         if (nsbcListTrusts(domains) == NSBC_ERR_SUCCESS)
             for (const auto &domain : domains)
                 check(domain.sid);
     }},
    {{NSBR_CMD_FIND_DC},
     [] {
         nsbcDomainControllerInfoEx info;
         (void)nsbcLookupDomainControllerEx("DOM", nullptr, "", 0, info);
     }},
};

std::vector<std::string> seeds() {
    std::vector<std::string> all;
    const auto add = [&](uint32_t command, const std::map<size_t, std::string> &fields,
                         const std::string &extra) {
        std::string record;
        for (const auto &[offset, bytes] : fields) {
            record.resize(std::max(record.size(), offset - 8 + bytes.size()));
            record.replace(offset - 8, bytes.size(), bytes);
        }
        for (size_t i = 0; i < std::size(calls); i++)
            if (std::ranges::count(calls[i].commands, command))
                all.push_back(char(i) + bridge_number(uint32_t(record.size())).substr(0, 2) +
                              record + extra);
    };
    const std::string one = bridge_number(1), two = bridge_number(2);
    add(NSBR_CMD_AUTH_PLAIN,
        {{904, bridge_number(1000)}, {912, one}, {924, one}, {928, "S-1-5-21-1-2-3"}},
        "0x00000201:0x00000007\nS-1-5-32-544:0x0000000F\n");
    add(NSBR_CMD_CCACHE_NTLM_AUTH, {{24, two}}, "token");
    add(NSBR_CMD_LOOKUP_RIDS, {{8, "DOM"}}, "1 jo\n2 staff\n");
    add(NSBR_CMD_USER_SIDS, {{8, two}}, "S-1-5-32-544\nS-1-5-32-545\n");
    add(NSBR_CMD_SID_ALIASES, {{8, two}}, "S-1-5-32-544\nS-1-5-32-545\n");
    add(NSBR_CMD_LIST_USERS, {}, "jo,games");
    add(NSBR_CMD_LOOKUP_SID, {{8, "DOM"}, {264, "jo"}, {520, one}}, "");
    add(NSBR_CMD_GROUP_BY_NAME, {{8, "staff"}, {524, two}}, "jo,games");
    add(NSBR_CMD_GROUPS_OF_USER, {{8, two}}, one + two);
    add(NSBR_CMD_USER_ENUM_NEXT, {{8, two}}, std::string(2 * 1288, 'u'));
    std::string group(524, '\0');
    group.replace(516, 4, two);
    add(NSBR_CMD_GROUP_ENUM_NEXT, {{8, two}}, group + group + "jo,games");
    add(NSBR_CMD_DOMAIN_INFO, {{8, "DOM"}, {520, "S-1-5-21-1"}}, "");
    add(NSBR_CMD_LIST_TRUSTS, {},
        "A\\a.example\\S-1-5-21-1\\Forest\\Yes\\No\\Yes\\Online\nB\\\\S-1-5-21-"
        "2\\None\\No\\No\\No\\Offline");
    add(NSBR_CMD_FIND_DC, {{8, "\\\\dc"}, {524, "12345678-9abc-def0-0123-456789abcdef"}}, "");
    return all;
}

void try_input(std::string_view input) {
    if (input.size() < 3)
        return;
    static std::optional<bridge_daemon> daemon;
    static unsigned served;
    if (served++ % 1000 == 0) // it remembers all requests
        daemon.emplace();

    const call &call = calls[uint8_t(input[0]) % std::size(calls)];
    const size_t said = get_le16(reinterpret_cast<const uint8_t *>(&input[1]));
    input.remove_prefix(3);
    const std::string_view record = input.substr(0, std::min(said, NSBR_RESPONSE_SIZE - 8));
    const bridge_answer answer{.fields = {{8, std::string(record)}},
                               .extra = std::string(input.substr(record.size()))};
    for (uint32_t command : call.commands)
        daemon->answer(command, answer);
    call.run();
}
