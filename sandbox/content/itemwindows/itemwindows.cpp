// Weapon slots, tabs of the storage, and small icons of materials.
#include "qv/ui/game/item/itemart.h"
#include "sandbox/builder/brush.h"
#include <algorithm>
#include <cmath>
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

// Icons in four shapes. Adjacent ones differ in colour.
void PaintMaterial(const Brush & brush, u32 cell) {
    constexpr f32 GOLDEN_RATIO = 0.618034f;
    const f32 hue = std::fmod(static_cast<f32>(cell) * GOLDEN_RATIO, 1.0f) * 6;
    const auto channel = [&](f32 channelHue) {
        const f32 distance = std::fabs(std::fmod(hue + 6 - channelHue, 6.0f) - 3);
        return 0.35f + 0.6f * std::min(std::max(distance - 1, 0.0f), 1.0f);
    };
    const Color color = {channel(3), channel(5), channel(1)};
    const Gradient fill = {color, {color.r * 0.5f, color.g * 0.5f, color.b * 0.5f}};
    switch (cell % 4) {
    case 0:
        brush.FillPolygon({{1, 12}, {5, 5}, {14, 5}, {10, 12}}, OUTLINE);
        brush.FillPolygon({{2.5, 11}, {5.6, 6}, {12.5, 6}, {9.5, 11}}, fill);
        break;
    case 1:
        brush.FillCircle({5.5, 10}, 4, fill);
        brush.FillCircle({10.5, 10}, 4, fill);
        brush.FillCircle({8, 5.5}, 3.8, fill);
        break;
    case 2:
        brush.FillRect({2, 3, 12, 3.5}, fill, 1);
        brush.FillRect({3, 7, 11, 3.5}, fill, 1);
        brush.FillRect({1.5, 11, 12, 3.5}, fill, 1);
        break;
    case 3:
        brush.FillPolygon({{8, 1}, {13, 8}, {8, 15}, {3, 8}}, fill);
        brush.StrokeLine({{8, 3}, {8, 13}}, Fade(WHITE, 0.4f), 1);
        break;
    }
}

}  // namespace

void ContentWriteAll() {
    SpriteWrite(ITEM_ART_WEAPONS, PaintWeaponSlot);
    SpriteWrite(ITEM_ART_TABS, PaintStorageTab);
    SpriteWrite(ITEM_ART_MATERIALS, PaintMaterial);
    SpriteWrite(ITEM_ART_SALVAGE, [](const Brush & brush, u32) {  // metal, timber and a stone
        brush.FillPolygon({{6, 46}, {18, 26}, {40, 26}, {30, 46}}, {Hex(0xB7C4D4), Hex(0x66788C)});
        brush.FillRect({28, 36, 30, 8}, {Hex(0xC99A5E), Hex(0x7D5427)}, 2);
        brush.FillRect({22, 46, 32, 8}, {Hex(0xB58A50), Hex(0x6D451F)}, 2);
        brush.FillCircle({16, 50}, 8, {Hex(0xD8CFC0), Hex(0x8A7C66)});
    });
}
