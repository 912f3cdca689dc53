// constpregame.h - the pictures of the screens before the game, beside the skin that all windows wear.
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt PREGAME_INFO_BACKGROUND =
    SkinSlicedThirds(296984, {128, 128});  // behind what is told of a character
// Behind cards, from its upper edge.
constexpr SkinArt PREGAME_CARDS_BACKGROUND = SkinSlicedBorders(200570, {256, 256}, {64, 0});

// Cards are square but for the professions'.
constexpr SkinArt PREGAME_CARD_EMPTY = SkinWhole(164398, {128, 128});
constexpr SkinArt PREGAME_CARD_PVE = SkinWhole(2213000, {256, 256});
constexpr SkinArt PREGAME_CARD_PVP = SkinWhole(2213001, {256, 256});

// Behind the portrait on a card, by the region where the character was last (constmission.h). The land is painted with
// the pictures of the loading screen.
constexpr u32 PREGAME_REGION_FILES[] = {164400, 164406, 164414, 164418, 164410, 164402, 164422,
                                        164404, 164420, 164408, 164416, 164412, 256676, 256674,
                                        256670, 256672, 256678, 283980, 283986, 283982, 283984,
                                        293931, 256674, 283984, 164412, 164400, 164400};
constexpr u32 PREGAME_REGION_UNKNOWN = 7;

// What the panel for the shop shows; the grand one is larger.
constexpr u32 PREGAME_OFFER_LARGE = 347724;
constexpr SkinArt PregameOfferArt(u32 file) {
    return file == PREGAME_OFFER_LARGE ? SkinWhole(file, {512, 512}) : SkinWhole(file, {256, 256});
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

// What is said about it stands at its top, else above its button.
constexpr bool PregameOfferHasTextOnTop(u32 file) {
    return file == PREGAME_OFFER_LARGE || (file >= 344370 && file < 344384);
}

// From which age on one may play, where the law wants that said, and why not before. The first one comes back while he
// plays.
constexpr SkinArt PREGAME_AGE_RATING = SkinWhole(106033, {256, 128});
constexpr SkinArt PREGAME_AGE_RATING_REASON = SkinWhole(2213060, {128, 128});

// --- the making of a character

constexpr SkinArt PREGAME_CHAPTER_CARDS[] = {SkinWhole(2213010, {256, 256}), SkinWhole(2213011, {256, 256}),
                                             SkinWhole(2213012, {256, 256})};  // campaigns 1 to 3
constexpr u32 PREGAME_PROFESSION_CARDS = 2213020;  // plus the profession, from 1 to 10
constexpr SkinArt PregameProfessionCard(u32 profession) {
    return SkinWhole(PREGAME_PROFESSION_CARDS + profession, {128, 512});
}
// Behind both.
constexpr SkinArt PREGAME_SEX_CARDS[] = {SkinWhole(2213040, {128, 256}), SkinWhole(2213041, {128, 256})};
constexpr SkinArt PREGAME_ROTATE_HINT = SkinWhole(175120, {64, 128});  // how the figure is turned
constexpr SkinArt GM_SWATCH_RIMS = SkinCells(175123, {128, 32}, {32, 32}, 4);
constexpr SkinArt GM_SWATCH = SkinWhole(2213050, {32, 32});  // red: turned into each colour
