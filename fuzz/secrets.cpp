// What the machine keeps about itself and its domains: each record holds the input.
#include "passdb/secrets.h"

#include "dbwrap/dbwrap.h"
#include "fuzz.h"
#include "passdb/trust_record.h"

std::vector<std::string> seeds() {
    dom_sid sid;
    dom_sid_parse("S-1-5-21-1-2-3", sid);
    secrets_store_domain_sid("D", sid);
    return {std::string(push_TRUSTED_DOM_PASS({"DOMAIN", secret("abc"), 1000000000, sid})->text()),
            std::string(secrets_fetch(domain_sid_keystr("D"))->text()), std::string(20, 'h'),
            std::string("\0\0\0\1", 4) + std::string(96, 'k')};
}

void try_input(std::string_view input) {
    for (const std::string &key :
         {domain_sid_keystr("D"), std::string("SECRETS/DOMGUID/D"), machine_password_keystr("D"),
          machine_last_change_time_keystr("D"), machine_sec_channel_type_keystr("D"),
          trust_keystr("D"), trustdom_keystr("D"), std::string("SECRETS/AFS_KEYFILE/D"),
          std::string("SECRETS/AUTH_USER")})
        assert(dbwrap_store(secrets_db_ctx(), std::string_view(key), input, KVS_REPLACE) ==
               NT_STATUS_OK);
    dom_sid sid;
    GUID guid;
    afs_key key;
    secret password;
    time_t time;
    uint32_t channel;
    std::string user, domain;
    std::vector<trustdom_info> domains;
    secrets_fetch_domain_sid("D", sid);
    secrets_fetch_domain_guid("D", guid);
    secrets_fetch_trust_account_password("D", password, &time, &channel);
    secrets_fetch_trust_account_password_legacy("D", password, &time, &channel);
    secrets_fetch_afs_key("D", key);
    secrets_fetch_ipc_userpass(user, domain, password);
    assert(secrets_trusted_domains(domains) == NT_STATUS_OK);
    if (const auto trust = pull_TRUSTED_DOM_PASS(data_blob_string_const(input)))
        if (const auto stored = push_TRUSTED_DOM_PASS(*trust))
            expect_same(pull_TRUSTED_DOM_PASS(stored->bytes())->pass.text(), trust->pass.text());
}
