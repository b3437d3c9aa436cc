#include "ndr/lzxpress.h"

#include "base/bytes.h"

#include <algorithm>

// A flag word stands before every 32 items, its highest bit for the first of them: 0 is a literal
// byte, 1 a match, (distance - 1) << 3 | length. Longer lengths go on in half a byte, which two
// matches share, in a byte and in 16 bits.

static constexpr size_t SHORTEST = 3, LONGEST = 280, FARTHEST = 8191;

namespace {

struct writer {
    uint8_t *out;
    size_t at = 4, flags_at = 0, shared = 0; // no length stands at 0, so 0 is none
    uint32_t flags = 0, items = 0;

    void item(bool match) {
        flags |= uint32_t{match} << (31 - items % 32);
        if (++items % 32 == 0) {
            put_le32(out + flags_at, flags);
            flags_at = at;
            flags = 0;
            at += 4;
        }
    }
    void literal(uint8_t byte) {
        out[at++] = byte;
        item(false);
    }
    void match(size_t distance, size_t length) {
        put_le16(out + at, uint16_t((distance - 1) << 3 | std::min<size_t>(length - 3, 7)));
        at += 2;
        if (length >= 10) {
            half_byte(uint8_t(std::min<size_t>(length - 10, 15)));
            if (length >= 25)
                out[at++] = uint8_t(std::min<size_t>(length - 25, 255));
            if (length >= 280) {
                put_le16(out + at, uint16_t(length - 3));
                at += 2;
            }
        }
        item(true);
    }
    void half_byte(uint8_t value) {
        if (shared) {
            out[shared] |= uint8_t(value << 4);
            shared = 0;
        } else {
            shared = at;
            out[at++] = value;
        }
    }
};

} // namespace

ssize_t lzxpress_compress(std::span<const uint8_t> plain, std::span<uint8_t> out) {
    if (plain.empty())
        return 0;
    if (out.size() < lzxpress_bound(plain.size()))
        return -1;
    writer to{out.data()};
    size_t at = 0;
    while (plain.size() - at > SHORTEST) {
        const uint8_t *here = &plain[at];
        size_t most = std::min(LONGEST, plain.size() - at), best = SHORTEST - 1, distance = 0;
        for (size_t d = 1; d <= std::min(at, FARTHEST) && best < most; d++) {
            if (here[best] != (here - d)[best]) // it cannot become longer than the best one
                continue;
            size_t length = size_t(std::mismatch(here, here + most, here - d).first - here);
            if (length > best) {
                best = length;
                distance = d;
            }
        }
        if (distance)
            to.match(distance, best);
        else
            to.literal(*here);
        at += distance ? best : 1;
    }
    for (; at < plain.size(); at++)
        to.literal(plain[at]);
    put_le32(to.out + to.flags_at, to.flags);
    return ssize_t(to.at);
}

ssize_t lzxpress_decompress(std::span<const uint8_t> in, std::span<uint8_t> out) {
    size_t at = 0, done = 0, shared = 0;
    uint32_t flags = 0, flags_left = 0;
    auto has = [&](size_t bytes) { return in.size() - at >= bytes; };
    while (done < out.size() && has(1)) {
        if (flags_left == 0) {
            if (!has(4))
                break;
            flags = get_le32(&in[at]);
            flags_left = 32;
            at += 4;
        }
        flags_left--;
        if (!(flags >> flags_left & 1)) {
            if (!has(1))
                break;
            out[done++] = in[at++];
            continue;
        }
        if (!has(2))
            break;
        size_t token = get_le16(&in[at]), distance = (token >> 3) + 1, length = (token & 7) + 3;
        at += 2;
        if (length == 10) {
            if (!shared && !has(1))
                break;
            size_t half = shared ? in[shared] >> 4 : in[at] & 15;
            shared = shared ? 0 : at++;
            length += half;
            if (half == 15) {
                if (!has(1))
                    break;
                size_t byte = in[at++];
                length += byte;
                if (byte == 255) {
                    if (!has(2))
                        break;
                    length = size_t{get_le16(&in[at])} + 3;
                    at += 2;
                }
            }
        }
        if (distance > done) // reaches too far back
            continue;
        for (length = std::min(length, out.size() - done); length > 0; length--, done++)
            out[done] = out[done - distance];
    }
    return ssize_t(done);
}
