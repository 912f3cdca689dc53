// Pictures into the client's files and back, with ImageMagick at both ends.
#include "outcome.h"
#include "testlib/test.h"
#include <algorithm>
#include <cstdlib>

static void Magick(const std::string & arguments) {
    ASSERT_EQ(std::system(("convert " + arguments).c_str()), 0) << arguments;
}

static i32 WorstDifference(const TestFolder & folder, const std::string & a, const std::string & b) {
    const std::string raw = folder.File("pixels.rgba");
    auto read = [&](const std::string & name) {  // nobody sees the colour of holes
        Magick(name + " -background black -alpha background -depth 8 " + raw);
        return TestReadFile(raw);
    };
    const std::vector<u8> first = read(a), second = read(b);
    i32 worst = first.size() == second.size() ? 0 : 256;
    for (usize i = 0; i < std::min(first.size(), second.size()); i++)
        worst = std::max(worst, std::abs(first[i] - second[i]));
    return worst;
}

TEST(Content, PicturesComeBackFromTheClientsFiles) {
    const TestFolder folder;
    const std::string in = folder.File("in.png"), out = folder.File("out.png");
    constexpr i32 OF_BLOCKS = 10;
    const struct {
        std::string alpha;
        const char * file;
        const char * info;
        i32 tolerance;
    } CASES[] = {
        {"1", "opaque.ytex", "DXT1, 45 x 64 pixels, 7 of 7 levels\n", OF_BLOCKS},
        {"i>20", "holes.YTEX", "DXT1, 45 x 64 pixels, 7 of 7 levels\n", OF_BLOCKS},
        {"0.2+i/60", "soft.ytex", "DXT5, 45 x 64 pixels, 7 of 7 levels\n", OF_BLOCKS},
        {"0.2+i/60", "soft.tga", "ARGB 8888, 45 x 64 pixels, 1 of 7 levels\n", 0},
        {"1", "opaque.bmp", "RGB 888, 45 x 64 pixels, 1 of 7 levels\n", 0},
    };
    for (const auto & row : CASES) {
        SCOPED_TRACE(row.file);
        const std::string file = folder.File(row.file);
        Magick("-size 45x64 gradient:red-blue -alpha set -channel A -fx '" + row.alpha + "' PNG32:" + in);
        EXPECT_EQ(Content("frompng " + in + " " + file).status, 0);
        EXPECT_EQ(Content("info " + file).output, row.info);
        EXPECT_EQ(Content("topng " + file + " " + out).status, 0);
        EXPECT_LE(WorstDifference(folder, in, out), row.tolerance);
    }

    const std::string paletted = folder.File("paletted.pcx");
    Magick("rose: -type palette " + paletted);
    EXPECT_EQ(Content("info " + paletted).output, "P 8, 70 x 46 pixels, 1 of 7 levels\n");
    EXPECT_EQ(Content("topng " + paletted + " " + out).status, 0);
    EXPECT_EQ(WorstDifference(folder, paletted, out), 0);

    for (const std::string & wrong : {"info " + in, "frompng " + paletted + " " + folder.File("a.ytex"),
                                      "frompng " + in + " " + folder.File("a.gif"),
                                      "topng " + paletted + " " + folder.File("none/a.png")}) {
        const Outcome outcome = Content(wrong);
        EXPECT_EQ(outcome.status, 1) << wrong;
        EXPECT_EQ(std::count(outcome.output.begin(), outcome.output.end(), '\n'), 1) << outcome.output;
    }
}

TEST(Content, WhatCannotBeWrittenIsAFailure) {
    const TestFolder folder;
    const std::string image = folder.File("rose.bmp"), link = folder.File("link.png");
    Magick("rose: -type truecolor BMP3:" + image);
    const auto status = [](const std::string & before, const std::string & arguments) {
        const int result =
            std::system((before + ContentProgram() + " " + arguments + " 2>/dev/null").c_str());
        return WIFEXITED(result) ? WEXITSTATUS(result) : -1;
    };
    EXPECT_EQ(status("", "info " + image + " >/dev/null"), 0);
    EXPECT_EQ(status("", "info " + image + " 1</dev/null"), 1);

    std::filesystem::create_symlink(folder.File("target.png"), link);
    EXPECT_EQ(status("ulimit -f 1; ", "topng " + image + " " + link), 1);
    EXPECT_TRUE(std::filesystem::is_symlink(link)) << "what had the name is not ours to delete";
}
