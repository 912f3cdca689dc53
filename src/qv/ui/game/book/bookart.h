// bookart.h - the pictures of books. Who paints them reads these rows too.
#pragma once
#include "qv/const/constskin.h"

constexpr Coord2u BOOK_PAGE = {256, 450};  // of papers that are 512 high

constexpr SkinArt BOOK_ART_LEFT_PICTURE = SkinCustom(329742, {256, 512});  // with a place for a picture
constexpr SkinArt BOOK_ART_LEFT = SkinCustom(329744, {256, 512});
constexpr SkinArt BOOK_ART_RIGHT = SkinCustom(329746, {256, 512});
constexpr SkinArt BOOK_ART_CORNER = SkinCustom(332770, {64, 64});      // of a right page that can be turned
constexpr SkinArt BOOK_ART_PORTRAIT = SkinCustom(329765, {128, 128});  // where a page is missing: 101 by 103
// On the page that turns, right of the fold, and on the other side of it.
constexpr SkinArt BOOK_ART_FOLD = SkinWhole(332766, {128, 512});
constexpr SkinArt BOOK_ART_BENEATH = SkinWhole(332768, {128, 512});

constexpr SkinArt BOOK_ART_SCROLL = SkinCustom(332762, {256, 512});
constexpr SkinArt BOOK_ART_STRIP = SkinCustom(329763, {128, 512});  // beside the scroll's page
constexpr SkinArt BOOK_ART_SLOT = SkinWhole(335309, {64, 64});      // of the page that it holds
constexpr u32 BOOK_FILE_ROLLER = 329762;                            // a model
constexpr u32 BOOK_ROLLER_ROLLS = 810560450;                        // its sequence

constexpr SkinArt BOOK_ART_ALBUM = SkinCustom(332773, {256, 512});  // the upper half
constexpr SkinArt BOOK_ART_TILE = SkinWhole(332775, {64, 64});

constexpr SkinArt BOOK_ART_LETTER = SkinCustom(329768, {512, 512});  // 400 by 500

enum BookButtonState : u32 {
    BOOK_BUTTON_PLAIN,
    BOOK_BUTTON_HOVERED,
    BOOK_BUTTON_PRESSED,
    BOOK_BUTTON_STATES,
};
constexpr SkinArt BOOK_ART_CLOSE = SkinCells(329767, {64, 128}, {64, 36}, BOOK_BUTTON_STATES);
constexpr SkinArt BOOK_ART_CONTENTS = SkinCells(332772, {64, 128}, {64, 36}, BOOK_BUTTON_STATES);

enum BookIcon : u32 {  // before a line of the contents; each in the three states of a button
    BOOK_ICON_INSERT_SCROLL = 2,
    BOOK_ICON_FOUND,
    BOOK_ICON_INSERT,
    BOOK_ICONS,  // none
};
constexpr SkinArt BOOK_ART_ICONS =
    SkinCells(329741, {256, 64}, {32, 32}, u32{BOOK_ICONS} * BOOK_BUTTON_STATES);

constexpr SkinArt BOOK_ART_ARROWS = SkinCells(329770, {64, 16}, {16, 16}, 4);  // by SkinArrow
constexpr SkinArt BOOK_ART_THUMB = SkinWhole(329771, {16, 16});
constexpr SkinArt BOOK_ART_TRACK = SkinSlicedThirds(329772, {16, 16});
