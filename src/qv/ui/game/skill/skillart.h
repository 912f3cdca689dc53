// skillart.h - the art around skill icons: frames, overlays and stat icons. Also used by the content builder
// (sandbox/content).
#pragma once
#include "qv/ui/game/controls/gmart.h"

constexpr u32 SKILL_ICON_SIDE = 64;  // of an icon's file; the frame hides the outer sixteenth on each side

// Cells of SKILL_ART_FRAMES, drawn over the icon. Each is followed by its elite version.
enum SkillFrame : u32 {
    SKILL_FRAME = 0,
    SKILL_FRAME_OTHER = 2,  // any other type, in the style GM_SKILL_IMAGE_TYPE_FRAME
    SKILL_FRAME_BLESSING = 4,
    SKILL_FRAME_VOW = 6,
    SKILL_FRAME_BANE = 8,
    SKILL_FRAME_VOW_OF_REEDS = 10,
    SKILL_FRAMES = 12,
};
constexpr SkinArt SKILL_ART_FRAMES = SkinCells(265556, {256, 256}, {56, 56}, SKILL_FRAMES);
constexpr SkinArt SKILL_ART_EMPTY = SkinStretched(265559, {64, 64});  // the icon of an empty slot

// Overlays. CHARGE and PENDING are flipbooks. The first row of a CHARGE frame also fills the part above the charge.
constexpr SkinArt SKILL_ART_CHARGE = SkinCells(143772, {256, 256}, {64, 64}, 16);
constexpr SkinArt SKILL_ART_PENDING = SkinCells(143774, {256, 256}, {64, 64}, 16);
constexpr SkinArt SKILL_ART_READY = SkinStretched(143776, {64, 64});
constexpr SkinArt SKILL_ART_HOVERED = SkinStretched(144753, {64, 64});
constexpr SkinArt SKILL_ART_OUTLINE = SkinCells(265557, {64, 64}, {56, 56}, 1);
constexpr SkinArt SKILL_ART_SELECTED = SkinCells(265562, {64, 64}, {56, 56}, 1);
constexpr SkinArt SKILL_ART_LOADING = SkinCells(257172, {64, 64}, {56, 56}, 1);
constexpr SkinArt SKILL_ART_CAPTURE = SkinCustom(85012, {256, 256});  // a small and a large ring

// Requirements, and the state that a skill leaves on its target.
enum SkillCombo : u32 {  // cells of SKILL_ART_COMBO_RESULTS and SKILL_ART_COMBO_REQUIREMENTS
    SKILL_COMBO_FIRST,   // of an attack chain
    SKILL_COMBO_SECOND,
    SKILL_COMBO_VOW,
    SKILL_COMBO_THIRD,
    SKILL_COMBO_BANE,
    SKILL_COMBO_BRAND,
    SKILL_COMBOS,
};
constexpr SkinArt SKILL_ART_COMBO_RESULTS = SkinCells(164476, {128, 64}, {32, 32}, 6);
constexpr SkinArt SKILL_ART_COMBO_REQUIREMENTS = SkinCells(164477, {128, 64}, {32, 32}, 6);
constexpr SkinArt SKILL_ART_WEAPONS = SkinCells(158160, {128, 128}, {21, 64}, 9);
constexpr SkinArt SKILL_ART_FAILED_REQUIREMENTS = SkinCells(158162, {64, 64}, {56, 56}, 1);

enum SkillStatIcon : u32 {
    SKILL_STAT_ICON_UPKEEP,
    SKILL_STAT_ICON_ENERGY,
    SKILL_STAT_ICON_ACTIVATION,
    SKILL_STAT_ICON_RECHARGE,
    SKILL_STAT_ICON_ADRENALINE,
    SKILL_STAT_ICON_FIVE,
    SKILL_STAT_ICON_NONE_2,
    SKILL_STAT_ICON_SACRIFICE,
    SKILL_STAT_ICON_NONE,
    SKILL_STAT_ICON_9,
    SKILL_STAT_ICON_STRAIN,
    SKILL_STAT_ICONS,
};
constexpr SkinArt SKILL_ART_STATS = SkinCells(9131, {128, 32}, {16, 16}, SKILL_STAT_ICONS);

// Background of the skill bar: [is in an outpost][is vertical]. Drawn for the bottom and left screen edge, mirrored
// for the others.
constexpr SkinArt SKILL_ART_BAR[2][2] = {
    {SkinSlicedThirds(143021, {64, 64}), SkinSlicedThirds(143022, {64, 64})},
    {SkinSlicedThirds(143023, {64, 64}), SkinSlicedThirds(143024, {64, 64})},
};
