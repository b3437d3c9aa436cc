#include "text/display.h"

#include <gtest/gtest.h>

namespace {

TEST(Display, TranslationMustTakeTheSameArguments) {
    const struct {
        const char *format, *other;
        bool same;
    } cases[] = {{"%s has %d\n", "%-10s: %5d 100%%", true},
                 {"%s", "%d", false},
                 {"%d", "%ld", false},
                 {"%s", "%s%s", false},
                 {"%s", "%n", false},
                 {"%d", "%*d", false},
                 {"none", "%s", false},
                 {"%s", "%2$s", false}};
    for (const auto &row : cases)
        EXPECT_EQ(same_conversions(row.format, row.other), row.same) << row.other;

    display_set_translation([](const char *message) {
        return std::string(message) == "Hello %s\n" ? "Bonjour %s\n" : "%s%s%s";
    });
    testing::internal::CaptureStdout();
    EXPECT_EQ(d_printf("Hello %s\n", "you"), 12);
    EXPECT_EQ(d_printf("%d", 5), 1);
    EXPECT_EQ(d_printf("%s", ""), -1);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Bonjour you\n5");
    display_set_translation({});
}

} // namespace
