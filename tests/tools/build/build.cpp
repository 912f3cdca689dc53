// tools/build.sh, with a project of one target, as ./run calls it.
#include "testlib/process.h"
#include <filesystem>

static void Write(const std::filesystem::path & path, const std::string & text) {
    std::filesystem::create_directories(path.parent_path());
    TestWriteFile(path, text.data(), text.size());
}

// Players keep their characters beside what was built. And some folders are called "thalvenar (1)".
TEST(Build, GoesOnWhereItsProjectWasMovedOrCopied) {
    const TestFolder folder;
    const std::filesystem::path first = folder.File("it's (1)"), moved = folder.File("moved"),
                                copy = folder.File("copy & co");
    Write(first / "CMakeLists.txt", "cmake_minimum_required(VERSION 3.20)\n"
                                    "project(small NONE)\n"
                                    "add_custom_command(OUTPUT made COMMAND ${CMAKE_COMMAND} -E copy\n"
                                    "  ${CMAKE_SOURCE_DIR}/source made DEPENDS source VERBATIM)\n"
                                    "add_custom_target(small DEPENDS made)\n");
    Write(first / "build/peer/accounts", "his");
    std::filesystem::copy("CMakePresets.json", first);
    std::filesystem::copy("tools", first / "tools");
    const auto build = [&](const std::filesystem::path & project, const std::string & source) {
        Write(project / "source", source);
        TestProcess script("cd \"$PROJECT\" && exec tools/build.sh small", {"PROJECT=" + project.string()});
        EXPECT_EQ(script.Wait(), 0) << project << ": " << script.Output();
        const std::vector<u8> made = TestReadFile(project / "build/release/made");
        EXPECT_EQ(std::string(made.begin(), made.end()), source);
    };
    build(first, "one");
    std::filesystem::rename(first, moved);
    build(moved, "two");
    std::filesystem::copy(moved, copy, std::filesystem::copy_options::recursive);
    build(copy, "three");
    build(moved, "four");
    EXPECT_TRUE(std::filesystem::exists(moved / "build/peer/accounts"));
}
