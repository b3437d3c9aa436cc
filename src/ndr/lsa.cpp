#include "ndr/lsa.h"

NDR_BODY(lsa_String)
NDR_BODY(lsa_StringLarge)
NDR_BODY(lsa_AsciiString)
NDR_BODY(lsa_AsciiStringLarge)
NDR_BODY(lsa_PrivilegeSet)
