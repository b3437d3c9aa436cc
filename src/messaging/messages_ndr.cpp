#include "messaging/messages_ndr.h"

NDR_BODY(messaging_rec)
NDR_BODY(messaging_array)
NDR_BODY(dbwrap_kvs2_changes)
