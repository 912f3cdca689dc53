// constpregame.h - images of the screens before the game, in addition to the skin of all windows.
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt PREGAME_INFO_BACKGROUND = SkinSlicedThirds(296984, {128, 128});  // character information
// Behind cards; aligned with its upper edge.
constexpr SkinArt PREGAME_CARDS_BACKGROUND = SkinSlicedBorders(200570, {256, 256}, {64, 0});

// All cards are square, except those of professions.
constexpr SkinArt PREGAME_CARD_EMPTY = SkinStretched(164398, {128, 128});
constexpr SkinArt PREGAME_CARD_PVE = SkinStretched(2213000, {256, 256});
constexpr SkinArt PREGAME_CARD_PVP = SkinStretched(2213001, {256, 256});

// The background of a character's portrait on a card, by the region of the last map (constmission.h). Landscapes use
// the images of the loading screens.
constexpr u32 PREGAME_REGION_FILES[] = {164400, 164406, 164414, 164418, 164410, 164402, 164422,
                                        164404, 164420, 164408, 164416, 164412, 256676, 256674,
                                        256670, 256672, 256678, 283980, 283986, 283982, 283984,
                                        293931, 256674, 283984, 164412, 164400, 164400};
constexpr u32 PREGAME_REGION_UNKNOWN = 7;

// Images of the store's panel. The first one is larger.
constexpr u32 PREGAME_OFFER_LARGE = 347724;
constexpr SkinArt PregameOfferArt(u32 file) {
    return file == PREGAME_OFFER_LARGE ? SkinStretched(file, {512, 512}) : SkinStretched(file, {256, 256});
}
constexpr u32 PREGAME_OFFER_FILES[] = {PREGAME_OFFER_LARGE,
                                       357496,
                                       350610,
                                       361131,
                                       373559,
                                       353692,
                                       368342,
                                       375814,
                                       365006,
                                       354845,
                                       369579,
                                       369577,
                                       369573,
                                       371690,
                                       344374,
                                       344376,
                                       344378,
                                       344382,
                                       344372,
                                       344380,
                                       344370,
                                       350612,
                                       369091,
                                       344384};

// The text is at the top of the panel; otherwise above its button.
constexpr bool PregameOfferHasTextOnTop(u32 file) {
    return file == PREGAME_OFFER_LARGE || (file >= 344370 && file < 344384);
}

// The legally required age rating and its reasons. The rating is also shown repeatedly during the game.
constexpr SkinArt PREGAME_AGE_RATING = SkinStretched(106033, {256, 128});
constexpr SkinArt PREGAME_AGE_RATING_REASON = SkinStretched(2213060, {128, 128});

// --- character creation ---

constexpr SkinArt PREGAME_CHAPTER_CARDS[] = {SkinStretched(2213010, {256, 256}),
                                             SkinStretched(2213011, {256, 256}),
                                             SkinStretched(2213012, {256, 256})};  // chapters 1 to 3
constexpr u32 PREGAME_PROFESSION_CARDS = 2213020;  // plus the profession, from 1 to 10
constexpr SkinArt PregameProfessionCard(u32 profession) {
    return SkinStretched(PREGAME_PROFESSION_CARDS + profession, {128, 512});
}
// Male, female.
constexpr SkinArt PREGAME_SEX_CARDS[] = {SkinStretched(2213040, {128, 256}),
                                         SkinStretched(2213041, {128, 256})};
constexpr SkinArt PREGAME_LABEL = SkinStretched(2213042, {256, 64});  // behind a label
// Shows that the figure can be rotated.
constexpr SkinArt PREGAME_ROTATE_HINT = SkinStretched(175120, {64, 128});
constexpr SkinArt GM_SWATCH_RIMS = SkinCells(175123, {128, 32}, {32, 32}, 4);
constexpr SkinArt GM_SWATCH = SkinStretched(2213050, {32, 32});  // red; adjusted to each colour
