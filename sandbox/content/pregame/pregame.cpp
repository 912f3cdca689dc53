// The pictures of the select screen, and of the cards for what kind of character is made.
#include "qv/const/constpregame.h"
#include "sandbox/builder/brush.h"
#include "sandbox/builder/content.h"
#include "sandbox/builder/palette.h"
#include "sandbox/builder/picture.h"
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

// A road over hills into the evening.
static void PaintWorld(const Brush & b, u32) {
    b.Fill({0, 0, 257, 257}, Ramp{Hex(0x27406B), Hex(0xE7A766)});
    b.Light({168, 128}, 110, Hex(0xFFE9B0, 0.9f));
    b.Disc({168, 128}, 15, Hex(0xFFF4D6));
    b.Shape(
        {{0, 150}, {46, 104}, {84, 138}, {128, 92}, {176, 146}, {214, 118}, {257, 150}, {257, 257}, {0, 257}},
        Ramp{Hex(0x6B6A86), Hex(0x3C4256)});
    b.Shape({{0, 176}, {60, 152}, {130, 178}, {198, 154}, {257, 180}, {257, 257}, {0, 257}},
            Ramp{Hex(0x4E5C4C), Hex(0x26332B)});
    b.Shape({{0, 206}, {90, 186}, {180, 200}, {257, 190}, {257, 257}, {0, 257}},
            Ramp{Hex(0x35482F), Hex(0x131C13)});
    b.Shape({{92, 257}, {166, 257}, {146, 216}, {166, 196}, {154, 180}, {149, 180}, {152, 196}, {122, 216}},
            Ramp{Hex(0xE3C48C), Hex(0x8A6B41)});
}

static void Sword(const Brush & b, f64 side) {  // leans to that side; they cross in the middle
    const auto at = [&](f64 x, f64 y) { return Spot{128 + side * x, y}; };
    b.Stroke({at(-62, 196), at(60, 52)}, OUTLINE, 18);
    b.Stroke({at(-58, 191), at(59, 53)}, Hex(0xC9D3DE), 11);
    b.Stroke({at(-56, 192), at(60, 55)}, Hex(0x7C8998), 3);
    b.Stroke({at(-66, 160), at(-24, 196)}, OUTLINE, 13);
    b.Stroke({at(-64, 162), at(-26, 194)}, GOLD, 7);
    b.Stroke({at(-47, 179), at(-76, 212)}, OUTLINE, 13);
    b.Stroke({at(-48, 180), at(-75, 211)}, Hex(0x6B3A24), 8);
    b.Disc(at(-79, 215), 9, GOLD_RIM);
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
}

// Offers are told apart by their colours: a lamp over dark cloth.
static void PaintOffer(const Brush & b, u32 file) {
    constexpr Paint CLOTHS[] = {Hex(0x3B2A54), Hex(0x234A57), Hex(0x5A2A2E), Hex(0x2E4A2C), Hex(0x54431F)};
    const f64 height = b.All().h + 1;
    const Paint cloth = CLOTHS[file / 2 % std::size(CLOTHS)];
    b.Fill({0, 0, 257, height}, Ramp{cloth, Hex(0x0C0E13)}, 6);
    b.Light({128, height * 0.36}, 96, Hex(0xFFD890, 0.55f));
    b.Shape(
        {{128, height * 0.36 - 44}, {150, height * 0.36}, {128, height * 0.36 + 44}, {106, height * 0.36}},
        GOLD_RIM);
    b.Shape(
        {{128, height * 0.36 - 30}, {142, height * 0.36}, {128, height * 0.36 + 30}, {114, height * 0.36}},
        Ramp{Hex(0xFFF4D0), cloth});
    b.Rim({0, 0, 256, height - 1}, BRONZE_RIM, 6, 2);
}

// --- the making of a character --------------------------------------------------------------------------------

static void Hills(const Brush & b, const Ramp & far, const Ramp & near) {
    b.Shape({{0, 160},
             {40, 128},
             {92, 158},
             {140, 118},
             {190, 156},
             {230, 134},
             {257, 152},
             {257, 257},
             {0, 257}},
            far);
    b.Shape({{0, 206}, {90, 184}, {180, 202}, {257, 186}, {257, 257}, {0, 257}}, near);
}

// Embers over dark hills; islands in the evening; dunes with a caravan's lamp.
static void PaintChapter(const Brush & b, u32 chapter) {
    const Ramp skies[] = {
        {Hex(0x2A1420), Hex(0xD9653A)}, {Hex(0x17375A), Hex(0x9ADBD2)}, {Hex(0x53406B), Hex(0xF6CE7A)}};
    b.Fill({0, 0, 257, 257}, skies[chapter]);
    b.Light({chapter == 1 ? 80.0 : 170.0, 120}, 100, Hex(0xFFE0A0, 0.7f));
    if (chapter == 0) {
        Hills(b, Ramp{Hex(0x5A2A2C), Hex(0x2A1518)}, Ramp{Hex(0x2A1A18), Hex(0x0E0808)});
        for (u32 i = 0; i < 26; ++i)
            b.Light({20 + std::fmod(i * 61.0, 220), 60 + std::fmod(i * 37.0, 150)}, 3 + i % 3,
                    Hex(0xFFB050, 0.9f));
    } else if (chapter == 1) {
        b.Fill({0, 150, 257, 107}, Ramp{Hex(0x5FB6B8), Hex(0x12405A)});
        b.Shape({{20, 168}, {60, 110}, {84, 132}, {112, 168}}, Ramp{Hex(0x4D7A55), Hex(0x1C3A30)});
        b.Shape({{130, 190}, {186, 96}, {214, 140}, {250, 190}}, Ramp{Hex(0x5C8A5A), Hex(0x17352A)});
        b.Stroke({{58, 214}, {100, 214}}, Hex(0x2A1B12), 6);
        b.Shape({{80, 208}, {80, 168}, {108, 204}}, Ramp{Hex(0xFFF4DC), Hex(0xD8B98A)});
    } else {
        Hills(b, Ramp{Hex(0xD89A54), Hex(0x8A5530)}, Ramp{Hex(0xB37338), Hex(0x4A2A18)});
        b.Stroke({{118, 206}, {118, 176}}, Hex(0x2A180E), 4);
        b.Light({118, 172}, 26, Hex(0xFFE9A8));
        b.Disc({118, 172}, 4, Hex(0xFFF8E0));
    }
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
                                  f32 sum = 0.5f, share = 0.16f;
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
