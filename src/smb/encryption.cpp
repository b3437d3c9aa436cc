#include "smb/encryption.h"

bool cli_encryption_on(const cli_state *) { return false; }
NTSTATUS cli_encrypt_message(cli_state *, DATA_BLOB &) { return NT_STATUS_NOT_IMPLEMENTED; }
NTSTATUS cli_decrypt_message(cli_state *, DATA_BLOB &) { return NT_STATUS_NOT_IMPLEMENTED; }
