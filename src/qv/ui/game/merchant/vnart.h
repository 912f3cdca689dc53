// vnart.h - textures and sounds of merchants' windows. Also used by the content builder (sandbox/content).
#pragma once
#include "qv/const/constitem.h"
#include "qv/const/constskin.h"

constexpr SkinArt VN_ART_MATERIALS = SkinCells(143027, {128, 128}, {16, 16}, ITEM_ELEMENTS);
constexpr SkinArt VN_ART_SKILL_POINT = SkinStretched(329774, {16, 16});
constexpr u32 VnGetElementCell(u32 element) {  // the texture has the last three elements in reverse order
    constexpr u32 LAST_ELEMENT = 40, FIRST_REVERSED = 38;
    return element >= FIRST_REVERSED && element <= LAST_ELEMENT ? LAST_ELEMENT + FIRST_REVERSED - element
                                                                : element;
}

// Bag buttons, four cells each: normal, pressed or disabled, checked, checked and pressed. The bags: backpack (also
// for the equipment pack), belt pouch, bags 1 and 2, equipped items.
constexpr SkinArt VN_ART_BAGS = SkinCells(116978, {256, 128}, {32, 32}, 20);

enum VnSound : u32 {  // played after a transaction
    VN_SOUND_BUY = 144759,
    VN_SOUND_MAKE = 144760,
    VN_SOUND_SELL = 144761,
    VN_SOUND_CUSTOMIZE = 144762,
};

// Icons of professions, normal and pressed, and their overlays.
constexpr SkinArt VN_ART_PROFESSIONS = SkinCells(152638, {256, 128}, {32, 32}, 22);
constexpr SkinArt VN_ART_PROFESSION_SELECTED = SkinStretched(152641, {32, 32});
constexpr SkinArt VN_ART_PROFESSION_HOVERED = SkinStretched(152639, {32, 32});

// Icons of item types that upgrades fit, normal and pressed.
constexpr SkinArt VN_ART_UPGRADES = SkinCells(152635, {256, 128}, {32, 32}, 24);
constexpr SkinArt VN_ART_GUILD_SERVICES = SkinCells(175137, {256, 256}, {64, 64}, 14);

enum VnEmblemCell : u32 {
    VN_EMBLEM_RIM,  // drawn over the emblem
    VN_EMBLEM_SELECTED,
    VN_EMBLEM_BACKGROUND,
    VN_EMBLEM_CELLS,
};
constexpr SkinArt VN_ART_EMBLEM_TILE = SkinCells(61201, {256, 64}, {64, 64}, VN_EMBLEM_CELLS);
constexpr SkinArt VN_ART_ARROWS = SkinCells(111776, {128, 64}, {21, 21}, 10);  // normal and pressed
