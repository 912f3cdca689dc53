// The pictures of the select screen, and of the cards for what kind of character is made.
#include "qv/const/constpregame.h"
#include "sandbox/builder/landscape.h"
#include <cmath>

// Dark glass that fades out to the right, with a fine line at its left: the scene goes on below.
static void PaintInfo(const Brush & b, u32) {
    const Box all = b.All().Inset(6);
    b.Shadow(all, 6, 0.5);
    b.Fill(all, Fade(Ramp{Hex(0x1A2029), Hex(0x0D1117)}, 0.78f), 4);
    b.Rim(all, Fade(BRONZE_RIM, 0.8f), 4);
}

// Behind the cards and the buttons below them: darkness that rises from the lower edge of the screen.
static void PaintBand(const Brush & b, u32) {
    const f64 width = b.All().w + 1;
    for (u32 y = 0; y < 256; ++y) {
        const f32 depth = std::min(1.0f, static_cast<f32>(y) / 150);
        b.Fill({0, static_cast<f64>(y), width, 1}, Hex(0x05070B, 0.82f * depth * depth * (3 - 2 * depth)));
    }
}

// Nobody stands here yet: an empty niche with a plus.
static void PaintEmpty(const Brush & b, u32) {
    b.Fill({0, 0, 129, 129}, Ramp{Hex(0x262D38), Hex(0x10141A)});
    b.InnerShadow({0, 0, 128, 128}, 30, 0.8);
    b.Light({64, 64}, 54, Hex(0x6F7F96, 0.20f));
    for (const f64 grow : {2.0, 0.0}) {
        const Ramp ramp = grow > 0 ? Ramp{OUTLINE} : GOLD_RIM;
        b.Fill({60 - grow, 42 - grow, 8 + 2 * grow, 44 + 2 * grow}, ramp, 2);
        b.Fill({42 - grow, 60 - grow, 44 + 2 * grow, 8 + 2 * grow}, ramp, 2);
    }
}

// Fills a card, smaller than it was drawn.
static void Within(const Brush & b, const Spot & middle, f64 size, const std::function<void()> & paint) {
    cairo_save(b.Cairo());
    cairo_translate(b.Cairo(), middle.x * (1 - size), middle.y * (1 - size));
    cairo_scale(b.Cairo(), size, size);
    paint();
    cairo_restore(b.Cairo());
}

// The harbour where most journeys begin.
static void PaintWorld(const Brush & b, u32) {
    LandscapePainter(LANDSCAPES[1]).Fill(b);
    b.InnerShadow(b.All(), 40, 0.5);
}

static void Sword(const Brush & b, f64 side) {  // leans to that side; they cross in the middle
    const auto at = [&](f64 x, f64 y) { return Spot{128 + side * x, y}; };
    b.Stroke({at(-62, 196), at(60, 52)}, OUTLINE, 10);
    b.Stroke({at(-58, 191), at(59, 53)}, Hex(0xC9D3DE), 6);
    b.Stroke({at(-56, 192), at(60, 55)}, Hex(0x7C8998), 1.5);
    b.Stroke({at(-60, 166), at(-30, 192)}, OUTLINE, 8);
    b.Stroke({at(-59, 167), at(-31, 191)}, GOLD, 4);
    b.Stroke({at(-47, 179), at(-70, 206)}, OUTLINE, 8);
    b.Stroke({at(-48, 180), at(-69, 205)}, Hex(0x6B3A24), 5);
    b.Disc(at(-72, 208), 6, GOLD_RIM);
}

// Two swords before the arena's lights.
static void PaintArena(const Brush & b, u32) {
    b.Fill({0, 0, 257, 257}, Ramp{Hex(0x2A1216), Hex(0x7E2B22)});
    b.Light({128, 120}, 130, Hex(0xFFB060, 0.65f));
    for (u32 arch = 0; arch < 5; ++arch) {
        const f64 x = 8 + 50.0 * arch;
        b.Fill({x, 20, 40, 46}, Ramp{Hex(0x150A0C), Hex(0x35181A)}, 18);
        b.Fill({x, 44, 40, 26}, Hex(0x35181A));
    }
    b.Fill({0, 70, 257, 5}, BRONZE_RIM);
    b.Fill({0, 218, 257, 39}, Ramp{Hex(0x8A6A45), Hex(0x3F2D1C)});
    Sword(b, 1);
    Sword(b, -1);
    b.InnerShadow(b.All(), 60, 0.8);
}

// Offers are told apart by their colours: a lamp over dark cloth.
static void PaintOffer(const Brush & b, u32 file) {
    constexpr Paint CLOTHS[] = {Hex(0x3B2A54), Hex(0x234A57), Hex(0x5A2A2E), Hex(0x2E4A2C), Hex(0x54431F)};
    const f64 width = b.All().w, height = b.All().h;
    const bool isGrand = width > 300;
    const f64 x = isGrand ? 380 : 128;  // of the grand one only the right half is shown
    const f64 y = isGrand ? 172 : PregameOfferIsTitled(file) ? 172 : 42;  // where no words stand
    const Paint cloth = CLOTHS[file / 2 % std::size(CLOTHS)];
    b.Fill({0, 0, width + 1, height + 1}, Ramp{cloth, Hex(0x0C0E13)});
    b.Light({x, y}, 80, Hex(0xFFD890, 0.55f));
    b.Shape({{x, y - 32}, {x + 16, y}, {x, y + 32}, {x - 16, y}}, GOLD_RIM);
    b.Shape({{x, y - 22}, {x + 10, y}, {x, y + 22}, {x - 10, y}}, Ramp{Hex(0xFFF4D0), cloth});
}

// --- the making of a character --------------------------------------------------------------------------------

// Embers over dark hills; islands in the evening; dunes with a caravan's lamp.
static void PaintChapter(const Brush & b, u32 chapter) {
    constexpr u32 LANDS[] = {2, 7, 6};
    LandscapePainter(LANDSCAPES[LANDS[chapter]]).Fill(b);
    if (chapter == 0)
        for (u32 i = 0; i < 26; ++i)
            b.Light({20 + std::fmod(i * 61.0, 220), 60 + std::fmod(i * 37.0, 150)}, 2 + i % 3,
                    Hex(0xFFB050, 0.9f));
    if (chapter == 1)
        Within(b, {70, 196}, 0.66, [&] {
            b.Shape({{74, 212}, {128, 212}, {120, 222}, {82, 222}}, Ramp{Hex(0x2A1B12), Hex(0x120B07)});
            b.Shape({{100, 208}, {100, 166}, {130, 204}}, Ramp{Hex(0xFFF4DC), Hex(0xB89A70)});
        });
    if (chapter == 2)
        Within(b, {118, 200}, 0.66, [&] {
            b.Stroke({{118, 216}, {118, 176}}, Hex(0x2A180E), 4);
            b.Light({118, 172}, 34, Hex(0xFFE9A8));
            b.Disc({118, 172}, 4, Hex(0xFFF8E0));
        });
    b.InnerShadow(b.All(), 40, 0.5);
}

// A banner in the profession's colour, with its sign.
static void PaintProfession(const Brush & b, u32 profession) {
    constexpr Paint CLOTHS[] = {Hex(0x8A6A2C), Hex(0x3F7A3A), Hex(0x9DB4CC), Hex(0x3C6A50), Hex(0x7A3C8A),
                                Hex(0xA8402C), Hex(0x4A4458), Hex(0x2E7F86), Hex(0xB88A2E), Hex(0x587A9C)};
    const Paint cloth = CLOTHS[profession - 1];
    b.Fill({0, 0, 129, 513}, Ramp{cloth, Hex(0x0E1116)});
    b.InnerShadow({0, 0, 128, 512}, 26, 0.7);
    b.Light({64, 80}, 70, Hex(0xFFF0C8, 0.35f));
    b.Ring({64, 80}, 46, GOLD_RIM, 4);
    const auto line = [&](std::initializer_list<Spot> points) {
        b.Stroke(points, OUTLINE, 12);
        b.Stroke(points, Hex(0xF6E3AE), 6);
    };
    switch (profession) {
    case 1: line({{42, 54}, {86, 54}, {84, 90}, {64, 112}, {44, 90}, {42, 54}}); break;
    case 2: line({{46, 50}, {74, 80}, {46, 110}}), line({{40, 80}, {92, 80}}); break;
    case 3: line({{64, 50}, {64, 110}}), line({{40, 72}, {88, 72}}); break;
    case 4: line({{64, 50}, {84, 84}, {64, 110}, {44, 84}, {64, 50}}); break;
    case 5: line({{40, 80}, {64, 56}, {88, 80}, {64, 104}, {40, 80}}), line({{64, 74}, {64, 86}}); break;
    case 6: line({{72, 46}, {50, 82}, {76, 80}, {56, 114}}); break;
    case 7: line({{44, 54}, {84, 106}}), line({{84, 54}, {44, 106}}); break;
    case 8: line({{44, 96}, {52, 66}, {64, 86}, {76, 66}, {84, 96}}); break;
    case 9: line({{48, 112}, {48, 50}, {86, 64}, {48, 78}}); break;
    default: line({{84, 56}, {56, 54}, {44, 74}}), line({{78, 50}, {62, 112}}); break;
    }
}

static void PaintNiche(const Brush & b, u32 sex) {
    b.Fill({0, 0, 129, 257}, Ramp{sex ? Hex(0x4A3048) : Hex(0x2C3F55), Hex(0x0D1016)});
    b.Light({64, 100}, 80, Hex(0xFFDDA8, 0.35f));
    b.Fill({0, 222, 129, 35}, Ramp{Hex(0x3A3630), Hex(0x171512)});
}

static void PaintSwatch(const Brush & b, u32) {
    b.Fill({3, 3, 26, 26}, Ramp{Hex(0xD83A34), Hex(0x8E1C1A)}, 4);
    b.Fill({5, 5, 22, 5}, Hex(0xF08078, 0.5f), 2);
}

static void PaintSwatchRim(const Brush & b, u32 cell) {
    if (cell == 3) return b.Fill({3, 3, 26, 26}, WHITE, 4);
    b.Rim({1, 1, 30, 30}, Ramp{OUTLINE}, 5, 1);
    b.Rim({2, 2, 28, 28}, cell == 2 ? GOLD_RIM : BRONZE_RIM, 4, cell == 2 ? 3 : 2);
}

// Clouds that meet themselves at their edges, for the ground behind figures.
static void WriteClouds(u32 file, f32 seed) {
    constexpr u32 SIDE = 128;
    constexpr f32 TURN = 6.2831853f;
    PictureWrite(file,
                 PicturePaint(SIDE, SIDE,
                              [=](f32 u, f32 v) {
                                  f32 sum = 0.36f, share = 0.05f;
                                  for (f32 n = 1; n < 9; n *= 2, share *= 0.7f)
                                      sum += share *
                                             std::sin(TURN * n * u + seed + 2 * std::sin(TURN * n * v + n)) *
                                             std::cos(TURN * n * v + 3 * seed);
                                  return Paint{sum, sum, sum, 1};
                              }),
                 PICTURE_LEVELS);
}

// Over a figure that can be turned: each texel is there or not.
static void PaintTurnCursor(const Brush & b, u32) {
    for (const f64 grow : {2.0, 0.0}) {
        const Ramp ramp = grow > 0 ? Ramp{OUTLINE} : Ramp{GOLD};
        b.Fill({8 - grow, 14 - grow, 16 + 2 * grow, 4 + 2 * grow}, ramp);
        b.Shape({{1 - grow, 16}, {9 + grow / 2, 8 - grow}, {9 + grow / 2, 24 + grow}}, ramp);
        b.Shape({{31 + grow, 16}, {23 - grow / 2, 8 - grow}, {23 - grow / 2, 24 + grow}}, ramp);
    }
}

// Its right button and the wheel shine.
static void PaintMouse(const Brush & b, u32) {
    const Ramp body = {Hex(0xD8DEE6), Hex(0x76818F)}, lit = {Hex(0xFFE9A8), Hex(0xD79A35)};
    b.Fill({6, 14, 52, 100}, OUTLINE, 25);
    b.Fill({9, 17, 46, 94}, body, 22);
    b.Fill({33, 17, 22, 42}, lit, 18);
    b.Fill({33, 35, 22, 24}, lit);
    b.Fill({9, 59, 46, 3}, OUTLINE);
    b.Fill({31, 17, 2, 43}, OUTLINE);
    b.Fill({25, 28, 14, 24}, OUTLINE, 6);
    b.Fill({28, 31, 8, 18}, lit, 3);
}

static void WriteCreation() {
    ArtWrite(SkinOwn(122693, {32, 32}), PaintTurnCursor);
    WriteClouds(122669, 0.4f);
    WriteClouds(122670, 1.9f);
    for (u32 i = 0; i < std::size(PREGAME_CHAPTERS); ++i)
        ArtWrite(PREGAME_CHAPTERS[i], [=](const Brush & b, u32) { PaintChapter(b, i); });
    for (u32 profession = 1; profession <= 10; ++profession)
        ArtWrite(PregameProfession(profession),
                 [=](const Brush & b, u32) { PaintProfession(b, profession); });
    for (u32 sex = 0; sex < 2; ++sex)
        ArtWrite(PREGAME_SEX[sex], [=](const Brush & b, u32) { PaintNiche(b, sex); });
    ArtWrite(PREGAME_MOUSE, PaintMouse);
    ArtWrite(GM_SWATCH, PaintSwatch);
    ArtWrite(GM_SWATCH_RIMS, PaintSwatchRim);
}

void ContentMake() {
    WriteCreation();
    ArtWrite(PREGAME_INFO, PaintInfo);
    ArtWrite(PREGAME_BAND, PaintBand);
    ArtWrite(PREGAME_CARD_EMPTY, PaintEmpty);
    ArtWrite(PREGAME_CARD_PVE, PaintWorld);
    ArtWrite(PREGAME_CARD_PVP, PaintArena);
    for (const u32 file : PREGAME_OFFERS)
        ArtWrite(PregameOfferArt(file), [&](const Brush & b, u32) { PaintOffer(b, file); });
}
