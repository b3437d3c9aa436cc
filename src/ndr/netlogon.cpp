#include "ndr/netlogon.h"

NDR_BODY(netr_SamInfo3)
