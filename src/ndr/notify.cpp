#include "ndr/notify.h"

NDR_BODY(notify_entry)
NDR_BODY(notify_depth)
NDR_BODY(notify_array)
NDR_BODY(notify_entry_array)
NDR_BODY(notify_event)
