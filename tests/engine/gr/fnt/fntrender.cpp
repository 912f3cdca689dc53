// Text drawn by the real device and by the recording back end. The captured images are also meant to be looked at.
#include "base/rtl/str.h"
#include "engine/gr/fnt/grfontint.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "testlib/fakeddi.h"
#include "testlib/grrendertest.h"
#include "testlib/memops.h"
#include "tools/compile/fntcompile.h"
#include <algorithm>

// Draws the same lines of text through two devices: a real one, whose frame is captured as an
// image, and one on top of FakeDdi, whose batches are read back and checked quad by quad.
// TextScene owns the fonts and the line models. One of its two filling functions has to run before
// Draw, which only clears the screen and draws the finished models, so it can be repeated for
// further frames. The recording test destroys the scene before the device and then expects no live
// ids.
static constexpr u32 WIDTH = 640, HEIGHT = 480;
static constexpr u32 BACKGROUND = 0xFF506880;
static constexpr Rect2f SCREEN = {0, 0, WIDTH, HEIGHT};

class TextScene {
public:
    TextScene() {
        GrTransformIdentity(GR_TRANSFORM_CAMERA);
        GrTransformOrtho(GR_TRANSFORM_CAMERA, SCREEN, 1);
        GrTransformIdentity(GR_TRANSFORM_VIEW);
    }
    ~TextScene() {
        for (HGrModel line : lines) HandleClose(line);
        for (HGrFont font : fonts) HandleClose(font);
    }

    void AddEffects();
    void AddOwnFonts();  // like the game's fonts: glyph ranges from files, and automatic thresholds
    void Draw(HGrDevice device) {
        GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, BACKGROUND);
        GrDeviceDrawModels(device, static_cast<u32>(lines.size()), lines.data(), 0);
    }

    std::vector<HGrFont> fonts;
    std::vector<HGrModel> lines;

private:
    // Needs at least one font, since fonts.back() of an empty vector is undefined. The position is
    // the lower left corner of the line, and y grows upwards: a line at y 450 with height 21
    // reaches up to 471.
    void Add(const char16_t * text, f32 x, f32 y, u32 color, u32 flags, f32 height = 21,
             const Rect2f & clip = SCREEN) {  // adds a line in the last font
        lines.push_back(
            GrFontBuildModel(fonts.back(), text, StrLen(text), height, {x, y, 0.5f}, clip, color, flags));
        GrModelCaptureTransform(lines.back());
    }
};

void TextScene::AddEffects() {
    static constexpr struct {
        u32 flags;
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
    fonts.push_back(GrFontCreateDefault());
    // The first line covers y 450 to 471, which is rows 9 to 30 counted from the top of the 480
    // rows. The Effects test relies on these numbers.
    f32 y = HEIGHT - 30;
    for (const auto & effect : effects) {
        Add(effect.text, 10, y, 0xFFFFFFFF, effect.flags);
        // A step of 25 leaves 4 rows between lines of 21. After the ten effects y is 450 - 250 =
        // 200, and the next few lines are placed relative to that.
        y -= 25;
    }
    Add(u"Half as opaque, ", 10, y, 0x80FFFFFF, GR_FONT_SHADOW);
    Add(u"in gold, ", 160, y, 0xFFFFD060, GR_FONT_SHADOW);
    Add(u"red, ", 240, y, 0xFFFF4030, GR_FONT_OUTLINE);
    Add(u"black", 290, y, 0xFF000000, 0);
    Add(u"Twice as large", 10, y - 50, 0xFFFFFFFF, GR_FONT_SHADOW, 42);
    Add(u"\u00c4rger \u00fcber Gr\u00f6\u00dfe: fa\u00e7ade, ni\u00f1o, \u017b\u00f3\u0142\u0107", 330,
        y - 50, 0xFFFFFFFF, 0);
    // With y at 200 the line covers 120 to 141 and the clip 124 to 136, so 4 rows are cut at the
    // bottom, 5 at the top, and whatever lies left of x 250.
    Add(u"A line that is cut by the frame around it", 200, y - 80, 0xFFA0FFA0, 0, 21,
        {250, y - 76, 450, y - 64});
    Add(u"Two thirds as large, as where a game without fonts of its own draws its text", 10, 100, 0xFFFFFFFF,
        0, 14);
    Add(u"Longer than one texture: made of pieces, and nobody should see where they meet, mmmmmmmm", 10, 60,
        0xFFFFFFFF, GR_FONT_SHADOW, 16);
    Add(u"Longer than one texture: made of pieces, and nobody should see where they meet, mmmmmmmm", 10, 30,
        0xFFFFFFFF, GR_FONT_GLOW);
}

void TextScene::AddOwnFonts() {
    static constexpr const char * typefaces[] = {"DejaVuSans", "DejaVuSerif", "DejaVuSansMono",
                                                 "DejaVuSans-Bold"};
    // Font ranges are read from their files when text first needs them. The disk is local to this
    // function, so each line has to be built before it goes away, which Add does at once.
    MemOps disk;
    f32 y = HEIGHT;
    for (const char * typeface : typefaces) {
        // Sixteen fonts are made. The heights of one typeface add up to 82, and 4 for each gap
        // makes 98, so the last line is at 480 - 4 * 98 = 88 and still on the screen.
        for (const u32 height : {13u, 16u, 21u, 32u}) {
            char16_t path[64];
            StrPrintf(path, ArrayLength(path), u"c:\\%u", static_cast<u32>(fonts.size()));
            const std::string file = std::string("/usr/share/fonts/truetype/dejavu/") + typeface + ".ttf";
            FontCompiled range;
            ASSERT_TRUE(FontCompile({file.c_str(), height, 0x21, 0x180}, &range));
            disk.File(path).SetContent(range.data.Data(), range.data.Count());
            fonts.push_back(GrFontCreate(GR_FONT_AUTO_THRESHOLDS, {height, height}));
            GrFontAddRange(fonts.back(), 0x21, 0x180, path);
            const f32 size = static_cast<f32>(height);
            y -= size + 4;
            Add(u"Avalanche: Wo Typen flie\u00dfen, 1234567890 (AVATAR) \u00abfi ff\u00bb", 10, y, 0xFFFFFFFF,
                GR_FONT_SHADOW, size);
        }
    }
}

class FontRenderTest : public GrRenderTest {
protected:
    FontRenderTest() : GrRenderTest({WIDTH, HEIGHT}) {}

    void Show(TextScene & scene, const char * name) {  // captures the second frame
        scene.Draw(device);
        GrDeviceEndFrame(device);
        scene.Draw(device);
        Capture(name);
    }
};

TEST_F(FontRenderTest, Effects) {
    TextScene scene;
    scene.AddEffects();
    Show(scene, "text");

    // Vertical strokes are aligned to pixels, so at the font's original size many pixels have the pure text colour.
    const auto row = [&](i32 y) { return pixels.begin() + y * static_cast<i32>(WIDTH); };
    EXPECT_GT(std::count(row(9), row(30), 0xFFFFFFFF), 400);
    // The 9 rows above the first line must stay untouched, which is 9 * 640 = 5760 pixels.
    EXPECT_EQ(std::count(row(0), row(9), BACKGROUND), 9 * WIDTH);
}

TEST_F(FontRenderTest, FontsFromFiles) {
    TextScene scene;
    scene.AddOwnFonts();
    Show(scene, "text_own_fonts");
    // All fonts get a high threshold for the full text colour, so their text looks equally strong.
    for (const HGrFont font : scene.fonts)
        EXPECT_GE(HandleGetObject<GrFont>(font, GrFont::ACCESS_KEY)->Thresholds().value[2], 0xEF);
}

// --- Recording back end, which only knows ids and callbacks ------------------------------------------

struct TextVertex {
    // The vertex buffer is cast to this type, so the order of the fields matters. The stride check
    // in the test compares only the size.
    Coord3f position;
    Coord2f texture;
};

static std::vector<u16> ReadSheet(const DdiCallbackTable & core, u32 collage) {
    u32 count = 0;
    const u32 * textures = nullptr;
    // EXPECT rather than ASSERT, because ASSERT cannot be used in a function that returns a value.
    // Without a texture the sheet stays zero, thus transparent, and the ink count fails later.
    EXPECT_TRUE(core.collageGetTextures(collage, &count, &textures) && count == 1);
    std::vector<u16> sheet(FONT_MAX_CX * FONT_MAX_CY);
    if (count) core.textureBlt(textures[0], sheet.data(), GR_FORMAT_ARGB4444, FONT_MAX_CX * sizeof(u16), 0);
    return sheet;
}

static void ExpectInkOnScreen(const TextVertex & topLeft, const TextVertex & bottomRight,
                              const std::vector<u16> & sheet, u32 * visibleTexels) {
    constexpr u16 ALPHA = 0xF000;
    constexpr f32 EFFECT = 2;  // how far a shadow may extend past the text
    // A shadow may run over the right edge, up to x 642, but nothing may start left of 0.
    EXPECT_TRUE(topLeft.position.x >= 0 && bottomRight.position.x <= WIDTH + EFFECT)
        << topLeft.position.x << ' ' << bottomRight.position.x;
    // As y grows upwards, this demands that the quad lies fully between the bottom and the top of
    // the screen.
    EXPECT_TRUE(bottomRight.position.y >= 0 && topLeft.position.y <= HEIGHT)
        << bottomRight.position.y << ' ' << topLeft.position.y;
    const Coord2f from = topLeft.texture, to = bottomRight.texture;
    ASSERT_TRUE(from.x >= 0 && from.y >= 0 && to.x <= 1 && to.y <= 1);
    for (u32 y = static_cast<u32>(from.y * FONT_MAX_CY); y < static_cast<u32>(to.y * FONT_MAX_CY); ++y)
        for (u32 x = static_cast<u32>(from.x * FONT_MAX_CX); x < static_cast<u32>(to.x * FONT_MAX_CX); ++x)
            *visibleTexels += (sheet[y * FONT_MAX_CX + x] & ALPHA) != 0;
}

TEST(FontRecording, TheSameScenes) {
    constexpr u32 QUAD = 4, MIN_TEXELS = 100;  // texels; the shortest line has 4 letters
    for (const auto add : {&TextScene::AddEffects, &TextScene::AddOwnFonts}) {
        FakeDdi ddi;
        // A line can be drawn in several pieces, and keying by model adds them up. Looking up a
        // model creates its entry, so a line that is drawn without visible texels is listed too,
        // and fails the minimum below.
        std::map<u32, u32> visibleTexels;  // number of visible texels per model
        GrBatchReader reader;
        reader.onDraw = [&](const GrReadDraw & read) {
            u32 count;
            const void * data;
            GrFvf fvf;
            ASSERT_TRUE(ddi.callbacks->geosetGetVertices(read.draw->geometry, &count, &data, &fvf));
            ASSERT_TRUE(GrFvfGetStride(fvf) == sizeof(TextVertex) && count % QUAD == 0);
            const auto * vertices = static_cast<const TextVertex *>(data);
            const std::vector<u16> sheet = ReadSheet(*ddi.callbacks, read.item->collageId);
            for (u32 i = 0; i < count; i += QUAD)
                ExpectInkOnScreen(vertices[i], vertices[i + QUAD - 1], sheet,
                                  &visibleTexels[read.draw->model]);
        };
        ddi.onCommand = [&](u32, const GrCommand * command) {
            if (command->type == DDI_CMD_BATCH) reader.Read(static_cast<const DdiCmdBatch *>(command));
        };
        const HGrDevice device = GrDeviceCreate(GR_INTERFACE_DX9);
        {
            // The scene has a block of its own so that models and fonts are closed before the
            // device. The id counts at the end then see only what was left behind.
            TextScene scene;
            (scene.*add)();
            scene.Draw(device);
            GrDeviceEndFrame(device);
            EXPECT_EQ(visibleTexels.size(), scene.lines.size());
        }
        for (const auto & [model, texels] : visibleTexels) EXPECT_GT(texels, MIN_TEXELS) << model;
        HandleClose(device);
        for (u32 type = 0; type < DDI_IDS; ++type) EXPECT_EQ(IdMgrCountLive(type), 0u) << type;
    }
}
