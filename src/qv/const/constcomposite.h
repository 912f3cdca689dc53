// constcomposite.h - bodies, and the clothes and weapons that people are put together from.
//
// A composite's id stands in items, in the character list and in what new characters get. One row serves every
// profession: dyes tell their clothes apart.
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
    COMPOSITE_HEADGEAR = 17,  // these two: the character list shows them when asked to
    COMPOSITE_COSTUME_HEAD = 19,
    COMPOSITE_COSTUME,
};

constexpr u32 COMPOSITE_PIECES = 4;  // torso, legs, feet, hands; what is one piece alone has the first
struct ConstCompositeFiles {
    u32 pieces[COMPOSITE_PIECES];
};
struct ConstComposite {
    ConstCompositeKind kind = COMPOSITE_NONE;
    CpsSlot slot = CPS_SLOTS;
    u32 profession = 0;  // that alone wears it; 0: all do
    u32 flags = 0;       // what it sounds like, as those of models
    bool hidesHair = false;
    ConstCompositeFiles men = {};
    ConstCompositeFiles women = {};
};
const ConstComposite & ConstCompositeGet(u32 compositeId);  // kind 0: there is none

constexpr u32 CONST_FACES = 5;  // of each sex
constexpr u32 CONST_HAIR_STYLES = 5;
struct ConstBody {
    u32 file;  // the bones and how they move
    u32 cape;
    u32 faces[CONST_FACES];
    u32 hairStyles[CONST_HAIR_STYLES];
    ConstCompositeFiles skin;  // where nothing is worn
};
const ConstBody & ConstBodyGet(bool isWoman);
