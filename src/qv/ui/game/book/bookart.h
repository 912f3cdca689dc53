// bookart.h - the art of books. Also used by the content builder (sandbox/content).
#pragma once
#include "qv/const/constskin.h"

constexpr Coord2u BOOK_PAGE_DIMS = {256, 450};  // the used part of paper art, which is 512 high

constexpr SkinArt BOOK_ART_LEFT_PICTURE = SkinCustom(329742, {256, 512});  // for a picture or the contents
constexpr SkinArt BOOK_ART_LEFT = SkinCustom(329744, {256, 512});
constexpr SkinArt BOOK_ART_RIGHT = SkinCustom(329746, {256, 512});
constexpr SkinArt BOOK_ART_CORNER = SkinCustom(332770, {64, 64});  // of a right page that can be turned
// shown in place of a missing page; uses 101 x 103
constexpr SkinArt BOOK_ART_PORTRAIT = SkinCustom(329765, {128, 128});
// Shadows along the fold of the turning page: on its back, and on the page below it.
constexpr SkinArt BOOK_ART_FOLD = SkinStretched(332766, {128, 512});
constexpr SkinArt BOOK_ART_BENEATH = SkinStretched(332768, {128, 512});

constexpr SkinArt BOOK_ART_SCROLL = SkinCustom(332762, {256, 512});
constexpr SkinArt BOOK_ART_STRIP = SkinCustom(329763, {128, 512});  // the rolled-out paper beside the page
constexpr SkinArt BOOK_ART_SLOT = SkinStretched(335309, {64, 64});  // the slot for the item of the page
constexpr u32 BOOK_FILE_ROLLER = 329762;                            // a model
constexpr u32 BOOK_ROLLER_ROLLS = 810560450;                        // animation sequence of the model

constexpr SkinArt BOOK_ART_ALBUM = SkinCustom(332773, {256, 512});  // uses the upper half
constexpr SkinArt BOOK_ART_TILE = SkinStretched(332775, {64, 64});

constexpr SkinArt BOOK_ART_LETTER = SkinCustom(329768, {512, 512});  // uses 400 x 500

enum BookButtonState : u32 {
    BOOK_BUTTON_PLAIN,
    BOOK_BUTTON_HOVERED,
    BOOK_BUTTON_PRESSED,
    BOOK_BUTTON_STATES,
};
constexpr SkinArt BOOK_ART_CLOSE = SkinCells(329767, {64, 128}, {64, 36}, BOOK_BUTTON_STATES);
constexpr SkinArt BOOK_ART_CONTENTS = SkinCells(332772, {64, 128}, {64, 36}, BOOK_BUTTON_STATES);

enum BookIcon : u32 {  // Icons of the contents. Each has cells for the three states of a button.
    BOOK_ICON_INSERT_SCROLL = 2,
    BOOK_ICON_FOUND,
    BOOK_ICON_INSERT,
    BOOK_ICONS,
    BOOK_ICON_NONE = BOOK_ICONS,
};
constexpr SkinArt BOOK_ART_ICONS =
    SkinCells(329741, {256, 64}, {32, 32}, u32{BOOK_ICONS} * BOOK_BUTTON_STATES);

constexpr SkinArt BOOK_ART_ARROWS = SkinCells(329770, {64, 16}, {16, 16}, 4);  // indexed by SkinArrow
constexpr SkinArt BOOK_ART_THUMB = SkinStretched(329771, {16, 16});
constexpr SkinArt BOOK_ART_TRACK = SkinSlicedThirds(329772, {16, 16});
