#include "rpc/cli_lsarpc.h"

#include "base/debug.h"
#include "base/nterr.h"
#include "ndr/lsarpc.h"
#include "security/util_sid.h"

#define LOG(level, ...) DEBUG_CLASS(DEBUG_RPC_CLI, level, __VA_ARGS__)

template <class Call, class Name>
static NTSTATUS open_policy(rpc_pipe_client *client, const Name &system_name, bool qos,
                            uint32_t access_mask, policy_handle &policy) {
    Call call;
    call.in.system_name = system_name;
    call.in.access_mask = access_mask;
    if (qos)
        call.in.attr.sec_qos.emplace();
    const NTSTATUS status = rpc_call(client, ndr_table_lsarpc, call);
    if (status == NT_STATUS_OK)
        policy = call.out.handle;
    return status;
}

NTSTATUS rpccli_lsa_open_policy(rpc_pipe_client *client, bool qos, uint32_t access_mask,
                                policy_handle &policy) {
    return open_policy<lsa_OpenPolicy>(client, uint16_t('\\'), qos, access_mask, policy);
}

NTSTATUS rpccli_lsa_open_policy2(rpc_pipe_client *client, bool qos, uint32_t access_mask,
                                 policy_handle &policy) {
    return open_policy<lsa_OpenPolicy2>(client, client->srv_name_slash, qos, access_mask, policy);
}

// The result of a look-up. A fault is none, even if its number is that of a result.
template <class Call> static NTSTATUS look_up(rpc_pipe_client *client, Call &call) {
    const NTSTATUS status = cli_do_rpc_ndr(client, ndr_table_lsarpc, Call::opnum, &call);
    if (status == NT_STATUS_OK)
        return call.out.result;
    return status == STATUS_SOME_UNMAPPED || status == NT_STATUS_NONE_MAPPED
               ? NT_STATUS_INVALID_NETWORK_RESPONSE
               : status;
}

static const lsa_DomainInfo *domain_at(const std::optional<lsa_RefDomainList> &known,
                                       uint32_t index) {
    return known && index < known->domains.entries.size() ? &known->domains.entries[index]
                                                          : nullptr;
}

// ---- names

static bool take_sid(const lsa_TranslatedSid &entry, const lsa_DomainInfo &domain, dom_sid &sid) {
    if (!domain.sid)
        return false;
    sid = *domain.sid;
    return entry.rid == lsa_no_rid || sid_append_rid(sid, entry.rid);
}
static bool take_sid(const lsa_TranslatedSid3 &entry, const lsa_DomainInfo &, dom_sid &sid) {
    if (entry.sid)
        sid = *entry.sid;
    return entry.sid || entry.sid_type == SID_NAME_UNKNOWN;
}

template <class Call>
static NTSTATUS lookup_names(rpc_pipe_client *client, const policy_handle &policy,
                             const std::vector<std::string> &names, uint16_t level,
                             std::vector<lsa_found_sid> &found) {
    found.clear();
    Call call;
    call.in.handle = policy;
    call.in.level = level;
    for (const std::string &name : names)
        call.in.names.emplace_back().string = name;
    const NTSTATUS status = look_up(client, call);
    if (status != NT_STATUS_OK && status != STATUS_SOME_UNMAPPED)
        return status;
    if (call.out.count == 0)
        return NT_STATUS_NONE_MAPPED;

    std::vector<lsa_found_sid> all;
    for (const auto &entry : call.out.sids.entries) {
        lsa_found_sid &one = all.emplace_back();
        if (entry.sid_index == lsa_no_domain)
            continue;
        const lsa_DomainInfo *domain = domain_at(call.out.domains, entry.sid_index);
        if (!domain || !take_sid(entry, *domain, one.sid))
            return NT_STATUS_INVALID_NETWORK_RESPONSE;
        one.domain = domain->name.string.value_or("");
        one.type = entry.sid_type;
    }
    if (all.size() != names.size())
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    found = std::move(all);
    return status;
}

NTSTATUS rpccli_lsa_lookup_names(rpc_pipe_client *client, const policy_handle &policy,
                                 const std::vector<std::string> &names, uint16_t level,
                                 std::vector<lsa_found_sid> &found) {
    return lookup_names<lsa_LookupNames>(client, policy, names, level, found);
}

NTSTATUS rpccli_lsa_lookup_names4(rpc_pipe_client *client, const policy_handle &policy,
                                  const std::vector<std::string> &names, uint16_t level,
                                  std::vector<lsa_found_sid> &found) {
    return lookup_names<lsa_LookupNames4>(client, policy, names, level, found);
}

// ---- SIDs

template <class Call>
static NTSTATUS lookup_some_sids(rpc_pipe_client *client, const policy_handle &policy,
                                 std::span<const dom_sid> sids, std::span<lsa_found_name> found) {
    Call call;
    call.in.handle = policy;
    for (const dom_sid &sid : sids)
        call.in.sids.entries.push_back({sid});
    const NTSTATUS status = look_up(client, call);
    LOG(10, "LSA_LOOKUPSIDS returned '%s', mapped count = %d'\n", nt_errstr(status).c_str(),
        int(call.out.count));
    if (status != NT_STATUS_OK && status != STATUS_SOME_UNMAPPED)
        return status;
    if (call.out.count == 0)
        return NT_STATUS_NONE_MAPPED;
    if (call.out.names.entries.size() != sids.size())
        return NT_STATUS_INVALID_NETWORK_RESPONSE;
    for (const auto &entry : call.out.names.entries) {
        lsa_found_name &one = found.front();
        found = found.subspan(1);
        if (entry.sid_index == lsa_no_domain)
            continue;
        const lsa_DomainInfo *domain = domain_at(call.out.domains, entry.sid_index);
        if (!domain)
            return NT_STATUS_INVALID_NETWORK_RESPONSE;
        one = {domain->name.string.value_or(""), entry.name.string.value_or(""), entry.sid_type};
    }
    return status;
}

template <class Call>
static NTSTATUS lookup_sids(rpc_pipe_client *client, const policy_handle &policy,
                            std::span<const dom_sid> sids, std::vector<lsa_found_name> &found) {
    constexpr size_t most = 1000; // in one request
    found.clear();
    std::vector<lsa_found_name> all(sids.size());
    NTSTATUS result = NT_STATUS_OK;
    for (size_t at = 0; at < sids.size(); at += most) {
        const size_t count = std::min(most, sids.size() - at);
        LOG(10, "rpccli_lsa_lookup_sids: processing items %d -- %d of %d.\n", int(at),
            int(at + count - 1), int(sids.size()));
        const NTSTATUS status = lookup_some_sids<Call>(client, policy, sids.subspan(at, count),
                                                       std::span(all).subspan(at, count));
        if (status == STATUS_SOME_UNMAPPED || status == NT_STATUS_NONE_MAPPED)
            result = STATUS_SOME_UNMAPPED;
        else if (status != NT_STATUS_OK)
            return status;
    }
    found = std::move(all);
    return result;
}

NTSTATUS rpccli_lsa_lookup_sids(rpc_pipe_client *client, const policy_handle &policy,
                                std::span<const dom_sid> sids, std::vector<lsa_found_name> &found) {
    return lookup_sids<lsa_LookupSids>(client, policy, sids, found);
}

NTSTATUS rpccli_lsa_lookup_sids3(rpc_pipe_client *client, const policy_handle &policy,
                                 std::span<const dom_sid> sids,
                                 std::vector<lsa_found_name> &found) {
    return lookup_sids<lsa_LookupSids3>(client, policy, sids, found);
}
