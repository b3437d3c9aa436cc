/*
 * Packs the bytes of a plain context into a sub-context as a run of chunks and unpacks them again,
 * with raw deflate through zlib or with XPRESS. On push the start only checks the algorithm and
 * hands over the flags; the record is then written into the plain context, and the end compresses
 * it. On pull the start does all the work, so that the record can be read from the plain context,
 * and the end has nothing left to do. One zlib stream serves all MSZIP chunks of a context, so
 * they must be coded in order.
 */
#include "ndr/ndr_compression.h"

#include "base/debug.h"
#include "ndr/lzxpress.h"

#include <zlib.h>

// MSZIP_MOST bounds the deflated bytes without the two letters ahead of them, so a whole chunk may
// take 0x800E bytes.
static constexpr uint32_t MSZIP_CHUNK = 0x8000, MSZIP_MOST = 0x800C, XPRESS_CHUNK = 0x10000;

static bool known(int algorithm) {
    return algorithm == DRSUAPI_COMPRESSION_TYPE_MSZIP ||
           algorithm == DRSUAPI_COMPRESSION_TYPE_XPRESS;
}
// Takes whatever is not MSZIP for XPRESS, so callers check known() first.
static uint32_t chunk_size(int algorithm) {
    return algorithm == DRSUAPI_COMPRESSION_TYPE_MSZIP ? MSZIP_CHUNK : XPRESS_CHUNK;
}

static void log_chunk(const char *what, uint32_t plain, uint32_t compressed) {
    DEBUG(9, "%s plain_chunk_size: %08X (%u) comp_chunk_size: %08X (%u)\n", what, plain, plain,
          compressed, compressed);
}

namespace {

// The state of a whole stream; every chunk is the dictionary of the next. The first chunk begins
// it, and zlib ends one that never began as well.
struct deflater {
    // Zeroed, so that a null state tells the chunk functions that the stream has not begun.
    z_stream stream{};
    ~deflater() { deflateEnd(&stream); }
};
struct inflater {
    z_stream stream{};
    ~inflater() { inflateEnd(&stream); }
};

} // namespace

// ---- writing

static ndr_error_code zlib_push_error(const ndr_push &ndr, const char *call, int result) {
    return ndr_push_error(ndr, NDR_ERR_COMPRESSION, "Bad %s error %s(%d) (PUSH)", call,
                          zError(result), result);
}

// Writes the compressed chunk at the current position, where there is room, and gives its size.
static ndr_error_code deflate_chunk(ndr_push &sub, deflater &state, std::span<uint8_t> chunk,
                                    uint32_t &size) {
    z_stream &stream = state.stream;
    if (!stream.state) {
        int result = deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, -MAX_WBITS, 9,
                                  Z_DEFAULT_STRATEGY);
        if (result != Z_OK)
            return zlib_push_error(sub, "deflateInit2", result);
    }
    // The bound depends on the parameters of the stream, so it comes after deflateInit2. The
    // address for the output is taken only once the room is there, as growing could move the data.
    uLong most = deflateBound(&stream, uLong(chunk.size()));
    NDR_CHECK(ndr_push_expand(sub, 2 + most));
    uint8_t *out = &sub.data[sub.offset];
    out[0] = 'C';
    out[1] = 'K';
    stream.next_in = chunk.data();
    stream.avail_in = uInt(chunk.size());
    stream.next_out = out + 2;
    stream.avail_out = uInt(most);
    stream.total_out = 0;
    int result;
    do
        result = deflate(&stream, Z_FINISH);
    while (result == Z_OK);
    // Exactly MSZIP_MOST bytes still pass; one more leaves through the same error as a failed
    // deflate.
    if (result == Z_STREAM_END && stream.total_out > MSZIP_MOST)
        result = Z_BUF_ERROR;
    if (result != Z_STREAM_END)
        return zlib_push_error(sub, "delate(Z_BLOCK)", result);
    if (stream.avail_in > 0)
        return ndr_push_error(sub, NDR_ERR_COMPRESSION,
                              "MSZIP not all avail_in[%u] bytes consumed (PUSH)", stream.avail_in);
    size = uint32_t(stream.total_out) + 2;
    if (chunk.size() < MSZIP_CHUNK) // the last one
        return NDR_ERR_SUCCESS;
    // The reset forgets the window, so the dictionary has to be set after it. It is the plain
    // chunk, not the deflated one, since that is what the reader will have at this point.
    result = deflateReset(&stream);
    if (result != Z_OK)
        return zlib_push_error(sub, "deflateReset", result);
    result = deflateSetDictionary(&stream, chunk.data(), uInt(chunk.size()));
    return result == Z_OK ? NDR_ERR_SUCCESS : zlib_push_error(sub, "deflateSetDictionary", result);
}

// Nothing carries over from one XPRESS chunk to the next, so no state is passed in.
static ndr_error_code xpress_chunk(ndr_push &sub, std::span<const uint8_t> chunk, uint32_t &size) {
    size_t most = lzxpress_bound(chunk.size());
    NDR_CHECK(ndr_push_expand(sub, most));
    ssize_t result = lzxpress_compress(chunk, {&sub.data[sub.offset], most});
    if (result < 0)
        return ndr_push_error(sub, NDR_ERR_COMPRESSION, "XPRESS lzxpress_compress() returned %d\n",
                              int(result));
    size = uint32_t(result);
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_push_compression_start(ndr_push &sub, ndr_push &plain, int algorithm, int64_t) {
    if (!known(algorithm))
        return ndr_push_error(sub, NDR_ERR_COMPRESSION, "Bad compression algorithm %d (PUSH)",
                              algorithm);
    plain.flags = sub.flags;
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_push_compression_end(ndr_push &sub, ndr_push &plain, int algorithm, int64_t) {
    if (!known(algorithm))
        return ndr_push_error(sub, NDR_ERR_COMPRESSION, "Bad compression algorithm %d (PUSH)",
                              algorithm);
    deflater state;
    // Only the bytes up to the offset were written; the buffer behind them may be larger.
    std::span<uint8_t> left(plain.data.data(), plain.offset), chunk;
    // Runs at least once. With MSZIP, 0x8005 bytes give chunks of 0x8000 and 5, 0x8000 bytes give
    // 0x8000 and 0, and an empty record gives a single chunk of 0.
    do {
        chunk = left.first(std::min<size_t>(left.size(), chunk_size(algorithm)));
        left = left.subspan(chunk.size());
        NDR_CHECK(ndr_push_uint32(sub, NDR_DO_SCALARS, uint32_t(chunk.size())));
        // The compressed size is known only after the chunk is written, so a filler holds its
        // place until then.
        uint32_t size_at = sub.offset, size = 0;
        NDR_CHECK(ndr_push_uint32(sub, NDR_DO_SCALARS, 0xFEFEFEFE));
        uint32_t start = sub.offset;
        if (algorithm == DRSUAPI_COMPRESSION_TYPE_MSZIP)
            NDR_CHECK(deflate_chunk(sub, state, chunk, size));
        else
            NDR_CHECK(xpress_chunk(sub, chunk, size));
        // Go back to write the size over the filler, then step past the chunk that already stands
        // behind it.
        sub.offset = size_at;
        NDR_CHECK(ndr_push_uint32(sub, NDR_DO_SCALARS, size));
        sub.offset = start + size;
        if (algorithm == DRSUAPI_COMPRESSION_TYPE_MSZIP)
            log_chunk("MSZIP comp", uint32_t(chunk.size()), size);
    } while (chunk.size() == chunk_size(algorithm)); // a full chunk never ends the stream
    return NDR_ERR_SUCCESS;
}

// ---- reading

static ndr_error_code zlib_pull_error(const ndr_pull &ndr, const char *call, int result) {
    return ndr_pull_error(ndr, NDR_ERR_COMPRESSION, "Bad %s error %s(%d) (PULL)", call,
                          zError(result), result);
}

static ndr_error_code inflate_chunk(const ndr_pull &sub, inflater &state,
                                    std::span<const uint8_t> in, std::span<uint8_t> out) {
    if (in.size() < 2)
        return ndr_pull_error(sub, NDR_ERR_COMPRESSION, "Bad MSZIP comp chunk size %u < 2 (PULL)",
                              unsigned(in.size()));
    if (in[0] != 'C' || in[1] != 'K')
        return ndr_pull_error(sub, NDR_ERR_COMPRESSION, "Bad MSZIP invalid prefix [%c%c] != [CK]",
                              in[0], in[1]);
    z_stream &stream = state.stream;
    uint8_t nothing; // zlib wants an output even for an empty chunk
    // zlib declares its input without const but only reads it.
    stream.next_in = const_cast<uint8_t *>(in.data() + 2);
    stream.avail_in = uInt(in.size() - 2);
    stream.next_out = out.empty() ? &nothing : out.data();
    stream.avail_out = uInt(out.size());
    int result = Z_OK;
    if (!stream.state) {
        result = inflateInit2(&stream, -MAX_WBITS);
        if (result != Z_OK)
            return zlib_pull_error(sub, "inflateInit2", result);
    }
    // Z_BLOCK returns at block boundaries, so it takes several calls to reach the end. Input that
    // stops short yields Z_BUF_ERROR, which ends the loop too.
    while (result == Z_OK)
        result = inflate(&stream, Z_BLOCK);
    if (result != Z_STREAM_END)
        return zlib_pull_error(sub, "inflate(Z_BLOCK)", result);
    // A chunk must use up its input and fill its output exactly: one announced as 100 bytes that
    // inflates to 90 leaves avail_out at 10 and fails.
    if (stream.avail_in || stream.avail_out)
        return ndr_pull_error(
            sub, NDR_ERR_COMPRESSION, "MSZIP not all avail_%s[%u] bytes consumed (PULL)",
            stream.avail_in ? "in" : "out", stream.avail_in ? stream.avail_in : stream.avail_out);
    return NDR_ERR_SUCCESS;
}

// The counterpart of the reset at the end of deflate_chunk. zlib copies the dictionary into its
// window, so the collected bytes may move afterwards when they grow for the next chunk.
static ndr_error_code next_dictionary(const ndr_pull &sub, inflater &state,
                                      std::span<const uint8_t> chunk) {
    int result = inflateReset(&state.stream);
    if (result != Z_OK)
        return zlib_pull_error(sub, "inflateReset", result);
    result = inflateSetDictionary(&state.stream, chunk.data(), uInt(chunk.size()));
    return result == Z_OK ? NDR_ERR_SUCCESS : zlib_pull_error(sub, "inflateSetDictionary", result);
}

static ndr_error_code wrong_length(const ndr_pull &sub, uint64_t length, uint32_t expected) {
    return ndr_pull_error(sub, NDR_ERR_COMPRESSION,
                          "Bad uncompressed_len [%u] != [%u](0x%08X) (PULL)", unsigned(length),
                          expected, expected);
}

ndr_error_code ndr_pull_compression_start(ndr_pull &sub, ndr_pull &plain, int algorithm,
                                          uint32_t plain_length) {
    if (!known(algorithm))
        return ndr_pull_error(sub, NDR_ERR_COMPRESSION, "Bad compression algorithm %d (PULL)",
                              algorithm);
    bool mszip = algorithm == DRSUAPI_COMPRESSION_TYPE_MSZIP;
    const char *name = mszip ? "MSZIP" : "XPRESS";
    const uint32_t full = chunk_size(algorithm);
    inflater state;
    // The plain context owns the unpacked bytes, so they live as long as it does.
    std::vector<uint8_t> &collected = plain.own;
    for (bool last = false; !last;) {
        uint32_t size, compressed;
        NDR_CHECK(ndr_pull_uint32(sub, NDR_DO_SCALARS, size));
        if (size > full)
            return ndr_pull_error(sub, NDR_ERR_COMPRESSION,
                                  "Bad %s plain chunk size %08X > 0x%08X (PULL)", name, size, full);
        NDR_CHECK(ndr_pull_uint32(sub, NDR_DO_SCALARS, compressed));
        log_chunk(name, size, compressed);
        // Taken before the advance moves the offset, and cut to the compressed size only after the
        // advance has succeeded.
        auto in = sub.data.subspan(sub.offset);
        NDR_CHECK(ndr_pull_advance(sub, compressed));
        in = in.first(compressed);
        size_t start = collected.size();
        // Tested before growing, so the collected bytes never exceed plain_length.
        if (start + size > plain_length)
            return wrong_length(sub, start + size, plain_length);
        resize_wiped(collected, start + size);
        std::span<uint8_t> out(collected.data() + start, size);
        // A stream may also end with a full chunk when at most 4 bytes remain, too few for the two
        // sizes of another. With 100 bytes of data, offset 96 ends it and offset 95 does not. The
        // sum is made in 64 bits so that it can't wrap.
        last = size < full || uint64_t{sub.offset} + 4 >= sub.data.size();
        if (!mszip) {
            ssize_t result = lzxpress_decompress(in, out); // the rest of a short chunk is zeros
            if (result < 0)
                return ndr_pull_error(sub, NDR_ERR_COMPRESSION,
                                      "XPRESS lzxpress_decompress() returned %d\n", int(result));
            continue;
        }
        NDR_CHECK(inflate_chunk(sub, state, in, out));
        if (!last)
            NDR_CHECK(next_dictionary(sub, state, out));
    }
    // Too many bytes were refused in the loop, so only a stream that ended early fails here.
    if (collected.size() != plain_length)
        return wrong_length(sub, collected.size(), plain_length);
    // Set only now, because the collected bytes could still move while they grew.
    plain.data = collected;
    plain.flags = sub.flags;
    // Nested records count on from the depth of the sub-context, so compression does not restart
    // the limit in ndr_nesting.
    plain.depth = sub.depth;
    return NDR_ERR_SUCCESS;
}

ndr_error_code ndr_pull_compression_end(ndr_pull &, ndr_pull &, int, uint32_t) {
    return NDR_ERR_SUCCESS;
}
