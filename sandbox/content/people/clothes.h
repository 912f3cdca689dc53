// clothes.h - what people wear: five pieces an outfit, each made on the body that wears it.
//
// What can be dyed is painted in the second layer, in red: a turn of its hue by so many degrees gives the colour
// at that place of the colour wheel.
#pragma once
#include "sandbox/content/people/body.h"
#include "sandbox/content/people/files.h"

constexpr bool ClothesAreSkin(Outfit outfit, Piece piece) {
    return outfit == BARE || (outfit == ROBE && piece == HANDS);
}

Skin ClothesMake(Sex sex, Outfit outfit, Piece piece);
constexpr bool TradeHas(Sex sex, Trade trade, Piece piece) {  // the rest is that of an outfit
    return piece == HEADGEAR ? trade != BANNERS
           : piece == LEGS   ? trade == ASHES || (trade == WORK && sex == FEMALE)
                             : piece == TORSO && trade != LANTERNS;
}
Skin TradeMake(Sex sex, Trade trade, Piece piece);
