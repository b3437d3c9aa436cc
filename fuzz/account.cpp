// Stored accounts: the version of the layout in the first byte, then the record.
#include "fuzz.h"
#include "passdb/samu_codec.h"

// Reads an account from arbitrary bytes, and if that succeeds, demands that it can be written and
// read again with the same values. Both the seeds and the second reading use this form, a byte
// with the latest version followed by the packed account, while the input may name another
// version.
static std::string record(const samu *account) {
    return std::string(1, char(SAMU_BUFFER_LATEST)) +
           std::string(init_buffer_from_samu(const_cast<samu *>(account)).text());
}

std::vector<std::string> seeds() {
    // One account with some fields set and one untouched, so that inputs start from both full and
    // empty fields.
    samu *account = samu_new(hmem_tos());
    pdb_set_username(account, "tux", SAMU_VALUE_CHANGED);
    pdb_set_plaintext_passwd(account, secret("abc"));
    pdb_set_profile_path(account, "%L/%U", SAMU_VALUE_CHANGED);
    return {record(account), record(samu_new(hmem_tos()))};
}

void try_input(std::string_view input) {
    samu *first = samu_new(hmem_tos()), *second = samu_new(hmem_tos());
    if (input.empty() ||
        !init_samu_from_buffer(first, uint8_t(input[0]), data_blob_string_const(input.substr(1))))
        return;
    // What was read can be stored and read again.
    const std::string stored = record(first);
    // The version is passed by itself, so the first byte is cut off here as it was from the input.
    assert(init_samu_from_buffer(second, SAMU_BUFFER_LATEST,
                                 data_blob_string_const(std::string_view(stored).substr(1))));
    assert(second->kickoff_time == first->kickoff_time);
    expect_same(second->username, first->username);
    expect_same(second->profile_path, first->profile_path);
    expect_same(second->nt_pw.text(), first->nt_pw.text());
    expect_same(second->nt_pw_his.text(), first->nt_pw_his.text());
}
