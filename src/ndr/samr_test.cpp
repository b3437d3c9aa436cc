#include "ndr/samr.h"
#include "ndr/testing.h"

#include <algorithm>
#include <gtest/gtest.h>

static secret filled(size_t size, uint8_t byte) {
    return secret(std::span<const uint8_t>(DATA_BLOB(size, byte)));
}

static samr_ChangePasswordUser2 request() {
    samr_ChangePasswordUser2 r;
    r.in.server.emplace().string = "\\\\SRV";
    r.in.account.string = "user";
    r.in.nt_password = {filled(516, 0x11)};
    r.in.nt_verifier = {filled(16, 0x22)};
    r.in.lm_change = 1;
    r.in.lm_password = {filled(516, 0x33)};
    r.in.lm_verifier = {filled(16, 0x44)};
    return r;
}

static DATA_BLOB marshalled(const samr_ChangePasswordUser2 &r, uint32_t flags = 0) {
    ndr_push ndr;
    ndr.flags = flags;
    EXPECT_EQ(ndr_table_samr.calls[55].push(ndr, NDR_IN, &r), NDR_ERR_SUCCESS);
    auto bytes = ndr_push_blob(ndr);
    return {bytes.begin(), bytes.end()};
}

TEST(Samr, ChangePasswordUser2) {
    DATA_BLOB bytes = marshalled(request());
    ASSERT_EQ(bytes.size(), 1148u);
    EXPECT_EQ(DATA_BLOB(bytes.begin(), bytes.begin() + 68),
              unhex("00000200 0a000a00 04000200 05000000 00000000 05000000 5c005c0053005200"
                    "56000000 08000800 08000200 04000000 00000000 04000000 7500730065007200"
                    "0c000200"));
    auto place = [&](uint8_t byte) { return std::ranges::find(bytes, byte) - bytes.begin(); };
    EXPECT_EQ(place(0x11), 68);
    EXPECT_EQ(place(0x22), 588);
    EXPECT_EQ(bytes[604], 1);
    EXPECT_EQ(place(0x33), 612);
    EXPECT_EQ(place(0x44), 1132);
    EXPECT_EQ(marshalled(request(), NDR_USE_NDR64).size(), 1224u);

    const ndr_interface_call &call = ndr_table_samr.calls[55];
    samr_ChangePasswordUser2 back;
    ndr_pull whole(bytes);
    ASSERT_EQ(call.pull(whole, NDR_IN, &back), NDR_ERR_SUCCESS);
    EXPECT_EQ(marshalled(back), bytes);
    for (size_t size = 0; size < bytes.size(); size++) {
        ndr_pull cut({bytes.data(), size});
        EXPECT_NE(call.pull(cut, NDR_IN, &back), NDR_ERR_SUCCESS) << size;
    }

    NTSTATUS result = NT_STATUS_WRONG_PASSWORD;
    DATA_BLOB reply;
    ASSERT_EQ(ndr_push_struct_blob(reply, result), NDR_ERR_SUCCESS);
    ndr_pull answer(reply);
    ASSERT_EQ(call.pull(answer, NDR_OUT, &back), NDR_ERR_SUCCESS);
    EXPECT_EQ(back.out.result, NT_STATUS_WRONG_PASSWORD);
}

TEST(Samr, SecretsAreNotPrinted) {
    samr_ChangePasswordUser2 r = request();
    std::string text = ndr_print_function_string(
        [](ndr_print &ndr, const char *name, int halves, const samr_ChangePasswordUser2 &call) {
            ndr_table_samr.calls[55].print(ndr, name, halves, &call);
        },
        "call", NDR_IN | NDR_SET_VALUES, r);
    EXPECT_NE(text.find("length                   : 0x0008 (8)"), text.npos);
    EXPECT_NE(text.find("data                     : <516 bytes not shown>"), text.npos);
    EXPECT_EQ(text.find("0x11"), text.npos);
}
