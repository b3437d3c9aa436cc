// Marshalled records. The first byte says which one, the second in which byte order and syntax.
#include "fuzz.h"
#include "messaging/messages_ndr.h"
#include "ndr/testing.h"

static constexpr uint32_t syntaxes[] = {0, NDR_BIG_ENDIAN, NDR_USE_NDR64};

static std::vector<std::unique_ptr<any_record>> all_records() {
    auto all = every_record();
    auto messages = std::make_unique<record_of<messaging_array>>();
    messages->r.messages = {{2, MSG_PING, {}, {}, DATA_BLOB(5)}};
    all.push_back(std::move(messages));
    all.push_back(std::make_unique<record_of<dbwrap_kvs2_changes>>());
    return all;
}

static std::string written(const any_record &record, uint32_t flags) { // empty: refused
    ndr_push ndr;
    ndr.flags = flags;
    return record.push(ndr) == NDR_ERR_SUCCESS ? std::string(text_of(ndr_push_blob(ndr))) : "";
}

static bool read(any_record &record, std::string_view bytes, uint32_t flags) {
    ndr_pull ndr(data_blob_string_const(bytes));
    ndr.flags = flags;
    return record.pull(ndr) == NDR_ERR_SUCCESS;
}

std::vector<std::string> seeds() {
    std::vector<std::string> all;
    for (auto &record : all_records())
        for (size_t syntax = 0; syntax < std::size(syntaxes); syntax++)
            all.push_back(std::string{char(all.size() / std::size(syntaxes)), char(syntax)} +
                          written(*record, syntaxes[syntax]));
    return all;
}

// What was read can be printed and written, and reads back the same.
void try_input(std::string_view input) {
    static const auto records = all_records();
    if (input.size() < 2)
        return;
    any_record &record = *records[uint8_t(input[0]) % records.size()];
    const uint32_t flags = syntaxes[uint8_t(input[1]) % std::size(syntaxes)];
    if (!read(record, input.substr(2), flags))
        return;
    ndr_print_string_with([&](ndr_print &ndr) { record.print(ndr); });
    const std::string first = written(record, flags);
    if (first.empty())
        return;
    assert(read(record, first, flags));
    expect_same(written(record, flags), first);
}
