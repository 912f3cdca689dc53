// Runs the programs that build the content, on topics that the tests write.
#include "testlib/process.h"
#include <filesystem>

struct BuilderTest : testing::Test {
    TestFolder folder;

    void Write(const std::string & file, const std::string & text) const {
        const std::string path = folder.File("content/") + file;
        std::filesystem::create_directories(std::filesystem::path(path).parent_path());
        TestWriteFile(path, text.data(), text.size());
    }
    std::string Read(const std::string & file) const {
        const std::vector<u8> text = TestReadFile(folder.File("made/") + file);
        return {text.begin(), text.end()};
    }
    // Builds the files that all topics contribute to. Returns the program's output.
    std::string MergeTopics(int exitCode) const {
        TestProcess program("build/release/topics/merged.program " + folder.File("content") + " " +
                            folder.File("made"));
        EXPECT_EQ(program.Wait(), exitCode) << program.Output();
        return program.Output();
    }
    // Combines the files of several topics. lists: their lists of files.
    std::string Pack(int exitCode, const std::string & lists) const {
        TestProcess program("cd " + folder.Path() + " && " + std::filesystem::current_path().string() +
                            "/build/release/topics/pack.program " + lists + " all");
        EXPECT_EQ(program.Wait(), exitCode) << program.Output();
        return program.Output();
    }
};

TEST_F(BuilderTest, MergesFormsOfAllTopics) {
    Write("b/forms.ini", "[Second]\nDefSize = 3, 4\n");
    Write("a/forms.ini", "; a comment\n[First]\nDefSize = 1, 2\nBtnOk = 0, 0, 1, 1, LT\n");
    Write("a/english.txt", "7\tSeven\n");
    MergeTopics(0);
    EXPECT_EQ(Read("96337"),
              "; a comment\n[First]\nDefSize = 1, 2\nBtnOk = 0, 0, 1, 1, LT\n[Second]\nDefSize = 3, 4\n");
}

TEST_F(BuilderTest, ReportsErrorsWithFileAndLine) {
    const struct {
        const char * file;
        const char * text;
        const char * error;
    } CASES[] = {
        {"b/english.txt", "; once more\n7\tSeven\n7\tEight\n",
         "/b/english.txt:3: text 7 differs from the one in "},
        {"b/english.txt", "3,6-9\tMany\n", "/b/english.txt:1: text 7 differs from the one in "},
        {"b/english.txt", "9-6\tNone\n", "/b/english.txt:1: expected an id"},
        {"b/english.txt", "100299\tToo far\n", "/b/english.txt:1: expected an id up to 100298"},
        {"b/english.txt", "8 no tab\n", "/b/english.txt:1: expected an id"},
        {"b/english.txt", "8\tA\tB\n", "/b/english.txt:1: a tab or carriage return"},
        {"b/english.txt", "8\t\xC3(\n", "/b/english.txt:1: the text is not valid UTF-8"},
        {"b/forms.ini", "[form]\n", "/b/forms.ini:1: duplicate name form, first defined in "},
        {"b/forms.ini", "[Other]\nA = 1\n\na = 2\n", "/b/forms.ini:4: duplicate name other/a"},
    };
    Write("a/english.txt", "7\tSeven\n");
    Write("a/forms.ini", "[Form]\n");
    for (const auto & testCase : CASES) {
        Write(testCase.file, testCase.text);
        EXPECT_NE(MergeTopics(1).find(testCase.error), std::string::npos) << testCase.error << "\n"
                                                                          << MergeTopics(1);
        std::filesystem::remove_all(folder.File("content/b"));
    }
}

// A language is offered if at most 5 % of its texts are missing. These are printed.
TEST_F(BuilderTest, OffersLanguagesWithFewMissingTexts) {
    std::string english, german, french;
    for (u32 id = 1; id <= 40; ++id) {
        const std::string line = std::to_string(id) + "\tText\n";
        english += line;
        if (id > 2) german += line;
        if (id > 3) french += line;
    }
    Write("a/english.txt", english);
    Write("a/german.txt", german);
    Write("a/french.txt", french);
    const std::string output = MergeTopics(0);
    EXPECT_EQ(Read("1002000"), std::string("\0\3", 2));
    EXPECT_NE(output.find("/a/english.txt:2: text 2 is missing in german"), std::string::npos) << output;
    EXPECT_EQ(output.find("french"), std::string::npos) << output;
}

TEST_F(BuilderTest, RefusesDuplicateFiles) {
    const auto writeTopic = [&](const std::string & name, const std::string & list) {
        std::filesystem::create_directories(folder.File(name.c_str()));
        TestWriteFile(folder.File(name.c_str()) + "/12", "twelve", 6);
        TestWriteFile(folder.File((name + ".list").c_str()), list.data(), list.size());
    };
    writeTopic("a", "12 start 6 ab a.cpp:3\n13 base = 12 a.cpp:4\n");
    writeTopic("b", "12 demand 6 ab b.cpp:9\n");
    writeTopic("c", "");
    Pack(0, "a.list c.list");
    EXPECT_EQ(TestReadFile(folder.File("all/12")).size(), 6u);
    EXPECT_TRUE(std::filesystem::exists(folder.File("all.start/12")));
    EXPECT_FALSE(std::filesystem::exists(folder.File("all.start/links")));  // belongs to the base set
    EXPECT_EQ(TestReadFile(folder.File("all.list")), TestReadFile(folder.File("a.list")));
    EXPECT_NE(Pack(1, "a.list b.list").find("b.cpp:9: duplicate id 12, first defined in a.cpp:3"),
              std::string::npos);
}
