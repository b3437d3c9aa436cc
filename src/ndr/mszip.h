#pragma once
// Blocks of MSZIP: "CK" and deflated data of at most 32 KiB. The blocks of a stream may refer to
// the output of the one before, so one state reads them all, in order.
#include "base/data_blob.h"

#include <memory>
#include <zlib.h>

struct decomp_state {
    static constexpr size_t LONGEST_INPUT = 38914, WINDOW = 0x8000;

    z_stream stream{};
    DATA_BLOB window = DATA_BLOB(WINDOW);

    decomp_state();
    decomp_state(const decomp_state &) = delete;
    ~decomp_state();
};
std::unique_ptr<decomp_state> ZIPdecomp_state();

// Fills the output from one block. 0 on success, 2 for damaged data, 5 for too long an input, 6
// for too long an output.
int ZIPdecompress(decomp_state &state, std::span<const uint8_t> in, std::span<uint8_t> out);
