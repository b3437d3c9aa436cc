// Modules in a program that is linked as the tool is.
#include "base/module.h"
#include "base/testing.h"
#include "text/converters.h"

#include <fstream>
#include <stdexcept>

// For the module.
bool program_throws;
int cleaned;
extern "C" void throw_in_program() {
    if (program_throws)
        throw std::runtime_error("of the program");
}

TEST(Modules, ExceptionsCrossTheBorder) {
    const std::string file = test_directory() + "/module";
    std::ofstream(file + ".cpp") << R"(
        #include <stdexcept>
        extern int cleaned;
        extern "C" void throw_in_program();
        struct cleanup {
            ~cleanup() { cleaned++; }
        };
        extern "C" unsigned init_vexil_module() {
            const cleanup at_the_end;
            throw_in_program();
            throw std::runtime_error("of the module");
        }
    )";
    ASSERT_EQ(system(("c++ -shared -fPIC -o " + file + ".so " + file + ".cpp").c_str()), 0);
    for (const bool ours : {false, true})
        in_child([&] { // where no exception has been before
            program_throws = ours;
            std::string caught;
            try {
                (void)smb_load_module(file + ".so");
            } catch (const std::exception &e) {
                caught = e.what();
            }
            EXPECT_EQ(caught, ours ? "of the program" : "of the module");
            EXPECT_EQ(cleaned, 1);
        });
}

TEST(Modules, WhatAFailedOneRegisteredStaysUsable) {
    const std::string file = test_directory() + "/module";
    std::ofstream(file + ".cpp") << R"(
        struct charset_functions { const char *name; void *pull, *push; } mine = {"mine", 0, 0};
        unsigned smb_register_charset(const charset_functions *);
        extern "C" unsigned init_vexil_module() {
            smb_register_charset(&mine);
            return 0xC0000001;
        }
    )";
    ASSERT_EQ(system(("c++ -shared -fPIC -o " + file + ".so " + file + ".cpp").c_str()), 0);
    in_child([&] {
        EXPECT_EQ(smb_load_module(file + ".so"), NT_STATUS_UNSUCCESSFUL);
        EXPECT_FALSE(smb_iconv_open("unknown", "UTF-8")); // looks at every name
    });
}
