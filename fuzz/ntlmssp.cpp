// What either side of a logon reads, and the records beside it: the input is given to all of them.
#include "auth/ntlmssp_ndr.h"
#include "auth/schannel.h"
#include "auth/testing.h"
#include "fuzz.h"

static std::shared_ptr<NTLMSSP_STATE> client(bool ntlmv2) {
    auto state = ntlmssp_client_start();
    state->use_ntlmv2 = ntlmv2;
    ntlmssp_set_username(*state, "User");
    ntlmssp_set_domain(*state, "Domain");
    const secret password(std::string_view("Password"));
    ntlmssp_set_password(*state, &password);
    DATA_BLOB negotiate;
    assert(ntlmssp_update(*state, {}, negotiate) == NT_STATUS_MORE_PROCESSING_REQUIRED);
    return state;
}

struct known_server : test_logon { // so that the tokens among the seeds are right
    known_server() {
        accounts = {{"User", {"Password"}}, {"", {}}};
        ntlmssp->get_challenge = [] { return std::array<uint8_t, 8>{1, 2, 3, 4, 5, 6, 7, 8}; };
    }
};

// After a first token with these flags.
static void ask(known_server &server, uint32_t flags, DATA_BLOB &challenge) {
    DATA_BLOB negotiate;
    NEGOTIATE_MESSAGE message;
    message.NegotiateFlags = flags;
    assert(ntlmssp_push_NEGOTIATE_MESSAGE(negotiate, message) == NT_STATUS_OK);
    assert(server.update(negotiate, challenge) == NT_STATUS_MORE_PROCESSING_REQUIRED);
}

static constexpr uint32_t first_flags[] = {0x60088235, 0x60008235, 0x60008236, 0};

template <class Record> static std::string sample(const Record &record) {
    DATA_BLOB bytes;
    assert(ndr_push_struct_blob(bytes, record) == NDR_ERR_SUCCESS);
    return std::string(text_of(bytes));
}

std::vector<std::string> seeds() {
    leave_nothing_to_chance();
    std::vector<std::string> all;
    for (uint32_t flags : first_flags)
        for (bool ntlmv2 : {false, true}) {
            known_server server;
            DATA_BLOB challenge, answer;
            ask(server, flags, challenge);
            all.emplace_back(text_of(challenge));
            if (NT_STATUS_IS_OK(ntlmssp_update(*client(ntlmv2), challenge, answer)))
                all.emplace_back(text_of(answer));
        }

    NL_AUTH_MESSAGE bind;
    bind.Flags = NL_FLAG_OEM_NETBIOS_DOMAIN_NAME | NL_FLAG_OEM_NETBIOS_COMPUTER_NAME;
    bind.oem_netbios_domain = bind.oem_netbios_computer = "HOME";
    netlogon_creds_CredentialState chain;
    chain.computer_name = "PC1";
    chain.sid.emplace().num_auths = 2;
    for (const std::string &record :
         {sample(NEGOTIATE_MESSAGE()), sample(NTLMv2_RESPONSE()), sample(NL_AUTH_SIGNATURE()),
          sample(NL_AUTH_SHA2_SIGNATURE()), sample(bind), sample(chain)})
        all.push_back(record);
    return all;
}

// What can be read can be shown and written.
template <class Record> static void read_record(std::span<const uint8_t> input) {
    Record record;
    DATA_BLOB written;
    if (ndr_pull_struct_blob(input, record) != NDR_ERR_SUCCESS)
        return;
    ndr_print_struct_string("record", record);
    (void)ndr_push_struct_blob(written, record);
}

void try_input(std::string_view text) {
    leave_nothing_to_chance();
    const auto input = data_blob_string_const(text);
    DATA_BLOB token;
    for (bool ntlmv2 : {false, true}) {
        const auto state = client(ntlmv2);
        if (NT_STATUS_IS_OK(ntlmssp_update(*state, input, token)))
            assert(state->session_key.size() == 16);
    }
    assert(!NT_STATUS_IS_OK(known_server().update(input, token))); // it only begins
    for (uint32_t flags : first_flags) {
        known_server server;
        ask(server, flags, token);
        if (NT_STATUS_IS_OK(server.update(input, token)))
            assert(server.ntlmssp->session_key.size() == 16);
    }

    read_record<NEGOTIATE_MESSAGE>(input);
    read_record<CHALLENGE_MESSAGE>(input);
    read_record<AUTHENTICATE_MESSAGE>(input);
    read_record<AV_PAIR_LIST>(input);
    read_record<LM_RESPONSE>(input);
    read_record<LMv2_RESPONSE>(input);
    read_record<NTLM_RESPONSE>(input);
    read_record<NTLMv2_RESPONSE>(input);
    read_record<NTLMSSP_MESSAGE_SIGNATURE>(input);
    read_record<NTLMSSP_MESSAGE_SIGNATURE_NTLMv2>(input);
    read_record<NL_AUTH_SIGNATURE>(input);
    read_record<NL_AUTH_SHA2_SIGNATURE>(input);
    read_record<NL_AUTH_MESSAGE>(input);
    read_record<netlogon_creds_CredentialState>(input);
}
