#include "qv/param/param.h"
#include "testlib/test.h"
#include <cstdlib>
#include <filesystem>

// Switches are parsed once per process, so the test starts itself again with its own command line.
static void CheckSwitches() {
    ParamParse();
    EXPECT_EQ(ParamGetFlag(PARAM_FLAG_WINDOWED), 1u);
    EXPECT_EQ(ParamGetFlag(PARAM_FLAG_NO_SOUND), 1u);
    EXPECT_EQ(ParamGetFlag(PARAM_FLAG_MUTE), 0u);
    EXPECT_EQ(ParamGetValue(PARAM_VALUE_FPS), 60u);
    EXPECT_EQ(std::u16string(ParamGetString(PARAM_STRING_EMAIL)), u"a b@example.invalid");
    EXPECT_EQ(std::u16string(ParamGetString(PARAM_STRING_AUTH_SRV)), u"127.0.0.1:6112");
    EXPECT_EQ(std::u16string(ParamGetString(PARAM_STRING_CHARACTER)),
              std::u16string(PARAM_STRING_CHARS - 1, 'x'));
    EXPECT_EQ(std::u16string(ParamGetString(PARAM_STRING_END - 1)), u"");

    ParamSetFlag(PARAM_FLAG_WINDOWED, 0);
    ParamParse();
    EXPECT_EQ(ParamGetFlag(PARAM_FLAG_WINDOWED), 0u);
    EXPECT_ASSERT(ParamGetFlag(PARAM_STRING_FIRST));
    EXPECT_ASSERT(ParamGetString(PARAM_VALUE_FIRST));
    EXPECT_ASSERT(ParamGetValue(PARAM_FLAG_BMP));
}

TEST(Param, Switches) {
    if (std::getenv("PARAM_TEST_CHILD")) return CheckSwitches();
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    const std::string command = "GTEST_FILTER=Param.Switches PARAM_TEST_CHILD=1 " + program +
                                " -windowed/nosound -fps=60 '-email=a b@example.invalid'"
                                " -authsrv 127.0.0.1:6112 -character " +
                                std::string(300, 'x');
    EXPECT_EQ(std::system(command.c_str()), 0);
}
