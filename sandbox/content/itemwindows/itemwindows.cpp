// Weapon slots, tabs of the storage, and small icons of materials.
#include "qv/ui/game/item/itemart.h"
#include "qv/ui/game/merchant/vnart.h"
#include "sandbox/builder/brush.h"
#include <algorithm>
#include <iterator>

namespace {

void PaintWeaponSlot(const Brush & brush, u32 isActive) {
    const Box box = brush.Bounds().Inset(1);
    if (isActive) {
        brush.InnerGlow(box, Fade(GOLD, 0.55f), 12, 6);
        brush.StrokeRect(box, GOLD_RIM, 6, 2);
        return;
    }
    brush.FillRect(box, OUTLINE, 6);
    brush.FillRect(box.Inset(1), {Hex(0x74808C), Hex(0x444E59)}, 6);  // light enough for dark wooden weapons
    brush.StrokeRect(box.Inset(1), BRONZE_RIM, 6);
    brush.InnerShadow(box.Inset(2), 8, 0.5, 5);
}

// A chest with one dot per number, or a symbol. Some cells are unused.
void PaintStorageTab(const Brush & brush, u32 cell) {
    constexpr Gradient TIMBER = {Hex(0xC99A5E), Hex(0x7D5427)}, STEEL = {Hex(0x8A8F97), Hex(0x4A4F57)};
    constexpr u32 MATERIALS_TAB = std::size(STORAGE_TAB_ICONS) - 1, TEMPORARY_TAB = MATERIALS_TAB - 1,
                  TABS_PER_SET = 8;
    const auto * const icon = std::ranges::find(STORAGE_TAB_ICONS, cell);
    const u32 tabIndex = static_cast<u32>(icon - STORAGE_TAB_ICONS);
    if (tabIndex == MATERIALS_TAB) {  // metal bars and timber
        brush.FillPolygon({{3, 16}, {9, 8}, {17, 8}, {11, 16}}, {Hex(0xB7C4D4), Hex(0x66788C)});
        brush.FillPolygon({{9, 22}, {15, 14}, {24, 14}, {18, 22}}, {Hex(0xFFE08A), Hex(0xB57B1C)});
        brush.FillRect({2, 17, 9, 6}, TIMBER, 1);
        return;
    }
    const Gradient & material = tabIndex == TEMPORARY_TAB ? STEEL : TIMBER;
    brush.FillRect({0, 4, 26, 19}, OUTLINE, 3);
    brush.FillRect({1, 5, 24, 7}, material, 3);
    brush.FillRect({1, 13, 24, 9}, material, 1);
    for (u32 i = 0; i < (tabIndex + 1) % TABS_PER_SET && tabIndex < TEMPORARY_TAB; ++i)
        brush.FillCircle({4.5 + 5.6 * (i % 4), i < 4 ? 15.5 : 19.5}, 1.5, {Hex(0xFFF1CC)});
    if (tabIndex == TABS_PER_SET - 1) brush.FillRect({5, 15, 16, 4}, GOLD_RIM, 1);
    if (tabIndex >= TABS_PER_SET && tabIndex < TEMPORARY_TAB) brush.StrokeRect({1, 5, 24, 17}, GOLD_RIM, 3);
}

// A brush with shades of a material's colour.
class MaterialBrush : public Brush {
public:
    MaterialBrush(const Brush & brush, const Color & materialColor)
        : Brush(brush), color(materialColor), light(Mix(color, WHITE, 0.5f)),
          dark{color.r * 0.5f, color.g * 0.5f, color.b * 0.5f},
          face(Mix(color, WHITE, 0.15f), Mix(color, dark, 0.7f)) {}

    // filled, with a dark rim
    void DrawPolygon(std::initializer_list<Point> corners) const {
        StrokeLine(corners, RIM, 2, CLOSED_LINE);
        FillPolygon(corners, face);
    }
    void DrawRect(const Box & box, f64 cornerRadius = 0) const {
        FillRect(box.Inset(-1), RIM, cornerRadius + 1);
        FillRect(box, face, cornerRadius);
    }
    void DrawCircle(const Point & centre, f64 radius) const {
        FillCircle(centre, radius + 1, RIM);
        FillCircle(centre, radius, face);
    }

    static constexpr Color RIM = {0.06f, 0.05f, 0.04f};
    Color color, light, dark;
    Gradient face;
};

void PaintBar(const MaterialBrush & brush) {
    brush.DrawPolygon({{4, 5}, {11, 5}, {14, 12}, {1, 12}});
    brush.FillPolygon({{4, 5}, {11, 5}, {11.7, 7}, {3.3, 7}}, brush.light);
}
void PaintRoll(const MaterialBrush & brush) {
    brush.DrawRect({1, 4, 12, 7}, 3);
    brush.FillCircle({4, 7.5}, 3, brush.light);
    brush.StrokeCircle({4, 7.5}, 2, brush.dark, 1);
}
void PaintBoards(const MaterialBrush & brush) {
    for (const f64 y : {2.0, 6.5, 11.0}) {
        brush.DrawRect({1, y, 13, 2.5});
        brush.FillRect({11.5, y, 2.5, 2.5}, brush.light);
    }
}
void PaintSpool(const MaterialBrush & brush) {
    brush.DrawRect({3, 1, 9, 2}), brush.DrawRect({3, 12, 9, 2}), brush.DrawRect({4.5, 4, 6, 7}, 1);
    for (const f64 y : {5.0, 7.0, 9.0}) brush.StrokeLine({{4, y + 1}, {11, y}}, brush.light, 1);
}
void PaintPelt(const MaterialBrush & brush) {
    brush.DrawPolygon({{2, 2},
                       {5, 3},
                       {7.5, 1},
                       {10, 3},
                       {13, 2},
                       {11.5, 7},
                       {14, 13},
                       {10, 11},
                       {7.5, 14},
                       {5, 11},
                       {1, 13},
                       {3.5, 7}});
}
void PaintBone(const MaterialBrush & brush) {
    brush.StrokeLine({{4, 11}, {11, 4}}, MaterialBrush::RIM, 5);
    for (const Point & end : {Point{2.5, 10}, {5, 12.5}, {10, 2.5}, {12.5, 5}}) brush.DrawCircle(end, 1.7);
    brush.StrokeLine({{4, 11}, {11, 4}}, brush.color, 3);
}
void PaintHorn(const MaterialBrush & brush) {
    brush.DrawPolygon({{1, 4}, {5, 2}, {7, 7}, {13.5, 13}, {7, 12.5}, {2.5, 9}});
}
void PaintShell(const MaterialBrush & brush) {
    brush.DrawPolygon({{7.5, 14}, {1, 7}, {3, 3}, {7.5, 1}, {12, 3}, {14, 7}});
    for (const f64 x : {3.0, 7.5, 12.0}) brush.StrokeLine({{7.5, 13}, {x, 4}}, brush.dark, 1);
}
void PaintFeather(const MaterialBrush & brush) {
    brush.DrawPolygon({{14, 1}, {7, 3}, {3, 8}, {4, 11}, {8, 11}, {12, 7}});
    brush.StrokeLine({{1, 14}, {12, 3}}, brush.dark, 1);
}
void PaintBlock(const MaterialBrush & brush) {
    brush.DrawRect({2, 5, 11, 8}, 1);
    brush.FillRect({2, 5, 11, 2.5}, brush.light, 1);
}
void PaintDrop(const MaterialBrush & brush) {
    brush.DrawPolygon({{7.5, 1}, {11, 7}, {11.5, 10.5}, {9.5, 13.5}, {5.5, 13.5}, {3.5, 10.5}, {4, 7}});
    brush.FillCircle({6, 10}, 1.2, brush.light);
}
void PaintLump(const MaterialBrush & brush) {
    brush.DrawPolygon({{2, 9}, {4, 4}, {9, 2.5}, {13, 6}, {13.5, 11}, {9, 13}, {4, 13}});
    brush.FillPolygon({{4.5, 5}, {8.5, 3.5}, {10, 6}, {6, 7.5}}, brush.light);
}
void PaintSlabs(const MaterialBrush & brush) {
    for (const f64 y : {9.5, 6.0, 2.5}) brush.DrawPolygon({{4, y}, {14, y}, {11, y + 3}, {1, y + 3}});
}
void PaintHeap(const MaterialBrush & brush) {
    brush.DrawPolygon({{1, 13}, {5, 6}, {7.5, 3}, {10, 6}, {14, 13}});
    for (const Point & grain : {Point{6, 9}, {9, 7}, {10, 11}}) brush.FillCircle(grain, 0.8, brush.dark);
}
void PaintPane(const MaterialBrush & brush) {
    brush.DrawRect({2, 2, 11, 11});
    brush.StrokeLine({{4, 9}, {9, 4}}, WHITE, 1.5);
}
void PaintReeds(const MaterialBrush & brush) {
    for (const f64 x : {3.0, 6.0, 9.0, 12.0}) brush.DrawRect({x - 1, 1 + x / 4, 2, 12 - x / 4});
    brush.FillRect({1, 7, 13, 2.5}, Hex(0x8A5A2C));
}
void PaintSheet(const MaterialBrush & brush) {
    brush.DrawRect({3, 1, 9, 13}, 1);
    for (const Point & mark : {Point{5, 4}, {8, 6.5}, {5.5, 9}, {9, 11}})
        brush.FillRect({mark.x, mark.y, 2, 1}, brush.color.r < 0.5f ? WHITE : brush.dark);
}
void PaintBottle(const MaterialBrush & brush) {
    brush.DrawRect({5.5, 1, 4, 4}), brush.DrawCircle({7.5, 9.5}, 4.2);
    brush.FillRect({5.5, 1, 4, 2}, Hex(0xA87B4C));
    brush.FillCircle({6, 8}, 1.2, brush.light);
}
void PaintCandle(const MaterialBrush & brush) {
    brush.DrawRect({5, 6, 5, 8}, 1);
    brush.FillPolygon({{7.5, 0}, {9.5, 4}, {7.5, 6}, {5.5, 4}}, Hex(0xFF9A20));
}
void PaintGem(const MaterialBrush & brush) {
    brush.DrawPolygon({{4, 3}, {11, 3}, {14, 7}, {7.5, 14}, {1, 7}});
    brush.FillPolygon({{4, 3}, {11, 3}, {9.5, 7}, {5.5, 7}}, brush.light);
}
void PaintBall(const MaterialBrush & brush) {
    brush.DrawCircle({7.5, 7.5}, 5.5);
    brush.FillCircle({5.5, 5.5}, 1.6, WHITE);
}
void PaintCrystal(const MaterialBrush & brush) {
    brush.DrawPolygon({{7.5, 0.5}, {11, 5}, {9.5, 14}, {5.5, 14}, {4, 5}});
    brush.FillPolygon({{7.5, 1}, {7.5, 14}, {5.5, 14}, {4, 5}}, brush.light);
}
void PaintWings(const MaterialBrush & brush) {
    brush.DrawPolygon({{2, 13}, {5, 5}, {11, 1}, {13, 3}, {9, 9}});
    brush.StrokeLine({{2, 13}, {11.5, 2.5}}, brush.dark, 1);
}
void PaintCoin(const MaterialBrush & brush) {
    brush.DrawCircle({7.5, 7.5}, 5.8);
    brush.StrokeCircle({7.5, 7.5}, 4.2, brush.light, 1);
    brush.FillRect({6.5, 5, 2, 5}, brush.dark);
}

constexpr struct {
    void (*paint)(const MaterialBrush & brush);
    u32 color;
} MATERIALS[] = {
    // by material id
    {PaintBar, 0x9AA0A8},      // iron
    {PaintRoll, 0xC9B48C},     // cloth
    {PaintBoards, 0xA06C38},   // planks
    {PaintBoards, 0xE3BE7C},   // pine
    {PaintBar, 0xC4DAF2},      // steel
    {PaintSpool, 0xE07A3A},    // copper wire
    {PaintPelt, 0xB08A5E},     // hide
    {PaintPelt, 0x7A4420},     // leather
    {PaintRoll, 0x8E8C96},     // wool
    {PaintRoll, 0xF0EAD8},     // linen
    {PaintRoll, 0xB04A86},     // silk
    {PaintBone, 0xEFE6CC},     // bone
    {PaintHorn, 0xC0A070},     // horn
    {PaintShell, 0xF0B8A0},    // shell
    {PaintFeather, 0xDDE4EC},  // feather
    {PaintBlock, 0xF0CE62},    // wax
    {PaintDrop, 0xD8801E},     // resin
    {PaintLump, 0xB4684A},     // clay
    {PaintSlabs, 0x66727E},    // slate
    {PaintHeap, 0xF4F4F6},     // salt
    {PaintPane, 0xA8D8E4},     // glass
    {PaintReeds, 0x9AA848},    // reeds
    {PaintSheet, 0xEAD8A8},    // parchment
    {PaintBottle, 0x2A2C48},   // ink
    {PaintCandle, 0xF0D890},   // candle
    {PaintLump, 0x4E3A28},     // peat
    {PaintGem, 0xF29A20},      // amber
    {PaintGem, 0xC02038},      // garnet
    {PaintGem, 0x3A3A46},      // jet
    {PaintGem, 0xC8D4F4},      // moonstone
    {PaintBall, 0xF4ECEC},     // pearl
    {PaintSpool, 0xF4CC48},    // gold thread
    {PaintCrystal, 0x8ED8F8},  // ice
    {PaintLump, 0x56627C},     // lodestone
    {PaintBar, 0x62586E},      // meteor iron
    {PaintBoards, 0x8A3422},   // heartwood
    {PaintWings, 0x9CE0D4},    // dragonfly wing
    {PaintCoin, 0xD8A83C},     // coin
    {PaintSheet, 0x30487E},    // star chart
    {PaintBar, 0xC89048},      // bell metal
    {PaintBottle, 0xC8D0DA},   // quicksilver
};
static_assert(std::size(MATERIALS) == ITEM_ELEMENTS);

void PaintMaterial(const Brush & brush, u32 material) {
    MATERIALS[material].paint(MaterialBrush(brush, Hex(MATERIALS[material].color)));
}

}  // namespace

void ContentWriteAll() {
    SpriteWrite(ITEM_ART_WEAPONS, PaintWeaponSlot);
    SpriteWrite(ITEM_ART_TABS, PaintStorageTab);
    SpriteWrite(ITEM_ART_MATERIALS, PaintMaterial);
    SpriteWrite(VN_ART_MATERIALS, [](const Brush & brush, u32 cell) {
        PaintMaterial(brush, VnGetElementCell(cell));  // the order is its own inverse
    });
    SpriteWrite(ITEM_ART_SALVAGE, [](const Brush & brush, u32) {  // metal, timber and a stone
        brush.FillPolygon({{6, 46}, {18, 26}, {40, 26}, {30, 46}}, {Hex(0xB7C4D4), Hex(0x66788C)});
        brush.FillRect({28, 36, 30, 8}, {Hex(0xC99A5E), Hex(0x7D5427)}, 2);
        brush.FillRect({22, 46, 32, 8}, {Hex(0xB58A50), Hex(0x6D451F)}, 2);
        brush.FillCircle({16, 50}, 8, {Hex(0xD8CFC0), Hex(0x8A7C66)});
    });
}
