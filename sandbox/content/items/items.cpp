// Icons of items that are never equipped: bags, food, materials, tools. Dyeable parts are painted separately, in red.
#include "qv/composite/cps.h"
#include "sandbox/builder/brush.h"
#include "sandbox/content/items/files.h"
#include <cmath>

namespace {

constexpr u32 ICON_SIDE = 64;

constexpr Gradient LEATHER = {Hex(0xA87B4C), Hex(0x5E3D20)}, LEATHER_DARK = {Hex(0x7A5530), Hex(0x3E2713)},
                   STEEL = {Hex(0xD9E0E8), Hex(0x7C8793)},
                   GLASS = {Hex(0xCFE3EC, 0.75f), Hex(0x6F93A6, 0.75f)},
                   TIMBER = {Hex(0xC99A5E), Hex(0x7D5427)}, LINEN = {Hex(0xF2E7D0), Hex(0xB9A98A)},
                   CRUST = {Hex(0xE0A95A), Hex(0x8F5420)}, DYE_MASK = {Hex(0xFF5040), Hex(0x8C1208)};

void PaintBag(const Brush & brush, const Gradient & fill, f64 width, f64 top) {
    const f64 x = 26 - width / 2;
    brush.Shadow({x, top + 6, width, 52 - top}, 4, 0.4, 8);
    brush.FillRect({x, top + 6, width, 50 - top}, fill, 9);
    brush.StrokeRect({x, top + 6, width, 50 - top}, LEATHER_DARK, 9, 2);
    brush.FillRect({x - 1, top, width + 2, 16}, LEATHER_DARK, 6);
    brush.FillCircle({26, top + 17}, 3.4, GOLD_RIM);
}

void PaintIcon(const Brush & brush, u32 iconId) {
    switch (iconId) {
    case ITEM_ICON_BACKPACK:
        brush.FillRect({14, 4, 24, 12}, LEATHER_DARK, 6);
        PaintBag(brush, LEATHER, 40, 10);
        brush.FillRect({13, 38, 26, 16}, LEATHER_DARK, 4);
        break;
    case ITEM_ICON_BELT_POUCH:
        brush.FillRect({4, 14, 44, 6}, LEATHER_DARK, 2);
        PaintBag(brush, LEATHER, 28, 18);
        break;
    case ITEM_ICON_BAG: PaintBag(brush, LINEN, 36, 12); break;
    case ITEM_ICON_DYE:
        brush.FillRect({21, 8, 10, 16}, GLASS, 2);
        brush.FillRect({20, 5, 12, 6}, TIMBER, 2);
        brush.FillCircle({26, 38}, 17, GLASS);
        brush.FillCircle({26, 41}, 13.5, {Hex(0xC9C9C9), Hex(0x8A8A8A)});
        brush.FillGlow({20, 32}, 7, Hex(0xFFFFFF, 0.6f));
        break;
    case ITEM_ICON_POTION:  // its shape is recognisable without colours, and at a glance
        brush.FillRect({20, 2, 12, 8}, TIMBER, 2);
        brush.FillRect({21, 8, 10, 12}, GLASS, 2);
        brush.FillRect({12, 17, 28, 38}, {Hex(0x7BE07A), Hex(0x1F6E33)}, 6);
        brush.FillRect({22, 24, 8, 24}, LINEN, 1);
        brush.FillRect({14, 32, 24, 8}, LINEN, 1);
        break;
    case ITEM_ICON_FIRE_POT:
        brush.FillGlow({26, 17}, 17, Hex(0xFFB040, 0.7f));
        brush.FillPolygon({{17, 24}, {15, 13}, {22, 17}, {26, 2}, {31, 15}, {37, 10}, {35, 24}},
                          {Hex(0xFFE070), Hex(0xF0601A)});
        brush.FillCircle({26, 40}, 16, {Hex(0xC06A3C), Hex(0x5E2A14)});
        brush.FillRect({14, 22, 24, 7}, {Hex(0xD98A56), Hex(0x7A3A1E)}, 3);
        break;
    case ITEM_ICON_LINING:  // quilted cloth
        brush.FillRect({7, 10, 38, 42}, LINEN, 6);
        brush.StrokeRect({7, 10, 38, 42}, {Hex(0x8C7C60)}, 6, 2);
        for (const f64 x : {10.0, 22.0}) {
            brush.StrokeLine({{x, 14}, {x + 20, 48}}, Hex(0x8C7C60), 1.5);
            brush.StrokeLine({{x + 20, 14}, {x, 48}}, Hex(0x8C7C60), 1.5);
        }
        break;
    case ITEM_ICON_BREAD:
        brush.FillRect({5, 22, 42, 24}, CRUST, 11);
        for (const f64 x : {14.0, 24.0, 34.0}) brush.StrokeLine({{x, 26}, {x + 5, 38}}, Hex(0xF7D9A0), 3);
        break;
    case ITEM_ICON_IRON:
        for (const Point & position : {Point{8, 34}, {24, 34}, {16, 18}})
            brush.FillPolygon({{position.x, position.y + 14},
                               {position.x + 4, position.y},
                               {position.x + 18, position.y},
                               {position.x + 22, position.y + 14}},
                              STEEL);
        break;
    case ITEM_ICON_CLOTH:
        for (const f64 y : {38.0, 28.0, 18.0}) {
            brush.FillRect({7, y, 38, 11}, LINEN, 5);
            brush.StrokeRect({7, y, 38, 11}, {Hex(0x8C7C60)}, 5, 1);
        }
        break;
    case ITEM_ICON_WOOD:
        for (const Point & position : {Point{6, 38}, {6, 26}, {6, 14}}) {
            brush.FillRect({position.x, position.y, 40, 11}, TIMBER, 4);
            brush.FillCircle({position.x + 36, position.y + 5.5}, 4.6, {Hex(0xE9C68F), Hex(0xB98345)});
        }
        break;
    case ITEM_ICON_STEEL:
        for (const Point & position : {Point{4, 40}, {10, 26}, {16, 12}})
            brush.FillPolygon({{position.x, position.y + 11},
                               {position.x + 6, position.y},
                               {position.x + 32, position.y},
                               {position.x + 26, position.y + 11}},
                              {Hex(0xB9D2EE), Hex(0x3F5E80)});
        break;
    case ITEM_ICON_GLASS:
        for (const Point & position : {Point{16, 6}, {6, 16}}) {
            brush.FillRect({position.x, position.y, 30, 36}, GLASS, 1);
            brush.StrokeRect({position.x, position.y, 30, 36}, {Hex(0xEAF6FB)}, 1, 1.5);
            brush.StrokeLine({{position.x + 6, position.y + 20}, {position.x + 20, position.y + 6}},
                             Hex(0xFFFFFF, 0.7f), 2);
        }
        break;
    case ITEM_ICON_CANDLE:
        brush.FillGlow({26, 12}, 13, Hex(0xFFC050, 0.6f));
        brush.FillPolygon({{26, 3}, {30, 12}, {26, 17}, {22, 12}}, {Hex(0xFFE070), Hex(0xF0801A)});
        brush.StrokeLine({{26, 15}, {26, 21}}, Hex(0x3A2A1A), 2);
        brush.FillRect({19, 20, 14, 32}, {Hex(0xF3D78C), Hex(0xB98A3A)}, 2);
        brush.FillRect({10, 50, 32, 6}, LEATHER_DARK, 3);
        break;
    case ITEM_ICON_AMBER:
        brush.FillGlow({26, 32}, 24, Hex(0xFFA030, 0.4f));
        brush.FillPolygon({{20, 10}, {36, 14}, {45, 32}, {34, 50}, {14, 48}, {7, 28}},
                          {Hex(0xFFC24A), Hex(0xA8480A)});
        brush.FillGlow({20, 24}, 9, Hex(0xFFF4C0, 0.8f));
        brush.StrokeLine({{25, 38}, {31, 30}}, Hex(0x4A2208), 2.5);
        brush.StrokeLine({{24, 31}, {32, 37}}, Hex(0x4A2208), 1);
        break;
    case ITEM_ICON_SCROLL:
        brush.FillRect({10, 10, 32, 42}, LINEN, 1);
        for (const f64 y : {20.0, 26.0, 32.0, 38.0}) brush.StrokeLine({{15, y}, {37, y}}, Hex(0x8C7C60), 1.5);
        for (const f64 y : {5.0, 47.0}) {
            brush.FillRect({4, y + 2, 44, 5}, TIMBER, 2);
            brush.FillRect({9, y, 34, 9}, LINEN, 4);
            brush.StrokeRect({9, y, 34, 9}, {Hex(0x8C7C60)}, 4, 1);
        }
        break;
    case ITEM_ICON_BOTTLED_SHIP:
        brush.FillRect({2, 27, 8, 9}, TIMBER, 2);
        brush.FillRect({8, 26, 10, 11}, GLASS, 2);
        brush.FillPolygon({{22, 37}, {42, 37}, {38, 43}, {26, 43}}, LEATHER_DARK);
        brush.StrokeLine({{32, 37}, {32, 20}}, Hex(0x5E3D20), 1.5);
        brush.FillPolygon({{33, 21}, {41, 34}, {33, 34}}, LINEN);
        brush.FillPolygon({{31, 23}, {31, 34}, {24, 34}}, LINEN);
        brush.FillRect({15, 15, 35, 33}, {Hex(0xCFE3EC, 0.35f), Hex(0x6F93A6, 0.45f)}, 12);
        brush.StrokeRect({15, 15, 35, 33}, {Hex(0xDFF0F7)}, 12, 1.5);
        break;
    case ITEM_ICON_WHALE_TOOTH:
        brush.FillPolygon({{14, 52}, {12, 30}, {20, 12}, {38, 4}, {32, 22}, {34, 40}, {32, 52}},
                          {Hex(0xF7F0DE), Hex(0xB5A582)});
        brush.StrokeLine({{17, 40}, {22, 34}, {27, 40}}, Hex(0x4A5A70), 1.5);  // an engraved gull
        brush.StrokeLine({{14, 48}, {32, 48}}, Hex(0x8C7C60), 2);
        break;
    case ITEM_ICON_MUSIC_BOX:
        brush.FillPolygon({{8, 26}, {13, 8}, {44, 8}, {44, 26}}, LEATHER_DARK);
        brush.FillRect({6, 26, 40, 26}, TIMBER, 3);
        brush.StrokeRect({6, 26, 40, 26}, GOLD_RIM, 3, 2);
        brush.StrokeLine({{46, 40}, {50, 40}, {50, 32}}, Hex(0xC9A040), 2.5);
        brush.FillCircle({26, 39}, 6, GOLD_RIM);
        break;
    case ITEM_ICON_SALVAGE_KIT:
        brush.StrokeLine({{12, 52}, {34, 20}}, Hex(0x7D5427), 6);
        brush.FillPolygon({{24, 10}, {44, 22}, {39, 30}, {20, 18}}, STEEL);
        brush.StrokeLine({{40, 52}, {18, 24}}, Hex(0x9AA5B0), 4);
        break;
    case ITEM_ICON_TOME:
        brush.FillRect({9, 6, 34, 50}, {Hex(0x7A5CB5), Hex(0x33235A)}, 4);
        brush.FillRect({14, 48, 29, 6}, LINEN, 1);
        brush.StrokeRect({9, 6, 34, 50}, GOLD_RIM, 4, 2);
        brush.StrokeCircle({27, 27}, 9, GOLD_RIM, 2.5);
        brush.FillCircle({27, 27}, 4, GOLD_RIM);
        break;
    case ITEM_ICON_HILT:
        brush.FillRect({22, 24, 8, 26}, LEATHER_DARK, 2);
        brush.FillRect({8, 18, 36, 7}, GOLD_RIM, 3);
        brush.FillCircle({26, 53}, 5, {Hex(0x7FB7F0), Hex(0x1E4D8C)});
        break;
    case ITEM_ICON_KEY:
        brush.StrokeCircle({26, 16}, 9, GOLD_RIM, 4);
        brush.FillRect({24, 24, 4.5, 30}, GOLD_RIM, 1);
        brush.FillRect({28, 42, 9, 4}, GOLD_RIM, 1);
        brush.FillRect({28, 49, 7, 4}, GOLD_RIM, 1);
        break;
    case ITEM_ICON_RUNE:
        brush.Shadow({10, 8, 32, 46}, 4, 0.4, 14);
        brush.FillRect({10, 8, 32, 46}, {Hex(0x6E7A86), Hex(0x2E353D)}, 14);
        brush.FillGlow({26, 31}, 15, Hex(0x6FD8FF, 0.7f));
        brush.StrokeLine({{26, 44}, {26, 18}, {35, 27}}, Hex(0xD8F6FF), 3);
        brush.StrokeLine({{26, 30}, {17, 21}}, Hex(0xD8F6FF), 3);
        break;
    }
}

}  // namespace

void ContentWriteAll() {
    for (u32 iconId = ITEM_ICON_BACKPACK; iconId < ITEM_ICON_TERM; ++iconId) {
        // left half: the icon; right half: the areas that take on the item's dye colour
        Canvas canvas(2 * ICON_SIDE, ICON_SIDE);
        PaintIcon(Brush(canvas, {0, 0, ICON_SIDE, ICON_SIDE}), iconId);
        cairo_translate(canvas, ICON_SIDE, 0);
        const Brush dyedBrush(canvas, {0, 0, ICON_SIDE, ICON_SIDE});
        if (iconId == ITEM_ICON_DYE) {
            dyedBrush.FillCircle({26, 41}, 13.5, DYE_MASK);
            dyedBrush.FillGlow({20, 34}, 6, Hex(0xFFB0A0, 0.6f));
        }
        const TArray<u8> file = ImageEncode(canvas, IMAGE_SINGLE_LEVEL);
        ContentWriteStream(iconId, CPS_ICON_STREAM, file.Data(), file.Count());
    }
}
