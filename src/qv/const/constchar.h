// constchar.h - professions and attributes, what bodies there are, factions, titles, heroes.
#pragma once
#include "qv/const/const.h"

// --- professions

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
    TextId abbrevText = TEXT_EMPTY;  // also on the cards that one chooses from
    u32 chapter = 0;                 // that brought it
};
const ConstProfession & ConstProfessionGet(u32 profession);
inline TextId ConstCharGetProfessionName(u32 profession) { return ConstProfessionGet(profession).nameText; }
inline TextId ConstCharGetProfessionAbbrev(u32 profession) {
    return ConstProfessionGet(profession).abbrevText;
}
inline u32 ConstCharGetProfessionChapter(u32 profession) { return ConstProfessionGet(profession).chapter; }

// --- attributes

constexpr u32 ATTRIBUTES = 51;  // as an id: none

struct ConstAttrib {
    u32 profession = PROFESSION_NONE;
    bool isPrimary = false;  // only for those who have the profession as their first
    TextId nameText = TEXT_EMPTY;
    TextId descriptionText = TEXT_EMPTY;
};
const ConstAttrib & ConstAttribGet(u32 attribute);
inline TextId ConstAttribGetName(u32 attribute) { return ConstAttribGet(attribute).nameText; }
inline TextId ConstAttribGetDescription(u32 attribute) { return ConstAttribGet(attribute).descriptionText; }

// --- bodies: a character's appearance is one word of eight slots

enum CharAppearance : u32 {
    CHAR_APPEARANCE_FACE,
    CHAR_APPEARANCE_HAIR_COLOR,
    CHAR_APPEARANCE_HAIR_STYLE,
    CHAR_APPEARANCE_PROFESSION,
    CHAR_APPEARANCE_RACE,
    CHAR_APPEARANCE_HEIGHT,  // an i32: -8 to 7
    CHAR_APPEARANCE_SEX,     // 1: a woman
    CHAR_APPEARANCE_SKIN_COLOR,
    CHAR_APPEARANCES,
};
u32 CharCliAppearanceGetSlot(CharAppearance slot, u32 appearance);
u32 CharCliAppearanceMakeSlot(CharAppearance slot, u32 value);  // in its place; ~0: all of the slot's bits

// How many there are to choose from. A choice is the slot's value, for every race.
u32 ConstCharGetAppearanceCount(CharAppearance slot, u32 race);

// --- factions, titles, heroes

constexpr u32 CONST_FACTIONS = 4;
TextId ConstCharGetFactionName(u32 faction);

constexpr u32 CONST_TITLES = 48;      // as an id: none
TextId ConstTitleGetName(u32 title);  // of the track, not of a rank

constexpr u32 HEROES = 38;  // as an id: all
struct ConstHero {
    u32 cost = 0;  // in reward points
    TextId nameText = TEXT_UNKNOWN;
    TextId descriptionText = TEXT_EMPTY;
    u32 profession = PROFESSION_NONE;
};
const ConstHero & ConstHeroGet(u32 hero);

constexpr u32 MERCENARIES = 8;
constexpr u32 ConstCharMercenaryHero(u32 slot) { return 28 + slot; }  // of a slot below MERCENARIES

// --- markers over people's heads: a model each

struct ConstNpcBang {
    u32 file = 0;
    u32 merchantFile = 0;  // of classes with flag 0x40
    u32 guideFile = 0;     // with 0x80
};
const ConstNpcBang & ConstNpcBangGet(u32 marker);  // below 8
