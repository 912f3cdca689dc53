#include "base/os/install/infolder.h"
#include "base/os/install/install.h"
#include "base/os/system/path.h"
#include "host/system/file.h"
#include "testlib/path.h"
#include "testlib/test.h"
#include <cstdlib>
#include <cstring>
#include <filesystem>

namespace {

constexpr const char * TEXTS[IN_TEXTS] = {
    "Thalvenar", "", "", "", "Invalid", "Unable", "", "", "", "", "", "", "", "Needs %u, has %u", "",
};

// Validation creates the folder for a test; afterwards everything is as before.
TEST(InFolder, ValidationChangesNothing) {
    const TestFolder folder;
    InInitialize(TEXTS);
    std::filesystem::create_directories(folder.File("games/empty"));
    TestWriteFile(folder.File("file"), "", 0);
    std::filesystem::create_symlink("/proc", folder.File("nobodys"));  // not even root can create a file here
    constexpr u64 REQUIRED = 3600'000'000;
    const bool hasSpace = OsGetDiskFree(ToProgramPath(folder.Path()).c_str()) >= REQUIRED;
    struct Case {
        const char * name;  // null: an empty path
        const char * reason;
    };
    for (const Case & c : {Case{"games/empty/deep/Thalvenar", hasSpace ? "" : "Needs 3600, has "},
                           Case{"games/../games/empty", hasSpace ? "" : "Needs 3600, has "},
                           Case{"file/Thalvenar", "Invalid The system cannot find the path specified. (3)"},
                           Case{"nobodys", "Unable "},
                           Case{nullptr, "Invalid The system cannot find the path specified. (3)"}}) {
        char16_t path[MAX_PATH] = {};
        char reason[256];
        const std::u16string chosenPath = c.name ? ToProgramPath(folder.File(c.name)) : std::u16string();
        chosenPath.copy(path, MAX_PATH - 1);
        InFolderTest(MAX_PATH, path, reason, sizeof(reason));
        EXPECT_EQ(std::string(reason).substr(0, std::strlen(c.reason)), c.reason);
        if (!*c.reason) {
            EXPECT_EQ(*reason, 0);
            EXPECT_EQ(std::u16string(path).find(u".."), std::u16string::npos);
        }
        EXPECT_TRUE(std::filesystem::is_empty(folder.File("games/empty")));
    }
}

TEST(InFolder, ProposesFolderOfProgram) {
    const TestFolder folder;
    setenv("XDG_CONFIG_HOME", folder.File("user").c_str(), 1);
    setenv("XDG_CONFIG_DIRS", folder.File("machine").c_str(), 1);
    InInitialize(TEXTS);
    char16_t proposed[MAX_PATH], own[MAX_PATH];
    InFolderGetDefault(MAX_PATH, proposed);
    PathGetProgramDir(own, MAX_PATH);
    EXPECT_EQ(std::u16string(proposed), own);
}

// The installer is in the downloads folder, so it proposes the first usual location that is writable.
TEST(InFolder, InstallerProposesDefaultLocation) {
    const char * const home = std::getenv("TEST_INSTALLER_HOME");
    if (!home) {  // this test program acts as the installer if it has that name
        const TestFolder folder;
        std::filesystem::copy_file("/proc/self/exe", folder.File("QvSetup.exe"));
        setenv("TEST_INSTALLER_HOME", folder.Path().c_str(), 1);
        EXPECT_EQ(std::system("\"$TEST_INSTALLER_HOME\"/QvSetup.exe --gtest_filter=InFolder.Installer*"), 0);
        return;
    }
    std::filesystem::current_path(home);
    for (const char * name : {"HOME", "XDG_CONFIG_HOME", "XDG_CONFIG_DIRS"}) setenv(name, home, 1);
    setenv("XDG_DATA_DIRS", std::filesystem::absolute("all").c_str(), 1);
    setenv("XDG_DATA_HOME", std::filesystem::absolute("own").c_str(), 1);
    InInitialize(TEXTS);
    for (const char * folderName : {"all", "own", "Documents"}) {
        char16_t proposed[MAX_PATH];
        InFolderGetDefault(MAX_PATH, proposed);
        EXPECT_EQ(proposed, ToProgramPath(std::filesystem::absolute(folderName) / "Thalvenar"));
        EXPECT_FALSE(std::filesystem::exists(folderName));
        TestWriteFile(folderName, "", 0);  // a file prevents creating a folder there
    }
}

}  // namespace
