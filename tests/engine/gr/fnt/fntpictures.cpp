// Text on the real device: what a person reads is looked at.
#include "base/rtl/str.h"
#include "engine/gr/fnt/fntcompile.h"
#include "engine/gr/grfontint.h"
#include "engine/gr/grmodel.h"
#include "engine/gr/grtrans.h"
#include "testlib/grpicture.h"
#include "testlib/memops.h"
#include <algorithm>

// Draws lines of text on a device and captures the result as pictures to be looked at, with a few
// checks by number. Add turns a string into a model with the current font and keeps it, Draw
// renders all models kept so far, and Capture comes after it, before a test reads the pixels. One
// test shows effects, colours, sizes and clipping with the default font; the other compiles
// typefaces into font files in memory and draws with those.
static constexpr u32    WIDTH = 640, HEIGHT = 480;
static constexpr u32    BACKGROUND = 0xFF506880;
static constexpr Rect2f SCREEN = {0, 0, WIDTH, HEIGHT};

class FontPictures : public GrPictureTest {
protected:
    FontPictures() : GrPictureTest({WIDTH, HEIGHT}) {}

    void SetUp() override {
        GrPictureTest::SetUp();
        font = GrFontCreateDefault();
        GrTransformIdentity(GR_TRANSFORM_CAMERA);
        // One unit is one pixel and y grows upwards, while the rows of the captured picture count
        // from the top.
        GrTransformOrtho(GR_TRANSFORM_CAMERA, SCREEN, 1);
        GrTransformIdentity(GR_TRANSFORM_VIEW);
    }
    void TearDown() override {
        // Lines go before the font they were built with, and both before the base class takes down
        // the rest.
        for (HGrModel line : lines) HandleClose(line);
        HandleClose(font);
        GrPictureTest::TearDown();
    }

    void Add(const char16_t * text, f32 x, f32 y, u32 color, u32 flags, f32 height = 21,
             const Rect2f & clip = SCREEN) {
        lines.push_back(GrFontBuildModel(font, text, StrLen(text), height, {x, y, 0.5f}, clip, color, flags));
        GrModelCaptureTransform(lines.back());
    }
    void Draw(u32 background) {
        // Both frames draw the same, but only the first is ended here; the second is still open
        // when the test calls Capture.
        for (u32 frame = 0; frame < 2; ++frame) {
            GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, background);
            GrDeviceDrawModels(device, static_cast<u32>(lines.size()), lines.data(), 0);
            if (!frame) GrDeviceEndFrame(device);
        }
    }

    // The font that Add uses. TearDown closes whichever handle is here at the end.
    HGrFont               font = nullptr;
    std::vector<HGrModel> lines;
};

TEST_F(FontPictures, Effects) {
    static constexpr struct {
        u32              flags;
        const char16_t * text;
    } effects[] = {
        {0, u"Plain: the quick brown fox jumps over the lazy dog"},
        {GR_FONT_BOLD, u"Bold: the quick brown fox jumps over the lazy dog"},
        {GR_FONT_OUTLINE, u"Outline: the quick brown fox jumps over the lazy dog"},
        {GR_FONT_SHADOW, u"Shadow: the quick brown fox jumps over the lazy dog"},
        {GR_FONT_SHADOW_ABOVE, u"Shadow above: the quick brown fox jumps over the dog"},
        {GR_FONT_GLOW, u"Glow: the quick brown fox jumps over the lazy dog"},
        {GR_FONT_INVERSE, u"Inverse: the quick brown fox"},
        {GR_FONT_STRIKE, u"Struck out: the quick brown fox"},
        {GR_FONT_UNDERLINE, u"Underlined: the quick brown fox"},
        {GR_FONT_ACCELERATOR, u"_File, __init__, _Edit: only the first is marked"},
    };
    // The ten effects take y from 450 down to 225, which leaves 200 for the lines placed relative
    // to y below.
    f32 y = HEIGHT - 30;
    for (const auto & effect : effects) {
        Add(effect.text, 10, y, 0xFFFFFFFF, effect.flags);
        y -= 25;
    }
    Add(u"Half as opaque, ", 10, y, 0x80FFFFFF, GR_FONT_SHADOW);
    Add(u"in gold, ", 160, y, 0xFFFFD060, GR_FONT_SHADOW);
    Add(u"red, ", 240, y, 0xFFFF4030, GR_FONT_OUTLINE);
    Add(u"black", 290, y, 0xFF000000, 0);
    Add(u"Twice as large", 10, y - 50, 0xFFFFFFFF, GR_FONT_SHADOW, 42);
    Add(u"\u00c4rger \u00fcber Gr\u00f6\u00dfe: fa\u00e7ade, ni\u00f1o, \u017b\u00f3\u0142\u0107", 330,
        y - 50, 0xFFFFFFFF, 0);
    // The line begins at x 200 and covers y 120 to 141; the frame leaves x 250 to 450 and y 124 to
    // 136, so it cuts the text at the left, above and below.
    Add(u"A line that is cut by the frame around it", 200, y - 80, 0xFFA0FFA0, 0, 21,
        {250, y - 76, 450, y - 64});
    Add(u"Two thirds as large, as where a game without fonts of its own draws its text", 10, 100, 0xFFFFFFFF,
        0, 14);
    Add(u"Longer than one texture: made of pieces, and nobody should see where they meet, mmmmmmmm", 10, 60,
        0xFFFFFFFF, GR_FONT_SHADOW, 16);
    Add(u"Longer than one texture: made of pieces, and nobody should see where they meet, mmmmmmmm", 10, 30,
        0xFFFFFFFF, GR_FONT_GLOW);
    Draw(BACKGROUND);
    Capture("text");

    // Stems stand on whole pixels: at the font's own size much of a line is the pure colour.
    const auto row = [&](i32 y) { return pixels.begin() + y * static_cast<i32>(WIDTH); };
    // The first line stands at y 450 and is 21 high, so it covers the rows from 480 - 471 = 9 up
    // to, but not including, 30.
    EXPECT_GT(std::count(row(9), row(30), 0xFFFFFFFF), 400);
    // Nothing of the text may reach the rows above its line.
    EXPECT_EQ(std::count(row(0), row(9), BACKGROUND), 9 * WIDTH);
}

// Fonts of the game: ranges from files, measured by the font itself.
TEST_F(FontPictures, OwnFonts) {
    static constexpr const char * typefaces[] = {"DejaVuSans", "DejaVuSerif", "DejaVuSansMono",
                                                 "DejaVuSans-Bold"};
    MemOps                        disk;
    std::vector<HGrFont>          fonts;
    f32                           y = HEIGHT;
    for (const char * typeface : typefaces) {
        // Each typeface takes 13 + 16 + 21 + 32 plus four gaps of 4, which is 98; all four need
        // 392 of the 480 rows.
        for (const u32 height : {13u, 16u, 21u, 32u}) {
            char16_t path[64];
            // The number of fonts so far makes each path unique, from 0 to 15.
            StrPrintf(path, ArrayLength(path), u"c:\\%u", static_cast<u32>(fonts.size()));
            const std::string file = std::string("/usr/share/fonts/truetype/dejavu/") + typeface + ".ttf";
            FontCompiled      range;
            // The typefaces have to be installed in this directory, or the test stops here. The
            // same range of characters is given to GrFontAddRange below.
            ASSERT_TRUE(FontCompile({file.c_str(), height, 0x21, 0x180}, &range));
            disk.File(path).SetContent(range.data.Data(), range.data.Count());
            const HGrFont own = GrFontCreate(true, {height, height});
            fonts.push_back(own);
            GrFontAddRange(own, 0x21, 0x180, path);
            // Add draws with the member, so the new font is put there for one line while the list
            // holds the default font. The second swap has to undo this, or TearDown would close
            // the wrong font and the loop at the end would close the default one.
            std::swap(font, fonts.back());
            const f32 size = static_cast<f32>(height);
            y -= size + 4;
            Add(u"Avalanche: Wo Typen flie\u00dfen, 1234567890 (AVATAR) \u00abfi ff\u00bb", 10, y, 0xFFFFFFFF,
                GR_FONT_SHADOW, size);
            std::swap(font, fonts.back());
        }
    }
    Draw(BACKGROUND);
    Capture("text_own_fonts");
    for (const HGrFont own : fonts) {
        // All find a nearly white grey to be the text, and so are equally strong.
        EXPECT_GE(HandleGetObject<GrFont>(own, GrFont::ACCESS_KEY)->Thresholds().value[2], 0xEF);
        HandleClose(own);
    }
}
