// storeart.h - textures of the store's pages. Those of products are listed in conststore.h.
//
// Also used by the content builder (sandbox/content).
#pragma once
#include "qv/const/constskin.h"
#include "qv/const/conststore.h"

constexpr u32 STORE_SOUND_CLICK = 175330;

enum StoreIcon : u32 {  // cells of each texture in STORE_ART_ICONS
    STORE_ICON_NORMAL,
    STORE_ICON_HOVERED,
    STORE_ICON_SELECTED,
    STORE_ICON_GLOW,  // drawn additively over the icon
};
constexpr u32 STORE_ICONS = 5;
constexpr SkinArt STORE_ART_ICONS[STORE_ICONS] = {
    SkinCells(200541, {128, 128}, {64, 64}, 4),  // category 0
    SkinCells(200542, {128, 128}, {64, 64}, 4),  // close
    SkinCells(200543, {128, 128}, {64, 64}, 4),  // the cart
    SkinCells(200544, {128, 128}, {64, 64}, 4),  // check out
    SkinCells(200547, {128, 128}, {64, 64}, 4),  // category 1
};

// Both panels have a drop shadow of STORE_PANEL_OVERHANG.
constexpr SkinArt STORE_ART_PANEL = SkinSlicedThirds(200552, {128, 128});
constexpr SkinArt STORE_ART_PANEL_RAISED = SkinSlicedThirds(200554, {128, 128});
constexpr SkinOverhang STORE_PANEL_OVERHANG = {13, 16, 11, 26};
constexpr SkinArt STORE_ART_HOVER = SkinSlicedThirds(296963, {32, 32});
constexpr SkinArt STORE_ART_BADGE = SkinStretched(366331, {128, 128});
constexpr SkinArt STORE_ART_DIVIDER = SkinStretched(200559, {16, 16});
constexpr SkinArt STORE_ART_BAND = SkinCustom(296979, {32, 32});        // uses 24 rows
constexpr SkinArt STORE_ART_HIGHLIGHT = SkinCustom(200548, {256, 64});  // uses 58 rows from row 3

constexpr SkinArt STORE_ART_BANNER_SIDE = SkinStretched(296965, {64, 64});
constexpr SkinArt STORE_ART_BANNER_BTN = SkinCustom(341298, {64, 64});
constexpr SkinArt STORE_ART_BANNER_BTN_HOVERED = SkinCustom(341296, {64, 64});
constexpr u32 STORE_BANNERS = 22;
constexpr Coord2u STORE_BANNER_DIMS = {1024, 256};
constexpr u32 STORE_BANNER_FILES[STORE_BANNERS] = {  // 0: none
    337049, 347722, 341300, 0,      352364, 353690, 354847, 357498, 361133, 368340, 353690,
    365004, 369093, 369569, 369567, 369559, 369565, 369563, 369561, 371688, 373561, 375812};

// Product textures are 256 x 256 texels. The visible part starts at the top left.
constexpr u32 STORE_IMAGE_SIDE = 256;
inline Coord2u StoreImageDims(u32 product) {
    constexpr u32 LAYOUT_WITH_BANNER = 1, LAYOUT_WITH_SKILLS = 3;
    const u32 layout = ConstStoreGet(product).layout;
    if (product == PRODUCT_ALL_SKILLS) return {230, 230};
    if (StoreGetBaseProduct(product) == PRODUCT_TRAVELLER_GOODS || layout == LAYOUT_WITH_BANNER ||
        layout == LAYOUT_WITH_SKILLS)
        return {185, 256};
    return {STORE_IMAGE_SIDE, STORE_IMAGE_SIDE};
}

constexpr SkinArt STORE_ART_PROMO_IMAGE = SkinStretched(327193, {256, 256});
constexpr SkinArt STORE_ART_PROMO_BULLET = SkinStretched(327191, {32, 32});
constexpr SkinArt STORE_ART_PROMO_BACKGROUND = SkinStretched(327189, {256, 256});
constexpr SkinArt STORE_ART_PROMO_STRIP = SkinStretched(341300, {1024, 256});
