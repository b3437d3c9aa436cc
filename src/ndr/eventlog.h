#pragma once
// One record of an event log as the database keeps it: packed, without any alignment.
#include "ndr/ndr_describe.h"

enum eventlogEventTypes : uint16_t {
    EVENTLOG_SUCCESS = 0x0000,
    EVENTLOG_ERROR_TYPE = 0x0001,
    EVENTLOG_WARNING_TYPE = 0x0002,
    EVENTLOG_INFORMATION_TYPE = 0x0004,
    EVENTLOG_AUDIT_SUCCESS = 0x0008,
    EVENTLOG_AUDIT_FAILURE = 0x0010,
};
inline constexpr ndr_value_name eventlog_type_names[] = {
    {EVENTLOG_SUCCESS, "EVENTLOG_SUCCESS"},
    {EVENTLOG_ERROR_TYPE, "EVENTLOG_ERROR_TYPE"},
    {EVENTLOG_WARNING_TYPE, "EVENTLOG_WARNING_TYPE"},
    {EVENTLOG_INFORMATION_TYPE, "EVENTLOG_INFORMATION_TYPE"},
    {EVENTLOG_AUDIT_SUCCESS, "EVENTLOG_AUDIT_SUCCESS"},
    {EVENTLOG_AUDIT_FAILURE, "EVENTLOG_AUDIT_FAILURE"}};

size_t eventlog_text_bytes(const ndr_strings &texts); // in the record, terminators included

struct eventlog_Record_kvs {
    uint32_t size = 0;
    std::string reserved = "eLfL";
    uint32_t record_number = 0;
    time_t time_generated = 0, time_written = 0;
    uint32_t event_id = 0;
    uint16_t event_type = EVENTLOG_SUCCESS;
    uint16_t num_of_strings = 0;
    uint16_t event_category = 0, reserved_flags = 0;
    uint32_t closing_record_number = 0, stringoffset = 0;
    uint32_t sid_length = 0, sid_offset = 0;
    uint32_t data_length = 0, data_offset = 0;
    uint32_t source_name_len = 0;
    std::string source_name;
    uint32_t computer_name_len = 0;
    std::string computer_name;
    uint32_t sid_padding = 0;
    DATA_BLOB sid;
    uint32_t strings_len = 0;
    ndr_strings strings;
    DATA_BLOB data;
    uint32_t padding = 0;

    static constexpr auto ndr_name = "eventlog_Record_kvs";
    static constexpr uint32_t ndr_align = 1, ndr_flags = NDR_NO_ALIGN | NDR_PRINT_HEX;
    static void ndr(auto &v, auto &r) {
        constexpr wire::string text{NDR_STR_NULLTERM};
        v("size", r.size);
        v.computed("reserved", r.reserved, [] { return "eLfL"; }, wire::field{4, CHARSET_DOS});
        v("record_number", r.record_number);
        v("time_generated", r.time_generated, wire::time_t);
        v("time_written", r.time_written, wire::time_t);
        v("event_id", r.event_id);
        v("event_type", r.event_type, wire::enumeration{eventlog_type_names, wire::uint1632});
        v("num_of_strings", r.num_of_strings);
        v.range(r.num_of_strings, 0, 256);
        v("event_category", r.event_category);
        v("reserved_flags", r.reserved_flags);
        v("closing_record_number", r.closing_record_number);
        v("stringoffset", r.stringoffset);
        v.computed("sid_length", r.sid_length, [&] { return r.sid.size(); });
        v("sid_offset", r.sid_offset);
        v.computed("data_length", r.data_length, [&] { return r.data.size(); });
        v("data_offset", r.data_offset);
        v.computed("source_name_len", r.source_name_len,
                   [&] { return eventlog_text_bytes({r.source_name}); });
        v("source_name", r.source_name, text);
        v.computed("computer_name_len", r.computer_name_len,
                   [&] { return eventlog_text_bytes({r.computer_name}); });
        v("computer_name", r.computer_name, text);
        v("sid_padding", r.sid_padding);
        v("sid", r.sid);
        v.computed("strings_len", r.strings_len, [&] { return eventlog_text_bytes(r.strings); });
        v("strings", r.strings, wire::array{r.num_of_strings, text});
        v("data", r.data);
        v("padding", r.padding);
    }
};
NDR_PUBLIC(eventlog_Record_kvs)
