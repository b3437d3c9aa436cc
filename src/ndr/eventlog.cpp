#include "ndr/eventlog.h"

#include "text/util_str.h"

NDR_BODY(eventlog_Record_kvs)

size_t eventlog_text_bytes(const ndr_strings &texts) {
    size_t units = 0;
    for (const std::string &text : texts)
        units += strlen_m_term(text);
    return 2 * units;
}
