#include "kvs/pack.h"

#include "base/bytes.h"
#include "base/debug.h"

#include <algorithm>
#include <array>

// The size of a field that holds one number, 0 for the other letters.
static size_t number_size(char letter) {
    switch (letter) {
    case 'b':
        return 1;
    case 'w':
        return 2;
    case 'd':
    case 'p':
        return 4;
    default:
        return 0;
    }
}

int kvs_pack_va(uint8_t *buf, int bufsize, const char *format, std::span<const pack_arg> args) {
    size_t total = 0, left = bufsize;
    auto arg = args.begin();
    for (const char *letter = format; *letter; letter++) {
        const size_t number_len = number_size(*letter);
        const bool text = *letter == 'P' || *letter == 'f';
        if (!number_len && !text && *letter != 'B') {
            DEBUG(0, "Unknown kvs_pack format %c in %s\n", *letter, letter + 1);
            continue;
        }
        const pack_arg &value = *arg++;
        const size_t len = number_len ? number_len
                           : text     ? value.bytes.size() + 1
                                      : 4 + value.bytes.size();
        if (left > 0 && left >= len) {
            uint8_t *to = buf + total;
            std::array<uint8_t, 4> number;
            put_le32(number.data(), number_len ? value.number : value.bytes.size());
            if (!text)
                to = std::copy_n(number.data(), number_len ? number_len : 4, to);
            if (!number_len)
                to = std::copy(value.bytes.begin(), value.bytes.end(), to);
            if (text)
                *to = 0;
        }
        left -= std::min(left, len);
        total += len;
    }
    DEBUG(18, "kvs_pack_va(%s, %d) -> %d\n", format, bufsize, int(total));
    return total;
}

int kvs_unpack_va(std::span<const uint8_t> data, const char *format,
                  std::span<const unpack_arg> args) {
    auto rest = data;
    auto arg = args.begin();
    for (const char *letter = format; *letter; letter++) {
        size_t len = number_size(*letter);
        if (len) {
            if (rest.size() < len)
                return -1;
            uint8_t number[4]{};
            std::copy_n(rest.data(), len, number);
            arg->set_number(arg->target, get_le32(number));
        } else if (*letter == 'P' || *letter == 'f') {
            const auto end = std::find(rest.begin(), rest.end(), 0);
            len = end - rest.begin() + 1;
            if (end == rest.end() || (*letter == 'f' && len > 256))
                return -1;
            arg->text->assign(rest.begin(), end);
        } else if (*letter == 'B') {
            if (rest.size() < 4 || rest.size() - 4 < get_le32(rest.data()))
                return -1;
            len = 4 + get_le32(rest.data());
            arg->blob->assign(rest.begin() + 4, rest.begin() + len);
        } else {
            DEBUG(0, "Unknown kvs_unpack format %c in %s\n", *letter, letter + 1);
            continue;
        }
        rest = rest.subspan(len);
        arg++;
    }
    const int used = data.size() - rest.size();
    DEBUG(18, "kvs_unpack(%s, %d) -> %d\n", format, int(data.size()), used);
    return used;
}
