// The tool that compiles constant tables from .csv files.
#include "testlib/process.h"
#include <filesystem>

static std::string GetProgramPath() {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / "table";
}

// Compiles all .csv files in the folder, including those of earlier calls. Returns the tool's
// messages if a failure is expected, else the table it wrote.
static std::string CompileRows(const TestFolder & folder, int exitCode, const char * name,
                               const std::string & rows) {
    TestWriteFile(folder.File(name), rows.data(), rows.size());
    // Runs inside the folder, so that messages and #line entries name files as "./a.csv".
    TestProcess table("cd " + folder.Path() + " && " + GetProgramPath() + " . out");
    EXPECT_EQ(table.Wait(), exitCode) << table.Output();
    if (exitCode) return table.Output();
    const std::vector<u8> out = TestReadFile(folder.File("out"));
    return {out.begin(), out.end()};
}

TEST(Table, WritesInitializers) {
    const TestFolder folder;
    EXPECT_EQ(
        CompileRows(folder, 0, "a.csv",
                    "; first\nid, type, nameText, label$, parts\n3, KIND, 25410, \"One, \"\"two\"\"\", \"{1, "
                    "2}\"\n1,,,,\n"),
        "{},\n#line 4 \"./a.csv\"\n{},\n{},\n#line 3 \"./a.csv\"\n"
        "{.type = KIND, .nameText = TextId{25410}, .label = u\"One, \\\"two\\\"\", .parts = {1, 2}},\n");
}

TEST(Table, KeepsOrderOfLinesWithoutIds) {
    const TestFolder folder;
    // Stays in the folder, so the second call compiles both files, a.csv first.
    CompileRows(folder, 0, "a.csv", "name, size\nX, 1\nY, 2\n");
    EXPECT_EQ(
        CompileRows(folder, 0, "b.csv", "name\nZ\n"),
        "\n#line 2 \"./a.csv\"\n{.name = X, .size = 1},\n\n#line 3 \"./a.csv\"\n{.name = Y, .size = 2},\n"
        "\n#line 2 \"./b.csv\"\n{.name = Z},\n");
}

TEST(Table, ReportsErrorsWithLine) {
    // Each case becomes b.csv next to an a.csv that already has row 7. The third one has an empty
    // line, which must be counted.
    const struct {
        const char * rows;
        const char * error;
    } CASES[] = {
        {"id, a\n7, 1\n", "./b.csv:2: duplicate row 7, first defined in ./a.csv:2; 8 is free"},
        {"id, a\n8\n", "./b.csv:2: 1 cells for 2 columns"},
        {"id, a\n\nx, 1\n", "./b.csv:3: 'x' is not a valid row number"},
        {"id, a\n8, \"1\n", "./b.csv:2: a quote is not closed"},
    };
    const TestFolder folder;
    CompileRows(folder, 0, "a.csv", "id, a\n7, 1\n");
    for (const auto & testCase : CASES)
        EXPECT_NE(CompileRows(folder, 1, "b.csv", testCase.rows).find(testCase.error), std::string::npos)
            << testCase.error;
}
