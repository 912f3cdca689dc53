// ./content packs, lists, checks and extracts data archives.
#include "base/archive/arformat.h"
#include "runcontent.h"
#include "testlib/test.h"
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <map>

using Files = std::map<std::string, std::string>;

// Existing files with other names stay, so this can also add a file to a folder in use.
static void WriteFiles(const std::string & folder, const Files & files) {
    std::filesystem::create_directories(folder);
    for (const auto & [name, content] : files)
        TestWriteFile(folder + "/" + name, content.data(), content.size());
}

// Reads one level only. The result has the form of the input, so == compares names and contents at
// once.
static Files ReadFiles(const std::string & folder) {
    Files files;
    for (const auto & entry : std::filesystem::directory_iterator(folder)) {
        const std::vector<u8> content = TestReadFile(entry.path());
        files[entry.path().filename()] = {content.begin(), content.end()};
    }
    return files;
}

// Covers content that repeats, a second stream of file 7, an empty file, and links. A line in
// "links" has the new id first and then the file it leads to: 9 leads to 7.
static const Files SOURCES = {
    {"7", std::string(5000, 'a')}, {"7.2", "side stream"}, {"12", ""}, {"links", "9 7\n30 12\n"}};

TEST(Content, ExtractsWhatWasPacked) {
    const TestFolder folder;
    const std::string archive = folder.File("a.dat");
    WriteFiles(folder.File("in"), SOURCES);
    const ContentResult makeResult = RunContent("make " + folder.File("in") + " " + archive);
    EXPECT_EQ(makeResult.output, "");
    EXPECT_EQ(makeResult.status, 0);
    const std::string listing = RunContent("list " + archive).output;
    // Each pattern starts with a line break so that it matches only at the start of a line. The
    // listing gets one in front for the sake of its first line.
    for (const char * line :
         {"\n7.2                    11\n", "\n12 ", "\n9              = 7\n", "\n30             = 12\n"})
        EXPECT_NE(("\n" + listing).find(line), std::string::npos) << line << " is not in:\n" << listing;
    EXPECT_EQ(RunContent("check " + archive).status, 0);
    // Neither "deep" nor "out" exists yet, so the tool has to create both.
    EXPECT_EQ(RunContent("extract " + archive + " " + folder.File("deep/out")).status, 0);
    EXPECT_EQ(ReadFiles(folder.File("deep/out")), SOURCES);
}

// Follows the header to the file table and changes the first stored byte of the first file after
// the reserved entries, which is file 7 here. Adding one always changes a byte, as 255 becomes 0.
static void DamageFirstStream(const std::string & archive) {
    std::vector<u8> bytes = TestReadFile(archive);
    ArchiveHeader header;
    MftEntry entry;
    std::memcpy(&header, bytes.data(), sizeof(header));
    std::memcpy(&entry, bytes.data() + header.mftOffset + INDEX_FIRST_FILE * sizeof(entry), sizeof(entry));
    ++bytes[entry.offset];
    TestWriteFile(archive, bytes.data(), bytes.size());
}

// Errors: status 1, one line with the cause, and no change to existing files.
TEST(Content, ReportsErrorsInOneLine) {
    const TestFolder folder;
    const std::string good = folder.File("good.dat"), damaged = folder.File("damaged.dat");
    WriteFiles(folder.File("in"), SOURCES);
    WriteFiles(folder.File("named"), {{"7", "a"}, {"readme.txt", "b"}});
    WriteFiles(folder.File("linked"), {{"7", "a"}, {"links", "9 8\n"}});
    WriteFiles(folder.File("garbled"), {{"7", "a"}, {"links", "nine seven\n"}});
    WriteFiles(folder.File("zero"), {{"7", "a"}, {"links", "9 0\n"}});
    // This is 2^32 + 9, which would pass as 9 if it were cut to 32 bits.
    WriteFiles(folder.File("wrapped"), {{"7", "a"}, {"links", "4294967305 7\n"}});
    // The empty line and the \r must be accepted, or the error would be another one. Stream 9.1
    // alone is enough to take id 9.
    WriteFiles(folder.File("taken"), {{"7", "a"}, {"9.1", "b"}, {"links", "\n9 7\r\n"}});
    WriteFiles(folder.Path(), {{"text.dat", "not an archive, but long enough to be one"}});
    EXPECT_EQ(RunContent("make " + folder.File("in") + " " + good).status, 0);
    std::filesystem::copy_file(good, damaged);
    DamageFirstStream(damaged);
    // Most failing commands below have this archive as their target, and it has to keep every
    // byte.
    const std::vector<u8> previousContent = TestReadFile(good);
    const struct {
        std::string command, cause;
    } CASES[] = {
        {"list " + folder.File("none.dat"), "not found"},
        {"check " + folder.File("text.dat"), "not a data archive"},
        {"check " + damaged, "File 0x7 stream 0x0 is corrupt"},
        {"extract " + damaged + " " + folder.File("out"), "File 0x7 stream 0x0 is corrupt"},
        {"make " + folder.File("none") + " " + good, "cannot be read"},
        {"make " + folder.File("named") + " " + good, "readme.txt"},
        {"make " + folder.File("linked") + " " + good, "file 8 does not exist"},
        {"make " + folder.File("garbled") + " " + good, "links"},
        {"make " + folder.File("zero") + " " + good, "two file ids"},
        {"make " + folder.File("wrapped") + " " + good, "two file ids"},
        {"make " + folder.File("taken") + " " + good, "file 9 already exists"},
        {"make " + folder.File("in") + " " + folder.File("none/a.dat"), "folder not found"},
    };
    for (const auto & testCase : CASES) {
        const ContentResult result = RunContent(testCase.command);
        EXPECT_EQ(result.status, 1) << testCase.command;
        EXPECT_NE(result.output.find(testCase.cause), std::string::npos) << testCase.command << "\n"
                                                                         << result.output;
        // Exactly one line break means one line of output, and that it is ended.
        EXPECT_EQ(std::count(result.output.begin(), result.output.end(), '\n'), 1) << result.output;
    }
    EXPECT_EQ(TestReadFile(good), previousContent);
    // A failed make must not leave its partial output beside the archive.
    EXPECT_FALSE(std::filesystem::exists(good + ".part"));
    // Extraction goes on after the damaged stream: 7.2, 12 and the links are still written.
    Files intactFiles = SOURCES;
    intactFiles.erase("7");
    EXPECT_EQ(ReadFiles(folder.File("out")),
              intactFiles);  // the damaged file is not extracted, not even as an empty file
}
