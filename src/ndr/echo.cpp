#include "ndr/echo.h"

constinit const ndr_interface_table ndr_table_rpcecho =
    ndr_interface<echo_AddOne, echo_EchoData, echo_SinkData, echo_SourceData, echo_TestCall,
                  echo_TestCall2, echo_TestSleep, echo_TestEnum, echo_TestSurrounding,
                  echo_TestDoublePointer>(
        "rpcecho", "60a15ec5-4de8-11d7-a637-005056a20182", 1,
        {"ncacn_np:[\\pipe\\rpcecho]", "ncacn_ip_tcp:", "ncalrpc:"}, "Simple echo pipe");
