#pragma once
// Encryption of whole packets, a UNIX extension of the server.
#include "smb/client.h"

bool cli_encryption_on(const cli_state *cli);
// In place. Messages of the session layer, keepalives for example, stay as they are; any other
// packet in clear is refused while encryption is on.
NTSTATUS cli_encrypt_message(cli_state *cli, DATA_BLOB &packet);
NTSTATUS cli_decrypt_message(cli_state *cli, DATA_BLOB &packet);
