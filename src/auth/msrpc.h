#pragma once
// The records of NTLMSSP: numbers and constants, and items, which lie behind them and are named by
// length and offset. Each letter is one member:
//
//     C  a constant text with its zero      d  a 32-bit number
//     b  bytes in place                     B  an item of bytes
//     A  an item of text, DOS charset       U  an item of text, UTF-16LE
//     T  one of these two                   a  an identifier and a text, behind the fixed part
//
//     msrpc_gen().C("NTLMSSP").d(1).d(flags).A(domain).A(machine).finish(token)
#include "base/data_blob.h"
#include "text/charcnv.h"

class msrpc_gen {
  public:
    msrpc_gen &C(std::string_view constant);
    msrpc_gen &d(uint32_t number);
    msrpc_gen &b(std::span<const uint8_t> bytes);
    msrpc_gen &B(std::span<const uint8_t> bytes);
    msrpc_gen &T(charset_t charset, std::string_view text); // '_' for what the charset lacks
    msrpc_gen &A(std::string_view text) { return T(CHARSET_DOS, text); }
    msrpc_gen &U(std::string_view text) { return T(CHARSET_UTF16LE, text); }
    msrpc_gen &a(uint16_t identifier, std::string_view text);
    // False, with an empty record, when a text cannot be converted or an item has 65536 bytes.
    [[nodiscard]] bool finish(DATA_BLOB &record);

  private:
    DATA_BLOB converted(charset_t charset, std::string_view text);
    uint16_t item_length(size_t length);

    DATA_BLOB fixed_, items_;
    std::vector<size_t> offsets_; // where those of the items stand, still without the fixed part
    bool failed_ = false;
};

// Reads such a record. After a member that is not there, or not as the letter says, nothing more is
// read and the result is false.
class msrpc_parse {
  public:
    // allow_bad: read what cannot be converted as '_'. Not where a text decides who somebody is.
    explicit msrpc_parse(std::span<const uint8_t> record, bool allow_bad = false)
        : record_(record), allow_bad_(allow_bad) {}
    explicit operator bool() const { return !failed_; }

    msrpc_parse &C(std::string_view constant);
    msrpc_parse &d(uint32_t &number);
    msrpc_parse &b(DATA_BLOB &bytes, size_t length);
    msrpc_parse &B(DATA_BLOB &bytes);
    msrpc_parse &T(charset_t charset, std::string &text); // ends at its first zero
    msrpc_parse &A(std::string &text) { return T(CHARSET_DOS, text); }
    msrpc_parse &U(std::string &text) { return T(CHARSET_UTF16LE, text); }

  private:
    std::span<const uint8_t> take(size_t length);
    std::span<const uint8_t> item();

    std::span<const uint8_t> record_;
    size_t at_ = 0;
    bool allow_bad_, failed_ = false;
};
