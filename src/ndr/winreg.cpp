#include "ndr/winreg.h"

NDR_BODY_UNION(winreg_Data)
