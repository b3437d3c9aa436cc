#pragma once
// Passwords for a server's account manager. NT_STATUS_ILL_FORMED_PASSWORD when the server would
// store another one, NT_STATUS_NO_USER_SESSION_KEY without a key; nothing may be sent then.
#include "base/ntstatus.h"
#include "ndr/netlogon.h"
#include "ndr/samr.h"

NTSTATUS init_samr_CryptPassword(const secret &password, const secret &session_key,
                                 samr_CryptPassword &out);
NTSTATUS init_samr_CryptPasswordEx(const secret &password, const secret &session_key,
                                   samr_CryptPasswordEx &out);
NTSTATUS init_netr_CryptPassword(const secret &password, const secret &session_key,
                                 netr_CryptPassword &out);
