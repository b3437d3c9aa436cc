#pragma once
// Tests of single operations. Each has a connection of its own to a server that answers by heart:
//
//     expect_operations({
//         {"ctemp a", "smb 0e 0000ffffffff 0461000000", "0 0500 746d703100", "ok 5 tmp1"},
//     });
#include "smb/fake_client.h"
#include "smb/operations.h"
#include "smb/rap.h"
#include "text/str_list.h"

#include <gtest/gtest.h>

struct operation_case {
    std::string operation; // a line for smb_operate
    std::string requests;  // that reach the server, in lines "KIND CODE FIRST SECOND"; may be none
    std::string answers;   // a line "STATUS FIRST SECOND" for each of them
    std::string result;
};

inline void expect_operations(const std::vector<operation_case> &cases,
                              const fake_profile &profile = {},
                              const std::function<void(cli_state *)> &prepare = nullptr) {
    for (const operation_case &one : cases) {
        const str_list requests = str_list_make(one.requests, "\n"),
                       answers = str_list_make(one.answers, "\n");
        ASSERT_EQ(requests.size(), answers.size()) << one.operation;
        str_list script, expected;
        for (size_t i = 0; i < requests.size(); i++) {
            const size_t code_end = requests[i].find(' ', requests[i].find(' ') + 1);
            script.push_back(requests[i].substr(0, code_end + 1) + answers[i]);
            expected.push_back("request " + requests[i]);
        }
        fake_smb server(profile);
        server.script(script);
        {
            fake_client client(server);
            cli_setpid(client.cli, 0x1234);
            ASSERT_EQ(client.log_on("", "", "pub"), NT_STATUS_OK);
            if (prepare)
                prepare(client.cli);
            EXPECT_EQ(smb_operate(client.cli, one.operation), one.result) << one.operation;
        }
        EXPECT_EQ(server.finish(), "") << one.operation;
        std::erase_if(server.logged,
                      [](const std::string &line) { return line.starts_with("logon"); });
        EXPECT_EQ(server.logged, expected) << one.operation;
    }
}

// The request of a RAP call, as a server sees it: the letters, then what stands behind them.
inline std::string rap(uint16_t opcode, std::string_view params, std::string_view records,
                       const std::string &values, const std::string &record = "-") {
    return "rap " + std::to_string(opcode) + " " + hex(rap_make_header(opcode, params, records)) +
           values + " " + record;
}

// Parts of records, in hexadecimal: numbers of 2, 4 and 8 bytes, texts and times.
template <class T> std::string le(T value) {
    DATA_BLOB bytes;
    for (size_t i = 0; i < sizeof value; i++)
        bytes.push_back(uint8_t(uint64_t(value) >> 8 * i));
    return hex(bytes);
}
inline std::string le16(uint16_t value) { return le(value); }
inline std::string le32(uint32_t value) { return le(value); }
inline std::string le64(uint64_t value) { return le(value); }
inline std::string wide(std::string_view text) { // in UTF-16
    std::string out;
    for (const unsigned char c : text)
        out += le16(c);
    return out;
}
inline std::string nt_time(uint64_t unix_seconds) {
    return le64((unix_seconds + 11644473600) * 10000000);
}

inline fake_profile without_unicode() {
    fake_profile profile;
    profile.capabilities &= ~uint32_t{CAP_UNICODE};
    return profile;
}
