// The inventory: empty slots with the shape of the item that fits, coins, the trash, and cursors for using an item on
// another.
#include "qv/ui/game/inventory/invart.h"
#include "qv/ui/game/inventory/invslot.h"
#include "sandbox/builder/brush.h"
#include <cmath>

namespace {

constexpr Color ENGRAVED = Hex(0x6E7785, 0.55f);
constexpr Gradient STEEL = {Hex(0xD9E0E8), Hex(0x7C8793)}, TIMBER = {Hex(0xC99A5E), Hex(0x7D5427)};

void PaintBag(const Brush & brush, f64 width) {
    brush.FillRect({26 - width / 2, 24, width, 28}, ENGRAVED, 7);
    brush.FillRect({26 - width / 2 + 5, 15, width - 10, 12}, ENGRAVED, 5);
}
void PaintCape(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{18, 12}, {34, 12}, {42, 50}, {34, 46}, {26, 52}, {18, 46}, {10, 50}}, fill);
}

void PaintSlotIcon(const Brush & brush, u32 kind) {
    const Gradient & fill = ENGRAVED;
    switch (kind) {
    case INV_SLOT_HEAD:
    case INV_SLOT_COSTUME_HEAD:
        brush.FillRect({13, 16, 26, 30}, fill, 12);
        brush.FillRect({17, 30, 18, 5}, Hex(0x15181D), 1);
        brush.FillRect({24, 30, 4, 16}, Hex(0x15181D), 1);
        break;
    case INV_SLOT_CHEST:
    case INV_SLOT_COSTUME:
        brush.FillPolygon({{12, 14},
                           {20, 14},
                           {26, 19},
                           {32, 14},
                           {40, 14},
                           {46, 24},
                           {39, 30},
                           {38, 52},
                           {14, 52},
                           {13, 30},
                           {6, 24}},
                          fill);
        break;
    case INV_SLOT_HANDS:
        brush.FillRect({15, 28, 20, 22}, fill, 5);
        for (const f64 x : {15.0, 20.5, 26.0, 31.0}) brush.FillRect({x, 14, 4.5, 20}, fill, 2);
        brush.StrokeLine({{35, 42}, {41, 31}}, ENGRAVED, 5);
        break;
    case INV_SLOT_LEGS:
        brush.FillPolygon({{14, 12}, {38, 12}, {41, 52}, {30, 52}, {26, 26}, {22, 52}, {11, 52}}, fill);
        break;
    case INV_SLOT_FEET:
        brush.FillPolygon({{17, 12}, {30, 12}, {30, 38}, {43, 44}, {43, 51}, {15, 51}}, fill);
        break;
    case INV_SLOT_MAIN_HAND:
        brush.FillPolygon({{38, 10}, {41, 13}, {22, 40}, {16, 34}}, fill);
        brush.StrokeLine({{11, 32}, {25, 45}}, ENGRAVED, 4);
        brush.StrokeLine({{17, 40}, {10, 50}}, ENGRAVED, 5);
        break;
    case INV_SLOT_OFF_HAND:
        brush.FillPolygon({{10, 16}, {26, 11}, {42, 16}, {40, 36}, {26, 53}, {12, 36}}, fill);
        brush.StrokeLine({{26, 16}, {26, 46}}, Hex(0x15181D), 2);
        brush.StrokeLine({{14, 28}, {38, 28}}, Hex(0x15181D), 2);
        break;
    case INV_SLOT_BACKPACK:
    case INV_SLOT_BAG:
    case INV_SLOT_POUCH: PaintBag(brush, kind == INV_SLOT_POUCH ? 22 : 32); break;
    case INV_SLOT_CAPE:
        PaintCape(brush, {Hex(0xB3362E), Hex(0x5E1712)});
        brush.FillCircle({26, 29}, 5, GOLD_RIM);
        break;
    case INV_SLOT_NO_CAPE: PaintCape(brush, ENGRAVED); break;
    }
}

void PaintFemaleSlotIcon(const Brush & brush, u32 kind) {
    const Gradient & fill = ENGRAVED;
    switch (kind) {
    case INV_SLOT_HEAD:
    case INV_SLOT_COSTUME_HEAD:  // a hood
        brush.FillRect({13, 14, 26, 30}, fill, 13);
        brush.FillPolygon({{15, 44}, {37, 44}, {42, 52}, {10, 52}}, fill);
        brush.FillRect({19, 23, 14, 18}, Hex(0x15181D), 7);
        break;
    case INV_SLOT_CHEST:  // a bodice
        brush.FillPolygon({{11, 15},
                           {20, 13},
                           {22, 20},
                           {30, 20},
                           {32, 13},
                           {41, 15},
                           {44, 24},
                           {37, 28},
                           {33, 36},
                           {37, 52},
                           {15, 52},
                           {19, 36},
                           {15, 28},
                           {8, 24}},
                          fill);
        break;
    case INV_SLOT_COSTUME:  // a dress
        brush.FillPolygon({{17, 11},
                           {21, 11},
                           {26, 17},
                           {31, 11},
                           {35, 11},
                           {35, 22},
                           {31, 29},
                           {43, 53},
                           {9, 53},
                           {21, 29},
                           {17, 22}},
                          fill);
        break;
    case INV_SLOT_FEET:  // a boot with a heel
        brush.FillPolygon(
            {{17, 10}, {30, 10}, {28, 34}, {42, 47}, {42, 51}, {32, 51}, {23, 44}, {22, 51}, {17, 51}}, fill);
        break;
    default: PaintSlotIcon(brush, kind);
    }
}

void WriteSlots(const SkinArt & art, void (*paintIcon)(const Brush & brush, u32 kind)) {
    SpriteWrite(art, [=](const Brush & brush, u32 kind) {
        constexpr Gradient EMPTY = {Hex(0x22262D), Hex(0x15181D)}, SELECTED = {Hex(0x6A5730), Hex(0x3A2E17)},
                           EQUIPPED = {Hex(0x34424F), Hex(0x1D262F)};
        const Gradient & face = kind == INV_SLOT_OPEN_BAG   ? SELECTED
                                : kind == INV_SLOT_EQUIPPED ? EQUIPPED
                                                            : EMPTY;
        brush.FillRect(brush.Bounds(), OUTLINE, 3);
        brush.FillRect(brush.Bounds().Inset(1), face, 3);
        brush.InnerShadow(brush.Bounds().Inset(1), 6, 0.55, 3);
        paintIcon(brush, kind);
    });
}

// A background for the character figure.
void WriteFigureBackground(const SkinArt & art, const Color & color) {
    SpriteWrite(art, [&](const Brush & brush, u32) {
        brush.FillRect(brush.Bounds(), {Hex(0x14181E), Hex(0x0C0F14)}, 4);
        brush.FillGlow({128, 128}, 150, Fade(color, 0.8f));
    });
}

// An eye, and where the piece of equipment is visible: always, outside of towns, in towns, never.
void PaintVisibility(const Brush & brush, u32 cell) {
    enum Visibility : u32 {
        EVERYWHERE,
        OUTSIDE_TOWNS,
        IN_TOWNS,
        NOWHERE
    };
    const u32 visibility = cell / 2;
    const bool isMenuOpen = cell % 2;
    const Color color = isMenuOpen ? GOLD : Hex(0xE9DCC0);
    const f64 y = visibility == OUTSIDE_TOWNS || visibility == IN_TOWNS ? 9 : 12;  // centre of an eye
    brush.FillPolygon({{3, y}, {8, y - 4}, {16, y - 4}, {21, y}, {16, y + 4}, {8, y + 4}}, color);
    brush.FillCircle({12, y}, 3, Hex(0x1B2733));
    if (visibility == OUTSIDE_TOWNS)  // hills
        brush.FillPolygon({{2, 21}, {8, 14.5}, {12, 18}, {16, 15}, {22, 21}}, GREEN);
    if (visibility == IN_TOWNS)  // houses
        brush.FillPolygon({{4, 21}, {4, 18}, {9, 14.5}, {13, 18}, {17, 15}, {21, 18}, {21, 21}}, ORANGE);
    if (visibility == NOWHERE) brush.StrokeLine({{4, 20}, {20, 4}}, RED, 3);
}

void PaintArrow(const Brush & brush) {
    brush.FillPolygon({{0, 0}, {11, 11}, {4.8, 11.4}, {0, 16}}, OUTLINE);
    brush.FillPolygon({{1.2, 3}, {8, 9.8}, {4, 10}, {1.2, 13}}, ICON_GOLD);
}
void PaintHammer(const Brush & brush, const Gradient & head) {
    brush.StrokeLine({{14, 29}, {24, 14}}, Hex(0x7D5427), 4);
    brush.FillPolygon({{15, 9}, {20, 5}, {31, 14}, {27, 20}}, head);
}

void WriteCursors() {
    SpriteWrite(INV_CURSOR_USE, [](const Brush & brush, u32) { PaintArrow(brush); });
    SpriteWrite(INV_CURSOR_SALVAGE,
                [](const Brush & brush, u32) { PaintArrow(brush), PaintHammer(brush, STEEL); });
    SpriteWrite(INV_CURSOR_SALVAGE_PARTS,
                [](const Brush & brush, u32) { PaintArrow(brush), PaintHammer(brush, GOLD_RIM); });
    SpriteWrite(INV_CURSOR_UPGRADE, [](const Brush & brush, u32) {  // a gem
        brush.FillCircle({21, 21}, 9, GOLD_RIM);
        brush.FillCircle({21, 21}, 5.5, {Hex(0x4F9BE0), Hex(0x1D3F73)});
    });
    SpriteWrite(INV_CURSOR_DYE, [](const Brush & brush, u32) {  // a bottle
        brush.FillRect({18, 10, 6, 8}, STEEL, 1);
        brush.FillCircle({21, 23}, 7.5, {Hex(0xFF5040), Hex(0x8C1208)});
    });
    SpriteWrite(INV_CURSOR_KIT, [](const Brush & brush, u32) {  // a box with a lock
        brush.FillRect({12, 15, 18, 14}, TIMBER, 2);
        brush.StrokeRect({12, 15, 18, 14}, {Hex(0x3E2713)}, 2);
        brush.FillCircle({21, 22}, 2.5, GOLD_RIM);
    });
}

}  // namespace

void ContentWriteAll() {
    WriteSlots(INV_ART_SLOTS, PaintSlotIcon);
    WriteSlots(INV_ART_SLOTS_FEMALE, PaintFemaleSlotIcon);
    WriteCursors();
    WriteFigureBackground(INV_ART_SELF, Hex(0x7A5A34));
    WriteFigureBackground(INV_ART_HERO, Hex(0x35587A));
    SpriteWrite(INV_ART_VISIBILITY, PaintVisibility);
    SpriteWrite(INV_ART_COINS, [](const Brush & brush, u32 isGold) {
        constexpr Gradient PLATINUM = {Hex(0xF2F6FA), Hex(0x8593A3)}, GOLDEN = {Hex(0xFFE08A), Hex(0xB57B1C)};
        const Gradient & face = isGold ? GOLDEN : PLATINUM;
        brush.FillCircle({16, 17}, 11.5, OUTLINE);
        brush.FillCircle({16, 16}, 11, face);
        brush.StrokeCircle({16, 16}, 8.5, {Hex(0x000000, 0.35f)}, 1.5);
        brush.FillPolygon({{16, 10}, {19, 16}, {16, 22}, {13, 16}}, {Hex(0x000000, 0.4f)});
    });
    SpriteWrite(INV_ART_TRASH, [](const Brush & brush, u32) {
        brush.FillPolygon({{6, 10}, {26, 10}, {23, 30}, {9, 30}}, {Hex(0x6E7785), Hex(0x343A43)});
        for (const f64 x : {12.0, 16.0, 20.0}) brush.StrokeLine({{x, 13}, {x, 27}}, OUTLINE, 1.5);
        brush.FillRect({4, 6, 24, 5}, DISABLED_RIM, 2);
        brush.FillRect({13, 3, 6, 4}, DISABLED_RIM, 1);
    });
}
