// Merchants: buttons for bags, and emblems of professions. The materials are in the topic itemwindows.
#include "qv/const/constchar.h"
#include "qv/ui/game/merchant/vnart.h"
#include "sandbox/builder/brush.h"

static void PaintSkillPoint(const Brush & brush, u32) {
    brush.FillGlow({7.5, 7.5}, 7.5, Fade(GOLD, 0.7f));
    brush.FillPolygon(
        {{7.5, 0.5}, {9.5, 5.5}, {14.5, 7.5}, {9.5, 9.5}, {7.5, 14.5}, {5.5, 9.5}, {0.5, 7.5}, {5.5, 5.5}},
        OUTLINE);
    brush.FillPolygon({{7.5, 2.5}, {9, 6}, {12.5, 7.5}, {9, 9}, {7.5, 12.5}, {6, 9}, {2.5, 7.5}, {6, 6}},
                      ICON_GOLD);
}

// --- bags

static void PaintBag(const Brush & brush, u32 cell) {
    constexpr u32 STATES = 4, BACKPACK = 0, BELT_POUCH = 1, EQUIPMENT = 4;
    const u32 bag = cell / STATES, state = cell % STATES;
    const bool isSelected = state >= 2, isPressed = state % 2;
    brush.DrawPanel({1, 1, 29, 29}, {.face = isPressed ? PRESSED_FACE : RAISED_FACE,
                                     .rim = isSelected ? GOLD_RIM : DISABLED_RIM});
    if (isSelected) brush.InnerGlow({2, 2, 27, 27}, Fade(GOLD, 0.35f), 5);
    const f32 alpha = isSelected ? 1.0f : 0.55f;
    const Gradient leather = {Hex(0xB98A55, alpha), Hex(0x6B4A28, alpha)};
    const f64 offsetY = isPressed ? 1 : 0;
    if (bag == EQUIPMENT) {  // equipped items: a shirt
        brush.FillPolygon({{11, 7 + offsetY},
                           {20, 7 + offsetY},
                           {26, 12 + offsetY},
                           {22, 16 + offsetY},
                           {21, 25 + offsetY},
                           {10, 25 + offsetY},
                           {9, 16 + offsetY},
                           {5, 12 + offsetY}},
                          leather);
        return;
    }
    const f64 size = bag == BACKPACK ? 18 : bag == BELT_POUCH ? 12 : 15;
    const Box sack = {15.5 - size / 2, 25 - size + offsetY, size, size};
    brush.FillRect(sack, leather, 4);
    brush.FillRect({sack.x, sack.y, sack.w, size / 2.6}, Fade(OUTLINE, 0.35f), 3);
    brush.StrokeCircle({15.5, sack.y}, 3, leather, 1.5);
    for (u32 dot = 2; dot <= bag; ++dot)
        brush.FillCircle({12.0 + 3.5 * (dot - 2), sack.Bottom() - 4}, 1.3, ICON_GOLD);
}

// --- professions: an emblem on a round background, normal and pressed

static void PaintProfession(const Brush & brush, u32 cell) {
    // In the order of the professions: Shieldsworn, Thornwalker, Mirrorwright, Stormcaller, Ashreader, Lampbearer,
    // Duskhand, Kithsinger, Reedkeeper, Bannerling; the last one is "none".
    static constexpr u32 BACKGROUNDS[] = {0x8C6A2F, 0x5A7D3A, 0x9A4D8F, 0x3E5FA8, 0x9C3B2E, 0xC08A34,
                                          0x7A2F52, 0x2F7F8C, 0x3C7F58, 0x4A6B9C, 0x4A4F57};
    const u32 profession = cell / 2;
    const f64 offsetY = cell % 2;
    const Color background = Hex(BACKGROUNDS[profession]);
    const Point centre = {15.5, 15.5 + offsetY};
    brush.FillCircle(centre, 14.5, OUTLINE);
    brush.FillCircle(centre, 13.5, BRONZE_RIM);
    brush.FillCircle(centre, 12,
                     Gradient{background, {background.r * 0.5f, background.g * 0.5f, background.b * 0.5f}});
    const auto pointAt = [&](f64 x, f64 y) { return Point{x, y + offsetY}; };
    switch (profession) {
    case 0:
        brush.FillPolygon(
            {pointAt(9, 8), pointAt(22, 8), pointAt(21, 18), pointAt(15.5, 24), pointAt(10, 18)}, ICON_GOLD);
        break;  // a shield
    case 1:
        brush.StrokeLine({pointAt(9, 23), pointAt(13, 15), pointAt(11, 10), pointAt(18, 13), pointAt(22, 8)},
                         Hex(0xFFF1CC), 2.5);
        break;                                                                   // a thorn
    case 2: brush.StrokeRect({11, 8 + offsetY, 9, 15}, ICON_GOLD, 4, 2); break;  // a mirror
    case 3:
        brush.FillPolygon({pointAt(17, 6), pointAt(10, 17), pointAt(15, 17), pointAt(13, 25), pointAt(21, 13),
                           pointAt(16, 13)},
                          ICON_GOLD);
        break;  // lightning
    case 4:
        brush.FillPolygon(
            {pointAt(15.5, 7), pointAt(21, 16), pointAt(19, 23), pointAt(12, 23), pointAt(10, 16)},
            ICON_GOLD);
        break;  // a flame
    case 5:     // a lamp
        brush.StrokeCircle(pointAt(15.5, 9.5), 3, ICON_GOLD, 1.5);
        brush.FillPolygon({pointAt(12, 12), pointAt(19, 12), pointAt(21, 22), pointAt(10, 22)}, ICON_GOLD);
        brush.FillCircle(pointAt(15.5, 17.5), 2.5, Hex(0xC0702A));
        break;
    case 6:
        brush.StrokeLine({pointAt(9, 22), pointAt(22, 9)}, Hex(0xFFF1CC), 3);
        brush.StrokeLine({pointAt(9, 9), pointAt(22, 22)}, Hex(0xFFF1CC), 3);
        break;
    case 7:
        brush.StrokeCircle(centre, 7, ICON_GOLD, 2);
        brush.FillCircle(centre, 2.5, ICON_GOLD);
        break;
    case 8:  // reeds
        for (const f64 x : {11.0, 15.5, 20.0}) {
            brush.StrokeLine({pointAt(x, 12), pointAt(x, 24)}, Hex(0xFFF1CC), 1.5);
            brush.StrokeLine({pointAt(x, 8), pointAt(x, 13)}, Hex(0xFFF1CC), 3);
        }
        break;
    case 9:
        brush.FillPolygon({pointAt(10, 7), pointAt(23, 11), pointAt(10, 15)}, ICON_GOLD);
        brush.StrokeLine({pointAt(10, 7), pointAt(10, 24)}, Hex(0xFFF1CC), 2);
        break;                                                                                     // a banner
    case 10: brush.StrokeLine({pointAt(10, 15.5), pointAt(21, 15.5)}, Hex(0xB4B8BE), 2.5); break;  // none
    }
}

void ContentWriteAll() {
    SpriteWrite(VN_ART_SKILL_POINT, PaintSkillPoint);
    SpriteWrite(VN_ART_BAGS, PaintBag);
    SpriteWrite(VN_ART_PROFESSIONS, PaintProfession);
    SpriteWrite(VN_ART_PROFESSION_SELECTED, [](const Brush & brush, u32) {
        brush.FillGlow({15.5, 15.5}, 15.5, Fade(GOLD, 0.5f));
        brush.StrokeCircle({15.5, 15.5}, 13.5, Hex(0xFFF1CC), 3);
    });
    SpriteWrite(VN_ART_PROFESSION_HOVERED,
                [](const Brush & brush, u32) { brush.FillGlow({15.5, 15.5}, 15, Hex(0x4A4230)); });
}
