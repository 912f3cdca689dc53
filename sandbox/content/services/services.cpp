// What upgrades are for, who works in a guild's hall, an emblem's tile, and arrows.
#include "qv/ui/game/merchant/vnart.h"
#include "sandbox/builder/brush.h"

// --- what upgrades are for: each one plain, and pressed

static void PaintUpgrade(const Brush & b, u32 cell) {
    const f64 down = cell % 2;
    const Gradient steel = {Hex(0xE6EAEE), Hex(0x8A939C)}, wood = {Hex(0xB98A55), Hex(0x6B4A28)};
    const Color shaft = Hex(0x8A6238), edge = Hex(0xDDE3E8);
    const auto at = [&](f64 x, f64 y) { return Point{x, y + down}; };
    b.Slab({1, 1, 29, 29}, {.face = down ? PRESSED_FACE : RAISED_FACE, .rim = DISABLED_RIM});
    switch (cell / 2) {
    case 0:
        b.FillPolygon({at(10, 7), at(21, 7), at(26, 12), at(21, 16), at(21, 25), at(10, 25), at(10, 16), at(5, 12)},
                wood);
        break;  // a shirt
    case 1:     // a sword
        b.StrokeLine({at(9, 23), at(22, 8)}, edge, 3);
        b.StrokeLine({at(9, 16), at(16, 22)}, shaft, 2.5);
        break;
    case 2:  // an axe
        b.StrokeLine({at(11, 25), at(19, 7)}, shaft, 2.5);
        b.FillPolygon({at(17, 7), at(25, 8), at(24, 16), at(15, 13)}, steel);
        break;
    case 3:  // a hammer
        b.StrokeLine({at(11, 25), at(18, 10)}, shaft, 2.5);
        b.FillPolygon({at(13, 6), at(25, 11), at(22, 17), at(10, 12)}, steel);
        break;
    case 4:  // a bow
        b.StrokeLine({at(11, 6), at(20, 11), at(20, 20), at(11, 25)}, shaft, 2.5);
        b.StrokeLine({at(11, 6), at(11, 25)}, edge, 1);
        break;
    case 5:  // a staff
        b.StrokeLine({at(15.5, 26), at(15.5, 11)}, shaft, 2.5);
        b.StrokeCircle(at(15.5, 9), 4, GOLD_RIM, 2);
        break;
    case 6:  // two daggers
        b.StrokeLine({at(8, 22), at(15, 9)}, edge, 2.5);
        b.StrokeLine({at(17, 24), at(24, 11)}, edge, 2.5);
        break;
    case 7:  // a scythe
        b.StrokeLine({at(12, 26), at(18, 7)}, shaft, 2.5);
        b.FillPolygon({at(19, 5), at(8, 8), at(5, 15), at(11, 11), at(19, 9)}, steel);
        break;
    case 8:  // a spear
        b.StrokeLine({at(8, 25), at(19, 12)}, shaft, 2.5);
        b.FillPolygon({at(17, 10), at(25, 5), at(22, 14)}, steel);
        break;
    case 9:  // words on anything
        for (const f64 y : {10.0, 15.0, 20.0})
            b.StrokeLine({at(8, y), at(y > 19 ? 17 : 23, y)}, Hex(0xFFF1CC), 2);
        break;
    case 10: b.FillCircle(at(15.5, 15.5), 7, steel); break;  // an orb
    case 11:
        b.StrokeLine({at(9, 24), at(19, 11)}, shaft, 2.5);
        b.FillGlow(at(20, 10), 6, Hex(0xBFE4FF));
        break;  // a wand
    }
}

// --- who works in a guild's hall: his sign, on a board

static void PaintService(const Brush & b, u32 cell) {
    static constexpr u32 GROUNDS[] = {0x8C6A2F, 0x6B4A28, 0x9C3B2E, 0x5C6670, 0x9A4D8F, 0x3E5FA8, 0xA8823C,
                                      0x5A7D3A, 0x3C7F58, 0x2F6F86, 0xB07A1E, 0x54407A, 0x7A3B5C, 0x4A4F9C};
    const Color ground = Hex(GROUNDS[cell % ArrayLength(GROUNDS)]);
    const Gradient sign = {Hex(0xFFF1CC), Hex(0xC9A867)};
    b.Slab({2, 2, 59, 59}, {.face = {ground, {ground.r * 0.45f, ground.g * 0.45f, ground.b * 0.45f}},
                            .rim = GOLD_RIM,
                            .cornerRadius = 6});
    switch (cell) {
    case 0:
        b.FillCircle({31, 38}, 14, sign);
        b.FillRect({24, 14, 14, 10}, sign, 3);
        break;  // a purse
    case 1:
        b.FillRect({14, 28, 34, 20}, sign, 3);
        b.FillRect({14, 16, 34, 9}, sign, 4);
        break;  // a chest
    case 2:
        b.StrokeLine({{16, 46}, {46, 16}}, sign.top, 5);
        b.StrokeLine({{16, 16}, {46, 46}}, sign.top, 5);
        break;
    case 3: b.FillPolygon({{12, 20}, {50, 20}, {40, 32}, {42, 46}, {20, 46}, {24, 32}}, sign); break;  // an anvil
    case 4: b.FillPolygon({{31, 12}, {45, 34}, {38, 48}, {24, 48}, {17, 34}}, sign); break;            // a drop
    case 5:
        b.StrokeCircle({31, 31}, 16, sign, 4);
        b.StrokeLine({{31, 20}, {31, 42}}, sign.top, 4);
        break;  // a rune
    case 6:
        b.FillRect({18, 14, 26, 34}, sign, 2);
        b.StrokeCircle({18, 48}, 4, sign, 3);
        break;  // a scroll
    case 7:
        for (const f64 y : {16.0, 27.0, 38.0}) b.FillRect({14, y, 34, 8}, sign, 1);
        break;                                                               // planks
    case 8: b.FillPolygon({{31, 12}, {48, 28}, {31, 50}, {14, 28}}, sign); break;  // a gem
    case 9:
        b.FillPolygon({{10, 38}, {52, 38}, {44, 48}, {18, 48}}, sign);
        b.FillPolygon({{30, 12}, {46, 34}, {30, 34}}, sign);
        break;
    case 10:
        b.FillRect({20, 14, 22, 18}, sign, 8);
        b.FillRect({28, 30, 6, 14}, sign);
        b.FillRect({20, 44, 22, 5}, sign, 1);
        break;
    case 11:
        b.FillCircle({31, 31}, 16, sign);
        b.StrokeCircle({31, 31}, 9, {ground, ground}, 2);
        break;  // a seal
    case 12:
        b.FillPolygon({{14, 26}, {40, 14}, {40, 48}, {14, 36}}, sign);
        b.FillRect({42, 26, 8, 10}, sign, 2);
        break;
    case 13:
        b.StrokeLine({{31, 12},
                  {36, 26},
                  {50, 26},
                  {39, 35},
                  {43, 49},
                  {31, 41},
                  {19, 49},
                  {23, 35},
                  {12, 26},
                  {26, 26}},
                 sign.top, 3, true);
        break;
    }
}

// --- the tile below an emblem to choose

static void PaintEmblemTile(const Brush & b, u32 cell) {
    constexpr f64 CORNER = 4;
    const Box tile = b.Bounds().Inset(1);
    switch (cell) {
    case VN_EMBLEM_RIM: b.StrokeRect(tile, DISABLED_RIM, CORNER, 2); break;
    case VN_EMBLEM_CHOSEN:
        b.InnerGlow(tile.Inset(2), GOLD, 12, CORNER);
        b.StrokeRect(tile.Inset(2), GOLD_RIM, CORNER, 2);
        break;
    case VN_EMBLEM_BACKGROUND: b.FillRect(tile, RAISED_FACE, CORNER); break;
    }
}

// --- far left, left, right, far right, and a lens

static void PaintArrow(const Brush & b, u32 cell) {
    const f64 down = cell % 2;
    const u32 kind = cell / 2;
    const Color mark = Hex(0xFFF1CC);
    b.Slab(b.Bounds(), {.face = down ? PRESSED_FACE : RAISED_FACE, .rim = DISABLED_RIM});
    const auto Arrow = [&](f64 x, f64 way) {
        b.StrokeLine({{x + 2 * way, 5 + down}, {x - 2 * way, 10 + down}, {x + 2 * way, 15 + down}}, mark, 2);
    };
    if (kind == 4) {
        b.StrokeCircle({9, 9 + down}, 5, {mark, mark}, 2);
        b.StrokeLine({{12, 12 + down}, {16, 16 + down}}, mark, 2.5);
        return;
    }
    const f64 way = kind < 2 ? 1 : -1;
    if (kind == 1 || kind == 2) return Arrow(10, way);
    Arrow(7, way);
    Arrow(13, way);
}

void ContentMake() {
    SpriteWrite(VN_ART_UPGRADES, PaintUpgrade);
    SpriteWrite(VN_ART_GUILD_SERVICES, PaintService);
    SpriteWrite(VN_ART_EMBLEM_TILE, PaintEmblemTile);
    SpriteWrite(VN_ART_ARROWS, PaintArrow);
}
