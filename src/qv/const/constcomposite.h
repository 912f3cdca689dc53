// constcomposite.h - bodies, clothes and weapons, from which characters are composed.
//
// Composite ids are used by items, the character list, and the initial equipment of new characters. All professions
// share the same rows; their clothes differ by dye.
#pragma once
#include "qv/const/const.h"

enum CpsSlot : u32 {
    CPS_SLOT_MAIN_HAND,
    CPS_SLOT_OFF_HAND,
    CPS_SLOT_TORSO,
    CPS_SLOT_LEGS,
    CPS_SLOT_HEAD,
    CPS_SLOT_FEET,
    CPS_SLOT_HANDS,
    CPS_SLOT_COSTUME,       // covers torso, legs, feet and hands
    CPS_SLOT_COSTUME_HEAD,  // covers the head
    CPS_SLOTS,
};
constexpr u32 CPS_COMPOSITES = 3803;
constexpr u32 CPS_MATERIAL_DEFAULT = 43;

enum ConstCompositeKind : u32 {
    COMPOSITE_NONE,
    COMPOSITE_WEAPON,
    COMPOSITE_CLOTHES,
    // The character list shows headgear and costumes only if requested.
    COMPOSITE_HEADGEAR = 17,
    COMPOSITE_COSTUME_HEAD = 19,
    COMPOSITE_COSTUME,
};

enum ConstHiddenHair : u8 {
    NO_HAIR,
    HIGH_HAIR,  // would pierce the headgear
    ALL_HAIR,
};

// Torso, legs, feet, hands; composites with a single piece use the first one.
constexpr u32 COMPOSITE_PIECES = 4;
struct ConstCompositeFiles {
    u32 pieces[COMPOSITE_PIECES];
};
struct ConstComposite {
    ConstCompositeKind kind = COMPOSITE_NONE;
    CpsSlot slot = CPS_SLOTS;
    u32 profession = 0;  // the only one that can wear it; 0: all
    u32 flags = 0;       // sounds, as flags of models
    ConstHiddenHair hidesHair = NO_HAIR;
    ConstCompositeFiles men = {};
    ConstCompositeFiles women = {};
};
const ConstComposite & ConstCompositeGet(u32 compositeId);  // kind COMPOSITE_NONE: unknown

constexpr u32 CONST_FACES = 5;  // per sex
constexpr u32 CONST_HAIR_STYLES = 5;
struct ConstBody {
    u32 file;  // skeleton and animations
    u32 cape;
    u32 faces[CONST_FACES];
    u32 hairStyles[CONST_HAIR_STYLES];
    ConstCompositeFiles skin;               // visible where no clothes cover the body
    u32 highHairStyle = CONST_HAIR_STYLES;  // CONST_HAIR_STYLES: none
    u32 shortHairStyle = 0;                 // replaces the high one below headgear
};
const ConstBody & ConstBodyGet(bool isWoman);
// Returns the model file of the hair that is visible with this headgear; 0: none.
u32 ConstCompositeGetHairFile(const ConstComposite & headgear, bool isWoman, u32 hairStyle);
