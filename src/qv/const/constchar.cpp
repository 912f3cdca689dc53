#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/const/constcomposite.h"

static constexpr ConstProfession PROFESSION_ROWS[CHAR_PROFESSIONS] = {
#include <table/profession.inc>
};
static constexpr ConstAttrib ATTRIB_ROWS[ATTRIBUTES] = {
#include <table/attrib.inc>
};
static constexpr ConstHero HERO_ROWS[HEROES] = {
#include <table/hero.inc>
};
struct ConstTitle {
    TextId nameText = TEXT_UNKNOWN;
};
static constexpr ConstTitle TITLE_ROWS[CONST_TITLES] = {
#include <table/title.inc>
};

const ConstProfession & ConstProfessionGet(u32 profession) {
    return ConstGetRow(PROFESSION_ROWS, profession);
}
const ConstAttrib & ConstAttribGet(u32 attribute) { return ConstGetRow(ATTRIB_ROWS, attribute); }
const ConstHero & ConstHeroGet(u32 hero) { return ConstGetRow(HERO_ROWS, hero); }
TextId ConstTitleGetName(u32 title) { return ConstGetRow(TITLE_ROWS, title).nameText; }

// --- appearance ---

static constexpr struct {
    u32 shift;
    u32 bits;
} SLOT_LAYOUTS[CHAR_APPEARANCES] = {{15, 5}, {10, 5}, {24, 6}, {20, 4}, {30, 2}, {1, 4}, {0, 1}, {5, 5}};

static constexpr u32 GetMask(u32 slot) { return (1u << SLOT_LAYOUTS[slot].bits) - 1; }

u32 CharCliAppearanceGetSlot(CharAppearance slot, u32 appearance) {
    constexpr u32 SIGN_BIT = 8;
    if (!VERIFY(slot < CHAR_APPEARANCES)) return 0;
    const u32 value = appearance >> SLOT_LAYOUTS[slot].shift & GetMask(slot);
    return slot == CHAR_APPEARANCE_HEIGHT ? (value ^ SIGN_BIT) - SIGN_BIT : value;  // the height is signed
}

u32 CharCliAppearanceMakeSlot(CharAppearance slot, u32 value) {
    return VERIFY(slot < CHAR_APPEARANCES) ? (value & GetMask(slot)) << SLOT_LAYOUTS[slot].shift : 0;
}

u32 ConstCharGetAppearanceCount(CharAppearance slot, u32 race) {
    constexpr u32 HEIGHTS = 16, SEXES = 2;
    switch (slot) {
    case CHAR_APPEARANCE_FACE: return CONST_FACES;
    case CHAR_APPEARANCE_HAIR_STYLE: return CONST_HAIR_STYLES;
    case CHAR_APPEARANCE_HAIR_COLOR: return ConstColorHairGetChoices(race).count;
    case CHAR_APPEARANCE_SKIN_COLOR: return ConstColorSkinGetChoices(race).count;
    case CHAR_APPEARANCE_PROFESSION: return CHAR_PROFESSIONS - 1;
    case CHAR_APPEARANCE_RACE: return CONST_RACES;
    case CHAR_APPEARANCE_HEIGHT: return HEIGHTS;
    case CHAR_APPEARANCE_SEX: return SEXES;
    default: VERIFY(!"No such slot"); return 0;
    }
}

// --- factions, markers ---

TextId ConstCharGetFactionName(u32 faction) {
    static constexpr TextId NAMES[CONST_FACTIONS] = {TextId{25431}, TextId{25432}, TextId{25433},
                                                     TextId{25434}};
    return VERIFY(faction < CONST_FACTIONS) ? NAMES[faction] : TEXT_UNKNOWN;
}

const ConstNpcMarker & ConstNpcMarkerGet(u32 marker) {
    static constexpr ConstNpcMarker ROWS[8] = {
#include <table/npcbang.inc>
    };
    return ConstGetRow(ROWS, marker);
}
