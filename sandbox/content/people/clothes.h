// clothes.h - clothes: outfits of five pieces, each modelled on the body of its wearer, and the pieces that
// professions have instead of some of them.
#pragma once
#include "sandbox/content/people/files.h"
#include "sandbox/content/people/garment.h"

constexpr bool ClothesAreSkin(Outfit outfit, Piece piece) {
    return outfit == BARE || (outfit == ROBE && piece == HANDS);
}
Mesh ClothesMakeMesh(Sex sex, Outfit outfit, Piece piece);

constexpr bool TradeHas(Sex sex, Trade trade, Piece piece) {  // otherwise the piece of the outfit is used
    switch (piece) {
    case TORSO: return trade != OFFICE || sex == MALE;  // all officials are men
    case LEGS:
        return trade == ASHES || trade == STORMS || trade == FRINGES || trade == LETTERS ||
               (trade == WORK && sex == FEMALE);
    default: return piece == HEADGEAR && trade <= OFFICE;
    }
}
Mesh TradeMakeMesh(Sex sex, Trade trade, Piece piece);

enum CoatCut {
    COAT,
    SMOCK
};

// The base of the other garments. skirt: its length below the hips.
void ClothesMakeCoat(const Wearer & wearer, Outfit outfit, f32 skirt, Garment * garment, CoatCut cut = COAT);
void ClothesMakeLegs(const Wearer & wearer, Outfit outfit, Garment * garment);
void HeadgearMake(const Wearer & wearer, Outfit outfit, Garment * garment);
void HeadgearMakeForTrade(const Wearer & wearer, Trade trade, Garment * garment);
