// Records packed by a format, one letter for each field, without alignment, little-endian:
//
//   letter  pack takes       unpack fills       bytes
//   b w d   an integer       an integer         1, 2, 4
//   p       pointer or bool  bool               4: is it there?
//   P       a string         std::string        the text and its NUL
//   f       a string         std::string        the same; unpack refuses more than 255 characters
//   B       bytes            DATA_BLOB          a 32-bit length, then the bytes
//
// An unknown letter is logged and takes no argument.
#pragma once

#include "base/data_blob.h"

#include <concepts>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>

class pack_arg {
  public:
    pack_arg(std::integral auto value) : number(static_cast<uint32_t>(value)) {}
    pack_arg(const void *pointer) : number(pointer != nullptr) {}
    pack_arg(const char *text) : number(text != nullptr), bytes(of(text ? text : "")) {}
    pack_arg(const std::string &text) : pack_arg(text.c_str()) {}
    pack_arg(std::span<const uint8_t> data) : bytes(data) {}
    pack_arg(const DATA_BLOB &blob) : bytes(blob) {}

    uint32_t number = 0;
    std::span<const uint8_t> bytes;

  private:
    static std::span<const uint8_t> of(std::string_view text) {
        return {reinterpret_cast<const uint8_t *>(text.data()), text.size()};
    }
};

class unpack_arg {
  public:
    unpack_arg(std::integral auto &value)
        : target(&value), set_number([](void *to, uint32_t number) {
              using T = std::remove_reference_t<decltype(value)>;
              *static_cast<T *>(to) = static_cast<T>(number);
          }) {}
    unpack_arg(std::string &out) : text(&out) {}
    unpack_arg(DATA_BLOB &out) : blob(&out) {}

    void *target = nullptr;
    void (*set_number)(void *to, uint32_t number) = nullptr;
    std::string *text = nullptr;
    DATA_BLOB *blob = nullptr;
};

int kvs_pack_va(uint8_t *buf, int bufsize, const char *format, std::span<const pack_arg> args);
int kvs_unpack_va(std::span<const uint8_t> data, const char *format,
                  std::span<const unpack_arg> args);

// The number of bytes that the whole format needs, however much fitted: (null, 0) measures.
template <class... Args>
int kvs_pack(uint8_t *buf, int bufsize, const char *format, const Args &...args) {
    return kvs_pack_va(buf, bufsize, format, std::initializer_list<pack_arg>{pack_arg(args)...});
}

// Appends to the buffer.
template <class... Args>
bool kvs_pack_append(DATA_BLOB &buf, const char *format, const Args &...args) {
    size_t old = buf.size();
    int need = kvs_pack(nullptr, 0, format, args...);
    buf.resize(old + need);
    return kvs_pack(buf.data() + old, need, format, args...) == need;
}

// The number of bytes read, or -1 when the data are too short. Fields before the failure are set.
template <class... Args>
int kvs_unpack(std::span<const uint8_t> data, const char *format, Args &...args) {
    return kvs_unpack_va(data, format, std::initializer_list<unpack_arg>{unpack_arg(args)...});
}
