#include "ndr/netr.h"

constinit const ndr_interface_table ndr_table_netlogon =
    ndr_interface<netr_LogonSamLogon, netr_ServerReqChallenge, netr_ServerPasswordSet,
                  netr_ServerAuthenticate2, netr_ServerPasswordSet2, netr_LogonSamLogonEx>(
        "netlogon", "12345678-1234-abcd-ef00-01234567cffb", 1, {"ncacn_np:[\\pipe\\netlogon]"});
