#include "base/os/system/path.h"
#include "base/os/system/ansi.h"
#include "base/os/system/lock.h"
#include "base/rtl/array.h"
#include "base/rtl/str.h"
#include "host/system/file.h"
#include "testlib/fuzz.h"
#include "testlib/path.h"
#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iconv.h>
#include <memory>
#include <sstream>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace {

std::u16string Wide(const std::string & text) { return {text.begin(), text.end()}; }
std::string ToUtf8(const std::u16string & text) { return {text.begin(), text.end()}; }

struct Path {  // buffer for a result
    char16_t text[MAX_PATH] = {};
    operator char16_t *() { return text; }
    std::string Text() const { return ToUtf8(text); }
};

// Each line of paths.txt has a base folder, a path, and the full path and drive that Python's ntpath returns for
// them.
TEST(Path, MatchesPython) {
    std::ifstream file("tests/base/os/system/paths.txt");
    std::string line;
    u32 lines = 0;
    for (; std::getline(file, line); ++lines) {
        std::array<std::string, 4> fields;
        std::istringstream columns(line);
        for (std::string & field : fields) std::getline(columns, field, '\t');
        const auto & [base, source, full, sourceDrive] = fields;
        SCOPED_TRACE(line);

        Path result;
        EXPECT_TRUE(PathFromStringRelative(result, Wide(source).c_str(), MAX_PATH, Wide(base).c_str()));
        EXPECT_EQ(result.Text(), full);
        EXPECT_FALSE(PathFromStringRelative(result, Wide(source).c_str(), static_cast<u32>(full.size()),
                                            Wide(base).c_str()));
        EXPECT_EQ(result.Text(), "") << "does not fit";

        Path drive, dir, name, ext, joined;
        PathSplit(Wide(source).c_str(), drive, dir, name, ext);
        EXPECT_EQ(drive.Text(), sourceDrive);
        EXPECT_EQ(drive.Text() + dir.Text() + name.Text() + ext.Text(), source);
        EXPECT_EQ(name.Text().find_first_of("/\\"), std::string::npos);
        EXPECT_EQ(ext.Text().find('.', 1), std::string::npos);
        PathMake(joined, MAX_PATH, drive, dir, name, ext);
        std::string expected = source;
        std::replace(expected.begin(), expected.end(), '/', '\\');
        EXPECT_EQ(joined.Text(), expected);

        // The relative path must lead back to the full path.
        Path back;
        if (PathMakeRelative(joined, PATH_FROM_FOLDER, Wide(base).c_str(), 0, Wide(full).c_str(), MAX_PATH)) {
            PathFromStringRelative(back, joined, MAX_PATH, Wide(base).c_str());
            EXPECT_EQ(back.Text(), full) << joined.Text();
        }
    }
    EXPECT_EQ(lines, 400u);
}

TEST(Path, MakesRelativePaths) {
    struct Case {
        u32 flags;
        const char *from, *to, *result;
    } cases[] = {
        {2, "C:\\a\\x", "C:\\a\\b\\c", "..\\b\\c"},
        {2, "C:\\a", "C:\\a", "."},
        {2, "C:\\a", "C:\\a\\b", ".\\b"},
        {2, "C:\\x", "C:\\y", "..\\y"},
        {2, "C:\\a", "D:\\a", ""},
        {0, "C:\\a\\x.txt", "C:\\a\\b\\c", "\\b\\c"},
        {2, "C:\\a\\b\\c\\d", "c:\\A\\x", "..\\..\\..\\x"},
        {2, "C:\\x", "C:", ".."},
        {2, "C:", "C:\\x", ".\\x"},
        {0, "C:\\a\\b", "C:\\a\\b\\c", ".\\c"},
    };
    for (const Case & c : cases) {
        Path result;
        EXPECT_EQ(PathMakeRelative(result, c.flags, Wide(c.from).c_str(), 0, Wide(c.to).c_str(), MAX_PATH),
                  *c.result != 0);
        EXPECT_EQ(result.Text(), c.result) << c.from << " to " << c.to;
    }
}

TEST(Path, ChangesAndFindsParts) {
    Path path;
    PathSetExt(path, u"C:\\a.b/c", u"txt", MAX_PATH);
    EXPECT_EQ(path.Text(), "C:\\a.b\\c.txt");
    PathSetDefaultExt(path, path, u".dat", MAX_PATH);
    EXPECT_EQ(path.Text(), "C:\\a.b\\c.txt");
    PathStripExt(path, path, MAX_PATH);
    PathSetDefaultExt(path, path, u"dat", MAX_PATH);
    EXPECT_EQ(path.Text(), "C:\\a.b\\c.dat");
    PathGetDir(path, path, MAX_PATH);
    PathCombine(path, path, u"\\d", MAX_PATH);
    PathCombine(path, path, u"e", MAX_PATH);
    EXPECT_EQ(path.Text(), "C:\\a.b\\d\\e");
    PathCopyFileName(path, u"C:\\a.b/c.d.e", MAX_PATH);
    EXPECT_EQ(path.Text(), "c.d.e");
    PathSetExt(path, path, u".f", MAX_PATH);
    PathCombine(path, u"C:/folder", path, MAX_PATH);
    EXPECT_EQ(path.Text(), "C:\\folder\\c.d.f");
    PathCombine(path, u"C:\\folder", u"name", 8);
    EXPECT_EQ(path.Text(), "C:\\fold");
    EXPECT_ASSERT(PathCombine(path, u"C:\\folder", u"name", 0));  // would leave no terminator
    EXPECT_ASSERT(PathStripExt(path, u"name.txt", 0));
    EXPECT_EQ(*PathGetExt(u"C:\\a.b\\c"), 0);
    EXPECT_EQ(std::u16string(PathGetFileName(u"\\\\srv\\share")), u"");
    EXPECT_EQ(std::u16string(PathGetFileName(u"C:file")), u"file");
    EXPECT_TRUE(PathIsRelative(u""));
    EXPECT_FALSE(PathIsRelative(u"/a"));
    EXPECT_FALSE(PathIsRelative(u"C:a"));
    EXPECT_ASSERT(PathMake(path, MAX_PATH, u"C:\\", nullptr, nullptr, nullptr));
    EXPECT_FALSE(PathFromString(path, u"", MAX_PATH));
    EXPECT_FALSE(PathFromString(path, (u"C:\\" + std::u16string(300, 'x') + u"\\..\\y").c_str(), MAX_PATH));
}

TEST(Path, CreatesAndRemovesFolders) {
    const TestFolder folder;
    const std::u16string top = ToProgramPath(folder.Path());
    const std::u16string deep = top + u"\\a\\b\\c";
    const auto create = [](const std::u16string & path, u32 flags) {
        return PathCreateDirectory(path.c_str(), flags);
    };
    EXPECT_EQ(create(deep, 0), PATH_CREATE_FAILED);
    EXPECT_EQ(create(deep, PATH_CREATE_OS_ERROR), u32{HOST_ERROR_PATH_NOT_FOUND});
    EXPECT_EQ(create(deep + u"\\file.txt", PATH_CREATE_ALL | PATH_NAMES_FILE), PATH_CREATED);
    EXPECT_EQ(create(deep, PATH_CREATE_ALL), PATH_CREATED);
    EXPECT_EQ(create(deep, PATH_CREATE_ALL | PATH_CREATE_NEW), PATH_CREATE_EXISTS);
    EXPECT_EQ(create(deep, PATH_CREATE_NEW | PATH_CREATE_OS_ERROR), u32{HOST_ERROR_ALREADY_EXISTS});

    TestWriteFile(folder.File("a/file"), "", 0);
    EXPECT_EQ(create(top + u"\\a\\file", PATH_CREATE_ALL), PATH_CREATE_FILE_IN_WAY);
    EXPECT_TRUE(PathIsFile((top + u"\\A\\FILE").c_str())) << "names are looked up without case";
    EXPECT_FALSE(PathIsFile((top + u"\\a").c_str()));

    EXPECT_TRUE(FileSetAttributes((top + u"\\a\\file").c_str(), FILE_ATTRIBUTE_READONLY));
    struct stat state;
    ASSERT_EQ(stat(folder.File("a/file").c_str(), &state), 0);
    EXPECT_EQ(state.st_mode & 0222, 0u);
    EXPECT_TRUE(FileSetAttributes((top + u"\\a\\file").c_str(), FILE_ATTRIBUTE_NORMAL));

    PathRemoveDirectories(deep.c_str(), PATH_REMOVE_PARENTS);
    EXPECT_FALSE(HostFolderRemove((top + u"\\a\\b").c_str())) << "went with the folder below it";
    EXPECT_TRUE(PathDeleteFile((top + u"\\a\\file").c_str())) << "the folder that is not empty stayed";
    EXPECT_FALSE(PathDeleteFile((top + u"\\a\\file").c_str()));
}

TEST(Path, FindsFiles) {
    const TestFolder folder;
    const std::u16string top = ToProgramPath(folder.Path());
    PathCreateDirectory((top + u"\\Sub\\Deep").c_str(), PATH_CREATE_ALL);
    for (const char * name :
         {"one.txt", "two.TXT", ".hidden.txt", "plain", "Sub/three.txt", "Sub/Deep/four.txt"})
        TestWriteFile(folder.File(name), name, std::strlen(name));
    ASSERT_EQ(symlink("..", folder.File("Sub/loop").c_str()), 0);

    struct Case {
        const char16_t * pattern;
        u32 flags;
        const char * names;
    } cases[] = {
        {u"\\*.txt", PATH_FIND_FILES, "one.txt two.TXT "},
        {u"\\*.txt", PATH_FIND_FILES | PATH_FIND_HIDDEN, ".hidden.txt one.txt two.TXT "},
        {u"\\*.*", PATH_FIND_FILES | PATH_FIND_FOLDERS, "Sub one.txt plain two.TXT "},
        {u"\\**.txt", PATH_FIND_FILES, "Sub\\Deep\\four.txt Sub\\three.txt one.txt two.TXT "},
        {u"\\D*p", PATH_FIND_FOLDERS | PATH_FIND_RECURSE, "Sub\\Deep "},
        {u"\\?n?.t*t", PATH_FIND_FILES, "one.txt "},
        {u"\\missing\\*", PATH_FIND_FILES, ""},
    };
    for (const Case & c : cases) {
        TArray<PathFindResult> found;
        PathFindFiles(&found, (top + c.pattern).c_str(), c.flags);
        std::vector<std::string> names;
        for (const PathFindResult & file : found) {
            names.push_back(ToUtf8(file.path + top.size() + 1));
            if (names.back() == "one.txt") EXPECT_EQ(file.size, 7u);
        }
        std::sort(names.begin(), names.end());
        std::string all;
        for (const std::string & name : names) all += name + " ";
        EXPECT_EQ(all, c.names) << ToUtf8(c.pattern);
    }

    TArray<PathFindResult> found;  // a pattern without a folder finds names without one
    ASSERT_EQ(chdir(folder.Path().c_str()), 0);
    PathFindFiles(&found, u"th**", PATH_FIND_FILES);
    ASSERT_EQ(found.Count(), 1u);
    EXPECT_EQ(ToUtf8(found[0].path), "Sub\\three.txt");
}

TEST(Path, ReturnsSystemFolders) {
    const TestFolder folder;
    setenv("HOME", folder.Path().c_str(), 1);
    setenv("XDG_CONFIG_HOME", folder.Path().c_str(), 1);
    static constexpr char DIRS[] = "# comment\nXDG_DOCUMENTS_DIR=\"$HOME/My Papers\"\n";
    TestWriteFile(folder.File("user-dirs.dirs"), DIRS, sizeof(DIRS) - 1);
    Path path;
    EXPECT_GT(PathGetPersonalDir(path, MAX_PATH), 0u);
    EXPECT_EQ(path.text, ToProgramPath(folder.File("My Papers")));
    EXPECT_EQ(access(folder.File("My Papers").c_str(), F_OK), 0) << "made when missing";

    EXPECT_TRUE(PathGetModuleFile(path, MAX_PATH));
    EXPECT_TRUE(PathIsFile(path));
    setenv("TMPDIR", "/some/where/", 1);
    PathGetTempDir(path, MAX_PATH);
    EXPECT_EQ(path.Text(), "C:\\some\\where\\");
    EXPECT_GT(OsGetDiskFree(u"C:\\"), 0u);
    EXPECT_EQ(OsGetCommandLine()[0], '"');
    EXPECT_NE(StrStr(OsGetCommandLine(), u"base.os.system\""), nullptr);
}

FUZZ_TARGET(PathCalls) {  // two texts, with a zero between them, and buffers of exactly their size
    std::u16string text(bytes / 2, 0);
    std::memcpy(text.data(), data, text.size() * 2);
    const std::u16string firstText = text.c_str();
    const std::u16string secondText =
        firstText.size() < text.size() ? text.c_str() + firstText.size() + 1 : u"";
    const u32 chars = static_cast<u32>(firstText.size()) + 2;
    const auto result = std::make_unique<char16_t[]>(chars);
    Path drive, dir, name, ext, full, again;
    PathSplit(firstText.c_str(), drive, dir, name, ext);
    PathCombine(result.get(), firstText.c_str(), secondText.c_str(), chars);
    PathSetExt(result.get(), firstText.c_str(), secondText.c_str(), chars);
    PathMakeRelative(result.get(), bytes & 2, firstText.c_str(), 0, secondText.c_str(), chars);
    PathGetFileName(firstText.c_str());
    if (!PathFromStringRelative(full, firstText.c_str(), MAX_PATH, u"C:\\base")) return;
    if (!PathFromString(again, full, MAX_PATH) || StrCmp(full, again))
        __builtin_trap();  // a full path must not change
}

// --- narrow text ---

TEST(Ansi, TruncatesAtCharacterBoundaries) {
    const std::u16string wide = u"a\u00E9\u20AC\U0001F600z";
    const std::string narrow = "a\u00E9\u20AC\U0001F600z";
    for (u32 bound = 1; bound <= narrow.size() + 2; ++bound) {
        std::vector<char> text(bound);
        const u32 length = StrWideToAnsi(text.data(), wide.c_str(), bound);
        ASSERT_EQ(std::string(text.data()), narrow.substr(0, length));
        ASSERT_TRUE(length == narrow.size() || (narrow[length] & 0xC0) != 0x80);
        ASSERT_LT(std::min<usize>(bound, narrow.size() + 1) - length, 5u);
    }
    for (u32 bound = 1; bound <= wide.size() + 2; ++bound) {
        std::vector<char16_t> text(bound);
        const u32 length = StrAnsiToWide(text.data(), narrow.c_str(), bound);
        ASSERT_EQ(std::u16string(text.data()), wide.substr(0, length));
        ASSERT_TRUE(length == wide.size() || (wide[length] & 0xFC00) != 0xDC00);
    }
    char16_t text[16];
    StrAnsiToWide(text, "\xC0\xAF\xED\xA0\x80|\xF0\x9F", 16);  // overlong, single surrogate, truncated
    EXPECT_EQ(std::u16string(text), u"\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD|\uFFFD");
}

// Converts the text with the C library; empty: not convertible.
std::string Convert(const char * to, const char * from, const std::string & text) {
    std::string result(text.size() * 4, 0);
    char * source = const_cast<char *>(text.data());
    char * dest = result.data();
    usize sourceBytes = text.size(), destBytes = result.size();
    const iconv_t converter = iconv_open(to, from);
    const bool isDone = iconv(converter, &source, &sourceBytes, &dest, &destBytes) != ~usize{0};
    iconv_close(converter);
    return isDone ? result.substr(0, result.size() - destBytes) : std::string();
}

TEST(Ansi, MatchesSystemConversions) {
    const auto wideOf = [](const std::string & file) {
        std::u16string text(file.size() + 1, 0);
        text.resize(StrFileToWide(text.data(), file.data(), static_cast<u32>(file.size()),
                                  static_cast<u32>(text.size())));
        return std::string(reinterpret_cast<const char *>(text.data()), text.size() * sizeof(char16_t));
    };
    for (u32 byte = 0x80; byte < 0x100; ++byte) {
        const std::string file = {'a', static_cast<char>(byte), ' '};
        const std::string expected = Convert("UTF-16LE", "CP1252", file);
        if (!expected.empty())
            EXPECT_EQ(wideOf(file), expected) << byte;  // five bytes are undefined in Windows-1252
    }
    TestRandom random;
    for (u32 round = 0; round < 300; ++round) {
        std::string points;  // of 32 bits
        for (u32 i = 1 + random.Below(60); i; --i) {
            char32_t point = 1 + random.Below(random.OneIn(2) ? 0x7F : random.OneIn(2) ? 0xD7FF : 0x10FFFF);
            if (point >= 0xD800 && point < 0xE000) point = 'x';
            points.append(reinterpret_cast<const char *>(&point), sizeof(point));
        }
        const std::string narrow = Convert("UTF-8", "UTF-32LE", points);
        const std::string wide = Convert("UTF-16LE", "UTF-32LE", points);
        if (narrow.compare(0, 3, "\uFEFF")) ASSERT_EQ(wideOf(narrow), wide) << round;
        std::u16string source(wide.size() / 2, 0);
        std::memcpy(source.data(), wide.data(), wide.size());
        std::string roundTrip(narrow.size() + 1, 0);
        roundTrip.resize(StrWideToAnsi(roundTrip.data(), source.c_str(), static_cast<u32>(roundTrip.size())));
        ASSERT_EQ(roundTrip, narrow) << round;
    }
}

TEST(Ansi, ReadsUtf8AndWindows1252Files) {
    struct Case {
        std::string file;
        std::u16string text;
    } cases[] = {{"\xEF\xBB\xBF\u20AC", u"\u20AC"},
                 {"caf\xE9 \x80", u"caf\u00E9 \u20AC"},
                 {"\uFFFD", u"\uFFFD"},
                 {"", u""}};
    for (const Case & c : cases) {
        std::vector<char16_t> text(c.file.size() + 1);
        StrFileToWide(text.data(), c.file.data(), static_cast<u32>(c.file.size()),
                      static_cast<u32>(text.size()));
        EXPECT_EQ(std::u16string(text.data()), c.text);
    }
}

TEST(CritSect, IsExclusiveAndRecursive) {
    static CritSect s_section;
    static u64 s_count;
    std::vector<std::thread> threads;
    for (u32 i = 0; i < 4; ++i)
        threads.emplace_back([] {
            for (u32 round = 0; round < 20000; ++round) {
                const CritSectGuard guard(&s_section);
                const CritSectGuard reentered(&s_section);
                ++s_count;
            }
        });
    for (std::thread & thread : threads) thread.join();
    EXPECT_EQ(s_count, 80000u);

    const CritSectGuard guard(&s_section);
    EXPECT_TRUE(CritSectTryEnter(&s_section));
    CritSectLeave(&s_section);
    std::thread([] { EXPECT_FALSE(CritSectTryEnter(&s_section)); }).join();
}

}  // namespace
