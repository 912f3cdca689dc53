// ./content as a person uses it: what it makes, says and leaves behind.
#include "base/archive/arformat.h"
#include "outcome.h"
#include "testlib/test.h"
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <map>

using Files = std::map<std::string, std::string>;

static void WriteFiles(const std::string & folder, const Files & files) {
    std::filesystem::create_directories(folder);
    for (const auto & [name, content] : files)
        TestWriteFile(folder + "/" + name, content.data(), content.size());
}

static Files ReadFiles(const std::string & folder) {
    Files files;
    for (const auto & entry : std::filesystem::directory_iterator(folder)) {
        const std::vector<u8> content = TestReadFile(entry.path());
        files[entry.path().filename()] = {content.begin(), content.end()};
    }
    return files;
}

static const Files SOURCES = {
    {"7", std::string(5000, 'a')}, {"7.2", "side stream"}, {"12", ""}, {"links", "9 7\n30 12\n"}};

TEST(Content, AFolderComesBackAsItWas) {
    const TestFolder folder;
    const std::string archive = folder.File("a.dat");
    WriteFiles(folder.File("in"), SOURCES);
    const Outcome made = Content("make " + folder.File("in") + " " + archive);
    EXPECT_EQ(made.output, "");
    EXPECT_EQ(made.status, 0);
    const std::string listed = Content("list " + archive).output;
    for (const char * line :
         {"\n7.2                    11\n", "\n12 ", "\n9              = 7\n", "\n30             = 12\n"})
        EXPECT_NE(("\n" + listed).find(line), std::string::npos) << line << " is not in:\n" << listed;
    EXPECT_EQ(Content("check " + archive).status, 0);
    EXPECT_EQ(Content("extract " + archive + " " + folder.File("deep/out")).status, 0);
    EXPECT_EQ(ReadFiles(folder.File("deep/out")), SOURCES);
}

static void DamageFirstStream(const std::string & archive) {
    std::vector<u8> bytes = TestReadFile(archive);
    ArchiveHeader header;
    MftEntry entry;
    std::memcpy(&header, bytes.data(), sizeof(header));
    std::memcpy(&entry, bytes.data() + header.mftOffset + INDEX_FIRST_FILE * sizeof(entry), sizeof(entry));
    ++bytes[entry.offset];
    TestWriteFile(archive, bytes.data(), bytes.size());
}

// Status 1 and one line that names the cause; what was there before stays.
TEST(Content, SaysWhatIsWrongInOneLine) {
    const TestFolder folder;
    const std::string good = folder.File("good.dat"), damaged = folder.File("damaged.dat");
    WriteFiles(folder.File("in"), SOURCES);
    WriteFiles(folder.File("named"), {{"7", "a"}, {"readme.txt", "b"}});
    WriteFiles(folder.File("linked"), {{"7", "a"}, {"links", "9 8\n"}});
    WriteFiles(folder.File("garbled"), {{"7", "a"}, {"links", "nine seven\n"}});
    WriteFiles(folder.File("zero"), {{"7", "a"}, {"links", "9 0\n"}});
    WriteFiles(folder.File("wrapped"), {{"7", "a"}, {"links", "4294967305 7\n"}});
    WriteFiles(folder.File("taken"), {{"7", "a"}, {"9.1", "b"}, {"links", "\n9 7\r\n"}});
    WriteFiles(folder.Path(), {{"text.dat", "no archive, but long enough to be one"}});
    EXPECT_EQ(Content("make " + folder.File("in") + " " + good).status, 0);
    std::filesystem::copy_file(good, damaged);
    DamageFirstStream(damaged);
    const std::vector<u8> before = TestReadFile(good);
    const struct {
        std::string command, cause;
    } CASES[] = {
        {"list " + folder.File("none.dat"), "not found"},
        {"check " + folder.File("text.dat"), "no archive"},
        {"check " + damaged, "File 0x7 stream 0x0 is corrupt"},
        {"extract " + damaged + " " + folder.File("out"), "File 0x7 stream 0x0 is corrupt"},
        {"make " + folder.File("none") + " " + good, "cannot be read"},
        {"make " + folder.File("named") + " " + good, "readme.txt"},
        {"make " + folder.File("linked") + " " + good, "there is no file 8"},
        {"make " + folder.File("garbled") + " " + good, "links"},
        {"make " + folder.File("zero") + " " + good, "two file ids"},
        {"make " + folder.File("wrapped") + " " + good, "two file ids"},
        {"make " + folder.File("taken") + " " + good, "9 names a file already"},
        {"make " + folder.File("in") + " " + folder.File("none/a.dat"), "there is no such folder"},
    };
    for (const auto & row : CASES) {
        const Outcome outcome = Content(row.command);
        EXPECT_EQ(outcome.status, 1) << row.command;
        EXPECT_NE(outcome.output.find(row.cause), std::string::npos) << row.command << "\n" << outcome.output;
        EXPECT_EQ(std::count(outcome.output.begin(), outcome.output.end(), '\n'), 1) << outcome.output;
    }
    EXPECT_EQ(TestReadFile(good), before);
    EXPECT_FALSE(std::filesystem::exists(good + ".part"));
    Files sound = SOURCES;
    sound.erase("7");
    EXPECT_EQ(ReadFiles(folder.File("out")), sound);  // no empty file stands in for the damaged one
}
