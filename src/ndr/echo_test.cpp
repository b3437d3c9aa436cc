#include "base/testing.h"
#include "ndr/echo.h"
#include "text/testing.h"

// A half of a call, through the interface's table.
template <class T> static std::string pushed(int half, const T &call) {
    ndr_push out;
    EXPECT_EQ(ndr_table_rpcecho.calls[T::opnum].push(out, half, &call), NDR_ERR_SUCCESS);
    return data_blob_hex_string(ndr_push_blob(out));
}
template <class T> static ndr_error_code pull_reply(T &call, const std::string &hex) {
    const DATA_BLOB bytes = unhex(hex);
    ndr_pull in(bytes);
    const ndr_error_code code = ndr_table_rpcecho.calls[T::opnum].pull(in, NDR_OUT, &call);
    return code == NDR_ERR_SUCCESS ? ndr_pull_all_read(in) : code;
}
static std::string hex(const std::string &spaced) { return data_blob_hex_string(unhex(spaced)); }

TEST(Echo, CallsAsTheyTravel) {
    echo_EchoData data{.in = {0, {1, 2, 3}}, .out = {{1, 2, 3}}};
    EXPECT_EQ(pushed(NDR_IN, data), hex("03000000 03000000 010203"));
    EXPECT_EQ(pushed(NDR_OUT, data), hex("03000000 010203"));
    EXPECT_EQ(pushed(NDR_IN, echo_EchoData()), hex("00000000 00000000"));

    EXPECT_EQ(pushed(NDR_IN, echo_TestCall{.in = {"ab"}, .out = {}}),
              hex("03000000 00000000 03000000 610062000000"));

    echo_TestCall2 info;
    info.in.level = 5;
    info.out.info.info5 = {0x11, 0x22};
    EXPECT_EQ(pushed(NDR_OUT, info),
              hex("0500000000000000 1100000000000000 2200000000000000 00000000"));

    echo_TestEnum enums;
    enums.in = {ECHO_ENUM2, {ECHO_ENUM1, ECHO_ENUM1_32}, {}};
    EXPECT_EQ(pushed(NDR_IN, enums), hex("02000000 01000000 01000000 02000000 01000000 01000000"));

    echo_TestSurrounding array;
    array.in.data.surrounding = {1, 2, 3};
    EXPECT_EQ(pushed(NDR_IN, array), hex("03000000 03000000 0100 0200 0300"));

    echo_TestDoublePointer pointer;
    EXPECT_EQ(pushed(NDR_IN, pointer), hex("00000000"));
    pointer.in.data.emplace();
    EXPECT_EQ(pushed(NDR_IN, pointer), hex("00000200 00000000"));
    pointer.in.data.emplace() = 5;
    EXPECT_EQ(pushed(NDR_IN, pointer), hex("00000200 04000200 0500"));
}

TEST(Echo, RepliesMustFitTheRequest) {
    no_log quiet;
    struct {
        uint16_t level;
        const char *reply;
        ndr_error_code code;
    } levels[] = {
        {2, "0200 2200 00000000", NDR_ERR_SUCCESS},
        {2, "0300 2200 00000000", NDR_ERR_BAD_SWITCH}, // another member than was asked for
        {8, "0800 2200 00000000", NDR_ERR_BAD_SWITCH}, // there is none
        {2, "0200 2200 0000", NDR_ERR_BUFSIZE},
    };
    for (const auto &c : levels) {
        echo_TestCall2 call;
        call.in.level = c.level;
        EXPECT_EQ(pull_reply(call, c.reply), c.code) << c.reply;
        EXPECT_EQ(call.out.info.info2.v, c.code == NDR_ERR_BAD_SWITCH ? 0 : 0x22);
    }

    for (auto [reply, code] : {std::pair("02000000 0102", NDR_ERR_SUCCESS),
                               {"03000000 010203", NDR_ERR_ARRAY_SIZE},
                               {"01000000 01", NDR_ERR_ARRAY_SIZE}}) {
        echo_SourceData call;
        call.in.len = 2;
        EXPECT_EQ(pull_reply(call, reply), code) << reply;
    }

    for (auto [reply, code] :
         {std::pair("00000000", NDR_ERR_SUCCESS),
          {"00000200 03000000 00000000 02000000 6100 0000", NDR_ERR_SUCCESS},
          {"00000200 01000000 00000000 02000000 6100 0000", NDR_ERR_ARRAY_SIZE},
          {"00000200 02000000 01000000 02000000 6100 0000", NDR_ERR_ARRAY_SIZE},
          {"00000200 02000000 00000000 02000000 6100 6200", NDR_ERR_ARRAY_SIZE}}) {
        echo_TestCall call;
        EXPECT_EQ(pull_reply(call, reply), code) << reply;
    }
}

TEST(Echo, ElementsPrintUnderTheirNumbers) {
    echo_TestSurrounding call;
    call.in.data.surrounding = {7, 8};
    const std::string text = ndr_print_string_with([&](ndr_print &ndr) {
        ndr_table_rpcecho.calls[echo_TestSurrounding::opnum].print(ndr, "call", NDR_IN, &call);
    });
    EXPECT_NE(text.find("[0]"), text.npos) << text;
    EXPECT_NE(text.find("[1]"), text.npos) << text;
}
