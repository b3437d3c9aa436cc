#pragma once
// The remote administration protocol (RAP): transactions on the pipe "\PIPE\LANMAN". Each call
// carries two texts of letters that describe its parameters and its records, and these letters are
// the format that it is written and read by:
//
//     letter   among the parameters        in a record
//     W D      16 and 32 bits              the same
//     z        a text                      a pointer to one
//     bN BN    a text in N bytes           the same; B alone is one byte
//     L T      room for the answer, size   -
//              of the record sent along
//     N        -                           how many records of the second kind follow
//     others   nothing                     -
//
//     const rap_reply reply = rap_call(cli, 47, "WrLeh", "B21Bz", {1, 0xFFE0});
//     rap_walk(reply, [&](const rap_record &r) { group(r[0].text, r[2].text); });
#include "smb/trans.h"

enum : int { RAP_SUCCESS = 0, RAP_MORE_DATA = 234, RAP_NO_STATUS = -1 };

struct rap_value { // what is sent: the caller's
    uint32_t number = 0;
    std::string_view text = {};
    template <class T> rap_value(const T &value) {
        if constexpr (std::is_integral_v<T>)
            number = uint32_t(value);
        else
            text = value;
    }
};
using rap_values = std::vector<rap_value>; // one for each letter that stands for something but T

struct rap_options {
    uint32_t max_data = 0xFFFF, max_params = 1024;
    rap_values record = {};                      // sent along
    std::optional<std::string_view> second = {}; // letters of the second kind of record
    std::string_view layout = {}; // letters that take a block of the parameters apart
};
struct rap_reply : trans_reply {
    uint16_t opcode = 0;
    std::string_view records = {}, second = {}; // the letters
    bool received = false;
    int status = RAP_NO_STATUS;
    uint16_t converter = 0, count = 0; // where the server's pointers begin; of sound records
};
// The letters are constants. Not received and nothing sent: a text has no form in the DOS charset,
// or is longer than its field. Cut, it might name something else.
rap_reply rap_call(cli_state *cli, uint16_t opcode, std::string_view params,
                   std::string_view records, const rap_values &values,
                   const rap_options &options = {});

struct rap_field {
    uint32_t number = 0;
    std::string text = {};
    bool sound = true; // not a pointer to somewhere else
    template <std::unsigned_integral T> operator T() const { return T(number); }
    operator const std::string &() const { return text; }
};
using rap_record = std::vector<rap_field>;
using rap_reader = std::function<void(const rap_record &)>;
// Up to the first record that the reply does not hold whole.
void rap_walk(const rap_reply &reply, const rap_reader &read, const rap_reader &read_second = {});

// ---- the pieces

smb_writer rap_make_header(uint16_t opcode, std::string_view params, std::string_view records);
bool cli_api(cli_state *cli, std::span<const uint8_t> params, uint32_t max_params,
             std::span<const uint8_t> data, uint32_t max_data, trans_reply &reply);
int rap_status(const trans_reply &reply);
std::string rap_text(le_view field); // up to its terminator or its end
// The text behind a pointer; one to the start of the data is an empty text. None: it leads outside.
std::optional<std::string> rap_text_at(le_view data, uint16_t pointer, uint16_t converter);
