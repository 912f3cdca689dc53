// constchar.h - professions, attributes, appearance, factions, titles and heroes.
#pragma once
#include "qv/const/const.h"

// --- professions ---

enum Profession : u32 {
    PROFESSION_NONE,
    PROFESSION_SHIELDSWORN,
    PROFESSION_THORNWALKER,
    PROFESSION_LAMPBEARER,
    PROFESSION_ASHREADER,
    PROFESSION_MIRRORWRIGHT,
    PROFESSION_STORMCALLER,
    PROFESSION_DUSKHAND,
    PROFESSION_KITHSINGER,
    PROFESSION_BANNERLING,
    PROFESSION_REEDKEEPER,
    CHAR_PROFESSIONS,  // as a value: none
};

struct ConstProfession {
    TextId nameText = TEXT_UNKNOWN;
    TextId abbrevText = TEXT_EMPTY;  // also shown on selection cards
    u32 chapter = 0;                 // the chapter that introduced it
};
const ConstProfession & ConstProfessionGet(u32 profession);
inline TextId ConstCharGetProfessionName(u32 profession) { return ConstProfessionGet(profession).nameText; }
inline TextId ConstCharGetProfessionAbbrev(u32 profession) {
    return ConstProfessionGet(profession).abbrevText;
}
inline u32 ConstCharGetProfessionChapter(u32 profession) { return ConstProfessionGet(profession).chapter; }

// --- attributes ---

constexpr u32 ATTRIBUTES = 51;  // as an id: none

struct ConstAttrib {
    u32 profession = PROFESSION_NONE;
    bool isPrimary = false;  // only available to characters with this primary profession
    TextId nameText = TEXT_EMPTY;
    TextId descriptionText = TEXT_EMPTY;
};
const ConstAttrib & ConstAttribGet(u32 attribute);
inline TextId ConstAttribGetName(u32 attribute) { return ConstAttribGet(attribute).nameText; }
inline TextId ConstAttribGetDescription(u32 attribute) { return ConstAttribGet(attribute).descriptionText; }

// --- appearance: eight values, packed into 32 bits ---

enum CharAppearance : u32 {
    CHAR_APPEARANCE_FACE,
    CHAR_APPEARANCE_HAIR_COLOR,
    CHAR_APPEARANCE_HAIR_STYLE,
    CHAR_APPEARANCE_PROFESSION,
    CHAR_APPEARANCE_RACE,
    CHAR_APPEARANCE_HEIGHT,  // signed: -8 to 7
    CHAR_APPEARANCE_SEX,     // 0: male, 1: female
    CHAR_APPEARANCE_SKIN_COLOR,
    CHAR_APPEARANCES,
};
u32 CharCliAppearanceGetSlot(CharAppearance slot, u32 appearance);
// Shifted to its position; value ~0 returns the slot's mask.
u32 CharCliAppearanceMakeSlot(CharAppearance slot, u32 value);

// The number of choices. All races use the same values.
u32 ConstCharGetAppearanceCount(CharAppearance slot, u32 race);

// --- factions, titles, heroes ---

constexpr u32 CONST_FACTIONS = 4;
TextId ConstCharGetFactionName(u32 faction);

constexpr u32 CONST_TITLES = 48;      // as an id: none
TextId ConstTitleGetName(u32 title);  // the title's name, not a tier's

constexpr u32 HEROES = 38;  // as an id: all heroes
struct ConstHero {
    u32 cost = 0;  // in reward points
    TextId nameText = TEXT_UNKNOWN;
    TextId descriptionText = TEXT_EMPTY;
    u32 profession = PROFESSION_NONE;
};
const ConstHero & ConstHeroGet(u32 hero);

constexpr u32 MERCENARIES = 8;
constexpr u32 ConstCharMercenaryHero(u32 slot) { return 28 + slot; }  // slot: below MERCENARIES

// --- markers above NPCs: model files ---

struct ConstNpcMarker {
    u32 file = 0;
    u32 merchantFile = 0;  // for classes with flag 0x40
    u32 guideFile = 0;     // for classes with flag 0x80
};
const ConstNpcMarker & ConstNpcMarkerGet(u32 marker);  // marker: below 8
