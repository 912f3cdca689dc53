// clothes.h - what people wear: outfits of five pieces, each made on the body that wears it, and what professions have
// in place of some of them.
#pragma once
#include "sandbox/content/people/files.h"
#include "sandbox/content/people/garment.h"

constexpr bool ClothesAreSkin(Outfit outfit, Piece piece) {
    return outfit == BARE || (outfit == ROBE && piece == HANDS);
}
Mesh ClothesMake(Sex sex, Outfit outfit, Piece piece);

constexpr bool TradeHas(Sex sex, Trade trade, Piece piece) {  // the rest is that of an outfit
    switch (piece) {
    case TORSO: return trade != OFFICE || sex == MALE;  // all officials are men
    case LEGS:
        return trade == ASHES || trade == STORMS || trade == FRINGES || trade == LETTERS ||
               (trade == WORK && sex == FEMALE);
    default: return piece == HEADGEAR && trade <= OFFICE;
    }
}
Mesh TradeMake(Sex sex, Trade trade, Piece piece);

// Of which the others are made. skirt: how far it hangs below the hips.
void ClothesCoat(const Wearer & w, Outfit outfit, f32 skirt, Garment * g, bool isSmock = false);
void ClothesLegs(const Wearer & w, Outfit outfit, Garment * g);
void HeadgearOf(const Wearer & w, Outfit outfit, Garment * g);
void HeadgearOfTrade(const Wearer & w, Trade trade, Garment * g);
