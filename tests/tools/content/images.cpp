// Converts images to the client's formats and back. ImageMagick creates and reads the PNG files.
#include "runcontent.h"
#include "testlib/test.h"
#include <algorithm>
#include <cstdlib>

// A failed ASSERT leaves only this function, so the calling test goes on after it.
static void RunConvert(const std::string & arguments) {
    ASSERT_EQ(std::system(("convert " + arguments).c_str()), 0) << arguments;
}

// Gives the largest difference of any channel, from 0 to 255. Images of different size give 256,
// which is above every tolerance.
static i32 GetMaxDifference(const TestFolder & folder, const std::string & a, const std::string & b) {
    const std::string raw = folder.File("pixels.rgba");
    auto read = [&](const std::string & name) {  // ignores the colour of transparent pixels
        // Fully transparent pixels become black in both images, since a format may drop their
        // colour. Both calls use the same raw file, so each returns the content before the next
        // one overwrites it.
        RunConvert(name + " -background black -alpha background -depth 8 " + raw);
        return TestReadFile(raw);
    };
    const std::vector<u8> first = read(a), second = read(b);
    i32 maxDifference = first.size() == second.size() ? 0 : 256;
    for (usize i = 0; i < std::min(first.size(), second.size()); i++)
        maxDifference = std::max(maxDifference, std::abs(first[i] - second[i]));
    return maxDifference;
}

TEST(Content, ConvertsImagesBothWays) {
    const TestFolder folder;
    const std::string in = folder.File("in.png"), out = folder.File("out.png");
    constexpr i32 COMPRESSION_ERROR = 10;
    // The alpha is a formula over the column i. "1" is opaque, "i>20" is either 0 or 1, and
    // "0.2+i/60" rises from 0.2 to about 0.93 in column 44. Only the last one needs DXT5. The name
    // in capitals checks that the ending is found in either case.
    const struct {
        std::string alpha;
        const char * file;
        const char * info;
        i32 tolerance;
    } CASES[] = {
        {"1", "opaque.ytex", "DXT1, 45 x 64 pixels, 7 of 7 levels\n", COMPRESSION_ERROR},
        {"i>20", "holes.YTEX", "DXT1, 45 x 64 pixels, 7 of 7 levels\n", COMPRESSION_ERROR},
        {"0.2+i/60", "soft.ytex", "DXT5, 45 x 64 pixels, 7 of 7 levels\n", COMPRESSION_ERROR},
        {"0.2+i/60", "soft.tga", "ARGB 8888, 45 x 64 pixels, 1 of 7 levels\n", 0},
        {"1", "opaque.bmp", "RGB 888, 45 x 64 pixels, 1 of 7 levels\n", 0},
    };
    for (const auto & testCase : CASES) {
        SCOPED_TRACE(testCase.file);
        const std::string file = folder.File(testCase.file);
        // PNG32 keeps the alpha channel in the file even where all of it is opaque.
        RunConvert("-size 45x64 gradient:red-blue -alpha set -channel A -fx '" + testCase.alpha +
                   "' PNG32:" + in);
        EXPECT_EQ(RunContent("frompng " + in + " " + file).status, 0);
        EXPECT_EQ(RunContent("info " + file).output, testCase.info);
        EXPECT_EQ(RunContent("topng " + file + " " + out).status, 0);
        EXPECT_LE(GetMaxDifference(folder, in, out), testCase.tolerance);
    }

    const std::string paletted = folder.File("paletted.pcx");
    RunConvert("rose: -type palette " + paletted);
    EXPECT_EQ(RunContent("info " + paletted).output, "P 8, 70 x 46 pixels, 1 of 7 levels\n");
    EXPECT_EQ(RunContent("topng " + paletted + " " + out).status, 0);
    // A palette loses nothing on the way to PNG, so no difference is allowed.
    EXPECT_EQ(GetMaxDifference(folder, paletted, out), 0);

    // In order: a PNG given to info, a source that is no PNG, an unknown ending, and a missing
    // folder.
    for (const std::string & arguments : {"info " + in, "frompng " + paletted + " " + folder.File("a.ytex"),
                                          "frompng " + in + " " + folder.File("a.gif"),
                                          "topng " + paletted + " " + folder.File("none/a.png")}) {
        const ContentResult result = RunContent(arguments);
        EXPECT_EQ(result.status, 1) << arguments;
        EXPECT_EQ(std::count(result.output.begin(), result.output.end(), '\n'), 1) << result.output;
    }
}

TEST(Content, ReportsFailedWrites) {
    const TestFolder folder;
    const std::string image = folder.File("rose.bmp"), link = folder.File("link.png");
    RunConvert("rose: -type truecolor BMP3:" + image);
    // A program ended by a signal gives -1, so a crash can't pass for the expected status 1.
    const auto status = [](const std::string & shellPrefix, const std::string & arguments) {
        const int result =
            std::system((shellPrefix + QuotedContentPath() + " " + arguments + " 2>/dev/null").c_str());
        return WIFEXITED(result) ? WEXITSTATUS(result) : -1;
    };
    EXPECT_EQ(status("", "info " + image + " >/dev/null"), 0);
    // Output is opened for reading only, so each write to it fails. The line above shows that the
    // same command works otherwise.
    EXPECT_EQ(status("", "info " + image + " 1</dev/null"), 1);

    // The target doesn't exist yet, so the tool writes through a link that leads nowhere.
    std::filesystem::create_symlink(folder.File("target.png"), link);
    // The limit of one block holds only for this shell and makes the write fail partway.
    EXPECT_EQ(status("ulimit -f 1; ", "topng " + image + " " + link), 1);
    EXPECT_TRUE(std::filesystem::is_symlink(link)) << "the existing link was deleted";
}
