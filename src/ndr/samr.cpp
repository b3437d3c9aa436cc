#include "ndr/samr.h"

const ndr_interface_table ndr_table_samr = ndr_interface<samr_ChangePasswordUser2>(
    "samr", "12345778-1234-abcd-ef00-0123456789ac", 1,
    {"ncacn_np:[\\pipe\\samr]", "ncacn_ip_tcp:", "ncalrpc:"});
