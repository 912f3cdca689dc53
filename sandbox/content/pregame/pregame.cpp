// Images of the character selection, and the cards of character creation.
#include "qv/const/constchar.h"
#include "qv/const/constpregame.h"
#include "sandbox/builder/landscape.h"
#include "sandbox/content/pregame/figures.h"
#include <cmath>

// A translucent dark panel.
static void PaintInfoPanel(const Brush & brush, u32) {
    const Box panel = brush.Bounds().Inset(6);
    brush.Shadow(panel, 6, 0.5);
    brush.FillRect(panel, Fade(Gradient{Hex(0x1A2029), Hex(0x0D1117)}, 0.78f), 4);
    brush.StrokeRect(panel, Fade(BRONZE_RIM, 0.8f), 4);
}

// The dark gradient behind the cards and buttons at the bottom of the screen.
static void PaintBottomGradient(const Brush & brush, u32) {
    const f64 width = brush.Bounds().w + 1;
    for (u32 y = 0; y < 256; ++y) {
        const f32 depth = std::min(1.0f, static_cast<f32>(y) / 150);
        brush.FillRect({0, static_cast<f64>(y), width, 1},
                       Hex(0x05070B, 0.82f * depth * depth * (3 - 2 * depth)));
    }
}

// An empty character slot: a plus sign.
static void PaintEmptySlot(const Brush & brush, u32) {
    brush.FillRect({0, 0, 129, 129}, Gradient{Hex(0x262D38), Hex(0x10141A)});
    brush.InnerShadow({0, 0, 128, 128}, 30, 0.8);
    brush.FillGlow({64, 64}, 54, Hex(0x6F7F96, 0.20f));
    for (const f64 border : {2.0, 0.0}) {  // a plus sign
        const Gradient gradient = border > 0 ? Gradient{OUTLINE} : GOLD_RIM;
        brush.FillRect({60 - border, 42 - border, 8 + 2 * border, 44 + 2 * border}, gradient, 2);
        brush.FillRect({42 - border, 60 - border, 44 + 2 * border, 8 + 2 * border}, gradient, 2);
    }
}

static void DrawImage(const Brush & brush, const Image & image) {
    for (u32 y = 0; y < image.height; ++y)
        for (u32 x = 0; x < image.width; ++x)
            if (const u32 argb = image.argb[usize{y} * image.width + x]; argb >> 24)
                brush.FillRect({static_cast<f64>(x), static_cast<f64>(y), 1, 1},
                               Hex(argb & 0xFFFFFF, static_cast<f32>(argb >> 24) / 255));
}

// Two fighters in an arena.
static void PaintArena(const Brush & brush, u32) {
    brush.FillRect({0, 0, 257, 257}, Gradient{Hex(0x2A1216), Hex(0x7E2B22)});
    brush.FillGlow({128, 110}, 130, Hex(0xFFB060, 0.65f));
    for (u32 i = 0; i < 5; ++i) {  // arches
        const f64 x = 8 + 50.0 * i;
        brush.FillRect({x, 20, 40, 46}, Gradient{Hex(0x150A0C), Hex(0x35181A)}, 18);
        brush.FillRect({x, 44, 40, 26}, Hex(0x35181A));
    }
    brush.FillRect({0, 70, 257, 5}, BRONZE_RIM);
    brush.FillRect({0, 176, 257, 81}, Gradient{Hex(0x8A6A45), Hex(0x3F2D1C)});
    for (const f64 x : {70.0, 186.0}) {  // the fighters' shadows
        cairo_save(brush.Cairo());
        cairo_translate(brush.Cairo(), x, 212), cairo_scale(brush.Cairo(), 1, 0.22);
        brush.FillGlow({0, 0}, 46, Hex(0x05070A, 0.9f));
        cairo_restore(brush.Cairo());
    }
    for (const Image & fighter : RenderDuelFighters()) DrawImage(brush, fighter);
    brush.InnerShadow(brush.Bounds(), 60, 0.8);
}

// A lamp over dark cloth. Offers differ in colour.
static void PaintOffer(const Brush & brush, u32 fileId) {
    constexpr Color OFFER_COLORS[] = {Hex(0x3B2A54), Hex(0x234A57), Hex(0x5A2A2E), Hex(0x2E4A2C),
                                      Hex(0x54431F)};
    const f64 width = brush.Bounds().w, height = brush.Bounds().h;
    const bool isLarge = width > 300;
    const f64 x = isLarge ? 380 : 128;  // only the right half of the large one is visible
    const f64 y = isLarge ? 172 : PregameOfferHasTextOnTop(fileId) ? 172 : 42;  // away from the text
    const Color color = OFFER_COLORS[fileId / 2 % std::size(OFFER_COLORS)];
    brush.FillRect({0, 0, width + 1, height + 1}, Gradient{color, Hex(0x0C0E13)});
    brush.FillGlow({x, y}, 80, Hex(0xFFD890, 0.55f));
    // a gem
    brush.FillPolygon({{x, y - 32}, {x + 16, y}, {x, y + 32}, {x - 16, y}}, GOLD_RIM);
    brush.FillPolygon({{x, y - 22}, {x + 10, y}, {x, y + 22}, {x - 10, y}}, Gradient{Hex(0xFFF4D0), color});
}

// --- character creation

constexpr Color PROFESSION_COLORS[] = {Hex(0x6C7480), Hex(0x3F7A3A), Hex(0x9DB4CC), Hex(0xA88A6C),
                                       Hex(0x7A3C8A), Hex(0xA8402C), Hex(0x4A4458), Hex(0x2E7F86),
                                       Hex(0xB88A2E), Hex(0x587A9C)};

// A figure of the profession with its emblem, in front of a landscape in the profession's colour.
static void PaintProfession(const Brush & brush, u32 profession) {
    const Color color = PROFESSION_COLORS[profession - 1];
    LandscapePainter({.sky = Mix(color, Hex(0x0E1116), 0.45f),
                      .horizon = Mix(color, Hex(0xFFE8C0), 0.35f),
                      .ground = Mix(color, Hex(0x10141A), 0.72f),
                      .steepness = 0.8f,
                      .seed = 40 + profession * 17})
        .Fill(brush);
    brush.FillGlow({80, 300}, 150, Hex(0xFFF0C8, 0.40f));
    brush.FillRect({0, 420, 129, 93}, Gradient{Hex(0x0A0C10, 0), Hex(0x0A0C10, 0.85f)});
    brush.FillRect({0, 0, 129, 130}, Gradient{Hex(0x0A0C10, 0.55f), Hex(0x0A0C10, 0)});
    cairo_save(brush.Cairo());
    cairo_translate(brush.Cairo(), 80, 464), cairo_scale(brush.Cairo(), 1, 0.16);
    brush.FillGlow({0, 0}, 54, Hex(0x05070A, 0.95f));
    cairo_restore(brush.Cairo());
    DrawImage(brush, FigurePaint(profession));
    brush.InnerShadow({0, 0, 128, 512}, 20, 0.6);
    cairo_save(brush.Cairo());  // darkens the background of the name
    cairo_translate(brush.Cairo(), 26, 254), cairo_scale(brush.Cairo(), 0.24, 1);
    brush.FillGlow({0, 0}, 130, Hex(0x05070A, 0.9f));
    cairo_restore(brush.Cairo());
    cairo_save(brush.Cairo());
    cairo_translate(brush.Cairo(), 18, 4), cairo_scale(brush.Cairo(), 0.56, 0.56);
    brush.FillCircle({64, 80}, 46,
                     Gradient{Mix(color, Hex(0x0E1116), 0.35f), Mix(color, Hex(0x0E1116), 0.75f)});
    brush.StrokeCircle({64, 80}, 46, GOLD_RIM, 5);
    const auto line = [&](std::initializer_list<Point> points) {
        brush.StrokeLine(points, OUTLINE, 12);
        brush.StrokeLine(points, Hex(0xF6E3AE), 6);
    };
    switch (profession) {
    case 1: line({{42, 54}, {86, 54}, {84, 90}, {64, 112}, {44, 90}, {42, 54}}); break;
    case 2: line({{46, 50}, {74, 80}, {46, 110}}), line({{40, 80}, {92, 80}}); break;
    case 3: line({{64, 50}, {64, 110}}), line({{40, 72}, {88, 72}}); break;
    case 4:  // a flame
        line({{68, 44}, {84, 76}, {80, 100}, {64, 112}, {48, 100}, {46, 76}, {58, 84}, {68, 44}});
        break;
    case 5: line({{40, 80}, {64, 56}, {88, 80}, {64, 104}, {40, 80}}), line({{64, 74}, {64, 86}}); break;
    case 6: line({{72, 46}, {50, 82}, {76, 80}, {56, 114}}); break;
    case 7: line({{44, 54}, {84, 106}}), line({{84, 54}, {44, 106}}); break;
    case 8: line({{44, 96}, {52, 66}, {64, 86}, {76, 66}, {84, 96}}); break;
    case 9: line({{48, 112}, {48, 50}, {86, 64}, {48, 78}}); break;
    default: line({{84, 56}, {56, 54}, {44, 74}}), line({{78, 50}, {62, 112}}); break;
    }
    cairo_restore(brush.Cairo());
}

static void PaintSexCard(const Brush & brush, u32 sex) {
    brush.FillRect({0, 0, 129, 257}, Gradient{sex ? Hex(0x4A3048) : Hex(0x2C3F55), Hex(0x0D1016)});
    brush.FillGlow({64, 100}, 80, Hex(0xFFDDA8, 0.35f));
    brush.FillRect({0, 222, 129, 35}, Gradient{Hex(0x3A3630), Hex(0x171512)});
}

static void PaintSwatch(const Brush & brush, u32) {
    brush.FillRect({3, 3, 26, 26}, Gradient{Hex(0xD83A34), Hex(0x8E1C1A)}, 4);
    brush.FillRect({5, 5, 22, 5}, Hex(0xF08078, 0.5f), 2);
}

static void PaintSwatchRim(const Brush & brush, u32 cell) {
    constexpr u32 HOVERED = 2, BLANK = 3;
    if (cell == BLANK) return brush.FillRect({3, 3, 26, 26}, WHITE, 4);
    brush.StrokeRect({1, 1, 30, 30}, Gradient{OUTLINE}, 5, 1);
    brush.StrokeRect({2, 2, 28, 28}, cell == HOVERED ? GOLD_RIM : BRONZE_RIM, 4, cell == HOVERED ? 3 : 2);
}

// A tileable cloud texture for the background of figures.
static void WriteClouds(u32 fileId, f32 seed) {
    constexpr u32 SIDE = 128;
    constexpr f32 TWO_PI = 6.2831853f;
    ImageWrite(fileId,
               ImagePaint(SIDE, SIDE,
                          [=](f32 u, f32 v) {
                              f32 brightness = 0.36f, amplitude = 0.05f;
                              for (f32 frequency = 1; frequency < 9; frequency *= 2, amplitude *= 0.7f)
                                  brightness += amplitude *
                                                std::sin(TWO_PI * frequency * u + seed +
                                                         2 * std::sin(TWO_PI * frequency * v + frequency)) *
                                                std::cos(TWO_PI * frequency * v + 3 * seed);
                              return Color{brightness, brightness, brightness, 1};
                          }),
               IMAGE_MIPMAPPED);
}

// Shown over a figure that can be rotated. Texels are either opaque or transparent.
static void PaintTurnCursor(const Brush & brush, u32) {
    for (const f64 border : {2.0, 0.0}) {
        const Gradient gradient = border > 0 ? Gradient{OUTLINE} : Gradient{GOLD};
        brush.FillRect({8 - border, 14 - border, 16 + 2 * border, 4 + 2 * border}, gradient);
        brush.FillPolygon({{1 - border, 16}, {9 + border / 2, 8 - border}, {9 + border / 2, 24 + border}},
                          gradient);
        brush.FillPolygon({{31 + border, 16}, {23 - border / 2, 8 - border}, {23 - border / 2, 24 + border}},
                          gradient);
    }
}

// A mouse with highlighted right button and wheel.
static void PaintMouse(const Brush & brush, u32) {
    const Gradient body = {Hex(0xD8DEE6), Hex(0x76818F)}, highlighted = {Hex(0xFFE9A8), Hex(0xD79A35)};
    brush.FillRect({6, 14, 52, 100}, OUTLINE, 25);
    brush.FillRect({9, 17, 46, 94}, body, 22);
    brush.FillRect({33, 17, 22, 42}, highlighted, 18);  // the right button
    brush.FillRect({33, 35, 22, 24}, highlighted);
    brush.FillRect({9, 59, 46, 3}, OUTLINE);
    brush.FillRect({31, 17, 2, 43}, OUTLINE);
    brush.FillRect({25, 28, 14, 24}, OUTLINE, 6);
    brush.FillRect({28, 31, 8, 18}, highlighted, 3);
}

// A dark band that fades out to the right.
static void PaintLabelBackground(const Brush & brush, u32) {
    const Box box = brush.Bounds();
    for (f64 x = 0; x < box.w; ++x) {
        const f32 fade = SmoothStep(1, 0.45f, static_cast<f32>(x / box.w));
        brush.FillRect({x, 0, 1, box.h}, Hex(0x0D1117, 0.72f * fade));
        for (const f64 y : {0.0, box.h - 2}) brush.FillRect({x, y, 1, 2}, Hex(0xC79A52, 0.6f * fade));
    }
}

static void WriteCreationArt() {
    constexpr u32 TURN_CURSOR_FILE = 122693, CLOUD_FILES[] = {122669, 122670};
    SpriteWrite(SkinCustom(TURN_CURSOR_FILE, {32, 32}), PaintTurnCursor);
    WriteClouds(CLOUD_FILES[0], 0.4f);
    WriteClouds(CLOUD_FILES[1], 1.9f);
    for (u32 i = 1; i < CHAR_PROFESSIONS; ++i)
        ImageWrite(PregameProfessionCard(i).file,
                   SpritePaint(PregameProfessionCard(i),
                               [=](const Brush & brush, u32) { PaintProfession(brush, i); }),
                   IMAGE_COMPRESSED);  // usually displayed smaller, so it needs mipmaps
    for (u32 sex = 0; sex < 2; ++sex)
        SpriteWrite(PREGAME_SEX_CARDS[sex], [=](const Brush & brush, u32) { PaintSexCard(brush, sex); });
    SpriteWrite(PREGAME_LABEL, PaintLabelBackground);
    SpriteWrite(PREGAME_ROTATE_HINT, PaintMouse);
    SpriteWrite(GM_SWATCH, PaintSwatch);
    SpriteWrite(GM_SWATCH_RIMS, PaintSwatchRim);
}

void ContentWriteAll() {
    WriteCreationArt();
    SpriteWrite(PREGAME_INFO_BACKGROUND, PaintInfoPanel);
    SpriteWrite(PREGAME_CARDS_BACKGROUND, PaintBottomGradient);
    SpriteWrite(PREGAME_CARD_EMPTY, PaintEmptySlot);
    SpriteWrite(PREGAME_CARD_PVP, PaintArena);
    for (const u32 fileId : PREGAME_OFFER_FILES)
        SpriteWrite(PregameOfferArt(fileId), [&](const Brush & brush, u32) { PaintOffer(brush, fileId); });
}
