#include "ndr/mszip.h"

#include <algorithm>

decomp_state::decomp_state() {
    if (inflateInit2(&stream, -MAX_WBITS) != Z_OK)
        throw std::bad_alloc();
}
decomp_state::~decomp_state() { inflateEnd(&stream); }

std::unique_ptr<decomp_state> ZIPdecomp_state() { return std::make_unique<decomp_state>(); }

int ZIPdecompress(decomp_state &state, std::span<const uint8_t> in, std::span<uint8_t> out) {
    constexpr int DAMAGED = 2, INPUT_TOO_LONG = 5, OUTPUT_TOO_LONG = 6;
    if (in.size() > state.LONGEST_INPUT)
        return INPUT_TOO_LONG;
    if (out.size() > state.WINDOW)
        return OUTPUT_TOO_LONG;
    if (in.size() < 2 || in[0] != 'C' || in[1] != 'K')
        return DAMAGED;

    // With the whole window as its dictionary, what lies before the block is the window's end.
    std::vector<uint8_t> block(state.WINDOW + 1);
    z_stream &stream = state.stream;
    inflateReset(&stream);
    inflateSetDictionary(&stream, state.window.data(), uInt(state.window.size()));
    stream.next_in = const_cast<uint8_t *>(in.data() + 2);
    stream.avail_in = uInt(in.size() - 2);
    stream.next_out = block.data();
    stream.avail_out = uInt(block.size());
    int result = inflate(&stream, Z_FINISH);
    size_t size = std::min(block.size() - stream.avail_out, state.window.size());
    std::copy_n(block.begin(), size, state.window.begin());
    if (result != Z_STREAM_END || stream.avail_out == 0)
        return DAMAGED;
    std::copy_n(state.window.begin(), out.size(), out.begin());
    return 0;
}
