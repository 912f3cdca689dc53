// Fonts and lines of text. Text models are drawn here pixel by pixel and compared with the same line drawn in one
// piece.
#include "engine/gr/fnt/grfont.h"
#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "base/rtl/prop.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "engine/gr/fnt/grfontint.h"
#include "engine/gr/model/grmodelint.h"
#include "engine/gr/tex/grtexddi.h"
#include "testlib/fuzz.h"
#include "testlib/memops.h"
#include "tools/compile/fntcompile.h"

// Measures, lays out and draws text with the default font of the fixture or with fonts made for
// one test, and compares the results with known widths, small pictures or a second way of drawing.
// DrawModel copies the quads of a finished model to a canvas and DrawCompleteLine draws the same
// line without pieces, so that the two canvases can be compared. Tests of font ranges put compiled
// fonts on a MemOps disk, where they are read once text needs them. Clock, default archive and
// property context are shared state, which is put back after use.
static constexpr u32 ALL = ~0u;

class GrFontTest : public ::testing::Test {
protected:
    // Members are initialised before this body runs, so the default font is created before the
    // context becomes current.
    GrFontTest() { PropContextSet(m_context); }
    // The fixture's font is closed before live ids are counted, so a test must close each model
    // and font that it creates itself. The context is deselected before it is destroyed.
    ~GrFontTest() override {
        if (handle) HandleClose(handle);
        for (u32 type = 0; type < DDI_IDS; ++type) EXPECT_EQ(IdMgrCountLive(type), 0u) << type;
        PropContextSet(nullptr);
        PropContextDestroy(m_context);
    }

    u32 MeasureChars(const char16_t * text, f32 maxWidth, u32 flags = 0) {
        u32 chars = ALL;
        GrFontMeasure(handle, text, ALL, maxWidth, HEIGHT, flags, &chars, nullptr);
        return chars;
    }
    f32 Width(const char16_t * text, u32 count = ALL, u32 flags = 0) {
        f32 width = -1;
        GrFontMeasure(handle, text, count, 1e9f, HEIGHT, flags, nullptr, &width);
        return width;
    }

    static constexpr f32 HEIGHT = 21;
    HGrFont handle = GrFontCreateDefault();
    GrFont * font = HandleGetObject<GrFont>(handle, GrFont::ACCESS_KEY);

private:
    PropContext * m_context = PropContextCreate(PROP_CONTEXT_INTERACTIVE);
};

static std::u16string MakeRandomText(TestRandom & random, u32 maxChars) {
    static constexpr char16_t chars[] =
        u"  TTjfWiolAVyg.,-_/1234567890\u00c4\u00df\u2014abcdefghijklmnopqrstuvwxyz";
    // Lengths run from 0 to maxChars - 1, so empty text occurs too. In the next line, the - 1
    // leaves out the terminator.
    std::u16string text(random.Below(maxChars), u' ');
    for (char16_t & c : text) c = chars[random.Below(ArrayLength(chars) - 1)];
    return text;
}

TEST_F(GrFontTest, MeasureRespectsMaxWidth) {
    TestRandom random;
    for (u32 round = 0; round < 2000; ++round) {
        const std::u16string text = MakeRandomText(random, 60);
        const u32 flags = random.Below(4);
        const f32 limit = random.Unit() * 400;
        f32 width;
        u32 chars;
        GrFontMeasure(handle, text.c_str(), ALL, limit, HEIGHT, flags, &chars, &width);
        ASSERT_LE(width, limit + 0.5f);
        ASSERT_EQ(width, Width(text.c_str(), chars, flags));
        // One more character must reach the limit, within half a pixel, otherwise the line was cut
        // too early.
        if (chars < text.size()) ASSERT_GT(Width(text.c_str(), chars + 1, flags), limit - 0.5f);
    }
    EXPECT_EQ(MeasureChars(u"abc", 0), 0u);
    EXPECT_EQ(MeasureChars(u"abc", -1e30f), 0u);
    // The marker takes no width, so it still fits into 0 pixels while the letter after it does
    // not.
    EXPECT_EQ(MeasureChars(u"_abc", 0, GR_FONT_ACCELERATOR), 1u);
    EXPECT_EQ(Width(u""), 0);
    EXPECT_EQ(Width(u"     "), 5 * 6);
    EXPECT_EQ(Width(u"__b", ALL, GR_FONT_ACCELERATOR), Width(u"_b"));
    f32 width;
    GrFontMeasure(handle, u"Hello", ALL, 1e9f, HEIGHT * 2, 0, nullptr, &width);
    EXPECT_EQ(width, Width(u"Hello") * 2);
}

TEST_F(GrFontTest, KernedLettersDoNotTouch) {
    TestRandom random;
    EXPECT_LT(Width(u"AV"), Width(u"A") + Width(u"V"));
    for (u32 round = 0; round < 500; ++round) {
        const std::u16string text = MakeRandomText(random, 30);
        TArray<GrFontItem> items;
        const GrFontExtent extent = GrFontLayout(font, text.c_str(), ALL, 10000, 0, &items);
        // The 20 extra columns keep ink that passes the measured end visible for the check of
        // inkEnd.
        FontGreyImage greys(extent.width + 20, 21);
        i32 inkEnd = 0;
        for (const GrFontItem & item : items) {
            // Each letter is first drawn alone and compared with the letters before it, and only
            // then added to greys. In the other order it would collide with itself.
            TArray<GrFontItem> singleItem;
            singleItem.Add(item);
            FontGreyImage letter(extent.width + 20, 21);
            GrFontDrawLine(*font, singleItem, 0, {0, 0, extent.width + 20, 21}, &letter);
            for (i32 y = 0; y < 21; ++y) {
                for (i32 x = 0; x < greys.Width(); ++x) {
                    if (*letter.At(x, y) < 128) continue;
                    ASSERT_LT(*greys.At(x, y), 128);
                    inkEnd = std::max(inkEnd, x + 1);
                }
            }
            GrFontDrawLine(*font, singleItem, 0, {0, 0, extent.width + 20, 21}, &greys);
        }
        ASSERT_LE(inkEnd, extent.width);
    }
}

using Art = std::vector<std::string>;

// All rows must be as long as the first, which gives the width, and art must not be empty. The
// result is a range with the single character c.
static void AddGlyph(GrFont * font, char16_t c, u32 top, const Art & art) {
    std::vector<u8> pixels;
    for (const std::string & row : art)
        for (const char pixel : row) pixels.push_back(pixel == '#' ? 255 : 0);
    TArray<u8> data;
    FontRleEncode(top, static_cast<u32>(art[0].size()), static_cast<u32>(art.size()), pixels.data(), &data);
    font->AddBuiltInRange(c, data.Data(), data.Count());
}

static Art DrawArt(GrFont * font, const char16_t * text, u32 flags, FontRect rect = {0, 0, 100, 8}) {
    TArray<GrFontItem> items;
    // The rectangle is narrowed to the text, so a caller can leave the right side at 100 and still
    // get a picture as wide as the line.
    rect.right = std::min(rect.right, GrFontLayout(font, text, ALL, 100, flags, &items).width);
    FontGreyImage greys(rect.right - rect.left, rect.bottom - rect.top);
    GrFontDrawLine(*font, items, flags, rect, &greys);
    Art art;
    for (i32 y = 0; y < greys.Height(); ++y) {
        art.emplace_back();
        for (i32 x = 0; x < greys.Width(); ++x) art.back() += *greys.At(x, y) ? '#' : '.';
    }
    return art;
}

// Letters larger than the glyph cache allows, as in headings, are drawn directly.
TEST_F(GrFontTest, DrawsLargeLetters) {
    Art art(40, std::string(30, '#'));
    for (u32 y = 1; y < 29; ++y) art[y][y] = '.';
    const HGrFont headings = GrFontCreate(GR_FONT_LINEAR, {30, 40});
    GrFont * large = HandleGetObject<GrFont>(headings, GrFont::ACCESS_KEY);
    AddGlyph(large, 'N', 0, art);
    EXPECT_EQ(GrFontGetMetrics(headings), (Coord2u{30, 40}));
    EXPECT_EQ(DrawArt(large, u"N", 0, {0, 0, 30, 40}), art);
    HandleClose(headings);
}

// Kerning moves the o under the T by a third of its width. Digits keep a fixed width, and letters keep a gap of one
// column.
TEST_F(GrFontTest, KernsByInk) {
    // In the first picture T takes columns 0 to 6 and a gap of one, so the o would start at column
    // 8. Kerning by a third of its 6 columns moves it to 6. Both underscores vanish, but only the
    // o after the first is underlined.
    const GrRef<GrFont> small(new GrFont(false, {7, 8}));
    AddGlyph(small.Get(), 'T', 0, {"#######", "#######", "...#...", "...#...", "...#...", "...#..."});
    AddGlyph(small.Get(), 'o', 2, {"######", "#....#", "#....#", "######"});
    AddGlyph(small.Get(), '1', 0, {".#", ".#", ".#", ".#", ".#", ".#"});
    // clang-format off
    EXPECT_EQ(DrawArt(small.Get(), u"T_o11_o 1", GR_FONT_ACCELERATOR), (Art{
        "#######.......#.#...........#",
        "#######.......#.#...........#",
        "...#..######..#.#.######....#",
        "...#..#....#..#.#.#....#....#",
        "...#..#....#..#.#.#....#....#",
        "...#..######..#.#.######....#",
        ".............................",
        "......######................."}));
    // The font has no glyph for the question mark, which leaves a gap. The strike fills row 4 and
    // the underline row 7, counted from 0, across all 16 columns.
    EXPECT_EQ(DrawArt(small.Get(), u"o1?1", GR_FONT_BOLD | GR_FONT_STRIKE | GR_FONT_UNDERLINE), (Art{
        ".........#....#.",
        ".........#....#.",
        "######...#....#.",
        "#....#...#....#.",
        "################",
        "######...#....#.",
        "................",
        "################"}));
    // Cut to columns 2 to 6 and rows 1 to 4: the first column of the o is at 6 and therefore just
    // visible.
    EXPECT_EQ(DrawArt(small.Get(), u"To", 0, {2, 1, 7, 5}), (Art{
        "#####",
        ".#..#",
        ".#..#",
        ".#..#"}));
    // clang-format on
}

// --- Models ------------------------------------------------------------------------------------------

static constexpr i32 CANVAS = 4200;  // columns; the canvas has 21 rows

struct Vertex {
    // Same layout as the vertices in the geoset, which are cast to this type. In each quad, vertex
    // 0 is the top left corner and vertex 3 the bottom right one.
    f32 x, y, z, u, v;
};

// Draws a text model like a device, one pixel per texel, with rows from the top.
static std::vector<u16> DrawModel(HGrModel handle, f32 top) {
    GrModel * model = HandleGetObject<GrModel>(handle, GrModel::ACCESS_KEY);
    std::vector<u16> canvas(CANVAS * 21);
    for (u32 i = 0; i < model->SubmodelCount(); ++i) {
        const GrGeosetData & data = model->Submodel(i)->geoset->Data();
        const u32 texture = model->Submodel(i)->material->Collage().GetTextureIds()[0];
        std::vector<u16> sheet(256 * 256);
        DdiTextureBlt(texture, sheet.data(), GR_FORMAT_ARGB4444, 256 * 2, 0);
        const auto * quads = reinterpret_cast<const Vertex *>(data.vertices.Data());
        for (const Vertex * quad = quads; quad < quads + data.vertexCount; quad += 4) {
            // Both sides are in texels, as a sheet is 256 wide and high. v grows downwards and y
            // upwards, hence the swapped order in the second check.
            EXPECT_EQ((quad[3].u - quad[0].u) * 256, quad[3].x - quad[0].x);
            EXPECT_EQ((quad[3].v - quad[0].v) * 256, quad[0].y - quad[3].y);
            for (f32 y = 0; y < quad[0].y - quad[3].y; ++y) {
                for (f32 x = 0; x < quad[3].x - quad[0].x; ++x) {
                    const u32 texel =
                        static_cast<u32>(quad[0].v * 256 + y) * 256 + static_cast<u32>(quad[0].u * 256 + x);
                    // top is the y of the upper edge of canvas row 0. With top 121, a quad that
                    // starts at y 118 begins in row 3. at() throws if the index is outside the
                    // canvas.
                    const u32 pixel =
                        static_cast<u32>(top - quad[0].y + y) * CANVAS + static_cast<u32>(quad[0].x + x);
                    canvas.at(pixel) = sheet.at(texel);
                }
            }
        }
    }
    return canvas;
}

// Draws the complete line in one step, without bands and texture pages.
static std::vector<u16> DrawCompleteLine(GrFont * font, const std::u16string & text, u32 color, u32 flags,
                                         const FontRect & visible, i32 left, i32 row) {
    TArray<GrFontItem> items;
    GrFontLayout(font, text.c_str(), ALL, GR_FONT_MAX_WIDTH, flags, &items);
    // One extra column is drawn on each side, and all but one of the columns are copied. A visible
    // part of 50 columns gives 52 greys and 51 pixels per row.
    const FontRect rect = {visible.left - 1, visible.top, visible.right + 1, visible.bottom};
    const i32 columns = rect.right - rect.left, rows = rect.bottom - rect.top;
    FontGreyImage greys(columns, rows);
    GrFontDrawLine(*font, items, flags, rect, &greys);
    // Pixels outside the line stay zero here as on the canvas of DrawModel, so the comparison also
    // finds stray ones.
    std::vector<u16> pixels(static_cast<usize>(columns * rows)), canvas(CANVAS * 21);
    u8 * const page = reinterpret_cast<u8 *>(pixels.data());
    FontConvert(&greys, 0, columns, flags, FontGetRamp(GR_FORMAT_ARGB4444, color, font->Thresholds()),
                {&page, 1, static_cast<u32>(columns), 2}, {0, 0});
    for (i32 y = 0; y < rows; ++y)
        std::copy_n(&pixels[static_cast<usize>(y * columns)], columns - 1,
                    &canvas[static_cast<usize>((row + y) * CANVAS + left)]);
    return canvas;
}

TEST_F(GrFontTest, BandsHaveNoSeams) {
    static constexpr f32 Y = 100;
    TestRandom random;
    std::vector<HGrModel> others;
    for (u32 round = 0; round < 150; ++round) {
        const std::u16string text = MakeRandomText(random, random.OneIn(5) ? 400 : 60);
        const u32 flags =
            (random.OneIn(3) ? 0u : 1u << random.Below(9)) | (random.OneIn(4) ? GR_FONT_STRIKE : 0);
        const u32 color = static_cast<u32>(random.Next());
        const i32 width = static_cast<i32>(Width(text.c_str(), ALL, flags));
        const f32 x = static_cast<f32>(random.Below(20));
        Rect2f clip = {0, 0, 1e6f, 1e6f};
        FontRect visible = {0, 0, width, 21};
        if (random.OneIn(2)) {
            const i32 cut[] = {static_cast<i32>(random.Below(300)), static_cast<i32>(random.Below(12)),
                               static_cast<i32>(random.Below(300)), static_cast<i32>(random.Below(12))};
            // visible counts rows from the top while clip counts y from the bottom, so cut[1] and
            // cut[3] change places. With cuts of 3 at the top and 2 at the bottom, rows 3 to 19
            // remain, which is y 102 to 118.
            visible = {cut[0], cut[1], width - cut[2], 21 - cut[3]};
            clip = {x + static_cast<f32>(visible.left), Y + static_cast<f32>(cut[3]),
                    x + static_cast<f32>(visible.right), Y + 21 - static_cast<f32>(cut[1])};
        }
        if (visible.left >= visible.right || visible.top >= visible.bottom) continue;
        const HGrModel model =
            GrFontBuildModel(handle, text.c_str(), ALL, HEIGHT, {x, Y, 0.5f}, clip, color, flags);
        ASSERT_EQ(DrawModel(model, Y + 21), DrawCompleteLine(font, text, color, flags, visible,
                                                             static_cast<i32>(x) + visible.left, visible.top))
            << round;
        // Closing only some of the models leaves free places in the texture sheets between lines
        // still in use, so later rounds can be drawn into used texels next to other text.
        if (random.OneIn(2))
            HandleClose(model);
        else
            others.push_back(model);
    }
    for (HGrModel model : others) HandleClose(model);
}

TEST_F(GrFontTest, ClippedTextIsEmpty) {
    const HGrModel model =
        GrFontBuildModel(handle, u"unseen", ALL, HEIGHT, {10, 10, 0}, {100, 0, 200, 50}, 0xFFFFFFFF, 0);
    // Even a fully clipped line is a model with one quad, but that quad has no height.
    const auto & data = HandleGetObject<GrModel>(model, GrModel::ACCESS_KEY)->Submodel(0)->geoset->Data();
    const auto * quad = reinterpret_cast<const Vertex *>(data.vertices.Data());
    EXPECT_EQ(data.vertexCount, 4u);
    EXPECT_EQ(quad[0].y, quad[3].y);
    HandleClose(model);
    EXPECT_VERIFY(EXPECT_EQ(GrFontBuildModel(handle, u"a", 1, 0, {}, {}, 0, 0), nullptr));
    EXPECT_VERIFY(EXPECT_EQ(GrFontBuildModel(nullptr, u"a", 1, 1, {}, {}, 0, 0), nullptr));
}

// Each line of 100 x 21 pixels takes 128 x 24 texels of a texture sheet, and frees them when it is closed.
TEST_F(GrFontTest, LinesShareTextureSheets) {
    std::vector<HGrModel> lines;
    const auto build = [&] {
        return GrFontBuildModel(handle, u"a line that is wider", ALL, HEIGHT, {}, {0, 0, 100, 21}, ~0u, 0);
    };
    while (GrFontSheetCount() < 2) lines.push_back(build());
    EXPECT_EQ(lines.size(), 2u * 10 + 1);
    // build() runs before the old line is closed, so for a moment 22 lines exist. As the sheet
    // count stays at 2, the space of closed lines must have been used again.
    for (u32 i = 0; i < 100; ++i) HandleClose(std::exchange(lines[i % lines.size()], build()));
    EXPECT_EQ(GrFontSheetCount(), 2u);
    for (HGrModel line : lines) HandleClose(line);
}

TEST_F(GrFontTest, FrequentBuildsAreReported) {
    static u32 s_reports;
    LogAddHandler([](u32, const char16_t * text) { s_reports += StrStr(text, u"frequent") != nullptr; });
    TimeUseContextClock();
    TimeStartContext(TIME_EPOCH, 1000);
    const auto frames = [&](u32 count, u32 builds) {
        for (; count; --count) {
            for (u32 i = 0; i < builds; ++i)
                HandleClose(GrFontBuildModel(handle, u"a", 1, HEIGHT, {}, {0, 0, 99, 99}, 0xFFFFFFFF, 0));
            TimeAdvance(16);
            GrFontFrameEnd();
        }
        return std::exchange(s_reports, 0);
    };
    EXPECT_EQ(frames(100, 50), 0u);
    EXPECT_EQ(frames(1, 5000), 0u);  // a single frame with many new lines, as when a screen opens, is fine
    EXPECT_EQ(frames(20, 0), 0u);
    // Just one more build per frame than in the first check, over 17 frames, gives exactly one
    // report and not one for each frame.
    EXPECT_EQ(frames(17, 51), 1u);
    TimeUseOsClock();
}

// --- Ranges ------------------------------------------------------------------------------------------

static constexpr char TYPEFACE[] = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";

// term is the first character behind the range. A failed compile returns from here only and leaves
// no file on the disk.
static void CompileFont(MemOps & disk, const char16_t * path, u32 first, u32 term, u32 height = 21) {
    FontCompiled font;
    ASSERT_TRUE(FontCompile({TYPEFACE, height, first, term}, &font));
    disk.File(path).SetContent(font.data.Data(), font.data.Count());
}

static u32 s_logged;

TEST_F(GrFontTest, RangesAreLoadedOnDemand) {
    MemOps disk;
    CompileFont(disk, u"c:\\latin", 0x21, 0x80);
    CompileFont(disk, u"c:\\greek", 0x391, 0x3CA);
    // Compiled 30 pixels high for a font whose lines have 21, to get glyphs that do not fit.
    CompileFont(disk, u"c:\\high", 0xA1, 0x100, 30);
    LogAddHandler([](u32 severity, const char16_t *) { s_logged += severity == LOG_ERROR; });
    const HGrFont own = GrFontCreate(GR_FONT_LINEAR, {24, 21});
    GrFontAddRange(own, 0x21, 0x80, u"C:\\latin");
    GrFontAddRange(own, 0x391, 0x3CA, u"C:\\greek");
    GrFontAddRange(own, 0x400, 0x460, u"C:\\missing");
    GrFontAddRange(own, 0xA1, 0x100, u"C:\\high");
    const auto width = [&](const char16_t * text) {
        f32 result;
        GrFontMeasure(own, text, ALL, 1e9f, 21, 0, nullptr, &result);
        return result;
    };
    EXPECT_EQ(width(u"   "), 18);
    // Blanks are 6 wide each and need no glyph, so no file has been touched yet.
    EXPECT_EQ(disk.operations, 0u);
    EXPECT_GT(width(u"Hello"), 30);
    const u32 latin = disk.operations;
    EXPECT_GT(latin, 0u);
    EXPECT_GT(width(u"\u03B1\u03B2\u03B3"), 20);
    EXPECT_GT(disk.operations, latin);
    EXPECT_EQ(s_logged, 0u);
    EXPECT_EQ(width(u"\u0416\u0416"), 12);  // missing glyphs are as wide as a blank
    EXPECT_EQ(width(u"\u0416"), 6);
    EXPECT_EQ(s_logged, 1u);         // the missing file is reported only once
    EXPECT_EQ(width(u"\u00C4"), 6);  // glyphs higher than the line are left out
    EXPECT_EQ(s_logged, 2u);
    HandleClose(own);
}

TEST_F(GrFontTest, PurgedRangesAreReloaded) {
    MemOps disk;
    CompileFont(disk, u"c:\\latin", 0x21, 0x80);
    TimeUseContextClock();
    TimeStartContext(TIME_EPOCH, 1000);
    GrFontFrameEnd();
    // Maps the 95 characters from 0x21 on to 0x2000, so U+2020, which is 0x20 further, is drawn
    // with the glyph of 0x41, the letter A.
    GrFontAddRange(handle, 0x2000, 0x205F, u"C:\\latin");
    u32 reads = 0;
    const auto use = [&](u32 laterMs) {  // returns whether the range was loaded from its file
        TimeAdvance(laterMs);
        GrFontFrameEnd();
        GrFontPurgeRanges();
        EXPECT_GT(Width(u"\u2020"), 6);
        return std::exchange(reads, disk.operations) != disk.operations;
    };
    EXPECT_TRUE(use(0));
    // A range is kept when exactly 300000 ms, or five minutes, have passed, and dropped one
    // millisecond later.
    EXPECT_FALSE(use(300000));
    EXPECT_TRUE(use(300001));
    TimeUseOsClock();
}

TEST_F(GrFontTest, ArchiveRangesCanBeDownloadedLater) {
    static constexpr u32 FILE_ID = 77;
    MemOps disk;
    HArchive archive;
    {
        // The archive is opened and set as default without a context, and the end of the test
        // removes it the same way.
        const PropContextScope scope(nullptr);
        archive = FileOpenArchive(u"c:\\game.dat", FILE_OPEN_READ | FILE_OPEN_WRITE);
        FileSetDefaultArchive(archive);
    }
    TimeUseContextClock();
    TimeStartContext(TIME_EPOCH, 1000);
    char16_t path[FILE_ID_MAX_PATH];
    FileIdToPath(FILE_ID, path);
    GrFontAddRange(handle, 0x391, 0x3CA, path);
    GrFontAddRange(handle, 0x400, 0x460, u"C:\\cyrillic");
    const auto frames = [&](u32 count) {
        for (; count; --count) {
            TimeAdvance(16);
            GrFontFrameEnd();
        }
        return Width(u"\u03B1\u03B1\u03B1\u03B1");
    };
    Width(u"\u03B1\u0416");  // requests both ranges
    const f32 blank = frames(100);
    EXPECT_EQ(blank, Width(u"    "));
    const u32 lateRanges = GrFontCountLateRanges();
    FontCompiled greek;
    ASSERT_TRUE(FontCompile({TYPEFACE, 21, 0x391, 0x3CA}, &greek));
    const HFile file = FileOpenId(FILE_ID, FILE_OPEN_WRITE);
    FileWrite(file, greek.data.Data(), greek.data.Count());
    HandleClose(file);
    CompileFont(disk, u"c:\\cyrillic", 0x400, 0x460);
    frames(100);
    // Only the archive file counts as late, although both files exist by now.
    EXPECT_EQ(GrFontCountLateRanges(), lateRanges + 1) << "users of cached text must be notified";
    EXPECT_GT(Width(u"\u03B1\u03B1\u03B1\u03B1"), blank);
    EXPECT_EQ(Width(u"\u0416"), 6);  // missing files outside of archives are not tried again
    disk.Run();
    TimeUseOsClock();
    const PropContextScope scope(nullptr);
    FileSetDefaultArchive(nullptr);
    HandleClose(archive);
}

// Missing or empty ranges must not influence the thresholds of the others.
TEST_F(GrFontTest, AutomaticThresholdsUseLoadedRanges) {
    MemOps disk;
    CompileFont(disk, u"c:\\latin", 0x21, 0x80);
    CompileFont(disk, u"c:\\blank", 0x3040, 0x3050);  // the typeface has no glyphs in this range
    FontThresholds thresholds[3];
    for (u32 i = 0; i < 3; ++i) {
        const HGrFont automaticFont = GrFontCreate(GR_FONT_AUTO_THRESHOLDS, {24, 21});
        if (i == 1) GrFontAddRange(automaticFont, 0x391, 0x3CA, u"C:\\unread");
        if (i == 2) GrFontAddRange(automaticFont, 0x3040, 0x3050, u"C:\\blank");
        GrFontAddRange(automaticFont, 0x21, 0x80, u"C:\\latin");
        u32 chars;
        // U+3041 forces the blank range to be read in the last round. The thresholds are fetched
        // after this, as they depend on the loaded ranges, and before the font is closed.
        GrFontMeasure(automaticFont, u"Hello\u3041", ALL, 1e9f, 21, 0, &chars, nullptr);
        thresholds[i] = HandleGetObject<GrFont>(automaticFont, GrFont::ACCESS_KEY)->Thresholds();
        HandleClose(automaticFont);
    }
    EXPECT_EQ(thresholds[0], thresholds[1]);
    EXPECT_EQ(thresholds[0], thresholds[2]);
    const u8(&t)[4] = thresholds[0].value;
    EXPECT_TRUE(t[0] == 0 && t[1] > 128 && t[2] > t[1] && t[3] >= t[2]);
}

// Measures and builds text with a font range from untrusted data. The first 4 bytes select the line height, the
// effects and the clip rectangle.
FUZZ_TARGET(GrFontFile) {
    static constexpr u32 HEAD = 4, FIRST = '0', TERM = 'z' + 1;
    if (bytes < HEAD || !data[0]) return;
    static PropContext * const s_context = PropContextCreate(PROP_CONTEXT_INTERACTIVE);
    const PropContextScope scope(s_context);
    MemOps disk;
    disk.File(u"c:\\range").SetContent(data + HEAD, bytes - HEAD);
    const f32 height = data[0];
    // Nine flag bits: the lowest bit of data[2] becomes bit 8, so 0x01 there gives 0x100. Its next
    // bit selects the kind of thresholds.
    const u32 flags = data[1] | (data[2] & 1) << 8;
    const HGrFont font =
        GrFontCreate(data[2] & 2 ? GR_FONT_AUTO_THRESHOLDS : GR_FONT_LINEAR, {data[0], data[0]});
    GrFontAddRange(font, FIRST, TERM, u"C:\\range");
    std::u16string text;
    // Runs downwards from TERM, which is just outside the range, so the text also has a character
    // without a glyph.
    for (char16_t c = TERM; c >= FIRST; --c) text += c;
    u32 chars;
    f32 width;
    GrFontMeasure(font, text.c_str(), ALL, 1e9f, height, flags, &chars, &width);
    EXPECT_EQ(chars, text.size());
    const f32 cut = data[3];
    // A cut of 80 removes 80 columns at each side and 10 rows at the bottom. If cut exceeds half
    // the width, left is beyond right, so such clips reach the builder too.
    HandleClose(GrFontBuildModel(font, text.c_str(), ALL, height, {}, {cut, cut / 8, width - cut, height},
                                 ~0u, flags));
    HandleClose(font);
    disk.Run();
}
