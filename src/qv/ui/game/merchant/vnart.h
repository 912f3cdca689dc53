// vnart.h - the pictures and sounds of merchants' windows. Who makes them reads these rows too.
#pragma once
#include "qv/const/constitem.h"
#include "qv/const/constskin.h"

constexpr SkinArt VN_ART_ELEMENTS = SkinCells(143027, {128, 128}, {16, 16}, ITEM_ELEMENTS);
constexpr SkinArt VN_ART_SKILL_POINT = SkinWhole(329774, {16, 16});
constexpr u32 VnElementCell(u32 element) {  // the last three lie the other way round
    constexpr u32 LAST = 40, TURNED = 38;
    return element >= TURNED && element <= LAST ? LAST + TURNED - element : element;
}

// Buttons of bags: plain, pressed or disabled, chosen, both. Backpack and equipment, pouch, two bags, what is worn.
constexpr SkinArt VN_ART_BAGS = SkinCells(116978, {256, 128}, {32, 32}, 20);

enum VnSound : u32 {  // a deal is done
    VN_SOUND_BUY = 144759,
    VN_SOUND_MAKE = 144760,
    VN_SOUND_SELL = 144761,
    VN_SOUND_CUSTOMIZE = 144762,
};

// Emblems of professions, plain and pressed; what lies over the chosen one, and over the one at the pointer.
constexpr SkinArt VN_ART_PROFESSIONS = SkinCells(152638, {256, 128}, {32, 32}, 22);
constexpr SkinArt VN_ART_PROFESSION_CHOSEN = SkinWhole(152641, {32, 32});
constexpr SkinArt VN_ART_PROFESSION_HOVERED = SkinWhole(152639, {32, 32});

// What they are for, plain and pressed.
constexpr SkinArt VN_ART_UPGRADES = SkinCells(152635, {256, 128}, {32, 32}, 24);
constexpr SkinArt VN_ART_GUILD_SERVICES = SkinCells(175137, {256, 256}, {64, 64}, 14);

enum VnEmblemCell : u32 {
    VN_EMBLEM_RIM,  // drawn over the emblem
    VN_EMBLEM_CHOSEN,
    VN_EMBLEM_BACKGROUND,
    VN_EMBLEM_CELLS,
};
constexpr SkinArt VN_ART_EMBLEM_TILE = SkinCells(61201, {256, 64}, {64, 64}, VN_EMBLEM_CELLS);
constexpr SkinArt VN_ART_ARROWS = SkinCells(111776, {128, 64}, {21, 21}, 10);  // plain and pressed
