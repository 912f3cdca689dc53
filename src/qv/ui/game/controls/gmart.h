// gmart.h - art that several game windows share. Also used by the content builder (sandbox/content).
#pragma once
#include "qv/const/constskin.h"

// Labels of assigned keys in the corner of an icon: 1 to 9, 0, F1 to F12. For items, and for skills.
constexpr SkinArt GM_ART_KEYS = SkinCells(143031, {128, 128}, {24, 24}, 22);
constexpr SkinArt GM_ART_KEYS_SKILL = SkinCells(143032, {128, 128}, {24, 24}, 22);

constexpr SkinArt GM_ART_ICON_HOVERED = SkinStretched(152636, {32, 32});  // additive, for any icon
constexpr SkinArt GM_ART_MENU_BACKGROUND = SkinCells(293022, {64, 64}, {24, 24}, 3);  // GmMenuBackground

// Items. Their slots are 52 x 64.
constexpr SkinArt GM_ART_ITEM_BACKGROUND = SkinCells(108152, {128, 128}, {52, 64}, 4);  // GmItemBackground
constexpr SkinArt GM_ART_ITEM_OVERLAY = SkinCells(108154, {128, 128}, {52, 64}, 4);     // GmItemOverlay
// 0 to 9; cell 11 is the badge
constexpr SkinArt GM_ART_ITEM_DIGITS = SkinCells(107278, {128, 64}, {20, 20}, 12);
constexpr SkinArt GM_ART_ITEM_BADGE = SkinStretched(337391, {32, 32});
constexpr SkinArt GM_ART_ITEM_GENERIC = SkinStretched(197730, {64, 64});
constexpr SkinArt GM_ART_ITEM_LOADING = SkinStretched(3105020, {64, 64});

enum GmMenuBackground : u32 {
    GM_MENU_BACKGROUND_DISABLED,
    GM_MENU_BACKGROUND,
    GM_MENU_BACKGROUND_OPEN
};
enum GmItemBackground : u32 {
    GM_ITEM_BACKGROUND,
    GM_ITEM_BACKGROUND_DRAGGED = 2,
    GM_ITEM_BACKGROUND_INACTIVE,
};
enum GmItemOverlay : u32 {
    GM_ITEM_OVERLAY,
    GM_ITEM_OVERLAY_HIGHLIGHT,
    GM_ITEM_OVERLAY_FADED,
    GM_ITEM_OVERLAY_INACTIVE,
};
