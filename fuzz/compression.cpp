// The decoders of compressed data: the first byte says which one.
#include "fuzz.h"
#include "ndr/lzxpress.h"
#include "ndr/ndr_compression.h"

// Feeds arbitrary bytes to the decoders, and checks that what lzxpress packs comes back unchanged.
// A first byte of 2 or 3 selects a compressed sub-context, any other the bare lzxpress decoder.
// This text is what the seeds hold in packed form, and its length is also the size expected of
// each sub-context.
static const std::string plain = "some text, some more text, and all that text once more";

// The whole stream of a compressed sub-context.
static std::string stream(int algorithm) {
    ndr_push sub, content;
    assert(ndr_push_compression_start(sub, content, algorithm, NDR_NO_SIZE) == NDR_ERR_SUCCESS);
    assert(ndr_push_bytes(content, plain.data(), plain.size()) == NDR_ERR_SUCCESS);
    assert(ndr_push_compression_end(sub, content, algorithm, NDR_NO_SIZE) == NDR_ERR_SUCCESS);
    return std::string(text_of(ndr_push_blob(sub)));
}

std::vector<std::string> seeds() {
    std::vector<uint8_t> packed(lzxpress_bound(plain.size()));
    // The buffer has room for the worst case and is then cut to the length really written.
    packed.resize(size_t(lzxpress_compress(data_blob_string_const(plain), packed)));
    return {'\0' + std::string(text_of(packed)), '\2' + stream(DRSUAPI_COMPRESSION_TYPE_MSZIP),
            '\3' + stream(DRSUAPI_COMPRESSION_TYPE_XPRESS)};
}

void try_input(std::string_view input) {
    if (input.empty())
        return;
    const auto bytes = data_blob_string_const(input.substr(1));
    if (input[0] == DRSUAPI_COMPRESSION_TYPE_MSZIP || input[0] == DRSUAPI_COMPRESSION_TYPE_XPRESS) {
        ndr_pull sub(bytes), content;
        (void)ndr_pull_compression_start(sub, content, input[0], uint32_t(plain.size()));
        return;
    }
    std::vector<uint8_t> out(4 * bytes.size()), packed(lzxpress_bound(bytes.size()));
    // The input may be no valid stream, so the result is not looked at; it only has to stay within
    // the buffer.
    lzxpress_decompress(bytes, out);
    packed.resize(size_t(lzxpress_compress(bytes, packed)));
    // Now the buffer is exactly as long as the original, so the unpacked text must fill it without
    // a byte to spare.
    out.resize(bytes.size());
    assert(lzxpress_decompress(packed, out) == ssize_t(bytes.size()));
    expect_same(text_of(out), text_of(bytes));
}
