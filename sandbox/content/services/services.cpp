// Icons of item upgrades and guild hall services, tiles of emblems, and arrow buttons.
#include "qv/ui/game/merchant/vnart.h"
#include "sandbox/builder/brush.h"

// --- upgrades: the item type that they fit, normal and pressed

static void PaintUpgrade(const Brush & brush, u32 cell) {
    const f64 offsetY = cell % 2;
    const Gradient steel = {Hex(0xE6EAEE), Hex(0x8A939C)}, wood = {Hex(0xB98A55), Hex(0x6B4A28)};
    const Color shaft = Hex(0x8A6238), blade = Hex(0xDDE3E8);
    const auto pointAt = [&](f64 x, f64 y) { return Point{x, y + offsetY}; };
    brush.DrawPanel({1, 1, 29, 29}, {.face = offsetY ? PRESSED_FACE : RAISED_FACE, .rim = DISABLED_RIM});
    switch (cell / 2) {
    case 0:
        brush.FillPolygon({pointAt(10, 7), pointAt(21, 7), pointAt(26, 12), pointAt(21, 16), pointAt(21, 25),
                           pointAt(10, 25), pointAt(10, 16), pointAt(5, 12)},
                          wood);
        break;  // a shirt
    case 1:     // a sword
        brush.StrokeLine({pointAt(9, 23), pointAt(22, 8)}, blade, 3);
        brush.StrokeLine({pointAt(9, 16), pointAt(16, 22)}, shaft, 2.5);
        break;
    case 2:  // an axe
        brush.StrokeLine({pointAt(11, 25), pointAt(19, 7)}, shaft, 2.5);
        brush.FillPolygon({pointAt(17, 7), pointAt(25, 8), pointAt(24, 16), pointAt(15, 13)}, steel);
        break;
    case 3:  // a hammer
        brush.StrokeLine({pointAt(11, 25), pointAt(18, 10)}, shaft, 2.5);
        brush.FillPolygon({pointAt(13, 6), pointAt(25, 11), pointAt(22, 17), pointAt(10, 12)}, steel);
        break;
    case 4:  // a bow
        brush.StrokeLine({pointAt(11, 6), pointAt(20, 11), pointAt(20, 20), pointAt(11, 25)}, shaft, 2.5);
        brush.StrokeLine({pointAt(11, 6), pointAt(11, 25)}, blade, 1);
        break;
    case 5:  // a staff
        brush.StrokeLine({pointAt(15.5, 26), pointAt(15.5, 11)}, shaft, 2.5);
        brush.StrokeCircle(pointAt(15.5, 9), 4, GOLD_RIM, 2);
        break;
    case 6:  // two daggers
        brush.StrokeLine({pointAt(8, 22), pointAt(15, 9)}, blade, 2.5);
        brush.StrokeLine({pointAt(17, 24), pointAt(24, 11)}, blade, 2.5);
        break;
    case 7:  // a scythe
        brush.StrokeLine({pointAt(12, 26), pointAt(18, 7)}, shaft, 2.5);
        brush.FillPolygon({pointAt(19, 5), pointAt(8, 8), pointAt(5, 15), pointAt(11, 11), pointAt(19, 9)},
                          steel);
        break;
    case 8:  // a spear
        brush.StrokeLine({pointAt(8, 25), pointAt(19, 12)}, shaft, 2.5);
        brush.FillPolygon({pointAt(17, 10), pointAt(25, 5), pointAt(22, 14)}, steel);
        break;
    case 9:  // an inscription, for any item
        for (const f64 y : {10.0, 15.0, 20.0})
            brush.StrokeLine({pointAt(8, y), pointAt(y > 19 ? 17 : 23, y)}, Hex(0xFFF1CC), 2);
        break;
    case 10: brush.FillCircle(pointAt(15.5, 15.5), 7, steel); break;  // an orb
    case 11:
        brush.StrokeLine({pointAt(9, 24), pointAt(19, 11)}, shaft, 2.5);
        brush.FillGlow(pointAt(20, 10), 6, Hex(0xBFE4FF));
        break;  // a wand
    }
}

// --- guild hall services: the emblem of the NPC

static constexpr Gradient SERVICE_ICON = {Hex(0xFFF1CC), Hex(0xC9A867)};
static constexpr u32 SEAL_BACKGROUND = 0x54407A;

static void PaintPurse(const Brush & brush) {
    brush.FillCircle({31, 38}, 14, SERVICE_ICON);
    brush.FillRect({24, 14, 14, 10}, SERVICE_ICON, 3);
}
static void PaintChest(const Brush & brush) {
    brush.FillRect({14, 28, 34, 20}, SERVICE_ICON, 3);
    brush.FillRect({14, 16, 34, 9}, SERVICE_ICON, 4);
}
static void PaintCrossedSwords(const Brush & brush) {
    brush.StrokeLine({{16, 46}, {46, 16}}, SERVICE_ICON.top, 5);
    brush.StrokeLine({{16, 16}, {46, 46}}, SERVICE_ICON.top, 5);
}
static void PaintAnvil(const Brush & brush) {
    brush.FillPolygon({{12, 20}, {50, 20}, {40, 32}, {42, 46}, {20, 46}, {24, 32}}, SERVICE_ICON);
}
static void PaintDrop(const Brush & brush) {
    brush.FillPolygon({{31, 12}, {45, 34}, {38, 48}, {24, 48}, {17, 34}}, SERVICE_ICON);
}
static void PaintRune(const Brush & brush) {
    brush.StrokeCircle({31, 31}, 16, SERVICE_ICON, 4);
    brush.StrokeLine({{31, 20}, {31, 42}}, SERVICE_ICON.top, 4);
}
static void PaintScroll(const Brush & brush) {
    brush.FillRect({18, 14, 26, 34}, SERVICE_ICON, 2);
    brush.StrokeCircle({18, 48}, 4, SERVICE_ICON, 3);
}
static void PaintPlanks(const Brush & brush) {
    for (const f64 y : {16.0, 27.0, 38.0}) brush.FillRect({14, y, 34, 8}, SERVICE_ICON, 1);
}
static void PaintGem(const Brush & brush) {
    brush.FillPolygon({{31, 12}, {48, 28}, {31, 50}, {14, 28}}, SERVICE_ICON);
}
static void PaintShip(const Brush & brush) {
    brush.FillPolygon({{10, 38}, {52, 38}, {44, 48}, {18, 48}}, SERVICE_ICON);
    brush.FillPolygon({{30, 12}, {46, 34}, {30, 34}}, SERVICE_ICON);
}
static void PaintGoblet(const Brush & brush) {
    brush.FillRect({20, 14, 22, 18}, SERVICE_ICON, 8);
    brush.FillRect({28, 30, 6, 14}, SERVICE_ICON);
    brush.FillRect({20, 44, 22, 5}, SERVICE_ICON, 1);
}
static void PaintSeal(const Brush & brush) {
    brush.FillCircle({31, 31}, 16, SERVICE_ICON);
    brush.StrokeCircle({31, 31}, 9, Hex(SEAL_BACKGROUND), 2);
}
static void PaintHorn(const Brush & brush) {
    brush.FillPolygon({{14, 26}, {40, 14}, {40, 48}, {14, 36}}, SERVICE_ICON);
    brush.FillRect({42, 26, 8, 10}, SERVICE_ICON, 2);
}
static void PaintStar(const Brush & brush) {
    brush.StrokeLine(
        {{31, 12}, {36, 26}, {50, 26}, {39, 35}, {43, 49}, {31, 41}, {19, 49}, {23, 35}, {12, 26}, {26, 26}},
        SERVICE_ICON.top, 3, CLOSED_LINE);
}

static void PaintService(const Brush & brush, u32 cell) {
    static constexpr struct {
        void (*paintIcon)(const Brush & brush);
        u32 background;
    } SERVICES[] = {
        {PaintPurse, 0x8C6A2F},  {PaintChest, 0x6B4A28},  {PaintCrossedSwords, 0x9C3B2E},
        {PaintAnvil, 0x5C6670},  {PaintDrop, 0x9A4D8F},   {PaintRune, 0x3E5FA8},
        {PaintScroll, 0xA8823C}, {PaintPlanks, 0x5A7D3A}, {PaintGem, 0x3C7F58},
        {PaintShip, 0x2F6F86},   {PaintGoblet, 0xB07A1E}, {PaintSeal, SEAL_BACKGROUND},
        {PaintHorn, 0x7A3B5C},   {PaintStar, 0x4A4F9C},
    };
    const Color background = Hex(SERVICES[cell].background);
    brush.DrawPanel({2, 2, 59, 59},
                    {.face = {background, {background.r * 0.45f, background.g * 0.45f, background.b * 0.45f}},
                     .rim = GOLD_RIM,
                     .cornerRadius = 6});
    SERVICES[cell].paintIcon(brush);
}

// --- tiles for choosing an emblem

static void PaintEmblemTile(const Brush & brush, u32 cell) {
    constexpr f64 CORNER_RADIUS = 4;
    const Box tile = brush.Bounds().Inset(1);
    switch (cell) {
    case VN_EMBLEM_RIM: brush.StrokeRect(tile, DISABLED_RIM, CORNER_RADIUS, 2); break;
    case VN_EMBLEM_SELECTED:
        brush.InnerGlow(tile.Inset(2), GOLD, 12, CORNER_RADIUS);
        brush.StrokeRect(tile.Inset(2), GOLD_RIM, CORNER_RADIUS, 2);
        break;
    case VN_EMBLEM_BACKGROUND: brush.FillRect(tile, RAISED_FACE, CORNER_RADIUS); break;
    }
}

// --- arrows (first, previous, next, last) and a magnifying glass

static void PaintNavigationButton(const Brush & brush, u32 cell) {
    enum Icon : u32 {
        FIRST,
        PREVIOUS,
        NEXT,
        LAST,
        SEARCH
    };
    const f64 offsetY = cell % 2;  // a pressed button's icon moves down
    const u32 icon = cell / 2;
    const Color iconColor = Hex(0xFFF1CC);
    brush.DrawPanel(brush.Bounds(), {.face = offsetY ? PRESSED_FACE : RAISED_FACE, .rim = DISABLED_RIM});
    const auto paintChevron = [&](f64 x, f64 leftward) {
        brush.StrokeLine({{x + 2 * leftward, 5 + offsetY},
                          {x - 2 * leftward, 10 + offsetY},
                          {x + 2 * leftward, 15 + offsetY}},
                         iconColor, 2);
    };
    if (icon == SEARCH) {
        brush.StrokeCircle({9, 9 + offsetY}, 5, {iconColor, iconColor}, 2);
        brush.StrokeLine({{12, 12 + offsetY}, {16, 16 + offsetY}}, iconColor, 2.5);
        return;
    }
    const f64 leftward = icon < NEXT ? 1 : -1;
    if (icon == PREVIOUS || icon == NEXT) return paintChevron(10, leftward);
    paintChevron(7, leftward);
    paintChevron(13, leftward);
}

void ContentWriteAll() {
    SpriteWrite(VN_ART_UPGRADES, PaintUpgrade);
    SpriteWrite(VN_ART_GUILD_SERVICES, PaintService);
    SpriteWrite(VN_ART_EMBLEM_TILE, PaintEmblemTile);
    SpriteWrite(VN_ART_ARROWS, PaintNavigationButton);
}
