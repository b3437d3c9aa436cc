#include "base/util_file.h"
#include "config/dynconfig.h"
#include "config/testing.h"
#include "tool/lang.h"

#include <cstdlib>

namespace {

class Lang : public testing::Test {
  protected:
    void SetUp() override {
        set_dyn_CODEPAGEDIR(directory_.string());
        for (const char *name : {"LANGUAGE", "LC_ALL", "LC_LANG", "LANG"})
            unsetenv(name);
    }

    void catalogue(const std::string &text, int age) {
        auto path = directory_ / "xx.msg";
        file_save(path, text);
        std::filesystem::last_write_time(path, std::filesystem::file_time_type::clock::now() -
                                                   std::chrono::seconds(age));
    }

    const std::filesystem::path directory_ = suite_directory();
};

TEST_F(Lang, TranslatesFromItsCatalogue) {
    EXPECT_EQ(lang_msg("Hello"), "Hello"); // no language
    catalogue("# comment\nmsgid \"Hello\"\nmsgstr \"\"\n"
              "msgid \"Say \\\"%s\\\"\"\nmsgstr \"Dis \\\"%s\\\"\"\n"
              "msgid \"Bye\\n\"\nmsgstr \"Salut\\n\"\n",
              100);
    ASSERT_TRUE(lang_kvs_init("xx"));
    EXPECT_EQ(lang_kvs_current(), "xx");
    EXPECT_EQ(lang_msg("Hello"), "Hello");
    EXPECT_EQ(lang_msg("Say \"%s\""), "Dis \"%s\"");
    EXPECT_EQ(lang_msg("Bye\n"), "Salut\n");
    EXPECT_EQ(lang_msg("unknown"), "unknown");

    catalogue("msgid \"Bye\\n\"\nmsgstr \"Adieu\\n\"\n", 50); // older than the database
    ASSERT_TRUE(lang_kvs_init("xx"));
    EXPECT_EQ(lang_msg("Bye\n"), "Salut\n");
    catalogue("msgid \"Bye\\n\"\nmsgstr \"Adieu\\n\"\n", -50);
    ASSERT_TRUE(lang_kvs_init("xx"));
    EXPECT_EQ(lang_msg("Bye\n"), "Adieu\n");
}

TEST_F(Lang, ACatalogueThatCouldNotBeReadIsTriedAgain) {
    std::filesystem::create_directory(directory_ / "xx.msg");
    ASSERT_TRUE(lang_kvs_init("xx"));
    std::filesystem::remove(directory_ / "xx.msg");
    catalogue("msgid \"Hello\"\nmsgstr \"Salut\"\n", 100);
    ASSERT_TRUE(lang_kvs_init("xx"));
    EXPECT_EQ(lang_msg("Hello"), "Salut");
}

TEST_F(Lang, ALanguageIsNoPath) {
    file_save(directory_ / "yy.msg", "msgid \"a\"\nmsgstr \"b\"\n");
    const std::string by_path = "../" + directory_.filename().string() + "/yy";
    for (const std::string &name : {by_path, std::string(".yy"), std::string(), std::string("no")})
        EXPECT_FALSE(lang_kvs_init(name)) << name;
    EXPECT_EQ(lang_msg("a"), "a");
}

} // namespace
