// The text password file: read, searched, and changed in its place.
#include "fuzz.h"
#include "passdb/pdb_methods.h"

// Opens the input as a password file, looks up the user tux, lists the accounts, and gives tux a
// new password if he was found. The seeds place him once first and once behind another account,
// whose "NO PASSWORD" and 21 X fill the same 32 characters as a hash.
std::vector<std::string> seeds() {
    const std::string hash(32, 'A');
    return {"# accounts\ntux:1000:" + hash + ":" + hash + ":[U          ]:LCT-5F0A1B2C:\n",
            "box$:1:NO PASSWORD" + std::string(21, 'X') + ":" + hash + ":\ntux:7:" + hash + ":\n"};
}

void try_input(std::string_view input) {
    pdb_methods *methods = nullptr;
    assert(make_pdb_method_name(methods, "credtable:" + file_with(input)) == NT_STATUS_OK);
    samu *account = samu_new(hmem_tos()), *changed = samu_new(hmem_tos());
    const bool found = methods->getsampwnam(account, "tux") == NT_STATUS_OK;
    pdb_search search{PDB_SEARCH_USERS, {}, false, nullptr};
    if (methods->search_users(&search, 0)) // not in a file that holds no lines
        pdb_search_entries(&search, 0, 1000);
    if (found && pdb_set_plaintext_passwd(account, secret("abc")) &&
        methods->update_sam_account(account) == NT_STATUS_OK) {
        // Read into a fresh account, so that the comparison is with what the file now holds.
        assert(methods->getsampwnam(changed, "tux") == NT_STATUS_OK);
        expect_same(changed->nt_pw.text(), account->nt_pw.text());
    }
    hmem_free(methods);
}
