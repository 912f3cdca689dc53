// Rows of constant tables, as the build reads them.
#include "testlib/process.h"
#include <filesystem>

static std::string Program() {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / "table";
}

static std::string Read(const TestFolder & folder, int code, const char * name, const std::string & rows) {
    TestWriteFile(folder.File(name), rows.data(), rows.size());
    TestProcess table("cd " + folder.Path() + " && " + Program() + " . out");
    EXPECT_EQ(table.Wait(), code) << table.Output();
    if (code) return table.Output();
    const std::vector<u8> out = TestReadFile(folder.File("out"));
    return {out.begin(), out.end()};
}

TEST(Table, MakesInitializersOfRows) {
    const TestFolder folder;
    EXPECT_EQ(
        Read(folder, 0, "a.csv",
             "; first\nid, type, nameText, label$, parts\n3, KIND, 25410, \"One, \"\"two\"\"\", \"{1, "
             "2}\"\n1,,,,\n"),
        "{},\n#line 4 \"./a.csv\"\n{},\n{},\n#line 3 \"./a.csv\"\n"
        "{.type = KIND, .nameText = TextId{25410}, .label = u\"One, \\\"two\\\"\", .parts = {1, 2}},\n");
}

TEST(Table, NamesTheLineOfAFault) {
    const struct {
        const char * rows;
        const char * said;
    } CASES[] = {
        {"id, a\n7, 1\n", "./b.csv:2: row 7 is given twice, first in ./a.csv:2"},
        {"id, a\n8\n", "./b.csv:2: 1 cells for 2 columns"},
        {"id, a\n\nx, 1\n", "./b.csv:3: 'x' is no number of a row"},
        {"id, a\n8, \"1\n", "./b.csv:2: a quote is not closed"},
    };
    const TestFolder folder;
    Read(folder, 0, "a.csv", "id, a\n7, 1\n");
    for (const auto & row : CASES)
        EXPECT_NE(Read(folder, 1, "b.csv", row.rows).find(row.said), std::string::npos) << row.said;
}
