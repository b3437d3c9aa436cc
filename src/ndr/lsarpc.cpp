#include "ndr/lsarpc.h"

constinit const ndr_interface_table ndr_table_lsarpc =
    ndr_interface<lsa_OpenPolicy, lsa_OpenPolicy2, lsa_LookupNames, lsa_LookupNames4,
                  lsa_LookupSids, lsa_LookupSids3>("lsarpc", "12345778-1234-abcd-ef00-0123456789ab",
                                                   0, {"ncacn_np:[\\pipe\\lsarpc]"});
