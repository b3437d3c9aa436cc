#include "auth/msrpc.h"

msrpc_gen &msrpc_gen::C(std::string_view constant) {
    data_blob_append(fixed_, bytes_of(constant));
    fixed_.push_back(0);
    return *this;
}

msrpc_gen &msrpc_gen::d(uint32_t number) {
    fixed_.resize(fixed_.size() + 4);
    put_le32(&fixed_.end()[-4], number);
    return *this;
}

msrpc_gen &msrpc_gen::b(std::span<const uint8_t> bytes) {
    data_blob_append(fixed_, bytes);
    return *this;
}

uint16_t msrpc_gen::item_length(size_t length) {
    failed_ |= length > UINT16_MAX;
    return uint16_t(length);
}

msrpc_gen &msrpc_gen::B(std::span<const uint8_t> bytes) {
    const uint16_t length = item_length(bytes.size());
    offsets_.push_back(fixed_.size() + 4);
    d(length | uint32_t{length} << 16).d(uint32_t(items_.size()));
    data_blob_append(items_, bytes);
    return *this;
}

DATA_BLOB msrpc_gen::converted(charset_t charset, std::string_view text) {
    DATA_BLOB bytes;
    failed_ |= !convert_string_hmem(CHARSET_UNIX, charset, bytes_of(text), bytes, true);
    return bytes;
}

msrpc_gen &msrpc_gen::T(charset_t charset, std::string_view text) {
    return B(converted(charset, text));
}

msrpc_gen &msrpc_gen::a(uint16_t identifier, std::string_view text) {
    const DATA_BLOB bytes = converted(CHARSET_UTF16LE, text);
    std::array<uint8_t, 4> head;
    put_le16(&head[0], identifier);
    put_le16(&head[2], item_length(bytes.size()));
    data_blob_append(items_, head);
    data_blob_append(items_, bytes);
    return *this;
}

bool msrpc_gen::finish(DATA_BLOB &record) {
    record.clear();
    if (failed_)
        return false;
    for (size_t at : offsets_)
        put_le32(&fixed_[at], uint32_t(get_le32(&fixed_[at]) + fixed_.size()));
    record.reserve(fixed_.size() + items_.size());
    data_blob_append(record, fixed_);
    data_blob_append(record, items_);
    return true;
}

// The next bytes of the fixed part; fewer, after a failure.
std::span<const uint8_t> msrpc_parse::take(size_t length) {
    failed_ |= length > record_.size() - at_;
    if (failed_)
        return {};
    at_ += length;
    return record_.subspan(at_ - length, length);
}

std::span<const uint8_t> msrpc_parse::item() {
    const auto head = take(8);
    if (failed_)
        return {};
    const size_t length = get_le16(&head[0]), again = get_le16(&head[2]);
    const size_t offset = get_le32(&head[4]);
    if (length == 0 && again == 0)
        return {}; // wherever it may be
    failed_ = length != again || offset > record_.size() || length > record_.size() - offset;
    return failed_ ? std::span<const uint8_t>() : record_.subspan(offset, length);
}

msrpc_parse &msrpc_parse::C(std::string_view constant) {
    const auto bytes = take(constant.size() + 1);
    failed_ |= !std::ranges::equal(bytes, std::string(constant) + '\0',
                                   [](uint8_t a, char b) { return a == uint8_t(b); });
    return *this;
}

msrpc_parse &msrpc_parse::d(uint32_t &number) {
    if (const auto bytes = take(4); !failed_)
        number = get_le32(bytes.data());
    return *this;
}

msrpc_parse &msrpc_parse::b(DATA_BLOB &bytes, size_t length) {
    if (const auto taken = take(length); !failed_)
        bytes.assign(taken.begin(), taken.end());
    return *this;
}

msrpc_parse &msrpc_parse::B(DATA_BLOB &bytes) {
    if (const auto taken = item(); !failed_)
        bytes.assign(taken.begin(), taken.end());
    return *this;
}

msrpc_parse &msrpc_parse::T(charset_t charset, std::string &text) {
    const auto bytes = item();
    DATA_BLOB converted;
    failed_ = failed_ || (charset == CHARSET_UTF16LE && bytes.size() % 2) ||
              !convert_string_hmem(charset, CHARSET_UNIX, bytes, converted, allow_bad_);
    if (!failed_)
        text.assign(converted.begin(), std::ranges::find(converted, 0));
    return *this;
}
