/*
 * Runs the registry calls against real files, since the fixture points both XDG variables into its
 * own folder before a test body starts. Tests reopen keys, change the file between two calls or
 * remove its folder's place to see what was really stored. One test kills a forked writer while a
 * thread changes the same key, and learns through a pipe which changes the child had finished.
 */
#include "base/os/system/registry.h"
#include "base/os/system/regfile.h"
#include "testlib/fuzz.h"
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

class RegistryTest : public testing::Test {
protected:
    // m_folder is initialised before this body runs. The final 1 replaces values already in the
    // environment, without which the tests would change the registry of whoever runs them.
    RegistryTest() {
        setenv("XDG_CONFIG_HOME", m_folder.File("user").c_str(), 1);
        setenv("XDG_CONFIG_DIRS", m_folder.File("machine").c_str(), 1);
    }
    // The X filling shows whether OsRegGetString wrote anything: an untouched buffer would come
    // back as 64 X instead of the empty text expected for a missing value.
    static std::u16string Text(HRegKey key, const char16_t * value, u32 chars = 64) {
        std::u16string text(chars, 'X');
        OsRegGetString(key, value, chars, text.data());
        return text.c_str();
    }

    const TestFolder m_folder;
};

TEST_F(RegistryTest, ValueNamesIgnoreCase) {
    EXPECT_EQ(OsRegOpenKey(REG_CURRENT_USER, u"Software\\Program", REG_READ), nullptr);
    HRegKey key = OsRegCreateKey(REG_CURRENT_USER, u"Software\\Program");
    ASSERT_NE(key, nullptr);
    const char16_t * odd = u"a \"b\"\\c\r\n= ]\u00E9\U0001F600";
    EXPECT_TRUE(OsRegSetString(key, u"Text", odd));
    EXPECT_TRUE(OsRegSetDword(key, odd, 0xFFFFFFFF));
    EXPECT_TRUE(OsRegSetString(key, u"Empty", u""));
    EXPECT_TRUE(OsRegSetString(key, u"text", odd));
    OsRegCloseKey(key);

    key = OsRegOpenKey(REG_CURRENT_USER, u"SOFTWARE\\program\\", REG_READ);
    EXPECT_EQ(Text(key, u"TEXT"), odd);
    EXPECT_EQ(Text(key, odd), u"") << "a number is no text";
    // The text has 15 units and needs 16 with its zero. A short buffer yields empty text, not the
    // first four characters.
    EXPECT_EQ(Text(key, u"Text", 5), u"") << "does not fit";
    u32 number;
    EXPECT_TRUE(OsRegGetDword(key, odd, &number));
    EXPECT_EQ(number, 0xFFFFFFFFu);
    EXPECT_FALSE(OsRegGetDword(key, u"Text", &number));
    // A failed read must overwrite the number too, which still held 0xFFFFFFFF.
    EXPECT_EQ(number, 0u);
    OsRegDeleteValue(key, u"text");
    EXPECT_EQ(Text(key, u"Text"), u"");
    OsRegCloseKey(key);

    EXPECT_EQ(OsRegCreateKey(REG_CURRENT_USER, u"a\nb"), nullptr);
    OsRegSetDword(nullptr, u"Text", 1);
    OsRegDeleteValue(nullptr, u"Text");
}

TEST_F(RegistryTest, DeletesOnlyKeysWithoutSubkeys) {
    OsRegCloseKey(OsRegCreateKey(REG_CURRENT_USER, u"Software\\Maker"));
    OsRegCloseKey(OsRegCreateKey(REG_CURRENT_USER, u"Software\\Maker\\One"));
    EXPECT_FALSE(OsRegDeleteKey(REG_CURRENT_USER, u"Software\\Maker"));
    EXPECT_TRUE(OsRegDeleteKey(REG_CURRENT_USER, u"Software\\Maker\\One"));
    EXPECT_TRUE(OsRegDeleteKey(REG_CURRENT_USER, u"software\\maker"));
    EXPECT_FALSE(OsRegDeleteKey(REG_CURRENT_USER, u"Software\\Maker"));
}

TEST_F(RegistryTest, MachineValueTakesPrecedence) {
    const auto set = [](HRegKey root, const char16_t * text) {
        HRegKey key = OsRegCreateKey(root, u"Software\\Sound");
        OsRegSetString(key, u"Driver", text);
        OsRegCloseKey(key);
        return key != nullptr;
    };
    char16_t text[16];
    OsRegGetProgramString(u"Sound", u"Driver", text, 16);
    EXPECT_EQ(std::u16string(text), u"");
    EXPECT_TRUE(set(REG_CURRENT_USER, u"user"));
    OsRegGetProgramString(u"Sound", u"Driver", text, 16);
    EXPECT_EQ(std::u16string(text), u"user");
    EXPECT_TRUE(set(REG_LOCAL_MACHINE, u"machine"));
    OsRegGetProgramString(u"Sound", u"Driver", text, 16);
    EXPECT_EQ(std::u16string(text), u"machine");

    // A plain file in place of a parent folder makes the write fail even for root, whom permission
    // bits would not stop.
    TestWriteFile(m_folder.File("file"), "", 0);
    setenv("XDG_CONFIG_DIRS", m_folder.File("file/below").c_str(), 1);  // not writable
    EXPECT_FALSE(set(REG_LOCAL_MACHINE, u"refused"));
}

TEST_F(RegistryTest, KeepsUnreadableFile) {
    HRegKey key = OsRegCreateKey(REG_CURRENT_USER, u"Software\\Program");
    EXPECT_TRUE(OsRegSetDword(key, u"Number", 7));
    std::filesystem::path file;
    for (const auto & entry : std::filesystem::recursive_directory_iterator(m_folder.Path()))
        if (entry.path().filename() == "registry.txt") file = entry.path();
    const auto bytes = std::filesystem::file_size(file);
    // Growing appends zero bytes behind the old content, so shrinking restores the file exactly,
    // unless the failed write replaced it.
    std::filesystem::resize_file(file, 17 << 20);  // larger than any valid registry file
    EXPECT_FALSE(OsRegSetDword(key, u"Number", 8));
    std::filesystem::resize_file(file, bytes);
    u32 number;
    EXPECT_TRUE(OsRegGetDword(key, u"Number", &number));
    EXPECT_EQ(number, 7u);
    OsRegCloseKey(key);
}

// Processes and threads change the same root concurrently. A killed process leaves its last change complete or not at
// all.
TEST_F(RegistryTest, SurvivesKilledAndConcurrentWriters) {
    constexpr u32 VALUES = 20;
    int pipes[2];
    ASSERT_EQ(pipe(pipes), 0);
    // Change i goes to one of 20 names, so 20 and 40 both write to 'a'. The writer's letter comes
    // first, so both writers share the key but no value.
    const auto write = [&](char16_t writer, u32 count) {
        // On a slow disk, a killed writer may hold its lock for longer than others wait for it.
        HRegKey key = nullptr;
        const auto open = [&] {
            return (key = OsRegCreateKey(REG_CURRENT_USER, u"Software\\Test")) != nullptr;
        };
        if (!TestUntil(open)) return;
        for (u32 i = 1; i <= count; ++i) {
            const char16_t name[] = {writer, static_cast<char16_t>('a' + i % VALUES), 0};
            if (!TestUntil([&] { return OsRegSetDword(key, name, i); })) break;
            // Reported after the change succeeded, so a number in the pipe stands for a finished
            // change. Counting from 1 leaves 0 free as end mark.
            if (writer == 'K' && ::write(pipes[1], &i, sizeof(i)) != sizeof(i)) break;
        }
        OsRegCloseKey(key);
    };
    TestRandom random;
    for (u32 round = 0; round < 6; ++round) {
        // Forked before the thread starts, because the child copies the calling thread alone and
        // would inherit locks held by another thread as locked forever.
        const pid_t child = fork();
        if (!child) {
            write('K', ~0u);
            _exit(0);
        }
        std::thread other([&] { write('T', 30); });
        usleep(10000 + random.Below(30000));
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        other.join();

        u32 confirmed = 0;
        const u32 end = 0;
        // The parent holds the write end open itself, so reading an empty pipe would block. After
        // waitpid, nothing from the child can follow this 0.
        ASSERT_EQ(::write(pipes[1], &end, sizeof(end)), static_cast<ssize_t>(sizeof(end)));
        for (u32 i; read(pipes[0], &i, sizeof(i)) == sizeof(i) && i;) confirmed = i;
        HRegKey key = OsRegOpenKey(REG_CURRENT_USER, u"Software\\Test", REG_READ);
        u32 number;
        // Changes 21 to 30 overwrote the names of 1 to 10, so these 20 numbers must remain.
        for (u32 i = 11; i <= 30; ++i) {
            const char16_t name[] = {'T', static_cast<char16_t>('a' + i % VALUES), 0};
            ASSERT_TRUE(OsRegGetDword(key, name, &number));
            ASSERT_EQ(number, i);
        }
        // A change made but not yet reported went to the next name: with 25 confirmed in 'f', 26
        // goes to 'g' and leaves 25 in place.
        if (confirmed) {
            const char16_t name[] = {'K', static_cast<char16_t>('a' + confirmed % VALUES), 0};
            ASSERT_TRUE(OsRegGetDword(key, name, &number));
            ASSERT_EQ(number, confirmed);
        }
        OsRegCloseKey(key);
    }
    close(pipes[0]);
    close(pipes[1]);
}

FUZZ_TARGET(RegFileParse) {  // writing and reading again must not change the content
    // Parsing may drop parts of arbitrary input, so the comparison starts from formatted text and
    // not from the raw bytes.
    const std::string text = RegFileFormat(RegFileParse(reinterpret_cast<const char *>(data), bytes));
    if (RegFileFormat(RegFileParse(text.data(), text.size())) != text) __builtin_trap();
}

}  // namespace
