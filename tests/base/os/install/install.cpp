#include "base/os/install/install.h"
#include "base/os/install/installstep.h"
#include "base/os/system/appinfo.h"
#include "base/os/system/path.h"
#include "base/rtl/product.h"
#include "host/system/file.h"
#include "testlib/path.h"
#include "testlib/test.h"
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <map>

static const char16_t * s_serverKey = u"";
const char16_t * ProductGetServerKey() { return s_serverKey; }  // replaces the program's function

namespace {

constexpr const char * TEXTS[IN_TEXTS] = {
    "Thalvenar",
    "&Location",
    "&Folders",
    "Select",
    "Invalid",
    "Unable",
    "OK",
    "Cancel",
    "C:\\usr",
    "Thalvenar Web Site",
    "Thalvenar Support",
    "https://web.invalid/a%20page?b=1&c=$d",
    "https://web.invalid/support",
    "%u %u",
    "Uninstall Successful",
};

struct Failure : CInStep {
    Failure() : CInStep(IN_SCOPE_NONE, IN_REQUIRED) {}
    bool Apply() override { return false; }
    void Revert() override {}
    void Remove() override {}
};

class InstallTest : public testing::Test {
protected:
    InstallTest() {
        setenv("SDL_VIDEODRIVER", "offscreen", 1);
        const std::pair<const char *, const char *> FOLDERS[] = {
            {"HOME", "home"},           {"XDG_CONFIG_HOME", "home/config"}, {"XDG_DATA_HOME", "home/data"},
            {"XDG_CONFIG_DIRS", "etc"}, {"XDG_DATA_DIRS", "share"},
        };
        for (const auto & [variable, folder] : FOLDERS) {
            std::filesystem::create_directories(m_folder.File(folder));
            setenv(variable, m_folder.File(folder).c_str(), 1);
        }
        for (const char * folder : {"home/data/applications", "share/applications", "home/Desktop", "games"})
            std::filesystem::create_directories(m_folder.File(folder));
        InInitialize(TEXTS);
        m_program = ToProgramPath(m_folder.File("games/My $Games \"100%\"/Thalvenar/Thalvenar.exe"));
    }

    // Makes the folders for all users read-only, as they are without administrator rights.
    void CloseMachineFolders() {
        TestWriteFile(m_folder.File("closed"), "", 0);
        setenv("XDG_CONFIG_DIRS", m_folder.File("closed/etc").c_str(), 1);
        setenv("XDG_DATA_DIRS", m_folder.File("closed/share").c_str(), 1);
    }

    // Returns all folders and files, including those of the registry.
    std::map<std::string, std::string> Snapshot() const {
        std::map<std::string, std::string> files;
        for (const auto & entry : std::filesystem::recursive_directory_iterator(m_folder.Path())) {
            std::string & content = files[entry.path().string().substr(m_folder.Path().size())];
            if (!entry.is_regular_file()) continue;
            const std::vector<u8> bytes = TestReadFile(entry.path().string());
            content.assign(bytes.begin(), bytes.end());
        }
        return files;
    }

    void WriteFile(const std::string & path) const { TestWriteFile(m_folder.Path() + path, "content", 7); }

    bool Apply(const char * image, usize failAt = ~usize{0}) {
        InSteps steps =
            InBuildSteps(m_program.c_str(), m_program.c_str(), image, static_cast<u32>(std::strlen(image)));
        m_steps = steps.size();
        if (failAt <= steps.size())
            steps.insert(steps.begin() + static_cast<iptr>(failAt), std::make_unique<Failure>());
        return InApplySteps(steps);
    }

    const TestFolder m_folder;
    std::u16string m_program;
    usize m_steps = 0;
};

TEST_F(InstallTest, FailureRevertsAllSteps) {
    for (const bool older : {false, true}) {
        if (older) {
            CloseMachineFolders();
            ASSERT_TRUE(Apply("the older program"));
            WriteFile("/home/data/applications/Thalvenar/Thalvenar im Netz.desktop");
        }
        const auto oldFiles = Snapshot();
        usize step = 0;
        do {
            ASSERT_FALSE(Apply("the program", step));
            ASSERT_EQ(Snapshot(), oldFiles) << "step " << step << " older " << older;
        } while (++step <= m_steps);
    }
    InUninstall();
}

TEST_F(InstallTest, UninstallRemovesEverything) {
    char16_t path[MAX_PATH];
    InGetUserDataPath(path, MAX_PATH);
    OsSetDataFolder(path);
    WriteFile("/home/Documents/Thalvenar/NetworkDiag.log");  // belongs to the player
    for (const bool machine : {true, false}) {
        if (!machine) CloseMachineFolders();
        const auto oldFiles = Snapshot();  // with the player's folder for games, still empty
        ASSERT_TRUE(Apply("the program"));
        EXPECT_TRUE(InGetInstallPath(MAX_PATH, path));
        EXPECT_EQ(path, m_program);
        EXPECT_EQ(InGetTerritory(), -1);
        InSetTerritory(3);
        InSetChapterInstalled(2);
        EXPECT_EQ(InGetTerritory(), 3);
        const std::string menu =
            machine ? "/share/applications/Thalvenar/" : "/home/data/applications/Thalvenar/";
        const auto installed = Snapshot();
        EXPECT_EQ(installed.count(menu + "Thalvenar.desktop"), 1u);
        EXPECT_EQ(installed.count(menu + "Thalvenar Web Site.desktop"), 1u);
        EXPECT_EQ(installed.count("/home/Desktop/Thalvenar.desktop"), machine ? 0u : 1u);
        WriteFile(menu + "Thalvenar im Netz.desktop");  // from an installation in another language
        ASSERT_TRUE(
            Apply("the program again"));  // keeps the list of folders that the first installation created
        EXPECT_EQ(Snapshot().size(), installed.size()) << "replaces the menu entries";
        for (const char * name : {"Thalvenar.dat", "NetworkDiag.log"})
            WriteFile(std::string("/games/My $Games \"100%\"/Thalvenar/") + name);
        WriteFile(menu + "Thalvenar im Netz.desktop");
        InUninstall();
        EXPECT_EQ(Snapshot(), oldFiles);
        EXPECT_FALSE(InGetInstallPath(MAX_PATH, path));
    }
    InUninstall();  // nothing is installed
    InSetTerritory(3);
    EXPECT_EQ(InGetTerritory(), -1);
}

// The keys may be in a file next to the installer. This test program acts as the installer if it has that name.
TEST_F(InstallTest, CopiesKeysNextToInstaller) {
    if (!std::getenv("TEST_INSTALLER")) {
        std::filesystem::copy_file("/proc/self/exe", m_folder.File("QvSetup.exe"));
        TestWriteFile(m_folder.File("Qv.ini"), "[Auth]", 6);
        const std::string installer = "TEST_INSTALLER=1 '" + m_folder.File("QvSetup.exe") + "' ";
        EXPECT_EQ(std::system((installer + "--gtest_filter=InstallTest.CopiesKeysNextToInstaller").c_str()),
                  0);
        return;
    }
    const auto oldFiles = Snapshot();
    for (const char16_t * key : {u"", u"the program's own"}) {
        s_serverKey = key;
        ASSERT_TRUE(Apply("the program"));
        EXPECT_EQ(Snapshot()["/games/My $Games \"100%\"/Thalvenar/Thalvenar.ini"], *key ? "" : "[Auth]");
        InUninstall();
        EXPECT_EQ(Snapshot(), oldFiles);
    }
}

// If the user may not change an installation, none of it is removed.
TEST_F(InstallTest, UninstallNeedsWriteAccess) {
    ASSERT_TRUE(Apply("the program"));
    const std::string lock = m_folder.File("etc/Qv/registry.lock");
    std::filesystem::remove(lock);
    std::filesystem::create_directory(lock);  // cannot be opened for writing
    const auto installed = Snapshot();
    InUninstall();
    EXPECT_EQ(Snapshot(), installed);
    std::filesystem::remove(lock);
    InUninstall();
    EXPECT_NE(Snapshot(), installed);
    char16_t path[MAX_PATH];
    EXPECT_FALSE(InGetInstallPath(MAX_PATH, path));
}

// The commands of a menu entry are quoted like those of the shell, with doubled backslashes and percent signs.
TEST_F(InstallTest, MenuEntriesRunTheirCommands) {
    static constexpr char PROGRAM[] = "#!/bin/sh\necho \"started $1\"\n";
    ASSERT_TRUE(Apply(PROGRAM));
    TestWriteFile(m_folder.File("xdg-open"), PROGRAM, sizeof(PROGRAM) - 1);
    std::filesystem::permissions(m_folder.File("xdg-open"), std::filesystem::perms::owner_all);
    setenv("PATH", (m_folder.Path() + ":" + std::getenv("PATH")).c_str(), 1);
    std::string outputs;
    for (const char * name : {"Thalvenar", "Thalvenar Web Site", "Thalvenar Support"}) {
        const std::string entry =
            Snapshot()["/share/applications/Thalvenar/" + std::string(name) + ".desktop"];
        EXPECT_NE(entry.find("\nType=Application\n"), entry.npos) << "menus pass over all other types";
        for (usize position = 0; (position = entry.find("\nExec=", position)) != entry.npos;) {
            std::string command;
            for (position += 6; entry[position] != '\n'; ++position) {
                if ((entry[position] == '\\' || entry[position] == '%') &&
                    entry[position + 1] == entry[position])
                    ++position;
                command += entry[position];
            }
            FILE * output = popen(command.c_str(), "r");
            char text[64] = {};
            EXPECT_NE(std::fread(text, 1, sizeof(text) - 1, output), 0u);
            pclose(output);
            outputs += text;
        }
    }
    EXPECT_EQ(outputs, "started \nstarted -uninstall\nstarted https://web.invalid/a%20page?b=1&c=$d\n"
                       "started https://web.invalid/support\n");
    InUninstall();
}

TEST_F(InstallTest, RejectsInvalidExecutable) {
    const auto oldFiles = Snapshot();
    EXPECT_FALSE(InInstall("no program", 10, m_program.c_str(), false));
    EXPECT_EQ(Snapshot(), oldFiles);
    EXPECT_ASSERT(InStrGet(IN_TEXTS));
    EXPECT_ASSERT(InInitialize(TEXTS));
    char16_t path[MAX_PATH];
    InGetUserDataPath(path, MAX_PATH);
    EXPECT_EQ(path, ToProgramPath(m_folder.File("home/Documents/Thalvenar")));
}

}  // namespace
