#pragma once
// The registry in the file "registry.kvs" of the state directory, shared by all processes. Every
// change is one transaction.
#include "dbwrap/dbwrap.h"
#include "registry/reg_dispatcher.h"

// The file is open while somebody holds it: each init and each open needs a close. Only regdb_init
// makes a file that is missing.
WERROR regdb_init();
WERROR regdb_open();
void regdb_close();
db_context *regdb_db(); // null while closed

// Transactions nest. A failure inside makes the outermost one fail too.
WERROR regdb_transaction_start();
WERROR regdb_transaction_commit();
WERROR regdb_transaction_cancel();
// Commits when the action gives WERR_OK, cancels otherwise.
WERROR regdb_trans_do(const std::function<WERROR()> &action);

int regdb_get_seqnum(); // differs after every change, whoever made it; -1 while closed

// Every component of the path exists afterwards.
WERROR init_registry_key(const std::string &path);
WERROR init_registry_data(); // the keys and values that are always there

extern registry_ops regdb_ops;

// Its operations by name. A subkey's name has 1 to 255 bytes and no separator.
int regdb_fetch_keys(const std::string &key, regsubkey_ctr &subkeys);
WERROR regdb_fetch_keys_internal(const std::string &key, regsubkey_ctr &subkeys); // WERR_NOT_FOUND
int regdb_fetch_values(const std::string &key, regval_ctr &values); // adds them; 0 without the key
// Subkeys that the list lacks go with everything below them.
bool regdb_store_keys(const std::string &key, const regsubkey_ctr &subkeys);
bool regdb_store_values(const std::string &key, const regval_ctr &values);
// Has the database changed since the container was filled?
bool regdb_subkeys_need_update(const regsubkey_ctr &subkeys);
bool regdb_values_need_update(const regval_ctr &values);
WERROR regdb_add_subkey(const std::string &key, const std::string &subkey);
WERROR regdb_remove_subkey(const std::string &key, const std::string &subkey);
WERROR regdb_get_secdesc(const std::string &key, security_descriptor &sd);
WERROR regdb_put_secdesc(const std::string &key, const security_descriptor *sd);

// A key exists when its parent lists it; one without a parent when it has a list of its own.
bool regdb_key_exists(const std::string &key);
bool regdb_key_is_base_key(const std::string &key);
